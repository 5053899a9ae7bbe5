/*
 * Runs one turn of a side chat in two halves. The first picks or opens a harness session, composes
 * the prompt, records what the user will see and hands the prompt to the driver; the second waits
 * for the end of the turn, reads the answer out of the conversation and sends the notice. A
 * `TemporaryTurn` carries the state from one half to the other, so they run in that order. From
 * turn to turn, `chat.heard` remembers how much of the thread the session was told.
 */
import { DEFAULT_AGENT_ID } from '../../../../lib/agents.ts';
import { formatHistoryRecap, handoffTailTokenBudget } from '../../../../lib/conversation/history-recap.ts';
import { errorText } from '../../../../lib/error-text.ts';
import { messageId } from '../../../../lib/ids.ts';
import type { AgentMessage, MessageReference } from '../../../../lib/types/agent-message.ts';
import type { PromptAttachment } from '../../../../lib/types/driver.ts';
import type { ThreadSettings } from '../../../../lib/types/thread.ts';
import { clearCompletionWaiter } from '../turns/completion-waiters.ts';
import type { ChatEngine } from '../chat-engine.ts';
import type { TemporaryChat } from './chat-engine-temporary-chats.ts';
import { askForProjectPrograms } from '../cards/project-programs-card.ts';
import { unfinishedAnswer } from '../prompts/unfinished-answer.ts';
import { isStopped } from '../turns/stops.ts';
import { promptContextText } from '../prompts/prompt-context.ts';
import { refuseCards } from '../sessions/session-end.ts';
import { chatFilesystemBoundaryInstruction, composeTurnSystemPrompt } from '../prompts/system-prompt.ts';
import { threadAccountId } from '../threads/thread-session.ts';
import { isChat, turnAccess } from '../turns/turn-access.ts';
import { recordEphemeralSessionUsage } from '../events/usage-events.ts';
import { waitForSessionCompletion } from '../sessions/session-completion.ts';
import { setSessionStatus } from '../sessions/shown-status.ts';
import { registerSession } from '../sessions/session-registry.ts';
import { getBehaviorPrompt } from '../prompts/behavior-prompt.ts';

/** A quick question is told no more of the conversation that it stands beside, and no results of tools. */
const MOST_TOLD_TOKENS = 20_000;
const STOPPED_EARLY = 'The turn was stopped before it started.';

/** The user stopped the turn or closed the side chat, which is no failure. */
export class TemporaryChatCancelledError extends Error {
  override readonly name = 'TemporaryChatCancelledError';
}

export interface TemporaryPrompt {
  projectId: string;
  threadId: string;
  chatId: string;
  settings: ThreadSettings;
  text: string;
  attachments: readonly PromptAttachment[];
  references: readonly MessageReference[];
  /** What the side chat was opened on. */
  initialContext?: string | undefined;
  /**
   * A new id is made when this is absent.
   */
  userMessageId?: string | undefined;
  /** Shown in place of the text. */
  displayText?: string | undefined;
}

/** A turn that has begun. */
export interface TemporaryTurn {
  chat: TemporaryChat;
  userMessageId: string;
  /**
   * Rejects when the turn fails or is stopped, and is the one place where a failed send is
   * reported.
   */
  ended: Promise<unknown>;
}

/**
 * Errors up to the `isWanted` check are thrown to the caller. After the send is under way the turn
 * is returned without waiting for it, and later errors come through `ended`.
 */
