// Design controls: a page that declares parameters gets a panel in which they can be tried.
import { CONTROLS_PANEL } from '../../../../lib/design/design-controls.ts';
import { isRecord } from '../../../../lib/validation.ts';

/**
 * Text over 16,000 characters or a list of more than 12 items is refused whole, not cut. A select
 * with more than 20 options loses its own line only.
 */
const MAX_MANIFEST_LENGTH = 16_000;
const MAX_ITEMS = 12;
const MAX_OPTIONS = 20;
const UNITS = ['rem', 'em', 'px', '%'];
const PANEL_STYLE = `position:fixed;right:1rem;bottom:1rem;z-index:2147483640;box-sizing:border-box;max-width:22rem;
max-height:40vh;overflow:auto;padding:.75rem;font:14px/1.4 system-ui,sans-serif;border-radius:.5rem;
border:1px solid var(--color-border,GrayText);background:var(--color-surface,Canvas);
color:var(--color-foreground,CanvasText)`;

type Control = HTMLInputElement | HTMLSelectElement;

/**
 * The texts last published, by id, shared by the controls of the panel. It has to stand above the
 * call of `start`: on a page that is already parsed, `start` runs at once and publishing writes
 * here.
 */
const values: Record<string, string> = {};
// The script may stand in the head, and its manifest below it.
if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', start);
else start();

function start(): void {
  // A second run on the same page finds the first panel and does nothing.
  if (!document.querySelector(`[${CONTROLS_PANEL}]`)) build(readManifest());
}

function readManifest(): unknown[] {
  const text = document.querySelector('script[type="application/json"][data-tdl-tweaks]')?.textContent ?? '';
  if (text.length > MAX_MANIFEST_LENGTH) return [];
  try {
    const items: unknown = JSON.parse(text);
    return Array.isArray(items) && items.length <= MAX_ITEMS ? items : [];
  } catch {
    return [];
  }
}

function build(items: readonly unknown[]): void {
  // An item that is malformed costs its own line, and the others still appear.
  const lines = items.flatMap((item) => (isRecord(item) ? (lineOf(item) ?? []) : []));
  if (lines.length === 0) return;
  const panel = document.createElement('aside');
  panel.setAttribute(CONTROLS_PANEL, '');
  panel.setAttribute('aria-label', 'Design controls');
  panel.style.cssText = PANEL_STYLE;
  const details = document.createElement('details');
  details.open = true;
  const summary = document.createElement('summary');
  summary.textContent = 'Design controls';
  details.append(summary, ...lines);
  panel.append(details);
  document.body.append(panel);
}

/**
 * Also publishes the item's starting value, so calling it changes the page before the panel is
 * attached.
 */
function lineOf(item: Record<string, unknown>): HTMLElement | null {
  const { id, label, variable, unit } = item;
  if (typeof id !== 'string' || !/^[A-Za-z][\w-]{0,40}$/.test(id) || typeof label !== 'string') return null;
  if (variable !== undefined && !(typeof variable === 'string' && /^--[A-Za-z][\w-]{0,60}$/.test(variable)))
    return null;
  const control = controlOf(item);
  if (!control) return null;
  const value = item['value'] ?? '';
  // A number becomes its JSON text, so 1.5 is handled as "1.5".
  const own = (typeof value === 'string' ? value : JSON.stringify(value)).slice(0, 200);
  // What the person has tried outlives a reload, until the page's own value changes.
  const kept = keptValues();
  // The page's own value is part of the key: when it goes from 12 to 14, the key ends in `:14` and
  // what was kept under `:12` is no longer read.
  const place = `tdl-tweaks:${location.pathname}:${id}:${own}`;
  control.value = kept?.getItem(place) ?? own;
  // Reads back from the control, which may have corrected what it was given: a range from 0 to 10
  // that is handed 40 holds 10.
  const publish = (): void => {
    values[id] = control.value;
    const suffix = typeof unit === 'string' && UNITS.includes(unit) ? unit : '';
    if (variable) document.documentElement.style.setProperty(variable, control.value + suffix);
    // A copy, so that a listener cannot change the shared record.
    document.dispatchEvent(new CustomEvent('tdl:tweaks', { detail: { ...values } }));
  };
  control.addEventListener('input', () => {
    kept?.setItem(place, control.value);
    publish();
  });
  // Applies the kept or declared value before anyone touches the control.
  publish();
  const line = document.createElement('label');
  line.style.cssText = 'display:flex;align-items:center;justify-content:space-between;gap:.75rem;padding-top:.5rem';
  line.append(label.slice(0, 80), control);
  return line;
}

/** A page without an origin may keep nothing. */
function keptValues(): Storage | undefined {
  try {
    return sessionStorage;
  } catch {
    return undefined;
  }
}

function controlOf({ type, options, min, max, step }: Record<string, unknown>): Control | null {
  if (type === 'select') {
    if (!Array.isArray(options) || options.length > MAX_OPTIONS) return null;
    const select = document.createElement('select');
    for (const option of options)
      if (typeof option === 'string' && option.length <= 100) select.add(new Option(option, option));
    return select;
  }
  if (type !== 'color' && type !== 'range' && type !== 'text') return null;
  const input = document.createElement('input');
  input.type = type;
  if (type !== 'range') return input;
  if (!isFinite(min) || !isFinite(max) || min >= max) return null;
  // The bounds are set before `lineOf` assigns the value. Under the default bounds of 0 to 100, a
  // value of 400 meant for 200 to 600 would first be cut to 100.
  Object.assign(input, { min, max });
  if (isFinite(step) && step > 0) input.step = String(step);
  return input;
}

/**
 * Takes the place of the global function, which would convert the string "5" and accept it.
 */
function isFinite(value: unknown): value is number {
  return Number.isFinite(value);
}
