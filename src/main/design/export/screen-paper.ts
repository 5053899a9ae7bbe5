import { REMOVE_CONTROLS } from '../../../lib/design/design-controls.ts';
import type { View } from '../../../shell/index.ts';

/** What PDF readers take, in the pixels of a page. */
const LONGEST_PX = 19_200;

/**
 * Answers how large the page is, or null where its CSS names a size of paper. On paper, lengths that follow the window would
 * follow the sheet, so they become what they are now.
 */
const MEASURE = `(() => {
  ${REMOVE_CONTROLS}
  const rulesOf = list => [...list].flatMap(rule => [rule, ...rulesOf(rule.cssRules ?? [])]);
  const rules = [...document.styleSheets].flatMap(sheet => { try { return rulesOf(sheet.cssRules); } catch { return []; } });
  if (rules.some(rule => rule instanceof CSSPageRule && rule.style.getPropertyValue('size'))) return null;
  const [w, h] = [innerWidth / 100, innerHeight / 100];
  const units = { w, h, i: w, b: h, min: Math.min(w, h), max: Math.max(w, h) };
  for (const { style } of [...rules, ...document.querySelectorAll('[style]')]) for (const name of [...style ?? []]) {
    const value = style.getPropertyValue(name);
    const still = value.replace(/([\\d.]+)[sld]?v(min|max|[whib])\\b/g, (_, count, unit) => count * units[unit] + 'px');
    if (still !== value) style.setProperty(name, still, style.getPropertyPriority(name));
  }
  const { scrollWidth, scrollHeight } = document.documentElement;
  // A bar at the side takes none of the sheet.
  return { width: Math.max(innerWidth, scrollWidth), height: scrollHeight };
})()`;

/** As the screen looks, on one sheet of its own size. Where its CSS names a size of paper, as its CSS wants it. */
export async function printScreen(view: View): Promise<Uint8Array> {
  const size = await view.mainFrame.evaluate(MEASURE);
  if (size === null) return view.printToPdf();
  const { width, height } = size as { width: number; height: number };
  return view.printToPdf({ width, height: Math.min(height, LONGEST_PX) });
}
