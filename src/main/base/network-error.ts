import { explainConnection, isForSystemSettings } from '../../lib/connection-failure.ts';
import { isRecord } from '../../lib/validation.ts';

const NETWORK_ERROR_CODES =
  /^(ENOTFOUND|EAI_AGAIN|ECONN(REFUSED|RESET|ABORTED)|ETIMEDOUT|EPIPE|E(HOST|NET)(UNREACH|DOWN)|UND_ERR_(SOCKET|\w+_TIMEOUT))$/;
const NETWORK_ERROR_NAMES = new Set(['AbortError', 'TimeoutError']);
const NETWORK_MESSAGE_PATTERN = /^fetch failed$|socket hang up|other side closed|getaddrinfo/i;
const MAX_CAUSES = 5;

/** Whether the other side never answered. `fetch` tells the reason only in the chain of causes. */
export function isNetworkError(error: unknown): boolean {
  return (
    networkErrorCode(error) !== undefined ||
    withCauses(error).some(
      ({ name, message }) => NETWORK_ERROR_NAMES.has(String(name)) || NETWORK_MESSAGE_PATTERN.test(String(message)),
    )
  );
}

/** What to say of such an error: the given words, unless something has to be done in the user's system or its network first. */
export function explainSilence(error: unknown, words: string): string {
  const reason = withCauses(error)
    .map(({ message }) => String(message))
    .find(isForSystemSettings);
  return (reason && explainConnection(reason)) ?? words;
}

/** Whether a network's own page came, which has the status of a success. */
export const isWebPage = ({ headers }: Response): boolean => /^text\/html\b/i.test(headers.get('content-type') ?? '');

/** Where a proxy can't get to a site itself, it answers with another status. */
export const isRefusedByProxy = (error: unknown): boolean =>
  withCauses(error).some(({ message }) => /Proxy response \(4\d\d\)/.test(String(message)));

/** For a program that tells of its failed request in words alone, and names the reason among them. */
export function isNetworkErrorText(text: string): boolean {
  return (text.match(/\b[A-Z][A-Z_]+\b/g) ?? []).some((code) => NETWORK_ERROR_CODES.test(code));
}

export function networkErrorCode(error: unknown): string | undefined {
  return withCauses(error)
    .map(({ code }) => String(code))
    .find((code) => NETWORK_ERROR_CODES.test(code));
}

function withCauses(error: unknown, causes = MAX_CAUSES): Record<string, unknown>[] {
  if (!isRecord(error)) return [];
  return [error, ...(causes > 0 ? withCauses(error['cause'], causes - 1) : [])];
}
