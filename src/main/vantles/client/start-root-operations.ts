import { randomUUID } from 'node:crypto';
import type { Core } from '../../core/core.ts';
import { dialogParent } from '../../editor/dialog-parent.ts';
import { moveToTrash } from '../../editor/system-trash.ts';
import { AppToasts } from '../../system/app-toasts.ts';
import { VantleRootOperations, type VantleRootOperationsParts } from './vantle-root-operations.ts';

const SLOW_MS = 2_000;

/** Serves the file tree and the git panels of threads that work on Vantles. */
export function startRootOperations(
  core: Core,
  parts: Pick<VantleRootOperationsParts, 'service' | 'transfers' | 'previews'>,
): void {
  const { shell, privilegedIpc, scopeManager } = core;
  const toasts = new AppToasts(shell.windows);
  const operations = new VantleRootOperations({
    ...parts,
    projects: core.projectManager,
    threads: core.threadManager,
    threadCreation: core.threadCreation,
    projectFiles: core.projectFilesService,
    moveToTrash: (path) => moveToTrash(path),
    scopeNames: async (projectId) => {
      const { buckets } = await scopeManager.getBoardViaWorker(projectId);
      return new Map(buckets.map(({ id, name }) => [id, name]));
    },
    authorizePath: (path) => privilegedIpc.resolveScopedSource(path),
    chooseDestination: (name) =>
      shell.dialogs.showSave({ title: 'Save file as', defaultPath: name, ...dialogParent(shell.windows) }),
    async whileCopying(name, copy) {
      const id = `copy ${randomUUID()}`;
      const message = `${name} is being copied from its machine.`;
      const timer = setTimeout(() => toasts.broadcastAppToast({ id, type: 'runs', message }), SLOW_MS);
      try {
        await copy();
      } finally {
        clearTimeout(timer);
        toasts.dismissAppToast(id);
      }
    },
  });
  core.ipc.handle('vantle:rootOperation', (_event, project, thread, channel, args, expectedVantleId) =>
    operations.run(project, thread, channel, args, expectedVantleId),
  );
}
