/*
 * Checks, cuts, converts and re-times the captions of a film. Raw captions and subtitle text both
 * pass through `validateCaptions`, which enforces order without overlap. The functions that place
 * or move a caption rely on that order, as they look at neighbours by index. `timeVideoCaption`
 * changes the caption it is given, while trimming and finding room leave their input alone.
 */
import {
  VIDEO_CAPTION_TRANSITIONS,
  type VideoCaption,
  type VideoCaptionAppearance,
  type VideoCaptionTransition,
  type VideoCaptionWord,
} from '../types/video.ts';
import { assertRecord, isRecord, type UnknownRecord } from '../validation.ts';
import {
  hexColour,
  isGiven,
  listUpTo,
  MAX_TIMELINE_SECONDS,
  nameUpTo,
  numberIn,
  SHORTEST_SECONDS,
  textUpTo,
  timeIn,
} from './fields.ts';
import { FONT_STACKS } from './fonts.ts';

const MAX_CAPTIONS = 10_000;
const MAX_WORDS = 200;
/** In seconds: what is made shorter by hand stays long enough to be seen and taken again. */
export const SHORTEST_DRAGGED = 0.05;
const NEW_CAPTION_SECONDS = 2;
/** What is shorter cannot be read. */
const SHORTEST_NEW_CAPTION = 0.5;

export const DEFAULT_CAPTION_APPEARANCE: Readonly<VideoCaptionAppearance> = {
  x: 0.5,
  y: 0.86,
  width: 0.84,
  size: 0.035,
  font: 'system',
  weight: 600,
  color: '#ffffff',
  background: '#000000',
  backgroundOpacity: 0.8,
};

/** What is absent takes its usual value. */
export function validateCaptionAppearance(raw: unknown): VideoCaptionAppearance {
  // In a spread even an undefined value would overwrite the default, so keys that carry no value
  // are filtered out first.
  const given = { ...DEFAULT_CAPTION_APPEARANCE, ...defined(assertRecord(raw ?? {}, 'Caption appearance')) };
  // Asking for an own key keeps inherited names such as `toString` from passing as fonts.
  if (typeof given.font !== 'string' || !Object.hasOwn(FONT_STACKS, given.font))
    throw new TypeError('Choose a font from the app font library');
  return {
    x: numberIn(given.x, 'Caption X', 0, 1),
    y: numberIn(given.y, 'Caption Y', 0, 1),
    width: numberIn(given.width, 'Caption width', 0.1, 1),
    size: numberIn(given.size, 'Caption size', 0.01, 0.15),
    font: given.font,
    weight: numberIn(given.weight, 'Caption weight', 100, 900),
    color: hexColour(given.color, 'Caption color'),
    background: hexColour(given.background, 'Caption background'),
    backgroundOpacity: numberIn(given.backgroundOpacity, 'Caption background opacity', 0, 1),
  };
}

export function validateCaptionTransition(raw: unknown): VideoCaptionTransition {
  const given = assertRecord(raw, 'Caption transition');
  const kind = VIDEO_CAPTION_TRANSITIONS.find((each) => each === (given['kind'] ?? 'fade'));
  if (!kind) throw new TypeError('Caption transition must be cut, fade or rise');
  // A cut takes no time, so a duration given with it is dropped unchecked.
  return { kind, duration: kind === 'cut' ? 0 : numberIn(given['duration'], 'caption transition seconds', 0, 2) };
}

export function validateCaptions(raw: unknown): VideoCaption[] {
  // Below any valid start, so the first caption may begin at 0. Captions may touch: after one that
  // ends at 2, the next may start at exactly 2.
  let previousEnd = -1;
  return listUpTo(raw, 'captions', MAX_CAPTIONS).map((value) => {
    const given = assertRecord(value, 'Caption');
    const start = timeIn(given['start'], 'caption start');
    const end = timeIn(given['end'], 'caption end', start + SHORTEST_SECONDS);
    if (start < previousEnd) throw new TypeError('Captions must be ordered and must not overlap');
    previousEnd = end;
    const { trackId, appearance, transition, words } = given;
    return {
      text: textUpTo(given['text'], 'caption text', 2_048),
      start,
      end,
      ...(isGiven(trackId) && { trackId: nameUpTo(trackId, 'Caption track ID', 96) }),
      ...(isGiven(appearance) && { appearance: validateCaptionAppearance(appearance) }),
      ...(isGiven(transition) && { transition: validateCaptionTransition(transition) }),
      ...(isGiven(words) && { words: validateWords(words, start, end) }),
    };
  });
}

