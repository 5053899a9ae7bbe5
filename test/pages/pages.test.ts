/*
 * Drives the built pages as a person would, by mouse and by keys, and checks both what they show
 * or say and what they ask of the main process. A test opens a scenario, acts, and compares the
 * calls that `callsOf` returns; refusals are made with `standIn.failing` and slow answers with
 * `standIn.held`. State is changed inside the page with `page.evaluate`, or ahead of its start
 * with an init script and a reload. The tests share one tab, so they rely on `host.open` to clear
 * the storage and load afresh.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import type { PageApi } from '../../src/lib/ipc/page-api.ts';
import { PageHost } from './open-pages.ts';
import { callsOf, message, open, soon, threads } from './steps.ts';

/**
 * Declared for the callbacks that run in the page, where tests replace its `invoke`. In the test's
 * own process there is no such value, and using it there would throw.
 */
declare const api: PageApi;

/**
 * Set once for the file, as starting it means bundling `standIn`, launching a browser and opening
 * a server.
 */
let host: PageHost;
beforeAll(async () => {
  host = await PageHost.start();
});
// Records which code the page ran, then closes the browser and the server.
afterAll(() => host[Symbol.asyncDispose]());

describe('first start', () => {
  test('a folder becomes a project with a thread to write in', async () => {
    const page = await host.open({ scenario: 'empty' });
    await page.getByText('~/.local/bin/claude').waitFor();
    await page.getByText('/home/linuxbrew/.linuxbrew/bin/codex').waitFor();
    // An agent whose check went wrong can be asked again by itself; its version is shown
    // afterwards.
    await page.getByRole('listitem').filter({ hasText: 'Cline' }).getByRole('button', { name: 'Try again' }).click();
    await page.getByText('3.0.1').waitFor();
    // Opening a folder is the one step that is needed: the message field that appears shows that a
    // project and a thread were made along with it.
    await page.keyboard.press('Control+o');
    await message(page).waitFor();
    await soon(() => threads(page).getByRole('region', { name: 'ledger-api' }).count()).toBe(1);
    // DOM elements can be compared only inside the page, so the callback does it there and hands
    // back a boolean. True means that one can write at once.
    expect(await message(page).evaluate((field) => field === document.activeElement)).toBe(true);
    await page.keyboard.press('Control+j');
    await page.locator('body > .spoken', { hasText: 'All caught up' }).waitFor({ state: 'attached' });
    // Nobody is signed in to the agent that comes first.
    await page.getByRole('combobox', { name: 'Agent' }).filter({ hasText: 'Claude Code' }).waitFor();
  });
});

describe('agents', () => {
  // Opens the settings at the harnesses in a freshly loaded scenario, so that no test here depends
  // on the accounts or agents that another one changed.
  const openHarnesses = async () => {
    const page = await host.open({ scenario: 'busy' });
    await page.keyboard.press('Control+,');
    await page.getByRole('button', { name: 'Harnesses' }).click();
    return page;
  };

  test('are installed, updated and signed in to in a terminal, and looked at again afterwards', async () => {
    const page = await openHarnesses();
    // Each dialog is stopped before its command is through. What follows must therefore not depend
    // on a good end.
    for (const [step, title] of [
      ['Install: Antigravity', 'Install Antigravity'],
      ['Update: Claude Code', 'Update Claude Code'],
      ['Sign in: Codex CLI', 'Sign in to Codex CLI'],
    ] as const) {
      await page.getByRole('button', { name: step }).click();
      await page.getByRole('dialog', { name: title }).getByRole('button', { name: 'Stop it' }).click();
    }
    // A stopped command may have done its work all the same, so each agent is checked again, in
    // the order of the steps.
    await soon(() => callsOf(page, 'providers:check')).toEqual([['antigravity'], ['claude-code'], ['codex']]);
    // Two restarts for three steps: the update and the sign-in lead to one, the installation does
    // not. They are read without waiting, once the checks are there.
    expect(await callsOf(page, 'agent:restartHarnessRuntime')).toEqual([['claude-code'], ['codex']]);
    await page.getByRole('button', { name: 'More for Claude Code' }).click();
    await page.getByRole('menuitem', { name: 'Restart…' }).click();
    // `exact` keeps the name from matching a longer one that merely contains 'Restart'.
    await page.getByRole('button', { name: 'Restart', exact: true }).click();
    await page.getByText('Claude Code was restarted.').waitFor();
    // A dialog that still closes takes the focus back, and with it the next menu away.
    await page.getByText('Restart Claude Code?').waitFor({ state: 'detached' });
    // A sign-in that was given up leaves no account behind.
    await page.getByRole('button', { name: 'More for Claude Code' }).click();
    await page.getByText('Begins without your own settings and tool servers').first().waitFor();
    await page.getByRole('menuitem', { name: 'Sign in to another account' }).click();
    await page.getByRole('button', { name: 'Stop it' }).click();
    // The account that was begun goes by the id 'pending'; it is discarded once, though the
    // terminal was stopped halfway.
    await soon(() => callsOf(page, 'providerAccounts:discardPending')).toEqual([['pending']]);
  });

  test('have accounts with names and a way out', async () => {
    const page = await openHarnesses();
    await page.getByRole('button', { name: 'More for Private' }).click();
    await page.getByRole('menuitem', { name: 'Rename' }).click();
    await page.getByRole('textbox', { name: 'Name' }).fill('Side projects');
    await page.keyboard.press('Enter');
    // The number is how often the mark is seen after the step: once when the account is withdrawn,
    // not at all when it is offered again. The menu is found by the new name, so the renaming is
    // checked along the way.
    for (const [step, fact, shown] of [
      ['Offer it no longer', 'not offered', 1],
      ['Offer it again', 'not offered', 0],
    ] as const) {
      await page.getByRole('button', { name: 'More for Side projects' }).click();
      await page.getByRole('menuitem', { name: step }).click();
      await soon(() => page.getByText(fact).count()).toBe(shown);
    }
    await page.getByRole('button', { name: 'More for Side projects' }).click();
    await page.getByRole('menuitem', { name: 'Sign out' }).click();
    // The menu item of the same name only raised the question; this button confirms it.
    await page.getByRole('button', { name: 'Sign out' }).click();
    await soon(() => page.getByText('Side projects', { exact: true }).count()).toBe(0);
    // The id is still 'private': renaming changed the name that is shown, not the account that is
    // signed out.
    expect(await callsOf(page, 'providerAccounts:logout')).toEqual([['claude-code', 'anthropic', 'private']]);
  });

  test('are added, signed in to by their own ways, and removed', async () => {
    const page = await openHarnesses();
    await page.getByRole('button', { name: 'Add an ACP agent' }).click();
    await page.getByRole('textbox', { name: 'Name' }).fill('reviewer');
    await page.getByRole('textbox', { name: 'Command' }).fill('node');
    // An argument that looks like a key brings up the warning. The next text has none, so the
    // warning must go before anything is saved.
    await page.getByRole('textbox', { name: 'Arguments' }).fill('--acp --api-key abc');
    await page.getByText('Arguments are kept as plain text.').waitFor();
    await page.getByRole('textbox', { name: 'Arguments' }).fill('"my tools/agent.mjs" --acp');
    await soon(() => page.getByText('Arguments are kept as plain text.').count()).toBe(0);
    await page.keyboard.press('Enter');
    const more = page.getByRole('button', { name: 'More for reviewer' });
    await more.click();
    // Quotes hold words together: the text becomes two arguments, the first with its space, and
    // not three. The list of calls is read once, which works because the agent's menu is there
    // only after the save.
    expect(await callsOf(page, 'acpAgents:save')).toMatchObject([[{ args: ['my tools/agent.mjs', '--acp'] }]]);
    await page.getByRole('menuitem', { name: 'Sign in' }).click();
    await page.getByRole('button', { name: 'Sign in: In the browser' }).click();
    // A key that was typed and not saved is gone after Esc, and takes no other argument along.
    const given = page.getByRole('textbox', { name: 'Arguments' });
    // Opens the form from the menu each time, so its fields are filled from the saved agent and
    // not from what was typed last.
    const change = async () => {
      await more.click();
      await page.getByRole('menuitem', { name: 'Change' }).click();
    };
    await change();
    await given.fill('--acp --api-key abc');
    await page.keyboard.press('Escape');
    // The old field has the same name as the one in the next form. Without this wait, the check
    // could read the form that is just closing.
    await given.waitFor({ state: 'detached' });
    await change();
    // The way back from a list to text: the argument with a space gets its quotes again, so saving
    // it unchanged would give the same two arguments.
    expect(await given.inputValue()).toBe('"my tools/agent.mjs" --acp');
    await page.getByRole('button', { name: 'Cancel' }).click();
    // A sign-in that was left ends while the agent's form is open.
    await page.evaluate(() => standIn.held.set('acpAgents:authenticate', Promise.withResolvers()));
    await more.click();
    await page.getByRole('menuitem', { name: 'Sign in' }).click();
    await page.getByRole('button', { name: 'Sign in: In the browser' }).click();
    await page.keyboard.press('Escape');
    await change();
    // The answer belongs to a dialog that was left. It is let go while the form is open, because
    // closing 'the dialog' now would close the wrong one.
    await page.evaluate(() => standIn.held.get('acpAgents:authenticate')?.resolve());
    await page.waitForTimeout(100);
    // Serves as the check too: had the late answer closed the form, there would be no button to
    // click.
    await page.getByRole('button', { name: 'Cancel' }).click();
    await more.click();
    await page.getByRole('menuitem', { name: 'Remove' }).click();
    await page.getByRole('button', { name: 'Remove' }).click();
    await soon(() => more.count()).toBe(0);
  });
});

