import { isThreadBusyStatus } from '../../lib/workspace/thread-status.ts';
import type { ThreadStatus } from '../../lib/workspace/thread-status.ts';
import type { AgentMessage, AgentPart } from '../../lib/types/agent-message.ts';
import {
  APP_CLOSED_QUESTION_MESSAGE,
  APP_CLOSED_TURN_MESSAGE,
  CRASHED_TURN_MESSAGE,
} from '../../lib/types/checkpoint.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { isAssistantSetupThread, isLedByUser } from '../../lib/workspace/thread-roles.ts';
import { mayPass } from '../database/sqlite-errors.ts';
import type { Database } from '../database/database.ts';
import { dueTurnId, noteDueTurn } from '../chat/chat-engine/turns/foreign-turns.ts';
import type { ThreadManager } from '../threads/thread-manager.ts';

/** A thread that reads as at work, or is about to go on, with what the ledger of running turns says of it. */
export interface WorkingThread {
  projectId: string;
  threadId: string;
  /** The process that ran its turn; null when that is not known. */
  ownerPid: number | null;
  /** Its turn was settled already, and its owner was to go on with it. */
  isDue: boolean;
}

/** The conversation engine, as far as interrupted turns need it. */
interface InterruptedConversations {
  /** This process has a turn under way there. */
  isAtWork(thread: Thread): Promise<boolean>;
  /** A card of this process waits for the user there. */
  isAsking(thread: Thread): boolean;
  /** The turn runs on another machine and goes on there. */
  isRemote(thread: Thread): Promise<boolean>;
  /** The turn goes on by itself once its provider or the connection is back. */
  isWaiting(thread: Thread): boolean;
  /** Its agent went on after the end of the app, which so was no wish to end the turn. */
  outlivesApp(thread: Thread): boolean;
  /** How it rests whose turn ended well: a document may wait for the user. */
  goodEnd(thread: Thread): ThreadStatus;
  /** Stores what the turn had shown, and what it did since. Never rejects. */
  keepStreamedWork(thread: Thread): Promise<void>;
  /** What the turn had used by then. */
  recordUsage(thread: Thread, turn: readonly AgentMessage[], failure?: string): void;
  /** Their cards must not run on. Never rejects. */
  settleSubagents(thread: Thread): Promise<unknown>;
  /** A window may have asked before they were known. */
  tellChanges(thread: Thread, checkpointId: string): void;
}

/** The file changes of turns. */
export interface InterruptedCheckpoints {
  markActiveCompleted(projectId: string, threadId: string): Promise<{ id: string } | null>;
  markActiveStopped(projectId: string, threadId: string): Promise<{ id: string } | null>;
  markActiveUserStopped(projectId: string, threadId: string): Promise<{ id: string } | null>;
  markActiveInterrupted(projectId: string, threadId: string): Promise<{ id: string } | null>;
}

interface RecoveryOptions {
  isRunOwnerAlive(pid: number): boolean;
  /** The owner was closed on purpose. */
  isDeliberateStop(ownerPid: number | null, begunAt: number): boolean;
}

export interface RecoveryResult {
  inspected: number;
  /** Stopped before the agent had finished; these can go on. */
  recovered: Thread[];
  /** The answer was there already. */
  completed: Thread[];
  /** Ended by a close of the app that the user wanted. */
  stopped: Thread[];
  /** Still running on another machine. */
  remote: Thread[];
  failures: RecoveryFailure[];
}

export interface RecoveryFailure {
  projectId: string;
  threadId: string;
  step: string;
  error: unknown;
}

type Threads = Pick<
  ThreadManager,
  'getThread' | 'setStatus' | 'markStoppedByUser' | 'loadMessageRecords' | 'upsertMessages'
>;

/** Settles the turns of processes that are gone. */
export class RestartRecoveryService {
  readonly #database: Database;
  readonly #threads: Threads;
  readonly #conversations: InterruptedConversations;
  readonly #checkpoints: InterruptedCheckpoints | undefined;
  /** Threads that a full disk keeps from being settled, and whether they stopped with the app: nothing else tells that by then. */
  readonly #keptBack = new Map<string, boolean>();

