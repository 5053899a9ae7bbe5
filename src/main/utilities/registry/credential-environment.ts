import type { UtilityCredential } from '../../../lib/types/utility.ts';
import { addKeyMasks } from '../../base/secret-masks.ts';

/** The values of a utility's credentials by their variables. An optional one that cannot be read is left out. */
export async function credentialEnvironment(
  credentials: readonly UtilityCredential[],
  resolveSecret: (ref: string) => Promise<string>,
): Promise<Record<string, string>> {
  const environment: Record<string, string> = {};
  for (const { environmentVariable, secretRef, required } of credentials) {
    if (!environmentVariable) continue;
    try {
      environment[environmentVariable] = await resolveSecret(secretRef);
    } catch (error) {
      if (required) throw error;
    }
  }
  // Servers repeat in their refusals what they were sent.
  addKeyMasks(environment);
  return environment;
}
