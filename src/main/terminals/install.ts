import { createRequire } from 'node:module';
import { errorText } from '../../lib/error-text.ts';
import { Logger } from '../base/logger.ts';
import { isRemoteVantleId } from '../../lib/vantles/vantle.ts';
import type { Core } from '../core/core.ts';
import type { FirstUse } from '../core/first-use.ts';
import type { ProjectEnvService } from '../secrets/project-env-service.ts';
import type { Vantles } from '../vantles/vantles.ts';
import { PtyService } from './pty-service.ts';
import type { SpawnPty } from './pty-session.ts';
import { terminalWork } from './terminal-work.ts';
import { registerUnavailablePtyHandlers } from './unavailable-pty.ts';

/** Shells and commands in the dock. Undefined where this machine can't load what terminals need. */
export function installTerminals(
  core: Core,
  projectEnv: ProjectEnvService | undefined,
  vantles: FirstUse<Vantles> | undefined,
): PtyService | undefined {
  const { ipc, chatEngine } = core;
  let spawn: SpawnPty;
  try {
    ({ spawn } = loadPty());
  } catch (error) {
    Logger.error('Terminals are unavailable:', error);
    registerUnavailablePtyHandlers(ipc, errorText(error));
    return undefined;
  }
  const terminals = new PtyService({
    spawn,
    projects: core.projectManager,
    scopeRoots: core.scopeRoots,
    acpAgents: core.acpAgents,
    trackProcess: (...process) => chatEngine.units.processes.trackPtyProcess(...process),
    // Undefined for a thread whose vantle is not remote; vantles.get() is awaited just for remote
    // ones.
    threadLaunch: async (request) => {
      const thread = await core.threadManager.getThreadViaWorker(request.projectId, request.threadId);
      return vantles && isRemoteVantleId(thread?.settings?.vantleId)
        ? (await vantles.get()).terminals.threadLaunch(request)
        : undefined;
    },
    ...(vantles && { vantleLaunch: async (vantleId) => (await vantles.get()).terminals.shellLaunch(vantleId) }),
    // Without the service, or with nothing for this place, the launch gets an empty environment
    // and an empty skipped list.
    projectEnvironment: async (place) => {
      const own = await projectEnv?.environmentForLaunch(place);
      return { environment: own?.environment ?? {}, skipped: own?.preview.skipped ?? [] };
    },
  });
  chatEngine.units.processes.setPtyStopAnnouncer((pid) => terminals.announceStop(pid));
  terminals.register(ipc);
  core.work.add(async () => terminalWork(await terminals.runningCommands()));
  core.hooks.windowReleased.add(() => terminals.releaseWindow());
  core.onQuit('sessions', 'terminals', () => terminals.destroyAll());
  return terminals;
}

/** Compiled for one system and processor: loading it can fail on a machine of another kind. */
function loadPty(): typeof import('@lydell/node-pty') {
  // Required at call time, so a failed load throws inside the caller's try; a static import would
  // fail this whole module.
  return createRequire(import.meta.url)('@lydell/node-pty');
}