describe('threads', () => {
  test('are renamed, pinned, archived and brought back by keyboard alone', async () => {
    const page = await host.open({ scenario: 'busy' });
    const item = threads(page).getByRole('button', { name: 'Upgrade Fastify' });
    // Focused but not clicked, so the thread is not opened: the key has to act on the item that
    // has the focus.
    await item.focus();
    await page.keyboard.press('F2');
    await page.keyboard.type('Fastify 5 everywhere');
    await page.keyboard.press('Enter');
    // A locator of its own, as the first one goes by the old title and finds nothing once that has
    // changed.
    const renamed = threads(page).getByRole('button', { name: 'Fastify 5 everywhere' });
    await renamed.waitFor();

    await renamed.focus();
    // The key for a context menu, which has to open it for the focused item without any pointer.
    await page.keyboard.press('Shift+F10');
    await page.getByRole('menuitem', { name: 'Pin' }).press('Enter');
    // A pinned thread moves to the top of its project. The title is read again until it does, as
    // the list changes after the key.
    await soon(() =>
      threads(page).getByRole('region', { name: 'ledger-api' }).locator('.item').first().innerText(),
    ).toContain('Fastify 5 everywhere');

    await renamed.press('Delete');
    await soon(() => renamed.count()).toBe(0);
    // Delete only puts the thread away, and the same notice that says so can undo it.
    await page.getByRole('button', { name: 'Bring it back' }).click();
    await renamed.waitFor();

    // The line of a project holds several buttons.
    const scopes = threads(page).getByRole('region', { name: 'ledger-api' }).getByRole('button', { name: 'main' });
    await scopes.focus();
    await page.keyboard.press('Shift+F10');
    await page.getByRole('menuitem', { name: 'Rename' }).waitFor();
    await page.keyboard.press('Escape');
    // Esc must give the focus back to the very button from which the menu was opened. A project's
    // line has others, and the keyboard would go on from the wrong one.
    await soon(() => scopes.evaluate((button) => button === document.activeElement)).toBe(true);
  });

  test('change places by mouse and by keyboard, as projects do', async () => {
    const page = await host.open({ scenario: 'busy' });
    // Reads the titles from top to bottom and cuts them to five characters, which is enough to
    // tell these apart: 'Make the invoice' becomes 'Make ', with its space.
    const order = () =>
      threads(page)
        .getByRole('region', { name: 'atlas-web' })
        .locator('.item .name')
        .allInnerTexts()
        .then((titles) => titles.map((title) => title.slice(0, 5)));
    await soon(order).toEqual(['Make ', 'Repla', 'Flaky', 'Bring', 'Dark ']);
    const flaky = threads(page).getByRole('button', { name: 'Flaky test' });
    // Dropped 4 px below the upper edge of 'Flaky', which means in front of it: 'Dark ' goes from
    // the fifth place to the third, and the two after it move down by one.
    await threads(page)
      .getByRole('button', { name: 'Dark theme' })
      .dragTo(flaky, { targetPosition: { x: 60, y: 4 } });
    await soon(order).toEqual(['Make ', 'Repla', 'Dark ', 'Flaky', 'Bring']);
    // The keys move a thread by one place, so 'Flaky' and 'Dark ' trade places.
    await flaky.press('Control+Shift+ArrowUp');
    await soon(order).toEqual(['Make ', 'Repla', 'Flaky', 'Dark ', 'Bring']);
    // Each move sends the ids of the project's threads in their new order, not just the one that
    // moved. The two lists differ only in 'pdf' and 'flaky'.
    expect(await callsOf(page, 'thread:reorder')).toEqual([
      ['atlas-web', ['table', 'temporal', 'pdf', 'flaky', 'reports']],
      ['atlas-web', ['table', 'temporal', 'flaky', 'pdf', 'reports']],
    ]);

    // What the app refuses goes back to where it was.
    await page.evaluate(() => standIn.failing.set('thread:reorder', 'The database is busy.'));
    // Would put 'Flaky' above 'Repla'. The list may show that for a moment, so the old order is
    // looked for only after the alert.
    await flaky.press('Control+Shift+ArrowUp');
    await page.getByRole('alert').filter({ hasText: 'The database is busy.' }).waitFor();
    await soon(order).toEqual(['Make ', 'Repla', 'Flaky', 'Dark ', 'Bring']);

    // Projects are dragged by their headings. The drop 2 px below the upper edge of 'ledger-api'
    // places 'edge-proxy' before it.
    await page
      .getByRole('heading', { name: 'edge-proxy' })
      .dragTo(page.getByRole('heading', { name: 'ledger-api' }), { targetPosition: { x: 20, y: 2 } });
    await soon(() => callsOf(page, 'project:reorder')).toEqual([[['edge-proxy', 'ledger-api', 'atlas-web']]]);
    await soon(() => threads(page).getByRole('region').first().getAttribute('aria-label')).toBe('edge-proxy');
  });

  test('words are found in conversations, and lead to the turn that has them', async () => {
    const page = await host.open({ scenario: 'busy' });
    // Sixty turns with long answers make a conversation far taller than the window, so a jump to
    // turn 7 can't be mistaken for standing at the end. Only that turn's answer has the word.
    // `flat()` turns the pairs into one list of 120 messages.
    await page.evaluate(() => {
      standIn.world.messages.pdf = Array.from({ length: 60 }, (_, turn) =>
        (['user', 'assistant'] as const).map((role) => {
          const id = `${role}-${turn}`;
          const text =
            role === 'user'
              ? `Question ${turn}`
              : `${'One more line.\n\n'.repeat(20)}${turn === 7 ? 'Only here is a word about cormorants.' : ''}`;
          return {
            id,
            role,
            createdAt: turn * 1_000 + (role === 'user' ? 0 : 500),
            parts: [{ type: 'text' as const, id: `${id}-text`, messageID: id, text }],
          };
        }),
      ).flat();
    });
    await page.getByRole('heading', { name: 'atlas-web' }).hover();
    await page.getByRole('button', { name: 'Search threads in atlas-web' }).click();
    // The first half of the word meets a failure, the second half a search that works. The field
    // is not cleared in between, so typing on has to be enough to try again.
    await page.evaluate(() => standIn.failing.set('threads:search', 'The search is away.'));
    await page.keyboard.type('cormo');
    await threads(page).getByText('The search is away.').waitFor();
    await page.evaluate(() => standIn.failing.clear());
    await page.keyboard.type('rants');
    // Both the title and the words that were found stand in the button's name, so one sees why the
    // thread is listed.
    await threads(page)
      .getByRole('button', { name: /Dark theme.*a word about cormorants/ })
      .click();
    // The distance of the question from the top of the window in pixels. While it is not there,
    // `Infinity` fails the comparison and lets it be tried again, where a null box would throw.
    await soon(() =>
      page
        .getByRole('main')
        .getByText('Question 7', { exact: true })
        .first()
        .boundingBox()
        .then((box) => box?.y ?? Infinity),
    ).toBeLessThan(100);
    // Where there is no room for the search, it hides no thread that waits.
    const waiting = threads(page).getByRole('button', { name: 'Make the invoice' });
    // In a wide window the search hides the threads that don't match, also one that waits for an
    // answer.
    await soon(() => waiting.count()).toBe(0);
    await page.setViewportSize({ width: 1_000, height: 700 });
    await waiting.waitFor();
    // The search was only set aside: at the old width it filters again, without being typed anew.
    await page.setViewportSize({ width: 1_440, height: 900 });
    await waiting.waitFor({ state: 'detached' });

    // What was put away is listed apart, and comes back when it is opened.
    await page.evaluate(() => {
      const { threads: all } = standIn.world;
      // A copy of a whole thread has all the fields that the page expects; the new id keeps it
      // apart from the one it was made from.
      all.push({ ...all.find(({ id }) => id === 'pdf')!, id: 'old', title: 'The old aviary', archived: true });
    });
    await threads(page)
      .getByRole('textbox', { name: /^Search/ })
      .fill('aviary');
    const found = threads(page).getByRole('button', { name: 'The old aviary archived' });
    // The refusal says that something above the thread is put away too. Trying again would not
    // help there, so the page offers the way to the archive instead.
    await page.evaluate(() => standIn.failing.set('archive:set', 'Restore the parent project or assistant first'));
    await found.click();
    await page.getByRole('button', { name: 'Open the archive' }).waitFor();
    await page.evaluate(() => standIn.failing.delete('archive:set'));
    // With the refusal gone, the same click brings the thread back and opens it.
    await found.click();
    await page.getByText('“The old aviary” is back from the archive.').waitFor();
  });

  test('a project is known by its colour and icon', async () => {
    const page = await host.open({ scenario: 'busy' });
    await page.getByRole('heading', { name: 'ledger-api' }).click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Colour and icon' }).click();
    await page.getByRole('radio', { name: 'Teal' }).click();
    // Chosen on purpose before the picture: what is saved below shows which of the two wins.
    await page.getByRole('radio', { name: 'database' }).click();
    await page.getByRole('button', { name: 'Use a picture or an SVG…' }).click();
    // This choice appears once the file has been read. Saving earlier would send the icon
    // 'database'.
    await page.getByRole('radio', { name: 'From a file' }).waitFor();
    await page.getByRole('button', { name: 'Save' }).click();
    // The picture takes the place of the icon, so `iconType` is null although one was picked. The
    // colour is kept beside it.
    await soon(() => callsOf(page, 'project:update')).toMatchObject([
      [
        'ledger-api',
        { color: '#14b8a6', iconType: null, customSvg: expect.stringContaining('<path d="M1 1h14"/>') as string },
      ],
    ]);
    await page.locator('.project .look.drawn').waitFor();
  });

  test('another machine is known by its colour and icon', async () => {
    const page = await host.open({ scenario: 'assisted' });
    await page.keyboard.press('Control+,');
    await page.getByRole('navigation').getByRole('button', { name: 'Vantles' }).click();
    await page.getByRole('button', { name: 'More about test-rack' }).click();
    await page.getByRole('menuitem', { name: 'Colour and icon' }).click();
    await page.getByRole('radio', { name: 'Teal' }).click();
    await page.getByRole('button', { name: 'Use a picture or an SVG…' }).click();
    await page.getByRole('radio', { name: 'From a file' }).waitFor();
    await page.getByRole('button', { name: 'Save' }).click();
    // Waits for the new look in the heading first, since the calls are read only once on the next
    // line and the save has to be among them by then.
    await page.getByRole('heading', { name: 'test-rack' }).locator('.look.drawn').waitFor();
    expect(await callsOf(page, 'vantle:save')).toMatchObject([[{ id: 'rack', color: '#14b8a6', clearImage: true }]]);
  });

  test('an untouched thread serves as the new one, and the arrow keys walk the list', async () => {
    const page = await host.open({ scenario: 'busy' });
    await page.keyboard.press('Control+n');
    await message(page).waitFor();
    await page.keyboard.press('Control+n');
    // Two presses lead to one creation: the second finds a thread that nobody has written in and
    // returns to it.
    expect(await callsOf(page, 'thread:create')).toHaveLength(1);
    await threads(page).getByTitle('New Thread', { exact: true }).focus();
    // The arrow only moves the focus, and Enter opens what it came to. The heading shows that this
    // was the thread below the new one.
    await page.keyboard.press('ArrowDown');
    await page.keyboard.press('Enter');
    await page.getByRole('heading', { name: 'Stop sending accepted webhooks again' }).waitFor();
  });

  test('a folder that the app was given takes nobody out of the thread that they have opened since', async () => {
    const page = await host.open({ scenario: 'busy' });
    await page.evaluate(() => {
      // Held in the same step as the event and ahead of it, so the creation can't be answered
      // before the person has opened another thread.
      standIn.held.set('thread:create', Promise.withResolvers());
      standIn.emit('openWith:paths', [{ path: '/home/mara/invoices', kind: 'directory', name: 'invoices' }]);
    });
    // The project is listed before its thread exists. In that gap, the person goes elsewhere.
    await threads(page).getByText('invoices').waitFor();
    await open(page, 'Upgrade Fastify');
    await page.evaluate(() => standIn.held.get('thread:create')?.resolve());
    await threads(page).getByTitle('New Thread', { exact: true }).waitFor();
    // The new thread is in the list by now, and the heading must still be that of the thread which
    // was chosen by hand.
    await page.getByRole('heading', { name: 'Upgrade Fastify' }).waitFor({ timeout: 5000 });
  });
});

