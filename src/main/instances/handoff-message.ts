/*
 * Defines what two instances say to each other when a thread changes hands, and turns received
 * text back into those messages. Both parsers check the JSON field by field and build a new object
 * from the known fields, so extra properties are left behind. A field the exchange can't do
 * without makes the whole message undefined, while the others are defaulted or left out.
 */
import { parseJson } from '../../lib/formats/parse-json.ts';
import { isRecord } from '../../lib/validation.ts';

export type HandoffOperation = 'release-run' | 'release-idle-codex-thread';
export type HandoffStatus = 'accepted' | 'refused' | 'not-owner';

/** One instance asks another to let a thread go. */
export interface HandoffRequest {
  requestId: string;
  requesterPid: number;
  targetPid: number;
  projectId: string;
  threadId: string;
  createdAt: number;
  /** Absent for `release-run`. */
  operation?: HandoffOperation;
  /** Proves that the requester holds the thread's transfer lock. */
  lockToken?: string;
}

export interface HandoffAnswer {
  requestId: string;
  requesterPid: number;
  targetPid: number;
  status: HandoffStatus;
  /** For the user. */
  reason?: string;
  /** What travels with the thread. */
  details?: object;
  createdAt: number;
}

/** It becomes a file's name, so it holds nothing that could lead elsewhere. */
const REQUEST_ID = /^\d+-\d+-\d+$/;
/**
 * Typed as `unknown[]` so that `includes` accepts a value not yet checked; `satisfies` still
 * rejects an entry that is no status.
 */
const STATUSES: readonly unknown[] = ['accepted', 'refused', 'not-owner'] satisfies HandoffStatus[];

/** Nothing for a text that is no request. */
export function parseHandoffRequest(text: string): HandoffRequest | undefined {
  const value = parseJson(text);
  if (!isRecord(value)) return undefined;
  const { requestId, requesterPid, targetPid, projectId, threadId, createdAt, operation, lockToken } = value;
  if (!isRequestId(requestId) || typeof requesterPid !== 'number' || typeof targetPid !== 'number') return undefined;
  if (typeof projectId !== 'string' || typeof threadId !== 'string') return undefined;
  // An unknown operation fails the whole request: dropping the field instead would turn it into a
  // `release-run`.
  if (operation !== undefined && operation !== 'release-run' && operation !== 'release-idle-codex-thread')
    return undefined;
  if (lockToken !== undefined && typeof lockToken !== 'string') return undefined;
  return {
    requestId,
    requesterPid,
    targetPid,
    projectId,
    threadId,
    createdAt: typeof createdAt === 'number' ? createdAt : 0,
    ...(operation !== undefined && { operation }),
    ...(lockToken !== undefined && { lockToken }),
  };
}

/**
 * More lenient than the request parser: the id, the requester and the status decide. A missing
 * `targetPid` or `createdAt` becomes 0, and a `reason` or `details` of the wrong type is dropped.
 */
export function parseHandoffAnswer(text: string): HandoffAnswer | undefined {
  const value = parseJson(text);
  if (!isRecord(value)) return undefined;
  const { requestId, requesterPid, targetPid, status, reason, details, createdAt } = value;
  if (!isRequestId(requestId) || typeof requesterPid !== 'number' || !isStatus(status)) return undefined;
  return {
    requestId,
    requesterPid,
    targetPid: typeof targetPid === 'number' ? targetPid : 0,
    status,
    createdAt: typeof createdAt === 'number' ? createdAt : 0,
    ...(typeof reason === 'string' && { reason }),
    ...(isRecord(details) && { details }),
  };
}

function isRequestId(value: unknown): value is string {
  // Anchored at both ends: `12-34-5` passes, `../12-34-5` and `12-34-5.json` don't.
  return typeof value === 'string' && REQUEST_ID.test(value);
}

function isStatus(value: unknown): value is HandoffStatus {
  return STATUSES.includes(value);
}
