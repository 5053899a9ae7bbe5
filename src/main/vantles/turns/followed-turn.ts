import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { DEFAULT_AGENT_ID } from '../../../lib/agents.ts';
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import { untilAborted } from '../../../lib/async/timing.ts';
import { errorText } from '../../../lib/error-text.ts';
import { LineReader } from '../../../lib/formats/line-reader.ts';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { isUnrestrictedLevel } from '../../../lib/permission-level.ts';
import { isUsageResetWaitIssue, parseUsageResetAt, type ProviderIssue } from '../../../lib/providers/provider-issue.ts';
import { lastText } from '../../../lib/text-bounds.ts';
import type { AgentEvent } from '../../../lib/types/agent-event.ts';
import type { AgentMessage, ToolPart } from '../../../lib/types/agent-message.ts';
import type { CliParseResult } from '../../../lib/types/driver.ts';
import { isRecord } from '../../../lib/validation.ts';
import { textOf } from '../../../lib/wire-readers.ts';
import { VANTLE_RUN_MISSING, VANTLE_RUN_NOT_WORKING } from '../../../lib/vantles/service-refusals.ts';
import type { VantleRun, VantleRunPage } from '../../../lib/vantles/service-protocol.ts';
import { Logger } from '../../base/logger.ts';
import type { ThreadManager } from '../../threads/thread-manager.ts';
import {
  type CliSessionRecord,
  type EstimateModelCost,
  foldEventIntoMessages,
  mergeSessionMessages,
} from '../../drivers/cli-session.ts';
import type { VantleService } from '../client/vantle-service.ts';
import { VANTLE_MISSING } from '../registry/vantle-registry.ts';
import { dropRunForSure } from './drop-run.ts';
import { HarnessClock } from './harness-clock.ts';
import type { Elsewhere, HarnessRecords } from '../../drivers/elsewhere.ts';
import { elsewhereOf } from '../../drivers/elsewhere-records.ts';
import { LOST, RunReach } from './run-reach.ts';
import type { VantleTurnBinding, VantleTurnBindings } from './turn-binding.ts';
import { TurnCards, type TurnCardsParts } from './turn-cards.ts';

const POLL_MS = 1_000;
const LAST_WORDS_MS = 250;
/** The service ends a page at either of these. */
const FULL_PAGE_EVENTS = 128;
const FULL_PAGE_LENGTH = 200_000;
const ERROR_TAIL_LENGTH = 4_000;

type RunEnd = Pick<VantleRun, 'status' | 'exitCode' | 'failure'>;

export type TurnOutcome = 'completed' | 'failed' | 'interrupted';

export interface TurnFailure {
  error: string;
  errorDetail?: string;
  issue?: ProviderIssue;
}

export interface FollowedTurnParts {
  service: Pick<VantleService, 'events' | 'write' | 'leaveCommands' | 'disown' | 'stop' | 'remove'>;
  bindings: VantleTurnBindings;
  threads: Pick<ThreadManager, 'upsertMessages'>;
  estimateCost: EstimateModelCost;
  startCountdown: TurnCardsParts['startCountdown'];
  judge: TurnCardsParts['judge'];
  allowForGood: TurnCardsParts['allowForGood'];
  showAlternative: TurnCardsParts['showAlternative'];
  publish(event: AgentEvent): void;
  /** As the user calls it now. */
  vantleName: () => Promise<string>;
  /** Starts a run of this id that does the same in a new conversation. Whoever found the turn again can't. */
  startAnew?: ((runId: string) => Promise<unknown>) | undefined;
  /** The thread gets its status; nothing is forgotten of the turn until that is done. */
  settle(turn: FollowedTurn, outcome: TurnOutcome, failure: TurnFailure | undefined): Promise<void>;
  /** The turn is over and stored. */
  over(turn: FollowedTurn): void;
}

