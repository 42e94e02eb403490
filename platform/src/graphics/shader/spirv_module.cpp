/*
 * Adopts a finished SPIR-V binary: it moves the resources to new bindings and describes the stage,
 * the signatures and the resources in a Shader. One pass over the instructions records types,
 * constants, decorations and variables by id; a second step goes through the variables and derives
 * elements and bindings from those records. Binding numbers are rewritten in place through
 * pointers that the first pass kept, so instructions are cut out only after that. AdoptSpirv makes
 * the copy that is changed, and Module's Run returns an error text that is empty on success.
 */
#include "shader/spirv_module.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <map>
#include <spirv/unified1/spirv.hpp11>

namespace platform::shader {
namespace {

using spv::Decoration;
using spv::Op;
using spv::StorageClass;

constexpr size_t kHeaderWords = 5;
constexpr uint32_t kMatrixStride = 16;  // in constant buffers, whose rows are four components

struct Instruction {
  Op op;
  // A view into the module itself, so a write through it changes the module.
  std::span<uint32_t> words;  // with the opcode's

  // A missing operand reads as 0, so a short instruction does not lead past its end.
  uint32_t operator[](size_t index) const { return index < words.size() ? words[index] : 0; }
};

struct Type {
  Op op = Op::OpNop;
  // These begin after the type's own id. For a vector, [0] is the type of a component and [1]
  // their number.
  std::vector<uint32_t> operands;
  uint32_t size = 0;  // in a buffer

  uint32_t operator[](size_t index) const { return index < operands.size() ? operands[index] : 0; }
};

struct Variable {
  StorageClass storage;
  uint32_t type;  // of its content
};

// What the module says about one id. Decorations stand before the variables they belong to, so an
// entry is filled before it is known what the id is. The two pointers lead into the module's words
// and hold only as long as that vector is neither resized nor cut.
struct Decorations {
  uint32_t* binding = nullptr;
  uint32_t* set = nullptr;
  // Stays like this for a variable without a location, which AddElement then passes over.
  uint32_t location = kNoSignatureRegister;
  uint32_t component = 0;
  std::string semantic;
};

// Serves for one run over one module. It keeps references to the words, the options and the
// shader, which must outlive it; the words are usually the shader's own.
class Module {
 public:
  Module(std::vector<uint32_t>& words, const Options& options, Shader& shader)
      : words_(words), options_(options), shader_(shader) {}

  std::string Run() {
    for (size_t i = kHeaderWords; i < words_.size();) {
      const uint32_t length = words_[i] >> 16;
      // A length of 0 would keep the loop at the same word for ever, and one beyond the end would
      // make a span past the vector.
      if (length == 0 || length > words_.size() - i) return "an instruction has a wrong length";
      Note({static_cast<Op>(words_[i] & 0xFFFF), std::span(words_).subspan(i, length)});
      i += length;
    }
    if (!has_entry_point_) return "the module has no entry point";
    // The map is sorted by id, so elements and bindings come in the order of their ids, and the
    // places follow that order.
    for (const auto& [id, variable] : variables_) {
      if (variable.storage == StorageClass::Input && shader_.stage == Stage::kHull) {
        NoteControlPoints(types_[variable.type]);
      }
      if ((variable.storage == StorageClass::Input && !AddElement(shader_.inputs, id, variable)) ||
          (variable.storage == StorageClass::Output &&
           !AddElement(shader_.outputs, id, variable))) {
        return "the module's interface is damaged";
      }
      // A resource is recognized by its Binding decoration, whatever its storage class.
      if (decorations_[id].binding && !AddBinding(id, variable)) {
        return "the module has a resource of a kind that is not supported";
      }
    }
    // Going backwards keeps the earlier ranges valid. If words 10 to 13 went first, a range that
    // starts at 20 would have moved to 16. This also has to follow AddBinding, whose pointers lead
    // into these words.
    for (auto range = removed_.rbegin(); range != removed_.rend(); ++range) {
      words_.erase(words_.begin() + range->first, words_.begin() + range->second);
    }
    return "";
  }

