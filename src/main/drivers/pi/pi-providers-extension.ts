import { API_PACKAGES, type BaseUrlProvider } from '../../../lib/types/providers/base-url-provider.ts';

const APIS: Readonly<Record<string, string>> = {
  [API_PACKAGES.responses]: 'openai-responses',
  [API_PACKAGES.anthropic]: 'anthropic-messages',
};

/** A module that tells Pi of the user's providers without touching Pi's own files. It names each key's variable, never a key. */
export function piCustomProvidersExtension(providers: readonly BaseUrlProvider[]): string {
  const registrations = providers.map(
    (provider) => `  pi.registerProvider(${JSON.stringify(provider.id)}, ${JSON.stringify(configOf(provider))});`,
  );
  return `import type { ExtensionAPI } from '@earendil-works/pi-coding-agent';

export default function reroruvProviders(pi: ExtensionAPI) {
${registrations.join('\n\n')}
}
`;
}

function configOf({ name, baseURL, apiKeyEnvVar, npm, headers, models }: BaseUrlProvider) {
  return {
    name,
    baseUrl: baseURL,
    // Pi offers no model of a provider without a key, and a local server needs none.
    apiKey: apiKeyEnvVar ? `$${apiKeyEnvVar}` : 'local',
    api: APIS[npm] ?? 'openai-completions',
    headers,
    models: models.map((model) => ({
      id: model.id,
      name: model.name || model.id,
      reasoning: model.reasoning,
      input: model.vision === false ? ['text'] : ['text', 'image'],
      contextWindow: model.contextWindow ?? 128_000,
      maxTokens: model.maxOutputTokens ?? 16_384,
      cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
    })),
  };
}
