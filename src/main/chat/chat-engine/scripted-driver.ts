import type { AgentEvent, QuestionRequest } from '../../../lib/types/agent-event.ts';
import type { AgentMessage, AgentPart } from '../../../lib/types/agent-message.ts';
import type {
  AgentDriver,
  CheapModelResult,
  DriverCapabilities,
  ParkedSession,
  TurnSendOptions,
} from '../../../lib/types/driver.ts';
import type { PermissionAnswer } from '../../../lib/types/permission.ts';
import type { ProviderCatalog } from '../../../lib/types/provider-catalog.ts';

/** What a harness does with one prompt. A script may break every promise a driver makes. */
export type TurnScript = (turn: ScriptedTurn) => void | Promise<void>;

export interface ScriptedDriverOptions {
  id?: string;
  capabilities?: DriverCapabilities;
  /** Declares live turns, as drivers do whose harness settles in the middle of one. */
  holdsTurns?: boolean;
  /** Answers a prompt only when its turn is over. */
  answersAtEnd?: boolean;
  /** What a stop does; by default the session goes idle. */
  onAbort?: (turn: ScriptedTurn) => void;
}

/** A harness in memory that does what its scripts say, for tests of what drives one. */
export class ScriptedDriver implements AgentDriver {
  readonly id: string;
  readonly name = 'Scripted agent';
  readonly capabilities: DriverCapabilities;
  readonly transcripts = new Map<string, AgentMessage[]>();
  readonly prompts: TurnSendOptions[] = [];
  readonly steers: TurnSendOptions[] = [];
  readonly replies: { requestId: string; reply: PermissionAnswer | 'rejected' | string[][] }[] = [];
  /** Sessions whose turn the driver would still resume. */
  readonly heldTurns = new Set<string>();
  /** Sessions the harness works on. */
  readonly busySessions = new Set<string>();
  /** By thread id. */
  readonly parkedSessions = new Map<string, ParkedSession>();
  readonly #options: ScriptedDriverOptions;
  readonly #scripts: TurnScript[] = [];
  readonly #turns = new Map<string, ScriptedTurn>();
  #listener: (event: AgentEvent) => void = () => {};
  #sessions = 0;
  hasActiveTurn?: (sessionId: string) => boolean;

  constructor(options: ScriptedDriverOptions = {}) {
    this.#options = options;
    this.id = options.id ?? 'pi';
    this.capabilities = options.capabilities ?? { attachments: true, ownTools: ['bash', 'write', 'Write', 'edit'] };
    if (options.holdsTurns) this.hasActiveTurn = (sessionId) => this.heldTurns.has(sessionId);
  }

  /** One script for each of the next prompts; without one the agent answers "Done." */
  play(...scripts: TurnScript[]): void {
    this.#scripts.push(...scripts);
  }

  emit(event: AgentEvent): void {
    this.#listener(event);
  }

  onEvent(listener: (event: AgentEvent) => void): void {
    this.#listener = listener;
  }

  async createSession(): Promise<string> {
    this.#sessions += 1;
    const sessionId = `${this.id}-session-${this.#sessions}`;
    this.transcripts.set(sessionId, []);
    return sessionId;
  }

