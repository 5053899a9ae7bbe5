/*
 * Runs sub-agents for one parent session and keeps a report on each. A spawn call or a roster left
 * by another instance opens a worker; its events update the report and are streamed to the app
 * until it ends. While workers run, a timer reads the hand-off folder for stop requests and for
 * the sessions that somebody watches, and each change of the running set is written back there as
 * the roster. The parent's turn is held open until a report arrives, the workers end or a message
 * waits.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type {
  AgentSession,
  AgentSessionEvent,
  BoundaryContextPreview,
  ExtensionAPI,
  ExtensionContext,
} from '@earendil-works/pi-coding-agent';
import { CUT_ANSWER } from '../../../../lib/conversation/cut-answer.ts';
import { errorText } from '../../../../lib/error-text.ts';
import { choiceSchema, flagSchema, objectSchema, textSchema } from '../../../../lib/gateway/tool-definition.ts';
import { isRecord, type UnknownRecord } from '../../../../lib/validation.ts';
import { listOf, textOf, textsIn } from '../../../../lib/wire-readers.ts';
import {
  PI_SUBAGENT_STREAM_KEY,
  SPAWN_TOOL,
  SUBAGENT_DONE,
  SUBAGENT_MARKER,
  WORKER_OUTPUT_TOOL,
  WORKER_STATUS_TOOL,
} from '../pi-markers.ts';
import { PI_THINKING_LEVELS } from '../pi-thinking.ts';
import { toWireEvent } from '../pi-wire-event.ts';
import { type Kit, textResult } from './hand-off.ts';
import { openWorkerSession, type WorkerChoice } from './worker-session.ts';

const MAX_RUNNING = 8;
/**
 * Paces both the wait at the end of a turn and the reading of the hand-off files, so a stop
 * request can go unseen for about this long.
 */
const POLL_MS = 100;
const RESUME_PROMPT = 'You were interrupted. Check what is done already, finish your task and report.';
/** The others say nothing that a transcript shows. */
const STREAMED = /^(?:agent_start|message_|tool_execution_|compaction_end|auto_retry_start|agent_settled)/;

/** What the parent and the app are told of a worker. */
interface WorkerReport {
  agentId: string;
  purpose: string;
  status: 'running' | 'completed' | 'error' | 'aborted';
  childSessionId: string;
  sessionFile?: string;
  model?: string;
  thinkingLevel: string;
  /**
   * Paths of write and edit calls as the worker gave them, each once. They are noted when the call
   * starts, so a call that is then refused or fails is listed too.
   */
  files: string[];
  /**
   * The text of the last answer that had any.
   */
  output?: string;
  error?: string;
}

interface Worker {
  report: WorkerReport;
  prompt: string;
  session: AgentSession;
  ui: ExtensionContext['ui'];
  /**
   * Once true it stays so, and the run ends as 'aborted' whatever error came with it.
   */
  isStopped: boolean;
  speech?: Speech | undefined;
}

/** A message that is being written. */
interface Speech {
  message: Extract<AgentSessionEvent, { type: 'message_update' }>['message'];
  /** How much of each part the app has heard. */
  heard: number[];
}

/** The sub-agents of one session. */
export class Workers {
  readonly #pi: ExtensionAPI;
  readonly #kit: Kit;
  /**
   * Reports stay after their worker has ended, so that the status and output tools can still
   * answer for it.
   */
  readonly #reports = new Map<string, WorkerReport>();
  readonly #running = new Set<Worker>();
  /**
   * Sessions that are still being opened. They are not in #running yet but take up a place.
   */
  #opening = 0;
  /**
   * Child session ids whose words the app wants while they are written, as last read by the timer.
   */
  #watched: string[] = [];
  #poll: NodeJS.Timeout | undefined;
  /** The roster then stays as it is, for the instance that takes the workers over. */
  #isHandedOver = false;
  /**
   * Keeps the end of a background worker from sending a message into a session that has shut down.
   */
  #isShutDown = false;
  /** A report has come since the parent's last answer. */
  #hasNews = false;

  constructor(pi: ExtensionAPI, kit: Kit) {
    this.#pi = pi;
    this.#kit = kit;
  }

  get areRunning(): boolean {
    return this.#running.size > 0;
  }

