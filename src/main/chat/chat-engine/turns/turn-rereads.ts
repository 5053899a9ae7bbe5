/*
 * Reads a turn's messages from the harness's own transcript and joins them with what the thread
 * has stored. While a turn runs, both sources are merged for display, and a failure of one leaves
 * the other. To keep a turn, readTurnMessages loads, stamps and cuts it down, and its result goes
 * to storeTurnMessages, which merges it around an anchor message and writes what differs. A failed
 * turn takes the same two steps, with errors logged instead of thrown.
 */
import { saidAt } from '../../../../lib/conversation/said-at.ts';
import { errorText } from '../../../../lib/error-text.ts';
import type { AgentMessage, PartTime } from '../../../../lib/types/agent-message.ts';
import type { AgentDriver } from '../../../../lib/types/driver.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import { stampAccount, stampHarnessId } from '../../../drivers/message-stamps.ts';
import {
  withoutEchoes,
  mergeAgentMessages,
  restoreMirrorAccount,
  restoreMirrorThinkingLevel,
} from '../messages/chat-engine-message-merge.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { applyGenerationStamps } from './turn-stamps.ts';
import { storeOnceThereIsRoom } from './unsaved-answers.ts';
import { maskMessages } from '../../../base/secret-masks.ts';

/**
 * With four pages of 100, at most the newest 400 stored messages are looked through for the start
 * of the turn.
 */
const MIRROR_PAGE = 100;
const MAX_MIRROR_PAGES = 4;
const CAPTURE_PAGE = 40;

/** What is known of a running turn, from its harness and from the store: each may hold what the other lacks. */
export async function turnTranscriptMessages(host: ChatEngine, record: SessionRecord): Promise<AgentMessage[]> {
  // Caught here and not in the try below, so that a harness that can't be read still leaves the
  // stored messages.
  const reported = await readDriverMessages(host, record).catch((error: unknown) => {
    host.log.dev('turn transcript re-read failed:', error);
    return [];
  });
  try {
    return mergeAgentMessages(await readMirror(host, record), reported);
  } catch (error) {
    host.log.dev('turn mirror re-read failed:', error);
    return reported;
  }
}

async function readDriverMessages(host: ChatEngine, record: SessionRecord): Promise<AgentMessage[]> {
  const driver = host.units.turns.sessionDriver(record.sessionId);
  return driver ? loadTurnMessages(driver, record) : [];
}

async function loadTurnMessages(
  driver: AgentDriver,
  { projectPath, sessionId, threadId, activeTurnUserMessageId }: SessionRecord,
): Promise<AgentMessage[]> {
  // Without a user message id, or with a driver that has no loadMessagesSince, this is the whole
  // session, so callers can't count on getting one turn.
  const loading =
    activeTurnUserMessageId && driver.loadMessagesSince
      ? driver.loadMessagesSince(projectPath, sessionId, activeTurnUserMessageId)
      : driver.loadMessages(projectPath, sessionId);
  // Both ways of reading a turn come through here, so neither shows or stores messages that
  // weren't masked.
  return maskMessages(threadId, await loading);
}

async function readMirror(
  host: ChatEngine,
  { projectId, threadId, activeTurnUserMessageId }: SessionRecord,
): Promise<AgentMessage[]> {
  let messages: AgentMessage[] = [];
  for (let page = 0; page < MAX_MIRROR_PAGES; page += 1) {
    const oldest = messages[0];
    // Undefined in the first round, which asks for a page without a bound. Later rounds go back
    // from the oldest message held so far.
    const before = oldest && { createdAt: oldest.createdAt, id: oldest.id };
    const { messages: older, hasOlder } = await host.threadManager.loadMessagePage(
      projectId,
      threadId,
      before,
      MIRROR_PAGE,
    );
    messages = [...older, ...messages];
    // A turn of 250 messages ends the loop on the third page, where its user message turns up. An
    // empty page has to end it too, because the bound would stay the same and the same page would
    // be asked for again.
    if (older.length === 0 || !hasOlder || older.some(({ id }) => id === activeTurnUserMessageId)) break;
  }
  return messages;
}

export interface TurnMessages {
  messages: AgentMessage[];
  /** Where the turn stands in the stored conversation. */
  anchorId: string;
}

/** The harness's messages of the session's current turn, as they may be stored. */
export async function readTurnMessages(
  host: ChatEngine,
  record: SessionRecord,
  userMessageId = record.activeTurnUserMessageId,
  driver = host.units.turns.sessionDriver(record.sessionId),
): Promise<TurnMessages | undefined> {
  if (!driver) return undefined;
  // The copy carries the id that was asked for, which may differ from the one in the record.
  const loaded = await loadTurnMessages(driver, { ...record, activeTurnUserMessageId: userMessageId });
  // An account that can't be resolved costs the messages their account stamp, not their place in
  // the store.
  const account = await host.state.accountRegistry.resolve(record.driverId, record.accountId).catch(() => undefined);
  const named = stampHarnessId(loaded, record.driverId);
  const stamped = account ? stampAccount(named, account.id, account.label) : named;
  // Without an id the last user message opens the turn: for user, assistant, user, assistant this
  // is index 2.
  const start = stamped.findLastIndex(({ id, role }) => (userMessageId ? id === userMessageId : role === 'user'));
  // At -1 the prompt isn't in the transcript, and everything loaded counts as the turn.
  const messages = start > 0 ? stamped.slice(start) : stamped;
  const anchorId = userMessageId ?? messages.at(-1)?.id;
  return anchorId === undefined || messages.length === 0 ? undefined : { messages, anchorId };
}

