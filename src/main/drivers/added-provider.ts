import type { BaseUrlProvider } from '../../lib/types/providers/base-url-provider.ts';
import type { DriverOptions } from './driver-table.ts';

/**
 * The provider that the user added for a harness. Without it the prompt would go to the harness's own provider, under the
 * user's own account.
 */
export async function requireAddedProvider(
  { id, name }: { id: string; name: string },
  providers: Pick<DriverOptions['baseUrlProviders'], 'getProvider'>,
  providerId: string,
): Promise<BaseUrlProvider> {
  const provider = await providers.getProvider(id, providerId);
  if (provider?.enabled) return provider;
  throw new Error(
    provider
      ? `The provider “${provider.name}” is switched off for ${name}. Switch it on in Settings, under Providers, or choose another model.`
      : `The provider of this model was deleted for ${name}. Choose another model, or add it again in Settings, under Providers.`,
  );
}
