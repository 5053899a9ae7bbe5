import { webOrigin } from '../browser/addresses.ts';

/** Boards and exports take no more pages of a design. */
export const MAX_DESIGN_SCREENS = 24;
/** The generated page that shows all screens of a design; no file of a design is served in its place. */
export const CANVAS_ENTRY = 'canvas.html';
export const CANVAS_PATH = '__tdl/canvas.html';

/** With forward slashes, and nothing in front of the first name. */
export const normalizeScreenEntry = (entry: string): string =>
  entry
    .trim()
    .replaceAll(/[\\/]+/g, '/')
    .replace(/^(\.?\/)+/, '');

export const isCanvasEntry = (entry: string): boolean => {
  const normal = normalizeScreenEntry(entry);
  return normal === CANVAS_ENTRY || normal === CANVAS_PATH;
};

/** A page at the top of a design's folder or one folder below. */
export function isDesignScreenEntry(entry: string): boolean {
  const segments = entry.split('/');
  return (
    segments.length <= 2 &&
    segments.every((segment) => /^[^._\\][^\\]*$/.test(segment)) &&
    /\.html$/i.test(entry) &&
    entry !== CANVAS_ENTRY
  );
}

/** `settings/billing-history.html` is "Settings / Billing History". */
export function designScreenName(entry: string): string {
  const spoken = (segment: string): string =>
    segment
      .replaceAll(/[-_]+/g, ' ')
      .replaceAll(/(^|\s)(\S)/g, (_, gap: string, letter: string) => gap + letter.toUpperCase());
  return entry
    .replace(/\.html$/i, '')
    .split('/')
    .map(spoken)
    .join(' / ');
}

/** Null when the address shows no screen of the design that is served at the origin. */
export function designScreenEntryFromUrl(address: string, origin: string): string | null {
  if (webOrigin(address) === null || webOrigin(address) !== webOrigin(origin)) return null;
  try {
    const path = decodeURIComponent(new URL(address).pathname).slice(1);
    const entry = path === '' || path.endsWith('/') ? `${path}index.html` : path;
    return isDesignScreenEntry(entry) ? entry : null;
  } catch {
    return null;
  }
}
