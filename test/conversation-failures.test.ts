/*
 * Makes the model service and the agent's process fail in different ways, and checks what the app
 * tells the user and whether the conversation can go on. The tests share one app, home, model
 * server and conversation, so they run in the order written and each has to leave the app ready
 * for the next. The last one removes the agent's program and so has to stay last. Failures of the
 * service are scripted on the model server, while a killed agent is found through the process
 * table.
 */
import { readdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { RunningApp, TestHome, waitFor } from './running-app.ts';
import { ModelServer } from './support/model-server.ts';
import { choose, conversationIn, say } from './support/person.ts';

declare const api: PageApi;

const claude = join(import.meta.dirname, '../node_modules/.bin/claude');
let model: ModelServer;
let home: TestHome;
let app: RunningApp;
let page: Page;
let conversation: Locator;
/** The one place where the app finds the agent. */
let program: string;

beforeAll(async () => {
  model = await ModelServer.start();
  home = new TestHome();
  program = join(home.makeFolder('programs'), 'claude');
  // A link in the test's own folder can be deleted later without touching the installed program
  // behind it.
  symlinkSync(claude, program);
  app = await RunningApp.start(home, {
    dialogAnswers: [[home.makeFolder('ledger-api')]],
    environment: {
      PATH: [dirname(program), dirname(process.execPath), '/usr/bin', '/bin'].join(':'),
      ...model.claudeEnvironment,
    },
  });
  ({ page } = app);
  conversation = conversationIn(page);
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  await choose(page, 'Agent', 'Claude Code');
});

// The app goes first, as it still uses the home and the model server while it shuts down.
afterAll(async () => {
  await app[Symbol.asyncDispose]();
  home[Symbol.dispose]();
  await model[Symbol.asyncDispose]();
});

/** The agent's process that belongs to this test's home. */
function pidOf(argument: string): number | undefined {
  // Names in /proc that aren't numbers turn into NaN, and the filter drops them, which leaves the
  // process ids.
  return readdirSync('/proc')
    .map(Number)
    .filter(Boolean)
    .find((pid) => {
      // A process may end between the listing and the read, or belong to another user. Reading it
      // then throws, and it counts as no match. The arguments are separated by NUL characters,
      // which become spaces so that an option and its value can be searched as one phrase. The
      // check of HOME keeps agents of other homes out.
      try {
        return (
          readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ').includes(argument) &&
          readFileSync(`/proc/${pid}/environ`, 'utf8').includes(`HOME=${home.folder}`)
        );
      } catch {
        return false;
      }
    });
}

test('an overloaded service is named, and the turn can be tried again', async () => {
  model.script({ status: 529, error: 'Overloaded' }, { status: 529, error: 'Overloaded' });
  await say(page, 'Round the totals');
  // The message may stand in more than one place, and a locator with several matches would fail
  // the wait without first().
  await page
    .getByText(/Overloaded.*try again in a moment/)
    .first()
    .waitFor();
  model.script({ text: 'They are rounded.' });
  await page.getByRole('button', { name: 'Try again' }).click();
  await conversation.getByText('They are rounded.').waitFor();
});

test('an answer that speaks of a limit is an answer, and nobody asks again', async () => {
  const words = 'The rate limit is 100 requests per minute.';
  // The second answer would be served if the app took these words for a real limit and asked
  // again.
  model.script({ text: words }, { text: 'Asked again' });
  await say(page, 'How many calls may a client make?');
  await conversation.getByText(words).waitFor();
  // The Stop button goes when the turn is over. Reading the status earlier could still find it
  // running.
  await page.getByRole('main').getByRole('button', { name: 'Stop' }).waitFor({ state: 'detached' });
  const threads = await page.evaluate(() => api.invoke('thread:listAll'));
  expect(threads.find(({ sessionId }) => sessionId)?.status).toBe('completed');
});

test('a turn that will be tried again says which try that is, and its user may call it off', async () => {
  const refusal = { status: 529, error: 'Overloaded' };
  // The first answer succeeds and runs a harmless command, so the refusals strike in the middle of
  // a turn and not at its start.
  model.script({ text: 'I look at them.', run: 'true' }, refusal, refusal, refusal);
  await say(page, 'Add up the sums');
  await page.getByText('Try 2 of 8').waitFor();
  await page.getByText(/^Tries again by itself/).waitFor();
  await app.screenshot('second-try');
  await page.getByRole('button', { name: 'Keep it paused' }).click();
  await page.getByText(/Tries again by itself/).waitFor({ state: 'detached' });
  model.script({ text: 'The sums are right.' });
  await page.getByRole('button', { name: 'Try again' }).click();
  await conversation.getByText('The sums are right.').waitFor();
  // Once the turn has succeeded, no count of tries may be left on the page.
  await page.getByText(/Try \d of 8/).waitFor({ state: 'detached' });
});

test('a refused sign-in says what to do', async () => {
  model.script({ status: 401, error: 'invalid x-api-key' }, { status: 401, error: 'invalid x-api-key' });
  await say(page, 'And the taxes?');
  await page.getByText('Sign in again, then retry this message.').first().waitFor();
  await app.screenshot('refused-sign-in');
});

test('an agent that is killed in the middle of its answer loses no word of it', async () => {
  model.script({ text: 'The taxes are next, as soon as', hang: true });
  await say(page, 'Go on');
  await conversation.getByText('The taxes are next, as soon as').waitFor();
  // The process id is taken only after the words are on the page, so the kill falls in the middle
  // of the answer.
  const running = await waitFor(() => pidOf('--output-format stream-json'));
  // SIGKILL can't be caught, so the agent has no chance to write anything down on its way out.
  process.kill(running, 'SIGKILL');
  await page.getByRole('button', { name: 'Try again' }).waitFor();
  // Exactly one: none would mean that the words were lost, two that they were shown again beside
  // the first.
  await expect.poll(() => conversation.getByText('The taxes are next, as soon as').count()).toBe(1);
  await page.getByText(/^The agent was ended from outside/).waitFor();
  await page.getByRole('button', { name: 'Details' }).click();
  await page.getByText(/^Harness process was ended by SIGKILL/).waitFor();
  await app.screenshot('killed-agent');
});

test('an agent that says nothing for long is not said to think', async () => {
  model.script({ hang: true });
  // The server keeps the requests of earlier tests, so only those after this count belong to the
  // question below.
  const asked = model.requests.length;
  await say(page, 'And the fees?');
  await page.getByText('Thinking', { exact: true }).waitFor();
  await waitFor(() => model.requests.slice(asked).find(({ text }) => text.includes('And the fees?')));
  const silence = page.getByText(/^No word from the agent for \d+ min$/);
  // Its first signs of life may still be on their way.
  await expect
    .poll(
      async () => {
        // Each round wraps the clock again and adds two minutes to the last shift, so after three
        // rounds the page is 6 minutes ahead. A late sign of life may start the silence afresh,
        // and the next round then moves past it.
        await page.evaluate(() => {
          const { now } = Date;
          Date.now = () => now() + 120_000;
        });
        // A timeout becomes false instead of an error, which lets the poll go on to its next
        // round.
        return silence.waitFor({ timeout: 2_000 }).then(
          () => true,
          () => false,
        );
      },
      { timeout: 20_000 },
    )
    .toBe(true);
  await app.screenshot('silent-agent');
  await page.getByRole('main').getByRole('button', { name: 'Stop' }).click();
  await silence.waitFor({ state: 'detached' });
  // The reload brings back the real clock for the next test. The wait for the load event begins
  // before the reload, so the event can't be missed.
  await Promise.all([page.waitForEvent('load'), page.evaluate(() => location.reload())]);
});

test('an agent that is gone from the machine is named', async () => {
  // Removes the link only. The app now finds nothing at the one path it had for the agent.
  rmSync(program);
  await say(page, 'Are you there?');
  await page
    .getByText(/Claude Code.*(not installed|not found|could not be found)/i)
    .first()
    .waitFor();
  await app.screenshot('missing-agent');
});
