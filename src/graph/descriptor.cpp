// The descriptor record: six words of flags.

#include "graph/record.hpp"

using namespace nuq::graph;

// Creates, destroys, copies and fills the flags that tell an operation how to treat its output,
// mask and inputs. Setting a field only adds flags, so that several calls combine in any order and
// repeating one changes nothing.
nuq_graph_status nuq_graph_descriptor_create_internal(nuq_graph_descriptor_t* descriptor) { return create(descriptor); }

nuq_graph_status nuq_graph_descriptor_destroy_internal(nuq_graph_descriptor_t* descriptor) {
  return destroy(descriptor, [](nuq_graph_descriptor_t) {});
}

nuq_graph_status nuq_graph_descriptor_copy_thr(nuq_graph_descriptor_t destination, nuq_graph_descriptor_t source) {
  // The copy replaces all flags of the destination, including those set there before.
  if (!destination || !source) return NUQ_GRAPH_NULL;
  *destination = *source;
  return NUQ_GRAPH_SUCCESS;
}

nuq_graph_status nuq_graph_descriptor_set_field_internal(nuq_graph_descriptor_t descriptor, std::int32_t field,
                                                         std::int32_t value) {
  if (!descriptor) return NUQ_GRAPH_NULL;
  nuq_graph_descriptor& d = *descriptor;
  // Keeping the output's structure also makes the mask count by structure only, as if that had
  // been set for the mask itself.
  if (field == NUQ_GRAPH_OUTPUT && value == NUQ_GRAPH_KEEP_STRUCTURE) {
    d.output |= keep_structure;
    d.mask |= structure_only;
  } else if (field == NUQ_GRAPH_INPUT0 && value == NUQ_GRAPH_STRUCTURE) {
    d.input0 |= structure_only;
  } else if (field == NUQ_GRAPH_INPUT0 && value == NUQ_GRAPH_TRANSPOSE) {
    d.input0 |= transposed;
  } else if (field == NUQ_GRAPH_INPUT1 && value == NUQ_GRAPH_TRANSPOSE) {
    d.input1 |= transposed;
  } else if (field == NUQ_GRAPH_MASK && value == NUQ_GRAPH_STRUCTURE) {
    d.mask |= structure_only;
  } else if (field == NUQ_GRAPH_MASK && value == NUQ_GRAPH_COMPLEMENT) {
    d.mask |= complement;
  } else {
    // A pair of field and value not listed above leaves the descriptor unchanged.
    return NUQ_GRAPH_UNSUPPORTED;
  }
  return NUQ_GRAPH_SUCCESS;
}