  install(): void {
    const pi = this.#pi;
    this.#registerTools();
    pi.on('agent_start', (_event, ctx) => this.#reopenHandedOff(ctx));
    // The turn stays open for them: its end takes the gateway away, and nobody would see what they change.
    pi.on('agent_before_settle', async ({ outcome, context }, ctx) => {
      // After any other outcome the turn is not held open, and the workers still running are
      // stopped when the agent settles.
      if (outcome !== 'completed') return undefined;
      // Set anew from the context, so a report that the parent has already answered does not count
      // again. From here on #runInBackground sets it to true.
      this.#hasNews = hasUnreadReport(context);
      while (this.areRunning && !this.#hasNews && !ctx.hasPendingMessages()) await sleep(POLL_MS);
      // A waiting message ends the wait but is no reason to continue here; only a report is, and a
      // request to stop all workers outweighs it.
      return { continue: this.#hasNews && !this.#isAllStopped() };
    });
    pi.on('agent_settled', () => this.#stop([...this.#running]));
    pi.on('session_shutdown', () => {
      this.#isShutDown = true;
      this.#stop([...this.#running]);
    });
  }

  #registerTools(): void {
    this.#pi.registerTool({
      name: SPAWN_TOOL,
      label: 'Sub-agent',
      description:
        'Give a self-contained task to a sub-agent that has your tools and none of this conversation. Answers with its report.',
      parameters: objectSchema(
        {
          purpose: textSchema('A few words that name the task for the user.'),
          instructions: textSchema('The whole task, and what to report.'),
          background: flagSchema('True lets you work on meanwhile; the report then comes as a message.'),
          model: textSchema('Another model than yours.'),
          thinking_level: choiceSchema(PI_THINKING_LEVELS, 'Another reasoning effort than yours.'),
        },
        ['purpose', 'instructions'],
      ),
      // A foreground call waits for the run and answers with the final report. A background call
      // answers at once with a report that still says 'running'.
      execute: async (_callId, input, signal, onUpdate, ctx) => {
        const asked = isRecord(input) ? input : {};
        try {
          const choice = { modelId: textOf(asked, 'model'), thinkingLevel: textOf(asked, 'thinking_level') };
          // #open reads a task in the form of a roster entry, where the text stands under prompt.
          const worker = await this.#open(ctx, { ...asked, prompt: asked['instructions'] }, choice);
          onUpdate?.(marked(worker.report));
          // The signal may have fired while the session was opening, and a listener added
          // afterwards would not hear of it. #run then skips the prompt and ends as 'aborted'.
          worker.isStopped = signal?.aborted === true;
          if (asked['background'] === true) this.#runInBackground(worker, worker.prompt);
          else {
            // Only a foreground worker is tied to its call. If it has ended by then, #stop passes
            // over it.
            signal?.addEventListener('abort', () => this.#stop([worker]), { once: true });
            await this.#run(worker, worker.prompt);
          }
          return marked(worker.report);
        } catch (error) {
          // A worker that could not be opened, for example because too many run, is answered as
          // text, so the model can read why.
          return textResult(JSON.stringify({ spawned: false, error: errorText(error) }));
        }
      },
    });
    this.#pi.registerTool({
      name: WORKER_STATUS_TOOL,
      label: 'Sub-agents',
      description: 'List your sub-agents and how far they are. Their reports come by themselves: do not poll.',
      parameters: objectSchema({}),
      execute: async () =>
        textResult(
          JSON.stringify(
            [...this.#reports.values()].map(({ agentId, purpose, status }) => ({ agentId, purpose, status })),
          ),
        ),
    });
    this.#pi.registerTool({
      name: WORKER_OUTPUT_TOOL,
      label: 'Sub-agent output',
      description: 'Read the report of a sub-agent, or what it last said.',
      parameters: objectSchema({ agent_id: textSchema('Its agentId.') }, ['agent_id']),
      execute: async (_callId, input) => {
        const report = isRecord(input) && this.#reports.get(textOf(input, 'agent_id') ?? '');
        if (!report) throw new Error('No sub-agent has this id');
        return textResult(JSON.stringify(report));
      },
    });
  }

  async #open(ctx: ExtensionContext, task: UnknownRecord, choice: WorkerChoice): Promise<Worker> {
    // With 6 running and 2 opening the sum is 8, and another is refused. No await stands between
    // this check and the count below, so parallel calls cannot slip past together.
    if (this.#running.size + this.#opening >= MAX_RUNNING)
      throw new Error(`At most ${MAX_RUNNING} sub-agents work at once. Wait for a report first.`);
    this.#opening += 1;
    const session = await openWorkerSession(this.#pi, this.#kit, ctx, choice).finally(() => (this.#opening -= 1));
    // An id that comes with the task is kept, so a worker taken over is still found under the id
    // the parent knows. Otherwise the last eight characters of the session id make one. #run and
    // note change this same object later.
    const report: WorkerReport = {
      agentId: textOf(task, 'agentId') ?? `agent-${session.sessionId.slice(-8)}`,
      purpose: textOf(task, 'purpose') ?? 'sub-agent',
      status: 'running',
      childSessionId: session.sessionId,
      sessionFile: session.sessionFile,
      model: session.model?.id,
      thinkingLevel: session.thinkingLevel,
      files: [],
    };
    this.#reports.set(report.agentId, report);
    return { report, session, ui: ctx.ui, prompt: textOf(task, 'prompt') ?? '', isStopped: false };
  }

  /** Never fails: the report tells how it ended. */
  async #run(worker: Worker, prompt: string): Promise<void> {
    const { session, report } = worker;
    this.#running.add(worker);
    // Whoever starts a worker owns the roster again, so this must be cleared before the roster is
    // written.
    this.#isHandedOver = false;
    this.#rosterChanged();
    // Subscribed before the prompt, so that the first events are not missed.
    session.subscribe((event) => {
      note(report, event);
      // A stop that came before the run had begun found nothing to abort.
      if (worker.isStopped && event.type === 'agent_start') void session.abort();
      // The user has refused one of its calls.
      if (event.type === 'agent_settled') worker.isStopped ||= event.aborted;
      // Both ends of a message drop the counts, or the next message would lose as many characters
      // as were heard of the last.
      if (event.type === 'message_start' || event.type === 'message_end') worker.speech = undefined;
      if (event.type === 'message_update') {
        worker.speech = { message: event.message, heard: worker.speech?.heard ?? [] };
        this.#tellWords(worker);
        // For a watched worker, text and thinking have just gone out as deltas and would arrive
        // twice. Its other updates go on below, while an unwatched worker sends no updates at all.
        if (!this.#isWatched(worker) || /^(text|thinking)_/.test(event.assistantMessageEvent.type)) return;
      }
      if (!this.#isHandedOver && STREAMED.test(event.type)) tell(worker, { records: [toWireEvent(event)] });
    });
    try {
      if (!worker.isStopped) await session.prompt(prompt, { expandPromptTemplates: false });
    } catch (error) {
      // Replaces whatever error the last message left in the report.
      report.error = errorText(error);
    }
    session.dispose();
    // What a stopped run broke off with is not a failure of the worker. After a hand-over the
    // status stays 'running', because the work goes on in another instance.
    if (worker.isStopped) delete report.error;
    if (!this.#isHandedOver)
      report.status = worker.isStopped ? 'aborted' : report.error === undefined ? 'completed' : 'error';
    // Must come before the roster changes: the end of the last worker then writes an empty roster
    // and stops the timer.
    this.#running.delete(worker);
    this.#rosterChanged();
    if (!this.#isHandedOver) tell(worker, { settled: true, status: report.status, error: report.error, force: true });
  }

  #isWatched({ report }: Worker): boolean {
    return this.#watched.includes(report.childSessionId);
  }

  /** Whoever opens a sub-agent in the middle of a message reads that from its start. */
  #tellWords(worker: Worker): void {
    // Checked before the words are collected, because unheardWords counts them as heard even if
    // nobody is told.
    if (!worker.speech || this.#isHandedOver || !this.#isWatched(worker)) return;
    const records = unheardWords(worker.speech);
    if (records.length > 0) tell(worker, { records });
  }

  #runInBackground(worker: Worker, prompt: string): void {
    // There is no catch here, so this relies on #run turning failures into the report.
    void this.#run(worker, prompt).then(() => {
      if (this.#isShutDown || this.#isHandedOver) return;
      const { report } = worker;
      const content = `A sub-agent has ended. Its report:\n${JSON.stringify(report)}`;
      // Straight into the conversation: what waits in Pi's queue goes when the user's words are taken out of it.
      this.#pi.sendMessage(
        { customType: SUBAGENT_DONE, content, display: false, details: report },
        { triggerTurn: false },
      );
      // Ends the wait in agent_before_settle, so the parent goes on and reads the report.
      this.#hasNews = true;
    });
  }

  async #reopenHandedOff(ctx: ExtensionContext): Promise<void> {
    const { files } = this.#kit;
    const entries = (listOf(files.record('handoffWorkers'), 'workers') ?? []).filter(isRecord);
    if (entries.length === 0) return;
    // Removed before the first worker opens, so that another agent_start cannot open the same
    // workers again.
    files.remove('handoffWorkers');
    for (const entry of entries) {
      const sessionFile = textOf(entry, 'sessionFile');
      // Without a transcript there is nothing to go on with, and without an id the parent could
      // not ask for the worker.
      if (!sessionFile || !textOf(entry, 'agentId')) continue;
      const choice = { sessionFile, modelId: textOf(entry, 'modelId'), thinkingLevel: textOf(entry, 'thinkingLevel') };
      const worker = await this.#open(ctx, entry, choice);
      // A transcript without messages shows that the worker never began, so it gets its task and
      // not the words for an interrupted one.
      this.#runInBackground(worker, worker.session.messages.length > 0 ? RESUME_PROMPT : worker.prompt);
    }
  }

  #rosterChanged(): void {
    // The timer is shared by all workers, and ??= keeps a second from being started. Through unref
    // it does not keep the process alive.
    if (this.areRunning) this.#poll ??= setInterval(() => this.#readHandOff(), POLL_MS).unref();
    else {
      clearInterval(this.#poll);
      this.#poll = undefined;
    }
    // Comes after the timer is dealt with, so the timer still ends with the last worker once the
    // roster is no longer written.
    if (this.#isHandedOver) return;
    const workers = [...this.#running].map(({ prompt, report }) => {
      const { agentId, purpose, sessionFile, childSessionId, model, thinkingLevel } = report;
      // These are the names that #reopenHandedOff reads back, which is why model becomes modelId.
      return { agentId, purpose, sessionFile, childSessionId, modelId: model, thinkingLevel, prompt };
    });
    this.#kit.files.write('liveWorkers', { workers });
  }

  #readHandOff(): void {
    const { files } = this.#kit;
    this.#watched = textsIn(files.record('watchedWorkers')['childSessionIds']);
    // Somebody who has just begun to watch hears the message so far at this tick, even if the
    // worker adds nothing more to it.
    for (const worker of this.#running) this.#tellWords(worker);
    const named = textsIn(files.record('stop')['childSessionIds']);
    const isAll = this.#isAllStopped();
    this.#stop([...this.#running].filter(({ report }) => isAll || named.includes(report.childSessionId)));
  }

  #isAllStopped(): boolean {
    const request = this.#kit.files.record('stop');
    // A token with an empty list means everyone. A token with ['s1'] stops only that session, and
    // an absent file reads as {} and stops nobody.
    return Boolean(request['token']) && textsIn(request['childSessionIds']).length === 0;
  }

  #stop(workers: readonly Worker[]): void {
    for (const worker of workers) {
      if (worker.isStopped || !this.#running.has(worker)) continue;
      // Set before the abort, since the events that follow from it must no longer be told or
      // change the roster. Only a request that stops everyone can hand the workers over.
      if (this.#isAllStopped()) this.#isHandedOver ||= this.#kit.files.record('stop')['reason'] === 'transfer';
      worker.isStopped = true;
      // Not waited for: #run sees the end when its prompt returns and does the rest.
      void worker.session.abort();
    }
  }
}

