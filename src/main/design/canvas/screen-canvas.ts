import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import {
  CANVAS_PATH,
  designScreenName,
  isCanvasEntry,
  MAX_DESIGN_SCREENS,
  normalizeScreenEntry,
} from '../../../lib/design/screen-entries.ts';
import { errorText } from '../../../lib/error-text.ts';
import type {
  DesignScreen,
  ScreenCanvasFrame,
  ScreenCanvasPlan,
  ScreenCanvasState,
} from '../../../lib/types/design.ts';
import { readPlainText } from '../../base/read-plain-file.ts';
import { listAllDesignScreens } from '../screens.ts';
import { readScreenCanvasMetadata, type ScreenCanvasMetadata } from './canvas-metadata.ts';

const DEFAULT_COLUMNS = 2;
const MAX_STATES_PER_SCREEN = 6;
const DISCOVERED_STATE_WAIT_MS = 500;
const MAX_REMEMBERED_FOLDERS = 64;

/** A control of a screen that opens something, as found in the running page. */
export interface DiscoveredScreenState {
  entry: string;
  click: string;
  title: string | null;
}

export interface ScreenCanvas {
  plan: ScreenCanvasPlan;
  metadataError: string | null;
  /** When the canvas last changed: the newest time of the screens and of `canvas.json`. */
  stamp: number;
}

/** By folder, the one read longest ago first. */
const discovered = new Map<string, { stamp: number; states: readonly DiscoveredScreenState[] }>();

/** The canvas is made from the folder each time, so it is never behind its design. */
export async function readScreenCanvas({
  folderAbsolute,
  screens,
}: {
  folderAbsolute: string;
  /** All that the design has. Spares reading the folder again. */
  screens?: readonly DesignScreen[];
}): Promise<ScreenCanvas> {
  const listed = screens ?? (await listAllDesignScreens(folderAbsolute));
  const { metadata, metadataError, changedAt } = await readMetadataFile(join(folderAbsolute, 'canvas.json'));
  const stamp = Math.max(changedAt, ...listed.map(({ updatedAt }) => updatedAt));
  const known = discovered.get(folderAbsolute);
  const plan = planScreenCanvas({ screens: listed, metadata });
  return { plan: withDiscoveredStates(plan, known?.stamp === stamp ? known.states : []), metadataError, stamp };
}

async function readMetadataFile(
  path: string,
): Promise<{ metadata: ScreenCanvasMetadata; metadataError: string | null; changedAt: number }> {
  const file = await Promise.all([stat(path), readPlainText(path)]).catch(() => null);
  if (!file) return { metadata: readScreenCanvasMetadata(null), metadataError: null, changedAt: 0 };
  const [{ mtimeMs }, text] = file;
  const changedAt = Math.round(mtimeMs);
  try {
    return { metadata: readScreenCanvasMetadata(JSON.parse(text)), metadataError: null, changedAt };
  } catch (error) {
    const metadataError = errorText(error) || 'It could not be read.';
    return { metadata: readScreenCanvasMetadata(null), metadataError, changedAt };
  }
}

/** The states found in a folder's screens as they were at the stamp. */
export function rememberScreenStates(
  folderAbsolute: string,
  stamp: number,
  states: readonly DiscoveredScreenState[],
): void {
  discovered.delete(folderAbsolute);
  discovered.set(folderAbsolute, { stamp, states });
  const [oldest] = discovered.keys();
  if (discovered.size > MAX_REMEMBERED_FOLDERS && oldest !== undefined) discovered.delete(oldest);
}

export function hasScreenStates(folderAbsolute: string, stamp: number): boolean {
  return discovered.get(folderAbsolute)?.stamp === stamp;
}

/** Declared frames come first, in their order, and the other screens follow while there is room. */
export function planScreenCanvas({
  screens,
  metadata,
}: {
  screens: readonly Pick<DesignScreen, 'entry' | 'name'>[];
  metadata: ScreenCanvasMetadata;
}): ScreenCanvasPlan {
  const names = new Map<string, string>();
  for (const { entry, name } of screens) {
    const key = normalizeScreenEntry(entry);
    if (key !== '' && !isCanvasEntry(key) && !names.has(key)) names.set(key, name);
  }
  const declared = metadata.frames.flatMap(({ entry }) => (names.has(entry) ? entry : []));
  const shown = new Set([...new Set([...declared, ...names.keys()])].slice(0, MAX_DESIGN_SCREENS));
  const framed = new Set(declared);
  const others = [...names].flatMap(([entry, name]): ScreenCanvasFrame[] =>
    framed.has(entry) || !shown.has(entry)
      ? []
      : [{ entry, title: name || designScreenName(entry), caption: null, width: null, height: null, state: null }],
  );
  return {
    columns: metadata.columns ?? DEFAULT_COLUMNS,
    frames: [...metadata.frames.filter(({ entry }) => shown.has(entry)), ...others],
    sketches: metadata.sketches,
    orphanFrames: metadata.frames.flatMap(({ entry }) => (entry === '' || names.has(entry) ? [] : entry)),
  };
}

/** Each screen is followed by what its controls open, unless the design frames that itself. */
export function withDiscoveredStates(
  plan: ScreenCanvasPlan,
  states: readonly DiscoveredScreenState[],
): ScreenCanvasPlan {
  const known = new Set(plan.frames.flatMap(({ entry, state }) => (state?.click ? `${entry}\0${state.click}` : [])));
  const kept = new Map<string, DiscoveredScreenState[]>();
  for (const state of states) {
    const entry = normalizeScreenEntry(state.entry);
    const key = `${entry}\0${state.click}`;
    if (entry === '' || state.click.trim() === '' || known.has(key)) continue;
    known.add(key);
    const own = kept.getOrInsertComputed(entry, () => []);
    if (own.length < MAX_STATES_PER_SCREEN) own.push(state);
  }
  const framesOf = (frame: ScreenCanvasFrame): ScreenCanvasFrame[] => [
    frame,
    ...(kept.get(frame.entry) ?? []).map(({ click, title }) => ({
      ...frame,
      title: title ?? frame.title,
      state: { click, focus: null, scroll: null, hash: null, search: null, wait: DISCOVERED_STATE_WAIT_MS },
    })),
  ];
  return kept.size === 0 ? plan : { ...plan, frames: plan.frames.flatMap(framesOf) };
}

/** The canvas as the first of a design's screens. */
export const screenCanvasScreen = ({ stamp }: Pick<ScreenCanvas, 'stamp'>): DesignScreen => ({
  entry: CANVAS_PATH,
  name: 'Canvas',
  updatedAt: stamp,
});

export const screenCanvasStateOf = (
  { plan, metadataError }: Pick<ScreenCanvas, 'plan' | 'metadataError'>,
  directory: string,
): ScreenCanvasState => ({ ...plan, directory, metadataError });