describe('drafts', () => {
  test('what is typed after asking for a new thread waits for it', async () => {
    const page = await host.open({ scenario: 'busy' });
    await open(page, 'Upgrade Fastify');
    await message(page).fill('For later');
    await page.evaluate(() => standIn.held.set('thread:create', Promise.withResolvers()));
    // The rest is typed without a click, so the field of the awaited thread has to have the focus
    // already.
    await page.keyboard.press('Control+n');
    await page.keyboard.type('Count all tests');
    await page.keyboard.press('Enter');
    // A second message is begun while the first still waits for its thread. The two must not be
    // joined as the thread comes.
    await page.keyboard.type('And the');
    await page.evaluate(() => standIn.held.get('thread:create')?.resolve());
    await soon(() => callsOf(page, 'agent:sendPrompt')).toHaveLength(1);
    // Takes the first call apart: project, thread, an argument that is skipped, and the text. The
    // default `[]` keeps an empty list from throwing here, so that the comparison below reports
    // it.
    const [[, threadId, , text] = []] = await callsOf(page, 'agent:sendPrompt');
    // The id begins with 'new-', so the words went to the thread that was made and not to
    // 'fastify', which was open when they were asked for.
    expect([threadId, text]).toEqual([expect.stringMatching(/^new-/), 'Count all tests']);
    await soon(() => message(page).inputValue()).toBe('And the');
    await page.keyboard.type(' slow ones');
    // The draft and the letters typed after the arrival form one text: the caret was not moved,
    // nor the field emptied.
    await soon(() => message(page).inputValue()).toBe('And the slow ones');
    // Back in the first thread, its own draft must be as it was left.
    await open(page, 'Upgrade Fastify');
    await soon(() => message(page).inputValue()).toBe('For later');
  });

  test('whoever asks again after sending something to the awaited thread begins another', async () => {
    const page = await host.open({ scenario: 'busy' });
    await page.evaluate(() => standIn.held.set('thread:create', Promise.withResolvers()));
    // Enter is what sets this apart from pressing Ctrl+N twice: an awaited thread that was sent
    // something is in use, so the next press asks for another.
    for (const task of ['Count all tests', 'Sort them']) {
      await page.keyboard.press('Control+n');
      await page.keyboard.type(task);
      await page.keyboard.press('Enter');
    }
    await page.keyboard.type('And the');
    await page.evaluate(() => standIn.held.get('thread:create')?.resolve());
    await soon(() => callsOf(page, 'agent:sendPrompt')).toHaveLength(2);
    const sent = await callsOf(page, 'agent:sendPrompt');
    // The texts go out in the order in which they were written, although both were waiting for the
    // same answer.
    expect(sent.map(([, , , text]) => text)).toEqual(['Count all tests', 'Sort them']);
    // A Set drops equal ids: 1 would mean that both tasks went to one thread.
    expect(new Set(sent.map(([, threadId]) => threadId)).size).toBe(2);
    await soon(() => message(page).inputValue()).toBe('And the');
  });

  test('what is typed while the app opens the folder that it was started with is for that one', async () => {
    const page = await host.open({ scenario: 'busy' });
    // `await using` takes the script away again at the end of the test. In a tab that the tests
    // share, it would otherwise run at each later load. The page is loaded already, so the script
    // takes effect with the reload.
    await using _ = await page.addInitScript(() => {
      standIn.world.openThread = { projectId: 'ledger-api', threadId: 'cents' };
      standIn.world.openedPaths = [{ path: '/home/mara/invoices', kind: 'directory', name: 'invoices' }];
      standIn.held.set('project:findByPath', Promise.withResolvers());
    });
    await page.reload();
    // Nobody begins to work in last time's thread, only to be taken out of it.
    await page.getByText('Opening a new thread').waitFor();
    expect(await message(page).count()).toBe(0);
    // No field is there yet, but the letters must not be lost: they are kept for the thread that
    // is being opened.
    await page.keyboard.type('Sum them');
    await page.evaluate(() => standIn.held.get('project:findByPath')?.resolve());
    await page.getByRole('heading', { name: 'New Thread' }).waitFor();
    await page.keyboard.type(' up');
    // What was typed before the thread came and what was typed after it stand together, in the
    // right order.
    await soon(() => message(page).inputValue()).toBe('Sum them up');
  });

  test('a folder that can’t be opened at the start leaves last time’s thread, with what was typed', async () => {
    const page = await host.open({ scenario: 'busy' });
    // The lookup is held and set to fail, so that the failure comes at a chosen moment: after the
    // words were typed for a thread that will never be.
    await using _ = await page.addInitScript(() => {
      standIn.world.openThread = { projectId: 'ledger-api', threadId: 'cents' };
      standIn.world.openedPaths = [{ path: '/home/mara/invoices', kind: 'directory', name: 'invoices' }];
      standIn.held.set('project:findByPath', Promise.withResolvers());
      standIn.failing.set('project:findByPath', 'The disk is away.');
    });
    await page.reload();
    await page.getByText('Opening a new thread').waitFor();
    await page.keyboard.type('Sum them');
    await page.evaluate(() => standIn.held.get('project:findByPath')?.resolve());
    // With no new thread to go to, the page falls back to 'cents', the one that was open last
    // time, and the words go there.
    await page.getByRole('heading', { name: 'Round invoice totals' }).waitFor();
    await soon(() => message(page).inputValue()).toBe('Sum them');
  });

  test('what is chosen and written after asking for a new thread is for that one, and its list stays open as it comes', async () => {
    const page = await host.open({ scenario: 'busy' });
    await open(page, 'Upgrade Fastify');
    await page.evaluate(() => standIn.held.set('thread:create', Promise.withResolvers()));
    await page.getByRole('button', { name: 'New thread', exact: true }).click();
    // The agent is chosen for a thread that has no id yet, so the choice has to be kept until
    // there is one to send it for.
    await page.getByRole('combobox', { name: 'Agent' }).click();
    await page.getByRole('option', { name: 'Codex' }).click();
    await message(page).click();
    await page.keyboard.type('Count');
    await page.getByRole('combobox', { name: 'Permissions' }).click();
    // Only pointed at, not chosen: the list has to stay open, with this option marked, as the
    // thread arrives. Enter then takes it.
    await page.getByRole('option', { name: 'Full Access' }).hover();
    await page.evaluate(() => standIn.held.get('thread:create')?.resolve());
    await page.getByRole('heading', { name: 'New Thread' }).waitFor();
    await page.keyboard.press('Enter');
    // The start of both expected calls: whichever project, but a thread that was newly made.
    const its = [expect.anything(), expect.stringMatching(/^new-/)];
    // The choice that was made early is sent first. The later one has the agent in it as well, so
    // it does not take the first one back.
    await soon(() => callsOf(page, 'thread:updateSettings')).toMatchObject([
      [...its, { harnessId: 'codex' }],
      [...its, { harnessId: 'codex', permissionLevel: 'full_access' }],
    ]);
    // Typed without another click: as the list closes, the keyboard has to be back in the message,
    // behind 'Count'.
    await page.keyboard.type(' all');
    await soon(() => message(page).inputValue()).toBe('Count all');
    // Goes back to see that nothing written for the new thread stayed in the old one.
    await open(page, 'Upgrade Fastify');
    await soon(() => message(page).inputValue()).toBe('');
  });

  test('what is typed while a chosen folder is opened waits for its thread', async () => {
    const page = await host.open({ scenario: 'empty' });
    await page.evaluate(() => standIn.held.set('project:findByPath', Promise.withResolvers()));
    await page.getByRole('button', { name: /^Open a folder/ }).click();
    // The typing begins once the lookup is under way, when there is no thread and no message field
    // yet.
    await soon(() => callsOf(page, 'project:findByPath')).toHaveLength(1);
    await page.keyboard.type('Count all');
    await page.evaluate(() => standIn.held.get('project:findByPath')?.resolve());
    await message(page).waitFor();
    await page.keyboard.type(' tests');
    // The words from before and after the field's arrival must form one text, without a gap or a
    // letter twice.
    await soon(() => message(page).inputValue()).toBe('Count all tests');
  });

  test('what was typed for a thread that did not come is there for the next one', async () => {
    const page = await host.open({ scenario: 'empty' });
    const choose = () => page.getByRole('button', { name: /^Open a folder/ }).click();
    // Held as well as failing, so the words can be typed between the choice of the folder and the
    // news that it can't be opened.
    await page.evaluate(() => {
      standIn.held.set('project:findByPath', Promise.withResolvers());
      standIn.failing.set('project:findByPath', 'The disk is away.');
    });
    await choose();
    await soon(() => callsOf(page, 'project:findByPath')).toHaveLength(1);
    await page.keyboard.type('Count all');
    await page.evaluate(() => standIn.held.get('project:findByPath')?.resolve());
    await page.getByRole('alert').getByText('The disk is away').waitFor();
    await page.evaluate(() => standIn.failing.clear());
    // The first promise is resolved by now and the failure cleared, so this attempt gets through
    // to a thread.
    await choose();
    // The words outlived the attempt that they were typed for.
    await soon(() => message(page).inputValue()).toBe('Count all');
  });

  test('are there again after a restart, and saved before the window closes', async () => {
    const page = await host.open({ scenario: 'busy' });
    await open(page, 'Upgrade Fastify');
    await message(page).fill('Also look at the plug-ins');
    // No work is running, yet the page asks before it closes, as a thread that is to go on by
    // itself can't do so in a closed app.
    await page.evaluate(() => standIn.emit('window:confirmClose', { work: [] }));
    // What the person was told of a thread that waits for its limit.
    await page.getByText(/nightly reconciliation.+ goes on by itself .+ only if Reroruv is open then/).waitFor();
    await page.getByRole('button', { name: 'Quit' }).click();
    // The argument is false here, where `work` was empty, and true in the test below, where two
    // agents were at work.
    await soon(() => callsOf(page, 'app:confirmClose')).toEqual([[false]]);
    await page.reload();
    // The reload stands for a restart: the draft has to come from what was stored, as the page's
    // memory is gone.
    await soon(() => message(page).inputValue()).toBe('Also look at the plug-ins');
  });

  test('a message that is not taken goes back to where it was written', async () => {
    const page = await host.open({ scenario: 'busy' });
    await open(page, 'Upgrade Fastify');
    await page.evaluate(() => standIn.failing.set('agent:sendPrompt', 'Claude Code is not signed in.'));
    await message(page).fill('Go on');
    await page.keyboard.press('Enter');
    await page.getByRole('alert').filter({ hasText: 'Claude Code is not signed in.' }).waitFor();
    // Sending had taken the words out of the field; the refusal has to bring them back, so that
    // nobody types them again.
    await soon(() => message(page).inputValue()).toBe('Go on');
  });

  test('working threads hold the window open until somebody decides', async () => {
    const page = await host.open({ scenario: 'busy' });
    // Asks the page to confirm that the window may close, with two agents at work. Spreading
    // `undefined` adds nothing, so without `park` the event lacks that key altogether.
    const ask = (park?: true) =>
      page.evaluate(
        (parks) =>
          standIn.emit('window:confirmClose', {
            work: ['Count', 'Sort'].map((name) => ({ kind: 'agent', name, projectName: 'atlas-web', endsWith: 'app' })),
            ...(parks && { park: parks }),
          }),
        park,
      );
    await ask();
    await page.getByRole('alertdialog').getByText('2 agents are at work in atlas-web').waitFor();
    // Enter alone must not end running work: it takes the answer that keeps the window open.
    await page.keyboard.press('Enter');
    await soon(() => callsOf(page, 'app:declineClose')).toHaveLength(1);
    // Asked a second time, as the first question was settled by declining it.
    await ask();
    await page.getByRole('button', { name: 'Quit' }).click();
    await soon(() => callsOf(page, 'app:confirmClose')).toEqual([[true]]);
    // With `park` set, the question tells apart the agents that wait for a person and those that
    // go on.
    await ask(true);
    await page
      .getByRole('alertdialog')
      .getByText(/agents? waits? for you\. The others go on/)
      .waitFor();
  });
});

