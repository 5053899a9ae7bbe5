/*
 * Gives the process one supervisor of Pi hosts, made on first demand, and mirrors its hosts as
 * rows in the app's service registry. The supervisor calls back when its hosts change, and that
 * callback rebuilds the rows from what the supervisor reports at that moment. Reading the hosts
 * does not create it.
 */
import { Logger } from '../../../base/logger.ts';
import { type AppServiceRegistry, appServiceRegistry } from '../../../system/app-service-registry.ts';
import { spawnPiHost } from './host-process.ts';
import { PiHostSupervisor, type ReadPressure } from './pi-host-supervisor.ts';

const ROW_PREFIX = 'pi-host-';

let shared: PiHostSupervisor | undefined;

/** The one supervisor of this process: the drivers of all accounts share its hosts. */
export function piHostSupervisor(readPressure?: ReadPressure): PiHostSupervisor {
  // The first call's readPressure stays in force; a later caller's argument is ignored.
  if (shared) return shared;
  const supervisor: PiHostSupervisor = new PiHostSupervisor({
    spawn: spawnPiHost,
    readPressure,
    onHostsChanged: () => syncHostServices(supervisor, appServiceRegistry),
  });
  Logger.dev('TDL Pi host supervisor created');
  return (shared = supervisor);
}

/** Starts nothing. */
export function readPiHosts(): { pids: number[]; sessions: { sessionId: string; hostPid: number }[] } {
  return {
    pids: shared?.pids() ?? [],
    sessions: shared?.sessions().map((sessionId) => ({ sessionId, hostPid: shared?.hostOf(sessionId) ?? 0 })) ?? [],
  };
}

/** Lists each host among the app's services, with the work it carries. */
export function syncHostServices(supervisor: PiHostSupervisor, services: AppServiceRegistry): void {
  // Zero never passes, so a row without a pid, read as 0 below, counts as gone.
  const pids = supervisor.pids().filter((pid) => pid > 0);
  for (const { id, pid } of services.list()) {
    if (id.startsWith(ROW_PREFIX) && !pids.includes(pid ?? 0)) services.unregister(id);
  }
  for (const [index, pid] of pids.entries()) {
    const busy = supervisor.busyOn(pid);
    const load = busy === 0 ? 'No hosted threads' : `${busy} hosted thread${busy === 1 ? '' : 's'} working`;
    const isAlone = pids.length === 1;
    services.register({
      id: `${ROW_PREFIX}${pid}`,
      kind: 'worker',
      pid,
      name: isAlone ? 'TDL Pi host' : `TDL Pi host ${index + 1}`,
      detail: isAlone ? load : `Pi host ${index + 1} of ${pids.length}, ${load}`,
      // Bound to the pid, not to the index, which shifts when an earlier host goes.
      stop: async () => supervisor.stopHost(pid),
    });
  }
}