function validateWords(raw: unknown, captionStart: number, captionEnd: number): VideoCaptionWord[] {
  if (!Array.isArray(raw) || raw.length > MAX_WORDS) throw new TypeError('Too many caption words');
  // Moves on to the end of each word, so that words stay ordered, apart and inside their caption.
  // After a word from 1 to 1.4, the next may begin at 1.4 at the earliest.
  let from = captionStart;
  return raw.map((value) => {
    const given = assertRecord(value, 'Caption word');
    const start = numberIn(given['start'], 'word start', from, captionEnd);
    const end = numberIn(given['end'], 'word end', start + SHORTEST_SECONDS, captionEnd);
    from = end;
    return { text: textUpTo(given['text'], 'word', 128), start, end };
  });
}

/** The captions of a part of the source, moved to where that part lies on the timeline. */
export function trimVideoCaptions(captions: readonly VideoCaption[], from: number, to: number, at = 0): VideoCaption[] {
  timeIn(from, 'trim start');
  timeIn(to, 'trim end', from + SHORTEST_SECONDS);
  // The moved part must still end within the longest timeline.
  numberIn(at, 'timeline start', 0, MAX_TIMELINE_SECONDS - (to - from));
  // Clamps items to the part, drops those left too short, then shifts the rest. With `from` 2,
  // `to` 5 and `at` 10, an item from 1 to 3 becomes 2 to 3, then 10 to 11. The small tolerance
  // keeps items that only rounding makes too short.
  const move = <Timed extends { start: number; end: number }>(items: readonly Timed[]): Timed[] =>
    items
      .map((item) => ({ ...item, start: Math.max(item.start, from), end: Math.min(item.end, to) }))
      .filter(({ start, end }) => end - start >= SHORTEST_SECONDS - 1e-9)
      // In this order, what began at `from` begins exactly at `at`.
      .map((item) => ({ ...item, start: item.start - from + at, end: item.end - from + at }));
  // Words are cut by the same span as their caption, but its text stays whole.
  return move(captions).map((caption) => (caption.words ? { ...caption, words: move(caption.words) } : caption));
}

/**
 * Writes only times and text; appearance, transition, track and word times are lost. Cues are
 * numbered from 1.
 */
export function videoCaptionsSrt(captions: readonly VideoCaption[]): string {
  const blocks = captions.map(
    // An empty line would end the caption.
    ({ start, end, text }, index) =>
      `${index + 1}\n${timeStamp(start)} --> ${timeStamp(end)}\n${text.replaceAll(/\n\s*\n/g, '\n')}`,
  );
  return `${blocks.join('\n\n')}\n`;
}

/**
 * Cues that overlap or are out of order throw, as the result goes through `validateCaptions`.
 */
export function parseVideoSrt(text: string): VideoCaption[] {
  // Carriage returns must go before the split, which looks for blank lines. Empty text splits into
  // one empty block, which the filter drops.
  const blocks = text
    .replace(/^\uFEFF/, '')
    .replaceAll('\r', '')
    .trim()
    .split(/\n\s*\n/)
    .filter(Boolean);
  return validateCaptions(
    blocks.map((block) => {
      const lines = block.split('\n');
      // The cue number is optional, and its value is ignored.
      if (/^\d+$/.test(lines[0]?.trim() ?? '')) lines.shift();
      // `more` catches a second arrow. Settings behind the end time make `secondsOf` throw, since
      // it matches the whole stamp.
      const [start, end, ...more] = (lines.shift() ?? '').split(/\s+-->\s+/);
      if (start === undefined || end === undefined || more.length > 0) throw new TypeError('Invalid subtitle cue');
      return { start: secondsOf(start), end: secondsOf(end), text: lines.join('\n') };
    }),
  );
}

