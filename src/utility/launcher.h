#pragma once

/// Starts the on-demand edition, whose programs lie in "files" beside this one, and returns when it
/// has ended. Offers to install libraries that are missing. When the edition can't run here, a
/// dialogue and standard error say why.
void LaunchKIV();
