/*
 * Small readers that turn one unknown stored value into a usable field, shared by the parsers of
 * history, bookmarks and tabs. Each answers a wrong type with null, undefined, an empty list or a
 * fallback instead of throwing, so a caller can build an entry in one expression. The reader from
 * uniqueIds is the one with state: it remembers the ids it has given out.
 */
import { freshBrowserId, isStorableBrowserFavicon, MAX_BROWSER_NAME_LENGTH } from '../../../lib/browser/library.ts';
import { cutText } from '../../../lib/text-bounds.ts';
import type { BrowserAppearance } from '../../../lib/types/browser/browser-library.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';

const COLOR_PATTERN = /^#[\da-f]{6}$/i;
const MAX_BROWSER_GROUP_CUSTOM_SVG_LENGTH = 32_768;
const MAX_BROWSER_GROUP_IMAGE_PATH_LENGTH = 4_096;

export const recordsOf = (value: unknown): UnknownRecord[] => (Array.isArray(value) ? value.filter(isRecord) : []);

/**
 * An empty string stays an empty string here. Null means that the value was no string at all.
 */
export const optionalText = (value: unknown, max: number): string | null =>
  typeof value === 'string' ? cutText(value, max) : null;
export const boundedText = (value: unknown, max: number): string => optionalText(value, max) ?? '';
export const storedName = (value: unknown, fallback: string): string =>
  boundedText(value, MAX_BROWSER_NAME_LENGTH).trim() || fallback;
export const storedFavicon = (value: unknown): string | null => (isStorableBrowserFavicon(value) ? value : null);

/** A count or a time. */
export const wholeNumber = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isSafeInteger(value) && value >= 0 ? value : undefined;

/**
 * A reference to an entry that was dropped, or was given a new id, becomes null instead of
 * dangling.
 */
export const idAmong = (value: unknown, known: readonly { id: string }[]): string | null =>
  known.find(({ id }) => id === value)?.id ?? null;

/** Answers a reader that keeps each usable id once, and draws a fresh one otherwise. */
export function uniqueIds(kind: Parameters<typeof freshBrowserId>[0], isUsable: (id: string) => boolean) {
  const taken = new Set<string>();
  return (value: unknown): string => {
    // With "a" stored twice, the first entry keeps "a" and the second gets a fresh id. Call the
    // reader once per entry, since a second call with the same value answers with another id.
    const id = typeof value === 'string' && isUsable(value) && !taken.has(value) ? value : freshBrowserId(kind);
    taken.add(id);
    return id;
  };
}

export function parseAppearance({ color, iconType, customSvg, imagePath }: UnknownRecord): BrowserAppearance {
  return {
    color: typeof color === 'string' && COLOR_PATTERN.test(color) ? color : null,
    iconType: optionalText(iconType, 64),
    customSvg: optionalText(customSvg, MAX_BROWSER_GROUP_CUSTOM_SVG_LENGTH),
    imagePath: optionalText(imagePath, MAX_BROWSER_GROUP_IMAGE_PATH_LENGTH),
  };
}