 private:
  void Note(const Instruction& instruction) {
    // One pass is enough because the format puts decorations before types, and types and constants
    // before what uses them.
    switch (instruction.op) {
      case Op::OpEntryPoint:
        has_entry_point_ = true;
        shader_.stage = StageOf(static_cast<spv::ExecutionModel>(instruction[1]));
        break;
      case Op::OpDecorate:
        NoteDecoration(instruction);
        break;
      case Op::OpMemberDecorate:
        if (static_cast<Decoration>(instruction[3]) == Decoration::Offset) {
          // Keyed by the structure's type and the member's number, for SizeOf to add up when the
          // structure itself is declared.
          member_offsets_[{instruction[1], instruction[2]}] = instruction[4];
        }
        break;
      case Op::OpDecorateString:
        if (static_cast<Decoration>(instruction[2]) == Decoration::UserSemantic) {
          const auto* text = reinterpret_cast<const char*>(instruction.words.data() + 3);
          const size_t size = (instruction.words.size() - 3) * sizeof(uint32_t);
          // The text ends at its first zero, or with the instruction if there is none.
          decorations_[instruction[1]].semantic.assign(text, strnlen(text, size));
          Remove(instruction);
        }
        break;
      case Op::OpExtension: {
        // Drivers need not know of the semantics, which are no longer there.
        const std::string_view text(reinterpret_cast<const char*>(instruction.words.data() + 1),
                                    (instruction.words.size() - 1) * sizeof(uint32_t));
        // The view includes the zeros that pad the last word, which do not matter for a test of
        // the beginning.
        if (text.starts_with("SPV_GOOGLE_")) Remove(instruction);
        break;
      }
      case Op::OpConstant:
        // The first word of the value is kept, which is enough for the array lengths that are
        // looked up here.
        constants_[instruction[2]] = instruction[3];
        break;
      case Op::OpVariable:
        // The variable names a pointer type, whose operands are a storage class and the type
        // pointed to; [1] is thus the type of the content.
        variables_[instruction[2]] = {static_cast<StorageClass>(instruction[3]),
                                      types_[instruction[1]][1]};
        break;
      default:
        // Relies on the opcodes of these types being consecutive numbers.
        if (instruction.op >= Op::OpTypeVoid && instruction.op <= Op::OpTypePointer &&
            instruction.words.size() > 1) {
          Type type{instruction.op, {instruction.words.begin() + 2, instruction.words.end()}};
          // The size can be found right away, as the parts, array lengths, strides and offsets
          // have been noted by now.
          type.size = SizeOf(instruction[1], type);
          types_[instruction[1]] = std::move(type);
        }
        break;
    }
  }

  // A hull shader's inputs are arrays with an element for each point.
  void NoteControlPoints(const Type& type) {
    // The operand is the id of the length, so the number comes from constants_. Inputs that are
    // not arrays leave the count as it was.
    if (type.op == Op::OpTypeArray) shader_.input_control_points = constants_[type[1]];
  }

  void Remove(const Instruction& instruction) {
    // Only notes the range. Cutting here would shift the words that the scan is walking through
    // and that the kept pointers lead to.
    const auto start = static_cast<size_t>(instruction.words.data() - words_.data());
    removed_.push_back({start, start + instruction.words.size()});
  }

  static Stage StageOf(spv::ExecutionModel model) {
    switch (model) {
      case spv::ExecutionModel::Vertex:
        return Stage::kVertex;
      case spv::ExecutionModel::TessellationControl:
        return Stage::kHull;
      case spv::ExecutionModel::TessellationEvaluation:
        return Stage::kDomain;
      case spv::ExecutionModel::Geometry:
        return Stage::kGeometry;
      case spv::ExecutionModel::Fragment:
        return Stage::kPixel;
      default:
        return Stage::kCompute;
    }
  }

  void NoteDecoration(const Instruction& instruction) {
    if (instruction.words.size() < 3) return;
    Decorations& decorations = decorations_[instruction[1]];
    switch (static_cast<Decoration>(instruction[2])) {
      case Decoration::ArrayStride:
        // The stride belongs to the array's type and arrives before it, in time for SizeOf.
        array_strides_[instruction[1]] = instruction[3];
        break;
      case Decoration::Binding:
        decorations.binding = ValueOf(instruction);
        break;
      case Decoration::DescriptorSet:
        decorations.set = ValueOf(instruction);
        break;
      case Decoration::Location:
        decorations.location = instruction[3];
        break;
      case Decoration::Component:
        decorations.component = instruction[3];
        break;
      case Decoration::Sample:
        // An input interpolated at each sample forces a run for each sample, just as reading the
        // sample's number does below.
        shader_.runs_per_sample = true;
        break;
      case Decoration::BuiltIn:
        if (static_cast<spv::BuiltIn>(instruction[3]) == spv::BuiltIn::SampleId) {
          shader_.runs_per_sample = true;
        }
        break;
      default:
        break;
    }
  }

