/*
 * Draws the caption that belongs to a moment onto a canvas, and measures the box a caption fills.
 * Both use the same layout, which picks the font and breaks the words into lines, so the box
 * matches the drawn background when no transition shifts it. Drawing then looks up the caption by
 * time, works out how far its transition has come, and places the words of each line from left to
 * right, whatever their language's direction. The context's state is saved before and restored
 * after.
 */
import type {
  VideoCaption,
  VideoCaptionAppearance,
  VideoCaptionWord,
  VideoEditRect,
  VideoStudioDocument,
} from '../../../../lib/types/video.ts';
import { DEFAULT_CAPTION_APPEARANCE } from '../../../../lib/video/captions.ts';
import { FONT_STACKS } from '../../../../lib/video/fonts.ts';
import { clamp, trackOf } from './clip-time.ts';

const SPOKEN = '#facc15';
const FIRST_LETTER = /\p{L}/u;
const RIGHT_TO_LEFT = /[\p{Script=Arabic}\p{Script=Hebrew}\p{Script=Syriac}\p{Script=Thaana}\p{Script=Nko}]/u;

type PlacedWord = VideoCaptionWord & { width: number };
type DirectedWord = PlacedWord & { direction: CanvasDirection };

interface Layout {
  appearance: VideoCaptionAppearance;
  lines: { words: PlacedWord[]; width: number }[];
  lineHeight: number;
  /** The middle of the first line. */
  top: number;
  space: number;
}

export function captionAppearance(studio: VideoStudioDocument, caption: VideoCaption): VideoCaptionAppearance {
  // Later spreads win: the caption's own settings go over the document's, and those over the
  // defaults.
  return { ...DEFAULT_CAPTION_APPEARANCE, ...studio.captionAppearance, ...caption.appearance };
}

/** Sets the context's font. */
function captionLayout(
  context: CanvasRenderingContext2D,
  studio: VideoStudioDocument,
  caption: VideoCaption,
  width: number,
  height: number,
): Layout {
  const appearance = captionAppearance(studio, caption);
  const stack = FONT_STACKS[appearance.font] ?? FONT_STACKS['system'];
  // The size is a fraction of the frame's height: 0.05 of 1080 gives 54px. It must be set before
  // the first `measureText`, which measures with the current font.
  context.font = `${appearance.weight} ${height * appearance.size}px ${stack}`;
  const { start, end } = caption;
  // Words without times of their own get the caption's whole span, so all of them count as spoken
  // together.
  const words = caption.words?.length
    ? caption.words
    : caption.text
        .split(/\s+/)
        .filter(Boolean)
        .map((text) => ({ text, start, end }));
  const space = context.measureText(' ').width;
  const most = width * appearance.width;
  const lines: Layout['lines'] = [];
  for (const word of words) {
    const wide = context.measureText(word.text).width;
    let line = lines.at(-1);
    // `line.width` includes a space after each word. With a limit of 100, a space of 10 and three
    // words of 40, the second fits at 50 + 40 = 90, and the third would reach 140 and starts a new
    // line. A word wider than the limit stands on a line alone.
    if (!line || (line.words.length > 0 && line.width + wide > most)) {
      line = { words: [], width: 0 };
      lines.push(line);
    }
    line.words.push({ ...word, width: wide });
    line.width += wide + space;
  }
  const lineHeight = height * appearance.size * 1.4;
  // `appearance.y` places the middle of the last line, so further lines grow upwards. At height
  // 1000, y 0.9 and a line height of 70, three lines start at 900 - 140 = 760.
  return { appearance, lines, lineHeight, top: height * appearance.y - (lines.length - 1) * lineHeight, space };
}

/** In fractions of the frame. */
export function captionBounds(
  context: CanvasRenderingContext2D,
  studio: VideoStudioDocument,
  index: number,
  width: number,
  height: number,
): VideoEditRect | null {
  const caption = studio.captions[index];
  if (!caption) return null;
  context.save();
  const { appearance, lines, lineHeight, top } = captionLayout(context, studio, caption, width, height);
  context.restore();
  // The box reaches 0.7 of a line above the first middle and below the last, which makes the
  // number of lines plus 0.4 in height.
  return {
    x: appearance.x - appearance.width / 2,
    y: (top - 0.7 * lineHeight) / height,
    width: appearance.width,
    height: ((lines.length + 0.4) * lineHeight) / height,
  };
}

