import { isAbsolute } from 'node:path';
import { redact } from '../../lib/secrets/redaction.ts';
import { holdsCredential } from '../../lib/secrets/project-env.ts';
import type { AgentMessage } from '../../lib/types/agent-message.ts';
import { isRecord } from '../../lib/validation.ts';

const MARK = '[REDACTED]';
/** Anything shorter stands in ordinary text all the time. */
const MIN_VALUE_LENGTH = 6;
const MIN_LINE_LENGTH = 16;
/** Many servers take any plain word for a key. */
const MIN_KEY_LENGTH = 16;
/** What is masked in the reports of every thread. */
const ALL_THREADS = '*';
/** They tell what a part is and where it belongs. */
const PART_NAMES = /^(?:id|type|tool|status|mime|url|\w+(?:Id|ID))$/;

/** By thread id, longest first. */
const spellings = new Map<string, string[]>();

/** From now on the value is masked in what the thread's agents report. */
export function addSecretMask(threadId: string, secret: string): void {
  const value = secret.trim();
  if (value.length < MIN_VALUE_LENGTH || spellings.get(threadId)?.includes(value)) return;
  // A key of many lines is often printed with something between them.
  const lines = value.split(/\s*\n\s*/).filter((line) => line.length >= MIN_LINE_LENGTH);
  const all = new Set([...(spellings.get(threadId) ?? []), value, JSON.stringify(value).slice(1, -1), ...lines]);
  spellings.set(threadId, longestFirst(all));
}

/** For the key of a provider, with which an agent of any thread may be started. */
export function addKeyMask(key: string): void {
  if (key.trim().length >= MIN_KEY_LENGTH) addSecretMask(ALL_THREADS, key);
}

/** For the keys among the variables with which an agent is started. */
export function addKeyMasks(environment: Readonly<Record<string, string | undefined>>): void {
  for (const [name, value = ''] of Object.entries(environment))
    // A variable may also name the file of a key, or the address that gives one: they are no secret.
    if (holdsCredential(name, value) && !isAbsolute(value) && !/^\w+:\/\/[^@]*$/.test(value)) addKeyMask(value);
}

export function forgetSecretMasks(threadId: string): void {
  spellings.delete(threadId);
}

export function hasSecretMasks(threadId: string | undefined): threadId is string {
  return threadId !== undefined && spellingsFor(threadId).length > 0;
}

/** Without a thread, the secrets of all. */
function spellingsFor(threadId: string | undefined): readonly string[] {
  if (threadId === undefined) return longestFirst(spellings.values().toArray().flat());
  const [own = [], shared = []] = [spellings.get(threadId), spellings.get(ALL_THREADS)];
  if (own.length === 0 || shared.length === 0) return own.length === 0 ? shared : own;
  return longestFirst([...own, ...shared]);
}

const longestFirst = (values: Iterable<string>): string[] =>
  [...values].sort((left, right) => right.length - left.length);

export function maskText(threadId: string | undefined, text: string): string {
  return spellingsFor(threadId).reduce((masked, value) => masked.replaceAll(value, MARK), text);
}

/** Providers repeat in their refusals what they were sent, and some of them the whole key. */
export function maskFailure(threadId: string | undefined, text: string): string {
  return redact(maskText(threadId, text));
}

/** How many of the text's last characters may be the beginning of a secret. */
export function openSecretLength(threadId: string, text: string): number {
  const values = spellingsFor(threadId);
  for (let length = Math.min(text.length, values[0]?.length ?? 0); length > 0; length--) {
    const end = text.slice(-length);
    if (values.some((value) => value.startsWith(end))) return length;
  }
  return 0;
}

/** A copy of a part, or of anything in one, without the thread's secrets. */
export function maskContent<T>(threadId: string, content: T): T {
  const mask = (value: unknown, isFree: boolean): unknown => {
    if (typeof value === 'string') return maskText(threadId, value);
    if (Array.isArray(value)) return value.map((each) => mask(each, isFree));
    if (!isRecord(value)) return value;
    return Object.fromEntries(
      Object.entries(value).map(([key, each]) => [
        key,
        !isFree && PART_NAMES.test(key) ? each : mask(each, isFree || key === 'input' || key === 'metadata'),
      ]),
    );
  };
  return mask(content, false) as T;
}

/** The messages themselves for a thread without secrets. What the user wrote stays as it is. */
export function maskMessages<List extends readonly AgentMessage[]>(
  threadId: string | undefined,
  messages: List,
): List | AgentMessage[] {
  const hasMasks = hasSecretMasks(threadId);
  if (!hasMasks && !messages.some(({ error }) => error)) return messages;
  return messages.map((message) =>
    message.role === 'user'
      ? message
      : {
          ...message,
          ...(hasMasks && { parts: maskContent(threadId, message.parts) }),
          ...(message.error && { error: maskFailure(threadId, message.error) }),
        },
  );
}
