/*
 * Builds the search service and ties it to the rest of the app. The service gets its database,
 * storage and records along with a host object, through which it reaches the llama server, the
 * runtimes and the chat engine. Once it is initialized, its progress goes to the renderer, and
 * events about projects, archives and the selected runtime go to it. The handlers for the renderer
 * are registered last, so a failure while starting leaves none of them behind.
 */
import { join } from 'node:path';
import { Logger } from '../base/logger.ts';
import type { Core } from '../core/core.ts';
import { sendToRenderer } from '../ipc/renderer-delivery.ts';
import type { LocalAi } from '../local-ai/start-local-ai.ts';
import { searchModelsForRuntime } from './models/model-catalog.ts';
import { SearchStorage } from './models/search-storage.ts';
import { registerSearchHandlers } from './search-handlers.ts';
import { SearchService } from './search-service.ts';
import { SearchRecords } from './search-settings.ts';
import { budgetSearchSummaryPrompt, validateSearchSummary } from './summaries/search-summary-prompt.ts';
import { askAside } from '../chat/chat-engine/threads/asides.ts';
import { summarizeSearchThread } from '../chat/chat-engine/messages/search-summary.ts';

const DEFAULT_LIMIT = 20;

export async function startSearch(core: Core, { llama, runtimes }: LocalAi): Promise<SearchService> {
  const { chatEngine, threadBroadcast, hooks } = core;
  // Awaited before anything is built: if it rejects, no service exists and no hook is set.
  await llama.status();
  const service = new SearchService({
    database: core.database,
    io: core.backgroundIo,
    storage: new SearchStorage(join(core.configRoot, 'search')),
    records: new SearchRecords(core.storage),
    catalog: searchModelsForRuntime(),
    host: {
      // Functions and not values, so the path and build are looked up at the time of the call and
      // follow a later selection.
      llamaServerPath: () => llama.selectedPath(),
      runtimeBuild: () => llama.selectedBuild(),
      servers: runtimes,
      serverStarted: (pid) => core.agentProcesses.watchProcess(undefined, pid, 'llama-server', core.configRoot),
      subscribeCorpus: (listener) => threadBroadcast.subscribeThreadCorpus(listener),
      summarizeThread: async (request) => {
        // The request ends on whichever comes first, the caller's own signal or the one that
        // askAside passes in.
        const summary = await askAside(chatEngine, request, (ended) =>
          summarizeSearchThread(chatEngine, {
            ...request,
            signal: AbortSignal.any([request.signal, ended]),
            fitPrompt: budgetSearchSummaryPrompt,
            validateSummary: validateSearchSummary,
          }),
        );
        // The host promises a string, so a missing answer becomes an error that the caller handles
        // like other failures.
        if (summary === undefined) throw new Error('The thread is there no more.');
        return summary;
      },
    },
    log: Logger,
  });
  await service.initialize();
  service.onProgress((progress) => sendToRenderer(core.mainWindow()?.contents, 'search:progress', progress));
  core.work.add(() => service.downloadsInFlight.map((name) => ({ kind: 'download', name, endsWith: 'app' })));
  hooks.projectDeleted.add((projectId) => service.removeProject(projectId));
  hooks.archiveChanged.add(() => service.refreshArchiveVisibility());
  // Falls back to 20 results when no limit is given; a limit of 0 is passed on as it is.
  core.threadSearch.setIntentProvider((query, options) =>
    service.searchIntent(query, options.limit ?? DEFAULT_LIMIT, options),
  );
  llama.onSelected(() => service.runtimeChanged());
  registerSearchHandlers({ ipc: core.ipc, shell: core.shell, service, refreshRuntime: () => llama.status(true) });
  return service;
}