/** Merges them into the thread, without the harness's echoes of the app's own prompts. Answers what is stored of the turn now. */
export async function storeTurnMessages(
  host: ChatEngine,
  record: SessionRecord,
  { messages, anchorId }: TurnMessages,
): Promise<AgentMessage[]> {
  const { projectId, threadId, sessionId } = record;
  const mirror = await host.threadManager.loadMessagePageAround(projectId, threadId, anchorId, CAPTURE_PAGE);
  const classified = withoutEchoes(messages);
  // Times and stamps are put on before the merge, so that the merged messages carry them into the
  // store.
  applyObservedTimes(host, sessionId, classified);
  applyGenerationStamps(host.state.generationClock, sessionId, classified);
  // Retired while its transcript was read: the thread is no longer the session's.
  if (!host.sessionRegistry.has(sessionId)) return [];
  const merged = mergeAgentMessages(mirror.messages, classified);
  const restored = restoreMirrorAccount(restoreMirrorThinkingLevel(merged, mirror.messages), mirror.messages);
  // Pictures are taken in from the anchor's time on. Without an anchor there is no such time, and
  // the step is left out.
  const anchor = restored.find(({ id }) => id === anchorId);
  const shown = anchor ? await withPictures(host, record, restored, saidAt(anchor)) : restored;
  // The rest is as it was read, and may have changed since.
  const changed = shown.filter((message) => !mirror.messages.includes(message));
  // Passed as a function so that the write can wait for a full disk. What is returned below is
  // therefore stored already.
  await storeOnceThereIsRoom(host, sessionId, () =>
    host.threadManager.upsertMessages(projectId, threadId, changed, sessionId),
  );
  return sinceMessage(shown, anchorId);
}

/**
 * An id that isn't found gives -1, which is raised to 0 and returns the whole list; slice(-1)
 * would return just the last message.
 */
export function sinceMessage(messages: readonly AgentMessage[], messageId: string): AgentMessage[] {
  return messages.slice(
    Math.max(
      0,
      messages.findLastIndex(({ id }) => id === messageId),
    ),
  );
}

/** Never rejects: an answer is stored without its pictures rather than not at all. */
async function withPictures(
  host: ChatEngine,
  record: SessionRecord,
  messages: AgentMessage[],
  since: number,
): Promise<AgentMessage[]> {
  const { projectId, threadId, projectPath } = record;
  try {
    const thread = await host.threadManager.getThread(projectId, threadId);
    const synchronized =
      thread && (await host.state.generatedArtifactService.synchronize(thread, projectPath, messages, { since }));
    // A thread that is gone by now gives no result, and the messages stay as they came.
    return synchronized?.messages ?? messages;
  } catch (error) {
    host.log.error('The pictures of an answer could not be taken in:', { threadId }, error);
    return messages;
  }
}

/** A turn that ended on a failure may never go idle, and what the agent did before would be lost. Never rejects. */
export async function captureFailedTurnTranscript(
  host: ChatEngine,
  record: SessionRecord,
  sessionId: string,
): Promise<AgentMessage[]> {
  try {
    const turn = await readTurnMessages(host, record);
    // A turn with nothing to store and a failure both answer with an empty list.
    return turn ? await storeTurnMessages(host, record, turn) : [];
  } catch (error) {
    const { projectId, threadId } = record;
    host.log.dev('Failed-turn transcript capture skipped:', {
      projectId,
      threadId,
      sessionId,
      error: errorText(error),
    });
    return [];
  }
}

/** Many harnesses don't say how long a step took; the engine saw it. */
export function applyObservedTimes(host: ChatEngine, sessionId: string, messages: readonly AgentMessage[]): void {
  const { reasoningTimes, toolTimes } = host.state;
  // The parts are changed in place, so callers keep using the list they passed in.
  for (const part of messages.flatMap(({ parts }) => parts)) {
    if (part.type === 'reasoning') part.time = complete(part.time, reasoningTimes.get(sessionId)?.get(part.id));
    if (part.type !== 'tool') continue;
    const time = complete(part.state.time, toolTimes.get(sessionId)?.get(part.id));
    // A tool's time needs a start. If neither side knows one, the state is left as it was.
    if (time?.start !== undefined) part.state.time = { ...time, start: time.start };
  }
}

/**
 * Takes one side whole and never mixes them. Own {start: 5} and seen {start: 4, end: 9} give the
 * seen one; own {start: 5, end: 8} stays, whatever was seen.
 */
function complete(own: PartTime | undefined, seen: PartTime | undefined): PartTime | undefined {
  return own?.start !== undefined && own.end !== undefined ? own : (seen ?? own);
}
