import type { ThreadIndexingStage } from './thread-index.ts';

export interface SearchModelFile {
  path: string;
  sourceUrl: string;
  byteSize: number;
  /** In lower case. */
  sha256: string;
}

/** A model that the app can download. */
export interface SearchModelArtifact {
  /** Also the name of its folder. */
  id: string;
  runtime: 'gguf';
  label: string;
  description: string;
  quantization: string;
  dimensions: number;
  contextTokens: number;
  /** What the model expects in front of a query, and of a text to be found. */
  queryPrefix: string;
  documentPrefix: string;
  platforms: string[];
  architectures: string[];
  files: SearchModelFile[];
  byteSize: number;
  license: string;
  attribution: string;
  sourcePageUrl: string;
  minimumMemoryBytes: number;
  /** The one for whoever has no wish. */
  isDefault?: true;
}

export type SearchModelDownloadState =
  | { state: 'downloading'; bytesReceived: number; totalBytes: number; resumedFromBytes?: number }
  | { state: 'verifying'; bytesReceived: number; totalBytes: number }
  | { state: 'installed'; installedAt: number }
  /** The bytes are kept for the next try. */
  | { state: 'cancelled'; cancelledAt: number; bytesReceived: number; totalBytes: number }
  | { state: 'failed'; failedAt: number; message: string; bytesReceived: number; totalBytes: number };

export interface InstalledSearchModel {
  id: string;
  /** Null for an imported one. */
  artifactId: string | null;
  label: string;
  runtime: string;
  dimensions: number;
  /** 0 when unknown. */
  contextTokens: number;
  queryPrefix: string;
  documentPrefix: string;
  byteSize: number;
  installedAt: number;
  directory: string;
  source: 'catalog' | 'imported';
}

export interface SearchSettings {
  enabled: boolean;
  activeModelId: string | null;
  /** How much the model reads at once. */
  contextTokens: number;
}

export interface SearchIndexingDetail {
  threadTitle: string;
  stage: ThreadIndexingStage;
  completedChunks: number;
}

export interface SearchStatus {
  /** Searches find threads by meaning now. */
  active: boolean;
  /** A llama.cpp server is there, and new enough. */
  runtimeAvailable: boolean;
  runtimeSupported: boolean;
  runtimeBuild: number | null;
  modelReady: boolean;
  activeModelId: string | null;
  indexedThreads: number;
  pendingThreads: number;
  totalThreads: number;
  indexing: boolean;
  dimensions: number;
  lastIndexedAt: number | null;
  error: string | null;
  progress: SearchIndexingDetail | null;
}

/** All that Settings shows. */
export interface SearchState {
  status: SearchStatus;
  settings: SearchSettings;
  models: InstalledSearchModel[];
  catalog: SearchModelArtifact[];
  /** Of each artifact whose download ran since the start. */
  downloads: Record<string, SearchModelDownloadState>;
}

export type SearchProgress =
  | { kind: 'state'; state: SearchState }
  | { kind: 'download'; artifactId: string; download: SearchModelDownloadState };

export interface SearchModelPathCheck {
  normalizedPath: string;
  wasNormalized: boolean;
  runtime: 'gguf';
  /** What the name says of the model. */
  parsedIdentity: SearchModelIdentity | null;
  ok: boolean;
  code: 'valid' | 'empty' | 'unsupported-format' | 'permission-denied' | 'not-found';
  reason: string;
  detectedExtension?: string;
}

export interface SearchModelIdentity {
  displayName: string;
  quantization?: string;
  size?: string;
}