/** Follows the run of one turn on its Vantle, from its first record, and makes the thread's messages of what it prints. */
export class FollowedTurn {
  readonly binding: VantleTurnBinding;
  readonly cards: TurnCards;
  readonly #parts: FollowedTurnParts;
  readonly #session: CliSessionRecord;
  #records: HarnessRecords | undefined;
  readonly #clock: HarnessClock;
  /** Of any length: what an agent looks at comes in one line, and the service ends a run that prints too much. */
  readonly #lines = new LineReader();
  readonly #queue = new KeyedQueue();
  readonly #released = new AbortController();
  /** How far the machine's clock is ahead of this one. */
  #clockLead: number | undefined;
  /** When the run's latest words were, which may lie days back. */
  #printedAt = Date.now();
  /** The last event that was taken in. */
  #after = 0;
  #errors = '';
  /** Messages that changed and are not stored yet. */
  readonly #unstored = new Set<string>();
  /** Parts that changed and were not told yet, with their messages. */
  readonly #untold = new Map<string, string>();
  #isBindingStale = false;
  #failure: TurnFailure | undefined;
  /** The run can't go on, whatever it says of its end. */
  #isDoomed = false;
  #isInputOpen: boolean;
  /** The harness was to go on with a conversation of its own. */
  #hasResumed: boolean;
  #isOver = false;
  readonly #reach: RunReach;
  #heard = Promise.withResolvers<void>();