describe('a running turn', () => {
  test('streams into the conversation, follows its end, and leaves a reader who scrolled away alone', async () => {
    const page = await host.open({ scenario: 'busy' });
    await open(page, 'Upgrade Fastify');
    await message(page).fill('Count to two hundred');
    await page.keyboard.press('Enter');
    // Plays the agent's part, one delta for each line. A call that begins at 0 first announces an
    // empty text part; `stream(100, 200)` skips that and so adds to the same part. Announcing it
    // again would set its text back.
    const stream = (from: number, to: number) =>
      page.evaluate(
        ([start, end]) => {
          const sessionId = 'session-fastify';
          if (start === 0)
            standIn.emit('agent:event', {
              type: 'message.part.updated',
              sessionId,
              part: { type: 'text', id: 'live-text', messageID: 'live', text: '' },
            });
          for (let line = start; line < end; line += 1)
            standIn.emit('agent:event', {
              type: 'message.part.delta',
              sessionId,
              messageId: 'live',
              partId: 'live-text',
              field: 'text',
              delta: `line ${line}\n\n`,
            });
        },
        [from, to] as const,
      );
    const scroller = page.getByRole('main').locator('.scroll');
    // How many pixels lie below the visible part: 0 at the very end. It is rounded because
    // `scrollTop` can be a fraction.
    const fromEnd = () =>
      scroller.evaluate((element) => Math.round(element.scrollHeight - element.scrollTop - element.clientHeight));

    await stream(0, 100);
    await page.getByText('line 99', { exact: true }).waitFor();
    // Less than 2 allows for a pixel of rounding; the view has followed the hundred lines down.
    await soon(fromEnd).toBeLessThan(2);
    await scroller.hover();
    await page.mouse.wheel(0, -1_000);
    await soon(fromEnd).toBeGreaterThan(500);
    // Taken after the wheel has had its effect, so that the comparison below is with a position at
    // rest.
    const before = await scroller.evaluate((element) => element.scrollTop);
    await stream(100, 200);
    await page.getByText('line 199', { exact: true }).waitFor({ state: 'attached' });
    // A hundred more lines came in below, and the place must be the same to the pixel.
    expect(await scroller.evaluate((element) => element.scrollTop)).toBe(before);

    await page.getByRole('main').getByRole('button', { name: 'Stop' }).click();
    await soon(() => callsOf(page, 'agent:abort')).toEqual([['ledger-api', 'fastify', expect.any(Number), false]]);
  });

  test('shows HTML of an agent as text and opens only outside addresses', async () => {
    const page = await host.open({ scenario: 'busy' });
    await page.evaluate(() => {
      // Three cases in one text: an image with a handler that would set a global, a link with a
      // script for its address, and an ordinary link.
      const text =
        '<img src=x onerror="globalThis.harmed = true"> [here](javascript:harmed=true) [there](https://example.org)';
      standIn.world.messages.fastify = [
        { id: 'm', role: 'assistant', createdAt: 1, parts: [{ type: 'text', id: 't', messageID: 'm', text }] },
      ];
    });
    await open(page, 'Upgrade Fastify');
    await page.getByText('<img src=x').waitFor();
    // Of the two links in the text, one is left. The script address must not become a link at all,
    // not merely a link that does nothing.
    expect(
      await page
        .getByRole('main')
        .getByRole('link')
        .evaluateAll((links) => links.map((link) => link.getAttribute('href'))),
    ).toEqual(['https://example.org']);
  });
});

