/*
 * Translates the records that a harness prints during one run into results for the conversation.
 * harnessRecords picks the mapper once, and the object it returns may hold the state of that run,
 * so a run's records belong in one such object, in order, with close after the last. Codex and
 * Cline are read under an id that contains the run, and forSession then puts the thread's own
 * session id back on their events.
 */
import type { CliParseResult } from '../../../lib/types/driver.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { recordOf, textOf } from '../../../lib/wire-readers.ts';
import type { CliSessionRecord } from '../../drivers/cli-session.ts';
import { ClaudeTurn, mapClaudeCodeRecord } from '../../drivers/claude-code/claude-stream.ts';
import { ClineTurn, mapClineRecord } from '../../drivers/cline/cline-records.ts';
import { parseCodexJsonLine } from '../../drivers/codex/codex-stream-fold.ts';
import { mapOpenCodePart } from '../../drivers/opencode/v1/parts.ts';
import { openCodeIssue, requestUsage } from '../../drivers/opencode/wire.ts';
import { joinResults } from '../../drivers/headless/run-message.ts';
import { MuseTurn } from '../../drivers/muse/muse-turn.ts';

/** What the records of one run mean for the conversation. */
export interface HarnessRecords {
  map(record: unknown): CliParseResult | null | undefined;
  /** What the end of the run leaves open. */
  close?(): CliParseResult;
}

/** The ids that come out are the same whenever a journal is read again. */
export function harnessRecords(
  harnessId: string,
  session: CliSessionRecord,
  run: { id: string; root: string },
): HarnessRecords {
  const sessionId = session.id;
  switch (harnessId) {
    case 'codex':
      return codexRecords(session, run.id);
    case 'claude-code': {
      // The turn is made outside map, so the records of a run share it.
      const context = { session, sessionId, projectPath: run.root, turn: new ClaudeTurn() };
      return { map: (record) => mapClaudeCodeRecord(record, context) };
    }
    case 'muse': {
      // The message id comes from the run's id and not from a counter or the time, which keeps it
      // the same on a second reading.
      const turn = new MuseTurn({
        sessionId,
        messageId: `${run.id}:assistant`,
        // The program judges its calls there itself.
        isReviewed: false,
        allowance: undefined,
        transcript: () => '',
      });
      return { map: (record) => turn.mapRecord(record, 'output'), close: () => turn.close() };
    }
    case 'cline': {
      const turn = new ClineTurn(`${sessionId}:${run.id}`, 1);
      const own = (result: CliParseResult | undefined) => result && forSession(result, sessionId);
      return {
        // The turn sees a record first, and mapClineRecord gets just those for which it returned
        // nothing. That second mapper already receives the plain session id, so its result needs
        // no forSession.
        map: (record) =>
          isRecord(record) ? (own(turn.mapRecord(record)) ?? mapClineRecord(record, sessionId)) : undefined,
        close: () => forSession(turn.close(), sessionId),
      };
    }
    // An id without a case above is read as OpenCode's too.
    default:
      return { map: (record) => openCodeRecord(record, session, run.id) };
  }
}

/** Codex counts its items anew in each run, and a thread has many. */
function codexRecords(session: CliSessionRecord, runId: string): HarnessRecords {
  // For session s and run r the id is 's:r', which keeps apart items that two runs number alike.
  const context = { session, sessionId: `${session.id}:${runId}` };
  // The hooks do nothing, so reading a record sets off no refresh of usage or limits.
  const hooks = { refreshContextUsage: async () => {}, refreshRateLimits: async () => {} };
  return {
    map: (record) => {
      const result = parseCodexJsonLine(record, context, hooks);
      return result && forSession(result, session.id);
    },
  };
}

/**
 * Rewrites the field only on events that already have it, and copies them instead of changing
 * them. Ids inside messages and parts keep their run.
 */
function forSession(result: CliParseResult, sessionId: string): CliParseResult {
  const { events } = result;
  return events
    ? { ...result, events: events.map((event) => ('sessionId' in event ? { ...event, sessionId } : event)) }
    : result;
}

/** One line of `opencode run --format json`. All of a run's parts make one message. */
function openCodeRecord(value: unknown, session: CliSessionRecord, runId: string): CliParseResult | undefined {
  if (!isRecord(value)) return undefined;
  const sessionId = session.id;
  const nativeSessionId = textOf(value, 'sessionID');
  const native: CliParseResult = nativeSessionId ? { nativeSessionId } : {};
  if (value['type'] === 'error') {
    const issue = openCodeIssue(value['error'], 'The OpenCode session failed');
    return { ...native, events: [{ type: 'session.error', sessionId, error: issue.message, issue }] };
  }
  const messageId = `${runId}:assistant`;
  const received = recordOf(value, 'part');
  const part = received && mapOpenCodePart(ownPart(received, runId, messageId));
  // A record whose part has no mapping still hands on the native session id, which a later turn
  // needs to resume.
  if (!part) return native;
  // This relies on the session already holding what earlier records gave; until the message is
  // there, each mapped part announces it again.
  const isNew = !session.messages.some(({ id }) => id === messageId);
  // The message comes before the event for its part, so the part has something to belong to.
  return joinResults(
    native,
    isNew
      ? {
          messages: [{ id: messageId, role: 'assistant', createdAt: Date.now(), parts: [], harnessId: 'opencode' }],
        }
      : {},
    part.type === 'step-finish' && part.tokens
      ? { events: [{ type: 'usage.updated', sessionId, messageId, ...requestUsage(received['tokens']) }] }
      : {},
    { events: [{ type: 'message.part.updated', sessionId, part }] },
  );
}

/**
 * In run r, a part with id p1 becomes 'r:p1'; one without an id takes its type, as in 'r:text',
 * and one without either becomes 'r:part'. Parts of one type without ids therefore share an id
 * within the run.
 */
function ownPart(part: UnknownRecord, runId: string, messageID: string): UnknownRecord {
  return { ...part, id: `${runId}:${textOf(part, 'id') ?? textOf(part, 'type') ?? 'part'}`, messageID };
}
