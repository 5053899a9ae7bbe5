/** One thinking level a model offers. */
export interface ThinkingPreset {
  /** The value the harness accepts. */
  id: string;
  label: string;
  description?: string;
}

export interface CatalogModel {
  /** As the harness addresses it; unique within its provider. */
  id: string;
  providerId: string;
  name: string;
  /** What an alias stands for now. */
  resolvedId?: string;
  /** The model takes a thinking level. */
  reasoning: boolean;
  thinkingPresets?: ThinkingPreset[];
  /** Applied when the model is chosen. */
  defaultThinkingLevel?: string;
  /** Only an explicit false marks a text-only model. */
  attachment?: boolean;
  toolcall: boolean;
  /** In tokens. */
  contextWindow?: number;
  /** What the user may choose between. */
  contextWindows?: number[];
  maxOutputTokens?: number;
  fastSupported?: boolean;
  ultrafastSupported?: boolean;
}

/** One provider with its models as one harness lists it; `harnessId` and `id` name it together. */
export interface ProviderCatalog {
  id: string;
  name: string;
  harnessId: string;
  models: CatalogModel[];
  /** The real list could not be read; `models` is a fallback or empty. */
  catalogStatus?: 'unavailable';
  catalogMessage?: string;
  /** Filled by discovery from what the driver declares. */
  supportsAttachments?: boolean;
}
