import { basename, join } from 'node:path';
import { Logger } from '../base/logger.ts';
import type { Core } from '../core/core.ts';
import { appServiceRegistry } from '../system/app-service-registry.ts';
import { LlamaRuntimeService } from './llama/llama-runtime-service.ts';
import { type ListedServer, LocalAiRuntimeRegistry } from './llama/local-ai-runtime-registry.ts';
import { RuntimeInstall } from './llama/runtime-install.ts';
import { SpawnedLlamaServer } from './llama/spawned-llama-server.ts';
import { registerLocalAiIpc } from './local-ai-handlers.ts';
import { ModelAdoption } from './models/model-adoption.ts';
import { LocalAiLogs } from './servers/local-ai-logs.ts';

export interface LocalAi {
  /** Which llama.cpp server the machine has. */
  readonly llama: LlamaRuntimeService;
  /** The one owner of the model servers that features need. */
  readonly runtimes: LocalAiRuntimeRegistry;
  dispose(): Promise<void>;
}

/** The model servers that the app starts for itself, and the settings of those that the user starts. */
export async function startLocalAi(core: Core, hasPtySession: (id: string) => boolean): Promise<LocalAi> {
  const { configRoot, ipc, shell, external } = core;
  const llama = new LlamaRuntimeService({ configRoot });
  // Before the first server starts, so that none of this launch is taken for a left-over.
  await endLeftOvers(llama);
  const hooks = {
    registerProcess: (pid: number, command: string, cwd: string) => llama.registerServerProcess(pid, command, cwd),
    unregisterProcess: (pid: number) => llama.unregisterServerProcess(pid),
    listServer: ({ label, modelFile, ...server }: ListedServer) => {
      const name = label === 'search' ? 'Model for search' : 'Model for dictation';
      const id = appServiceRegistry.register({ kind: 'server', name, detail: basename(modelFile), ...server });
      return () => appServiceRegistry.unregister(id);
    },
  };
  const { llamaCppUnload } = await core.storage.getConfig();
  const runtimes = new LocalAiRuntimeRegistry(SpawnedLlamaServer.launch, hooks, llamaCppUnload);
  core.hooks.settingsChanged.add((config, patch) => {
    if (patch.llamaCppUnload !== undefined) runtimes.setUnloadOption(config.llamaCppUnload);
  });
  const logs = new LocalAiLogs(join(configRoot, 'local-ai', 'logs'));
  const adoption = new ModelAdoption(join(configRoot, 'local-models'));
  const install = new RuntimeInstall(llama, (progress) => core.broadcast('localAi:installProgress', progress));
  core.work.add(() => (install.isRunning ? [{ kind: 'download', name: 'llama.cpp', endsWith: 'app' }] : []));
  registerLocalAiIpc({ ipc, shell, external, logs, adoption, llama, install, hasPtySession });
  return {
    llama,
    runtimes,
    async dispose() {
      install.cancel();
      logs.dispose();
      await runtimes.dispose();
      await llama.clearOrphanJournal();
    },
  };
}

/** A crash leaves model servers running, each with gigabytes of memory. */
async function endLeftOvers(llama: LlamaRuntimeService): Promise<void> {
  try {
    await llama.recoverOrphans();
  } catch (error) {
    Logger.error('Llama-server orphan recovery failed (non-fatal):', error);
  }
}
