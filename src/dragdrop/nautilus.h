#pragma once

#include <string>

/// Whether the file manager that drags are made for is there, as the package tool tells. Slow.
bool CheckNautilusAvailable();

/// `line`: "Version: 1:43.2-1". True from 3.26 on.
bool CanNautilusDrag(const std::string& line);
