import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as pause } from 'node:timers/promises';
import { isRecord, type UnknownRecord } from '../../src/lib/validation.ts';
import { anthropicMessages } from './model-server-anthropic.ts';
import { openAiChat } from './model-server-openai-chat.ts';
import { openAiResponses } from './model-server-openai-responses.ts';

/** What the model does with one request: its fields are played in this order. */
export interface ModelStep {
  /** Answered instead of anything else. */
  status?: number;
  error?: string;
  headers?: Record<string, string>;
  /** Before the first byte. */
  delayMs?: number;
  reasoning?: string;
  text?: string;
  /** A command for whichever shell tool the agent offers. */
  run?: string;
  tool?: string;
  input?: UnknownRecord;
  calls?: ToolCall[];
  /** 100 new tokens in and 20 out unless it says otherwise. */
  usage?: ModelUsage;
  /** Between the pieces of the answer. */
  paceMs?: number;
  /** The answer never ends. */
  hang?: boolean;
  /** The connection is gone before the answer ends. */
  breaks?: boolean;
  /** The model has more to say than it may. */
  isCut?: boolean;
  /** A web page comes instead, as in networks that want a sign-in. */
  page?: string;
}

/** In tokens. What is read from a cache is no part of the input, and thinking is one of the output. */
export interface ModelUsage {
  input: number;
  cached: number;
  output: number;
  thinking: number;
}

export interface ToolCall {
  tool: string;
  input: UnknownRecord;
}

export type AnswerPart = { reasoning: string } | { text: string } | { call: ToolCall };

/** How one provider's interface is spoken. */
export interface ModelApi {
  path: RegExp;
  offeredTools(body: UnknownRecord): string[];
  /** A command as the agent's own shell tool wants it. */
  shellCall(command: string, offered: readonly string[]): ToolCall;
  /** The frames of a streamed answer; the last ones that close it are marked. */
  stream(parts: readonly AnswerPart[], body: UnknownRecord, usage: ModelUsage): { frame: string; closes?: boolean }[];
  whole(parts: readonly AnswerPart[], body: UnknownRecord, usage: ModelUsage): unknown;
  error(status: number, message: string): unknown;
}

export interface ModelRequest {
  path: string;
  headers: IncomingMessage['headers'];
  body: UnknownRecord;
  tools: string[];
  /** Everything the agent sent, as one text to search in. */
  text: string;
  receivedAt: number;
}

const APIS: readonly ModelApi[] = [anthropicMessages, openAiChat, openAiResponses];
const USAGE: ModelUsage = { input: 100, cached: 0, output: 20, thinking: 0 };
const SIDE_TEXT = 'Side answer';
const OVER = '(The script is over)';
/** What the app asks beside the turns of an agent, at a time of its own. */
const ASIDE = /Write a title for a conversation|message states something lasting/;

export const claudeEnvironment = (url: string): Record<string, string> => ({
  ANTHROPIC_BASE_URL: url,
  ANTHROPIC_AUTH_TOKEN: 'token',
  CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
  CLAUDE_CODE_MAX_RETRIES: '1',
});

/** A model that follows a script, on this machine. Agents that ask it for a title or a summary take no step of it. */
export class ModelServer {
  readonly url: string;
  readonly requests: ModelRequest[] = [];
  /** Answers requests that offer no tools; a step of the script when absent. */
  sideAnswer: ((request: ModelRequest) => ModelStep | undefined) | undefined;
  /** Answers single requests before the script does, where several agents work side by side. */
  decide: ((request: ModelRequest) => ModelStep | undefined | Promise<ModelStep | undefined>) | undefined;
  /** Hears of each piece of an answer as it leaves. */
  onFrame: ((frame: string) => void) | undefined;
  /** What it answers beside the model's own routes, such as its list of models. */
  answerOther: ((path: string, request: IncomingMessage) => [status: number, body: unknown] | undefined) | undefined;
  readonly #server: Server;
  readonly #steps: ModelStep[] = [];

  private constructor(server: Server) {
    this.#server = server;
    const { port } = server.address() as AddressInfo;
    this.url = `http://127.0.0.1:${port}`;
    server.on('request', (request, response) => {
      this.#answer(request, response).catch(() => response.destroy());
    });
  }

