import { setTimeout as sleep } from 'node:timers/promises';
import { DEFAULT_AGENT_ID } from '../../../../lib/agents.ts';
import { withTimeout } from '../../../../lib/async/timing.ts';
import { errorText } from '../../../../lib/error-text.ts';
import { FailureOfKind } from '../../../../lib/providers/failure-of-kind.ts';
import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import { validateBoundedString } from '../../../../lib/validation.ts';
import type { ForkOrigin } from '../../../threads/thread-manager-fork.ts';
import type { ChatEngine } from '../chat-engine.ts';
import type { RemoteTurns } from '../engine-services.ts';
import { drivesPiOnVantle } from '../../../../lib/vantles/vantle.ts';
import { StoppedEarlyError, wasStoppedSince } from './stops.ts';
import { storeMessage, titleByFirstMessage, TurnUnderWayError } from './turn-preparation.ts';
import type { DispatchRequest } from './turn-preparation.ts';
import { ensureSession, threadAccount } from '../threads/thread-session.ts';
import { setSessionStatus, publishWorkingNote } from '../sessions/shown-status.ts';
import { registerSession } from '../sessions/session-registry.ts';

/** Other threads wait for it. */
const TAKE_IN_MS = 15_000;
const AGAIN_MS = 5_000;
/** It may be out of reach for days. */
const LONGEST_PAUSE_MS = 60_000;

/**
 * Prepares a turn whose agent is driven from here while it works on the thread's Vantle. Answers its checkout there; null for a
 * turn that the Vantle runs by itself.
 */
export async function bindVantlePiTurn(
  host: ChatEngine,
  thread: Thread,
  request: DispatchRequest,
): Promise<string | null> {
  const { settings } = request;
  const {
    state: { vantlePiRuntime: runtime, vantleChat },
    log,
  } = host;
  const { vantleId, harnessId = DEFAULT_AGENT_ID, permissionLevel = 'auto_review' } = settings;
  if (!vantleChat || !runtime || !vantleId || !drivesPiOnVantle(settings)) return null;
  const { projectId, id: threadId } = thread;
  request.heldTurnId = await host.checkpointManager.holdTurn(projectId, threadId);
  // The conversation lies with the account that its session belongs to.
  const account = await threadAccount(host, thread, settings);
  const sessionId = await ensureSession(host, projectId, threadId, harnessId);
  const startedAt = Date.now();
  // Known before the Vantle is prepared, so that the thread shows how far that is.
  registerSession(host, {
    sessionId,
    projectId,
    threadId,
    projectPath: thread.settings?.vantlePath ?? '',
    permissionLevel,
    driverId: harnessId,
  });
  const vantleLabel = await vantleChat.nameFor(vantleId);
  publishWorkingNote(host, sessionId, `Preparing ${vantleLabel}…`);
  const prepared = await vantleChat.prepareForTurn(thread, settings, { sessionId, startedAt, account, vantleLabel });
  if (wasStoppedSince(host, request)) {
    // The preparation went on to tell how far it was.
    setSessionStatus(host, sessionId, { state: 'idle' });
    throw new StoppedEarlyError();
  }
  const driver = await runtime.driver();
  await driver.adoptSessionPath(prepared.root, sessionId, thread.title);
  registerSession(host, {
    sessionId,
    projectId,
    threadId,
    projectPath: prepared.root,
    permissionLevel,
    driverId: harnessId,
  });
  await runtime.bind({ sessionId, vantleId, prepared });
  await driver
    .tagSessionThread?.(prepared.root, sessionId, threadId)
    .catch((error: unknown) => log.dev('Vantle session thread tagging failed:', error));
  return prepared.root;
}

/**
 * Takes in what Pi said and did on a Vantle after the app had ended. It stops there if it is still at work: nobody could answer
 * it any more. Never rejects. What a Vantle out of reach tells later is taken in then.
 */
