import { isRecord } from '../../lib/validation.ts';
import type { Core } from '../core/core.ts';
import type { FirstUse } from '../core/first-use.ts';
import type { LocalAi } from '../local-ai/start-local-ai.ts';
import { SEARCH_SETTINGS_FILE } from './search-settings.ts';

/** Search by meaning. Nothing of it is loaded until somebody looks at its settings, or has switched it on. */
export function installSearch(core: Core, localAi: FirstUse<LocalAi>): void {
  const search = core.atFirstUse('search by meaning', ['search:'], async () =>
    (await import('./start-search.ts')).startSearch(core, await localAi.get()),
  );
  // Who has it switched off searches by words, and loads nothing for it.
  core.ipc.handle('search:warm', (_event, untilLoaded) => search.loaded?.prepare(untilLoaded === true) ?? false);
  core.onStart('upkeep', 'search by meaning', async () => {
    const settings = await core.storage.read(SEARCH_SETTINGS_FILE).catch(() => null);
    if (isRecord(settings) && settings['enabled'] === true) await search.get();
  });
  core.onQuit('services', 'search by meaning', () => search.loaded?.dispose());
}