describe('messages', () => {
  test('name files and commands, are written anew, and begin threads of their own', async () => {
    const page = await host.open({ scenario: 'busy' });
    await open(page, 'Upgrade Fastify');
    // The leading line break leaves the first line empty. Ctrl+Home puts the caret there, so the
    // test sees what happens to the words behind a file's name.
    await message(page).fill('\nWith a test');
    await page.keyboard.press('Control+Home');
    // Sent key by key, as the list of files opens while one types after the @.
    await message(page).pressSequentially('Look at @polic');
    await page.getByRole('option', { name: 'retry-policy.ts' }).first().waitFor();
    // What is seen can be taken, also while the next letter is looked for.
    await page.evaluate(() => standIn.held.set('projectFiles:search', Promise.withResolvers()));
    await page.keyboard.type('y');
    // The latest search is for 'policy', and its answer is held. The list still shows what was
    // found for 'polic'.
    await soon(async () => (await callsOf(page, 'projectFiles:search')).at(-1)?.[1]).toBe('policy');
    await page.keyboard.press('Enter');
    await soon(() => message(page).inputValue()).toBe('Look at @src/webhooks/retry-policy.ts \nWith a test');
    await page.evaluate(() => standIn.held.get('projectFiles:search')?.resolve());
    await page.keyboard.press('Enter');
    // The sixth argument of the prompt carries the files that the text names, so the agent gets a
    // path and a kind and not just words.
    await soon(async () => (await callsOf(page, 'agent:sendPrompt'))[0]?.[5]).toHaveProperty('projectReferences', [
      { id: 'path-0', name: 'retry-policy.ts', path: 'src/webhooks/retry-policy.ts', kind: 'file' },
    ]);
    await page.getByRole('main').getByRole('button', { name: 'Stop' }).click();

    const actions = page.getByRole('button', { name: 'More for this message' });
    await actions.first().click();
    await page.getByRole('menuitem', { name: 'Write it anew' }).click();
    // None of them for this message, but the later turns go with it.
    await page.getByText('files that were changed since stay as they are.').waitFor();
    await page.getByRole('button', { name: 'Cancel' }).click();
    // A draft that has nothing to do with the rewriting. It has to give up the field for that time
    // and be back afterwards.
    await message(page).fill('And then the linter');
    await actions.nth(1).click();
    await page.getByRole('menuitem', { name: 'Write it anew' }).click();
    // The field keeps its name while a message is rewritten; its description tells what will
    // happen to the words.
    await page.getByRole('textbox', { name: 'Message', description: /^Takes the place/ }).waitFor();
    await message(page).fill('Fix it with a test');
    await page.keyboard.press('Enter');
    // The first question and the rewritten one. The second as it was would make this 3.
    await soon(() => page.getByRole('main').locator('.ask').count()).toBe(2);
    // 'down' takes away the message 'up-2' with what came after it, as the later turns answered
    // words that no longer stand.
    expect(await callsOf(page, 'agent:deleteMessages')).toEqual([['ledger-api', 'fastify', 'up-2', 'down']]);
    await soon(() => message(page).inputValue()).toBe('And then the linter');
    await message(page).fill('');
    await page.getByRole('main').getByRole('button', { name: 'Stop' }).click();

    await actions.first().click();
    await page.getByRole('menuitem', { name: 'Reply to the answer' }).click();
    await page.getByRole('button', { name: 'Not a reply' }).waitFor();
    await message(page).fill('All eleven?');
    await page.keyboard.press('Enter');
    await page.locator('.ask', { hasText: 'All eleven?' }).getByText('To Claude Code:').waitFor();
    // The reply is tied to the thread and the speaker that it answers, so it does not go out as an
    // ordinary prompt.
    expect(await callsOf(page, 'agent:sendDirectReply')).toMatchObject([
      [{ fromThreadId: 'fastify', target: { threadId: 'fastify', speakerName: 'Claude Code' }, text: 'All eleven?' }],
    ]);

    await actions.first().click();
    await page.getByRole('menuitem', { name: 'Go on from here' }).click();
    await page.getByRole('heading', { name: 'Upgrade Fastify 4 to 5 in all eleven services (copy)' }).waitFor();
    // The copy ends with the turn that was chosen, so it has one question, although the thread has
    // more by now.
    await soon(() => page.getByRole('main').locator('.ask').count()).toBe(1);
    await page.getByRole('button', { name: 'Copied from “Upgrade Fastify' }).click();
    // `exact` matters here: the copy's heading contains the whole title of the first thread, so a
    // loose match would be content with the copy.
    await page.getByRole('heading', { name: 'Upgrade Fastify 4 to 5 in all eleven services', exact: true }).waitFor();

    // The rewriting is begun again, this time to see what becomes of it when its message is
    // deleted.
    await actions.first().click();
    await page.getByRole('menuitem', { name: 'Write it anew' }).click();
    const place = page.getByText('Takes the place of an earlier message');
    await place.waitFor();
    await actions.first().click();
    await page.getByRole('menuitem', { name: 'Delete only this' }).click();
    await page.evaluate(() => standIn.held.set('agent:deleteMessages', Promise.withResolvers()));
    await page.getByRole('button', { name: 'Delete', exact: true }).click();
    // Nobody waits for it, and what they type elsewhere is not for the agent.
    await page.keyboard.press('Control+k');
    await page.keyboard.type('cen');
    await page.evaluate(() => standIn.held.get('agent:deleteMessages')?.resolve());
    // The deletion has arrived: of three questions, two are left. The search was opened while it
    // was still under way.
    await soon(() => page.getByRole('main').locator('.ask').count()).toBe(2);
    // The message that was to be replaced is gone, so the rewriting has to end with it.
    await place.waitFor({ state: 'detached' });
    // Typed without a click: the search has to have kept the focus while the conversation behind
    // it changed.
    await page.keyboard.type('ts');
    expect(await page.getByRole('combobox', { name: 'Search and commands' }).inputValue()).toBe('cents');
    // 'single' takes this message alone, where the rewriting above used 'down'.
    expect((await callsOf(page, 'agent:deleteMessages')).at(-1)).toEqual(['ledger-api', 'fastify', 'up-1', 'single']);
  });

  test('are found again, however far back they stand', async () => {
    const page = await host.open({ scenario: 'busy' });
    // Even numbers are questions of one line, odd ones answers of twelve. Three hundred of them
    // make sure that message 20 is far from the end, where the thread opens.
    await page.evaluate(() => {
      standIn.world.messages.fastify = Array.from({ length: 300 }, (_, index) => ({
        id: `m${index}`,
        role: index % 2 ? ('assistant' as const) : ('user' as const),
        origin: 'user' as const,
        createdAt: index + 1,
        parts: [
          {
            type: 'text' as const,
            id: `t${index}`,
            messageID: `m${index}`,
            text: `Line ${index}\n\n`.repeat(index % 2 ? 12 : 1),
          },
        ],
      }));
    });
    await open(page, 'Upgrade Fastify');
    await page.keyboard.press('Control+Shift+M');
    await page.keyboard.type('Line 20');
    await page.getByRole('option', { name: 'Line 20', exact: false }).last().click();
    const below = (words: string) =>
      page
        .getByRole('main')
        .getByText(words, { exact: true })
        .evaluate((element) => element.getBoundingClientRect().top);
    await soon(() => below('Line 20')).toBeLessThan(60);
    // The key leads from question to question: from 20 to 22, as 21 is an answer.
    await page.keyboard.press('Alt+PageDown');
    await soon(() => below('Line 22')).toBeLessThan(60);
    await page.locator('body > .spoken', { hasText: 'Line 22 Line 23' }).waitFor({ state: 'attached' });
    // Whoever was at a button there comes along, to those of this message.
    const copy = page.getByRole('main').getByRole('button', { name: 'Copy the answer' }).first();
    // Without `preventScroll` the test's own call could move the conversation, and it is the place
    // there from which the key goes on.
    await copy.evaluate((button) => button.focus({ preventScroll: true }));
    await page.keyboard.press('Alt+PageDown');
    // The button that had the focus belongs to an answer left behind. The focus goes to the
    // message that the key leads to.
    await page.locator('article:focus', { hasText: 'Line 24' }).waitFor();
    await page.keyboard.press('Alt+PageUp');
    await page.locator('article:focus', { hasText: 'Line 22' }).waitFor();
    // Whoever looks away for a moment is not led on.
    await page.keyboard.press('Control+,');
    await page.getByRole('button', { name: 'General' }).waitFor();
    await page.keyboard.press('Escape');
    await message(page).waitFor();
    // Leaves time for a late scroll, which could otherwise move the view just after it was
    // measured.
    await page.waitForTimeout(500);
    // `Math.abs`, as the line may have ended up a little above the edge; a plain comparison would
    // accept one that is far above it.
    await soon(async () => Math.abs(await below('Line 22'))).toBeLessThan(60);
    await page.getByRole('button', { name: 'Go to the newest' }).click();
    // The answer repeats its line twelve times. The last of them stands at the very end of the
    // conversation.
    const newest = page.getByRole('main').getByText('Line 299', { exact: true }).last();
    await newest.waitFor();
    // A notice leads to the answer that it is about, wherever somebody had read before.
    for (let back = 0; back < 3; back += 1) await page.keyboard.press('Alt+PageUp');
    await page.getByRole('button', { name: 'Go to the end' }).waitFor();
    // The conversation is left for the settings, so the click on the notice has to bring it back
    // as well as scroll it.
    await page.keyboard.press('Control+,');
    await page.getByRole('button', { name: 'General' }).waitFor();
    await page.evaluate(() =>
      standIn.emit('notification:threadClicked', { projectId: 'ledger-api', threadId: 'fastify' }),
    );
    // Above 0 once the line's top is higher than the window's lower edge: in a window 900 px high,
    // a line at 850 gives 50 and one at 950 gives -50.
    await soon(() => newest.evaluate((line) => innerHeight - line.getBoundingClientRect().top)).toBeGreaterThan(0);
    // Whoever has the keyboard below it reads on from there.
    const toEnd = page.getByRole('button', { name: 'Go to the end' });
    await toEnd.waitFor({ state: 'detached' });
    // The focus stays in the message field, where PageUp would have nothing to scroll; the key
    // moves the conversation instead.
    await message(page).press('PageUp');
    await toEnd.waitFor();
    await message(page).press('PageDown');
    await toEnd.waitFor({ state: 'detached' });
    await open(page, 'Make the invoice');
    await message(page).waitFor();
  });

  test('are reached by key also at the end, where several are in view', async () => {
    const page = await host.open({ scenario: 'busy' });
    // Forty messages of one short line each, so that several fit into the window and the last ones
    // can't be scrolled to its top.
    await page.evaluate(() => {
      standIn.world.messages.fastify = Array.from({ length: 40 }, (_, index) => ({
        id: `m${index}`,
        role: index % 2 ? ('assistant' as const) : ('user' as const),
        origin: 'user' as const,
        createdAt: index + 1,
        parts: [{ type: 'text' as const, id: `t${index}`, messageID: `m${index}`, text: `Line ${index}.` }],
      }));
    });
    await open(page, 'Upgrade Fastify');
    await page.getByRole('main').getByText('Line 39.').waitFor();
    const hears = (line: string) => page.locator('body > .spoken', { hasText: line }).waitFor({ state: 'attached' });
    await page.keyboard.press('Alt+PageUp');
    // Far more presses than there are questions left. Those beyond the end must have no effect and
    // not be remembered.
    for (let down = 0; down < 10; down += 1) await page.keyboard.press('Alt+PageDown');
    // The last question is 38, as 39 is an answer.
    await hears('Line 38.');
    await page.keyboard.press('Alt+PageUp');
    // One step back from 38. Had the place been taken from what stands at the top of the window,
    // the key would have gone on from an earlier message.
    await hears('Line 36.');
  });
});

