/*
 * Connects the IPC channels of the search to the search service. Arguments come from pages as
 * unknown values, so they are checked here first, and a bad one throws, which rejects the page's
 * call. Where the answer depends on the llama.cpp server, the handler looks for that program
 * before it asks the service.
 */
import { assertEnum, requireString } from '../../lib/validation.ts';
import type { Shell } from '../../shell/index.ts';
import { dialogParent } from '../editor/dialog-parent.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { validateSearchModelPath } from './models/model-path-check.ts';
import { isSearchModelId } from './models/search-storage.ts';
import type { SearchService } from './search-service.ts';

interface SearchHandlerContext {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  shell: Pick<Shell, 'dialogs' | 'windows'>;
  service: SearchService;
  /** Looks again which llama.cpp server the machine has. */
  refreshRuntime(): Promise<unknown>;
}

/** The channels by which pages watch and steer the search by meaning. */
export function registerSearchHandlers({ ipc, shell, service, refreshRuntime }: SearchHandlerContext): void {
  // The state is read last, so that it reflects both the server found just now and the models
  // still on the disk.
  ipc.handle('search:getState', async () => {
    await refreshRuntime();
    await service.refreshModels();
    return service.state();
  });
  // A missing mode is passed on as undefined, which leaves the choice to the service; any other
  // value than resume or restart throws.
  ipc.handle('search:downloadArtifact', (_event, id, mode) =>
    service.downloadArtifact(
      modelId(id, 'Artifact id'),
      mode === undefined ? undefined : assertEnum(mode, ['resume', 'restart'], 'Download mode'),
    ),
  );
  ipc.handle('search:cancelDownload', (_event, id) => service.cancelDownload(modelId(id, 'Artifact id')));
  ipc.handle('search:deleteModel', (_event, id) => service.deleteModel(modelId(id, 'Model id')));
  ipc.handle('search:pickModelFile', async () => {
    const chosen = await shell.dialogs.showOpen({
      title: 'Import an Embedding Model',
      choose: 'file',
      filters: [{ name: 'GGUF Embedding Model', extensions: ['gguf'] }],
      ...dialogParent(shell.windows),
    });
    // Null tells the page that nothing was chosen.
    return chosen?.[0] ?? null;
  });
  // The import tries the model on the server, so one installed a moment ago has to be known by
  // then.
  ipc.handle('search:importModel', async (_event, path) => {
    await refreshRuntime();
    return service.importModel(requireString(path, 'Model path'));
  });
  // Unlike the import, this answers a bad path with a reason to show instead of an error.
  ipc.handle('search:validateModelPath', (_event, path) =>
    validateSearchModelPath(requireString(path, 'Model path', true)),
  );
  ipc.handle('search:setContextTokens', (_event, tokens: unknown) => {
    // NaN and the infinities are numbers by type, hence the second test.
    if (typeof tokens !== 'number' || !Number.isFinite(tokens)) throw new TypeError('Context window must be a number.');
    return service.setContextTokens(tokens);
  });
  ipc.handle('search:setEnabled', async (_event, enabled: unknown) => {
    if (typeof enabled !== 'boolean') throw new TypeError('Enabled flag must be a boolean.');
    await refreshRuntime();
    await service.setEnabled(enabled);
  });
  // Null is a valid choice and leaves no model active, so it must not reach the id check, which
  // would throw.
  ipc.handle('search:setActiveModel', (_event, id) =>
    service.setActiveModel(id === null ? null : modelId(id, 'Model id')),
  );
  ipc.handle('search:rebuildIndex', () => service.rebuildIndex());
}

/**
 * The label names the argument in the error, as in "Artifact id is not valid".
 */
function modelId(value: unknown, label: string): string {
  if (!isSearchModelId(value)) throw new TypeError(`${label} is not valid`);
  return value;
}
