import { randomUUID } from 'node:crypto';

/** Carries the owner id of the instance that launched a process; children inherit it. */
export const OWNED_PROCESS_MARKER = 'RERORUV_OWNED';
/** Carries the id of the session that launched a process. */
export const OWNED_SESSION_MARKER = 'RERORUV_SESSION';

/** The pid says whether the instance still runs; the random part tells it from a later process with the same pid. */
export const INSTANCE_OWNER_ID = `i-${process.pid}-${randomUUID().slice(0, 8)}`;

const OWNER_ID = /^i-(\d+)-[0-9a-f]{8}$/;
/** The process table rounds a process's age to whole seconds. */
const START_TOLERANCE_MS = 5000;
/** Daemons that the whole machine shares: the adb server, the Android emulator and its machine process. */
const SHARED_DAEMONS = [
  /^"?(?:[^"]*[\\/])?adb(?:\.exe)?"?\s(?:.*\s)?fork-server(?:\s|$)/,
  /^"?(?:[^"]*[\\/])?qemu-system-[\w-]+(?:\.exe)?"?(?:\s|$)/,
  /^"?(?:[^"]*[\\/])?emulator(?:\.exe)?"?\s(?:.*\s)?(?:-avd\s|@)/,
];

export function isOwnerId(value: unknown): value is string {
  return typeof value === 'string' && OWNER_ID.test(value);
}

/** The process id inside an owner id. */
export function ownerPid(owner: string): number | undefined {
  const digits = OWNER_ID.exec(owner)?.[1];
  return digits === undefined ? undefined : Number(digits);
}

/** Whether the instance behind a stamp is among the processes alive. */
export function isOwnerRunning(owner: string, alive: ReadonlySet<number>): boolean {
  if (owner === INSTANCE_OWNER_ID) return true;
  const pid = ownerPid(owner);
  return pid !== undefined && pid !== process.pid && alive.has(pid);
}

/** An instance started from another one's agent shell must not pass that instance's stamp on. */
export function dropInheritedOwnership(environment: NodeJS.ProcessEnv = process.env): void {
  delete environment[OWNED_PROCESS_MARKER];
  delete environment[OWNED_SESSION_MARKER];
}

export function isSharedDaemon(command: string): boolean {
  return SHARED_DAEMONS.some((daemon) => daemon.test(command));
}

/** Whether a pid now names a newer process than the one recorded. */
export function isRecycledPid(startedAt: number | undefined, recordedAt: number): boolean {
  return startedAt !== undefined && startedAt > recordedAt + START_TOLERANCE_MS;
}

/** The start time behind the process table's elapsed time, `[[dd-]hh:]mm:ss`, as read at `capturedAt`. */
export function startedAtFromElapsed(elapsed: string, capturedAt: number): number | undefined {
  const match = /^(?:(?:(\d+)-)?(\d+):)?(\d+):(\d+)$/.exec(elapsed.trim());
  if (match === null) return undefined;
  const [days = 0, hours = 0, minutes = 0, seconds = 0] = match.slice(1).map((part) => Number(part ?? 0));
  return capturedAt - (((days * 24 + hours) * 60 + minutes) * 60 + seconds) * 1000;
}
