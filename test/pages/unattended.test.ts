/*
 * Drives the page in a browser through what happened or goes on without the user: the rail's
 * regions, the offers inside a conversation, and the warnings before something is deleted. The
 * tests share one host but open pages of their own, so what one emits or dismisses does not reach
 * the next. Changes are pushed in through standIn inside the page, and results are read from what
 * is shown or from the calls the page has made. Within a test the steps build on each other and
 * cannot be reordered.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { makeAssistant } from './assistant-fixtures.ts';
import { PageHost } from './open-pages.ts';
import { callsOf, message, open, soon, threads } from './steps.ts';

let host: PageHost;
beforeAll(async () => {
  host = await PageHost.start();
});
// The disposal's promise is returned, so the runner waits until the host has shut down.
afterAll(() => host[Symbol.asyncDispose]());

test('the rail tells what happened meanwhile, what was answered, and what goes on by itself', async () => {
  const page = await host.open({ scenario: 'busy' });
  await page.getByRole('button', { name: /agents? at work/ }).click();
  const away = page.getByRole('region', { name: 'While you were away' });
  await away.getByText('Missed: Reroruv was closed').waitFor();
  const watch = makeAssistant('watch', 'Dependency watch');
  await page.evaluate((assistant) => standIn.emit('assistant:changed', [assistant]), watch);
  // Two seeded background runs and one missed run carry the assistant id 'watch', which makes
  // three places for the name once the assistant is known.
  await soon(() => away.getByText('Dependency watch').count()).toBe(3);
  await away.getByRole('button', { name: 'Run it: Dependency watch: Look for advisories' }).press('Enter');
  await soon(() => callsOf(page, 'assistant:runMissed')).toEqual([['advisories:1']]);
  await away.getByRole('button', { name: 'Dismiss all' }).click();
  await away.waitFor({ state: 'detached' });

  const answered = page.getByRole('region', { name: 'Answered for you' });
  await answered.getByText('Answered with: No').waitFor();
  await answered.getByRole('button', { name: 'Dismiss: Count closed tickets too?' }).press('Enter');
  await answered.waitFor({ state: 'detached' });

  const later = page.getByRole('region', { name: 'Goes on by itself' });
  // These texts are read once, without waiting, so this relies on the steps before having let the
  // rail fill. The order of the two names is checked as well.
  expect(await later.locator('.item .name').allTextContents()).toEqual([
    'Find why the nightly reconciliation drifts by one cent',
    'Stop sending accepted webhooks again',
  ]);
  await later.getByRole('button', { name: 'Pause: Stop sending' }).press('Enter');
  await later.getByText('Held back: Counts the repeated').waitFor();
});

test('a turn that broke off with the app is told of until it was looked at', async () => {
  const page = await host.open({ scenario: 'busy' });
  const lastError = 'Reroruv was closed while this turn was running.';
  // The function runs in the browser and cannot see this test's variables, so the error text is
  // passed as an argument. The void keeps the result of changeThread from being sent back.
  await page.evaluate(
    (error) =>
      void standIn.changeThread('table', {
        status: 'interrupted',
        read: false,
        lastError: error,
        lastErrorAt: Date.now() + 60_000,
      }),
    lastError,
  );
  await page.getByRole('button', { name: /agents? at work/ }).click();
  const ended = page.getByRole('region', { name: 'Ended, not read yet' });
  await ended.getByText(lastError).waitFor();
  await ended.getByRole('button', { name: 'Mark as read: Make the invoice table' }).press('Enter');
  await ended.getByText(lastError).waitFor({ state: 'detached' });
});

test('a thread that failed calls until it was looked at, and what ran out there is one line', async () => {
  const page = await host.open({ scenario: 'busy' });
  // parseInt stops at the first character that is not a digit, so words after the number do no
  // harm. A text that begins with a word would give NaN.
  const calling = async () => Number.parseInt(await page.locator('.call').innerText(), 10);
  const before = await calling();
  await page.evaluate(() => {
    standIn.changeThread('fastify', { status: 'failed', read: false, lastError: 'No space is left' });
    // A worker's thread, which the window has not read yet.
    const [worker] = standIn.world.threads.filter(({ id }) => id === 'retries');
    // Pushed straight into the world without an event, so the page gets answers for a thread id it
    // has not been told of.
    if (worker) standIn.world.threads.push({ ...worker, id: 'worker', status: 'completed' });
    const answer = { kind: 'question', outcome: 'expired', projectId: 'ledger-api', threadId: 'worker' } as const;
    const entries = [{ prompt: 'Which format?', options: [], picked: null }];
    // The number serves as id and as divisor: 3 lies 20 seconds back, 2 lies 30 and 1 lies 60, so
    // the list runs from newest to oldest.
    const answers = [3, 2, 1].map((at) => ({ ...answer, id: `${at}`, entries, at: Date.now() - 60_000 / at }));
    standIn.emit('assistant:autoAnswersChanged', answers);
  });
  // Measured against the count from before, since the busy scenario may already have calls open.
  // The failed thread is to add one, though three questions ran out at the same moment.
  await soon(calling).toBe(before + 1);
  await page.getByRole('button', { name: /agents? at work/ }).click();
  await page.getByRole('region', { name: 'Ended, not read yet' }).getByText('No space is left').waitFor();
  const answered = page.getByRole('region', { name: 'Answered for you' });
  await soon(() => answered.locator('.item .fact').allInnerTexts()).toEqual([expect.stringMatching(/^3 times, last /)]);
  await answered.getByRole('button', { name: 'Dismiss: Which format?' }).press('Enter');
  // One press on the joined line must dismiss the three answers behind it, with a call for each id
  // in the order of the list.
  await soon(() => callsOf(page, 'assistant:dismissAutoAnswer')).toEqual([['3'], ['2'], ['1']]);
});

test('a conversation offers its follow-ups, and shows the questions of threads it set to work', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Stop sending accepted');
  const offer = page.getByRole('main').getByRole('group', { name: 'Follow-up' });
  await offer.getByText('Counts the repeated deliveries on staging').waitFor();
  await offer.getByRole('button', { name: 'Cancel' }).click();
  await offer.waitFor({ state: 'detached' });

  // Whoever answers late needs no reminder of the question.
  await page.evaluate(() => {
    const entries = [{ prompt: 'Which format?', options: [], picked: null }];
    const answer = { kind: 'question', outcome: 'expired', projectId: 'ledger-api', threadId: 'retries' } as const;
    standIn.emit('assistant:autoAnswersChanged', [{ ...answer, id: 'late', entries, at: Date.now() }]);
  });
  await page.getByRole('group', { name: 'Ran out' }).waitFor();
  await page
    .locator('body > .spoken', { hasText: 'Ran out: Which format? No answer in time' })
    .waitFor({ state: 'attached' });
  await message(page).fill('As a table');
  await page.keyboard.press('Enter');
  await soon(() => callsOf(page, 'assistant:dismissAutoAnswer')).toEqual([['late']]);

  // With this id set, the table thread counts as set to work by the open conversation, and its
  // pending questions turn up in the answer to agent:listDelegatedAttention.
  await page.evaluate(() => void standIn.changeThread('table', { coordinatorThreadId: 'retries' }));
  const card = page.getByRole('main').getByRole('region', { name: 'Make the invoice table' });
  await card.getByRole('button', { name: 'Make the invoice table' }).waitFor();
  await card.getByRole('radio').first().click();
  await page.keyboard.press('Enter');
  // The thread id is the second argument. The answer must go to the thread that asked, 'table',
  // and not to 'retries', where the card is shown.
  await soon(async () => (await callsOf(page, 'agent:answerQuestion')).map(([, threadId]) => threadId)).toEqual([
    'table',
  ]);
  await card.waitFor({ state: 'detached' });
});

test('who deletes a thread, a project or an assistant reads first what that ends', async () => {
  const busy = await host.open({ scenario: 'busy' });
  await threads(busy).getByRole('button', { name: 'Stop sending accepted' }).click({ button: 'right' });
  await busy.getByRole('menuitem', { name: 'Delete…' }).click();
  await busy
    .getByRole('alertdialog')
    .getByText(/^An agent is at work there: that is stopped\. More work is planned there /)
    .waitFor();
  await busy.getByRole('button', { name: 'Cancel' }).click();
  await busy.getByRole('heading', { name: 'ledger-api' }).hover();
  await busy.getByRole('button', { name: 'More for ledger-api' }).click();
  await busy.getByRole('menuitem', { name: 'Delete…' }).click();
  // What nobody has ticked yet is not told as something that happens.
  await busy
    .getByRole('dialog', { description: /4 agents are at work there: that is stopped\..* is called off\.$/ })
    .waitFor();
  // What it looked at counts once, and is old by now.
  await busy.evaluate(() => standIn.failing.set('project:delete', 'Confirmation token is stale; run preflight again'));
  // Without exact, the name would match any button whose label merely contains the word.
  await busy.getByRole('button', { name: 'Delete', exact: true }).click();
  await busy.getByText('Something has changed here since you were asked.').waitFor();
  // The first preflight belongs to opening the dialog, the second to the refusal, after which the
  // page has to look again for a fresh state.
  await soon(() => callsOf(busy, 'scope:worktree:preflight')).toHaveLength(2);
  // The deletion was refused and is now given up, so the project and its threads are still there
  // for the next steps.
  await busy.getByRole('button', { name: 'Cancel' }).click();

  // The line that had the keyboard is gone, and one writes on in the open thread.
  await open(busy, 'Upgrade Fastify');
  await threads(busy).getByRole('button', { name: 'Stop sending accepted' }).click({ button: 'right' });
  await busy.getByRole('menuitem', { name: 'Delete…' }).click();
  await busy.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await busy.getByRole('alertdialog').waitFor({ state: 'detached' });
  // Nothing is clicked first: the keys go to whatever has the focus, so the text arrives whole
  // only if the focus has moved to the message field.
  await busy.keyboard.type('And the rest');
  await soon(() => message(busy).inputValue()).toBe('And the rest');

  const assisted = await host.open({ scenario: 'assisted' });
  await threads(assisted).getByRole('button', { name: 'Dependency watch' }).click({ button: 'right' });
  await assisted.getByRole('menuitem', { name: 'Delete…' }).click();
  await assisted.getByRole('alertdialog').getByText('More work is planned there').waitFor();
});
