import { slugOf } from '../../lib/slug.ts';

const MAX_LENGTH = 40;

/** A short handle in plain letters for what the person named, unlike any other. */
export function freeHandle(name: string, taken: readonly string[], nameless: string): string {
  const plain = slugOf(name).slice(0, MAX_LENGTH).replace(/-$/, '') || nameless;
  let handle = plain;
  for (let count = 2; taken.includes(handle); count += 1) handle = `${plain}-${count}`;
  return handle;
}