  constructor(
    database: Database,
    threads: Threads,
    conversations: InterruptedConversations,
    checkpoints?: InterruptedCheckpoints,
  ) {
    this.#database = database;
    this.#threads = threads;
    this.#conversations = conversations;
    this.#checkpoints = checkpoints;
  }

  /**
   * At a launch asked before anybody can begin a turn: all of these are left from earlier processes.
   * Who waited for an answer is among them, since the card went with the process that showed it; so is a turn that had
   * just begun to wait for its provider, and of whose wait nothing may be written down yet; and so is one that the user had
   * just stopped, of which the agent's last words and the changes are not stored.
   */
  findWorkingThreads(): WorkingThread[] {
    return this.#database
      .all<{ project_id: string; id: string; owner_pid: number | null; is_due: number | null }>(
        `SELECT threads.project_id, threads.id, active_turns.owner_pid,
           threads.status = 'interrupted' AND active_turns.turn_id = ? || threads.id AS is_due FROM threads
       LEFT JOIN active_turns ON active_turns.thread_id = threads.id AND active_turns.project_id = threads.project_id
       WHERE threads.status IN ('planning', 'executing', 'awaiting_approval')
         OR (threads.status IN ('working-paused', 'interrupted') AND active_turns.turn_id IS NOT NULL)`,
        dueTurnId(''),
      )
      .map(({ project_id: projectId, id: threadId, owner_pid: ownerPid, is_due: isDue }) => ({
        projectId,
        threadId,
        ownerPid,
        isDue: Boolean(isDue),
      }));
  }

  /** Nothing that fails for one thread keeps it, or another one, from being settled. */
  async recover(candidates: readonly WorkingThread[], options: RecoveryOptions): Promise<RecoveryResult> {
    const result: RecoveryResult = {
      inspected: candidates.length,
      recovered: [],
      completed: [],
      stopped: [],
      remote: [],
      failures: [],
    };
    const elsewhere: Promise<void>[] = [];
    for (const candidate of candidates) {
      const { projectId, threadId } = candidate;
      const fail = (error: unknown): void => {
        result.failures.push({ projectId, threadId, step: 'thread', error });
      };
      const thread = await this.#threads.getThread(projectId, threadId).catch(fail);
      if (!thread) continue;
      const isDeliberate =
        this.#keptBack.get(threadId) ?? options.isDeliberateStop(candidate.ownerPid, thread.statusAt);
      const settled = this.#settle(candidate, thread, { ...options, isDeliberate }, result)
        .catch((error: unknown) => {
          fail(error);
          return !mayPass(error);
        })
        .then((isSettled) => {
          if (isSettled) this.#keptBack.delete(threadId);
          else this.#keptBack.set(threadId, isDeliberate);
        });
      // Their machines may be out of reach, and are waited for at once.
      if (this.#conversations.outlivesApp(thread)) elsewhere.push(settled);
      else await settled;
    }
    await Promise.all(elsewhere);
    return result;
  }

  /** The thread is to be looked at again, and stays as it is until then. */
  isKeptBack(threadId: string): boolean {
    return this.#keptBack.has(threadId);
  }

  /** False when another process was faster. */
  claimTurn(projectId: string, threadId: string, ownerPid: number | null): boolean {
    const claimed = this.#database.get(
      'UPDATE active_turns SET owner_pid = ? WHERE project_id = ? AND thread_id = ? AND owner_pid IS ? RETURNING turn_id',
      process.pid,
      projectId,
      threadId,
      ownerPid,
    );
    return claimed !== undefined;
  }

