import { globSync, readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import type { AxeResults } from 'axe-core';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { RunningApp, TestHome } from '../running-app.ts';

export const PATIENCE = { timeout: 60_000 };

const checker = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');

export const press = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true }).click();
export const openTab = (page: Page, list: string, name: RegExp) =>
  page.getByRole('tablist', { name: list, exact: true }).getByRole('tab', { name }).click();
export const dialogOf = (page: Page) => page.getByRole('dialog').or(page.getByRole('alertdialog'));
export const answer = (page: Page, name: string) => dialogOf(page).getByRole('button', { name, exact: true }).click();
export const fieldOf = (page: Page, name: string) => page.getByRole('textbox', { name, exact: true });
export const see = (page: Page, text: string | RegExp) => page.getByText(text).first().waitFor(PATIENCE);

export async function pick(page: Page, menu: string | RegExp, ...entries: string[]): Promise<void> {
  await page.getByRole('button', { name: menu }).first().click();
  for (const entry of entries) await page.getByRole('menuitem', { name: entry }).click();
}

/** Keeps a picture, and has the accessibility checker look at it. */
export async function look(app: RunningApp, name: string): Promise<void> {
  await app.screenshot(name);
  if (!(await app.page.evaluate(() => 'axe' in globalThis))) await app.page.evaluate(checker);
  // What passed would come along, too.
  const { violations } = await app.page.evaluate<AxeResults>('axe.run({ resultTypes: ["violations"] })');
  const serious = violations.filter(({ impact }) => impact === 'serious' || impact === 'critical');
  expect.soft(serious.map(({ id, nodes }) => [name, id, nodes[0]?.html])).toEqual([]);
}

/** The logs, and whatever else the app has written in the clear. */
export function filesWith(home: Pick<TestHome, 'configRoot'>, secret: RegExp): string[] {
  return globSync('**/*', { cwd: home.configRoot, withFileTypes: true, exclude: ['**/*browser-profile'] })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
    .filter((path) => {
      try {
        return secret.test(readFileSync(path, 'latin1'));
      } catch {
        // A file that is being replaced may be gone by now.
        return false;
      }
    });
}