  static async start(): Promise<ModelServer> {
    const server = createServer();
    server.listen(0, '127.0.0.1');
    await once(server, 'listening');
    return new ModelServer(server);
  }

  /** Replaces what is left of the script. */
  script(...steps: ModelStep[]): void {
    this.#steps.splice(0, Infinity, ...steps);
  }

  /** Makes Claude Code ask this model instead of its own service. */
  get claudeEnvironment(): Record<string, string> {
    return claudeEnvironment(this.url);
  }

  /** Without what the app asks beside the turns. */
  get lastRequest(): ModelRequest {
    const last = this.requests.findLast(({ text }) => !ASIDE.test(text));
    if (!last) throw new Error('Nobody asked the model anything');
    return last;
  }

  async [Symbol.asyncDispose](): Promise<void> {
    this.#server.closeAllConnections();
    this.#server.close();
    await once(this.#server, 'close');
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = new URL(request.url ?? '/', this.url).pathname;
    const body = parse(await textOf(request));
    const api = request.method === 'POST' ? APIS.find((each) => each.path.test(path)) : undefined;
    const other = api ? undefined : this.answerOther?.(path, request);
    if (other) return sendJson(response, ...other);
    if (!api) {
      sendJson(response, request.method === 'HEAD' ? 200 : 404, { error: { message: `Nothing at ${path}` } });
      return;
    }
    const asked: ModelRequest = {
      path,
      headers: request.headers,
      body,
      tools: api.offeredTools(body),
      text: JSON.stringify(body),
      receivedAt: Date.now(),
    };
    this.requests.push(asked);
    // Codex offers its tools for the app's question after a turn, too.
    const isSideJob = asked.tools.length === 0 || asked.text.includes('message states something lasting');
    const step = (isSideJob && (this.sideAnswer ? this.sideAnswer(asked) : { text: SIDE_TEXT })) ||
      (await this.decide?.(asked)) ||
      this.#steps.shift() || { text: OVER };
    await pause(step.delayMs ?? 0);
    if (step.status !== undefined) {
      sendJson(response, step.status, api.error(step.status, step.error ?? 'scripted error'), step.headers);
      return;
    }
    if (step.page !== undefined) {
      response.writeHead(200, { 'content-type': 'text/html' }).end(step.page);
      return;
    }
    const parts = partsOf(step, api, asked.tools);
    const answer = [parts, body, step.usage ?? USAGE] as const;
    if (body['stream'] === true) await play(response, api.stream(...answer), step, this.onFrame);
    else sendJson(response, 200, api.whole(...answer));
  }
}

async function play(
  response: ServerResponse,
  frames: readonly { frame: string; closes?: boolean }[],
  { paceMs, hang, breaks, isCut, headers }: ModelStep,
  onFrame?: (frame: string) => void,
): Promise<void> {
  response.writeHead(200, { ...headers, 'content-type': 'text/event-stream', 'cache-control': 'no-cache' });
  for (const { frame, closes } of frames) {
    if (response.destroyed || (hang && closes)) return;
    if (breaks && closes) {
      // What was written must leave first.
      await pause(100);
      response.destroy();
      return;
    }
    onFrame?.(frame);
    response.write(isCut ? frame.replace('"finish_reason":"stop"', '"finish_reason":"length"') : frame);
    if (paceMs) await pause(paceMs);
  }
  response.end();
}

function partsOf(step: ModelStep, api: ModelApi, offered: readonly string[]): AnswerPart[] {
  const calls = [
    ...(step.calls ?? []),
    ...(step.tool ? [{ tool: step.tool, input: step.input ?? {} }] : []),
    ...(step.run ? [api.shellCall(step.run, offered)] : []),
  ];
  return [
    ...(step.reasoning ? [{ reasoning: step.reasoning }] : []),
    ...(step.text ? [{ text: step.text }] : []),
    ...calls.map((call) => ({ call })),
  ];
}

function sendJson(
  response: ServerResponse,
  status: number,
  value: unknown,
  headers: Record<string, string> = {},
): void {
  response.writeHead(status, { ...headers, 'content-type': 'application/json' }).end(JSON.stringify(value));
}

async function textOf(request: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk);
  return Buffer.concat(chunks).toString('utf8');
}

function parse(text: string): UnknownRecord {
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : {};
  } catch {
    return {};
  }
}