  async sendPrompt(_projectPath: string, options: TurnSendOptions): Promise<void> {
    this.prompts.push(options);
    const turn = new ScriptedTurn(this, options);
    this.#turns.set(options.sessionId, turn);
    this.heldTurns.add(options.sessionId);
    this.busySessions.add(options.sessionId);
    const script = this.#scripts.shift() ?? answer('Done.');
    const played = (async () => script(turn))();
    if (this.#options.answersAtEnd) return played;
    await Promise.race([played, turn.accepted]);
  }

  async steerPrompt(_projectPath: string, options: TurnSendOptions): Promise<void> {
    if (!this.busySessions.has(options.sessionId))
      throw new Error(`No active ${this.name} turn is available to steer for session ${options.sessionId}`);
    this.steers.push(options);
    this.#turns.get(options.sessionId)?.hear(options);
  }

  async abort(_projectPath: string, sessionId: string): Promise<void> {
    const turn = this.#turns.get(sessionId);
    if (!turn || !this.busySessions.has(sessionId)) return;
    turn.stopped = true;
    if (this.#options.onAbort) this.#options.onAbort(turn);
    else turn.idle();
  }

  async isSessionBusy(_projectPath: string, sessionId: string): Promise<boolean> {
    return this.busySessions.has(sessionId);
  }

  async loadMessages(_projectPath: string, sessionId: string): Promise<AgentMessage[]> {
    const messages = this.transcripts.get(sessionId);
    if (!messages) throw new Error(`Unknown session ${sessionId}`);
    return structuredClone(messages);
  }

  async findThreadSession(_projectPath: string, threadId: string): Promise<ParkedSession | null> {
    return this.parkedSessions.get(threadId) ?? null;
  }

  async replyPermission(_projectPath: string, requestId: string, reply: PermissionAnswer): Promise<void> {
    this.replies.push({ requestId, reply });
  }

  async replyToQuestion(
    _projectPath: string,
    _sessionId: string,
    requestId: string,
    answers: string[][],
  ): Promise<void> {
    this.replies.push({ requestId, reply: answers });
  }

  async rejectQuestion(_projectPath: string, _sessionId: string, requestId: string): Promise<void> {
    this.replies.push({ requestId, reply: 'rejected' });
  }

  async provideCheapModel(): Promise<CheapModelResult> {
    return { text: null, attempts: [] };
  }

  async generateTitle(): Promise<string | null> {
    return null;
  }

  async prepareUtilityRuntime(): Promise<Record<string, never>> {
    return {};
  }

  async ensureReady(): Promise<void> {}
  async sendHeartbeatPing(): Promise<void> {}
  async listProviders(): Promise<ProviderCatalog[]> {
    return [];
  }
  async listPendingQuestions(): Promise<QuestionRequest[]> {
    return [];
  }
  dispose(): void {}
}

/** One prompt as the harness sees it. */
export class ScriptedTurn {
  readonly sessionId: string;
  readonly prompt: TurnSendOptions;
  readonly accepted: Promise<void>;
  /** The user wants the turn to stop. */
  stopped = false;
  /** Everything the agent has said. */
  readonly said: string[] = [];
  readonly #driver: ScriptedDriver;
  readonly #accept: () => void;
  #steps = 0;

  constructor(driver: ScriptedDriver, prompt: TurnSendOptions) {
    this.#driver = driver;
    this.prompt = prompt;
    this.sessionId = prompt.sessionId;
    const { promise, resolve } = Promise.withResolvers<void>();
    this.accepted = promise;
    this.#accept = resolve;
    this.hear(prompt);
  }

  get transcript(): AgentMessage[] {
    return this.#driver.transcripts.get(this.sessionId) ?? [];
  }

  /** The prompt stands in the harness's own transcript. */
  hear({ text, userMessageId = `heard-${this.transcript.length}` }: TurnSendOptions): void {
    this.transcript.push({
      id: userMessageId,
      role: 'user',
      createdAt: Date.now(),
      parts: [{ id: `${userMessageId}-text`, messageID: userMessageId, type: 'text', text }],
    });
  }

  /** The harness has taken the prompt and works. */
  accept(): void {
    this.#accept();
  }

  emit(event: AgentEvent): void {
    this.#driver.emit(event);
  }

  wait(ms: number): Promise<void> {
    return new Promise((resolve) => {
      setTimeout(resolve, ms);
    });
  }

  /** A whole message, as one snapshot. */
  say(text: string): AgentMessage {
    const message = this.message();
    this.show(message, { id: `${message.id}-text`, messageID: message.id, type: 'text', text });
    this.said.push(text);
    return message;
  }

  /** The same in pieces, with the snapshot only in the transcript. */
  stream(pieces: Iterable<string>): AgentMessage {
    const message = this.message();
    const part: AgentPart = { id: `${message.id}-text`, messageID: message.id, type: 'text', text: '' };
    message.parts.push(part);
    for (const delta of pieces) {
      part.text += delta;
      this.emit({
        type: 'message.part.delta',
        sessionId: this.sessionId,
        messageId: message.id,
        partId: part.id,
        field: 'text',
        delta,
      });
    }
    this.said.push(part.text);
    return message;
  }

  /** A call of a tool that starts now; the answer ends it. */
  tool(tool: string, input: Record<string, unknown> = {}): (output: string, status?: 'completed' | 'error') => void {
    const message = this.message();
    const id = `${message.id}-call`;
    const start = Date.now();
    const call = (state: Extract<AgentPart, { type: 'tool' }>['state']): AgentPart => ({
      id,
      messageID: message.id,
      type: 'tool',
      callID: id,
      tool,
      state,
    });
    this.show(message, call({ status: 'running', input, time: { start } }));
    return (output, status = 'completed') =>
      this.show(message, call({ status, input, output, time: { start, end: Date.now() } }));
  }

  message(): AgentMessage {
    const createdAt = Date.now();
    // The same prompt may have had answers in an earlier turn, also some that the transcript has lost.
    const place = String(this.transcript.length).padStart(4, '0');
    const message: AgentMessage = {
      id: `${this.prompt.userMessageId ?? this.sessionId}-answer-${createdAt}-${place}`,
      role: 'assistant',
      parts: [],
      createdAt,
    };
    this.transcript.push(message);
    return message;
  }

  show(message: AgentMessage, part: AgentPart): void {
    const known = message.parts.findIndex(({ id }) => id === part.id);
    if (known < 0) message.parts.push(part);
    else message.parts[known] = part;
    this.emit({ type: 'message.part.updated', sessionId: this.sessionId, part });
  }

  complete(message: AgentMessage, error?: string): void {
    message.completedAt = Date.now();
    if (error) message.error = error;
    this.emit({ type: 'message.completed', sessionId: this.sessionId, messageId: message.id, ...(error && { error }) });
  }

  fail(error: string): void {
    this.emit({ type: 'session.error', sessionId: this.sessionId, error });
  }

  ask(question: string): string {
    const requestId = `${this.sessionId}-question-${(this.#steps += 1)}`;
    this.emit({
      type: 'question.asked',
      sessionId: this.sessionId,
      requestId,
      questions: [{ prompt: question, options: ['Yes', 'No'] }],
    });
    return requestId;
  }

  /** The turn is over, as a good driver ends it. */
  idle(): void {
    this.release();
    this.emit({ type: 'session.idle', sessionId: this.sessionId });
  }

  /** The process behind the driver is done, whatever the driver believes. */
  harnessStops(): void {
    this.#driver.busySessions.delete(this.sessionId);
  }

  /** The driver lets go of the turn without a word. */
  release(): void {
    this.#driver.heldTurns.delete(this.sessionId);
    this.#driver.busySessions.delete(this.sessionId);
  }
}

/** A good turn. */
export function answer(text: string): (turn: ScriptedTurn) => void {
  return (turn) => {
    turn.accept();
    turn.complete(turn.say(text));
    turn.idle();
  };
}