test('a quick question is answered beside the thread, and can become a thread', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Stop sending accepted');
  await page.keyboard.press('Control+Shift+A');
  await page.getByRole('textbox', { name: 'Side question' }).fill('What does 409 mean here?');
  await page.keyboard.press('Enter');
  const aside = page.getByRole('region', { name: 'Side chat' });
  await aside.getByText('The sender treats it as delivered.').waitFor();
  const spoken = page.getByRole('tabpanel', { name: 'Ask' }).locator('.spoken');
  // The announcement may begin with other words, but it has to end with the end of the answer, so
  // it is complete.
  await soon(() => spoken.textContent()).toMatch(/treats it as delivered\.$/);
  // Once heard, it is no news when the chat is opened again.
  await page.getByRole('tab', { name: 'Files' }).click();
  await page.keyboard.press('Control+Shift+A');
  // An announcement would come shortly after the chat is opened; without the pause, its absence
  // would prove nothing.
  await page.waitForTimeout(500);
  expect(await spoken.textContent()).toBe('');
  // Another model answers, and asks back.
  await page.locator('.dock').getByRole('combobox', { name: 'Thinking' }).click();
  await page.getByRole('option', { name: 'Low' }).click();
  await page.getByRole('textbox', { name: 'Side question' }).fill('Ask me which');
  // Ask makes way for Stop, and one writes on.
  await page.getByRole('button', { name: 'Ask', exact: true }).press('Enter');
  // The button that had the focus is gone as the answer begins. The focus must go to the field, or
  // a person at the keyboard would have to start again from the top of the page.
  await page.getByRole('textbox', { name: 'Side question' }).and(page.locator(':focus')).waitFor();
  // Whoever hears the window is told, and led there by the same key as to the cards of threads, wherever they are.
  await soon(() => spoken.textContent()).toBe('The side chat asks you something.');
  await page.getByRole('tab', { name: 'Files' }).click();
  // The chat is out of sight now, so the key that follows has to open it and not merely move the
  // focus.
  await aside.waitFor({ state: 'detached' });
  await page.keyboard.press('Control+j');
  await aside.getByRole('region', { name: 'Question' }).and(page.locator(':focus')).waitFor();
  // From there it leads on from thread to thread.
  for (const name of ['Drop the legacy', 'Make the invoice table']) {
    // The question of the open thread's side chat came first; each further press goes on to a
    // thread that waits.
    await page.keyboard.press('Control+j');
    await page.getByRole('heading', { name, level: 1 }).waitFor();
  }
  await open(page, 'Stop sending accepted');
  await page.keyboard.press('Control+j');
  // The question is still open after the round through the other threads, and the key finds it
  // again from its own thread.
  await aside.getByRole('region', { name: 'Question' }).and(page.locator(':focus')).waitFor();
  await aside.getByRole('radio', { name: 'The second' }).press('Space');
  await aside.getByRole('button', { name: /^Answer/ }).press('Enter');
  // With the question answered, its card is gone and the field takes the keyboard again.
  await page.getByRole('textbox', { name: 'Side question' }).and(page.locator(':focus')).waitFor();
  // The same answer comes a second time, after the question was settled, so two of them stand in
  // the chat.
  await soon(() => aside.getByText('The sender treats it as delivered.').count()).toBe(2);
  // The second prompt's fourth argument has the level that was chosen for this chat.
  expect((await callsOf(page, 'agent:sendTemporaryPrompt'))[1]?.[3]).toMatchObject({ thinkingLevel: 'low' });
  await aside.getByText('Ask me which').hover();
  // Both questions have such a button; the last belongs to 'Ask me which'.
  await aside.getByRole('button', { name: 'More for this message' }).last().click();
  await page.getByRole('menuitem', { name: 'Delete from here on' }).click();
  await soon(() => aside.getByText('Ask me which').count()).toBe(0);
  // Written before the chat is kept and sent only after that, with Enter further down: keeping the
  // chat must leave the draft in its field.
  await page.getByRole('textbox', { name: 'Side question' }).fill('And 410?');
  await page.getByRole('button', { name: 'Keep it here' }).click();
  await page.getByText('“What 409 means” is kept with this thread.').waitFor();
  await page.getByRole('region', { name: 'Kept side chats' }).getByRole('button', { name: 'What 409 means' }).waitFor();
  await threads(page).getByRole('button', { name: 'Stop sending accepted' }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Delete…' }).click();
  // A kept side chat belongs to its thread and goes with it, so the question names it before
  // anything is lost.
  await page.getByRole('alertdialog').getByText('go for good, with the side chat “What 409 means”').waitFor();
  // The thread is needed for the next steps.
  await page.getByRole('button', { name: 'Cancel' }).click();
  await page.getByRole('textbox', { name: 'Side question' }).press('Enter');
  await page.getByRole('button', { name: 'Make it a thread' }).click();
  await page.getByRole('heading', { name: 'What 409 means' }).waitFor();
});

test('a side chat that asks calls for its user, wherever that one is', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Stop sending accepted');
  await page.keyboard.press('Control+Shift+A');
  // Holds the chat back at its beginning, so that its question comes only after the person has
  // gone to another thread.
  await page.evaluate(() => standIn.held.set('agent:touchTemporaryChat', Promise.withResolvers()));
  await page.getByRole('textbox', { name: 'Side question' }).fill('Ask me which');
  // The second click is not meant for Stop, which stands there by then.
  await page.getByRole('button', { name: 'Ask', exact: true }).dblclick();
  // Read right after the two clicks: the second would have stopped the chat that the first began.
  expect(await callsOf(page, 'agent:abortTemporaryChat')).toEqual([]);
  await open(page, 'Upgrade Fastify');
  // The chat goes on now, out of sight, and its question has to be told in a notice that names the
  // thread.
  await page.evaluate(() => standIn.held.get('agent:touchTemporaryChat')?.resolve());
  const notice = page.locator('.notice').getByText(/^The side chat of “Stop sending accepted.*” asks you something\.$/);
  await notice.waitFor();
  // The name fits both '1 needs you' and '6 need you'.
  const calls = page.getByRole('button', { name: /needs? you/ });
  // `parseInt` reads the number at the start and ignores the words: '6 need you' gives 6. It is
  // compared with itself later, so the test does not depend on how many cards the scenario has.
  const waiting = parseInt(await calls.innerText());
  await calls.click();
  const card = page.getByRole('region', { name: /^Side chat of Stop sending accepted/ });
  await card.getByRole('radio', { name: 'The second' }).click();
  await card.getByRole('button', { name: /^Answer/ }).click();
  await card.waitFor({ state: 'detached' });
  // One fewer than before, so the side chat had been counted among those that wait.
  await soon(async () => parseInt(await calls.innerText())).toBe(waiting - 1);
  // The answer was given on the rail, and the notice goes with the question without being closed.
  expect(await notice.count()).toBe(0);
});

test('an agent that has not told its models yet is not said to offer none', async () => {
  const page = await host.open({ scenario: 'busy' });
  // Nobody resolves this promise, so the page stays in the state that is checked. `await using`
  // keeps the script from reaching the tests that follow in the same tab.
  await using _ = await page.addInitScript(() => {
    standIn.held.set('agent:listProviderSnapshot', Promise.withResolvers());
  });
  // The models are asked for as the page starts, which has happened already. Only another start
  // meets the hold.
  await page.reload();
  await open(page, 'Upgrade Fastify');
  await page.getByRole('combobox', { name: 'Agent' }).click();
  await page.getByRole('option', { name: 'Claude Code' }).click();
  await page.getByText('Claude Code is still being asked for its models.').first().waitFor();
});

// The number is how many messages the thread gets.
test.each([
  ['far up in a long thread', 60],
  ['in messages that are deleted', 1],
])('an agent that worked %s has the model that it had there', async (_where, length) => {
  const page = await host.open({ scenario: 'busy' });
  await page.evaluate((length) => {
    const [said] = standIn.world.messages['fastify']!;
    // Copies of one message with ids of their own, as messages that share an id could not be told
    // apart.
    standIn.world.messages['fastify'] = Array.from({ length }, (_, at) => ({ ...said!, id: `said-${at}` }));
    // The thread works with another agent now, so choosing the agent below is a change for which a
    // model has to be found.
    standIn.changeThread('fastify', { settings: { harnessId: 'codex', providerId: 'openai', modelId: 'gpt' } });
    // Lets the calls through to `standIn.invoke` and changes a single answer: the entries of
    // 'thread:harnessUsage' all get the model 'sonnet', which the last line looks for.
    const invoke = async (...asked: Parameters<typeof standIn.invoke>) => {
      const answer = await standIn.invoke(...asked);
      return asked[0] === 'thread:harnessUsage'
        ? (answer as object[]).map((each) => ({ ...each, modelId: 'sonnet' }))
        : answer;
    };
    // The page calls through `api`, so this works for calls from here on. It has to happen before
    // the thread is opened and its agent chosen.
    Object.assign(api, { invoke });
  }, length);
  await open(page, 'Upgrade Fastify');
  await page.getByRole('combobox', { name: 'Agent' }).click();
  await page.getByRole('option', { name: 'Claude Code' }).click();
  await page.getByRole('combobox', { name: 'Model' }).filter({ hasText: 'Sonnet 4.5' }).waitFor();
});

test('a thread chooses all that its model and its machine offer', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Upgrade Fastify');
  const choose = async (what: string, choice: string) => {
    await page.getByRole('combobox', { name: what }).click();
    await page.getByRole('option', { name: choice }).click();
  };
  // The settings of the latest change, which is the third argument. The optional chaining gives
  // undefined before the first change, so the comparison is tried again.
  const settings = async () => (await callsOf(page, 'thread:updateSettings')).at(-1)?.[2];
  await choose('Model', 'Sonnet 4.5');
  // The menu closes after a choice, so it is opened once for each.
  for (const choice of ['Fast', '1M context']) {
    await page.getByRole('button', { name: 'Speed and context' }).click();
    await page.getByRole('menuitem', { name: choice }).click();
  }
  // One change carries all three choices: each adds to those before it.
  await soon(settings).toMatchObject({ modelId: 'sonnet', inferenceMode: 'fast', contextWindow: 1_000_000 });
  // What only the other machine has chooses its own model.
  await page.evaluate(() => {
    const thread = standIn.world.threads.find(({ id }) => id === 'fastify');
    // `settings` is given as a whole, so the ones that the thread has are spread in first;
    // otherwise only the machine would be left.
    standIn.changeThread('fastify', { settings: { ...thread?.settings, vantleId: 'rack' } });
  });
  await choose('Agent', 'opencode');
  // `toEqual` and not `toMatchObject`: the speed and the context of the model before must not come
  // along to an agent that knows neither.
  await soon(settings).toEqual({
    harnessId: 'opencode',
    modelId: 'default',
    vantleId: 'rack',
    permissionLevel: 'auto_review',
  });
  await page.getByRole('combobox', { name: 'Model' }).filter({ hasText: 'Default' }).waitFor();
  // The default model has no speeds or contexts to choose from, so the button that led to them
  // goes.
  await soon(() => page.getByRole('button', { name: 'Speed and context' }).count()).toBe(0);
  await page.getByRole('combobox', { name: 'Permissions' }).click();
  await page.getByRole('option', { name: 'can’t ask you' }).waitFor();
});

test('a chat that goes to another machine is promised no checkout', async () => {
  const page = await host.open({ scenario: 'assisted' });
  await open(page, 'Upgrade Fastify');
  await page.evaluate(() => {
    // The answer for a chat that belongs to no project with a repository: asking for its remotes
    // fails. The page has to draw its conclusion from that, not show the failure.
    standIn.failing.set('git:remotes', 'Project not found: inbox');
    standIn.changeThread('fastify', { projectId: 'inbox' });
  });
  await page.getByTitle('The machine that this thread works on').click();
  await page.getByRole('menuitem', { name: 'test-rack' }).click();
  // Without a repository there is nothing to check out on the other machine, so the dialog speaks
  // of an empty folder.
  await page.getByRole('dialog').getByText('In an empty folder').waitFor();
});

