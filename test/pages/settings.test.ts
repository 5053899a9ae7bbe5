import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { PageHost } from './open-pages.ts';
import { callsOf, threads } from './steps.ts';

let host: PageHost;
beforeAll(async () => { host = await PageHost.start(); });
afterAll(() => host[Symbol.asyncDispose]());

const openSettings = async (page: Page, name: string) => {
  await page.keyboard.press('Control+,');
  await page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name }).click();
};

test('an archived thread comes back, and the closing chord leaves first the settings, then the thread', async () => {
  const page = await host.open({ scenario: 'busy' });
  await threads(page).getByRole('button', { name: 'Upgrade Fastify' }).press('Delete');
  await openSettings(page, 'Archive');
  await page.getByRole('button', { name: 'Bring back Upgrade Fastify' }).click();
  await page.getByText('No thread is archived').waitFor();
  await page.getByRole('button', { name: 'Open', exact: true }).click();
  const heading = page.getByRole('heading', { name: 'Upgrade Fastify' });
  await heading.waitFor();

  await openSettings(page, 'Usage');
  await page.getByRole('rowheader', { name: 'Opus 4.5' }).waitFor();
  const close = () => page.evaluate(() => standIn.emit('window:closeShortcut'));
  await close();
  await heading.waitFor();
  await close();
  await page.getByText('No thread is open.').waitFor();
});

test('new threads begin with the model that was chosen for all', async () => {
  const page = await host.open({ scenario: 'busy' });
  await openSettings(page, 'Models and profiles');
  await page.getByRole('radio', { name: 'Always the same' }).click();
  await page.getByRole('combobox', { name: 'Model of new threads', exact: true }).click();
  await page.getByRole('option', { name: 'GPT-5.2 Codex' }).click();
  await expect.poll(() => callsOf(page, 'config:update')).toHaveLength(2);
  await page.keyboard.press('Escape');
  await page.keyboard.press('Control+n');
  await expect.poll(() => callsOf(page, 'thread:create')).toMatchObject([[{ settings: { harnessId: 'codex', modelId: 'gpt', thinkingLevel: 'medium' } }]]);
});

test('a cache is cleared only after a yes', async () => {
  const page = await host.open({ scenario: 'busy' });
  await openSettings(page, 'Storage');
  const clear = page.getByRole('button', { name: 'Clear caches' });
  await clear.click();
  await page.keyboard.press('Enter');
  await clear.click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Clear caches' }).click();
  await page.getByText('1.4 GB are free again.').waitFor();
  expect(await callsOf(page, 'storageManager:clear')).toEqual([['caches']]);
  await expect.poll(() => clear.count()).toBe(0);
});
