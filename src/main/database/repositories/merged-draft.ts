import { isDeepStrictEqual } from 'node:util';
import type { UnknownRecord } from '../../../lib/validation.ts';

/** What stands in a composer that two windows have changed since both of them showed `known`. */
export function mergedDraft(known: UnknownRecord, stored: UnknownRecord, told: UnknownRecord): UnknownRecord {
  const merged: UnknownRecord = {};
  for (const key of new Set([...Object.keys(stored), ...Object.keys(told)])) {
    const value = isDeepStrictEqual(known[key], told[key]) ? stored[key] : told[key];
    if (value !== undefined) merged[key] = value;
  }
  const texts = [known['text'], stored['text'], told['text']];
  if (texts.every((text) => typeof text === 'string'))
    merged['text'] = mergedText(...(texts as [string, string, string]));
  return merged;
}

/** Where both have written over the same words, the newest stand. */
function mergedText(known: string, stored: string, told: string): string {
  if (stored === told) return told;
  const [theirs, ours] = [changeOf(known, stored), changeOf(known, told)];
  const [first, last] = theirs.end <= ours.start ? [theirs, ours] : [ours, theirs];
  if (first.end > last.start) return told;
  return (
    known.slice(0, first.start) + first.words + known.slice(first.end, last.start) + last.words + known.slice(last.end)
  );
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
