/*
 * Turns a provider's settings into indented JSON with a fixed order of keys.
 */
import type { ProviderClipboardRequest } from '../types/providers/base-url-provider.ts';

/** A provider's settings as text, the key included. */
export function serializeProviderClipboard(provider: ProviderClipboardRequest): string {
  const { harnessId, npm, name, baseURL, apiKey = '', headers = '', models, enabled = true } = provider;
  // An empty path becomes undefined, which JSON.stringify leaves out, whereas a missing key or
  // headers are written as empty strings.
  const routes = {
    usagePath: provider.usagePath || undefined,
    usageFormat: provider.usageFormat || undefined,
    modelsPath: provider.modelsPath || undefined,
  };
  return JSON.stringify({ harnessId, npm, name, baseURL, apiKey, headers, ...routes, models, enabled }, null, 2);
}
