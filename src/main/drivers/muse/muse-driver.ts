/*
 * Drives the command-line program with a new process for each turn, giving it the earlier
 * conversation through the prompt. Its printed records and the log it writes are both folded into
 * one MuseTurn, which tells when a call needs the user's consent. The process is then killed and
 * its run kept in `#runs` until the card is answered; the answer starts another process, which an
 * approval equips with an allowance. Messages sent while a tool runs wait in the run's `steers`
 * and are delivered together once none is active.
 */
import { randomUUID } from 'node:crypto';
import { homedir } from 'node:os';
import { isAbsolute } from 'node:path';
import { APP_NAME } from '../../../lib/brand.ts';
import { PermissionRequestGoneError } from '../../../lib/driver-errors.ts';
import { isUnrestrictedLevel } from '../../../lib/permission-level.ts';
import { THINKING_LEVEL_ORDER } from '../../../lib/providers/thinking-levels.ts';
import type { AgentEvent } from '../../../lib/types/agent-event.ts';
import type { CliParseResult, CliTurnCommand, PromptAttachment, TurnSendOptions } from '../../../lib/types/driver.ts';
import type { PermissionAnswer } from '../../../lib/types/permission.ts';
import type { ProviderCatalog } from '../../../lib/types/provider-catalog.ts';
import { isRecord } from '../../../lib/validation.ts';
import { buildProcessEnvironmentAsync } from '../../base/process-environment.ts';
import { attachmentReference, attachmentTarget } from '../attachment-reference.ts';
import type { CliParseContext } from '../cli-line-reader.ts';
import type { CliSessionRecord } from '../cli-session.ts';
import type { DriverOptions } from '../driver-table.ts';
import { runHarnessCommand } from '../harness-runtime.ts';
import { JsonLinesFollower } from '../headless/json-lines-follower.ts';
import { promptArgument } from '../headless/prompt-argument.ts';
import { StatelessCliDriver } from '../headless/stateless-cli.ts';
import { MUSE_HARNESS_ID, type MuseCliCapabilities, parseMuseCliCapabilities } from './muse-catalog.ts';
import { readMuseModelCatalog } from './muse-catalog.ts';
import { buildLocalCompactionSummary, compactionResult, endOfTranscript } from './muse-compaction.ts';
import { findMuseSessionLog } from './muse-session-log.ts';
import { judgeAlone, type MuseAllowance, MuseTurn } from './muse-turn.ts';

const PROBE_TIMEOUT_MS = 15_000;
/**
 * Sent as the next prompt when the user rejects a call without naming an alternative.
 */
const REJECTED =
  'The user rejected the requested action. Do not execute it. Continue safely without that action, or explain why the task cannot continue.';

/** A session's last run, kept while its process lives or its card is open. */
interface Run {
  projectPath: string;
  session: CliSessionRecord;
  turn: MuseTurn;
  log: JsonLinesFollower;
  /** They wait until no tool runs. */
  steers: TurnSendOptions[];
}

/** Zado Code, one process for each run. */
export class MuseDriver extends StatelessCliDriver {
  protected readonly program = 'muse';
  protected readonly words = { harness: 'Zado', questionTool: 'request_user_input' };
  readonly #base: Readonly<Record<string, string>>;
  readonly #runs = new Map<string, Run>();
  /** For the next run of a session, and for no other. */
  readonly #allowances = new Map<string, MuseAllowance>();
  /**
   * Holds the promise and not its result, so callers that come at the same time share one help
   * process.
   */
  #probe: Promise<MuseCliCapabilities> | undefined;

  constructor({ storage, estimateCost, environment }: DriverOptions) {
    const capabilities = { attachments: true, nativeResume: false, compaction: true, interactivePermissions: true };
    super({ id: MUSE_HARNESS_ID, name: 'Zado Code', storage, estimateCost, capabilities });
    this.#base = environment;
  }

