/*
 * Gives an agent's task to a thread of its own, new or reused, and brings the outcome back to the
 * agent's thread as an internal prompt. What links the two is the card, a subagent message on the
 * spawner's thread: `#work` publishes it without an end time before it sends the prompt, and
 * `#settle` writes the outcome, delivers the report and then sets the end. A card without an end
 * therefore means that something is still to be told, and the retry timer, `tellWaitingReports`
 * and `settlePawnsLeftBehind` all come back to such cards.
 */
import { PAWN_AGENT_CONTRACT } from '../../../lib/agent-behavior.ts';
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import { presentationOf } from '../../../lib/conversation/user-presentation.ts';
import { errorText } from '../../../lib/error-text.ts';
import { cutText } from '../../../lib/text-bounds.ts';
import type { ActivityStatus, AgentPart, SubagentActivity, SubagentPart } from '../../../lib/types/agent-message.ts';
import type { Thread, ThreadSettings } from '../../../lib/types/thread.ts';
import { validateBoundedString } from '../../../lib/validation.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import { hasUsedUpTries } from '../../../lib/workspace/thread-tries.ts';
import { endOfWork, isWorkDone } from '../../../lib/workspace/thread-needs.ts';
import { isPawnThread } from '../../../lib/workspace/thread-roles.ts';
import { SETTLED_THREAD_STATUSES } from '../../../lib/workspace/thread-status.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { isPawnAtRest, pawnCardId, pawnThreadsOf } from '../../chat/chat-engine/subagents/pawn-threads.ts';
import { finalAnswer } from '../../chat/chat-engine/turns/turn-boundaries.ts';
import { pawnSettings, readPawnChoice } from './pawn-settings.ts';
import type { PawnChoice } from './pawn-settings.ts';
import { ForeignTurnError, hasForeignTurn, mayBeTakenLater } from '../../chat/chat-engine/turns/foreign-turns.ts';
import { hasReportDue, reviewWork } from '../../chat/chat-engine/turns/work-end.ts';
import { inBackground } from '../../chat/chat-engine/turns/turn-signals.ts';
import { stopAnywhere } from '../../chat/chat-engine/turns/turn-stop.ts';
import { ensureSession } from '../../chat/chat-engine/threads/thread-session.ts';
import { resumeThreadFromPersistedSession } from '../../chat/chat-engine/threads/thread-resume.ts';

/**
 * One answer for an unknown id, for another agent's pawn and for a thread that is no pawn, so the
 * caller does not learn which of them it named.
 */
const NOT_A_PAWN = 'That id is not a pawn agent this thread spawned. Spawn one by calling this tool without `pawn_id`.';
/**
 * Milliseconds until a report that could not be taken is tried again. The wait does not grow from
 * one try to the next.
 */
const ELSEWHERE_MS = 2_000;
const MAX_TASK_LENGTH = 100_000;
const MAX_PURPOSE_LENGTH = 1_000;
/**
 * Bounds the whole title, with the `pawn-` name in front of the label.
 */
const MAX_TITLE_LENGTH = 120;
/**
 * Bounds a label taken from the task. A purpose used as the label is not cut to this.
 */
const MAX_LABEL_LENGTH = 60;

/** The thread whose agent asks. */
export interface PawnSpawner {
  projectId: string;
  threadId: string;
}

/**
 * Pawns: workers that an agent spawns on threads of their own. They work in the background, and their one report comes back as a
 * message to the agent, which looks at the files and commits them. The card on the agent's thread tells whether a report is due, so
 * that a restart or a move to another instance loses none.
 */
export class PawnThreads {
  readonly #host: ChatEngine;
  /** Below the bound. */
  readonly #randomIndex: (bound: number) => number;
  /** The end of a turn may be told twice. */
  readonly #ends = new KeyedQueue();

