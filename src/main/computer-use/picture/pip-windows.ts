/*
 * Turns the driver's loosely typed answers into windows, pictures and failure texts, and does the
 * arithmetic on them without keeping any state. Malformed input yields an empty list or undefined
 * instead of an exception of its own, so callers decide what a miss means. Listed windows go
 * through ranking to choose a target; the bounds read from the list or the picture then place the
 * cursor in the frame.
 */
import { isRecord } from '../../../lib/validation.ts';
import { numberOf, textOf } from '../../../lib/wire-readers.ts';
import { contentOf, type CuaRect, firstText, rectValue, structuredOf } from '../addressing/snapshot-view.ts';

/**
 * Counted without the three dots, so a shortened text has 243 characters.
 */
const MAX_FAILURE_LENGTH = 240;

/** A window as the driver lists it. */
export interface PipWindow {
  windowId: number;
  appName?: string;
  title?: string;
  /**
   * Only an explicit `false` counts as off screen when ranking; absent means unknown.
   */
  isOnScreen?: boolean;
  onCurrentSpace?: boolean | null;
  /**
   * Higher is nearer the front; an absent one ranks as -1.
   */
  zIndex?: number;
  /** In points of the screen. */
  bounds?: CuaRect;
}

export interface PipImage {
  dataUrl: string;
  /**
   * 0 where the driver gave no size; `projectCursor` then returns undefined.
   */
  width: number;
  height: number;
  bounds?: CuaRect;
}

export function extractWindows(answer: unknown): PipWindow[] {
  const listed: unknown = structuredOf(answer)?.['windows'];
  if (!Array.isArray(listed)) return [];
  // An entry without a numeric id is skipped, since no later call could name it. Other unreadable
  // fields are merely left out.
  return listed.filter(isRecord).flatMap((entry): PipWindow[] => {
    const windowId = numberOf(entry, 'window_id');
    if (windowId === undefined) return [];
    const [appName, title, zIndex] = [textOf(entry, 'app_name'), textOf(entry, 'title'), numberOf(entry, 'z_index')];
    const { is_on_screen: isOnScreen, on_current_space: onCurrentSpace } = entry;
    const bounds = extractBounds(entry['bounds']);
    return [
      {
        windowId,
        ...(appName !== undefined && { appName }),
        ...(title !== undefined && { title }),
        ...(typeof isOnScreen === 'boolean' && { isOnScreen }),
        ...((typeof onCurrentSpace === 'boolean' || onCurrentSpace === null) && { onCurrentSpace }),
        ...(zIndex !== undefined && { zIndex }),
        ...(bounds && { bounds }),
      },
    ];
  });
}

/** The frontmost first; windows that are not on the screen only when there are no others. */
export function rankWindows(windows: readonly PipWindow[]): PipWindow[] {
  const shown = windows.filter(({ isOnScreen }) => isOnScreen !== false);
  // `toSorted` copies, which matters because the service passes in the list that it caches.
  return (shown.length > 0 ? shown : windows).toSorted(
    (left, right) =>
      (right.zIndex ?? -1) - (left.zIndex ?? -1) ||
      Number(left.isOnScreen === true) - Number(right.isOnScreen === true),
  );
}

/**
 * An empty rectangle is dropped because `projectCursor` divides by its width and height.
 */
function extractBounds(value: unknown): CuaRect | undefined {
  const rect = rectValue(value);
  return rect && rect.width > 0 && rect.height > 0 ? rect : undefined;
}

export function extractImage(answer: unknown): PipImage | undefined {
  const part = contentOf(answer).find(({ type, data }) => type === 'image' && typeof data === 'string' && data !== '');
  if (!part) return undefined;
  const structured = structuredOf(answer) ?? {};
  const bounds = extractBounds(structured['window_bounds']);
  return {
    dataUrl: `data:${textOf(part, 'mimeType') ?? 'image/png'};base64,${textOf(part, 'data')}`,
    width: numberOf(structured, 'screenshot_width') ?? 0,
    height: numberOf(structured, 'screenshot_height') ?? 0,
    ...(bounds && { bounds }),
  };
}

/** A point of the screen in pixels of a window's picture; one outside the window sits on its edge. */
export function projectCursor(
  point: { x: number; y: number },
  bounds: CuaRect | undefined,
  { width, height }: { width: number; height: number },
): { x: number; y: number } | undefined {
  // Written as a negation so that a NaN size is refused too.
  if (!bounds || !(width > 0 && height > 0)) return undefined;
  // For example, x 150 in a window at 100 that is 200 wide lies a quarter in: pixel 320 of 1,280.
  const x = ((point.x - bounds.x) / bounds.width) * width;
  const y = ((point.y - bounds.y) / bounds.height) * height;
  if (!Number.isFinite(x) || !Number.isFinite(y)) return undefined;
  return { x: Math.min(Math.max(x, 0), width), y: Math.min(Math.max(y, 0), height) };
}

/** Why an answer holds no picture, in the driver's words. */
export function failureText(answer: unknown): string | undefined {
  const text = firstText(answer);
  return text !== undefined && text.length > MAX_FAILURE_LENGTH ? `${text.slice(0, MAX_FAILURE_LENGTH)}...` : text;
}
