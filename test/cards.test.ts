/*
 * Drives the app against a scripted model server and checks what becomes of a card, that is a
 * question or a permission request from the agent, when it is answered, dismissed, left alone,
 * reloaded, killed or taken to a second window. Each test has its own home folder and queues the
 * model's steps before the words or clicks that use them up. What the agent was told is read from
 * the model's last request, what the person sees from the page. One model server serves all tests
 * here, so they have to run one after another.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { RunningApp, TestHome } from './running-app.ts';
import { ModelServer, type ModelStep } from './support/model-server.ts';
import { choose, conversationIn, say } from './support/person.ts';

declare const api: PageApi;

let model: ModelServer;
beforeAll(async () => {
  model = await ModelServer.start();
});
afterAll(() => model[Symbol.asyncDispose]());

/**
 * The folder dialog has its answer before the app starts, so the click below comes back with
 * ledger-api. Entries of environment are spread last and win over the model's own of the same
 * name.
 */
async function startWithProject(home: TestHome, environment: Record<string, string> = {}): Promise<RunningApp> {
  const app = await RunningApp.start(home, {
    dialogAnswers: [[home.makeFolder('ledger-api')]],
    environment: { ...model.claudeEnvironment, ...environment },
  });
  await app.page.getByRole('button', { name: /^Open a folder/ }).click();
  await choose(app.page, 'Agent', 'Claude Code');
  return app;
}

async function reload(page: Page): Promise<void> {
  // The wait begins before the reload is asked for. A load event that fires while nobody listens
  // would leave this waiting until it times out.
  const loaded = page.waitForEvent('load');
  await page.evaluate(() => location.reload());
  await loaded;
}

/**
 * A locator is looked up anew at each use, so this also finds the card after a reload, or the next
 * question in the same thread.
 */
const questionIn = (page: Page): Locator => conversationIn(page).getByRole('region', { name: 'Question' });

/**
 * None of the options is called Weekly, so an answer typed in the composer can't be mistaken for a
 * chosen one.
 */
const askWhich: ModelStep = {
  tool: 'AskUserQuestion',
  input: {
    questions: [
      {
        question: 'Which archive?',
        header: 'Archive',
        multiSelect: false,
        options: [
          { label: 'Yearly', description: 'y' },
          { label: 'Monthly', description: 'm' },
        ],
      },
    ],
  },
};

test('a question takes its answer from the composer, but not words begun before it, and a stopped command says who stopped it', async () => {
  using home = new TestHome();
  await using app = await startWithProject(home);
  const { page } = app;
  const conversation = conversationIn(page);
  // The file shows from outside that the command has begun, and the sleep keeps it running until
  // the test stops it.
  const begin = { run: 'echo begun; touch begun; sleep 60' };
  // Words that come as the agent goes on have it ask once more.
  model.script({ ...askWhich, delayMs: 1_500 }, begin, begin);
  await say(page, 'Archive the reports');
  // The question is held back for 1.5 seconds, which leaves time to put these words in the
  // composer before the card is there.
  await page.getByRole('textbox', { name: 'Message', exact: true }).fill('Leave out this year');
  // Both locators must match the same element: the question card, once it no longer carries
  // data-unread. Enter pressed earlier could go out before the card counts as seen.
  await questionIn(page).and(page.locator(':not([data-unread])')).waitFor();
  await page.keyboard.press('Enter');
  await conversation.getByText('The agent reads this once you have answered its card.').waitFor();
  // The words begun earlier wait beside the card. These are begun after it, so they become its
  // answer.
  await say(page, 'Weekly');
  // The command comes after the question in the script, so this file means that the agent has its
  // answer and the last request can be checked.
  await expect.poll(() => existsSync(`${home.folder}/ledger-api/begun`)).toBe(true);
  // The answer stands in JSON inside the request, with its quotes escaped. String.raw keeps those
  // backslashes in the expected text.
  expect(model.lastRequest.text).toContain(String.raw`=\"Weekly\"`);
  expect(model.lastRequest.text).toContain('Leave out this year');
  await page.getByRole('main').getByRole('button', { name: /^Stop/ }).first().click();
  await conversation.getByText('Stopped by you').click();
  await conversation.getByText('You stopped it.').waitFor();
  await app.screenshot('stopped-by-user');
  const shown = await conversation.innerText();
  expect(shown).toMatch(/You\s+Weekly/);
  // A command that the user stopped must not read like one that failed by itself.
  expect(shown).not.toMatch(/Exit code|cut off/);
});

