/*
 * Merges three states of a document: the common base, the user's and the one saved by others.
 * Records are merged field by field and lists whose items have an `id` or `key` item by item.
 * Captions have neither, so they are matched by text and time in a pass of their own, whose result
 * replaces what the general merge made of them.
 */
import { isRecord, type UnknownRecord } from '../../lib/validation.ts';
import type { VideoCaption, VideoStudioDocument } from '../../lib/types/video.ts';
import { saysTheSame } from '../state/says-the-same.ts';

/** What the user has changed since `base`, on top of what others have saved since. Where both changed one thing, the user's stays. */
export function mergeFilm(
  base: VideoStudioDocument,
  mine: VideoStudioDocument,
  theirs: VideoStudioDocument,
): VideoStudioDocument {
  return {
    ...merge(base, mine, theirs),
    captions: mergeCaptions(base.captions, mine.captions, theirs.captions),
  };
}

/** The same caption after somebody has changed its words or its time. */
export function findCaption(
  captions: readonly VideoCaption[],
  { text, start }: VideoCaption,
): VideoCaption | undefined {
  const away = (each: VideoCaption): number => Math.abs(each.start - start);
  // Another one may stand at its old time by now.
  const [alike] = captions.filter((each) => each.text === text).toSorted((one, other) => away(one) - away(other));
  // Same words win over the same time; the start alone counts when no caption has the text any
  // more.
  return alike ?? captions.find((each) => each.start === start);
}

/** Captions have no names, and never overlap. */
function mergeCaptions(
  base: readonly VideoCaption[],
  mine: readonly VideoCaption[],
  theirs: readonly VideoCaption[],
): VideoCaption[] {
  const without = (some: readonly VideoCaption[], others: readonly VideoCaption[]) =>
    some.filter((one) => !others.some((other) => saysTheSame(one, other)));
  // What the user changed or removed. Their present counterparts are collected in `replaced` and
  // left out below, so a removed caption stays away even if others moved it.
  const former = without(base, mine);
  const replaced = former.map((caption) => findCaption(theirs, caption));
  const changed = without(mine, base).map((caption) => {
    const before = findCaption(former, caption);
    const now = before && replaced[former.indexOf(before)];
    return now ? merge(before, caption, now) : caption;
  });
  // An overlap goes to the user's caption: theirs from 3.5 to 5 gives way to one from 2 to 4,
  // while one starting at 4 stays.
  const others = theirs.filter(
    (caption) =>
      !replaced.includes(caption) && !changed.some(({ start, end }) => start < caption.end && caption.start < end),
  );
  return [...changed, ...others].toSorted((one, other) => one.start - other.start);
}

function merge<T>(base: T | undefined, mine: T, theirs: T): T;
function merge(base: unknown, mine: unknown, theirs: unknown): unknown {
  if (saysTheSame(mine, base)) return theirs;
  if (saysTheSame(theirs, base)) return mine;
  if (isNamed(base) && isNamed(mine) && isNamed(theirs)) return mergeLists(base, mine, theirs);
  if (!isRecord(base) || !isRecord(mine) || !isRecord(theirs)) return mine;
  const fields = Object.keys({ ...theirs, ...mine }).map((key) => [key, merge(base[key], mine[key], theirs[key])]);
  // A field the user deleted and others left alone comes out undefined and is dropped here.
  return Object.fromEntries(fields.filter(([, value]) => value !== undefined));
}

const nameOf = ({ id, key }: UnknownRecord): unknown => id ?? key;

/**
 * An empty list passes too, so first items added on both sides are both kept.
 */
const isNamed = (value: unknown): value is UnknownRecord[] =>
  Array.isArray(value) && value.every((each) => isRecord(each) && nameOf(each) !== undefined);

function mergeLists(base: UnknownRecord[], mine: UnknownRecord[], theirs: UnknownRecord[]): UnknownRecord[] {
  const find = (list: UnknownRecord[], item: UnknownRecord) => list.find((each) => nameOf(each) === nameOf(item));
  const kept = mine.flatMap((item) => {
    const [before, now] = [find(base, item), find(theirs, item)];
    if (now) return [merge(before, item, now)];
    // Others removed this item. It goes if the user left it untouched, and stays if it is new or
    // changed.
    return before && saysTheSame(before, item) ? [] : [item];
  });
  return [...kept, ...theirs.filter((item) => !find(base, item) && !find(mine, item))];
}
