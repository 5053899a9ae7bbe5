/*
 * Turns a Markdown message into numbered segments for speech. One pass over the lines gathers
 * fenced code into a single piece and sends each other line through markup removal, `speakable`
 * and sentence splitting. Sentences are then packed greedily up to a character and a token limit.
 * One that is too long by itself is split at clauses, and a clause that is still too long at
 * words, so the finer cuts are made only where the coarser ones fail.
 */
import type { SpeechSegment } from '../types/speech.ts';
import { speakable } from './speakable.ts';

/** What a synthesis takes at once; it phrases each piece for itself. */
const MAX_SEGMENT_CHARACTERS = 300;
/**
 * An estimate that is checked beside the character limit: 100 digits cost 400 and fit, 101 cost
 * 404 and don't, though they are far below 300 characters.
 */
const MAX_SEGMENT_TOKENS = 400;
const LONG_UNIT_CHARACTERS = 60;
/** A spoken digit is a word. */
const DIGIT_TOKENS_PER_CHAR = 4;
const WIDE_TOKENS_PER_CHAR = 4;
const DEFAULT_TOKENS_PER_CHAR = 1;
/**
 * The lookbehind keeps the separator with the part before it: `src/lib/x` gives `src/`, `lib/` and
 * `x`.
 */
const UNIT_SEPARATOR_AFTER = /(?<=[-/\\_.,:;=&?+|])/;
const UNIT_BREAK_AFTER = /[。！？；，、：]/;
/** Scripts whose one character is a syllable or a word, and pictographs. */
const WIDE: readonly (readonly [from: number, to: number])[] = [
  [0x1100, 0x11ff],
  [0x2e80, 0x9fff],
  [0xa960, 0xa97f],
  [0xac00, 0xd7ff],
  [0xf900, 0xfaff],
  [0xff00, 0xffef],
  [0x1f300, 0x1faff],
  [0x30000, 0x3134f],
];

const HEADING = /^#{1,6}\s+(.*)$/;
/** What begins with a year is a sentence. */
const LIST_ITEM = /^(?:[-+*]|\d{1,3}[.)])\s+(?:\[[ xX]\]\s+)?(.*)$/;
const THEMATIC_BREAK = /^(?:[-*_]\s*){3,}$/;
const TABLE_RULE = /^\|?(?:\s*:?-{2,}:?\s*\|)+\s*(?::?-{2,}:?)?\s*$/;
const SENTENCES = new Intl.Segmenter(undefined, { granularity: 'sentence' });

type Piece = Pick<SpeechSegment, 'text' | 'kind'>;

/** A message in pieces to read aloud one after another: whole sentences wherever they fit. */
export function normalizeSpeechMarkdown(markdown: string, includeCodeBlocks = false): SpeechSegment[] {
  const pieces: Piece[] = [];
  let code: string[] | undefined;
  // `code` is undefined outside a fence and an array, even an empty one, inside it. Flushing
  // therefore has to reset it also when code is not read out, or the prose that follows would be
  // swallowed.
  const flushCode = (): void => {
    const text = includeCodeBlocks && code ? inlineText(code.join(' ')) : '';
    if (text !== '') pieces.push({ text, kind: 'code' });
    code = undefined;
  };
  for (const line of markdown.split(/\r\n?|\n/)) {
    if (line.trimStart().startsWith('```')) {
      if (code) flushCode();
      else code = [];
    } else if (code) code.push(line);
    else pieces.push(...piecesOf(line.trim()));
  }
  if (code) flushCode();
  return pieces.map((piece, index) => ({ id: `segment-${index}`, index, ...piece }));
}

function piecesOf(line: string): Piece[] {
  // Rules have to go before the list pattern is tried: `* * *` would also match as an item with
  // the text `* *`.
  if (line === '' || THEMATIC_BREAK.test(line) || TABLE_RULE.test(line)) return [];
  const heading = HEADING.exec(line)?.[1];
  const item = LIST_ITEM.exec(line)?.[1];
  // The outer bars go first, or they would leave commas at both ends: `| Step | Time |` becomes
  // `Step, Time`.
  const cells = line.startsWith('|') ? line.replaceAll(/^\||\|$/g, '').replaceAll(/\s*\|\s*/g, ', ') : undefined;
  const text = speakable(inlineText(heading ?? item ?? cells ?? line.replace(/^>\s?/, '')));
  if (text === '') return [];
  const kind = heading !== undefined ? 'heading' : item !== undefined ? 'list-item' : 'prose';
  const sentences = sentencesOf(kind === 'prose' ? text : terminated(text));
  return packPieces(sentences, splitSentence).map((segment) => ({ text: segment, kind }));
}

