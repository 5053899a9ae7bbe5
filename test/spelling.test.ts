/*
 * Follows one spelling correction through the running app: a mistake and an unlisted name get
 * marked in the message field, and a suggestion from the context menu replaces the word in place.
 */
import { expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { RunningApp, TestHome } from './running-app.ts';

declare const api: PageApi;

test('a misspelled word is marked once it is written, and a right click mends it', async () => {
  using home = new TestHome();
  await using app = await RunningApp.start(home, { dialogAnswers: [[home.makeFolder('ledger-api')]] });
  const { page } = app;
  await page.getByRole('button', { name: /Open a folder/ }).click();
  const field = page.getByRole('textbox', { name: 'Message' });
  await field.fill('I recieve');
  // The first word that is looked up fetches the list.
  await expect.poll(() => page.evaluate(() => api.spellcheck.isMisspelled('recieve'))).toBe(true);
  await field.pressSequentially(' it in the codebase of Fastify 5');
  const marks = page.locator('.spelling u');
  // Both words are marked, the mistake and the name alike, while "codebase" has to pass as a known
  // word.
  await expect.poll(() => marks.allTextContents()).toEqual(['recieve', 'Fastify']);
  const { x, y } = (await marks.first().boundingBox()) ?? { x: 0, y: 0 };
  // Five pixels in from the corner of the mark's box puts the click on the misspelled word itself.
  await page.mouse.click(x + 5, y + 5, { button: 'right' });
  await page.getByRole('menuitem', { name: 'receive' }).click();
  await expect.poll(() => field.inputValue()).toBe('I receive it in the codebase of Fastify 5');
});