export function drawCaptions(
  context: CanvasRenderingContext2D,
  studio: VideoStudioDocument,
  seconds: number,
  width: number,
  height: number,
): void {
  const { captionStyle, edit } = studio;
  const caption = captionStyle === 'none' ? undefined : captionAt(studio.captions, seconds);
  if (!caption || trackOf(edit, caption.trackId)?.hidden === true) return;
  const { kind, duration } = caption.transition ?? studio.captionTransition ?? { kind: 'cut', duration: 0 };
  // The lower limit keeps a transition of no length from dividing by zero.
  const part = (passed: number): number => clamp(passed / Math.max(0.001, duration), 0, 1);
  // The smaller of the way in and the way out counts. For a caption from 2 to 5 with a transition
  // of 0.5, second 2.1 gives 0.2 and second 4.75 gives 0.5.
  const shown = kind === 'cut' ? 1 : Math.min(part(seconds - caption.start), part(caption.end - seconds));
  if (shown === 0) return;

  context.save();
  // Starts 2% of the height lower and moves up to its place: at 0.2 shown on 1080 it is still
  // about 17px below.
  if (kind === 'rise') context.translate(0, (1 - shown) * height * 0.02);
  const { appearance, lines, lineHeight, top, space } = captionLayout(context, studio, caption, width, height);
  context.textAlign = 'center';
  context.textBaseline = 'middle';
  context.globalAlpha = appearance.backgroundOpacity * shown;
  context.fillStyle = appearance.background;
  context.fillRect(
    width * (appearance.x - appearance.width / 2),
    top - 0.7 * lineHeight,
    width * appearance.width,
    (lines.length + 0.4) * lineHeight,
  );
  context.globalAlpha = shown;
  lines.forEach((line, row) => {
    const middle = top + row * lineHeight;
    // The space after the last word is taken off before centring. Two words of 40 with a space of
    // 10 make a width of 100, of which 90 is visible, so the line starts 45 left of the centre.
    let left = width * appearance.x - (line.width - space) / 2;
    for (const word of fromTheLeft(line.words, isRightToLeft(caption.text))) {
      drawWord(context, word, left + word.width / 2, middle, {
        isSpoken: word.start <= seconds && seconds < word.end,
        wasSpoken: word.end <= seconds,
        style: captionStyle,
        colour: appearance.color,
        lineHeight,
        most: 0.8 * width,
      });
      left += word.width + space;
    }
  });
  context.restore();
}

/** By its first letter; undefined without any. */
function isRightToLeft(text: string): boolean | undefined {
  const [letter] = FIRST_LETTER.exec(text) ?? [];
  return letter === undefined ? undefined : RIGHT_TO_LEFT.test(letter);
}

/** Arabic and Hebrew run from the right, with words of other languages between them that don't. */
function fromTheLeft(words: readonly PlacedWord[], isReversed = false): DirectedWord[] {
  // Neighbouring words of one direction form a run. A number with no word before it takes the
  // caption's direction.
  const runs: { isReversed: boolean; words: DirectedWord[] }[] = [];
  for (const each of words) {
    const run = runs.at(-1);
    // A number goes with the words before it.
    const own = isRightToLeft(each.text) ?? run?.isReversed ?? isReversed;
    const word: DirectedWord = { ...each, direction: own ? 'rtl' : 'ltr' };
    if (run?.isReversed === own) run.words.push(word);
    else runs.push({ isReversed: own, words: [word] });
  }
  // Words are turned round within right-to-left runs, then the runs themselves if the caption
  // reads from the right. In an Arabic caption with "New York 2027" in the middle, the outer runs
  // change sides while those three words keep their order.
  const placed = runs.map((run) => (run.isReversed ? run.words.toReversed() : run.words));
  return (isReversed ? placed.toReversed() : placed).flat();
}

interface WordLook {
  isSpoken: boolean;
  wasSpoken: boolean;
  style: VideoStudioDocument['captionStyle'];
  colour: string;
  lineHeight: number;
  most: number;
}

function drawWord(
  context: CanvasRenderingContext2D,
  { text, width, direction }: DirectedWord,
  x: number,
  y: number,
  { isSpoken, wasSpoken, style, colour, lineHeight, most }: WordLook,
): void {
  if (style === 'highlight' && isSpoken) {
    // Half the word plus a margin of 0.2 of a line on each side.
    const reach = width / 2 + 0.2 * lineHeight;
    context.fillStyle = SPOKEN;
    context.fillRect(x - reach, y - 0.42 * lineHeight, 2 * reach, 0.84 * lineHeight);
    context.fillStyle = '#111111';
  } else if (style === 'karaoke') context.fillStyle = isSpoken || wasSpoken ? SPOKEN : 'rgba(255,255,255,0.4)';
  else context.fillStyle = colour;
  // Moving the origin to the word's middle lets the scale below enlarge it around that point,
  // without pushing its neighbours.
  context.save();
  context.translate(x, y);
  // On which side of the word its comma stands.
  context.direction = direction;
  if (style === 'karaoke' && isSpoken) context.scale(1.12, 1.12);
  // A word wider than `most` is squeezed to fit.
  context.fillText(text, 0, 0, most);
  context.restore();
}

/** They are in the order of time, and never two at once. */
function captionAt(captions: readonly VideoCaption[], seconds: number): VideoCaption | undefined {
  // Halves the range until `from` is the first caption that ends after `seconds`. The start is
  // included and the end is not: with captions 0 to 2 and 3 to 5, second 2 finds the later one,
  // which has not begun, so the answer is undefined.
  let [from, to] = [0, captions.length];
  while (from < to) {
    const middle = (from + to) >> 1;
    if ((captions[middle]?.end ?? 0) <= seconds) from = middle + 1;
    else to = middle;
  }
  const found = captions[from];
  return found && found.start <= seconds ? found : undefined;
}
