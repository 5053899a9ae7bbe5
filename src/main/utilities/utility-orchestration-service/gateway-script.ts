// The gateway as a stdio MCP server, which a harness starts. It knows no turn but by the token it is given, so one that
// an agent keeps for its whole session serves each of that session's turns.
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import type { IncomingMessage } from 'node:http';
import { json } from 'node:stream/consumers';
import {
  BRIDGE_TIMEOUT_VARIABLE,
  BRIDGE_TOKEN_FILE_VARIABLE,
  BRIDGE_TOKEN_VARIABLE,
  BRIDGE_URL_VARIABLE,
  GATEWAY_TRANSPORT_NAME,
  TOOL_LIST_ROUTE,
  withoutSecretValues,
} from '../../../lib/gateway/bridge.ts';
import { LineReader } from '../../../lib/formats/line-reader.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';

// An import would load the module's WebSocket client too, while the harness waits for this to start.
const { request } = process.getBuiltinModule('node:http');

const PROGRESS_INTERVAL_MS = 15_000;
const METHOD_NOT_FOUND = -32_601;
const INTERNAL_ERROR = -32_603;

const { env } = process;
const routes = new Map<unknown, string>();
const running = new Map<unknown, AbortController>();
/** Other harnesses would hand the model the whole structured value in place of the bounded text. */
let runsScripts = false;

const recordOr = (value: unknown): UnknownRecord => (isRecord(value) ? value : {});
const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));

function send(message: UnknownRecord): void {
  process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`);
}

/** No `fetch`, which gives up after five minutes: the user may take longer over a card. */
async function post(route: string, input: UnknownRecord, cancelled: AbortSignal): Promise<unknown> {
  const tokenFile = env[BRIDGE_TOKEN_FILE_VARIABLE];
  const token = tokenFile ? readFileSync(tokenFile, 'utf8') : env[BRIDGE_TOKEN_VARIABLE];
  const sent = request(`${env[BRIDGE_URL_VARIABLE]}${route}`, {
    method: 'POST',
    headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
    signal: AbortSignal.any([cancelled, AbortSignal.timeout(Number(env[BRIDGE_TIMEOUT_VARIABLE]))]),
  });
  sent.end(JSON.stringify(input));
  const [response] = (await once(sent, 'response')) as [IncomingMessage];
  const body = await json(response);
  if (response.statusCode === 404) throw new Error('This turn is no longer active');
  if (response.statusCode !== 200) throw new Error(String(recordOr(body)['error']));
  return body;
}

async function listTools(cancelled: AbortSignal): Promise<UnknownRecord> {
  const { tools } = recordOr(await post(TOOL_LIST_ROUTE, {}, cancelled));
  const listed = (Array.isArray(tools) ? tools : []).map(recordOr);
  for (const { name, route } of listed) routes.set(name, String(route));
  // Claude Code would otherwise keep them from the model until it searches for them.
  const _meta = { 'anthropic/alwaysLoad': true };
  return { tools: listed.map(({ name, description, inputSchema }) => ({ name, description, inputSchema, _meta })) };
}

async function callTool(params: UnknownRecord, cancelled: AbortSignal): Promise<UnknownRecord> {
  const name = String(params['name']);
  const { progressToken } = recordOr(params['_meta']);
  let progress = 0;
  // Keeps a harness from giving up on a call that waits for the user.
  const heartbeat = setInterval(() => {
    if (progressToken !== undefined)
      send({ method: 'notifications/progress', params: { progressToken, progress: ++progress } });
  }, PROGRESS_INTERVAL_MS);
  try {
    if (!routes.has(name)) await listTools(cancelled);
    const route = routes.get(name);
    if (route === undefined) throw new Error('Tool is not granted to this turn');
    const answer = await post(route, withoutSecretValues(name, recordOr(params['arguments'])), cancelled);
    const result = recordOr(answer);
    if (!Array.isArray(result['content'])) return { content: [{ type: 'text', text: JSON.stringify(answer) }] };
    return runsScripts || result['content'].length === 0 ? result : { ...result, structuredContent: undefined };
  } catch (error) {
    return { content: [{ type: 'text', text: messageOf(error) }], isError: true };
  } finally {
    clearInterval(heartbeat);
  }
}

function resultOf(method: unknown, params: UnknownRecord, cancelled: AbortSignal) {
  switch (method) {
    case 'initialize':
      runsScripts = /opencode/i.test(String(recordOr(params['clientInfo'])['name']));
      return {
        protocolVersion: params['protocolVersion'],
        capabilities: { tools: {} },
        serverInfo: { name: GATEWAY_TRANSPORT_NAME, version: '1' },
      };
    case 'ping':
      return {};
    case 'tools/list':
      return listTools(cancelled);
    case 'tools/call':
      return callTool(params, cancelled);
    default:
      return undefined;
  }
}

async function take({ id, method, params }: UnknownRecord): Promise<void> {
  if (method === 'notifications/cancelled') return running.get(recordOr(params)['requestId'])?.abort();
  if (id === undefined || method === undefined) return;
  const cancel = new AbortController();
  running.set(id, cancel);
  try {
    const result = await resultOf(method, recordOr(params), cancel.signal);
    if (cancel.signal.aborted) return;
    send(result ? { id, result } : { id, error: { code: METHOD_NOT_FOUND, message: 'Method not found' } });
  } catch (error) {
    send({ id, error: { code: INTERNAL_ERROR, message: messageOf(error) } });
  } finally {
    running.delete(id);
  }
}

const lines = new LineReader();
process.stdin
  .on('data', (chunk: Buffer) => {
    for (const line of lines.push(chunk)) {
      try {
        void take(recordOr(JSON.parse(line)));
      } catch {
        // No message of the protocol.
      }
    }
  })
  .on('end', () => process.exit(0));
