// Shared by the files that read FIT images.
#pragma once

#include <libfdt.h>

#include "lib/types.h"

namespace tarn {

// A string property; null if it is missing or unterminated.
const char *fit_text(const void *fit, int noffset, const char *property);

// The name, or an empty string if there is no such node.
const char *fit_node_name(const void *fit, int noffset);

bool fit_is_hash_node(const char *name);
bool fit_is_signature_node(const char *name);

// Whether a walk over subnodes ended because the tree is corrupt, rather than after the last one.
inline bool fit_tree_is_corrupt(int noffset) {
  return noffset == -FDT_ERR_TRUNCATED || noffset == -FDT_ERR_BADSTRUCTURE;
}

// `parent` is an "image" or "config" node, as `kind` says.
void fit_report_node_error(const void *fit, const char *message, int noffset, int parent, const char *kind);

}  // namespace tarn