test('cards and drafts outlive a reload, and the agent goes on with what the user answered', async () => {
  using home = new TestHome();
  // A real folder, so that the check further down can tell a rejected command from one that ran
  // all the same.
  const old = home.makeFolder('ledger-api/old');
  await using app = await startWithProject(home);
  const { page } = app;
  model.script({ run: 'rm -r old' }, askWhich, { text: 'It is archived.' });
  await say(page, 'Clean up');
  const permission = page.getByRole('region', { name: 'Permission request' });
  await permission.waitFor();
  // The request is still open here, so the card has to come back from something that outlives the
  // page.
  await reload(page);
  await permission.getByRole('button', { name: 'Say what to do instead' }).click();
  await permission.getByRole('textbox').fill('Archive it');
  await page.keyboard.press('Enter');

  const asked = questionIn(page);
  await asked.getByText('Monthly').waitFor();
  expect(model.lastRequest.text).toContain('Archive it');
  // The transcript has to keep this order: the command, its rejection, then the user's words. It
  // is polled because the page may lag behind the request.
  await expect.poll(() => conversationIn(page).innerText()).toMatch(/Run\s+rm -r old\s+Rejected\s+You\s+Archive it/);
  expect(existsSync(old)).toBe(true);
  const draft = page.getByRole('textbox', { name: 'Message' });
  // Two fills in quick succession: the later one has to survive the reload, so a draft saved as
  // "And th" would fail the poll below.
  await draft.fill('And th');
  await draft.fill('And then');
  await reload(page);
  await expect.poll(() => draft.inputValue()).toBe('And then');
  // Choosing an option doesn't send it. The agent gets Monthly with the click on Answer.
  await asked.getByText('Monthly').click();
  await app.screenshot('question-card');
  await asked.getByRole('button', { name: /^Answer/ }).click();
  await conversationIn(page).getByText('It is archived.').waitFor();
  expect(model.lastRequest.text).toContain('Monthly');
  await app.screenshot('cards-answered');
});

test('a question can be dismissed, and is asked again by an agent that died with it', async () => {
  using home = new TestHome();
  await using app = await startWithProject(home);
  const { page } = app;
  model.script(askWhich, { text: 'Then I leave it.' });
  await say(page, 'Archive the reports');
  await questionIn(page).getByRole('button', { name: 'Dismiss' }).click();
  await conversationIn(page).getByText('Then I leave it.').waitFor();
  await questionIn(page).waitFor({ state: 'detached' });

  // An agent that dies with its question open asks again in its next try.
  model.script(askWhich);
  await say(page, 'Archive them after all');
  await questionIn(page).waitFor();
  // Reads /proc, so this needs Linux. Among the processes of this home, those with stream-json in
  // their command line are taken for agents.
  const agents = home.processes().filter((pid) => readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes('stream-json'));
  // With an empty list the loop would kill nothing, and the wait for the button below would fail
  // for a reason that is hard to see.
  expect(agents).not.toEqual([]);
  for (const pid of agents) process.kill(pid, 'SIGKILL');
  // The killed run has used up its step, so the next try needs the question in the script again.
  model.script(askWhich, { text: 'Monthly it is.' });
  await page.getByRole('button', { name: 'Try again' }).click();
  await questionIn(page).getByText('Monthly').click();
  await questionIn(page)
    .getByRole('button', { name: /^Answer/ })
    .click();
  await conversationIn(page).getByText('Monthly it is.').waitFor();
});

