import { join } from 'node:path';
import { Logger } from '../base/logger.ts';
import type { Core } from '../core/core.ts';
import { sendToRenderer } from '../ipc/renderer-delivery.ts';
import { LlamaProgram } from './models/llama-program.ts';
import { searchModelsForRuntime } from './models/model-catalog.ts';
import { SearchStorage } from './models/search-storage.ts';
import { registerSearchHandlers } from './search-handlers.ts';
import { SearchService } from './search-service.ts';
import { SearchRecords } from './search-settings.ts';
import { budgetSearchSummaryPrompt, validateSearchSummary } from './summaries/search-summary-prompt.ts';

const DEFAULT_LIMIT = 20;

export async function startSearch(core: Core): Promise<SearchService> {
  const { chatEngine, threadBroadcast, hooks } = core;
  const program = new LlamaProgram();
  await program.refresh();
  const service = new SearchService({
    database: core.database,
    io: core.backgroundIo,
    storage: new SearchStorage(join(core.configRoot, 'search')),
    records: new SearchRecords(core.storage),
    catalog: searchModelsForRuntime(),
    host: {
      llamaServerPath: () => program.path,
      runtimeBuild: () => program.build,
      serverStarted: (pid) => core.agentProcesses.watchProcess(undefined, pid, 'llama-server', core.configRoot),
      subscribeCorpus: (listener) => threadBroadcast.subscribeThreadCorpus(listener),
      summarizeThread: (request) =>
        chatEngine.units.transcripts.summarizeSearchThread({
          ...request,
          fitPrompt: budgetSearchSummaryPrompt,
          validateSummary: validateSearchSummary,
        }),
    },
    log: Logger,
  });
  await service.initialize();
  service.onProgress((progress) => sendToRenderer(core.mainWindow()?.contents, 'search:progress', progress));
  hooks.downloadsInFlight.push(() => service.downloadsInFlight);
  hooks.projectDeleted.add((projectId) => service.removeProject(projectId));
  hooks.archiveChanged.add(() => service.refreshArchiveVisibility());
  core.threadSearch.setIntentProvider((query, options) =>
    service.searchIntent(query, options.limit ?? DEFAULT_LIMIT, options),
  );
  registerSearchHandlers({ ipc: core.ipc, shell: core.shell, service, refreshProgram: () => program.refresh() });
  return service;
}