describe('cards', () => {
  test('are reached and answered by keys, the longest wait first', async () => {
    const page = await host.open({ scenario: 'busy' });
    await page.keyboard.press('Control+j');
    const command = page.getByRole('region', { name: 'Permission request' });
    await command.getByText('docker compose down --volumes').waitFor();
    // The card itself has the focus, not one of its buttons, so a stray Enter or Space presses
    // nothing.
    await soon(() => command.evaluate((card) => card === document.activeElement)).toBe(true);
    await soon(() => command.getByRole('button', { name: 'Allow always' }).count()).toBe(0);
    await page.waitForTimeout(500);
    // The sentence contains an 'r', which rejects the request further down when it is pressed
    // alone. As part of words that were meant for another place, neither it nor the Enter after
    // them may answer.
    await page.keyboard.type('hang on, are you sure');
    await page.keyboard.press('Enter');
    // Leaves a pause after the typing, so that the next key stands on its own.
    await page.waitForTimeout(1_100);
    expect(await callsOf(page, 'agent:replyPermission')).toEqual([]);
    await page.keyboard.press('r');
    await soon(() => callsOf(page, 'agent:replyPermission')).toEqual([
      ['ledger-api', 'permission-drop', 'reject', undefined],
    ]);

    await page.keyboard.press('Control+j');
    const option = page.getByRole('main').getByRole('radio', { name: 'Between cells' });
    // Compares the card around the option with the focused element, again because the card and not
    // the option is to have the keyboard.
    await soon(() => option.evaluate((each) => each.closest('.card') === document.activeElement)).toBe(true);
    await page.waitForTimeout(800);
    // There is no ninth one, and who sees that takes another at once.
    await page.keyboard.type('92');
    // What is half written stays with the card when the app quits or the reader leaves it.
    const answer = page.getByRole('main').getByRole('textbox', { name: 'Your own answer' });
    await answer.fill('By row');
    await page.evaluate(() => standIn.emit('window:beforeQuit'));
    // The arguments of one saved draft for the first question of this card; only the text differs
    // between the calls.
    const kept = (text: string) => ['atlas-web', 'table', 'card-table', 0, [text], undefined];
    // Read at once: quitting has to save 'By row' without waiting for a pause in the typing.
    // 'Between cells' comes from the key 2.
    expect(await callsOf(page, 'agent:updateQuestion')).toEqual([kept('Between cells'), kept('By row')]);
    await answer.fill('By column');
    // Leaving the thread has to save the last words just as quitting does.
    await page.keyboard.press('Control+n');
    await soon(() => callsOf(page, 'agent:updateQuestion')).toEqual([
      kept('Between cells'),
      kept('By row'),
      kept('By column'),
    ]);
    await open(page, 'Make the invoice');
    await page.getByRole('main').getByRole('radio', { name: 'Between cells' }).waitFor();
    // The small letters are on purpose. Typed at the card, the words still choose the option
    // 'Between cells', and it is sent in the option's own spelling.
    await page.keyboard.type('between cells');
    await page.keyboard.press('Enter');
    await soon(() => callsOf(page, 'agent:answerQuestion')).toEqual([
      ['atlas-web', 'table', 'card-table', [['Between cells']]],
    ]);
  });

  test('take the first click of whoever comes from another window', async () => {
    const page = await host.open({ scenario: 'busy' });
    await page.keyboard.press('Control+j');
    const command = page.getByRole('region', { name: 'Permission request' });
    const allow = command.getByRole('button', { name: 'Allow once' });
    await allow.waitFor();
    // The card has been in view for a second, so the click below comes from somebody who could
    // read it.
    await page.waitForTimeout(1_000);
    const { x = 0, y = 0 } = (await allow.boundingBox()) ?? {};
    // A bare mouse click at the button's place. The pointer was not over the page before, as when
    // somebody comes from another window, and no earlier click has woken the card.
    await page.mouse.click(x + 5, y + 5);
    await soon(async () => (await callsOf(page, 'agent:replyPermission')).length).toBe(1);
  });

  test('are not allowed by key while somebody writes what to do instead', async () => {
    const page = await host.open({ scenario: 'busy' });
    await open(page, 'Drop the legacy');
    const command = page.getByRole('region', { name: 'Permission request' });
    await command.getByRole('button', { name: 'Say what to do instead' }).click();
    await page.keyboard.type('Keep the volumes');
    // Waits until nothing is marked as unread, so that the keys below are not passed over for that
    // reason.
    await soon(() => page.locator('[data-unread]').count()).toBe(0);
    // From the text field back to the card, where its keys would count.
    await command.focus();
    // One key that rejects and one that would allow. The single reply is a rejection with the
    // written words, so Ctrl+Enter has allowed nothing.
    for (const key of ['r', 'Control+Enter']) await page.keyboard.press(key);
    await soon(async () => (await callsOf(page, 'agent:replyPermission')).map((args) => args.slice(2))).toEqual([
      ['reject', 'Keep the volumes'],
    ]);
  });

  test('leave what was being written to them in the composer as they go', async () => {
    const page = await host.open({ scenario: 'busy' });
    await open(page, 'Drop the legacy');
    await page.getByRole('button', { name: 'Say what to do instead' }).click();
    await page.keyboard.type('Keep the volumes');
    await page.evaluate(() => {
      // The default object stands in when nobody asks, so that the two names are strings in either
      // case.
      const [{ id: requestId, sessionId } = { id: '', sessionId: '' }] = standIn.world.permissions['drop'] ?? [];
      // The list is emptied along with the event, so the page finds the same thing if it asks for
      // the open requests again.
      standIn.world.permissions['drop'] = [];
      // The request was settled elsewhere, so the card goes although the person has not answered
      // it here.
      standIn.emit('agent:event', { type: 'permission.replied', sessionId, requestId, reply: 'reject' });
    });
    await soon(() => message(page).inputValue()).toBe('Keep the volumes');
  });

  test('take no press that was meant for the one before', async () => {
    const page = await host.open({ scenario: 'busy' });
    await page.evaluate(() => {
      const { world } = standIn;
      const [request] = world.permissions['drop'] ?? [];
      if (!request) throw new Error('Nobody asks.');
      // Without questions, the rail holds cards of one kind, whose buttons come to stand in the
      // same places.
      world.questions = {};
      // Three threads get the same request under different ids, so the cards look alike and are
      // equally tall.
      for (const id of ['drop', 'table', 'rotate']) world.permissions[id] = [{ ...request, id }];
      // The reload starts the page's world again; what is not saved before it would be lost.
      standIn.save();
    });
    await page.reload();
    await page.getByRole('button', { name: 'need you' }).click();
    await open(page, 'Upgrade Fastify');
    // How many requests have been answered so far, whichever cards they belong to.
    const answers = async () => (await callsOf(page, 'agent:replyPermission')).length;
    const allow = page.getByRole('complementary', { name: 'Needs you' }).getByRole('button', { name: 'Allow once' });
    /** Between two calls the page's clock stands still: how fast the hand is must not depend on the machine. */
    const pass = (ms: number) =>
      page.evaluate((by) => {
        // The new function returns a fixed number, counted on from what the clock said last:
        // `pass(200)` moves it by 200 ms and stops it again.
        const now = performance.now() + by;
        performance.now = () => now;
      }, ms);
    // The list would be scrolled in search of a place where the click counts.
    await soon(() => page.locator('[data-unread]').count()).toBe(0);
    // Stops the clock where it is, before the first click.
    await pass(0);
    // The place of the first button, kept so that later clicks go to the same point of the window
    // whatever stands there by then.
    const { x = 0, y = 0 } = (await allow.first().boundingBox()) ?? {};
    await allow.first().click({ position: { x: 5, y: 5 } });
    await soon(() => allow.count()).toBe(2);
    // The second one comes to stand there.
    await soon(async () => (await allow.first().boundingBox())?.y).toBe(y);
    // How many pixels the hand slips and how long it waits: a second press at once, one 2 px aside
    // after 200 ms, and one 200 ms later. That is 400 ms after the first click by the page's
    // clock, so all three may still be meant for the card that has gone.
    for (const [slip, gap] of [
      [0, 0],
      [2, 200],
      [0, 200],
    ] as const) {
      await pass(gap);
      await page.mouse.click(x + 5 + slip, y + 5);
    }
    // One answer, the first: the three presses hit the next card's button and did not count.
    expect(await answers()).toBe(1);
    // A second later, a press in the very same place is a new decision.
    await pass(1_000);
    await soon(() => page.locator('[data-unread]').count()).toBe(0);
    await page.mouse.click(x + 5, y + 5);
    await soon(answers).toBe(2);
  });

  test('stand on a rail that lies over the conversation, and then not below it', async () => {
    const page = await host.open({ scenario: 'busy', width: 1_000, height: 700 });
    await page.getByRole('button', { name: 'need you' }).click();
    // At this width the rail lies over the conversation. The thread that is open here has a card
    // of its own, which would be there twice.
    await open(page, 'Drop the legacy');
    const command = page.getByRole('region', { name: 'Permission request' });
    await command.getByText('Critical').waitFor();
    const below = page.getByRole('main').getByRole('button', { name: 'Allow once' });
    // The card is offered on the rail alone, so nobody answers one that is half hidden under it.
    await soon(() => below.count()).toBe(0);
    // Closing the rail has to bring the card back to its conversation, or it could not be answered
    // there.
    await page.getByRole('button', { name: 'Close', exact: true }).click();
    await below.waitFor();
  });

  // Width and height of the window, then the size of the letters. Larger letters make cards and
  // notices taller, which is when they might meet.
  test.each([
    [1_000, 700, 13],
    [1_440, 900, 13],
    [1_900, 1_000, 20],
  ])('lie under no news, nor does the composer under them, at %i by %i and %i px', async (width, height, letters) => {
    const page = await host.open({ scenario: 'busy', width, height });
    await page.evaluate((appFontSize) => {
      // Saved before the reload, so that the page starts with this size and is laid out for it
      // from the beginning.
      standIn.config = { ...standIn.config, appFontSize };
      standIn.save();
    }, letters);
    await page.reload();
    const news = { type: 'error', message: 'A server of the project has ended. Its log says why.' } as const;
    // Tells whether a notice lies over the part of a card that can be seen. The card is first cut
    // to its scrolling area: one from 100 to 900 in an area that ends at 700 counts down to 700.
    // Two boxes overlap when each begins before the other ends, from top to bottom and from left
    // to right.
    const covered = () =>
      page.evaluate(() =>
        [...document.querySelectorAll('.card')].some((card) => {
          const seen = card.closest('.scroll')?.getBoundingClientRect() ?? new DOMRect();
          const box = card.getBoundingClientRect();
          const [top, bottom] = [Math.max(seen.top, box.top), Math.min(seen.bottom, box.bottom)];
          return [...document.querySelectorAll('.notice')].some((notice) => {
            const over = notice.getBoundingClientRect();
            return over.top < bottom && over.bottom > top && over.left < box.right && over.right > box.left;
          });
        }),
      );
    await page.getByRole('button', { name: 'need you' }).waitFor();
    await page.keyboard.press('Control+j');
    await page.getByRole('button', { name: 'Allow once' }).waitFor();
    await page.evaluate((event) => standIn.emit('app:toast', event), news);
    await page.getByRole('alert').waitFor();
    // Tried again until it holds, as the page may still be making room for the notice.
    await soon(covered).toBe(false);
    await page.getByRole('button', { name: 'need you' }).click();
    await page.getByRole('complementary', { name: 'Needs you' }).waitFor();
    await soon(covered).toBe(false);
    await message(page).fill('Wait');
    // `trial` makes Playwright's checks, among them that nothing else would catch the click, and
    // then does not click. Send is free, and 'Wait' is not sent.
    await page.getByRole('button', { name: 'Send', exact: true }).click({ trial: true });

    // The list is never narrower than its buttons.
    const edge = page.getByRole('separator', { name: 'Width of the thread list' });
    // Where the list has no edge that can be moved, there is nothing more to check.
    if (!(await edge.isVisible())) return;
    await edge.focus();
    // More steps than it takes to reach the smallest width, so the buttons are checked at that
    // width.
    for (let times = 0; times < 15; times += 1) await page.keyboard.press('ArrowLeft');
    for (const name of ['New thread', 'Settings'])
      await page.getByRole('button', { name, exact: true }).click({ trial: true });
  });

  test('take what is typed into them along to the rail and back', async () => {
    const page = await host.open({ scenario: 'busy', width: 1_000, height: 700 });
    const rail = page.getByRole('complementary', { name: 'Needs you' });
    // The options for finding each field, kept because the same field is looked for in two places:
    // below the conversation and on the rail.
    const instead = { name: 'What to do instead' };
    const own = { name: 'Your own answer' };
    await open(page, 'Drop the legacy');
    await page.getByRole('button', { name: 'Say what to do instead' }).click();
    await page.keyboard.type('Keep the volumes');
    // It closes only a field without words.
    await page.keyboard.press('Escape');
    await page.getByRole('button', { name: 'need you' }).click();
    // The words were typed into the card below the conversation, and the same request on the rail
    // has to show them.
    await soon(() => rail.getByRole('textbox', instead).inputValue()).toBe('Keep the volumes');

    await open(page, 'Make the invoice');
    await rail.getByRole('textbox', own).fill('By colu');
    // Before a pause lets the card save it.
    await page.keyboard.type('mn');
    await page.keyboard.press('Escape');
    const field = page.getByRole('main').getByRole('textbox', own);
    // The way back: the last two letters were typed just before the rail was closed, so they must
    // not depend on a save that waits for a pause.
    await soon(() => field.inputValue()).toBe('By column');
    // What begins like an option is still the person's own answer.
    await field.fill('Not at all');
    await page.keyboard.type(', or by page');
    // 'Not at all' could be taken for the beginning of an option. If it were, the letters typed
    // after it would not reach the field.
    await soon(() => field.inputValue()).toBe('Not at all, or by page');
  });

  test('a sign-in happens in the browser, and the agent hears of it once it is done', async () => {
    const page = await host.open({ scenario: 'busy' });
    await open(page, 'Rotate the webhook signing key');
    await page.evaluate(() => {
      // The scenario's card is given another question. Its ids stay the same, so the event below
      // changes the card that waits and adds none.
      const [card] = standIn.world.questions.rotate!;
      const target = {
        utilityId: 'tickets',
        name: 'Tickets',
        endpoint: 'tickets.example',
        grantScope: 'global',
      } as const;
      card!.questions = [
        {
          prompt: 'Sign in to Tickets',
          description: 'Tickets asks who you are.\n\n**Server**\n`tickets.example`',
          custom: false,
          mcpSignIn: target,
        },
      ];
      standIn.emit('agent:event', {
        type: 'question.asked',
        sessionId: card!.sessionId,
        requestId: card!.requestId,
        questions: card!.questions,
      });
    });
    // The description has to name the server, so that a person knows where they sign in before
    // they do it.
    const card = page.getByRole('main').getByRole('region', { name: 'Sign-in', description: /tickets\.example/ });
    await card.getByRole('button', { name: 'Sign in' }).click();
    await page.getByRole('alert').waitFor();
    // The first attempt failed, and the alert says so. The agent must not take that for an answer,
    // so the card stays open for another try.
    expect(await callsOf(page, 'agent:answerQuestion')).toEqual([]);

    await page.evaluate(() => {
      // A sign-in that succeeds: it first sends the address to open, then returns the state
      // 'connected'.
      const signIn = async () => {
        standIn.emit('utilities:oauthEvent', {
          utilityId: 'tickets',
          kind: 'authorize',
          authUrl: 'https://tickets.invalid/authorize',
        });
        return { utilityId: 'tickets', state: 'connected' };
      };
      // Only the authorizing is replaced; the other calls still go to `standIn`, where the list
      // below finds the answer.
      Object.assign(api, {
        invoke: (...call: Parameters<typeof standIn.invoke>) =>
          call[0] === 'utilities:oauthAuthorize' ? signIn() : standIn.invoke(...call),
      });
    });
    // The wait for the new window begins before the click that opens it, or it could come and go
    // unnoticed.
    const browser = page.waitForEvent('popup');
    await card.getByRole('button', { name: 'Sign in' }).click();
    await browser;
    // The answer goes out by itself once the sign-in is done; nothing more is clicked on the card.
    await soon(() => callsOf(page, 'agent:answerQuestion')).toEqual([
      ['ledger-api', 'rotate', 'card-rotate', [['signed_in']]],
    ]);
  });

  test('secrets are answered on the rail, from another thread, and each says what it is', async () => {
    const page = await host.open({ scenario: 'busy' });
    await page.evaluate(() => {
      const { sessionId, requestId, questions } = standIn.world.questions.rotate![0]!;
      // Pushed into the array that `standIn` holds, and the same array goes out with the event, so
      // the world and the news agree on two secrets.
      questions.push({ prompt: 'Old key?', secretRequest: true, secretId: 'EF', secretEnvironmentVariable: 'KEY_2' });
      standIn.emit('agent:event', { type: 'question.asked', sessionId, requestId, questions });
    });
    await page.getByRole('button', { name: '6 need you' }).click();
    const card = page.getByRole('complementary', { name: 'Needs you' }).getByRole('region', { name: 'Secret request' });
    await card.getByRole('textbox', { name: 'WEBHOOK_SIGNING_KEY_NEXT' }).fill('whsec_1');
    // The field is named after its variable, and its description begins with the question that the
    // agent asked.
    await card.getByRole('textbox', { name: 'KEY_2', description: /^Old key\? The agent is told/ }).fill('whsec_0');
    await card.getByRole('button', { name: 'Save secrets' }).click();
    const values = [
      { secretId: 'AB12CD34', value: 'whsec_1' },
      { secretId: 'EF', value: 'whsec_0' },
    ];
    // Both values go in one call, each beside the id of its own secret, so they can't be mixed up
    // by their order.
    await soon(() => callsOf(page, 'agent:answerSecret')).toEqual([['ledger-api', 'rotate', 'card-rotate', values]]);
    await soon(() => card.count()).toBe(0);
  });
});

