import type { BaseUrlProvider } from '../../src/lib/types/providers/base-url-provider.ts';

/** A provider as the user added it, with the one model `model-x`. */
export function providerRecord(
  fields: Pick<BaseUrlProvider, 'id' | 'harnessId' | 'baseURL'> & Partial<BaseUrlProvider>,
): BaseUrlProvider {
  return {
    name: 'Mine',
    npm: '@ai-sdk/openai-compatible',
    enabled: true,
    createdAt: 0,
    updatedAt: 0,
    models: [{ id: 'model-x', providerId: fields.id, name: 'model-x', reasoning: false, contextWindow: 1000 }],
    ...fields,
  };
}
