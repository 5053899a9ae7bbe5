import { parseRemoteScopeKey } from '../../lib/vantles/remote-scope-key.ts';
import type { Notice } from './notices.ts';

/** In the app's words and in git's. */
const REASON = /[\s:,;–-]*(?:\bbecause )?\b(?:the disk is full|no space left on device|out of diskspace)\b[^]*/i;

/** Some give the reason below what has failed. */
const textsOf = ({ message, details = '' }: Notice): string[] => [message, details];

const isAboutFullDisk = (notice: Notice): boolean =>
  notice.kind === 'error' &&
  !notice.action &&
  textsOf(notice).some((text) => REASON.test(text)) &&
  !parseRemoteScopeKey(notice.place?.scopeBucketId);

/** A full disk fails much at once: one notice tells of it, and lists what it has kept from being done. */
export function withOneFullDisk(notices: readonly Notice[]): readonly Notice[] {
  const [first, ...rest] = notices.filter(isAboutFullDisk);
  if (!first || rest.length === 0) return notices;
  const all = [first, ...rest];
  // The one that begins with it says the most about it.
  const told = all.find(({ message }) => message.search(REASON) === 0)?.message;
  const failed = all
    .flatMap((notice) => textsOf(notice).map((text) => text.replace(REASON, '')))
    .flatMap((text) => (text === '' ? [] : text.replace(/(?<![.!?])$/, '.')));
  const joined: Notice = {
    id: first.id,
    kind: 'error',
    message: told ?? 'The disk is full. Make room there, then try again.',
    ...(failed.length > 0 && { details: [...new Set(failed)].join('\n') }),
    covers: rest.map(({ id }) => id),
  };
  return notices.flatMap((notice) => (notice === first ? joined : rest.includes(notice) ? [] : notice));
}
