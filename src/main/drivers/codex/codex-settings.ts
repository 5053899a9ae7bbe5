import type { ThreadSettings } from '../../../lib/types/thread.ts';

export const OPENAI_PROVIDER = 'openai';
/** The share of a chosen context window after which Codex compacts. */
export const CODEX_COMPACT_LINE_SHARE = 0.9;

/** The provider of the user's own that the thread uses. */
export function customProviderId({ providerId }: ThreadSettings): string | undefined {
  return providerId && providerId !== OPENAI_PROVIDER ? providerId : undefined;
}

/** A model of a custom provider is stored under the provider's name. */
export function nativeModelId({ modelId = '', providerId }: ThreadSettings): string {
  return providerId && modelId.startsWith(`${providerId}/`) ? modelId.slice(providerId.length + 1) : modelId;
}

export function serviceTierFor({ providerId, inferenceMode }: ThreadSettings): 'ultrafast' | 'fast' | 'default' {
  if (providerId !== OPENAI_PROVIDER) return 'default';
  return inferenceMode === 'ultrafast' || inferenceMode === 'fast' ? inferenceMode : 'default';
}
