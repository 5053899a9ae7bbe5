import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { RunningApp, TestHome } from './running-app.ts';
import { claudeEnvironment, ModelServer } from './support/model-server.ts';

declare const api: PageApi;

const MODEL = { harnessId: 'claude-code', providerId: 'anthropic', modelId: 'claude-sonnet-4-5' };
/** The clock of the assistants looks every half minute. */
const TICK_MS = 35_000;
const DAY_MS = 24 * 3_600_000;
/** A busy machine takes seconds to make an assistant, and no time before that counts for it. */
const SETUP_MS = 10_000;

let model: ModelServer;
beforeAll(async () => {
  model = await ModelServer.start();
});
afterAll(() => model[Symbol.asyncDispose]());

async function start(home: TestHome, slot?: number): Promise<RunningApp> {
  const app = await RunningApp.start(home, {
    environment: claudeEnvironment(model.url),
    ...(slot !== undefined && { slot }),
  });
  await app.page.evaluate(() => api.invoke('app:awaitFeatures'));
  return app;
}

/** An assistant with one task, which runs once, at the given time. */
function addAssistant(page: Page, onceAt: number): Promise<string> {
  return page.evaluate(
    async ([settings, at]) => {
      const { assistant } = await api.invoke('assistant:create', {
        name: 'Kim',
        knowledge: 'Write the morning digest.',
        schedule: { cadence: 'once', times: [], onceAt: at },
        agents: { primary: settings, fallbacks: [] },
      });
      await api.invoke('thread:create', {
        projectId: 'assistant',
        providerId: settings.providerId,
        title: 'Morning digest',
        assistantId: assistant.id,
        settings: { ...settings, permissionLevel: 'auto_review' },
      });
      return assistant.id;
    },
    [MODEL, onceAt] as const,
  );
}

const digests = () => model.requests.filter(({ text }) => text.includes('Run this task now')).length;

test('a task runs once at its time with two instances open, and what falls into an absence is offered afterwards', async () => {
  using home = new TestHome();
  const first = await start(home);
  const second = await start(home, 1);
  model.script({ text: 'Two letters came.' }, { text: 'Nothing new.' });
  const heardOfKim = first.page.evaluate(
    () =>
      new Promise<void>((resolve) => {
        api.on('assistant:changed', (assistants) => {
          if (assistants.some(({ name }) => name === 'Kim')) resolve();
        });
      }),
  );
  const assistantId = await addAssistant(second.page, Date.now() + SETUP_MS);
  await heardOfKim;
  const listRuns = (page: Page) => page.evaluate(() => api.invoke('assistant:listBackgroundRuns'));
  await expect
    .poll(() => listRuns(second.page), { timeout: SETUP_MS + TICK_MS + 10_000 })
    .toMatchObject([{ assistantId, reason: 'scheduled', outcome: 'completed' }]);
  const [run] = await listRuns(first.page);
  const messages = await first.page.evaluate(
    (id) => api.invoke('agent:loadMessages', 'assistant', id),
    run!.runThreadId,
  );
  expect(JSON.stringify(messages)).toContain('Two letters came.');
  expect(digests()).toBe(1);

  await Promise.all([first.stop(), second.stop()]);
  // As if the app had been closed for a day. A mere restart at the time of a run begins it.
  const missedAt = Date.now() - 5 * 60_000;
  {
    using database = new DatabaseSync(join(home.configRoot, 'reroruv.db'));
    database.exec(`UPDATE threads SET created_at = created_at - ${DAY_MS}, last_run_at = last_run_at - ${DAY_MS};
      UPDATE assistants SET schedule_updated_at = schedule_updated_at - ${DAY_MS}, schedule = json_set(schedule, '$.onceAt', ${missedAt})`);
  }
  await using again = await start(home);
  await expect
    .poll(() => again.page.evaluate(() => api.invoke('assistant:listMissedRuns')))
    .toMatchObject([{ assistantId, dueAt: missedAt, title: 'Morning digest', reason: 'app-closed' }]);
  expect(digests()).toBe(1);
  await again.page.evaluate(async () => {
    const [missed] = await api.invoke('assistant:listMissedRuns');
    await api.invoke('assistant:runMissed', missed!.id);
  });
  await expect.poll(digests).toBe(2);
  expect(await again.page.evaluate(() => api.invoke('assistant:listMissedRuns'))).toEqual([]);
});

test('a heartbeat that fell due is sent to its model, and another is set up by hand', async () => {
  using home = new TestHome();
  const scheduler = join(home.configRoot, 'scheduler');
  mkdirSync(scheduler, { recursive: true });
  const heartbeat = { id: 'h', name: 'Midnight', ...MODEL, times: ['00:00'], enabled: true };
  writeFileSync(join(scheduler, 'heartbeats.json'), JSON.stringify({ version: 1, heartbeats: [heartbeat] }));
  await using app = await start(home);
  const { page } = app;
  await expect.poll(() => model.requests.some(({ text }) => text.includes('pong'))).toBe(true);

  await page.getByRole('button', { name: 'Settings', exact: true }).click();
  await page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name: 'Harnesses' }).click();
  await page.getByText(/at 12:00 AM\. Last sent/).waitFor();
  await page.getByRole('button', { name: 'Add a heartbeat' }).click();
  const dialog = page.getByRole('dialog', { name: 'Add a heartbeat' });
  await dialog.getByRole('textbox', { name: 'Name' }).fill('Workday');
  await dialog.getByRole('combobox', { name: 'Model of the heartbeat' }).click();
  await page
    .getByRole('option', { name: /Sonnet/ })
    .first()
    .click();
  await dialog.getByRole('button', { name: 'Add a time' }).click();
  await dialog.getByRole('button', { name: 'Add a time' }).click();
  await dialog.getByRole('textbox', { name: 'Time 3' }).fill('13:30');
  // The next one takes its place at once.
  await dialog.getByRole('button', { name: 'Remove time 2' }).dblclick({ delay: 60 });
  await app.screenshot('heartbeat-dialog');
  await dialog.getByRole('button', { name: 'Add', exact: true }).click();
  await page.getByText(/at 8:00 AM, 1:30 PM/).waitFor();
  await page.getByRole('button', { name: 'Remove Midnight' }).click();
  await page.getByText('Midnight', { exact: true }).waitFor({ state: 'detached' });
  await app.screenshot('heartbeats');
  expect(await page.evaluate(() => api.invoke('heartbeat:list'))).toMatchObject([
    { name: 'Workday', times: ['08:00', '13:30'], enabled: true },
  ]);
});
