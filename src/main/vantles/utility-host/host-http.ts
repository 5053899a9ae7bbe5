import { type IncomingMessage, request, type ServerResponse } from 'node:http';
import { text } from 'node:stream/consumers';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { isRecord } from '../../../lib/validation.ts';
import type { VantleAnswer } from '../../../lib/vantles/service-protocol.ts';
import { Logger } from '../../base/logger.ts';

// The utility host, the relays and the daemon talk over loopback: JSON both ways, and every answer is a `VantleAnswer`.
// Agents are the exception: they get a bare value, as the app's own gateway would answer them.

const MAX_BODY_BYTES = 4_194_304;

/** A refusal with the HTTP status that tells its kind. */
export class VantleUtilityHttpError extends Error {
  override readonly name = 'VantleUtilityHttpError';
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

export interface CallOptions {
  method?: 'GET' | 'POST' | 'DELETE';
  token?: string;
  timeoutMs: number;
}

export interface CallResult {
  status: number;
  /** Undefined when the peer said something else. */
  answer: VantleAnswer | undefined;
}

export function loopbackUrl(port: number): string {
  return `http://127.0.0.1:${port}`;
}

/** Undefined for an empty body. */
export async function readVantleUtilityJson(incoming: IncomingMessage): Promise<unknown> {
  const chunks: Buffer[] = [];
  let bytes = 0;
  // Read to its end, though not kept: a sender that still writes hears no refusal.
  for await (const chunk of incoming as AsyncIterable<Buffer>) {
    bytes += chunk.length;
    if (bytes <= MAX_BODY_BYTES) chunks.push(chunk);
  }
  if (bytes > MAX_BODY_BYTES) throw new VantleUtilityHttpError(413, 'The call body exceeds its size limit.');
  const body = Buffer.concat(chunks).toString('utf8').trim();
  if (body === '') return undefined;
  try {
    return JSON.parse(body);
  } catch {
    throw new VantleUtilityHttpError(400, 'The call body is not valid JSON.');
  }
}

export async function sendAnswer(
  response: ServerResponse,
  work: () => Promise<unknown>,
  wrap: (value: unknown) => unknown = (value): VantleAnswer => ({ ok: true, value }),
): Promise<void> {
  let status = 200;
  const answer = await work().then(
    (value) => wrap(value ?? null),
    (error: unknown): VantleAnswer => {
      status = error instanceof VantleUtilityHttpError ? error.status : 500;
      if (status === 500) Logger.error('Vantle utility host call failed:', error);
      return { ok: false, error: (error instanceof Error && error.message) || 'The Vantle utility host failed.' };
    },
  );
  response.writeHead(status, { 'content-type': 'application/json; charset=utf-8' }).end(JSON.stringify(answer));
}

/** Fails only when no answer comes. No `fetch`, which gives up after five minutes: a call may wait for the user. */
export async function callVantleUtility(url: string, body: unknown, options: CallOptions): Promise<CallResult> {
  const { method = 'POST', token, timeoutMs } = options;
  const content = body === undefined ? '' : JSON.stringify(body);
  const response = await new Promise<IncomingMessage>((resolve, reject) => {
    const sent = request(url, {
      method,
      agent: false,
      timeout: timeoutMs,
      headers: {
        'content-type': 'application/json; charset=utf-8',
        'content-length': Buffer.byteLength(content),
        ...(token !== undefined && { authorization: `Bearer ${token}` }),
      },
    });
    sent.on('timeout', () => sent.destroy(new Error(`No answer from ${new URL(url).origin} in time.`)));
    sent.on('error', reject);
    sent.on('response', resolve);
    sent.end(content);
  });
  let bytes = 0;
  response.on('data', (chunk: Buffer) => {
    bytes += chunk.length;
    if (bytes > MAX_BODY_BYTES) response.destroy(new Error('The answer exceeds its size limit.'));
  });
  return { status: response.statusCode ?? 0, answer: readAnswer(parseJson(await text(response))) };
}

/** The value of an answer, or its error. */
export function valueOf({ status, answer }: CallResult, path: string): unknown {
  if (answer?.ok) return answer.value;
  throw new Error(
    answer?.error ?? `The Vantle utility host answered ${path} with something unreadable (HTTP ${status}).`,
  );
}

function readAnswer(value: unknown): VantleAnswer | undefined {
  if (!isRecord(value) || typeof value.ok !== 'boolean') return undefined;
  if (value.ok) return { ok: true, value: value.value ?? null };
  return { ok: false, error: typeof value.error === 'string' && value.error ? value.error : 'The call failed.' };
}
