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
    `The provider "${provider?.name ?? providerId}" is not available for ${name}. Enable it in the settings or choose another one.`,
  );
}
