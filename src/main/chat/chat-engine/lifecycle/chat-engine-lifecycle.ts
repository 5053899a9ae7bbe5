import { SESSION_ACTIVITY_TIMEOUT_MS } from '../engine-limits.ts';
import { EngineUnit } from '../engine-unit.ts';
import { startSessionWatchdog } from '../sessions/session-watchdog.ts';
import { currentTurnStartTs } from '../turns/turn-start.ts';

/** Where turns begin, and the start of their watchdog. */
export class ChatEngineLifecycle extends EngineUnit {
  startSessionWatchdog(sessionId: string, windowMs = SESSION_ACTIVITY_TIMEOUT_MS): void {
    startSessionWatchdog(this.host, sessionId, windowMs);
  }

  /** When the prompt that opened the current logical turn was written. */
  currentTurnStartTs(projectId: string, threadId: string): Promise<number | undefined> {
    return currentTurnStartTs(this.host, projectId, threadId);
  }
}
