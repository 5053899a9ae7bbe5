import { JsonRpcPeer } from '../../../lib/formats/json-rpc-peer.ts';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { SseReader } from '../../../lib/formats/sse-reader.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { textOf } from '../../../lib/wire-readers.ts';
import { explainFetchFailure, sendableHeaders } from '../../base/fetch-bounded.ts';
import { answerServerRequest, BaseMcpClient, MCP_TIMEOUT_MS, type McpClientOwner } from './mcp-client.ts';

/** A turn's end waits for the goodbye, so a server that hangs gets little time for it. */
const CLOSE_TIMEOUT_MS = 2_000;

export class McpHttpError extends Error {
  override readonly name = 'McpHttpError';
  readonly status: number;
  readonly wwwAuthenticate: string | null;

  constructor(status: number, wwwAuthenticate: string | null) {
    super(`Remote MCP request failed (${status})`);
    this.status = status;
    this.wwwAuthenticate = wwwAuthenticate;
  }
}

/** An MCP server behind streamable HTTP: every message is posted to one address. */
export class RemoteMcpClient extends BaseMcpClient {
  readonly #url: string;
  readonly #headers: Readonly<Record<string, string>>;
  readonly #closing = new AbortController();
  /** Only answers the server's own requests; ours each have an exchange of their own. */
  readonly #peer = new JsonRpcPeer({
    name: 'MCP',
    onRequest: answerServerRequest,
    send: (message) => void this.#deliver(message).catch(() => undefined),
  });
  #nextId = 1;
  #sessionId: string | undefined;
  #retired = false;

  static async connect(
    url: string,
    headers: Readonly<Record<string, string>>,
    owner: McpClientOwner = {},
    signal?: AbortSignal,
  ): Promise<RemoteMcpClient> {
    const client = new RemoteMcpClient(url, headers);
    await client.handshake(MCP_TIMEOUT_MS, owner, signal);
    client.announce(owner, url, { detail: url, url });
    return client;
  }

  private constructor(url: string, headers: Readonly<Record<string, string>>) {
    super();
    this.#url = url;
    this.#headers = headers;
  }

  get usable(): boolean {
    return !this.#retired;
  }

  async request(method: string, params: unknown, budgetMs = MCP_TIMEOUT_MS): Promise<unknown> {
    if (this.#retired) throw new Error(`MCP request refused on a retired connection: ${method}`);
    const id = this.#nextId++;
    const timeout = AbortSignal.timeout(budgetMs);
    try {
      const response = await this.#post({ id, method, params }, timeout);
      if (response.status === 202) return await response.body?.cancel();
      const answer = await readAnswer(response, id, (message) => this.#peer.receive(message));
      if (!answer) throw new Error('Remote MCP returned no result');
      if (!answer.error) return answer.result;
      throw new Error((isRecord(answer.error) && textOf(answer.error, 'message')) || 'MCP request failed');
    } catch (error) {
      if (!timeout.aborted) throw explainFetchFailure(error);
      // The next call begins a new session instead of waiting behind work that the server may still be doing.
      this.#retired = true;
      throw new Error(`MCP request timed out: ${method}`, { cause: error });
    }
  }

  /** Settles when the server has accepted it. */
  notify(method: string, params: unknown): Promise<void> {
    return this.#deliver({ method, params });
  }

  async close(): Promise<void> {
    if (this.#closing.signal.aborted) return;
    this.#retired = true;
    this.#closing.abort(new Error('MCP client closed'));
    this.withdraw();
    if (this.#sessionId === undefined) return;
    const signal = AbortSignal.timeout(CLOSE_TIMEOUT_MS);
    await fetch(this.#url, { method: 'DELETE', headers: this.#sessionHeaders(), signal })
      .then((response) => response.body?.cancel())
      .catch(() => undefined);
  }

  async #deliver(message: UnknownRecord): Promise<void> {
    const response = await this.#post(message, AbortSignal.timeout(MCP_TIMEOUT_MS));
    await response.body?.cancel();
  }

  async #post(message: UnknownRecord, timeout: AbortSignal): Promise<Response> {
    const headers = this.#sessionHeaders();
    headers.set('Content-Type', 'application/json');
    headers.set('Accept', 'application/json, text/event-stream');
    const response = await fetch(this.#url, {
      method: 'POST',
      headers,
      body: JSON.stringify({ jsonrpc: '2.0', ...message }),
      signal: AbortSignal.any([timeout, this.#closing.signal]),
    });
    if (!response.ok) {
      await response.body?.cancel();
      // So a server that was started again answers to a session that it no longer knows; the next call begins a new one.
      if (this.#sessionId !== undefined && [400, 404].includes(response.status)) this.#retired = true;
      throw new McpHttpError(response.status, response.headers.get('WWW-Authenticate'));
    }
    this.#sessionId ??= response.headers.get('Mcp-Session-Id') ?? undefined;
    return response;
  }

  #sessionHeaders(): Headers {
    const headers = sendableHeaders(this.#headers);
    if (this.#sessionId !== undefined) headers.set('Mcp-Session-Id', this.#sessionId);
    return headers;
  }
}

/** In an event stream, progress and log messages may come first, and the stream may stay open afterwards. */
async function readAnswer(
  response: Response,
  id: number,
  onOther: (message: UnknownRecord) => void,
): Promise<UnknownRecord | undefined> {
  if (!response.headers.get('Content-Type')?.includes('text/event-stream')) {
    const answer = parseJson(await response.text());
    return isRecord(answer) ? answer : undefined;
  }
  const events = new SseReader();
  const answerIn = (chunk: Uint8Array): UnknownRecord | undefined => {
    for (const { data } of events.push(chunk)) {
      const message = parseJson(data);
      if (!isRecord(message)) continue;
      if ('method' in message) onOther(message);
      else if (message.id === id || (message.id === null && message.error)) return message;
    }
    return undefined;
  };
  for await (const chunk of response.body ?? []) {
    const answer = answerIn(chunk);
    if (answer) return answer;
  }
  // Some servers end the stream without the empty line that closes an event.
  return answerIn(Buffer.from('\n\n'));
}
