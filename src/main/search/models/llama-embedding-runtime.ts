import { isRecord } from '../../../lib/validation.ts';
import { untilAborted } from '../../../lib/async/timing.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { LocalAiRuntimeRegistry, LocalAiServerHandle } from '../../local-ai/llama/local-ai-runtime-registry.ts';
import { postToModel } from '../../local-ai/llama/model-request.ts';
import { normalizeInPlace } from '../index/thread-index-format.ts';
import { locateGgufModel } from './model-files.ts';

/** What the server takes at once unless told otherwise. */
const DEFAULT_CONTEXT_TOKENS = 512;
/** The marks that the model puts around a text. */
const RESERVED_TOKENS = 8;

export interface LlamaHost {
  /** The llama.cpp server in use. */
  llamaServerPath(): string | null;
  runtimeBuild(): number | null;
  /** Run the model, and unload it when nobody has searched for long. */
  servers: Pick<LocalAiRuntimeRegistry, 'ensureServer' | 'isAlive' | 'release'>;
  serverStarted(pid: number): void;
}

/** Nobody waits for work in the background, so whoever searches goes first. */
export type EmbeddingPriority = 'search' | 'background';

interface Request {
  priority: EmbeddingPriority;
  run(): Promise<void>;
}

/** Turns texts into vectors with one local model, one text at a time. */
export class LlamaEmbeddingRuntime {
  readonly #directory: string;
  readonly #contextTokens: number;
  readonly #host: LlamaHost;
  readonly #waiting: Request[] = [];
  readonly #disposal = new AbortController();
  #server: Promise<LocalAiServerHandle> | undefined;
  #isWorking = false;
  /** Some models don't say how the vectors of their tokens become one. */
  #declaresPooling = true;

  /** 0 tokens leave the size to the server. */
  constructor(directory: string, contextTokens: number, host: LlamaHost) {
    this.#directory = directory;
    this.#contextTokens = contextTokens;
    this.#host = host;
  }

  /** One vector of length 1 for each text, in their order. A text that the model can't take whole is cut. */
  embed(
    texts: readonly string[],
    signal: AbortSignal,
    priority: EmbeddingPriority = 'search',
  ): Promise<Float32Array<ArrayBuffer>[]> {
    return Promise.all(texts.map((text) => this.#enqueue(text, signal, priority)));
  }

  /** Loads the model, so that the next request needn't wait for it. */
  async warm(): Promise<void> {
    await this.#ensureServer();
  }

  async dispose(): Promise<void> {
    this.#disposal.abort(new Error('The local model was unloaded.'));
    await this.#unload();
  }

  #enqueue(text: string, signal: AbortSignal, priority: EmbeddingPriority): Promise<Float32Array<ArrayBuffer>> {
    return new Promise((resolve, reject) => {
      const run = () => this.#embedOne(text, AbortSignal.any([signal, this.#disposal.signal])).then(resolve, reject);
      const behind = priority === 'search' ? this.#waiting.findIndex((each) => each.priority === 'background') : -1;
      this.#waiting.splice(behind === -1 ? this.#waiting.length : behind, 0, { priority, run });
      void this.#work();
    });
  }

  async #work(): Promise<void> {
    if (this.#isWorking) return;
    this.#isWorking = true;
    for (let next = this.#waiting.shift(); next; next = this.#waiting.shift()) await next.run();
    this.#isWorking = false;
  }

  async #embedOne(text: string, signal: AbortSignal): Promise<Float32Array<ArrayBuffer>> {
    signal.throwIfAborted();
    const server = await this.#ensureServer();
    signal.throwIfAborted();
    const input = await this.#fit(server, text.toWellFormed(), signal);
    try {
      return vectorOf(await this.#post(server, '/v1/embeddings', { input: [input] }, signal));
    } catch (error) {
      if (!this.#declaresPooling || !(error instanceof Error) || !/pooling/i.test(error.message)) throw error;
      this.#declaresPooling = false;
      await this.#unload();
      return this.#embedOne(text, signal);
    }
  }

  /** The server takes no text that is too long, and never cuts one itself. */
  async #fit(server: LocalAiServerHandle, text: string, signal: AbortSignal): Promise<string> {
    const allowance = (this.#contextTokens || DEFAULT_CONTEXT_TOKENS) - RESERVED_TOKENS;
    for (let fitting = text; ;) {
      // A token is a byte at least.
      if (Buffer.byteLength(fitting) <= allowance) return fitting;
      const count = tokenCount(await this.#post(server, '/tokenize', { content: fitting }, signal));
      if (count <= allowance) return fitting;
      fitting = fitting.slice(0, Math.floor((fitting.length * allowance * 0.95) / count)).toWellFormed();
    }
  }

  async #ensureServer(): Promise<LocalAiServerHandle> {
    this.#disposal.signal.throwIfAborted();
    const known = this.#server;
    const server = await known;
    if (server && this.#host.servers.isAlive(server)) return server;
    // Whoever came at the same time may have started one meanwhile.
    if (this.#server && this.#server !== known) return this.#server;
    const starting = this.#start();
    this.#server = starting;
    starting.catch(() => {
      if (this.#server === starting) this.#server = undefined;
    });
    return starting;
  }

  async #start(): Promise<LocalAiServerHandle> {
    const { servers } = this.#host;
    const executable = this.#host.llamaServerPath();
    if (executable === null) throw new Error('No llama.cpp server was found on this machine.');
    const size = String(this.#contextTokens);
    const modelFile = await locateGgufModel(this.#directory);
    const loading = servers.ensureServer({
      runtime: 'llama.cpp',
      label: 'search',
      modelFile,
      executable,
      cwd: this.#directory,
      args: [
        '--host',
        '127.0.0.1',
        '--port',
        '0',
        '--model',
        modelFile,
        '--embeddings',
        '--parallel',
        '1',
        ...(this.#contextTokens > 0 ? ['--ctx-size', size, '--batch-size', size, '--ubatch-size', size] : []),
        ...(this.#declaresPooling ? [] : ['--pooling', 'mean']),
      ],
      onSpawn: (pid) => this.#host.serverStarted(pid),
    });
    try {
      return await untilAborted(loading, this.#disposal.signal);
    } catch (error) {
      // Whoever gave up while it loaded no longer uses it.
      loading.then((server) => servers.release(server)).catch(() => undefined);
      if (this.#disposal.signal.aborted) throw error;
      const reason = errorText(error).split('\n').at(-1) ?? '';
      throw new Error(`The local model could not be loaded. ${reason}`.trim(), { cause: error });
    }
  }

  #post(server: LocalAiServerHandle, path: string, body: unknown, signal: AbortSignal): Promise<unknown> {
    return postToModel(server, path, body, { model: 'embedding', signal });
  }

  async #unload(): Promise<void> {
    const server = await this.#server?.catch(() => undefined);
    this.#server = undefined;
    if (server) await this.#host.servers.release(server);
  }
}

function vectorOf(answer: unknown): Float32Array<ArrayBuffer> {
  const data = isRecord(answer) && Array.isArray(answer['data']) ? (answer['data'] as unknown[]) : [];
  const embedding = isRecord(data[0]) ? data[0]['embedding'] : undefined;
  if (!Array.isArray(embedding)) throw new Error('The embedding model returned no vector.');
  const vector = Float32Array.from(embedding, Number);
  normalizeInPlace(vector);
  return vector;
}

function tokenCount(answer: unknown): number {
  const tokens = isRecord(answer) ? answer['tokens'] : undefined;
  if (!Array.isArray(tokens)) throw new Error('The embedding model could not measure a text.');
  return tokens.length;
}
