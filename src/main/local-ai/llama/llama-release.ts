/** A llama.cpp release as it is published for one kind of machine: a ZIP for Windows, else a gzipped tar. */
export interface LlamaRuntimeAsset {
  archiveName: string;
  byteSize: number;
  /** In lower case. */
  sha256: string;
}

export interface LlamaRelease {
  tag: string;
  /** An archive lies at this address, a slash and its name. */
  baseUrl: string;
  /** By `process.platform`, a hyphen and `process.arch`. */
  assets: Readonly<Record<string, LlamaRuntimeAsset>>;
}

const TAG = 'b12651';

/** The release that the app installs where the machine has none. */
export const LLAMA_RELEASE: LlamaRelease = {
  tag: TAG,
  baseUrl: `https://github.com/ggml-org/llama.cpp/releases/download/${TAG}`,
  assets: {
    'linux-x64': {
      archiveName: `llama-${TAG}-bin-ubuntu-x64.tar.gz`,
      byteSize: 23_297_838,
      sha256: '17b242259181d5b1b1f7719aba27929700a8b0dab39bfaef1b971a992b397b38',
    },
    'linux-arm64': {
      archiveName: `llama-${TAG}-bin-ubuntu-arm64.tar.gz`,
      byteSize: 18_813_487,
      sha256: 'b4a8d17e16a1b42f6a1395dc5cd6967ec0d98005eb3be85b7eb893b082306ed4',
    },
    'darwin-arm64': {
      archiveName: `llama-${TAG}-bin-macos-arm64.tar.gz`,
      byteSize: 16_644_358,
      sha256: '264fd872de61679c45ad57e1e21c2a2a54e29b35734ecf3d50f24166447ab8d2',
    },
    'darwin-x64': {
      archiveName: `llama-${TAG}-bin-macos-x64.tar.gz`,
      byteSize: 12_434_934,
      sha256: '34c19771545479a783d3b68c446383ab703033890c052d3ff0b860a5c9f59e56',
    },
    'win32-x64': {
      archiveName: `llama-${TAG}-bin-win-cpu-x64.zip`,
      byteSize: 25_096_571,
      sha256: 'b2d794fa7587aba29f654d717ff9b73e31caeabf50a7766692903008bbe0855d',
    },
    'win32-arm64': {
      archiveName: `llama-${TAG}-bin-win-cpu-arm64.zip`,
      byteSize: 13_190_749,
      sha256: '756a62761e476536f007c866d46fa14125f6ca32d98cee6af14685659bd9f244',
    },
  },
};