test('a question that was open when the app was killed stays in the conversation', async () => {
  using home = new TestHome();
  // The block disposes of the first app before the second one starts on the same home, which is
  // declared outside and outlives both.
  {
    await using app = await startWithProject(home);
    model.script(askWhich);
    await say(app.page, 'Archive the reports');
    await questionIn(app.page).waitFor();
    // SIGKILL can't be caught, so nothing can be saved on the way out. The question must have been
    // stored while it was open.
    await app.stop('SIGKILL');
  }
  // Scripted before the start, because nobody types anything after it: the app takes up the broken
  // turn by itself.
  model.script({ text: 'I go on without it.' });
  await using app = await RunningApp.start(home, { environment: model.claudeEnvironment });
  const conversation = conversationIn(app.page);
  await conversation.getByText('I go on without it.').waitFor();
  // The part [^]* also matches line breaks, so the question with its options may stand any
  // distance above the new answer.
  await expect.poll(() => conversation.innerText()).toMatch(/Which archive\?\s+Yearly\s+Monthly[^]*I go on without it/);
  await app.screenshot('question-after-kill');
});

test('who was asked as the app was quit sees after the next start which thread waits, and why', async () => {
  using home = new TestHome();
  {
    await using app = await startWithProject(home);
    model.script(askWhich);
    await say(app.page, 'Archive the reports');
    await questionIn(app.page).waitFor();
    // Leaves the thread for a new one, so that the app is quit while the waiting question is out
    // of view.
    await app.page.keyboard.press('Control+n');
    await questionIn(app.page).waitFor({ state: 'detached' });
    await app.stop();
  }
  await using app = await RunningApp.start(home, { environment: model.claudeEnvironment });
  const { page } = app;
  const threads = page.getByRole('navigation', { name: 'Threads' });
  await threads.getByText('Broke off').waitFor();
  await page.getByTitle('What needs you, rests or is at work').click();
  const rail = page.getByRole('complementary', { name: 'Needs you' });
  await rail.getByText('Reroruv was closed while this turn waited for your answer.').waitFor();
});

test('a card waits for whoever is there, and nobody says yes for somebody who is away', async () => {
  using home = new TestHome();
  const time = join(import.meta.dirname, 'support/passing-time.ts');
  // Node loads the module given with --import ahead of the app's own code.
  await using app = await startWithProject(home, { NODE_OPTIONS: `--import=${time}` });
  const { page } = app;
  const passAMinute = () => app.process.kill('SIGUSR2');
  // The limit of 15 seconds is set before the question is asked, so that it holds for this card.
  await page.evaluate(() => api.invoke('config:update', { questionTimeoutMs: 15_000 }));
  const question = 'The tests need an empty database. Delete the one with your customers?';
  const options = ['Yes, delete it', 'No, stop here'].map((label) => ({ label, description: '' }));
  const questions = [{ question, header: 'Database', multiSelect: false, options }];
  model.script({ tool: 'AskUserQuestion', input: { questions } }, { text: 'I leave it as it is.' });
  await say(page, 'Run the tests');
  // The card shows one of two texts: a countdown when nobody seems to be there, or a note that the
  // time rests until the person leaves.
  const countdown = questionIn(page).getByText(/^Goes on without you in/);
  const rests = questionIn(page).getByText('after you leave');
  await rests.waitFor();
  // The page hears of who reads a document in it.
  const heard = page.evaluate(() => {
    // The empty sandbox value sets every restriction, so the framed document runs no script that
    // could report the mouse. It covers the window and takes the pointer moves, and the test never
    // turns a wheel. The promise therefore resolves only if the page is told of the reader in
    // another way, as a wheel event on its own window.
    const frame = document.createElement('iframe');
    frame.sandbox.value = '';
    frame.srcdoc = 'A document';
    frame.style = 'position: fixed; inset: 0; width: 100%; height: 100%';
    document.body.append(frame);
    return new Promise((resolve) => addEventListener('wheel', resolve)).then(() => frame.remove());
  });
  // A move over the frame that leaves may be answered only as the window closes.
  const move = () => page.mouse.move(300 + (Date.now() % 99), 300).catch(() => undefined);
  // The clock gives an x from 300 to 398, so the pointer keeps changing its place while the moves
  // repeat every 100 ms.
  const reading = setInterval(() => void move(), 100);
  // The timer is cleared on failure too, or it would go on moving the mouse in a closing page.
  await heard.finally(() => clearInterval(reading));
  // Chosen, and never sent.
  await questionIn(page).getByRole('radio', { name: 'Yes, delete it' }).click();
  passAMinute();
  await countdown.waitFor();
  await app.screenshot('question-runs-out');
  // Somebody who only looks around is there.
  await page.mouse.move(300, 300);
  // A second move to another spot makes sure that the pointer really travels. The card then rests
  // again, and the countdown has to be set off anew.
  await page.mouse.move(320, 340);
  await rests.waitFor();
  passAMinute();
  await countdown.waitFor();
  await conversationIn(page).getByText('I leave it as it is.').waitFor();
  expect(model.lastRequest.text).toContain("Nobody answered. Do nothing that can't be undone.");
  // The option was chosen but not sent, so the agent must not hear of it. The choice ends up in
  // the composer instead, as checked below.
  expect(model.lastRequest.text).not.toContain(String.raw`=\"Yes, delete it`);
  await expect.poll(() => conversationIn(page).innerText()).toMatch(/Unanswered\s+The tests need .* Nobody answered/);
  await expect.poll(() => page.getByRole('textbox', { name: 'Message' }).inputValue()).toContain('Yes, delete it');

  const call = page.getByTitle(/^Next one that needs you/);
  // The question that ran out still counts as one thing to see to, until it is dismissed.
  await expect.poll(() => call.innerText()).toMatch(/^1\s+needs you/);
  await app.screenshot('question-ran-out');
  await conversationIn(page).getByRole('group', { name: 'Ran out' }).getByRole('button', { name: 'Dismiss' }).click();
  await expect.poll(() => call.innerText()).toMatch(/All caught up/);
});

