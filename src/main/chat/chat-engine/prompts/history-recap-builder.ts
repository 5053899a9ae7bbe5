import {
  formatHistoryHandoff,
  groupConversationTranscript,
  handoffTailTokenBudget,
  type HistoryTailSummary,
  selectHistoryTail,
} from '../../../../lib/conversation/history-recap.ts';
import { recapTokenBudget } from '../../../../lib/conversation/prompt-budget.ts';
import { errorText } from '../../../../lib/error-text.ts';
import { directoriesLeftSince, directoryOf } from '../../../../lib/workspace/former-directories.ts';
import { isCoordinatorThread } from '../../../../lib/workspace/thread-roles.ts';
import { type AgentMessage, LEFT_OUT } from '../../../../lib/types/agent-message.ts';
import type { AgentDriver } from '../../../../lib/types/driver.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import { isRemoteVantleId } from '../../../../lib/vantles/vantle.ts';
import { AppToasts } from '../../../system/app-toasts.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { writeConversationFile } from './conversation-file.ts';
import { withoutRelays } from './continuation-request.ts';
import { tellLeftOut } from '../messages/left-out.ts';
import { droppedRequests, holdsAnswer, keepsUnfinished, unfinishedParts, wasCutOff } from './unfinished-answer.ts';

/** Of a recap. The rest is for what it says of itself, and for the list of earlier requests. */
const SAID_SHARE = 0.95;

/** What the thread's next turn must tell a harness of the conversation; empty when the harness holds it. */
export async function buildHistoryRecap(
  host: ChatEngine,
  projectId: string,
  threadId: string,
  driverId: string,
  maxInputTokens?: number,
  currentMessageId?: string,
): Promise<string> {
  const thread = await host.threadManager.getThread(projectId, threadId);
  if (!thread) return '';
  const { settings, sessionId, sessionHarnessId = driverId } = thread;
  const modelBudget =
    maxInputTokens ??
    host.units.transcripts.selectedModelInputBudget(
      projectId,
      settings?.providerId,
      settings?.modelId,
      settings?.contextWindow,
    );
  const recap = Math.floor(recapTokenBudget(modelBudget) * SAID_SHARE);
  // An agent that keeps nothing is told with each turn.
  const isToldOnce = (await host.sharedDriver(driverId))?.capabilities.nativeResume !== false;
  const tail = isToldOnce ? recap : Math.min(recap, handoffTailTokenBudget(modelBudget));

  // A session the thread came back to holds its own part of the conversation and still misses what followed.
  const lastKnown = host.state.parkedSessionReplay.get(sessionId ?? '');
  const isBack = lastKnown !== undefined;
  // The user may have chosen another agent for the next turn by now.
  const isOwn = sessionId !== undefined && sessionHarnessId === driverId;
  if (isOwn && !isBack && (await holdsHistory(host, thread, sessionId, driverId))) return '';

  const { transcript, current } = await loadTranscript(host, thread, currentMessageId);
  const missed = isBack ? await missedHistory(host, lastKnown, transcript, { thread, driverId }) : transcript;
  const told = withoutRelays(missed, current);
  if (told.length === 0) return '';
  const missing = whatIsMissing(selectHistoryTail(told, { maxInputTokens: tail }).summary, isToldOnce);
  const isReadHere = !isRemoteVantleId(settings?.vantleId);
  const file = missing && isReadHere ? await writeConversationFile(host, thread, transcript) : undefined;
  const handoff = formatHistoryHandoff(told, {
    threadId,
    file,
    folder: directoryOf(thread),
    leftFolders: directoriesLeftSince(thread, told[0]?.createdAt ?? Infinity),
    ...(!isBack && { threadTitle: thread.title }),
    maxInputTokens: tail,
  });
  if (missing) await tellLeftOut(host, projectId, threadId, [`${missing}${file ? '. The agent can look it up' : ''}`]);
  if (handoff === '' && !isBack && told.length === transcript.length)
    void rescueUnreplayableHistory(host, projectId, threadId, driverId);
  return handoff;
}

/** Of what an agent is told anew, in words for the user. */
function whatIsMissing(
  { droppedCount, requests, omittedRequests, isNewestCut, isAnyResultCut }: HistoryTailSummary,
  isToldOnce: boolean,
): string | undefined {
  const asked = requests.length + omittedRequests;
  if (isToldOnce && asked > 0)
    return asked === 1
      ? 'One of your messages here, and all that was said to it'
      : `${asked} of your messages here, and all that was said to them`;
  if (droppedCount > 0 || isNewestCut) return 'The beginning of this conversation';
  return isAnyResultCut ? 'Parts of what commands and tools answered earlier in this conversation' : undefined;
}

