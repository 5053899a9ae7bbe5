/*
 * Reads which element or pixels a driver call addresses, and fits that address to a look at the
 * window. The tool table says what an address may consist of, and both grounding and re-anchoring
 * start from the reading made with it. Grounding checks the address against the remembered look
 * and adds that look's names. Re-anchoring carries an address from an older look to a newer one,
 * or answers with a refusal text. No state is kept here: the looks come in as arguments, and the
 * given input is not changed.
 */
import type { UnknownRecord } from '../../../lib/validation.ts';
import { numberOf, textOf } from '../../../lib/wire-readers.ts';
import type { CuaElementRow, CuaSnapshotView } from './snapshot-view.ts';

interface CuaAddressing {
  /** It can act on an element. */
  element: boolean;
  /** The fields of an address in the screenshot. */
  pixels: readonly string[];
  /** It takes the picture that an address was read from. */
  capture: boolean;
  /** `implicit`: it only works on the last picture that its own session took. */
  session: 'labelled' | 'implicit';
}

const POINT = ['x', 'y'];
const ON_ELEMENT = { element: true, pixels: POINT, capture: false, session: 'labelled' } as const;

/** The driver's tools that act on what a look at a window has shown. */
const CUA_ADDRESSING: Readonly<Record<string, CuaAddressing>> = {
  click: { ...ON_ELEMENT, capture: true },
  double_click: ON_ELEMENT,
  right_click: ON_ELEMENT,
  scroll: ON_ELEMENT,
  type_text: ON_ELEMENT,
  press_key: ON_ELEMENT,
  set_value: { ...ON_ELEMENT, pixels: [] },
  drag: { element: false, pixels: ['from_x', 'from_y', 'to_x', 'to_y'], capture: false, session: 'labelled' },
  zoom: { element: false, pixels: ['x1', 'y1', 'x2', 'y2'], capture: false, session: 'implicit' },
};

/**
 * Splits a token into its snapshot and its index: `s00000001:1` gives `s00000001` and `1`. Another
 * shape yields neither, so such a token addresses nothing by itself.
 */
const ELEMENT_TOKEN_PATTERN = /^(s[0-9a-f]{8}):(\d+)$/;
/**
 * Decides by a field's name whether width or height scales it: `x`, `from_x` and `x2` match, while
 * `y`, `to_y` and `y1` do not.
 */
const IS_HORIZONTAL = /(?:^|_)x\d*$/;

export interface CuaActionReference {
  operation: string;
  pid?: number;
  windowId?: number;
  elementIndex?: number;
  /**
   * True when the call has no element index and holds a number for each pixel field of its tool.
   */
  pixels: boolean;
  snapshotId?: string;
  capture: boolean;
  session: CuaAddressing['session'];
}

type CuaGrounding =
  | { kind: 'grounded'; input: UnknownRecord }
  | { kind: 'ungrounded'; reason: 'not-addressed' | 'no-snapshot' | 'foreign-snapshot' | 'unknown-element' };

type CuaReanchorResult = { input: UnknownRecord } | { refusal: string };

/** Undefined when the call acts on nothing that a look at a window has shown. */
export function cuaActionReference(operation: string, input: UnknownRecord): CuaActionReference | undefined {
  // The own-property check keeps an operation named like an inherited member, such as
  // `constructor`, from finding a row.
  const row = Object.hasOwn(CUA_ADDRESSING, operation) ? CUA_ADDRESSING[operation] : undefined;
  // Coordinates on the desktop do not refer to a window's picture, so there is no look to check
  // them against.
  if (!row || input['scope'] === 'desktop') return undefined;
  const [, tokenSnapshot, tokenIndex] = ELEMENT_TOKEN_PATTERN.exec(textOf(input, 'element_token') ?? '') ?? [];
  // An explicit `element_index` wins over the index inside the token. Tools that cannot act on an
  // element ignore both.
  const elementIndex = row.element
    ? (numberOf(input, 'element_index') ?? (tokenIndex === undefined ? undefined : Number(tokenIndex)))
    : undefined;
  // An element takes precedence over coordinates. The length check matters because `every` on an
  // empty list is true, which would make a `set_value` without an element count as a pixel
  // address.
  const pixels =
    elementIndex === undefined &&
    row.pixels.length > 0 &&
    row.pixels.every((field) => numberOf(input, field) !== undefined);
  if (elementIndex === undefined && !pixels) return undefined;
  const [pid, windowId] = [numberOf(input, 'pid'), numberOf(input, 'window_id')];
  // A token names its snapshot too, so a call with a token alone can still be recognised as
  // belonging to another look.
  const snapshotId = textOf(input, 'snapshot_id') ?? tokenSnapshot;
  return {
    operation,
    pixels,
    capture: row.capture,
    session: row.session,
    ...(pid !== undefined && { pid }),
    ...(windowId !== undefined && { windowId }),
    ...(elementIndex !== undefined && { elementIndex }),
    ...(snapshotId !== undefined && { snapshotId }),
  };
}

