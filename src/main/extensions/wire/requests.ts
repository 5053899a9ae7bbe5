/*
 * Reads the requests that extensions queue for frames, native programs, downloads, cookies and
 * pages. `readRequests` walks a queue and applies one of the readers, each of which returns
 * undefined for a request it refuses. Each reader builds a new object from the fields it has
 * checked, so extra keys are not passed on.
 */
import type {
  ExtensionCookieFilter,
  ExtensionCookieRequest,
  ExtensionFrameRequest,
  ExtensionPageRequest,
  NativeMessagingRequest,
} from '../../../lib/extensions/wire.ts';
import { isRecord } from '../../../lib/validation.ts';
import type { ExtensionDownloadCommand } from '../../browser/downloads/extension-downloads.ts';

const MAX_NATIVE_HOST_NAME_LENGTH = 255;
const MAX_NATIVE_PORT_ID_LENGTH = 100;
const MAX_PAGE_LENGTH = 100;
const DOWNLOAD_METHODS = ['cancel', 'pause', 'resume', 'erase'] as const;

/** The requests of a queue that the app can act on. */
export const readRequests = <T>(queue: unknown, read: (value: unknown) => T | undefined): T[] =>
  (Array.isArray(queue) ? queue : []).map(read).filter((request) => request !== undefined) as T[];

/**
 * Only the id is essential; a tab that is not a whole number becomes null.
 */
export function toFrameRequest(value: unknown): ExtensionFrameRequest | undefined {
  if (!isRecord(value) || !isRequestId(value['id'])) return undefined;
  const { id, tabId } = value;
  return { id: id as number, tabId: Number.isSafeInteger(tabId) ? (tabId as number) : null };
}

export function toNativeRequest(value: unknown): NativeMessagingRequest | undefined {
  if (!isRecord(value) || !isRequestId(value['requestId'])) return undefined;
  // The cast carries over what the guard has just proved about `requestId`. The other fields are
  // still unknown and are checked below.
  const { requestId, op, application, portId, message } = value as { requestId: number } & typeof value;
  // Handled before the port check, because `connect` names an application and needs no port id.
  if (op === 'connect')
    return isText(application, MAX_NATIVE_HOST_NAME_LENGTH) ? { op, requestId, application } : undefined;
  if (!isText(portId, MAX_NATIVE_PORT_ID_LENGTH)) return undefined;
  if (op === 'disconnect') return { op, requestId, portId };
  // Null is a message that can be posted; only a missing one is refused.
  return op === 'post' && message !== undefined ? { op, requestId, portId, message } : undefined;
}

export function toDownloadCommand(value: unknown): ExtensionDownloadCommand | undefined {
  if (!isRecord(value) || !isRequestId(value['id'])) return undefined;
  const method = DOWNLOAD_METHODS.find((each) => each === value['method']);
  return method && { method, id: value['id'] };
}

/** Key by key: one that the session did not know would widen the query to every cookie. */
export function toCookieRequest(value: unknown): ExtensionCookieRequest | undefined {
  if (!isRecord(value) || !isRequestId(value['requestId']) || !isRecord(value['filter'])) return undefined;
  const filter = value['filter'];
  // Keys are kept by name and by type. { secure: 'true', domain: 'a.example', partitionKey: {} }
  // comes out as { domain: 'a.example' }, since the flag is text and the last key is not listed.
  const texts = ['url', 'name', 'domain', 'path'].filter((key) => typeof filter[key] === 'string');
  const flags = ['secure', 'session'].filter((key) => typeof filter[key] === 'boolean');
  return {
    requestId: value['requestId'],
    filter: Object.fromEntries([...texts, ...flags].map((key) => [key, filter[key]])) as ExtensionCookieFilter,
  };
}

export function toPageRequest(value: unknown): ExtensionPageRequest | undefined {
  if (!isRecord(value) || !isRequestId(value['requestId']) || !isText(value['page'], MAX_PAGE_LENGTH)) return undefined;
  return { requestId: value['requestId'], page: value['page'] };
}

/**
 * Zero, negative numbers, fractions and numbers given as text all fail.
 */
const isRequestId = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) > 0;
/**
 * An empty string fails as well; the maximum itself is still allowed.
 */
const isText = (value: unknown, maximum: number): value is string =>
  typeof value === 'string' && value !== '' && value.length <= maximum;
