import { isDeepStrictEqual } from 'node:util';
import type { UnknownRecord } from '../../../lib/validation.ts';

/** What stands in a composer that two windows have changed since both of them showed `known`. What `mayBeStored` is not added twice. */
export function mergedDraft(
  known: UnknownRecord,
  stored: UnknownRecord,
  told: UnknownRecord,
  mayBeStored = false,
): UnknownRecord {
  const merged: UnknownRecord = {};
  for (const key of new Set([...Object.keys(stored), ...Object.keys(told)])) {
    const value = isDeepStrictEqual(known[key], told[key]) ? stored[key] : told[key];
    if (value !== undefined) merged[key] = value;
  }
  const texts = [known['text'], stored['text'], told['text']];
  if (texts.every((text) => typeof text === 'string'))
    merged['text'] = mergedText(...(texts as [string, string, string]), mayBeStored);
  return merged;
}

/** Where both have written over the same words, the newest stand. */
function mergedText(known: string, stored: string, told: string, mayBeStored: boolean): string {
  if (stored === told) return told;
  if (mayBeStored && told && stored !== known) {
    if (stored.includes(told)) return stored;
    if (stored && told.includes(stored)) return told;
  }
  const [theirs, ours] = [changeOf(known, stored), changeOf(known, told)];
  const isOnePlace = theirs.start === ours.end && ours.start === theirs.end;
  // Whoever goes on with a line comes before whoever has begun the next one.
  const isOursFirst = isOnePlace && theirs.words.startsWith('\n') && !ours.words.startsWith('\n');
  const [first, last] = theirs.end <= ours.start && !isOursFirst ? [theirs, ours] : [ours, theirs];
  if (first.end > last.start) return told;
  const before = known.slice(0, first.start) + first.words;
  const after = last.words + known.slice(last.end);
  // The words that were sent take the break along that parted them from the others.
  if (known && !told) return first === ours ? after.replace(/^\n+/, '') : before.replace(/\n+$/, '');
  const areTexts = isOnePlace && /(^|\n)$/.test(known.slice(0, first.start)) && first.words && last.words;
  const isParted = before.endsWith('\n') || after.startsWith('\n');
  return before + (areTexts && !isParted ? '\n\n' : known.slice(first.end, last.start)) + after;
}

function changeOf(before: string, after: string): { start: number; end: number; words: string } {
  const shorter = Math.min(before.length, after.length);
  // Words that were put in front may begin like those behind them.
  const isInFront = after.endsWith(before) && !after.startsWith(before);
  let start = 0;
  while (!isInFront && start < shorter && before[start] === after[start]) start += 1;
  let kept = 0;
  while (kept < shorter - start && before.at(-1 - kept) === after.at(-1 - kept)) kept += 1;
  return { start, end: before.length - kept, words: after.slice(start, after.length - kept) };
}
