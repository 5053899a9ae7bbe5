/*
 * Wires thread search and the diagnostics service to the gateway's diagnostics executor, and hands
 * the search back to the caller.
 */
import type { Utilities } from '../../agent-tools/install.ts';
import type { Core } from '../../core/core.ts';
import { ThreadRepo } from '../../database/repositories/thread-repo.ts';
import type { ThreadSearchProvider } from './tdl-diagnostics-service.ts';

export interface DiagnosticsTool {
  /** By titles and words, and by meaning where the user has switched that on. */
  search: ThreadSearchProvider;
}

/** Gives every turn `tdl_util_diagnose`. */
export function installDiagnosticsTool(
  { atFirstUse, database, configRoot, threadSearch }: Core,
  { gateway }: Utilities,
): DiagnosticsTool {
  const tool: DiagnosticsTool = {
    // The ranking switch is read on each call, so a change of it takes effect without installing
    // again.
    search: async (query, scope) =>
      threadSearch.ranksByMeaning
        ? (await threadSearch.searchWithIntent(query, scope)).results
        : new ThreadRepo(database).searchViaWorker(query, scope, database.isSearchMetaReady()),
  };
  const service = atFirstUse('diagnostics tool', [], async () => {
    const { TdlDiagnosticsService } = await import('./tdl-diagnostics-service.ts');
    // Goes through the tool object at call time, so a search put there later is the one the
    // service uses.
    return new TdlDiagnosticsService({ database, configRoot, search: (query, scope) => tool.search(query, scope) });
  });
  gateway.setExecutor('diagnostics', async (input) => (await service.get()).runDiagnostics(input));
  return tool;
}