test('the palette finds commands and threads, and settings change the page at once', async () => {
  const page = await host.open({ scenario: 'busy' });
  await page.keyboard.press('Control+k');
  // The beginning of the second word is enough to find the command, and Enter takes the first
  // match.
  await page.keyboard.type('light th');
  await page.keyboard.press('Enter');
  await soon(() => page.evaluate(() => document.documentElement.className)).toBe('');
  await page.keyboard.press('Control+,');
  await page.getByRole('radio', { name: 'Dark' }).click();
  // The theme is a class on the root element, so it changes without a reload.
  await soon(() => page.evaluate(() => document.documentElement.className)).toBe('dark');
  await page.keyboard.press('Escape');
  await page.keyboard.press('Control+k');
  await page.keyboard.type('tls');
  await page.keyboard.press('Enter');
  // The words led to a thread, and opening it shows the draft that belongs to it.
  await soon(() => message(page).inputValue()).toContain('Read through the TLS session cache');
  // A conversation with the words takes its place above the files later.
  await page.evaluate(() => standIn.held.set('threads:search', Promise.withResolvers()));
  await page.keyboard.press('Control+k');
  await page.keyboard.type('sender.ts');
  // Finds whichever option is selected at the time, so it would show if the selection moved to
  // another one.
  const chosen = page.getByRole('option', { selected: true });
  await chosen.filter({ hasText: 'src/webhooks' }).waitFor();
  await page.evaluate(() => standIn.held.get('threads:search')?.resolve());
  // The late result is in the list now, and the selection could have slipped to it.
  await page.getByRole('option', { name: /Stop sending accepted webhooks again/ }).waitFor();
  // The file must still be the one that is selected: somebody who presses Enter at this moment
  // means what they saw a moment ago.
  expect(await chosen.textContent()).toContain('src/webhooks');
  await page.keyboard.press('Escape');
  // What would take the open thread away waits until it is chosen.
  await page.keyboard.press('Control+k');
  await page.keyboard.type('archive');
  await page.getByRole('option', { name: /^This thread: Archive/ }).waitFor();
  // Pressed without moving the selection. The command to archive fits the word, but it may not be
  // what Enter takes by itself.
  await page.keyboard.press('Enter');
  expect(await callsOf(page, 'archive:set')).toEqual([]);
});
