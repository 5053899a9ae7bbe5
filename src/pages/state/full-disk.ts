import { parseRemoteScopeKey } from '../../lib/vantles/remote-scope-key.ts';
import type { Notice } from './notices.ts';

const REASON = /[\s:,;–-]*(?:\bbecause )?\bthe disk is full\b[^]*/i;

const isAboutFullDisk = ({ kind, message, action, place }: Notice): boolean =>
  kind === 'error' && !action && REASON.test(message) && !parseRemoteScopeKey(place?.scopeBucketId);

/** A full disk fails much at once: one notice tells of it, and lists what it has kept from being done. */
export function withOneFullDisk(notices: readonly Notice[]): readonly Notice[] {
  const [first, ...rest] = notices.filter(isAboutFullDisk);
  if (!first || rest.length === 0) return notices;
  const all = [first, ...rest];
  // The one that begins with it says the most about it.
  const told = all.find(({ message }) => message.search(REASON) === 0)?.message;
  const failed = all.flatMap(({ message, details }) => [message.replace(REASON, ''), details ?? '']).filter(Boolean);
  const joined: Notice = {
    id: first.id,
    kind: 'error',
    message: told ?? 'The disk is full. Make room there, then try again.',
    ...(failed.length > 0 && { details: [...new Set(failed)].join('\n') }),
    covers: rest.map(({ id }) => id),
  };
  return notices.flatMap((notice) => (notice === first ? joined : rest.includes(notice) ? [] : notice));
}
