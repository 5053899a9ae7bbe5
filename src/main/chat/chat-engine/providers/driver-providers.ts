import { addKeyMask, addKeyMasks } from '../../../base/secret-masks.ts';
import type { DriverOptions } from '../../../drivers/driver-table.ts';
import type { EngineServices } from '../engine-services.ts';

/** For drivers, which may be made before the features that keep the user's providers and their keys. */
export function driverProviders(
  services: () => Promise<Pick<EngineServices, 'baseUrlProviders' | 'secretVault'>>,
): Pick<DriverOptions, 'baseUrlProviders' | 'secretVault'> {
  return {
    baseUrlProviders: {
      listEnabled: async (...query) => (await services()).baseUrlProviders?.listEnabled(...query) ?? [],
      getProvider: async (...query) => (await services()).baseUrlProviders?.getProvider(...query),
      readNativeApiKey: async (...query) => (await services()).baseUrlProviders?.readNativeApiKey(...query),
    },
    secretVault: {
      resolve: async (reference) => {
        const key = await (await services()).secretVault?.resolve(reference);
        if (key) addKeyMask(key);
        return key;
      },
    },
  };
}

/** Before an agent's own transcript is read: it may hold any secret that the agent had in an earlier run of the app. */
export async function loadSecretMasks(
  state: Pick<EngineServices, 'agentEnvironment' | 'agentSecrets' | 'baseUrlProviders' | 'secretVault'>,
  { projectId, threadId }: { projectId: string; threadId: string },
  harnessId: string,
): Promise<void> {
  addKeyMasks(process.env);
  const { baseUrlProviders, secretVault } = driverProviders(async () => state);
  const keys = (await baseUrlProviders.listEnabled(harnessId)).flatMap(({ apiKeyRef }) => apiKeyRef ?? []);
  // One that can't be read now is no reason to hide the conversation.
  await Promise.allSettled(keys.map((reference) => secretVault.resolve(reference)));
  const { agentEnvironment } = state;
  await state.agentSecrets?.loadSecretMasks(
    threadId,
    agentEnvironment && (() => agentEnvironment({ projectId, threadId, directory: '' })),
  );
}