function timeStamp(seconds: number): string {
  // Rounding to whole milliseconds comes first, so that it carries over: 59.9996 becomes 60000 and
  // is written as 00:01:00,000, never as 60 seconds.
  const total = Math.round(seconds * 1_000);
  const part = (value: number, digits = 2): string => String(Math.floor(value)).padStart(digits, '0');
  const [hours, minutes, rest] = [total / 3_600_000, (total / 60_000) % 60, (total / 1_000) % 60];
  return `${part(hours)}:${part(minutes)}:${part(rest)},${part(total % 1_000, 3)}`;
}

function secondsOf(stamp: string): number {
  const [, hours, minutes, seconds, milliseconds] = /^(\d\d):([0-5]\d):([0-5]\d)[,.](\d{3})$/.exec(stamp.trim()) ?? [];
  // A failed match leaves every part undefined, so testing the last one is enough.
  if (milliseconds === undefined) throw new TypeError('Invalid subtitle timestamp');
  const total = (Number(hours) * 60 + Number(minutes)) * 60 + Number(seconds);
  // Adding up in whole milliseconds leaves just one division to round: 00:01:02,500 gives 62500 /
  // 1000 = 62.5.
  return (total * 1_000 + Number(milliseconds)) / 1_000;
}

function defined(given: UnknownRecord): UnknownRecord {
  return isRecord(given) ? Object.fromEntries(Object.entries(given).filter(([, value]) => isGiven(value))) : {};
}

/**
 * Where a new caption goes: to the wanted time, or as near behind it as others leave room. At the very end of the film, where
 * it would never be seen, it goes before that.
 */
export function roomForCaption(
  captions: readonly VideoCaption[],
  wanted: number,
  filmEnd: number,
): { index: number; start: number; end: number } | undefined {
  let start = filmEnd - wanted < SHORTEST_NEW_CAPTION ? Math.max(0, filmEnd - NEW_CAPTION_SECONDS) : wanted;
  let index = 0;
  // Skips each caption that leaves less than half a second before it, and continues from its end.
  // With captions at 0 to 2 and 2.3 to 4, a wanted time of 1 moves to 2, then to 4, and `index` is
  // 2, the place to insert at.
  for (const caption of captions) {
    if (caption.start - start >= SHORTEST_NEW_CAPTION) break;
    start = Math.max(start, caption.end);
    index += 1;
  }
  // Two seconds if there is room, less if the next caption or the film's end comes sooner.
  const end = Math.min(start + NEW_CAPTION_SECONDS, captions[index]?.start ?? filmEnd, filmEnd);
  return end - start < SHORTEST_NEW_CAPTION ? undefined : { index, start, end };
}

/** Moves a caption, or one of its ends, as far as its neighbours leave room. */
export function timeVideoCaption(
  captions: readonly VideoCaption[],
  index: number,
  part: 'start' | 'end' | 'all',
  wanted: number,
): void {
  const caption = captions[index];
  if (!caption) return;
  const before = captions[index - 1]?.end ?? 0;
  const after = captions[index + 1]?.start ?? MAX_TIMELINE_SECONDS;
  const { start, end, words } = caption;
  // The shortest length is applied last, so it wins over the wanted time and the neighbour.
  if (part === 'start') caption.start = Math.min(Math.max(before, wanted), end - SHORTEST_DRAGGED);
  else if (part === 'end') caption.end = Math.max(Math.min(after, wanted), start + SHORTEST_DRAGGED);
  else {
    // Keeps the length. A caption from 2 to 4 with the next at 5, wanted at 4, lands at 3 to 5,
    // and its words move by 1.
    caption.start = Math.max(before, Math.min(wanted, after - (end - start)));
    caption.end = caption.start + (end - start);
    const by = caption.start - start;
    if (words) caption.words = words.map((word) => ({ ...word, start: word.start + by, end: word.end + by }));
    return;
  }
  // They may now lie outside.
  delete caption.words;
}