  /**
   * Whatever is passed in must give a whole number from 0 up to, but not including, the bound. The
   * default does: with 5 names and a draw of 0.99, 4.95 is floored to 4.
   */
  constructor(host: ChatEngine, randomIndex = (bound: number) => Math.floor(Math.random() * bound)) {
    this.#host = host;
    this.#randomIndex = randomIndex;
    // Otherwise its pawns would change files on, and wake it when they are done.
    host.threadStopped.add((projectId, threadId) => {
      // Not awaited, so the listener returns at once; `#stop` catches a failed stop itself, which
      // keeps it from becoming an unhandled rejection.
      for (const pawn of this.#atWork(projectId, threadId)) void this.#stop(pawn);
    });
  }

  /** What the tool of the agents does. */
  async run(input: UnknownRecord, { projectId, threadId }: PawnSpawner): Promise<unknown> {
    const task = validateBoundedString(input['task'], 'task', 1, MAX_TASK_LENGTH);
    // Without a purpose the text is empty, and the card's label is then taken from the task.
    const purpose = validateBoundedString(input['purpose'] ?? '', 'purpose', 0, MAX_PURPOSE_LENGTH).trim();
    const spawner = await this.#host.threadManager.getThread(projectId, threadId);
    if (!spawner?.settings) throw new Error('The thread has no settings to run a pawn with');
    // The catalogs are needed to read a model choice, so they are not loaded when the input names
    // no model.
    const catalogs =
      input['model'] === undefined ? [] : await this.#host.units['providers-catalog'].listProviderSnapshot(projectId);
    const choice = readPawnChoice(input, catalogs, spawner.settings);
    const pawn =
      input['pawn_id'] === undefined
        ? await this.#spawnPawnThread(spawner, spawner.settings, choice, purpose, task)
        : await this.#requireIdle(spawner, input['pawn_id'], choice);
    // The contract goes into the prompt alone. The card and the presentation get the bare task.
    await this.#work(pawn, task, `${task}\n\n${PAWN_AGENT_CONTRACT}`, purpose);
    return {
      pawn_id: pawn.id,
      name: pawn.title,
      status: 'running',
      message:
        'The pawn works in the background. Its report comes to this conversation as a message once it has finished. Go on with other work or end your turn; do not wait or poll for it.',
    };
  }

  /**
   * The thread takes over the spawner's feature, scope and working directory, so both work in the
   * same place. `coordinatorThreadId` is what `#requirePawnThread` and `#settle` later go by, and
   * `settlePawnsLeftBehind` searches for the lock on user input.
   */
  async #spawnPawnThread(
    spawner: Thread,
    settings: ThreadSettings,
    choice: PawnChoice,
    purpose: string,
    task: string,
  ): Promise<Thread> {
    const { storage, threadManager } = this.#host;
    const [{ agentDefaults }, names] = await Promise.all([storage.getConfig(), storage.getWorkerNames()]);
    const own = pawnSettings(settings, choice, agentDefaults.pawn);
    // With an empty list the lookup gives undefined and the name is `agent`. Names are drawn
    // without a look at those in use, so two pawns may share one; the id tells them apart.
    const name = names[this.#randomIndex(names.length)] ?? 'agent';
    return threadManager.createThread(
      withoutAbsent({
        projectId: spawner.projectId,
        providerId: own.providerId ?? spawner.providerId,
        title: cutText(`pawn-${name}: ${labelOf(purpose, task)}`, MAX_TITLE_LENGTH),
        titleSource: 'manual' as const,
        settings: own,
        featureSlug: spawner.featureSlug,
        scopeBucketId: spawner.scopeBucketId,
        workingDirectory: spawner.workingDirectory,
        coordinatorThreadId: spawner.id,
        userInputLocked: true,
      }),
    );
  }

  /** No agent reaches another one's pawn, or the auditor of its own work. */
  async #requirePawnThread(projectId: string, spawnerThreadId: string, pawnThreadId: unknown): Promise<Thread> {
    // The id comes unchecked from the tool's input. Anything but a string counts as not found and
    // is not looked up.
    const pawn =
      typeof pawnThreadId === 'string' ? await this.#host.threadManager.getThread(projectId, pawnThreadId) : undefined;
    if (!pawn || pawn.coordinatorThreadId !== spawnerThreadId || !isPawnThread(pawn)) throw new Error(NOT_A_PAWN);
    return pawn;
  }