/** Completes a call with the names that the driver asks for, from the look that its address was read from. */
export function groundCuaAction(
  operation: string,
  input: UnknownRecord,
  remembered: CuaSnapshotView | undefined,
): CuaGrounding {
  const reference = cuaActionReference(operation, input);
  if (!reference) return { kind: 'ungrounded', reason: 'not-addressed' };
  // A pid or window that the call leaves out counts as matching, so `{ pid: 7, element_index: 1 }`
  // can be completed from the remembered look. One that is named has to agree.
  const isOfCall =
    remembered &&
    (reference.pid === undefined || reference.pid === remembered.pid) &&
    (reference.windowId === undefined || reference.windowId === remembered.windowId);
  if (!isOfCall) return { kind: 'ungrounded', reason: 'no-snapshot' };
  if (reference.snapshotId !== undefined && reference.snapshotId !== remembered.snapshotId)
    return { kind: 'ungrounded', reason: 'foreign-snapshot' };
  const { pid, windowId: window_id, captureId: capture_id } = remembered;
  if (reference.elementIndex !== undefined) {
    // Rows are found by their own index, not by their position in the array, since rows without an
    // index were dropped when the look was read.
    const row = remembered.elements.find(({ index }) => index === reference.elementIndex);
    if (!row) return { kind: 'ungrounded', reason: 'unknown-element' };
    return { kind: 'grounded', input: { ...input, pid, window_id, ...elementHandles(remembered, row) } };
  }
  // For pixels, names are added just where the tool takes a capture and the look has one. Other
  // pixel calls go on with the input as it came.
  return {
    kind: 'grounded',
    input: reference.capture && capture_id !== undefined ? { ...input, pid, window_id, capture_id } : input,
  };
}

export function foreignSnapshotAdvice(
  reference: CuaActionReference | undefined,
  remembered: CuaSnapshotView | undefined,
): string {
  const held = remembered
    ? `the current snapshot is ${remembered.snapshotId}`
    : 'the gateway holds no snapshot for this window';
  return `The snapshot this call named (${reference?.snapshotId ?? 'none'}) is not one the gateway handed out for this window (${held}), so the element it referred to cannot be checked. Take a new get_window_state, or repeat the call without snapshot_id or element_token to address the element by element_index in the current snapshot.`;
}

/** Moves an address onto a newer look at the same window: an element only if it provably is the same one. */
export function reanchorCuaAction(
  operation: string,
  input: UnknownRecord,
  from: CuaSnapshotView | undefined,
  to: CuaSnapshotView | undefined,
): CuaReanchorResult {
  const reference = cuaActionReference(operation, input);
  if (!reference || !from || !to)
    return { refusal: 'The window snapshot this action addressed is no longer available; take a new snapshot.' };
  if (from.pid !== to.pid || from.windowId !== to.windowId)
    return { refusal: 'The action addressed a window the refreshed snapshot does not cover; take a new snapshot.' };
  // Spread after the input below, so the window of the newer look replaces what the call said, or
  // fills in what it left out.
  const window = { pid: to.pid, window_id: to.windowId };
  const { elementIndex } = reference;
  if (elementIndex !== undefined) {
    // The index means a row of the older look. Its role, label and frame are what the newer look
    // is compared with.
    const recorded = from.elements.find(({ index }) => index === elementIndex);
    if (!recorded)
      return {
        refusal: `The gateway has no record of element [${elementIndex}] in this window; take a new snapshot and act again.`,
      };
    // The same index counts when role and label agree, even if the frame has moved. Otherwise the
    // element is looked for by its frame: a button that went from index 1 to 2 because a row came
    // before it is still found at its old place.
    const landed = to.elements.find((row) => row.index === elementIndex && isAlike(row, recorded));
    const row = landed ?? uniqueFrameMatch(to, recorded);
    if (!row)
      return {
        refusal: `Element [${elementIndex}] "${recorded.label}" (${recorded.role}) is no longer at its recorded place in the refreshed snapshot, so the action was not performed. Take a new snapshot and choose the element again.`,
      };
    return { input: { ...input, ...window, ...elementHandles(to, row) } };
  }
  const moved: Record<string, number> = {};
  for (const field of CUA_ADDRESSING[operation]?.pixels ?? []) {
    const value = numberOf(input, field);
    if (value === undefined) return { refusal: 'The action is missing a pixel coordinate; nothing was performed.' };
    const [before, after] = IS_HORIZONTAL.test(field)
      ? [from.imageWidth, to.imageWidth]
      : [from.imageHeight, to.imageHeight];
    // Zero is refused along with a missing size: as the old size it would divide by zero, and as
    // the new one it would send each coordinate to 0.
    if (!before || !after)
      return {
        refusal:
          'The screenshot this action addressed did not state its size, so its coordinates cannot be moved onto a fresh one. Take a new snapshot and act again.',
      };
    // Scales with the picture: x 40 in a picture 100 wide becomes 40 * 50 / 100 = 20 in one 50
    // wide.
    moved[field] = (value * after) / before;
  }
  const capture = reference.capture && to.captureId !== undefined && { capture_id: to.captureId };
  return { input: { ...input, ...window, ...moved, ...capture } };
}

/**
 * Index, token and snapshot are taken from one look, so the names in a call cannot contradict each
 * other.
 */
function elementHandles({ snapshotId }: CuaSnapshotView, { index, token }: CuaElementRow): UnknownRecord {
  return { element_index: index, ...(token !== undefined && { element_token: token }), snapshot_id: snapshotId };
}

const isAlike = (left: CuaElementRow, right: CuaElementRow): boolean =>
  left.role === right.role && left.label === right.label;

/**
 * Answers a row when exactly one has the same role, label and frame. Two equal rows at the same
 * place give undefined, as does a recorded element without a frame, because either would make the
 * choice a guess.
 */
function uniqueFrameMatch({ elements }: CuaSnapshotView, recorded: CuaElementRow): CuaElementRow | undefined {
  const { frame } = recorded;
  if (!frame) return undefined;
  const matches = elements.filter(
    (row) =>
      isAlike(row, recorded) &&
      row.frame?.x === frame.x &&
      row.frame.y === frame.y &&
      row.frame.width === frame.width &&
      row.frame.height === frame.height,
  );
  return matches.length === 1 ? matches[0] : undefined;
}
