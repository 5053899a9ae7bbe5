/*
 * Turns a turn's utility event into one JSON line and appends it to the daily log.
 */
import type { UnknownRecord } from '../../../lib/validation.ts';
import { dailyLogRelativePath } from '../../base/log-paths.ts';
import type { StorageEngine } from '../../storage/storage-engine.ts';
import type { UtilityTurnState } from './turn-state.ts';

export const UTILITY_EVENTS_LOG_FILE = 'utility-events.jsonl';

/** Writes one line of the day's log for what changed or revealed a turn's utilities. */
export type Audit = (turn: UtilityTurnState, action: string, details: UnknownRecord) => Promise<void>;

export function createAudit(storage: Pick<StorageEngine, 'appendRaw'>): Audit {
  return ({ id: turnId, request: { harnessId, projectId, threadId } }, action, { action: own, ...details }) => {
    // The details' own `action` becomes `toolAction`, as it would otherwise replace the event's.
    // The other details are spread last, so one named like a field before it, such as `threadId`,
    // wins.
    const line = { timestamp: Date.now(), action, turnId, harnessId, projectId, threadId, toolAction: own, ...details };
    return storage.appendRaw(dailyLogRelativePath(UTILITY_EVENTS_LOG_FILE), `${JSON.stringify(line)}\n`);
  };
}