  get #home(): string {
    // An empty HOME also falls back to the system's home folder, which `??` would not do.
    return this.#base['HOME'] || homedir();
  }

  async listProviders(): Promise<ProviderCatalog[]> {
    return readMuseModelCatalog(this.#home, await this.#cliCapabilities());
  }

  override async restartRuntime(): Promise<void> {
    // The program may have been replaced by another release, so its help is read again when next
    // needed.
    this.#probe = undefined;
  }

  protected async buildTurnCommand(
    projectPath: string,
    session: CliSessionRecord,
    options: TurnSendOptions,
  ): Promise<CliTurnCommand> {
    const { settings, systemPrompt, historyRecap, text } = options;
    const { providerId, modelId, thinkingLevel, permissionLevel = 'auto_review' } = settings;
    const sessionId = session.id;
    // A new turn makes an open card of the previous run pointless, so that run is settled before
    // its entry in `#runs` is replaced.
    this.#closeGated(sessionId);
    // Set by replyPermission for the duration of its continuation; an ordinary turn finds nothing
    // here.
    const allowance = this.#allowances.get(sessionId);
    const [capabilities, env] = await Promise.all([this.#cliCapabilities(), this.#environment()]);
    const { images, references } = await sortAttachments(options.attachments, capabilities.attachments);
    const progress = this.progressOf(session);
    const prompt = await promptArgument(projectPath, [systemPrompt, historyRecap, progress, ...references, text]);
    const effort = nearestEffort(capabilities.reasoningEfforts, thinkingLevel);
    // Decides both whether the turn gets a judge and whether `--yolo` is passed. An allowance
    // marked `wasHeldByZado` adds the flag to a reviewed run as well, but that run keeps its
    // judge, so its calls are still checked by the turn.
    const isReviewed = !isUnrestrictedLevel(permissionLevel);

    // Names this one run: the program gets it as its session id, the log is found by it, and it
    // keeps the message ids of two runs of the same session apart.
    const museSessionId = randomUUID();
    const turn = new MuseTurn({
      sessionId,
      messageId: `muse:${sessionId}:${museSessionId}`,
      mayPass: isReviewed ? ((await options.judge?.()) ?? judgeAlone(projectPath)) : undefined,
      projectPath,
      allowance,
      transcript: () => endOfTranscript(session.messages),
    });
    // The callback uses `run`, which is declared further down. No record may be delivered before
    // that declaration has run, or it would throw a ReferenceError.
    const log = new JsonLinesFollower({
      find: () => findMuseSessionLog(this.#home, museSessionId),
      onRecord: (record) => this.applyParseResult(this.#fold(run, record, 'log') ?? {}, session),
    });
    const run: Run = { projectPath, session, turn, log, steers: [] };
    this.#runs.set(sessionId, run);
    // The model id `default` comes from the catalog's fallback entry, so it is left out of the
    // arguments and the program picks for itself.
    return {
      command: this.program,
      args: [
        'exec',
        '--json',
        '--no-foreign-personal-context',
        '--session-id',
        museSessionId,
        ...(!isReviewed || allowance?.wasHeldByZado ? ['--yolo'] : []),
        ...(modelId && modelId !== 'default' ? ['--model', modelId] : []),
        ...(providerId ? ['--provider', providerId] : []),
        ...(effort ? ['--reasoning-effort', effort] : []),
        ...images.flatMap((path) => ['--image', path]),
        ...toolArguments(options),
        prompt.text,
      ],
      env,
      // A call is judged when it is announced, and only the log knows its arguments.
      onJsonRecord: (record) => {
        // Deltas arrive in quick succession and announce no call, so they do not cause a read of
        // the log. A record without a payload type does.
        if (isRecord(record) && !String(record['payload_type']).endsWith('.delta')) log.poll();
      },
      suppressIdle: () => this.awaitsContinuation(sessionId),
      // The order matters. The log is read once more before it is stopped, so that its last
      // records reach the turn before `close` ends the calls still open. Then no tool runs, and
      // waiting messages can go out. A run whose card is open stays in `#runs`, since
      // replyPermission needs it.
      onProcessExit: () => {
        prompt.remove();
        log.poll();
        log.stop();
        this.applyParseResult(turn.close(), session);
        this.#deliverSteers(run);
        if (!this.awaitsContinuation(sessionId)) this.#closeGated(sessionId);
      },
    };
  }

  protected parseJsonLine(value: unknown, { sessionId }: CliParseContext): CliParseResult | undefined {
    const run = this.#runs.get(sessionId);
    return run && this.#fold(run, value, 'output');
  }

  /** A tool that runs is not cut off. */
  protected override async steer(projectPath: string, options: TurnSendOptions): Promise<void> {
    // With a call active the message is queued, and #fold or the process's exit delivers it later.
    // Otherwise it is steered at once.
    const run = this.#runs.get(options.sessionId);
    if (run?.turn.hasActiveCall) run.steers.push(options);
    else await super.steer(projectPath, options);
  }

  override async abort(projectPath: string, sessionId: string): Promise<void> {
    // Must come before the process ends, because its exit handler would deliver the waiting
    // messages and so start the stopped work again.
    this.#runs.get(sessionId)?.steers.splice(0);
    await super.abort(projectPath, sessionId);
  }

  /** Nothing of a turn comes after its end. */
  protected override emit(event: AgentEvent): void {
    // The gated call is settled before the idle event is passed on, so its last update does not
    // arrive after the end of the turn.
    if (event.type === 'session.idle') this.#closeGated(event.sessionId);
    super.emit(event);
  }

  /**
   * Answers a card whose process has already been killed, so either answer starts a new run. A
   * rejection closes the gated call and passes on the user's alternative, if there is one. An
   * approval tells the program to do the action again and leaves an allowance by which the new
   * turn recognises it.
   */
  override async replyPermission(
    projectPath: string,
    requestId: string,
    reply: PermissionAnswer,
    alternative?: string,
    sessionId?: string,
  ): Promise<void> {
    if (!sessionId) throw new Error(`Zado permission request is no longer pending: ${requestId}`);
    const run = this.#runs.get(sessionId);
    const request = run?.turn.request;
    // takeCard stands last because it claims the card: a reply that fails the other checks leaves
    // it untouched.
    if (!run || request?.kind !== 'permission' || !this.takeCard(sessionId, requestId))
      throw new PermissionRequestGoneError(sessionId, requestId, this.name);
    if (reply === 'reject') {
      this.applyParseResult(run.turn.closeGated('The user rejected this action.'), run.session);
      const result =
        alternative && `The user rejected the requested action and supplied this alternative:\n${alternative}`;
      return this.continueInteraction(projectPath, sessionId, result || REJECTED);
    }
    // The request itself serves as the allowance. It is removed in `finally`, so a failed
    // continuation cannot leave consent behind for a later turn.
    this.#allowances.set(sessionId, request);
    try {
      await this.continueInteraction(
        projectPath,
        sessionId,
        `The user approved the requested action through ${APP_NAME}. Execute only that approved action, then continue. Ask again before any different action that requires approval.`,
      );
    } finally {
      this.#allowances.delete(sessionId);
    }
  }

  /**
   * Needs no process, as the recap is built from the stored messages. An empty session is refused
   * before the working state is announced, and `finally` brings the session back to idle even when
   * saving fails.
   */
  async compactSession(projectPath: string, sessionId: string): Promise<void> {
    const session = await this.requireSession(projectPath, sessionId);
    if (session.messages.length === 0) throw new Error('No messages to compact for this thread');
    const compaction = { auto: false, summary: buildLocalCompactionSummary(session.messages) };
    this.emit({ type: 'session.status', sessionId, status: { state: 'working' } });
    try {
      this.applyParseResult(compactionResult(sessionId, `${sessionId}:compaction:${Date.now()}`, compaction), session);
      await this.persistSession(session);
    } finally {
      this.emit({ type: 'session.idle', sessionId });
    }
  }

  override dispose(): void {
    for (const { log, steers } of this.#runs.values()) {
      log.stop();
      // Exit handlers still hold their run after the map is cleared, so the queue itself has to be
      // emptied or they would send its messages.
      steers.splice(0);
    }
    this.#runs.clear();
    super.dispose();
  }

  #fold(run: Run, record: unknown, source: 'output' | 'log'): CliParseResult | undefined {
    const { turn, session } = run;
    // Remembered before the record is mapped, so that the process is killed by the record that
    // raises the request and not again by those that follow.
    const wasStopped = turn.request !== undefined;
    const result = turn.mapRecord(record, source);
    // Asked to end, it might still begin the call.
    if (turn.request && !wasStopped) this.killActiveProcess(session.id);
    if (!turn.hasActiveCall) this.#deliverSteers(run);
    return result;
  }

  /** All that waited, as one. */
  #deliverSteers({ projectPath, steers }: Run): void {
    // Emptying the queue while taking from it lets a second call find nothing, so no message is
    // sent twice.
    const waiting = steers.splice(0);
    const last = waiting.at(-1);
    if (!last) return;
    const text = waiting.map((steer) => steer.text).join('\n\n');
    // The last message supplies the settings, while texts and attachments are gathered from the
    // whole queue. Nobody awaits the delivery, so a failure is logged here.
    this.steerPrompt(projectPath, { ...last, text, attachments: waiting.flatMap((steer) => steer.attachments) }).catch(
      (error: unknown) => this.log.error(`Zado deferred steer failed for session ${last.sessionId}:`, error),
    );
  }

  #closeGated(sessionId: string): void {
    const run = this.#runs.get(sessionId);
    // Removed before it is settled, so a repeated or nested call for the same session does
    // nothing. Closing without a reason is for cards that were left unanswered.
    this.#runs.delete(sessionId);
    if (run) this.applyParseResult(run.turn.closeGated(undefined), run.session);
  }

  /** A failure is not kept. */
  #cliCapabilities(): Promise<MuseCliCapabilities> {
    // Both output streams are parsed, so it does not matter to which of them the help is written.
    // A failure still reaches those already waiting, and the next caller tries again.
    return (this.#probe ??= this.#environment()
      .then((env) => runHarnessCommand(this.program, ['exec', '--help'], { env, timeoutMs: PROBE_TIMEOUT_MS }))
      .then(
        ({ stdout, stderr }) => parseMuseCliCapabilities(`${stdout}\n${stderr}`),
        (error: unknown) => {
          this.#probe = undefined;
          throw error;
        },
      ));
  }

  #environment(): Promise<Record<string, string>> {
    // The driver's own environment is spread last and wins over the app's.
    return buildProcessEnvironmentAsync({ base: { ...process.env, ...this.#base } });
  }
}

/** Pictures on this machine are shown to the model; of all else it is told where to find it. */
async function sortAttachments(
  attachments: readonly PromptAttachment[],
  takesImages: boolean,
): Promise<{ images: string[]; references: string[] }> {
  const [images, references]: [string[], string[]] = [[], []];
  for (const attachment of attachments) {
    const target = await attachmentTarget(attachment);
    // An image whose target is not an absolute path, such as a web address, cannot be handed over
    // with `--image` and becomes a reference in the prompt.
    if (takesImages && attachment.mime.startsWith('image/') && isAbsolute(target)) images.push(target);
    else references.push(await attachmentReference(attachment));
  }
  return { images, references };
}

/**
 * Picks the offered effort closest to the wanted level by its place in THINKING_LEVEL_ORDER. If
 * that order has medium directly between low and high, a wish for medium with `low|high` on offer
 * gives a distance of 1 twice, and the stable sort keeps low, the first listed. An unknown level
 * or an empty offer gives undefined, and no flag is passed.
 */
function nearestEffort(efforts: readonly string[], level: string | undefined): string | undefined {
  const rank = (name: string | undefined) => THINKING_LEVEL_ORDER.findIndex((known) => known === name);
  const distance = (effort: string) => Math.abs(rank(effort) - rank(level));
  return rank(level) === -1 ? undefined : efforts.toSorted((left, right) => distance(left) - distance(right))[0];
}

function toolArguments({ readOnly, allowedTools }: TurnSendOptions): string[] {
  // Comparing with `false` matters: without a list of allowed tools the result is undefined, which
  // withholds nothing. A list of `read` and `bash` gives `--disable-write` alone, and `readOnly`
  // gives both flags.
  const withholds = (tool: string) => readOnly || allowedTools?.includes(tool) === false;
  return [...(withholds('bash') ? ['--disable-shell'] : []), ...(withholds('write') ? ['--disable-write'] : [])];
}