test('a question and a request can be answered from another window', async () => {
  using home = new TestHome();
  await using first = await startWithProject(home);
  // The second app shares the home and needs no dialog answer, since the project is already there.
  await using second = await RunningApp.start(home, { slot: 1, environment: model.claudeEnvironment });
  await second.page.evaluate(() => api.invoke('app:awaitFeatures'));
  model.script(askWhich);
  await say(first.page, 'Archive the reports');
  await questionIn(first.page).waitFor();
  await second.page.getByRole('button', { name: 'Archive the reports' }).first().click();
  await second.page.getByRole('button', { name: 'Go on here' }).click();
  await questionIn(second.page).getByText('Yearly').waitFor();
  // It stands in one window at a time, and the other says where.
  for (const [from, to] of [
    [second.page, first.page],
    [first.page, second.page],
  ] as const) {
    // The first round takes the card from the second window to the first and the next one takes it
    // back, so it is answered in the second.
    await to.getByText('Another window waits for your answer').waitFor();
    await to.getByRole('button', { name: 'Go on here' }).click();
    await questionIn(to).getByText('Yearly').waitFor();
    await questionIn(from).waitFor({ state: 'detached' });
  }
  model.script({ text: 'Yearly it is.' });
  await questionIn(second.page).getByText('Yearly').click();
  await second.screenshot('question-in-another-window');
  await questionIn(second.page)
    .getByRole('button', { name: /^Answer/ })
    .click();
  await conversationIn(second.page).getByText('Yearly it is.').waitFor();
  await conversationIn(first.page).getByText('Yearly it is.').waitFor();
  await expect.poll(() => questionIn(first.page).count()).toBe(0);
  expect(model.lastRequest.text).toContain('Yearly');

  const requestIn = (page: Page) => page.getByRole('region', { name: 'Permission request' });
  model.script({ run: 'rm -r old' });
  await say(second.page, 'Clear the old ones');
  await requestIn(second.page).waitFor();
  await first.page.getByText('Another window waits for your answer').waitFor();
  // The command is scripted once more for the window that takes over, whereas the question above
  // moved without a new step.
  model.script({ run: 'rm -r old' }, { text: 'They are gone.' });
  await first.page.getByRole('button', { name: 'Go on here' }).click();
  await requestIn(first.page).getByRole('button', { name: 'Allow once' }).click();
  await conversationIn(first.page).getByText('They are gone.').waitFor();
  await expect.poll(() => requestIn(second.page).count()).toBe(0);
});
