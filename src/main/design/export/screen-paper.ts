import type { View } from '../../../shell/index.ts';
import { SETTLED } from '../pictures/page-photographer.ts';

/** What PDF readers take, in the pixels of a page. */
const LONGEST_PX = 19_200;
const MOST_LOOKS = 4;

/** Rounded down, the last element would go to a sheet of its own. */
const PAGE_HEIGHT = `Math.max(
  document.documentElement.scrollHeight,
  Math.ceil(document.documentElement.getBoundingClientRect().height),
)`;

/**
 * Answers how large the page is, or null where its CSS names a size of paper. Lengths that follow the window would follow the
 * sheet, and make it longer and longer, so they become what they are now.
 */
const MEASURE = `(() => {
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
  const root = document.documentElement;
  if (String(root.computedStyleMap().get('height')).includes('%'))
    root.style.setProperty('height', root.getBoundingClientRect().height + 'px', 'important');
  // Scripts go by it as well.
  Object.defineProperty(window, 'innerHeight', { value: innerHeight });
  // A bar at the side would take some of the width.
  root.style.setProperty('scrollbar-width', 'none', 'important');
  return { width: Math.max(innerWidth, root.scrollWidth), height: ${PAGE_HEIGHT} };
})()`;

/** Pictures may load only as somebody comes near them, and hidden ones never. One that doesn't arrive leaves its place empty. */
const PICTURES_LOADED = `Promise.race([
  Promise.all([...document.images].map((image) => {
    image.loading = 'eager';
    return image.decode().catch(() => {});
  })),
  new Promise((resolve) => setTimeout(resolve, 5_000)),
]).then(() => true)`;

/** As the screen looks, on one sheet of its own size. Where its CSS names a size of paper, as its CSS wants it. */
export function printScreen(view: View): Promise<Uint8Array> {
  return view.surface.whilePainting(async () => {
    await view.mainFrame.evaluate(SETTLED);
    const size = await view.mainFrame.evaluate(MEASURE);
    if (size === null) return view.printToPdf();
    const { width, height } = size as { width: number; height: number };
    const sheet = { width, height: Math.min(height, LONGEST_PX) };
    // What appears as one scrolls to it is seen at once, and may make the page longer.
    for (let look = 0; look < MOST_LOOKS; look += 1) {
      view.surface.park(sheet);
      await view.mainFrame.evaluate(PICTURES_LOADED);
      await view.mainFrame.evaluate(SETTLED);
      const reached = Number(await view.mainFrame.evaluate(PAGE_HEIGHT));
      if (reached <= sheet.height || sheet.height === LONGEST_PX) break;
      sheet.height = Math.min(reached, LONGEST_PX);
    }
    return view.printToPdf(sheet);
  });
}
