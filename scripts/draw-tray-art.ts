/*
 * Renders SVG strings in Chromium and saves them as PNG files with a transparent background. The
 * strings are put together first; then one page for each scale lays them out in a row and takes a
 * picture of that row.
 */
import { mkdirSync } from 'node:fs';
import { chromium } from 'playwright-core';

/** Draws the pictures of the icon in the desktop's panel; they must read on dark panels and on light ones. */
const FOLDER = 'src/pages/public/tray';
const SIZE = 22;
const FIGURES = ['1', '2', '3', '4', '5', '6', '7', '8', '9', '9+'];

/**
 * Leaves the `svg` element open, so that a caller can add something outside the mask; each caller
 * closes it. In the mask white stays and black goes, and a `cut` without a fill is black.
 */
const tile = (content: string, cut = ''): string => `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 22 22">
  <mask id="cut"><rect width="22" height="22" fill="#fff"/>${cut}</mask>
  <g mask="url(#cut)"><rect x="2" y="2" width="18" height="18" rx="3.5" fill="#f7cb15"/>${content}</g>`;
const prompt =
  '<path d="m6.5 7 4 4-4 4M12 15.25h4.5" fill="none" stroke="#14181a" stroke-width="2" stroke-linecap="round" stroke-linejoin="round"/>';
/**
 * The hole is 1.5 wider than the dot in radius, which leaves a ring where the panel shows through.
 */
const attention = `${tile(prompt, '<circle cx="17" cy="5" r="5.75"/>')}<circle cx="17" cy="5" r="4.25" fill="#e5484d"/></svg>`;
const figure = (text: string): string =>
  `${tile(`<text x="11" y="${text.length > 1 ? 14.9 : 16}" text-anchor="middle" fill="#14181a"
  font-family="sans-serif" font-weight="700" font-size="${text.length > 1 ? 10.5 : 14}">${text}</text>`)}</svg>`;

const browser = await chromium.launch({
  executablePath: process.env['RERORUV_BROWSER'] ?? '/usr/bin/chromium',
  args: ['--no-sandbox'],
});
mkdirSync(FOLDER, { recursive: true });
for (const [scale, suffix] of [
  [1, ''],
  [2, '@2x'],
] as const) {
  // Wide enough for the longest row: ten figures take 220 by 22, which is 440 by 44 pixels at
  // scale 2.
  const page = await browser.newPage({
    viewport: { width: SIZE * FIGURES.length, height: SIZE },
    deviceScaleFactor: scale,
  });
  const draw = async (name: string, pictures: string[]): Promise<void> => {
    await page.setContent(
      `<style>body{margin:0;display:flex;background:none}svg{width:${SIZE}px;height:${SIZE}px}</style>${pictures.join('')}`,
    );
    await page.screenshot({
      path: `${FOLDER}/${name}${suffix}.png`,
      omitBackground: true,
      clip: { x: 0, y: 0, width: SIZE * pictures.length, height: SIZE },
    });
  };
  await draw('plain', [`${tile(prompt)}</svg>`]);
  await draw('attention', [attention]);
  await draw('figures', FIGURES.map(figure));
}
await browser.close();