export async function takeInVantlePiTurn(host: ChatEngine, { projectId, id, settings }: Thread): Promise<void> {
  const isReached = async (): Promise<boolean> => {
    try {
      await host.state.vantlePiRuntime?.endFormer(settings?.vantleId ?? '');
      return true;
    } catch (error) {
      if (error instanceof FailureOfKind && error.kind === 'network') return false;
      throw error;
    }
  };
  const take = async (): Promise<void> => {
    for (let pauseMs = AGAIN_MS; !(await isReached()); pauseMs = Math.min(2 * pauseMs, LONGEST_PAUSE_MS))
      await sleep(pauseMs, undefined, { ref: false });
    await host.units['messages-load'].loadMessages(projectId, id);
  };
  await withTimeout(take(), TAKE_IN_MS, 'The Vantle does not answer.').catch((error: unknown) =>
    host.log.info('What Pi did on a Vantle meanwhile is not known', { threadId: id, error: errorText(error) }),
  );
}

/** Hands a whole turn to the thread's Vantle. Answers the user's message, which is kept whatever becomes of the turn. */
export async function sendVantleTurn(
  host: ChatEngine,
  service: RemoteTurns,
  request: DispatchRequest,
  before: Thread,
): Promise<AgentMessage> {
  const { projectId, threadId, settings, text, attachments, contract } = request;
  // It would neither hear what its answer must be, nor be kept from changing what it judges.
  if (contract) throw new Error('An audit needs an agent that works on this computer.');
  const sessionId = await ensureSession(host, projectId, threadId);
  host.units.turns.beginTurn(sessionId);
  const context = await remoteContext(host, request, before);
  const startTitle = await titleByFirstMessage(host, request, before);
  const stored = await storeMessage(host, request);
  const thread = (await host.threadManager.getThread(projectId, threadId)) ?? before;
  try {
    const message = await service.send(thread, settings, { message: stored, text, attachments, context });
    startTitle?.(sessionId);
    return message;
  } catch (error) {
    if (!(error instanceof TurnUnderWayError) || request.origin !== 'user' || request.onlyAtRest) throw error;
    // What the user says is told once the other turn has ended.
    host.threadManager.transcripts.setUnread(thread, [stored], 'turn');
    return stored;
  }
}

/** What an agent there must know besides the user's words. */
async function remoteContext(
  host: ChatEngine,
  {
    projectId,
    threadId,
    unfinishedAnswer,
    promptContext,
    promptReferences = [],
    projectReferences = [],
  }: DispatchRequest,
  thread: Thread,
): Promise<string> {
  const [origin, assistant] = await Promise.all([
    host.threadManager.readForkOrigin(projectId, threadId),
    thread.assistantId ? host.units['assistant-authoring']?.assistantTurnPrompt(thread) : undefined,
  ]);
  return [
    assistant?.assistantInstruction,
    assistant?.hiddenContext,
    origin && firstTurnForkNotice(host, threadId, origin),
    unfinishedAnswer,
    promptContext && validateBoundedString(promptContext, 'Prompt context', 1, 100_000),
    ...promptReferences.map(
      ({ label, text, comment }) => `${label}:\n${text}${comment ? `\nUser comment: ${comment}` : ''}`,
    ),
    ...projectReferences.map(
      ({ path }) => `Workspace reference: ${validateBoundedString(path, 'Reference path', 1, 4_096)}`,
    ),
  ]
    .filter(Boolean)
    .join('\n\n');
}

/** Only the app has the conversation that a fork was made from. */
function firstTurnForkNotice(
  { database }: ChatEngine,
  threadId: string,
  { parentThreadId, forkedAt }: ForkOrigin,
): string {
  const asked = database.get(
    "SELECT 1 FROM agent_messages WHERE thread_id = ? AND role = 'user' AND created_at > ? LIMIT 1",
    threadId,
    forkedAt,
  );
  const parent = database.get<{ title: string }>('SELECT title FROM threads WHERE id = ?', parentThreadId);
  if (asked || !parent) return '';
  return `This conversation was forked from the thread "${parent.title}" (${parentThreadId}). What was said there is not shown to you here: ask the user for what you need of it.`;
}
