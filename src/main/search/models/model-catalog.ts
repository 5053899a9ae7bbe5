/*
 * Lists the embedding models that can be downloaded and picks those for a given platform and
 * architecture. A seed holds what differs from file to file; it is joined with the values of the
 * family and with its publisher's repository and revision to make a full artifact. That happens
 * once, when the module loads, so callers get a new array on each call but share the artifact
 * objects in it.
 */
import type { SearchModelArtifact } from '../../../lib/types/search-model.ts';

const MODEL_HUB = 'https://huggingface.co';

/** The same for every file of the family. */
const FAMILY = {
  runtime: 'gguf',
  dimensions: 768,
  contextTokens: 8192,
  queryPrefix: 'task: search result | query: ',
  documentPrefix: 'title: none | text: ',
  platforms: ['linux', 'darwin', 'win32'],
  architectures: ['x64', 'arm64'],
  license: 'Apache-2.0',
} as const;

/** Each publisher's files at the revision whose digests are listed. */
const PUBLISHERS = {
  unsloth: {
    repository: 'unsloth/embeddinggemma-2-GGUF',
    revision: '031f0d4b35536f69ab3509d4893c923264fcf253',
    attribution: 'EmbeddingGemma 2 by Google, quantized by Unsloth',
  },
  ggml: {
    repository: 'ggml-org/embeddinggemma-2-GGUF',
    revision: 'bfcd298762cc34d0357ece5ebdd31791a3a374d8',
    attribution: 'EmbeddingGemma 2 by Google, converted by ggml-org',
  },
} as const;

/**
 * The size and digest belong to the file at the publisher's pinned revision, so whoever moves a
 * revision has to renew both for each seed of that publisher.
 */
interface Seed {
  /**
   * It has to pass isSearchModelId, since pages ask for a download by this id.
   */
  id: string;
  /**
   * It becomes part of the file name in the download address, so its spelling and case must match
   * the repository.
   */
  name: string;
  quantization: string;
  publisher: keyof typeof PUBLISHERS;
  byteSize: number;
  sha256: string;
  minimumMemoryBytes: number;
  description: string;
  isDefault?: true;
}

/**
 * They run from the smallest file to the largest, and neither map nor filter changes that order.
 */
const GEMMA2_SEEDS: readonly Seed[] = [
  {
    id: 'embeddinggemma-2-ud-q4-k-xl',
    name: 'UD-Q4_K_XL',
    quantization: 'Q4_K_XL',
    publisher: 'unsloth',
    byteSize: 175_673_856,
    sha256: 'ea905fd08e8061db77a0031cbb5096d459d7cfd2bdd0ad2ba66e483f16719493',
    minimumMemoryBytes: 700_000_000,
    description:
      'Smallest Unsloth dynamic quantization. The quickest download and the lightest memory, at some cost to retrieval precision.',
  },
  {
    id: 'embeddinggemma-2-ud-q5-k-xl',
    name: 'UD-Q5_K_XL',
    quantization: 'Q5_K_XL',
    publisher: 'unsloth',
    byteSize: 210_055_680,
    sha256: 'a9d7a3b7eb421113f05e964e10882676f10fff83811b7876d5bb983db7c7ac41',
    minimumMemoryBytes: 800_000_000,
    description:
      'Balanced Unsloth dynamic quantization. Near-full retrieval quality at roughly a third of full-precision size.',
  },
  {
    id: 'embeddinggemma-2-ud-q6-k-xl',
    name: 'UD-Q6_K_XL',
    quantization: 'Q6_K_XL',
    publisher: 'unsloth',
    byteSize: 248_812_032,
    sha256: 'dc84f042bc3ffbe6122b3b38b2fb299d66f5f37b276c9d458db85d4a4f1e6ba3',
    minimumMemoryBytes: 900_000_000,
    description: 'Higher-fidelity Unsloth dynamic quantization. A close match to 8-bit quality in a smaller file.',
  },
  {
    id: 'embeddinggemma-2-q8-0',
    name: 'Q8_0',
    quantization: 'Q8_0',
    publisher: 'ggml',
    byteSize: 309_855_456,
    sha256: '2188ac1deca4b77dffefd603c2776a9d76d9d74ec01841392982ebb840b09135',
    minimumMemoryBytes: 1_000_000_000,
    description:
      'Canonical 8-bit conversion from ggml-org. Effectively lossless retrieval and the recommended default.',
    isDefault: true,
  },
  {
    id: 'embeddinggemma-2-bf16',
    name: 'BF16',
    quantization: 'BF16',
    publisher: 'ggml',
    byteSize: 557_950_176,
    sha256: '68bae29d62fb8c7d23e98d21fd4662753ddd636e6b62b8a70dfe059a9844f216',
    minimumMemoryBytes: 1_500_000_000,
    description:
      'Full-precision bfloat16 weights. Reference fidelity for measuring a quantized build against, at twice the footprint.',
  },
];

/**
 * The four values named here are taken out of the seed because they are renamed, nested or looked
 * up; the rest, such as id and description, passes through unchanged.
 */
function toArtifact({ name, publisher, byteSize, sha256, ...seed }: Seed): SearchModelArtifact {
  const { repository, revision, attribution } = PUBLISHERS[publisher];
  // The name Q8_0 gives embeddinggemma-2-Q8_0.gguf, while the id of that seed is written in lower
  // case with dashes.
  const path = `embeddinggemma-2-${name}.gguf`;
  // Naming the revision keeps the bytes the same when the repository gets new uploads; otherwise
  // the digest would stop matching.
  const sourceUrl = `${MODEL_HUB}/${repository}/resolve/${revision}/${path}`;
  // The two lists are copied, since the family's own are readonly and would be shared by all
  // artifacts. The size stands both for the whole model and for its single file.
  return {
    ...FAMILY,
    platforms: [...FAMILY.platforms],
    architectures: [...FAMILY.architectures],
    ...seed,
    label: `EmbeddingGemma 2 · ${name}`,
    byteSize,
    files: [{ path, sourceUrl, byteSize, sha256 }],
    attribution,
    sourcePageUrl: `${MODEL_HUB}/${repository}`,
  };
}

const SEARCH_MODEL_CATALOG: readonly SearchModelArtifact[] = GEMMA2_SEEDS.map(toArtifact);

/** What can run on such a machine. */
export function searchModelsForRuntime(
  platform: NodeJS.Platform = process.platform,
  architecture: NodeJS.Architecture = process.arch,
): SearchModelArtifact[] {
  // A platform that the family doesn't name, such as freebsd, gets an empty list and no error.
  return SEARCH_MODEL_CATALOG.filter(
    ({ platforms, architectures }) => platforms.includes(platform) && architectures.includes(architecture),
  );
}