  /** The user wants a pawn to go on that failed or was stopped. */
  async continuePawn(pawn: Thread, text: string): Promise<void> {
    // Must be read before `#work`, which publishes a new activity over the card and would replace
    // the purpose and the first task.
    const card = await this.#cardOf(pawn);
    // The card keeps the task it had, while the pawn is sent the user's text. Without a card, the
    // text serves as both.
    await this.#work(pawn, card?.activity.prompt ?? text, text, purposeOf(card));
    // It may have been done without this one.
    if (pawn.coordinatorThreadId) await reviewWork(this.#host, pawn.coordinatorThreadId);
  }

  /** Its work is done: its card tells how, and ends once the agent that spawned it has the report. */
  async settle({ id, coordinatorThreadId = '' }: Thread): Promise<void> {
    // Keyed by the pawn, so that both tellings of one end meet in the same queue; the later one
    // finds the card closed and stops there.
    await this.#ends.run(id, () => this.#settle(id));
    await reviewWork(this.#host, coordinatorThreadId);
  }

  /**
   * Writes the outcome first, reports second and ends the card last. If the process dies in
   * between, the card is still open and the end is told again after the next start: a report may
   * come twice, but is not lost.
   */
  async #settle(id: string): Promise<void> {
    const { threadManager } = this.#host;
    // Looked up again by id, because the thread may have changed while this run waited its turn.
    const pawn = threadManager.findThread(id);
    // It may have been given more to do.
    if (!pawn?.coordinatorThreadId || !isPawnThread(pawn) || !isWorkDone(pawn)) return;
    const { projectId, lastError, coordinatorThreadId } = pawn;
    const status = endOfWork(pawn);
    const isStopped = status === 'interrupted' && (await threadManager.wasStoppedByUser(projectId, id));
    // It goes on in another instance, or after the next start.
    if (status === 'interrupted' && !isStopped) return;
    // Checked before anything is written, so a later try starts from an untouched card.
    if (await hasForeignTurn(this.#host, projectId, coordinatorThreadId)) return this.#settleLater(id);
    // A user's stop counts as aborted and a failure as an error; whatever else gets this far
    // counts as completed.
    const outcome = OUTCOMES[isStopped ? 'aborted' : status === 'failed' ? 'error' : 'completed'];
    const output = finalAnswer(await this.#host.threadManager.loadMessages(projectId, id));
    const error = outcome.card === 'error' ? (lastError ?? 'The pawn failed.') : undefined;
    const end = { status: outcome.card, output, error };
    // Gives the card as it was before this write, or nothing if it had ended already. Its start
    // time marks the round of work being told: if the card started at 1000 here and at 5000 after
    // the report, the pawn has new work and the card stays open.
    const card = await this.#closeCard(pawn, end, false);
    const spawner = threadManager.findThread(coordinatorThreadId);
    // A spawner that has used up its tries is not woken. The card keeps its outcome but gets no
    // end, which leaves the report for `tellWaitingReports`.
    if (!card || (spawner && hasUsedUpTries(spawner))) return;
    // A spawner that is gone, has no settings or was stopped by the user gets no report, yet the
    // card is ended below, so nothing waits for it any longer.
    if (spawner?.settings && !(await threadManager.wasStoppedByUser(projectId, coordinatorThreadId))) {
      const isToTryAgain = await this.#report(spawner, spawner.settings, pawn, purposeOf(card), output, outcome);
      if (isToTryAgain) return this.#settleLater(id);
    }
    // It may have been given more to do since.
    if ((await this.#cardOf(pawn))?.activity.time?.start === card.activity.time?.start)
      await this.#closeCard(pawn, end);
  }

  /** Of pawns that ended while their spawner had failed too often to be woken. */
  async tellWaitingReports(spawner: Thread): Promise<void> {
    if (hasUsedUpTries(spawner)) return;
    // Awaited one by one, so the reports reach the spawner in turn and not all at once.
    for (const pawn of pawnThreadsOf(this.#host, spawner.projectId, spawner.id))
      if (isWorkDone(pawn) && hasReportDue(this.#host, pawn)) await this.settle(pawn);
  }

  /** Its spawner takes no word now: it is at work in another window, or the disk is full. */
  #settleLater(id: string): void {
    const { threadManager, state, log } = this.#host;
    const settle = async (): Promise<void> => {
      // When the timer fires, the pawn may be deleted or at work again, and a closing app should
      // start nothing new.
      const pawn = state.isClosing ? undefined : threadManager.findThread(id);
      if (!pawn || !isWorkDone(pawn)) return;
      await this.settle(pawn).catch((error: unknown) => {
        log.error('The end of a pawn could not be told', { threadId: id, error: errorText(error) });
      });
    };
    // The timer does not keep the process alive. If it is lost that way, the open card still leads
    // `settlePawnsLeftBehind` to the pawn.
    setTimeout(() => void settle(), ELSEWHERE_MS).unref();
  }

  /** Those of earlier processes whose end nobody has told. */
  async settlePawnsLeftBehind(): Promise<void> {
    const { database, threadManager } = this.#host;
    // The query spells out the card's id, so it must change together with `pawnCardId`: project p1
    // and session s1 look for `pawn:p1:s1`. A pawn without a session matches nothing, since
    // joining text with NULL gives NULL.
    const rows = database.all<{ id: string }>(
      `SELECT pawn.id FROM threads AS pawn JOIN agent_messages AS card ON card.thread_id = pawn.coordinator_thread_id
        AND card.id = 'pawn:' || pawn.project_id || ':' || pawn.session_id AND card.completed_at IS NULL
       WHERE pawn.user_input_locked = 1 AND pawn.archived = 0 AND pawn.status IN (${SETTLED})
        AND pawn.waits_for IS NULL`,
    );
    // `#settle` passes over a pawn that was interrupted by anything but the user and would leave
    // its card open. Such a card is ended here as an error, without a report to the spawner.
    for (const { id } of rows) {
      const pawn = threadManager.findThread(id);
      if (!pawn) continue;
      // Its spawner may be at a long step by now.
      if (pawn.status !== 'interrupted' || (await threadManager.wasStoppedByUser(pawn.projectId, id)))
        inBackground(this.#host, 'The end of a pawn could not be told', () => this.settle(pawn));
      else
        await this.#closeCard(pawn, {
          status: 'error',
          error: pawn.lastError ?? 'The app was closed before the pawn had finished.',
        });
    }
  }

  /** Stores the card on the spawner's thread and shows it there. Never rejects. */
  async #publishPawnActivity(pawn: Thread, activity: SubagentActivity): Promise<void> {
    const { projectId, coordinatorThreadId = '' } = pawn;
    const { threadManager, sessionRegistry, log } = this.#host;
    // Work in the same session writes to the same card; a new session gets a card of its own.
    const id = pawnCardId(projectId, activity.childSessionId ?? coordinatorThreadId);
    const part: SubagentPart = { type: 'subagent', id, messageID: id, callID: id, activity: withoutAbsent(activity) };
    // Without an end there is no `completedAt` either, and that is how an open card is recognised
    // in the database.
    const { start: createdAt = Date.now(), end: completedAt } = activity.time ?? {};
    const message = { id, role: 'assistant', origin: 'subagent', visibility: 'working_trace', createdAt } as const;
    // A failed write is logged, and the card is still broadcast below.
    await threadManager
      .upsertMessages(projectId, coordinatorThreadId, [withoutAbsent({ ...message, parts: [part], completedAt })])
      .catch((error: unknown) =>
        log.info('Pawn activity could not be persisted', { threadId: coordinatorThreadId, error: errorText(error) }),
      );
    const sessionId = threadManager.findThread(coordinatorThreadId)?.sessionId;
    if (sessionId && sessionRegistry.has(sessionId))
      this.#host.broadcast({ type: 'message.part.updated', sessionId, part });
  }

  /** They were stopped when their spawner moved here. Never rejects. */
  async resumeTransferredPawns(
    projectId: string,
    spawnerThreadId: string,
    pawnThreadIds: readonly string[],
  ): Promise<void> {
    const { log } = this.#host;
    // Walks the spawner's own pawns instead of the given ids, so a listed id that is not among
    // them is passed over. One failed resume does not hold up the rest.
    for (const pawn of pawnThreadsOf(this.#host, projectId, spawnerThreadId)) {
      if (!pawnThreadIds.includes(pawn.id)) continue;
      try {
        const options = { force: true, allowAgentOwnedThread: true };
        await resumeThreadFromPersistedSession(this.#host, pawn, options);
      } catch (error) {
        const details = { projectId, threadId: pawn.id, error: errorText(error) };
        log.error('A transferred pawn agent could not be resumed:', details);
      }
    }
  }

  /**
   * The card must be there before the prompt goes out, or a pawn that ends quickly would find none
   * to close. Its fresh time has no end, which also reopens the card of a pawn that gets more
   * work.
   */
  async #work(pawn: Thread, task: string, prompt: string, purpose: string): Promise<void> {
    const { threadManager } = this.#host;
    const { projectId, id } = pawn;
    const settings = (await threadManager.getThread(projectId, id))?.settings;
    if (!settings) throw new Error('Thread settings are unavailable');
    // The card is known by the session.
    const childSessionId = await ensureSession(this.#host, projectId, id);
    const { harnessId, providerId, modelId, thinkingLevel } = settings;
    await this.#publishPawnActivity(pawn, {
      status: 'running',
      agent: 'Pawn',
      description: labelOf(purpose, task),
      prompt: task,
      pawn: true,
      background: true,
      agentId: id,
      childSessionId,
      harnessId,
      providerId,
      modelId,
      thinkingLevel,
      metadata: purpose ? { purpose } : undefined,
      time: { start: Date.now() },
    });
    await this.#host.sendInternalPrompt(projectId, id, settings, prompt, {
      presentation: presentationOf('Task from the agent that spawned it', task),
      // Ends the card as an error when the prompt is taken back, as no turn will come to settle
      // it.
      takeBack: (error) => this.#closeCard(pawn, { status: 'error', error: errorText(error) }),
    });
  }

  async #requireIdle(spawner: Thread, pawnId: unknown, choice: PawnChoice): Promise<Thread> {
    const { threadManager } = this.#host;
    const pawn = await this.#requirePawnThread(spawner.projectId, spawner.id, pawnId);
    if (!isPawnAtRest(pawn))
      throw new Error('That pawn is still at work. Wait for its report before you give it more to do.');
    const { model, thinkingLevel } = choice;
    if (!model && !thinkingLevel) return pawn;
    const { settings = {} } = pawn;
    // A choice of model alone keeps the pawn's present thinking level. No defaults are passed
    // here, unlike at the spawn.
    const next = pawnSettings(settings, { model, thinkingLevel: thinkingLevel ?? settings.thinkingLevel }, undefined);
    return threadManager.updateSettings(pawn.projectId, pawn.id, next);
  }

  #atWork(projectId: string, spawnerThreadId: string): Thread[] {
    return pawnThreadsOf(this.#host, projectId, spawnerThreadId).filter((pawn) => !isPawnAtRest(pawn));
  }

  async #stop({ projectId, id }: Thread): Promise<void> {
    await stopAnywhere(this.#host, projectId, id).catch((error: unknown) => {
      this.#host.log.info('A pawn could not be stopped', { threadId: id, error: errorText(error) });
    });
  }

  async #cardOf({ id, projectId, sessionId, coordinatorThreadId = '' }: Thread): Promise<SubagentPart | undefined> {
    const { threadManager } = this.#host;
    const isOwn = (part: AgentPart): part is SubagentPart => part.type === 'subagent' && part.activity.agentId === id;
    const cardId = pawnCardId(projectId, sessionId ?? '');
    // Loads the one record under the current session's id. The whole transcript is read if that is
    // missing, and the last card with this pawn's id is taken, since each session may have left
    // one.
    const message = await threadManager.transcripts.loadMessageRecord(coordinatorThreadId, cardId);
    if (message) return message.parts.find(isOwn);
    // It was given another session meanwhile.
    const messages = await threadManager.loadMessages(projectId, coordinatorThreadId);
    return messages.flatMap(({ parts }) => parts.filter(isOwn)).at(-1);
  }

  /** Answers the card as it was; nothing when it was closed before. One whose report still waits only tells its outcome. */
  async #closeCard(
    pawn: Thread,
    outcome: Pick<SubagentActivity, 'status' | 'output' | 'error'>,
    isTold = true,
  ): Promise<SubagentPart | undefined> {
    const card = await this.#cardOf(pawn);
    const { start = Date.now(), end } = card?.activity.time ?? {};
    if (!card || end !== undefined) return undefined;
    // The end is never before the start: with a start of 5000 and a status last changed at 4000,
    // it becomes 5000.
    const time = isTold ? { start, end: Math.max(start, pawn.statusAt) } : { start };
    await this.#publishPawnActivity(pawn, { ...card.activity, ...outcome, time });
    return card;
  }

