import type { IncomingMessage } from 'node:http';
import { AssignmentEngineError } from '../../../../lib/assignment/assignment-error.ts';
import type { AssignmentErrorCode } from '../../../../lib/assignment/assignment-error.ts';
import { isRecord } from '../../../../lib/validation.ts';
import type { UnknownRecord } from '../../../../lib/validation.ts';

const MAX_BODY_BYTES = 1_000_000;

const STATUSES: Readonly<Record<AssignmentErrorCode, number>> = {
  unauthorized: 403,
  not_found: 404,
  invalid_transition: 409,
  immutable: 409,
  validation_failed: 422,
  scope_unavailable: 422,
  merge_conflict: 409,
};

/** A refusal with its HTTP status. */
export class AssignmentApiRequestError extends Error {
  override readonly name = 'AssignmentApiRequestError';
  readonly statusCode: number;

  constructor(statusCode: number, message: string) {
    super(message);
    this.statusCode = statusCode;
  }
}

/** Stops at the first chunk beyond the limit. An empty body is an empty object. */
export async function readAssignmentApiBody(request: AsyncIterable<Uint8Array>): Promise<UnknownRecord> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  // Leaving a `for await` would destroy the stream, and with it the way to answer.
  const source = request[Symbol.asyncIterator]();
  for (let next = await source.next(); !next.done; next = await source.next()) {
    size += next.value.length;
    if (size > MAX_BODY_BYTES) throw new AssignmentApiRequestError(413, 'Assignment API payload is too large');
    chunks.push(next.value);
  }
  const body: unknown = JSON.parse(Buffer.concat(chunks).toString('utf8') || '{}');
  if (!isRecord(body)) throw new AssignmentApiRequestError(400, 'Assignment API body must be an object');
  return body;
}

/** Lets the rest of a refused body through unkept: its sender reads no answer while it still writes. */
export function discardBody(request: IncomingMessage): void {
  request
    .on('data', () => {})
    .removeAllListeners('readable')
    .resume();
}

export function assignmentApiErrorStatus(error: unknown): number {
  if (error instanceof AssignmentApiRequestError) return error.statusCode;
  if (error instanceof AssignmentEngineError) return STATUSES[error.code];
  return error instanceof SyntaxError ? 400 : 500;
}

/** Reads a part of the body; whatever is wrong with it is the caller's to mend. */
export function readInput<T>(read: () => T): T {
  try {
    return read();
  } catch (error) {
    if (error instanceof AssignmentEngineError || !(error instanceof Error)) throw error;
    throw new AssignmentApiRequestError(422, error.message);
  }
}
