/*
 * Rebuilds loosely typed records into the inspector's event and theme types, field by field, so
 * that properties nobody asked for are dropped. Text that is missing or of the wrong type becomes
 * an empty string and long text is cut, but a pick or marker without a usable rectangle is refused
 * whole with null. Colours get no such leniency: a bad theme throws.
 */
import type { BrowserBounds } from '../../../lib/types/browser/browser.ts';
import {
  INSPECTOR_LIMITS,
  type InspectorEvent,
  type InspectorTarget,
  type InspectorTheme,
} from '../../../lib/types/browser/inspector.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { isColour } from '../validation/page-values.ts';

const MAX_PATH_LENGTH = 2_000;

/** What a page's process says is outside input, wherever in it the inspector lives. Null for what is no event. */
export function readInspectorEvent(event: UnknownRecord): InspectorEvent | null {
  const { kind, id, target } = event;
  if (kind === 'closed') return { kind };
  // A pick carries its rectangle inside the target, a marker beside its id. 'closed' has returned
  // by now, since it has none.
  const rect = rectOf(isRecord(target) ? target['rect'] : event['rect']);
  if (!rect) return null;
  if (kind === 'marker' && typeof id === 'string') return { kind, id, rect };
  return kind === 'pick' && isRecord(target) ? { kind, target: { ...targetOf(target), rect } } : null;
}

function targetOf(target: UnknownRecord): Omit<InspectorTarget, 'rect'> {
  const text = (name: string, longest = MAX_PATH_LENGTH): string => {
    const value = target[name];
    return typeof value === 'string' ? value.slice(0, longest) : '';
  };
  const { frame, ancestors } = target;
  // `frame` is left out when it is no string, instead of turning into an empty selector.
  return {
    selector: text('selector'),
    ...(typeof frame === 'string' && { frame: text('frame') }),
    url: text('url', 8_192),
    tag: text('tag', 100),
    text: text('text', INSPECTOR_LIMITS.text),
    html: text('html', INSPECTOR_LIMITS.html),
    ancestors: (Array.isArray(ancestors) ? ancestors : [])
      .slice(0, INSPECTOR_LIMITS.ancestors)
      .map((each) => String(each).slice(0, 200)),
  };
}

function rectOf(value: unknown): BrowserBounds | null {
  const { x, y, width, height } = isRecord(value) ? value : {};
  // NaN and Infinity fail here, while negative numbers pass, as an element scrolled off the top
  // has a negative y.
  const isNumber = (side: unknown): side is number => typeof side === 'number' && Number.isFinite(side);
  return isNumber(x) && isNumber(y) && isNumber(width) && isNumber(height) ? { x, y, width, height } : null;
}

export function validateInspectorTheme(value: unknown): InspectorTheme {
  const { ink, onInk } = isRecord(value) ? value : {};
  if (!isColour(ink) || !isColour(onInk)) throw new TypeError('Inspector colours are invalid');
  return { ink, onInk };
}