  /** Answers whether to try it again later. */
  async #report(
    { projectId, id }: Thread,
    settings: ThreadSettings,
    pawn: Thread,
    purpose: string,
    output: string,
    outcome: Outcome,
  ): Promise<boolean> {
    const said = output || 'The pawn agent returned no message.';
    // Empty entries are filtered out before the join, so a missing purpose leaves no gap. A
    // purpose that ends in a full stop loses it first and does not end in two.
    const text = [
      `Pawn agent ${pawn.title} ${outcome.told}`,
      purpose && `Purpose: ${purpose.replace(/\.$/, '')}.`,
      'Read its report, inspect the changed files and commit the work that you accept. A pawn never commits, so the commit is yours or nobody makes it. Name every reported path that you leave uncommitted, and say why.',
      said,
    ];
    try {
      await this.#host.sendInternalPrompt(projectId, id, settings, text.filter(Boolean).join('\n\n'), {
        presentation: presentationOf(`${outcome.shown} · ${pawn.title}`, said),
        untilHeard: true,
      });
      return false;
    } catch (error) {
      const { log, state } = this.#host;
      log.error('The report of a pawn could not be delivered', { threadId: pawn.id, error: errorText(error) });
      // True leaves the card open for another try. On any other error the answer is false, and
      // `#settle` ends the card although the report did not arrive. While the app closes, the
      // retry does nothing and the next start takes over.
      return state.isClosing || mayBeTakenLater(error) || error instanceof ForeignTurnError;
    }
  }
}

