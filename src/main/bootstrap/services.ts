import { join } from 'node:path';
import type { Ipc, Shell } from '../../shell/index.ts';
import { Database } from '../database/database.ts';
import { ProjectManager } from '../engines/project-manager.ts';
import { ScopeManager } from '../engines/scope-manager.ts';
import { appRendererNavigationTargets } from '../ipc/app-documents.ts';
import { createPathScopes } from '../ipc/path-scopes.ts';
import { PrivilegedIpcValidator } from '../ipc/privileged-ipc-validator.ts';
import { registerIpcHandlers } from '../ipc/register-ipc-handlers.ts';
import { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { ProviderConnectionService } from '../providers/provider-connection.ts';
import { getScopeRootPath, isUnpackagedLaunch } from '../storage/config-files.ts';
import { StorageEngine } from '../storage/storage-engine.ts';
import { createBackgroundIo } from '../system/background-io.ts';
import { Logger } from '../system/logger.ts';
import { bootDataGate } from './boot-gate.ts';
import type { BootstrapState } from './boot-state.ts';
import type { ActiveThreadProject } from './quit.ts';
import type { ShutdownPipeline } from './shutdown.ts';

export interface ServiceOptions {
  shell: Shell;
  root: string;
  state: BootstrapState;
  pipeline: ShutdownPipeline;
}

export interface Services {
  ipc: Pick<TrustedIpcMain, 'handle' | 'on'>;
  isTrustedNavigation(url: string): boolean;
  openExternal(url: string): void;
  activeProjects(): ActiveThreadProject[];
  openDataStores(): Promise<void>;
  /** What the first picture does not need. */
  startLateServices(): Promise<void>;
}

/** Creates the services, hands each its collaborators and serves their channels. Nothing is opened or started yet. */
export function createServices({ shell, root, pipeline }: ServiceOptions): Services {
  const storage = new StorageEngine({ root });
  const database = new Database(join(root, 'reroruv.db'));
  pipeline.add('storage', 'database', () => database.close());

  const backgroundIo = createBackgroundIo();
  const projectManager = new ProjectManager(database, { configRoot: root, backgroundIo });
  const scopeManager = new ScopeManager(database);
  const validator = new PrivilegedIpcValidator({
    navigationTargets: appRendererNavigationTargets({ pagesDirectory: shell.app.paths.pages, shippedBuild: !isUnpackagedLaunch() }),
    scopes: createPathScopes({
      configRoot: root, projectManager, getScopeRootPath,
      scopeManager: { getBoardSnapshot: async (projectId) => scopeManager.getBoard(projectId) },
    }),
  });
  const ipc = new TrustedIpcMain(shell.ipc, validator);
  const gatedIpc = new TrustedIpcMain(afterDataGate(shell.ipc), validator);

  registerIpcHandlers({ ipc: gatedIpc, storage, settingsFollowers: { windows: shell.windows } });

  return {
    ipc,
    isTrustedNavigation: (url) => validator.isTrustedNavigation(url),
    openExternal: (url) => Logger.info('Would open', url),
    activeProjects: () => [],
    async openDataStores() {
      await Promise.all([storage.initialize(), database.init()]);
    },
    async startLateServices() {
      new ProviderConnectionService({ windows: shell.windows }).register(gatedIpc);
    },
  };
}

/** Pages ask as soon as they load; the answers wait until the stores are open. */
function afterDataGate(ipc: Ipc): Pick<Ipc, 'handle' | 'on' | 'removeHandler'> {
  return {
    handle: (channel, handler) => ipc.handle(channel, async (...args) => {
      await bootDataGate.read();
      return handler(...args);
    }),
    on: (channel, listener) => ipc.on(channel, listener),
    removeHandler: (channel) => ipc.removeHandler(channel),
  };
}
