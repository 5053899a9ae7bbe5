/** A release of the MLX Metal library: a Python package that carries it. */
export interface MlxMetalRelease {
  version: string;
  wheelName: string;
  wheelUrl: string;
  wheelSha256: string;
  wheelCeilingBytes: number;
  /** Of the library itself. */
  metallibSha256: string;
  metallibBytes: number;
}

/** None is pinned yet; a library that is on the machine serves as well. */
export const MLX_METAL_RELEASE: MlxMetalRelease | undefined = undefined;
