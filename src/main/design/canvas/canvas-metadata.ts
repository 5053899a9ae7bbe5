import { normalizeScreenEntry } from '../../../lib/design/screen-entries.ts';
import type { ScreenCanvasFrame, ScreenCanvasSketch, ScreenFrameState } from '../../../lib/types/design.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';

const MAX_FRAMES = 100;
const MAX_SKETCHES = 24;
const MAX_COLUMNS = 12;
const MAX_SIDE = 10_000;
const MAX_SCROLL = 100_000;
const MAX_WAIT_MS = 5_000;
const MAX_TEXT_LENGTH = 300;
const MAX_URL_PART_LENGTH = 1_000;

/** What a design's `canvas.json` says of its canvas. */
export interface ScreenCanvasMetadata {
  columns: number | null;
  frames: ScreenCanvasFrame[];
  sketches: ScreenCanvasSketch[];
}

/** A field of the wrong kind counts as absent. */
export function readScreenCanvasMetadata(raw: unknown): ScreenCanvasMetadata {
  const metadata: ScreenCanvasMetadata = { columns: null, frames: [], sketches: [] };
  if (!isRecord(raw)) return metadata;
  const { frames, sketches } = metadata;
  for (const item of Array.isArray(raw['frames']) ? raw['frames'].filter(isRecord) : []) {
    const entry = textOf(item['entry']);
    const title = textOf(item['title']);
    const width = numberOf(item['width'], 1, MAX_SIDE);
    const caption = textOf(item['caption']);
    if (entry === null) {
      if (title !== null && sketches.length < MAX_SKETCHES)
        sketches.push({ title, note: textOf(item['note']) ?? caption, width });
    } else if (frames.length < MAX_FRAMES) {
      const height = numberOf(item['height'], 1, MAX_SIDE);
      const state = isRecord(item['state']) ? stateOf(item['state']) : null;
      frames.push({ entry: normalizeScreenEntry(entry), title, caption, width, height, state });
    }
  }
  return { ...metadata, columns: numberOf(raw['columns'], 1, MAX_COLUMNS) };
}

/** Waiting alone brings a screen into no state. */
function stateOf(raw: UnknownRecord): ScreenFrameState | null {
  const wait = numberOf(raw['wait'], 0, Number.MAX_SAFE_INTEGER);
  const state: ScreenFrameState = {
    click: textOf(raw['click']),
    focus: textOf(raw['focus']),
    scroll: numberOf(raw['scroll'], 0, MAX_SCROLL),
    hash: urlPartOf(raw['hash'], '#'),
    search: urlPartOf(raw['search'], '?'),
    wait: null,
  };
  const isState = Object.values(state).some((each) => each !== null);
  return isState ? { ...state, wait: wait === null ? null : Math.min(wait, MAX_WAIT_MS) } : null;
}

function textOf(value: unknown, longest = MAX_TEXT_LENGTH): string | null {
  const text = typeof value === 'string' ? value.trim() : '';
  return text === '' || text.length > longest ? null : text;
}

/** With its mark, whether that was written or not. */
function urlPartOf(value: unknown, mark: '#' | '?'): string | null {
  const text = textOf(value, MAX_URL_PART_LENGTH);
  if (text === null || text === mark) return null;
  return text.startsWith(mark) ? text : mark + text;
}

const numberOf = (value: unknown, least: number, most: number): number | null =>
  typeof value === 'number' && value >= least && value <= most ? Math.round(value) : null;
