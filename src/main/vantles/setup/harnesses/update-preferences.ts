import { isRecord } from '../../../../lib/validation.ts';
import type { StorageEngine } from '../../../storage/storage-engine.ts';
import { VANTLE_REGISTRY_PATH } from '../../registry/registry-path.ts';

// Read at every start, so it loads nothing else.

export const PREFERENCES_PATH = 'harness-auto-update.json';

/** Whether some harness is to be kept up to date, and there is a machine to do it on. */
export async function wantsAutoUpdates(storage: Pick<StorageEngine, 'read'>): Promise<boolean> {
  if ((await chosenHarnesses(storage)).length === 0) return false;
  const registry = await storage.read(VANTLE_REGISTRY_PATH);
  return isRecord(registry) && Array.isArray(registry['vantles']) && registry['vantles'].length > 0;
}

export async function chosenHarnesses(storage: Pick<StorageEngine, 'read'>): Promise<string[]> {
  const preferences = await storage.read(PREFERENCES_PATH);
  return isRecord(preferences) ? Object.keys(preferences).filter((id) => preferences[id] === true) : [];
}