/**
 * `card` is the status on the card, `told` completes the sentence to the agent that begins with
 * the pawn's title, and `shown` heads the presentation of the message.
 */
interface Outcome {
  card: ActivityStatus;
  told: string;
  shown: string;
}

const OUTCOMES = {
  completed: { card: 'completed', told: 'finished its task.', shown: 'Pawn finished' },
  error: { card: 'error', told: 'failed before it had finished its task.', shown: 'Pawn failed' },
  aborted: {
    card: 'aborted',
    told: 'was stopped by the user before it had finished its task. Do not start its work again unless the user asks for it.',
    shown: 'Pawn stopped',
  },
} as const satisfies Record<string, Outcome>;

/**
 * Quoted for the IN list of `settlePawnsLeftBehind`. It becomes part of the SQL text itself, so it
 * must be built from constants.
 */
const SETTLED = SETTLED_THREAD_STATUSES.map((status) => `'${status}'`).join(', ');

/**
 * The task is trimmed before the split, so leading blank lines do not give an empty label: two
 * line breaks, `Fix it` and more lines give `Fix it`.
 */
function labelOf(purpose: string, task: string): string {
  return purpose || cutText(task.trim().split('\n', 1)[0] ?? '', MAX_LABEL_LENGTH);
}

/**
 * Metadata may hold other types, and a card without a purpose has none at all; both give an empty
 * text.
 */
function purposeOf(card: SubagentPart | undefined): string {
  const purpose = card?.activity.metadata?.['purpose'];
  return typeof purpose === 'string' ? purpose : '';
}
