import type { LocalAiServerEntry } from './app-config.ts';

/** The program that serves a model: llama.cpp's `llama-server`, or `mlx_lm.server`. */
export type LocalAiEngine = LocalAiServerEntry['runtime'];

/** What this machine has of an engine. */
export interface LocalAiRuntimeInfo {
  runtime: LocalAiEngine;
  platform: string;
  installed: boolean;
  /** Empty when the program was not found, as is the version. */
  path: string;
  version: string;
  installer: 'homebrew' | null;
  installerPath: string;
  updateAvailable: boolean;
  latestVersion: string;
  /** A sentence for the user. */
  detail: string;
}

export interface LocalAiProbeResult {
  /** It answers requests; a server that still loads its model does not. */
  ready: boolean;
  /** Something holds the port, be it another program. */
  isTaken: boolean;
  models: string[];
  /** Empty when ready. */
  error: string;
}

export interface LocalAiLog {
  /** With `pty` the row's own terminal shows everything. */
  source: 'file' | 'pty';
  lines: string[];
  /** Where a server that can write a log file should write it. */
  path: string;
}

export interface LocalAiModelLocation {
  /** A GGUF file, or the folder of an MLX model. */
  path: string;
  bytes: number;
}

/** Which engine runs a repository of the hub; one that can't be judged stays on the engine it has. */
export type LocalAiRepoDecision =
  | { kind: 'engine'; engine: LocalAiEngine; message: string }
  | { kind: 'unsupported' | 'unknown'; message: string };

export interface LlamaRuntimeInstallation {
  path: string;
  source: 'environment' | 'managed' | 'canonical' | 'homebrew' | 'path';
  realPath: string;
  /** The release's tag, for the copy that the app installed. */
  version?: string;
}

/** Which llama.cpp server the app uses for itself. */
export interface LlamaRuntimeStatus {
  available: boolean;
  version?: string;
  selectedPath?: string;
  selectedBuild?: number;
  /** The first is selected. */
  installations: LlamaRuntimeInstallation[];
  managedDir: string;
  releaseTag: string;
  /** Nothing was found, and there is something to download. */
  downloadRequired: boolean;
  downloadName?: string;
  downloadByteSize?: number;
}

export interface LlamaInstallProgress {
  bytesReceived: number;
  totalBytes: number;
}
