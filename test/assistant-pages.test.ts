/*
 * Walks through the pages of an assistant as a person would: creating it, agreeing on its
 * instructions, adding a task, setting a time and reading the report. The model's replies are
 * queued with `model.script` before the click or key that calls for them, as a request takes the
 * next one in line. What was typed is checked in the request that reached the model, and
 * everything else by what the window shows. The last part waits for the real clock, hence the long
 * time limits.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import type { UnknownRecord } from '../src/lib/validation.ts';
import { RunningApp, TestHome } from './running-app.ts';
import { claudeEnvironment, ModelServer, type ModelStep } from './support/model-server.ts';
import { conversationIn, say } from './support/person.ts';

declare const api: PageApi;

const MINUTE = 60_000;
/**
 * Builds the full name of the tool from its last part: `init` becomes
 * `mcp__utilities__tdl_util_init`.
 */
const util = (operation: string, input: UnknownRecord): ModelStep => ({
  tool: `mcp__utilities__tdl_util_${operation}`,
  input,
});

test(
  'somebody makes an assistant, tells it what to do, gives it a time, and reads what its run found',
  { timeout: 8 * MINUTE },
  async () => {
    await using model = await ModelServer.start();
    using home = new TestHome();
    await using app = await RunningApp.start(home, { environment: claudeEnvironment(model.url) });
    const { page } = app;
    await page.evaluate(() => api.invoke('app:awaitFeatures'));
    const conversation = conversationIn(page);
    const left = page.getByRole('navigation', { name: 'Threads' });

    model.script({ text: 'Hello, I am Kim. What should I do for you?' });
    await page.keyboard.press('Control+k');
    // Takes whichever field the palette offers, the named search box or a plain input in a dialog.
    await page
      .getByRole('combobox', { name: 'Search' })
      .or(page.getByRole('dialog').locator('input'))
      .first()
      .fill('New assistant');
    await page.keyboard.press('Enter');
    const form = page.getByRole('dialog', { name: 'New assistant' });
    await form.getByLabel('Name').fill('Kim');
    await form.getByLabel('Is for').fill('Counts the letters');
    await form.getByRole('button', { name: 'Go on by talking' }).click();
    await conversation.getByText('Hello, I am Kim.').waitFor({ timeout: 90_000 });
    // Requests without tools are passed over, and the last one that has them must contain what was
    // typed under `Is for`.
    expect(model.requests.findLast(({ tools }) => tools.length > 0)?.text).toContain('Counts the letters');
    await app.screenshot('assistant-setup');

    // The reply holds two fenced blocks, the instructions and the settings, and the card below is
    // made from them. The longer fence of four backticks could hold ordinary code blocks.
    // `schedule` is null, as the time is set by hand later.
    model.script({
      text: [
        'I count your letters and stay brief.',
        '````knowledge',
        '## Manner\nBrief.\n## Work\nCount the letters of the day.',
        '````',
        '```assistant',
        JSON.stringify({ name: 'Kim', schedule: null, connections: [], delivery: { channel: 'in-app' } }),
        '```',
      ].join('\n'),
    });
    await say(page, 'Count my letters, and be brief');
    const card = page.getByRole('region', { name: 'Instructions' });
    await card.getByText('Let Kim work like this?').waitFor({ timeout: 90_000 });
    await app.screenshot('assistant-recap');
    // Queued before the click, because saving makes the assistant speak again.
    model.script({ text: 'I am ready. Give me a task.' });
    await card.getByRole('button', { name: 'Save' }).click();
    await conversation.getByText('I am ready.').waitFor({ timeout: 90_000 });
    await card.waitFor({ state: 'detached' });

    await left.getByRole('button', { name: /Kim/ }).first().click();
    await page.getByRole('button', { name: 'New task', exact: true }).click();
    await page.getByRole('textbox', { name: 'What it should do' }).fill('Letters of the day');
    await page.keyboard.press('Enter');
    await page.getByRole('main').getByRole('button', { name: 'Letters of the day', exact: true }).waitFor();
    await page.getByRole('button', { name: 'Done' }).click();

    // Meant for the scheduled run, which begins by itself, so it is queued before any time is set.
    // The run opens the report utility, saves a report and ends with its result between tags.
    model.script(
      util('init', { utility_id: 'tdl:assistant-report' }),
      util('use', {
        utility_id: 'tdl:assistant-report',
        operation: 'save_report',
        input: { title: 'Two letters', markdown: 'One of them is **urgent**.' },
      }),
      { text: 'Counting is over. <assistant_result>Two letters came.</assistant_result>' },
    );
    await page.getByRole('button', { name: 'Schedule:' }).click();
    const clock = page.getByRole('dialog', { name: 'When Kim runs' });
    await clock.getByRole('combobox', { name: 'How often' }).click();
    await page.getByRole('option', { name: 'Once' }).click();
    // The field knows no seconds.
    if (Date.now() % MINUTE > 50_000) await pause(11_000);
    // Rounds up to the next full minute. Twenty seconds past gives a run 40 seconds ahead; after
    // the pause above, at least some 49 seconds are left to fill in the form.
    const at = new Date(Math.ceil(Date.now() / MINUTE) * MINUTE);
    // `toISOString` writes UTC, so the offset is taken off first to get local digits. Two hours
    // ahead of UTC the offset is -120, and 10:01 UTC comes out as 12:01. The first 10 characters
    // are the date, those from 11 on the time.
    const local = new Date(at.getTime() - at.getTimezoneOffset() * MINUTE).toISOString().slice(0, 16);
    await clock.getByLabel('On').fill(local.slice(0, 10));
    // On the 24-hour clock, whichever the app shows.
    await clock.getByLabel('At').fill(local.slice(11));
    await clock.getByRole('button', { name: 'Save' }).click();
    // Both words are allowed, as the next minute may lie beyond midnight.
    await page.getByText(/^Next run (?:today|tomorrow) at/).waitFor();
    await app.screenshot('assistant-scheduled');

    // A locator is looked up anew at each use, so the same one serves to await the run and to open
    // it later.
    const run = page.getByRole('main').getByRole('button', { name: /Two letters came\./ });
    await run.waitFor({ timeout: 4 * MINUTE });
    await app.screenshot('assistant-ran');
    await page.getByRole('tab', { name: 'Reports' }).click();
    await page.getByRole('heading', { name: 'Two letters' }).waitFor();
    await page.getByRole('main').getByText('urgent').waitFor();
    await app.screenshot('assistant-report');
    await page.getByRole('tab', { name: 'Overview' }).click();
    await run.click();
    await conversation.getByText('Two letters came.', { exact: true }).waitFor();
    // Only what stood between the result tags is shown; the sentence before them must not appear
    // in the conversation.
    await expect.poll(() => conversation.getByText('Counting is over').count()).toBe(0);
    await app.screenshot('assistant-run');
  },
);