/** Nothing when the harness cannot tell, which is no proof that it has forgotten. */
export async function probeNativeHistory(
  host: ChatEngine,
  driver: AgentDriver,
  projectPath: string,
  sessionId: string,
): Promise<boolean | undefined> {
  try {
    return await driver.holdsNativeHistory?.(projectPath, sessionId);
  } catch (error) {
    host.log.dev('Native history probe failed:', error);
    return undefined;
  }
}

async function holdsHistory(host: ChatEngine, thread: Thread, sessionId: string, driverId: string): Promise<boolean> {
  const { sessionNativeHistory } = host.state;
  const record = host.sessionRegistry.get(sessionId);
  const known = sessionNativeHistory.get(sessionId);
  // A session that began without the conversation was told of it with its first turn.
  if (known || (known === false && record?.lastTurnId === undefined)) return known;
  try {
    const accountId = record?.accountId ?? thread.sessionAccountId;
    const { driver, projectPath } = await host.units.turns.resolve(thread.projectId, driverId, thread.id, accountId);
    if (driver.capabilities.nativeResume === false) return false;
    const answer = await probeNativeHistory(host, driver, projectPath, sessionId);
    if (answer === false) sessionNativeHistory.set(sessionId, false);
    return answer ?? (await driver.loadMessages(projectPath, sessionId)).length > 0;
  } catch {
    return false;
  }
}

/** The stored conversation without the messages that are being sent, and without what still waits for its turn. */
async function loadTranscript(
  host: ChatEngine,
  thread: Thread,
  currentMessageId: string | undefined,
): Promise<{ transcript: AgentMessage[]; current?: AgentMessage }> {
  const [records, queued] = await Promise.all([
    host.threadManager.loadMessageRecords(thread.projectId, thread.id),
    queuedHandoffIds(host, thread),
  ]);
  const steers = host.units['turns-steer'];
  const transcript = groupConversationTranscript(
    records.filter(
      (message) => !message.unread && !queued.has(message.id) && !steers.opensTurn(message.id) && !isNotice(message),
    ),
  );
  // One that is sent once more has the failure of its turn below it.
  const sent =
    currentMessageId === undefined ? transcript.at(-1) : transcript.find(({ id }) => id === currentMessageId);
  const isCurrent = sent?.role === 'user';
  return isCurrent ? { transcript: transcript.filter((message) => message !== sent), current: sent } : { transcript };
}

/** The app said there what an agent went without. */
const isNotice = ({ parts }: AgentMessage) =>
  parts.some((part) => part.type === 'user-presentation' && part.presentation.action === LEFT_OUT);

async function queuedHandoffIds(host: ChatEngine, thread: Thread): Promise<ReadonlySet<string>> {
  const { assignment } = host.units;
  if (!assignment || !isCoordinatorThread(thread)) return new Set();
  try {
    const { items } = await assignment.readCoordinatorHandoffQueue(thread.projectId, thread.id);
    return new Set(items.map(({ id }) => id));
  } catch (error) {
    host.log.error('Coordinator handoff queue could not be excluded from history recap', {
      projectId: thread.projectId,
      threadId: thread.id,
      error: errorText(error),
    });
    return new Set();
  }
}

/** What happened while the thread ran elsewhere, and before it what the harness had said when it was cut off. */
async function missedHistory(
  host: ChatEngine,
  lastKnown: string | null,
  transcript: readonly AgentMessage[],
  { thread, driverId }: { thread: Thread; driverId: string },
): Promise<AgentMessage[]> {
  const boundary = transcript.findIndex(({ id }) => id === lastKnown);
  const last = transcript[boundary];
  const isForgotten =
    last?.role === 'assistant' &&
    !keepsUnfinished(driverId, transcript.slice(boundary)) &&
    wasCutOff(host, thread.id, last) &&
    !(await holdsAnswer(host, thread, driverId, last));
  return [
    ...(await droppedRequests(host, thread, driverId, transcript.slice(0, boundary + 1))),
    ...(isForgotten ? [{ ...last, parts: unfinishedParts(last) }] : []),
    ...transcript.slice(boundary + 1),
  ];
}

/** Carries a conversation that a new session could not take over into a thread of its own. Never rejects. */
async function rescueUnreplayableHistory(
  host: ChatEngine,
  projectId: string,
  threadId: string,
  driverId: string,
): Promise<void> {
  try {
    const thread = await host.threadManager.getThread(projectId, threadId);
    if (!thread) return;
    const title = `${thread.title || 'Untitled'} (recovered)`;
    const rescued = await host.threadManager.forkThread(projectId, threadId, title);
    const message = `Prior context on "${thread.title || 'this thread'}" couldn't carry over to ${driverId}. Saved the full conversation to a new thread: "${title}".`;
    const action = { label: 'Open', projectId, threadId: rescued.id };
    new AppToasts(host.state.windows).broadcastAppToast({ type: 'info', message, action });
  } catch (error) {
    host.log.error('History rescue fork failed', { projectId, threadId, error: errorText(error) });
  }
}