function tell({ ui, report }: Worker, news: UnknownRecord): void {
  ui.setStatus(PI_SUBAGENT_STREAM_KEY, JSON.stringify({ childSessionId: report.childSessionId, ...news }));
}

/**
 * Returns what was added since the last call and moves the counts on. With heard at [5], the text
 * 'Hello world' gives ' world' and leaves [11]. A part without a count is given whole, and one
 * that is neither text nor thinking gives nothing but keeps its place in the numbering.
 */
function unheardWords({ message, heard }: Speech): UnknownRecord[] {
  if (message.role !== 'assistant') return [];
  return message.content.flatMap((block, contentIndex) => {
    const words = block.type === 'text' ? block.text : block.type === 'thinking' ? block.thinking : '';
    const delta = words.slice(heard[contentIndex]);
    heard[contentIndex] = words.length;
    const assistantMessageEvent = { type: `${block.type}_delta`, contentIndex, delta };
    return delta ? [{ type: 'message_update', assistantMessageEvent }] : [];
  });
}

/**
 * A report counts as unread when it stands behind the parent's last answer: answer then report
 * gives true, report then answer gives false. Pending messages are placed last, so a report among
 * them counts too.
 */
function hasUnreadReport({ contextMessages, pendingMessages }: BoundaryContextPreview): boolean {
  const messages = [...contextMessages, ...pendingMessages];
  const answer = messages.findLastIndex(({ role }) => role === 'assistant');
  return messages.slice(answer).some((message) => message.role === 'custom' && message.customType === SUBAGENT_DONE);
}

function marked(report: WorkerReport) {
  return textResult(SUBAGENT_MARKER + JSON.stringify(report));
}

/** Keeps the report up to date with what the worker says and writes. */
function note(report: WorkerReport, event: AgentSessionEvent): void {
  if (event.type === 'tool_execution_start' && ['write', 'edit'].includes(event.toolName)) {
    const path = isRecord(event.args) ? textOf(event.args, 'path') : undefined;
    if (path && !report.files.includes(path)) report.files.push(path);
  }
  if (event.type !== 'message_end' || event.message.role !== 'assistant') return;
  const { content, stopReason, errorMessage = 'The model failed' } = event.message;
  // An answer that holds only tool calls joins to '', and the earlier text stays.
  report.output = content.flatMap((block) => (block.type === 'text' ? [block.text] : [])).join('\n') || report.output;
  // Behind a call Pi goes on by itself, and the next answer takes this back.
  report.error = stopReason === 'error' ? errorMessage : stopReason === 'length' ? CUT_ANSWER : undefined;
}