  static uint32_t* ValueOf(const Instruction& instruction) {
    // Null for an instruction without a value. A Binding without one therefore leaves the variable
    // out of the resources.
    return instruction.words.size() > 3 ? &instruction.words[3] : nullptr;
  }

  // Elements without a location are built-in values, which the driver links.
  bool AddElement(std::vector<SignatureElement>& elements, uint32_t id, const Variable& variable) {
    const Decorations& decorations = decorations_[id];
    // Not a failure: the variable is just not listed as an element.
    if (decorations.location == kNoSignatureRegister) return true;
    Type type = types_[variable.type];
    // Stages that see several vertices have arrays here, and the element describes one vertex. One
    // level is taken off.
    if (type.op == Op::OpTypeArray) type = types_[type[0]];
    uint32_t components = 1;
    if (type.op == Op::OpTypeVector) {
      components = type[1];
      type = types_[type[0]];
    }
    // The element must fit into the four components of a register: three components from component
    // 2 on are refused, as 3 > 4 - 2. The first test keeps the unsigned subtraction from wrapping.
    if (decorations.component > 3 || components > 4 - decorations.component) return false;

    const std::string& semantic = decorations.semantic;
    // Splits the digits off the end: "TEXCOORD12" gives "TEXCOORD" and 12. If there is no other
    // character, the search gives npos, and adding 1 makes that 0, an empty name.
    const size_t name_end = semantic.find_last_not_of("0123456789") + 1;
    uint32_t index = 0;
    const auto parsed =
        std::from_chars(semantic.data() + name_end, semantic.data() + semantic.size(), index);
    // Without digits the parse fails in another way and leaves the index at 0, which is wanted.
    // Just a number too large for the index is an error.
    if (parsed.ec == std::errc::result_out_of_range) return false;
    // The mask is shifted to where the element starts: two components from component 2 on give
    // 0b11 << 2 = 0b1100.
    elements.push_back({
        .semantic = semantic.substr(0, name_end),
        .semantic_index = index,
        .system_value = SystemValue::kNone,
        .components = ComponentOf(type),
        .register_index = decorations.location,
        .mask = static_cast<uint8_t>(((1 << components) - 1) << decorations.component),
        .used_mask = 0xF,
    });
    return true;
  }

  static ComponentType ComponentOf(const Type& type) {
    if (type.op == Op::OpTypeFloat) return ComponentType::kFloat;
    // The second operand of an integer type tells whether it is signed.
    return type[1] ? ComponentType::kSint : ComponentType::kUint;
  }

  bool AddBinding(uint32_t id, const Variable& variable) {
    Decorations& decorations = decorations_[id];
    // The number stands for a register class and a register within it. kFirstBinding must ascend:
    // the class is the last one that begins at or before the number. If classes began at 0, 100
    // and 200, then 130 would be register 30 of class 1.
    const uint32_t number = *decorations.binding;
    const auto next_class =
        std::upper_bound(std::begin(kFirstBinding), std::end(kFirstBinding), number);
    const size_t registers = next_class - std::begin(kFirstBinding) - 1;
    // Places are consecutive: with first_binding 4 and two bindings already listed, this one gets
    // 6. The space has to be read here, before the set is overwritten below.
    Binding binding{
        .registers = static_cast<RegisterClass>(registers),
        .space = decorations.set ? *decorations.set : 0,
        .register_index = number - kFirstBinding[registers],
        .place = options_.first_binding + static_cast<uint32_t>(shader_.bindings.size()),
    };
    const Type& type = types_[variable.type];
    if (variable.storage == StorageClass::Uniform && type.op == Op::OpTypeStruct) {
      binding.type = BindingType::kUniformBuffer;
      binding.size = type.size;
    } else if (type.op == Op::OpTypeSampler) {
      binding.type = BindingType::kSampler;
    } else if (type.op == Op::OpTypeImage) {
      DescribeImage(type, binding);
    } else {
      // Reached by structures outside the Uniform class and by arrays of resources, among others.
      return false;
    }
    *decorations.binding = binding.place;
    // The resources share set 0 from here on, while the Binding remembers the space. A variable
    // without the decoration has no word to change.
    if (decorations.set) *decorations.set = 0;
    shader_.bindings.push_back(binding);
    return true;
  }

