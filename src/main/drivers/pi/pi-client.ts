import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf, numberOf, recordOf, textOf } from '../../../lib/wire-readers.ts';
import type { PiThinkingLevel } from './pi-thinking.ts';

const DIALOG_METHODS: readonly unknown[] = ['select', 'confirm', 'input', 'editor'];
const STATUS_METHODS: readonly unknown[] = ['setStatus', 'notify'];

export type PiCommand = UnknownRecord & { type: string };
export type PiDialogAnswer = { value: string } | { confirmed: boolean } | { cancelled: true };

export interface PiImage {
  type: 'image';
  /** Base64. */
  data: string;
  mimeType: string;
}

export interface PiPrompt {
  message: string;
  images?: PiImage[];
}

export interface PiState {
  /** Pi's own id, which names the transcript. */
  sessionId: string | undefined;
  isStreaming: boolean;
  isCompacting: boolean;
  pendingMessageCount: number;
}

export interface PiClientCallbacks {
  onEvent?(record: UnknownRecord): void;
  /** Without it every dialog is dismissed. */
  onUiRequest?(record: UnknownRecord, client: PiClient): void;
  onExtensionStatus?(record: UnknownRecord): void;
  /** Once, and never for a client that was disposed of. The reason is a clause such as "its host process ended". */
  onExit?(reason: string): void;
}

/** One session of Pi, wherever it runs. */
export abstract class PiClient {
  protected readonly callbacks: PiClientCallbacks;

  constructor(callbacks: PiClientCallbacks) {
    this.callbacks = callbacks;
  }

  abstract readonly running: boolean;
  /** Answers the response's data, or fails with its error. */
  abstract send(command: PiCommand): Promise<unknown>;
  abstract respondToExtensionUiRequest(id: string | number, answer: PiDialogAnswer): void;
  /** Never fails. */
  abstract dispose(): Promise<void>;

  /** Whoever stops the run also takes back the answers that are still on their way to it. */
  recallAnswers(): void {}

  // A Pi of its own would write these two into the user's settings file, for every Pi on the machine. It keeps the user's.

  async setAutoCompaction(_enabled: boolean): Promise<void> {}

  async setAutoRetry(_enabled: boolean): Promise<void> {}

  /** Whether a turn is in progress, for whoever shares the session's process. */
  setBusy(_isBusy: boolean): void {}

  async getState(): Promise<PiState> {
    const state = await this.#ask({ type: 'get_state' });
    return {
      sessionId: textOf(state, 'sessionId'),
      isStreaming: state['isStreaming'] === true,
      isCompacting: state['isCompacting'] === true,
      pendingMessageCount: numberOf(state, 'pendingMessageCount') ?? 0,
    };
  }

  /** Joins a run that is under way. Answers whether it started one instead. */
  async prompt(prompt: PiPrompt): Promise<boolean> {
    const { disposition } = await this.#ask({ type: 'prompt', ...prompt, streamingBehavior: 'steer' });
    return disposition === 'started' || disposition === undefined;
  }

  async steer(prompt: PiPrompt): Promise<void> {
    await this.send({ type: 'steer', ...prompt });
  }

  async setModel(provider: string, modelId: string): Promise<void> {
    await this.send({ type: 'set_model', provider, modelId });
  }

  async setThinkingLevel(level: PiThinkingLevel): Promise<void> {
    await this.send({ type: 'set_thinking_level', level });
  }

  async abort(): Promise<void> {
    await this.send({ type: 'abort' });
  }

  /** Drops the messages that wait for the run's next step. */
  async clearQueue(): Promise<void> {
    await this.send({ type: 'clear_queue' });
  }

  compact(): Promise<UnknownRecord> {
    return this.#ask({ type: 'compact' });
  }

  async switchSession(sessionPath: string): Promise<void> {
    await this.send({ type: 'switch_session', sessionPath });
  }

  getSessionStats(): Promise<UnknownRecord> {
    return this.#ask({ type: 'get_session_stats' });
  }

  /** First comes the one that Pi takes by itself: what its list begins with may fit no work. */
  async getAvailableModels(): Promise<UnknownRecord[]> {
    const [listed, state] = await Promise.all([
      this.#ask({ type: 'get_available_models' }),
      this.#ask({ type: 'get_state' }),
    ]);
    const { provider, id } = recordOf(state, 'model') ?? {};
    const isOwn = (model: UnknownRecord) => model['provider'] === provider && model['id'] === id;
    const models = listOf(listed, 'models')?.filter(isRecord) ?? [];
    return models.toSorted((left, right) => Number(isOwn(right)) - Number(isOwn(left)));
  }

  async getCommands(): Promise<UnknownRecord[]> {
    return listOf(await this.#ask({ type: 'get_commands' }), 'commands')?.filter(isRecord) ?? [];
  }

  protected routeUiRequest(record: UnknownRecord): void {
    const { method, id } = record;
    if (STATUS_METHODS.includes(method)) return this.callbacks.onExtensionStatus?.(record);
    if (!DIALOG_METHODS.includes(method)) return;
    if (this.callbacks.onUiRequest) this.callbacks.onUiRequest(record, this);
    else if (typeof id === 'string') this.respondToExtensionUiRequest(id, { cancelled: true });
  }

  async #ask(command: PiCommand): Promise<UnknownRecord> {
    const data = await this.send(command);
    return isRecord(data) ? data : {};
  }
}
