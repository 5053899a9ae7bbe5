import type { ProviderIssue } from '../../../lib/provider-issue.ts';
import { withTimeout } from '../../../lib/timing.ts';
import type { AgentDriver } from '../../../lib/types/driver.ts';
import type { SessionRecord } from '../../../lib/types/session.ts';
import type { ChatEngine } from './chat-engine.ts';
import { notAvailable } from './not-available.ts';

export type SessionLiveness = 'busy' | 'idle' | 'wedged';

/** Replaces the session's timer, if it has one. */
export function startSessionWatchdog(_host: ChatEngine, _sessionId: string, _windowMs: number): void {}

/** Pushes an armed timer out by the whole default window; a session without one stays without. */
export function resetSessionWatchdog(_host: ChatEngine, _sessionId: string): void {}

export function clearSessionWatchdog(host: ChatEngine, sessionId: string): void {
  clearTimeout(host.state.sessionWatchdogs.get(sessionId));
  host.state.sessionWatchdogs.delete(sessionId);
}

export async function fireSessionWatchdog(_host: ChatEngine, _sessionId: string): Promise<void> {
  throw notAvailable('Watching a silent session');
}

export async function failWatchedSession(_host: ChatEngine, _record: SessionRecord, _sessionId: string, _issue: ProviderIssue): Promise<void> {
  throw notAvailable('Watching a silent session');
}

export async function failStalledSession(_host: ChatEngine, _record: SessionRecord, _sessionId: string, _silentMs: number): Promise<void> {
  throw notAvailable('Watching a silent session');
}

export function silentStallElapsedMs(record: SessionRecord): number {
  return Date.now() - (record.lastWorkEventAt ?? Date.now());
}

const PROBE_TIMEOUT_MS = 15_000;

/** The harness's own account, for drivers that can ask. One that fails or hangs is wedged. */
export async function probeSessionLiveness(driver: AgentDriver, record: SessionRecord, sessionId: string): Promise<SessionLiveness> {
  try {
    const busy = await withTimeout(Promise.resolve(driver.isSessionBusy?.(record.projectPath, sessionId)), PROBE_TIMEOUT_MS, 'The harness did not answer.');
    return busy ? 'busy' : 'idle';
  } catch {
    return 'wedged';
  }
}