  // Modules declare a type after its layout and the types that it is made of.
  uint32_t SizeOf(uint32_t id, const Type& type) {
    switch (type.op) {
      case Op::OpTypeVector:
        return type[1] * types_[type[0]].size;
      case Op::OpTypeMatrix:
        // Counted by columns, each taking a full stride: four of them make 64 bytes.
        return type[1] * kMatrixStride;
      case Op::OpTypeArray:
        // The stride includes the padding after each element, the last one too: three elements
        // with a stride of 16 take 48 bytes.
        return constants_[type[1]] * array_strides_[id];
      case Op::OpTypeStruct: {
        uint32_t size = 0;  // members may stand in any order
        for (uint32_t i = 0; i < type.operands.size(); ++i) {
          // The furthest end counts, not the sum, so gaps are included. Three floats at 0 end at
          // 12 and one float at 16 ends at 20, which makes 20.
          size = std::max(size, member_offsets_[{id, i}] + types_[type.operands[i]].size);
        }
        return size;
      }
      default:
        return sizeof(uint32_t);
    }
  }

  void DescribeImage(const Type& image, Binding& binding) {
    // Positions among the operands of an image type, after its id.
    enum { kComponent, kDimension, kDepth, kArrayed, kMultisampled, kSampled };
    // 2 marks an image that is read and written without a sampler.
    const bool is_storage = image[kSampled] == 2;
    binding.components = ComponentOf(types_[image[kComponent]]);
    binding.type = is_storage ? BindingType::kStorageImage : BindingType::kSampledImage;
    switch (static_cast<spv::Dim>(image[kDimension])) {
      case spv::Dim::Buffer:
        binding.dimension = ViewDimension::kBuffer;
        binding.type =
            is_storage ? BindingType::kStorageTexelBuffer : BindingType::kUniformTexelBuffer;
        break;
      case spv::Dim::Dim3D:
        binding.dimension = ViewDimension::k3D;
        break;
      case spv::Dim::Cube:
        binding.dimension = ViewDimension::kCube;
        break;
      default:
        binding.dimension = image[kMultisampled] ? ViewDimension::k2DMultisampled
                            : image[kArrayed]    ? ViewDimension::k2DArray
                                                 : ViewDimension::k2D;
        break;
    }
  }

  std::vector<uint32_t>& words_;
  const Options& options_;
  Shader& shader_;
  bool has_entry_point_ = false;
  // Filled in ascending order during the scan, which the removal in Run relies on. The second
  // number is one past the instruction's last word.
  std::vector<std::pair<size_t, size_t>> removed_;  // instructions, from the first word to the last
  std::map<uint32_t, Type> types_;
  std::map<uint32_t, uint32_t> constants_;
  std::map<uint32_t, uint32_t> array_strides_;
  std::map<std::pair<uint32_t, uint32_t>, uint32_t> member_offsets_;  // by type and number
  std::map<uint32_t, Variable> variables_;
  std::map<uint32_t, Decorations> decorations_;
};

}  // namespace

bool IsSpirv(std::span<const uint8_t> code) {
  uint32_t magic;
  // The size is tested before the first word is read. The copy below is needed because the bytes
  // may not be aligned for a word.
  if (code.size() < kHeaderWords * sizeof magic) return false;
  std::memcpy(&magic, code.data(), sizeof magic);
  return magic == spv::MagicNumber;
}

Shader AdoptSpirv(std::span<const uint8_t> code, const Options& options) {
  Shader shader{};
  // Bytes after the last whole word are dropped: 43 bytes give 10 words. The caller's code stays
  // as it is, since the changes are made to this copy.
  shader.spirv.resize(code.size() / sizeof(uint32_t));
  std::memcpy(shader.spirv.data(), code.data(), shader.spirv.size() * sizeof(uint32_t));
  // After an error the shader still holds what was found up to then, so callers must look at the
  // error first.
  shader.error = Module(shader.spirv, options, shader).Run();
  return shader;
}

}  // namespace platform::shader
