import { DEFAULT_AGENT_ID, PI_AGENT_ID } from '../agents.ts';
import type { ThreadSettings } from '../types/thread.ts';

/** The machine that the app itself runs on. */
export const LOCAL_VANTLE_ID = 'local';

/** Begins the id of every session whose turns a Vantle runs by itself. */
const VANTLE_SESSION_PREFIX = 'vantle-';

export function isRemoteVantleId(id: unknown): id is string {
  return typeof id === 'string' && id !== '' && id !== LOCAL_VANTLE_ID;
}

/** Whether turns with these settings run on a Vantle by themselves. Pi is driven from here, wherever it works. */
export function runsOnVantle(settings: Pick<ThreadSettings, 'vantleId' | 'harnessId'> | undefined): boolean {
  return isRemoteVantleId(settings?.vantleId) && !isPi(settings);
}

/** Whether turns with these settings are driven from here while Pi works on a Vantle. */
export function drivesPiOnVantle(settings: Pick<ThreadSettings, 'vantleId' | 'harnessId'> | undefined): boolean {
  return isRemoteVantleId(settings?.vantleId) && isPi(settings);
}

export function newVantleSessionId(): string {
  return `${VANTLE_SESSION_PREFIX}${globalThis.crypto.randomUUID()}`;
}

export function isVantleSessionId(sessionId: string | undefined): sessionId is string {
  return sessionId?.startsWith(VANTLE_SESSION_PREFIX) === true;
}

function isPi(settings: Pick<ThreadSettings, 'harnessId'> | undefined): boolean {
  return (settings?.harnessId ?? DEFAULT_AGENT_ID) === PI_AGENT_ID;
}