/** What a reader sees of a line. */
function inlineText(text: string): string {
  // The order matters. Images go before links, so that a linked image leaves its description.
  // Addresses in angle brackets and `<br>` go before the other tags, which would otherwise delete
  // the address and join the words on both sides of the break.
  return text
    .replaceAll(/!\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replaceAll(/\[([^\]]+)\](?:\([^)]*\)|\[[^\]]*\])/g, '$1')
    .replaceAll(/<(https?:[^>\s]+)>/g, '$1')
    .replaceAll(/<br *\/?>/gi, ' ')
    .replaceAll(/<\/?[a-zA-Z][^>]*>|\[\^[^\]]+\]/g, '')
    .replaceAll(/(`+)(.+?)\1/g, '$2')
    .replaceAll(/(\*\*\*|\*\*|\*|~~)(?=\S)(.+?)(?<=\S)\1/g, '$2')
    .replaceAll(/(?<![\p{L}\p{N}_])(___|__|_)(?=\S)(.+?)(?<=\S)\1(?![\p{L}\p{N}_])/gu, '$2')
    .replaceAll(/\\([!-/:-@[-`{-~])/g, '$1')
    .trim();
}

/** Without a mark at its end the voice would run on into the next line. */
function terminated(text: string): string {
  // Closing quotes and brackets may follow the mark: `He said "no."` stays as it is, while `Run
  // the tests` gets a full stop.
  return /[:;؛…\p{Sentence_Terminal}]["')\]”’]*$/u.test(text) ? text : `${text}.`;
}

function sentencesOf(text: string): string[] {
  return [...SENTENCES.segment(text)].map(({ segment }) => segment.trim()).filter(Boolean);
}

function splitSentence(sentence: string): string[] {
  // Western marks cut only before white space, so `3,5` stays whole; the full-width ones need no
  // space after them.
  return packPieces(sentence.split(/(?<=[,;:])\s+|(?<=[，；：、])/), (clause) => packUnits(splitUnits(clause)));
}

/** Joins pieces as long as they fit; one that never fits is split further. */
function packPieces(pieces: readonly string[], split: (piece: string) => string[]): string[] {
  const segments: string[] = [];
  let current = '';
  for (const piece of pieces) {
    const joined = current === '' ? piece : `${current} ${piece}`;
    if (fits(joined)) {
      current = joined;
      continue;
    }
    // What has been gathered goes out before the parts of a split piece, or the text would be read
    // out of order.
    if (current !== '') segments.push(current);
    current = fits(piece) ? piece : '';
    if (current === '') segments.push(...split(piece));
  }
  return current === '' ? segments : [...segments, current];
}

function fits(text: string): boolean {
  return text.length <= MAX_SEGMENT_CHARACTERS && tokensOf(text) <= MAX_SEGMENT_TOKENS;
}

function tokensOf(text: string): number {
  let sum = 0;
  // Iterates by code point, so a pictograph made of two UTF-16 units is counted once.
  for (const character of text) sum += charTokens(character.codePointAt(0) ?? 0);
  return sum;
}

function charTokens(codePoint: number): number {
  if (codePoint >= 0x30 && codePoint <= 0x39) return DIGIT_TOKENS_PER_CHAR;
  return WIDE.some(([from, to]) => codePoint >= from && codePoint <= to)
    ? WIDE_TOKENS_PER_CHAR
    : DEFAULT_TOKENS_PER_CHAR;
}

/** Words, and pieces of what is too long to be one. */
function splitUnits(text: string): string[] {
  return text
    .split(/\s+/)
    .filter(Boolean)
    .flatMap((word) => (word.length <= LONG_UNIT_CHARACTERS ? [word] : word.split(UNIT_SEPARATOR_AFTER)))
    .flatMap((unit) => (unit.length <= LONG_UNIT_CHARACTERS ? [unit] : cutUnit(unit)));
}

function cutUnit(unit: string): string[] {
  const runs: string[] = [];
  let run = '';
  for (const character of unit) {
    run += character;
    // A run ends at 60 UTF-16 units or right after a full-width mark. Going by code point keeps
    // surrogate pairs whole, so a run can reach 61.
    if (run.length < LONG_UNIT_CHARACTERS && !UNIT_BREAK_AFTER.test(character)) continue;
    runs.push(run);
    run = '';
  }
  return run === '' ? runs : [...runs, run];
}

function packUnits(units: readonly string[]): string[] {
  const segments: string[] = [];
  let current = '';
  let tokens = 0;
  for (const unit of units) {
    const more = tokensOf(unit);
    // The added ones stand for the joining space. After 60 wide characters `tokens` is 241, so
    // another 40 make 241 + 1 + 160 = 402 and start a new segment.
    const isFull = current.length + 1 + unit.length > MAX_SEGMENT_CHARACTERS || tokens + 1 + more > MAX_SEGMENT_TOKENS;
    if (current !== '' && isFull) {
      segments.push(current);
      current = '';
      tokens = 0;
    }
    current = current === '' ? unit : `${current} ${unit}`;
    // Keeps a running sum, so that the joined text isn't counted again for each unit.
    tokens += more + 1;
  }
  return current === '' ? segments : [...segments, current];
}