  constructor(binding: VantleTurnBinding, parts: FollowedTurnParts) {
    this.binding = binding;
    this.#parts = parts;
    this.#session = { ...binding.session, messages: [] };
    this.#records = this.#recordsOfRun();
    this.#clock = new HarnessClock(Math.max(binding.createdAt, binding.askedAt + 1));
    this.#isInputOpen = this.#takesAnswers;
    this.#hasResumed = binding.session.nativeSessionId !== undefined;
    this.#reach = new RunReach({
      name: parts.vantleName,
      asksHere: () => this.asksHere,
      waitsForUser: () => this.cards.areOpen,
      tell: (note) => this.#tellReach(note),
    });
    this.cards = new TurnCards(binding, {
      write: (line, answer) => parts.service.write(binding.vantleId, binding.runId, line, false, answer),
      heard: () => this.#heard.promise,
      timeThere: () => (this.#clockLead === undefined ? undefined : Date.now() + this.#clockLead),
      save: () => parts.bindings.write(binding),
      stored: () => parts.bindings.unfinished(binding),
      publish: parts.publish,
      store: (message) => parts.threads.upsertMessages(binding.projectId, binding.threadId, [message]),
      showAlternative: parts.showAlternative,
      startCountdown: parts.startCountdown,
      judge: parts.judge,
      vantleName: parts.vantleName,
      allowForGood: parts.allowForGood,
    });
  }

  /** What the turn has said so far. */
  get messages(): readonly AgentMessage[] {
    return this.#session.messages;
  }

  get isOutOfReach(): boolean {
    return this.#reach.isLost;
  }

  /** The agent needs the app for its permissions. */
  get asksHere(): boolean {
    return this.#takesAnswers && !isUnrestrictedLevel(this.binding.settings.permissionLevel ?? 'auto_review');
  }

  get #harnessId(): string {
    return this.binding.settings.harnessId ?? DEFAULT_AGENT_ID;
  }

  get #elsewhere(): Elsewhere | undefined {
    return elsewhereOf(this.#harnessId);
  }

  get #takesAnswers(): boolean {
    return this.#elsewhere?.takesAnswers === true;
  }

  #recordsOfRun(): HarnessRecords | undefined {
    const { runId: id, root } = this.binding;
    const written = () => ({ at: this.#printedAt, zone: this.binding.timezone });
    return this.#elsewhere?.records?.(this.#session, { id, root, written });
  }

  /** A question that its harness can only be answered by a new turn; the run is over by then. */
  get #isParked(): boolean {
    return !this.#takesAnswers && this.cards.questions().length > 0;
  }

  /** Goes on until the turn is over, through every loss of the connection. */
  follow({ isFound = false } = {}): void {
    if (isFound) void this.#reach.seek();
    void this.#follow();
  }

  async #follow(): Promise<void> {
    const { signal } = this.#released;
    while (!this.#isOver && !signal.aborted) {
      let pauseMs = POLL_MS;
      try {
        if (await this.#read()) pauseMs = 0;
        this.#reach.heard();
        this.#heard.resolve();
        this.#heard = Promise.withResolvers();
      } catch (error) {
        await this.#reach.missed(error);
        const { vantleId } = this.binding;
        Logger.dev('Vantle connection interrupted; reconnecting', { vantleId, error: errorText(error) });
        pauseMs = this.#reach.pauseMs;
      }
      if (pauseMs > 0) await sleep(pauseMs, undefined, { ref: false, signal }).catch(() => undefined);
    }
    this.#heard.resolve();
  }

  /** The run goes on without the app, which only hears nothing of it. */
  #tellReach(note?: string): void {
    if (this.#isOver || this.#released.signal.aborted) return;
    this.#parts.publish({
      type: 'session.status',
      sessionId: this.#session.id,
      status: { state: 'working', startedAt: this.binding.createdAt, ...(note && { note }) },
    });
  }

  /** For a run that is over, or is about to be. Fails when the Vantle cannot be reached. */
  async readToEnd(): Promise<void> {
    const { signal } = this.#released;
    while (!this.#isOver && !signal.aborted) {
      const before = this.#after;
      await this.#read();
      if (this.#after === before && !this.#isOver)
        await sleep(LAST_WORDS_MS, undefined, { signal }).catch(() => undefined);
    }
  }

  /** Ends a turn whose question is answered by another one. */
  finishParked(): Promise<void> {
    return this.#queue.run('turn', () => this.#finish('completed'));
  }

  /** The turn is over, though nobody could tell its run, which is ended as soon as that is possible. */
  async abandon(): Promise<void> {
    const { vantleId, runId } = this.binding;
    this.#released.abort();
    await this.#queue.run('turn', async () => {
      if (this.#isOver) return;
      await this.#leaveCalls(`The turn was ended here while ${await this.#parts.vantleName()} was out of reach.`);
      await this.#settle('interrupted');
    });
    void dropRunForSure(this.#parts.service, vantleId, runId);
  }

  /** Nobody here learns what became of the calls that were under way. */
  async #leaveCalls(reason: string): Promise<void> {
    const error = `${reason} This went on there, and may have been done.`;
    for (const part of this.#session.messages.flatMap(({ parts }) => parts)) {
      if (part.type !== 'tool' || !['pending', 'running'].includes(part.state.status)) continue;
      const metadata = { ...part.state.metadata, leftRunning: true };
      const left: ToolPart = { ...part, state: { ...part.state, status: 'aborted', error, metadata } };
      this.#handle({ type: 'message.part.updated', sessionId: this.#session.id, part: left });
    }
    this.#tellParts();
    await this.#store();
  }

  /** Nobody hears of the turn any more; its run is left alone. */
  async release(): Promise<void> {
    this.#released.abort();
    this.cards.close();
    await this.#queue.settled('turn');
  }

  /** Takes in what the run has printed since. True when there is probably more. */
  #read(): Promise<boolean> {
    return this.#queue.run('turn', async () => {
      const { signal } = this.#released;
      if (this.#isOver || signal.aborted) return false;
      const { vantleId, runId } = this.binding;
      const asked = this.#parts.service.events(vantleId, runId, this.#after);
      const page = await untilAborted(asked, signal).catch(async (error: unknown) => {
        const reason = signal.aborted ? '' : LOST.get(errorText(error));
        // The run itself can't say so while its Vantle is out of reach.
        if (reason === undefined && !(await this.#isSettledElsewhere())) throw error;
        return reason ?? '';
      });
      if (signal.aborted) return false;
      if (typeof page !== 'string') return this.#take(page);
      if (page === LOST.get(VANTLE_MISSING)) await this.#leaveCalls(page);
      this.#failure = { error: page };
      await this.#finish('interrupted');
      return false;
    });
  }

  /** Another window of the app follows it as well, and was faster. That one also removes the run. */
  async #isSettledElsewhere(): Promise<boolean> {
    const latest = await this.#parts.bindings.read(this.binding);
    return latest !== undefined && (latest.finished || latest.runId !== this.binding.runId);
  }

  async #take({ run, events, now, answered = [] }: VantleRunPage): Promise<boolean> {
    if (now !== undefined) this.#clockLead = now - Date.now();
    this.#printedAt = run.finishedAt === undefined ? Date.now() : run.finishedAt - (this.#clockLead ?? 0);
    this.cards.noteArrived(answered);
    let end: RunEnd | undefined = run.status !== 'running' && events.length === 0 ? run : undefined;
    for (const { sequence, stream, text } of events) {
      if (sequence <= this.#after) continue;
      // Whatever goes wrong from here on, no word counts twice.
      this.#after = sequence;
      if (stream === 'stdout') this.#print(text);
      else if (stream === 'stderr') this.#errors = lastText(this.#errors + text, ERROR_TAIL_LENGTH);
      else end = { ...endOf(text), ...(run.failure && { failure: run.failure }) };
    }
    if (end) {
      const rest = this.#isDoomed ? undefined : this.#lines.end();
      if (rest) this.#fold(rest);
      const left = this.#records?.close?.();
      if (left) this.#apply(left);
    }
    this.#tellParts();
    await this.#store();
    const length = events.reduce((sum, { text }) => sum + text.length, 0);
    const isFull = events.length >= FULL_PAGE_EVENTS || length >= FULL_PAGE_LENGTH;
    if (end) await this.#end(end);
    else await this.#steerRun(!isFull);
    return isFull;
  }

  #print(text: string): void {
    if (this.#isDoomed) return;
    for (const line of this.#lines.push(Buffer.from(text))) this.#fold(line);
  }

  #fold(line: string): void {
    const record = parseJson(line);
    if (!isRecord(record)) return;
    try {
      const result = this.#records?.map(record) ?? {};
      const withdrawn = record['type'] === 'control_cancel_request' ? textOf(record, 'request_id') : undefined;
      const events = this.#takesAnswers ? this.cards.read(result.events ?? [], withdrawn) : result.events;
      this.#apply({ ...result, ...(events && { events }) });
    } catch (error) {
      Logger.error('A record of a harness on a Vantle was not understood:', error);
    }
  }

  #apply({ nativeSessionId, messages = [], events = [] }: CliParseResult): void {
    const { settings, session } = this.binding;
    if (nativeSessionId && nativeSessionId !== session.nativeSessionId) {
      this.#session.nativeSessionId = session.nativeSessionId = nativeSessionId;
      this.#isBindingStale = true;
    }
    if (messages.length > 0) {
      const placed = messages.map((message) => this.#stamp(this.#clock.align(message)));
      mergeSessionMessages(this.#session, placed, settings, this.#harnessId);
      for (const { id } of placed) this.#unstored.add(id);
    }
    for (const event of events) this.#handle(event);
  }

  #stamp(message: AgentMessage): AgentMessage {
    const { vantleId, vantleLabel, vantleAppearance, settings } = this.binding;
    const { accountId } = settings;
    return { vantleId, vantleLabel, vantleAppearance, ...(accountId && { accountId }), ...message };
  }

  #handle(event: AgentEvent): void {
    foldEventIntoMessages(this.#session.messages, event, this.#parts.estimateCost);
    switch (event.type) {
      case 'message.part.updated':
        this.#untold.set(event.part.id, event.part.messageID);
        this.#unstored.add(event.part.messageID);
        return;
      case 'message.part.delta':
        this.#untold.set(event.partId, event.messageId);
        this.#unstored.add(event.messageId);
        return;
      case 'session.error':
        this.#failure = { error: event.error, ...(event.issue && { issue: event.issue }) };
        return;
      case 'session.idle':
      case 'catalog.updated':
        return;
      case 'permission.asked':
        if (!this.#takesAnswers) return this.#refuse(event.permission.permission);
        return this.cards.takePermission(event.permission);
      case 'question.asked':
        if (!this.cards.raiseQuestion(event)) return;
        break;
      case 'message.completed':
      case 'usage.updated': {
        this.#unstored.add(event.messageId);
        if (event.type === 'usage.updated') break;
        if (!event.error) {
          // Whatever went wrong before, the harness got over it.
          if (!this.#isDoomed) this.#failure = undefined;
          break;
        }
        // Told once, when the run is over.
        const { error, rawError, issue, ...completed } = event;
        this.#failure = { error, ...(rawError && { errorDetail: rawError }), ...(issue && { issue }) };
        this.#tellParts();
        return this.#parts.publish(completed);
      }
      default:
    }
    this.#tellParts();
    this.#parts.publish(event);
  }

  /** A whole part says the same however often it is told, so that a journal can be read again. */
  #tellParts(): void {
    const { id: sessionId } = this.#session;
    for (const [partId, messageId] of this.#untold) {
      const message = this.#session.messages.findLast(({ id }) => id === messageId);
      const part = message?.parts.findLast(({ id }) => id === partId);
      if (part) this.#parts.publish({ type: 'message.part.updated', sessionId, part });
    }
    this.#untold.clear();
  }

  async #store(): Promise<void> {
    const { projectId, threadId } = this.binding;
    const changed = this.#session.messages.filter(({ id }) => this.#unstored.has(id));
    if (changed.length > 0) await this.#parts.threads.upsertMessages(projectId, threadId, changed);
    this.#unstored.clear();
    if (this.#isBindingStale) await this.#parts.bindings.write(this.binding);
    this.#isBindingStale = false;
  }

  /** A harness without a way to be told would wait for ever. */
  #refuse(action: string): void {
    this.#failure ??= {
      error: `The agent needs leave for "${action}" and cannot ask for it on a Vantle. Give the thread full access, or choose another agent.`,
    };
    this.#isDoomed = true;
  }

  /** What the run is to be told; it is tried again with the next page. */
  async #steerRun(isLatest: boolean): Promise<void> {
    const { vantleId, runId } = this.binding;
    const ignoreEnded = (error: unknown): void => {
      if (![VANTLE_RUN_NOT_WORKING, VANTLE_RUN_MISSING].includes(errorText(error))) throw error;
    };
    if (this.#isDoomed || this.#isParked || this.binding.isStopping)
      await this.#parts.service.stop(vantleId, runId).catch(ignoreEnded);
    else await this.cards.judgePermissions().catch(ignoreEnded);
    // What woke it meanwhile stands in the rest.
    if (!isLatest) return;
    if (!this.#isInputOpen) {
      if (this.#records?.waitsForCommands?.())
        await this.#parts.service.leaveCommands(vantleId, runId).catch(ignoreEnded);
    } else if (this.#records?.mayAsk?.() === false && !this.cards.areOpen) {
      // Otherwise it would wait for a further prompt.
      await this.#parts.service.write(vantleId, runId, '', true).catch(ignoreEnded);
      this.#isInputOpen = false;
    }
  }

  async #end({ status, exitCode, failure }: RunEnd): Promise<void> {
    if (this.#isParked && !this.#isDoomed) {
      // The run stays, so that a later start of the app finds the question.
      this.#released.abort();
      this.#parts.publish({ type: 'session.status', sessionId: this.#session.id, status: { state: 'idle' } });
      return;
    }
    if ((status === 'stopped' || (this.binding.wasRejected && failure === undefined)) && !this.#isDoomed) {
      this.#failure = undefined;
      return this.#finish('interrupted');
    }
    if (!this.#isDoomed && this.#records?.hasAnswered?.()) this.#failure = undefined;
    else if (status === 'failed')
      this.#failure ??= {
        error: failure
          ? `The agent on ${await this.#parts.vantleName()} stopped: ${failure}. Try again to let it go on.`
          : `Vantle harness exited with code ${exitCode ?? 'unknown'}.`,
        ...(this.#errors.trim() && { errorDetail: this.#errors.trim() }),
      };
    if (this.#failure && (await this.#beginAnew(this.#failure))) return;
    return this.#finish(this.#failure ? 'failed' : 'completed');
  }

  /**
   * Harnesses clean up old conversations, and the user may have deleted one there. Its harness then hears it again, in a new
   * one; once it has done something in this turn, that waits for the next message.
   */
  async #beginAnew({ error, errorDetail = '' }: TurnFailure): Promise<boolean> {
    const { binding } = this;
    if (!this.#elsewhere?.endsConversation?.(`${error}\n${errorDetail}`)) return false;
    const { startAnew, bindings, service } = this.#parts;
    const { vantleId, runId } = binding;
    for (const session of [binding.session, this.#session]) {
      delete session.nativeSessionId;
      delete session.usedSoFar;
    }
    if (!startAnew || !this.#hasResumed || binding.isStopping || this.#session.messages.length > 0) return false;
    this.#hasResumed = false;
    const isOurs = await bindings.whileAlone(binding, async () => {
      if (await this.#isSettledElsewhere()) return false;
      binding.runId = randomUUID();
      await bindings.write(binding);
      return true;
    });
    if (!isOurs) return false;
    void dropRunForSure(service, vantleId, runId);
    try {
      await startAnew(binding.runId);
    } catch (error) {
      Logger.error('A turn could not begin anew on its Vantle', { vantleId, error: errorText(error) });
      void dropRunForSure(service, vantleId, binding.runId);
      return false;
    }
    this.#records = this.#recordsOfRun();
    this.#after = 0;
    this.#errors = '';
    this.#failure = undefined;
    this.#isInputOpen = this.#takesAnswers;
    return true;
  }

  async #finish(outcome: TurnOutcome): Promise<void> {
    const { vantleId, runId } = this.binding;
    const isSettledHere = await this.#parts.bindings.whileAlone(this.binding, async () => {
      if (this.#isOver) return false;
      if (!(await this.#isSettledElsewhere())) {
        await this.#settle(outcome);
        return true;
      }
      this.#close();
      this.#parts.publish({ type: 'session.status', sessionId: this.#session.id, status: { state: 'idle' } });
      return false;
    });
    if (!isSettledHere) return;
    // The service keeps a limited number of runs.
    await this.#parts.service.remove(vantleId, runId).catch((error: unknown) => {
      if (errorText(error) !== VANTLE_RUN_MISSING)
        Logger.dev('A finished run stays on its Vantle', { vantleId, runId, error: errorText(error) });
    });
  }

  /** In this order: a crash in between leaves a turn that is read again, and no word is lost. */
  async #settle(outcome: TurnOutcome): Promise<void> {
    await this.#parts.settle(this, outcome, this.#failure && countedFrom(this.#printedAt, this.#failure));
    const { usedSoFar } = this.#session;
    if (usedSoFar) this.binding.session.usedSoFar = usedSoFar;
    await this.#parts.bindings.write({ ...this.binding, finished: true });
    this.#close();
  }

  #close(): void {
    this.binding.finished = true;
    this.#isOver = true;
    this.cards.close();
    this.#parts.over(this);
  }
}

/** "Try again in 4 hours" counts from when that was written. */
function countedFrom(writtenAt: number, failure: TurnFailure): TurnFailure {
  const { issue } = failure;
  const retryAt =
    issue && isUsageResetWaitIssue(issue) ? parseUsageResetAt(issue.rawError ?? issue.message, writtenAt) : undefined;
  return issue && retryAt !== undefined ? { ...failure, issue: { ...issue, retryAt } } : failure;
}

function endOf(text: string): RunEnd {
  const exit = parseJson(text);
  const { status, code } = isRecord(exit) ? exit : {};
  return {
    status: status === 'failed' || status === 'stopped' ? status : 'completed',
    ...(typeof code === 'number' && { exitCode: code }),
  };
}
