/*
 * Turns the driver's loosely typed results into checked values: a view of a window, a refusal, or
 * the first text. The readers start from the structured data or the content list and answer
 * undefined when what they need is absent, so callers can try a result as a look and then as a
 * refusal. Optional fields are left out of a view instead of being set to undefined.
 */
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { numberOf, recordOf, textOf } from '../../../lib/wire-readers.ts';

export interface CuaRect {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface CuaElementRow {
  index: number;
  token?: string;
  role: string;
  label: string;
  frame?: CuaRect;
}

/** A window as one look of the driver found it. What it names is of use until the next look at the same window. */
export interface CuaSnapshotView {
  pid: number;
  windowId: number;
  snapshotId: string;
  captureId?: string;
  /**
   * Size of the picture that pixel addresses refer to; without it, coordinates cannot be moved
   * onto another look.
   */
  imageWidth?: number;
  imageHeight?: number;
  bounds?: CuaRect;
  elements: CuaElementRow[];
}

interface CuaRefusal {
  code: string;
  message: string;
}

/** With these the driver refuses what names a window's earlier look. */
export const SUPERSEDED_CODES: ReadonlySet<string> = new Set([
  'stale_element_token',
  'snapshot_id_required',
  'capture_stale',
  'capture_not_found',
  'capture_generation_mismatch',
  'screenshot_context_missing',
]);

export function structuredOf(result: unknown): UnknownRecord | undefined {
  return isRecord(result) ? recordOf(result, 'structuredContent') : undefined;
}

/**
 * Entries that are not records are dropped, and a missing list becomes an empty one, so callers
 * can iterate without a check.
 */
export function contentOf(result: unknown): UnknownRecord[] {
  const content: unknown = isRecord(result) ? result['content'] : undefined;
  return Array.isArray(content) ? content.filter(isRecord) : [];
}

/**
 * Texts of nothing but white space trim to an empty string, which `find(Boolean)` passes over.
 */
export function firstText(result: unknown): string | undefined {
  return contentOf(result)
    .map((part) => (part['type'] === 'text' ? textOf(part, 'text')?.trim() : undefined))
    .find(Boolean);
}

export function rectValue(value: unknown): CuaRect | undefined {
  if (!isRecord(value)) return undefined;
  const [x, y] = [numberOf(value, 'x'), numberOf(value, 'y')];
  // Width and height are read under a long or a short name, so `{ x: 1, y: 1, w: 9, h: 9 }`
  // becomes a full rectangle.
  const [width, height] = [numberOf(value, 'width', 'w'), numberOf(value, 'height', 'h')];
  // Compared with undefined because 0 is a valid coordinate. A rectangle that lacks one of its
  // four numbers is dropped whole.
  return x === undefined || y === undefined || width === undefined || height === undefined
    ? undefined
    : { x, y, width, height };
}

function elementRow(value: unknown): CuaElementRow | undefined {
  if (!isRecord(value)) return undefined;
  const index = numberOf(value, 'element_index');
  // A row without an index could not be addressed, so it is left out; a missing role or label just
  // becomes empty.
  if (index === undefined) return undefined;
  const token = textOf(value, 'element_token');
  const frame = rectValue(value['frame']);
  return {
    index,
    role: textOf(value, 'role') ?? '',
    label: textOf(value, 'label') ?? '',
    ...(token !== undefined && { token }),
    ...(frame && { frame }),
  };
}

/** Undefined for whatever is not a look at a window: a refusal, a list of windows. */
export function cuaSnapshotView(result: unknown): CuaSnapshotView | undefined {
  const structured = structuredOf(result);
  if (!structured) return undefined;
  const [pid, windowId] = [numberOf(structured, 'pid'), numberOf(structured, 'window_id')];
  const snapshotId = textOf(structured, 'snapshot_id');
  // These three names identify a look. A result that lacks one of them is not treated as a look,
  // even if it lists elements.
  if (pid === undefined || windowId === undefined || snapshotId === undefined) return undefined;
  const captureId = textOf(structured, 'capture_id');
  const imageWidth = numberOf(structured, 'screenshot_width');
  const imageHeight = numberOf(structured, 'screenshot_height');
  const bounds = rectValue(structured['window_bounds']);
  const elements: unknown = structured['elements'];
  return {
    pid,
    windowId,
    snapshotId,
    ...(captureId !== undefined && { captureId }),
    ...(imageWidth !== undefined && { imageWidth }),
    ...(imageHeight !== undefined && { imageHeight }),
    ...(bounds && { bounds }),
    elements: Array.isArray(elements) ? elements.flatMap((row: unknown) => elementRow(row) ?? []) : [],
  };
}

/**
 * Looks for the code in the `refusal` record first, then directly in the structured data. The
 * message falls back from there to the first text and at last to the code itself, so it is present
 * whenever a code is.
 */
export function cuaRefusal(result: unknown): CuaRefusal | undefined {
  const structured = structuredOf(result);
  if (!structured) return undefined;
  const refusal = recordOf(structured, 'refusal') ?? {};
  const code = textOf(refusal, 'code') ?? textOf(structured, 'code');
  if (code === undefined) return undefined;
  return { code, message: textOf(refusal, 'message') ?? textOf(structured, 'message') ?? firstText(result) ?? code };
}
