import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord } from '../../lib/validation.ts';
import type { Core } from '../core/core.ts';
import type { FirstUse } from '../core/first-use.ts';
import type { LocalAi } from '../local-ai/start-local-ai.ts';
import { SearchStorage } from './models/search-storage.ts';
import { SEARCH_SETTINGS_FILE } from './search-settings.ts';
import { pruneSummaries, summaryFile } from './summaries/summary-files.ts';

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
  // They hold the words of their threads, and go with them whether or not the search is on.
  const { summaries } = new SearchStorage(join(core.configRoot, 'search'));
  const prune = (): Promise<void> =>
    pruneSummaries(summaries, () => core.database.all<{ id: string }>('SELECT id FROM threads').map(({ id }) => id));
  core.hooks.threadDeleted.add((_projectId, id) => rm(summaryFile(summaries, id), { force: true }));
  core.hooks.projectDeleted.add(prune);
  core.onStart('upkeep', 'summaries of deleted threads', prune);
  core.onQuit('services', 'search by meaning', () => search.loaded?.dispose());
}