  /** False when it has to be looked at again. */
  async #settle(
    { projectId, threadId, ownerPid, isDue }: WorkingThread,
    thread: Thread,
    { isRunOwnerAlive, isDeliberate }: Pick<RecoveryOptions, 'isRunOwnerAlive'> & { isDeliberate: boolean },
    result: RecoveryResult,
  ): Promise<boolean> {
    if (ownerPid !== null && ownerPid !== process.pid && isRunOwnerAlive(ownerPid)) return true;
    if (isDue) {
      if (thread.status === 'interrupted' && this.claimTurn(projectId, threadId, ownerPid))
        result.recovered.push(thread);
      return true;
    }
    const wasStopped = thread.status === 'interrupted' && ownerPid !== null;
    if (!(wasStopped || this.#wasCutShort(thread)) || (await this.#conversations.isAtWork(thread))) return true;
    // Where another process had a turn, the card is left from an earlier one.
    const isHere = ownerPid === null || ownerPid === process.pid;
    if (isHere && thread.status === 'awaiting_approval' && this.#conversations.isAsking(thread)) return true;
    if (await this.#conversations.isRemote(thread)) {
      result.remote.push(thread);
      return true;
    }
    if (ownerPid !== null && !this.claimTurn(projectId, threadId, ownerPid)) return true;

    const attempt = async <T>(step: string, work: () => Promise<T>): Promise<T | undefined> => {
      try {
        return await work();
      } catch (error) {
        result.failures.push({ projectId, threadId, step, error });
        return undefined;
      }
    };
    /** On a full disk it stays as it is, so that it is looked at again: nothing else says what its agent has yet to hear. */
    const isKeptBack = () => result.failures.some((each) => each.threadId === threadId && mayPass(each.error));
    const rest = (status: ThreadStatus, error?: string) =>
      attempt('status', () =>
        // Its place in the lists is that of the work, not of this repair.
        this.#threads.setStatus(projectId, threadId, status, {
          read: false,
          notify: false,
          touchActivity: false,
          error,
        }),
      );
    /** False when they have to be looked at again. */
    const settleChanges = async (mark: keyof InterruptedCheckpoints) => {
      await attempt('checkpoint', async () => {
        const turn = await this.#checkpoints?.[mark](projectId, threadId);
        if (turn) this.#conversations.tellChanges(thread, turn.id);
      });
      return !isKeptBack();
    };

    await this.#conversations.keepStreamedWork(thread);
    const conversation = await attempt('messages', () => this.#threads.loadMessageRecords(projectId, threadId));
    const messages = lastTurn(conversation ?? []);
    // What the agent was told meanwhile stands behind a call that it was in.
    const cutOff = (conversation ?? []).flatMap(withoutOpenCalls);
    const reason = isDeliberate ? APP_CLOSED_TURN_MESSAGE : CRASHED_TURN_MESSAGE;
    const before = conversation && restBefore(thread, conversation, isAnswered(messages));
    const wasOver = wasStopped || before !== undefined || isAnswered(messages);
    this.#conversations.recordUsage(thread, messages, wasOver ? undefined : reason);
    if (wasStopped || before) {
      await attempt('messages', () => this.#threads.upsertMessages(projectId, threadId, cutOff));
      const { stoppedAt } = before ?? {};
      // The mark went for the words that never came.
      if (stoppedAt) await attempt('stop', () => this.#threads.markStoppedByUser(projectId, threadId, stoppedAt));
      if (isKeptBack() || !(await settleChanges('markActiveUserStopped'))) return false;
      await this.#conversations.settleSubagents(thread);
      result.stopped.push((before && (await rest(before.status, before.error))) ?? thread);
      return true;
    }
    if (isAnswered(messages)) {
      if (!(await settleChanges('markActiveCompleted'))) return false;
      result.completed.push((await rest(this.#conversations.goodEnd(thread))) ?? thread);
      return true;
    }
    const isOver = isDeliberate && !this.#conversations.outlivesApp(thread);
    const told = isOver && thread.status === 'awaiting_approval' ? APP_CLOSED_QUESTION_MESSAGE : reason;
    // A call that the end of the app cut off tells which files are the turn's, too.
    await attempt('messages', () => this.#endConversation(thread, messages, cutOff, told));
    if (isKeptBack() || !(await settleChanges(isDeliberate ? 'markActiveStopped' : 'markActiveInterrupted')))
      return false;
    // An agent that goes on is told of them, and settles them itself.
    if (isOver) await this.#conversations.settleSubagents(thread);
    else await attempt('ledger', async () => noteDueTurn(this.#database, projectId, threadId));
    result[isOver ? 'stopped' : 'recovered'].push((await rest('interrupted', told)) ?? thread);
    return true;
  }

  #wasCutShort(thread: Thread): boolean {
    const { status } = thread;
    return (
      isThreadBusyStatus(status) ||
      status === 'awaiting_approval' ||
      (status === 'working-paused' && !this.#conversations.isWaiting(thread))
    );
  }

  /** No call runs on, and at the place where the answer breaks off it says why. */
  async #endConversation(
    { projectId, id, sessionHarnessId }: Thread,
    turn: readonly AgentMessage[],
    cutOff: readonly AgentMessage[],
    error: string,
  ): Promise<void> {
    const [first] = turn;
    const last = turn.at(-1);
    if (!first || !last) return;
    const createdAt = Math.max(last.createdAt, last.completedAt ?? 0) + 1;
    await this.#threads.upsertMessages(projectId, id, [
      ...cutOff,
      {
        id: `interrupted-${first.id}`,
        role: 'assistant',
        origin: 'harness',
        visibility: 'conversation',
        parts: [],
        error,
        createdAt,
        completedAt: createdAt,
        ...(sessionHarnessId !== undefined && { harnessId: sessionHarnessId }),
      },
    ]);
  }
}

/** The newest prompt, which may be one that the app wrote and nobody sees, and what followed. */
function lastTurn(conversation: readonly AgentMessage[]): AgentMessage[] {
  const messages = conversation.filter(({ unread }) => !unread);
  return messages.slice(Math.max(0, messages.findLastIndex(isPrompt)));
}

/** Nothing when the message has none. */
function withoutOpenCalls(message: AgentMessage): AgentMessage[] {
  const isOpen = (part: AgentPart) =>
    part.type === 'tool' && (part.state.status === 'running' || part.state.status === 'pending');
  if (!message.parts.some(isOpen)) return [];
  return [
    {
      ...message,
      parts: message.parts.map((part) =>
        part.type === 'tool' && isOpen(part) ? { ...part, state: { ...part.state, status: 'aborted' } } : part,
      ),
    },
  ];
}

/**
 * How the thread rested, where the app ended before the words of its new turn were stored. Their writer has them back, and what
 * stands in the conversation was over already.
 */
function restBefore(
  thread: Thread,
  conversation: readonly AgentMessage[],
  isAnswered: boolean,
): { status: ThreadStatus; error?: string; stoppedAt?: number } | undefined {
  const { settings: { stoppedByUserAt, lastStopAt = 0 } = {}, statusAt } = thread;
  const last = conversation.at(-1);
  // The app opens some conversations itself, and nobody would have those words back.
  if (!last) return isLedByUser(thread) && !isAssistantSetupThread(thread) ? { status: 'created' } : undefined;
  const { createdAt: saidAt = 0, completedAt: storedAt = 0 } = conversation.findLast(isPrompt) ?? {};
  const { error = '', createdAt, completedAt = createdAt } = last;
  const wasStopped =
    stoppedByUserAt === undefined && lastStopAt <= statusAt && !(isAnswered && completedAt < lastStopAt);
  if (wasStopped && Math.max(saidAt, storedAt) < lastStopAt) return { status: 'interrupted', stoppedAt: lastStopAt };
  const wasClosed = [APP_CLOSED_TURN_MESSAGE, APP_CLOSED_QUESTION_MESSAGE].includes(error) && createdAt < statusAt;
  return wasClosed ? { status: 'interrupted', error } : undefined;
}

/** Agents keep copies of what they were told, which may be stored as well. */
const isPrompt = ({ role, visibility, origin }: AgentMessage): boolean =>
  role === 'user' && (visibility !== 'hidden' || origin === 'orchestrator');

/** The agent had said its last words. What it had only begun to say, or to do, has no end. */
function isAnswered(turn: readonly AgentMessage[]): boolean {
  const last = turn.findLast(({ visibility }) => visibility !== 'hidden');
  if (last?.role !== 'assistant' || last.completedAt === undefined || last.error) return false;
  const said = last.parts.findLast(({ type }) => type === 'text' || type === 'tool' || type === 'subagent');
  return said?.type === 'text' && said.text.trim() !== '';
}
