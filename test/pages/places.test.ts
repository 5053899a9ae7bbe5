/*
 * Drives the pages through one host that the four tests share, started before them and disposed
 * after them. Each test opens a page of its own on the 'busy' scenario, so what one does to its
 * page is not a step for the next. Elements are found by role and accessible name, and readings
 * that settle late go to soon as functions.
 */
import { afterAll, beforeAll, test } from 'vitest';
import { PageHost } from './open-pages.ts';
import { callsOf, message, open, openFifth, soon, threads } from './steps.ts';

let host: PageHost;
beforeAll(async () => {
  host = await PageHost.start();
});
// Returning the promise makes vitest wait until the host has shut down.
afterAll(() => host[Symbol.asyncDispose]());

test('the fifth seat keeps the last chosen of its tabs, also for the next window', async () => {
  const page = await host.open({ scenario: 'busy' });
  const tab = (name: string) => page.getByRole('tab', { name });
  await open(page, 'Upgrade Fastify');
  await openFifth(page, 'Note');
  await tab('Note').press('ArrowRight');
  await page.getByRole('tabpanel', { name: 'Changes' }).waitFor();
  // The reload drops what the page held in memory, so finding Changes chosen afterwards shows that
  // the choice was kept elsewhere.
  await page.reload();
  await open(page, 'Upgrade Fastify');
  await tab('Changes').press('ArrowLeft');
  await page.getByRole('tabpanel', { name: 'Note' }).waitFor();
  await page.keyboard.press('Control+Shift+A');
  await page.getByRole('tabpanel', { name: 'Ask' }).waitFor();
  // Ask has taken the seat, so the tab it replaced must be gone, not merely unselected.
  await soon(() => tab('Note').count()).toBe(0);
});

test('only its reader widens the dock, each tab remembers it, and folded threads show their names', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Upgrade Fastify');
  const tab = (name: string) => page.getByRole('tab', { name });
  const widthOf = async (name: string) => (await page.getByRole('tabpanel', { name }).boundingBox())?.width;
  // The unwidened width is measured, not written down; Browser must start at it and Git must still
  // have it later.
  const before = await widthOf('Changes');
  await tab('Browser').click();
  await soon(() => widthOf('Browser')).toBe(before);
  const title = threads(page).getByText('Drop the legacy');
  await page.getByRole('button', { name: 'Widen the dock' }).click();
  await soon(() => widthOf('Browser')).toBeGreaterThan(720);
  // An element without a box counts as width 0, so a hidden title passes as folded too.
  const nameWidth = async () => (await title.boundingBox())?.width ?? 0;
  await soon(nameWidth).toBeLessThan(2);
  await threads(page).getByRole('button', { name: 'Drop the legacy' }).hover();
  await soon(nameWidth).toBeGreaterThan(200);
  // There is still room to write.
  await page.getByRole('button', { name: 'Unfold the threads' }).click();
  await soon(async () => (await message(page).boundingBox())?.width).toBeGreaterThan(240);
  await tab('Git').click();
  await soon(() => widthOf('Git')).toBe(before);
  await page.reload();
  await tab('Browser').click();
  await soon(() => widthOf('Browser')).toBeGreaterThan(720);
});

test('a list is searched and chosen from by keys, and Esc empties the search before it leaves the page', async () => {
  const page = await host.open({ scenario: 'busy' });
  for (const name of ['Upgrade Fastify', 'Round invoice'])
    await threads(page).getByRole('button', { name }).press('Delete');
  await page.keyboard.press('Control+,');
  await page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name: 'Archive' }).click();
  const items = page.getByRole('region', { name: 'Archive' }).getByRole('button');
  await soon(() => items.count()).toBe(2);
  // Both words must match, yet not both in the title: 'Upgrade Fastify' stays though it lacks
  // 'ledger'.
  await page.getByRole('textbox', { name: 'Search archive' }).fill('fastify ledger');
  await soon(() => items.count()).toBe(1);
  await page.keyboard.press('Enter');
  // Two items again, and the heading still there, show that this Esc only emptied the search.
  await page.keyboard.press('Escape');
  await soon(() => items.count()).toBe(2);
  await page.getByRole('heading', { name: 'Upgrade Fastify' }).waitFor();
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await page.getByRole('heading', { name: 'Round invoice' }).waitFor();
});

test('a set-up that failed says at which step and why, and is tried again from there', async () => {
  const page = await host.open({ scenario: 'busy' });
  await threads(page).getByRole('region', { name: 'ledger-api' }).getByRole('button', { name: 'main' }).click();
  const steps = page.getByRole('list', { name: 'Set-up' }).getByRole('listitem');
  // Text contents join without spaces: the name 'npm ci', its error and its button form one
  // string.
  await soon(() => steps.allTextContents()).toEqual(['npm ciIt ended with code 1.Try again', 'npm run build']);
  await steps.getByRole('button', { name: 'Try again' }).click();
  // The whole list of calls is compared, so a second retry would fail here.
  await soon(() => callsOf(page, 'scope:worktree:retrySetup')).toEqual([
    [{ projectId: 'ledger-api', scopeBucketId: 'fastify' }, { runSetup: true }],
  ]);
});