export async function startTemporaryTurn(
  host: ChatEngine,
  prompt: TemporaryPrompt,
  isWanted: () => boolean,
): Promise<TemporaryTurn> {
  const { projectId, threadId, chatId, settings, text, attachments, references } = prompt;
  const { state, units } = host;
  const known = state.temporaryChats.get(chatId);
  // A chat that is still busy is refused here, before its session could be replaced.
  if (known) units['temporary-chats'].requireIdle(known, projectId, threadId);
  const chat = await continueOrOpen(host, prompt, known);
  const { sessionId, driverId, projectPath, isolated } = chat;
  const driver = units['temporary-chats'].driverOf(chat);

  const userMessageId = prompt.userMessageId ?? messageId();
  // Unset until a send has succeeded in this session. Until then the prompt carries the initial
  // context and the earlier conversation too.
  const isTold = chat.heard !== undefined;
  const said = await units['messages-load'].loadMessages(projectId, threadId);
  const { providerId, modelId, contextWindow } = settings;
  const budget = units.transcripts.selectedModelInputBudget(projectId, providerId, modelId, contextWindow);
  const maxInputTokens = Math.min(MOST_TOLD_TOKENS, handoffTailTokenBudget(budget));
  const told = (messages: readonly AgentMessage[]) => formatHistoryRecap(messages, { maxInputTokens, maxResult: 0 });
  // Telling starts again at the last user message heard, since its answer may have grown. If that
  // was u2 in u1, a1, u2, a2 and the thread now also holds u3 and a3, `from` is 2 and u2 to a3 are
  // told. An index of -1, when nothing was heard or that message is gone, means the whole thread.
  const from = said.findIndex(({ id }) => id === chat.heard?.from);
  const news = told(from > 0 ? said.slice(from) : said);
  // An unchanged thread gives the same words as last time, so nothing is told twice.
  const thread = news === chat.heard?.words ? '' : news;
  // Without a user message the index is -1, and `slice(-1)` takes just the last message.
  const latest = said.slice(said.findLastIndex(({ role }) => role === 'user'));
  const heard = { from: latest[0]?.id, words: told(latest) };
  const earlier = isTold ? undefined : state.temporaryChatDisplayMessages.get(chatId)?.pendingContext;
  const historyRecap = [thread, earlier].filter(Boolean).join('\n\n');
  const behavior = await getBehaviorPrompt(host, {
    projectId,
    threadId,
    projectPath,
    mode: 'chat',
    settings,
    scope: 'ephemeral',
    attributionKey: userMessageId,
  });
  const systemPrompt = composeTurnSystemPrompt({
    behaviorPrompt: [behavior.prompt, behavior.memory].filter(Boolean).join('\n\n'),
    behaviorMode: 'chat',
    ...(isChat(projectId) && { chatPrompt: chatFilesystemBoundaryInstruction(projectPath) }),
  });
  const context = promptContextText({
    promptContext: isTold ? undefined : prompt.initialContext,
    promptReferences: references,
  });
  // After a stop, the prompt opens with as much of the broken-off answer as the user has read.
  const unfinished =
    isTold && isStopped(host, sessionId)
      ? unfinishedAnswer(driverId, await units['temporary-chats'].loadTemporaryConversation(chatId))
      : '';
  const place = thread && 'This is a side question beside the thread told above, which goes on without it.';
  const sent = [unfinished, place, context, text].filter(Boolean).join('\n\n');

  // The user may have stopped or closed the chat during the awaits above. Asked before the message
  // is recorded, so a cancelled question does not appear in the conversation.
  if (!isWanted()) throw new TemporaryChatCancelledError(STOPPED_EARLY);
  // Keeps the exact text sent beside the shown text, because an echo with another id is recognised
  // by ending with it.
  units['temporary-chats'].recordTemporaryDisplayMessage(
    chatId,
    sessionId,
    userMessageId,
    prompt.displayText ?? text,
    attachments,
    references,
    sent,
  );
  units.turns.beginTurn(sessionId, driver);
  state.sessionModelIds.set(sessionId, {
    providerId: settings.providerId,
    modelId: settings.modelId,
    thinkingLevel: settings.thinkingLevel,
  });
  // A card may keep the turn waiting for as long as its user likes.
  const ended = waitForSessionCompletion(host, sessionId, { timeoutMs: null, label: 'Side chat' });
  let isOver = false;
  const end = (): void => {
    isOver = true;
  };
  // Handling both outcomes also keeps an early rejection from counting as unhandled before
  // `finishTemporaryTurn` awaits it.
  ended.then(end, end);
  registerSession(host, {
    sessionId,
    projectId,
    threadId,
    projectPath,
    permissionLevel: settings.permissionLevel ?? 'auto_review',
    driverId,
    ephemeral: true,
  });
  setSessionStatus(host, sessionId, { state: 'working', startedAt: Date.now() });
  const access = turnAccess(projectId, settings);
  // Not awaited, because a card may hold this chain up for long and the caller needs the turn at
  // once.
  askForProjectPrograms(host, driver, sessionId, access)
    .then((allowed) => {
      // The side chat was stopped or closed while its card waited, and may have begun another turn.
      if (isOver || !host.sessionRegistry.has(sessionId)) throw new TemporaryChatCancelledError(STOPPED_EARLY);
      return driver.sendPrompt(
        projectPath,
        {
          ...access,
          ...allowed,
          sessionId,
          text: sent,
          attachments: [...attachments],
          userMessageId,
          ...(systemPrompt && { systemPrompt }),
          ...(historyRecap && { historyRecap }),
        },
        isolated,
      );
    })
    .then(() => {
      // Set only after the driver took the prompt. A rejected send leaves the old value, so the
      // next question tells the same news again.
      chat.heard = heard;
    })
    .catch((error: unknown) => {
      // By now the session's waiter may belong to a later turn, which must not be rejected for
      // this one.
      if (isOver) return;
      setSessionStatus(host, sessionId, { state: 'idle' });
      clearCompletionWaiter(host, sessionId)?.reject(error instanceof Error ? error : new Error(String(error)));
    });
  return { chat, userMessageId, ended };
}

/** A session keeps its harness, account, model and all that it was told; what differs goes on in a new one. */
async function continueOrOpen(
  host: ChatEngine,
  prompt: TemporaryPrompt,
  known: TemporaryChat | undefined,
): Promise<TemporaryChat> {
  const { state, units } = host;
  const { projectId, threadId, chatId, settings } = prompt;
  const driverId = settings.harnessId ?? DEFAULT_AGENT_ID;
  const accountId = await threadAccountId(host, host.threadManager.findThread(threadId), settings);
  const model = known && state.sessionModelIds.get(known.sessionId);
  // Harness, account, provider and model must all match. A changed thinking level or context
  // window alone keeps the session.
  if (
    known?.driverId === driverId &&
    known.accountId === accountId &&
    model?.providerId === settings.providerId &&
    model?.modelId === settings.modelId &&
    !known.isOutdated
  )
    return known;
  // Comes before the new session is created: if this throws, none is opened.
  if (known) await units['temporary-chats'].retireForRebind(known);

  const { driver, projectPath } = await host.units.turns.resolve(projectId, driverId, threadId, accountId);
  const title = 'Side chat';
  // A driver without this method, or one that returns nothing, gets an ordinary session below.
  const isolated = await driver.createIsolatedSession?.(projectPath, title);
  const chat: TemporaryChat = {
    id: chatId,
    kind: 'chat',
    projectId,
    threadId,
    driverId,
    accountId,
    projectPath,
    expiresAt: 0,
    sessionId: isolated?.sessionId ?? (await driver.createSession(projectPath, title)),
    ...(isolated && { isolated }),
  };
  // Stored before the caller asks `isWanted`, so a chat stopped while its agent starts can still
  // be continued.
  state.temporaryChats.set(chatId, chat);
  registerSession(host, {
    sessionId: chat.sessionId,
    projectId,
    threadId,
    projectPath,
    permissionLevel: settings.permissionLevel ?? 'auto_review',
    driverId,
    ephemeral: true,
  });
  const record = host.sessionRegistry.get(chat.sessionId);
  if (record) record.accountId = accountId;
  return chat;
}

/** The agent's answer. The thread beside which the chat stands shows nothing of it but a notice. */
export async function finishTemporaryTurn(host: ChatEngine, turn: TemporaryTurn): Promise<AgentMessage> {
  const chats = host.units['temporary-chats'];
  const { chat } = turn;
  const { projectId, threadId, id, sessionId, projectPath, isolated } = chat;
  let answer: AgentMessage;
  try {
    await turn.ended;
    answer = await answerOf(host, turn);
  } catch (error) {
    // A cancelled turn is passed on to the caller without an error notice.
    if (!(error instanceof TemporaryChatCancelledError)) {
      // Its harness would go on with what is told to have failed.
      if (host.sessionStatuses.get(sessionId)?.state === 'waiting')
        await chats
          .stopTurn(chat)
          .catch((cause: unknown) => host.log.dev('A side chat that waits could not be stopped:', cause));
      await chats.notifyTemporaryChatCompletion(projectId, threadId, id, 'error', errorText(error));
    }
    throw error;
  } finally {
    // Nobody hears their answers any more.
    refuseCards(host, sessionId);
    chats.refreshTemporaryChatExpiry(chat);
    await recordEphemeralSessionUsage(host, {
      projectId,
      threadId,
      sessionId,
      projectPath,
      driver: chats.driverOf(chat),
      ...(isolated && { isolated }),
    });
  }
  // Sent after the `finally` block, so the usage is already recorded and a failure there prevents
  // this notice.
  await chats.notifyTemporaryChatCompletion(projectId, threadId, id, 'completed');
  return answer;
}

/**
 * Takes the last assistant message after the question: in u1, a1, u2, a2, a3 with u2 asked, the
 * index is 2 and a3 is returned. If the question is not found, -1 + 1 makes it search the whole
 * conversation. An answer that carries an error is thrown, and so ends in an error notice.
 */
async function answerOf(host: ChatEngine, { chat, userMessageId }: TemporaryTurn): Promise<AgentMessage> {
  const conversation = await host.units['temporary-chats'].loadTemporaryConversation(chat.id);
  const asked = conversation.findIndex(({ id }) => id === userMessageId);
  const answer = conversation.slice(asked + 1).findLast(({ role }) => role === 'assistant');
  if (!answer) throw new Error('The agent ended without an answer.');
  if (answer.error) throw new Error(answer.error);
  return answer;
}
