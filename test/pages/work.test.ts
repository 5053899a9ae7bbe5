/*
 * Drives the app's page in a browser and checks work on changed files, commits, open files,
 * scopes, notes, plans and captions. One PageHost is started before the tests and disposed of
 * after them, and each test opens its own page in the 'busy' scenario. Inside that page, tests
 * reach a global named standIn: they change its world, let a channel fail or hold it back, and
 * emit events. What the page did is then read from its visible text or from the calls that callsOf
 * returns. The steps of a test build on one another, so text, focus and call counts carry over
 * from one step to the next.
 */
import type { Locator } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import type { PageApi } from '../../src/lib/ipc/page-api.ts';
import type { VideoStudioState } from '../../src/lib/types/video.ts';
import { CONNECTION_LOST } from '../../src/lib/vantles/lost-answer.ts';
import { PageHost } from './open-pages.ts';
import { callsOf, message, open, soon, threads, openFifth } from './steps.ts';

/**
 * Exists only inside the browser, so it may be used only in functions handed to page.evaluate. The
 * declaration gives it a type and creates nothing at run time.
 */
declare const api: PageApi;
let host: PageHost;
beforeAll(async () => {
  // Assigned before the first test runs. The tests share this one host, so nothing that a single
  // test needs for itself should be kept on it.
  host = await PageHost.start();
});
// The arrow function returns the promise of the disposal, so the runner waits until the host has
// ended.
afterAll(() => host[Symbol.asyncDispose]());

/** Some lines around the class, as the clipboard gets them. */
function copyClass(diff: Element): string {
  // This runs in the page through evaluate, which sends only the function's source text. It must
  // therefore use nothing from the module around it, neither a constant nor an import.
  const lines = [...diff.querySelectorAll('code')];
  // The last match counts, since both sides of a change may show the line. Without a match the
  // index is -1, so lines[-5] below is undefined and the function returns an empty text rather
  // than throwing.
  const at = lines.findLastIndex(({ textContent }) => textContent.startsWith('export class Sender'));
  // Inside a '.pair' two code elements make up one row, so the distances double: 4 elements back
  // are two rows up and 2 ahead are one row down. Otherwise 2 back and 1 ahead reach the same
  // rows.
  const isPaired = lines[at]?.closest('.pair') !== null;
  const [first, last] = [lines[at - (isPaired ? 4 : 2)], lines[at + (isPaired ? 2 : 1)]];
  if (!first || !last) return '';
  // On an element, the offset of a selection counts child nodes and not letters. From 0 to
  // childNodes.length takes both outer lines whole.
  getSelection()?.setBaseAndExtent(first, 0, last, last.childNodes.length);
  // The event brings a DataTransfer of its own, so the system clipboard stays out of it. A copy
  // event made by script fills nothing by itself: text is in there only if a listener of the page
  // has put it there, and it must bubble to reach a listener further up.
  const clipboardData = new DataTransfer();
  first.dispatchEvent(new ClipboardEvent('copy', { bubbles: true, cancelable: true, clipboardData }));
  return clipboardData.getData('text/plain');
}

describe('changes', () => {
  test('are read turn by turn and undone, but for the files that changed since', async () => {
    const page = await host.open({ scenario: 'busy' });
    await open(page, 'Upgrade Fastify');
    await page
      .getByRole('main')
      .getByRole('region', { name: 'Changed files' })
      .first()
      .getByRole('button', { name: 'Undo this turn' })
      .click();
    const question = page.getByRole('alertdialog', { name: 'Undo this turn?' });
    // A waitFor that finds nothing fails the test when its time is up, so here and further down it
    // serves as the assertion.
    await question.getByText('client.ts changed after this turn and stays as it is.').waitFor();
    // A key that is held or pressed twice must not answer it.
    expect(await question.locator(':focus').textContent()).toBe('Keep everything');
    await page.evaluate(() => standIn.emit('app:toast', { type: 'error', message: 'A server has ended.' }));
    await page.getByRole('alert').waitFor();
    // A missing box counts as 0. While the question has no box yet, the comparison below is false,
    // since no alert can then stand 40 pixels above it.
    const top = async (of: Locator) => (await of.boundingBox())?.y ?? 0;
    await soon(async () => (await top(page.getByRole('alert'))) + 40 < (await top(question))).toBe(true);
    // Neither what another thread has written, too, nor what no tool named.
    await question.getByRole('button', { name: 'Undo only the other 6' }).waitFor();
    // The button above leaves out 2 of the 8 files, and this one takes them all. The ninth file of
    // the turn is client.ts, which the question has said stays, hence '9 files, 8 undone' further
    // down.
    await question.getByRole('button', { name: 'Undo all 8 files' }).click();
    // The fourth argument of the call carries the paths. Their number is checked here, not which
    // ones they are.
    await soon(async () => (await callsOf(page, 'checkpoint:rollback'))[0]?.[3]).toMatchObject({
      paths: expect.toSatisfy((paths: string[]) => paths.length === 8),
    });
    await page.getByRole('tabpanel').getByText('9 files, 8 undone').waitFor();

    await page.getByRole('tabpanel').getByRole('button', { name: 'sender.ts' }).first().click();
    const shown = page.getByRole('region', { name: 'Changes of the file' });
    // The evaluation below reads the lines once and does not wait for them, so the class has to be
    // on the page first.
    await shown.getByText('export class Sender').waitFor();
    // Four lines of the diff: two before the class, the class itself and one after it. The empty
    // second line and the indentation of the brace have to survive, and nothing that the view
    // adds, such as a line number, may get in.
    const copied = 'import type { WebhookJob } from "./webhook-job.ts";\n\nexport class Sender {\n  }';
    expect(await shown.evaluate(copyClass)).toBe(copied);

    // Opens the same changes in a larger view with a list of turns and files. The same text is
    // expected from it below, so the layout must make no difference to what is copied.
    await page.keyboard.press('Control+Shift+D');
    await page
      .getByRole('region', { name: 'Turns and files' })
      .getByRole('button', { name: 'sender.ts' })
      .first()
      .click();
    await shown.getByText('const { url }').waitFor();
    expect(await shown.evaluate(copyClass)).toBe(copied);
    // A screen reader calls what is struck out deleted, also lines that nobody has changed.
    expect(await shown.locator('s, del').count()).toBe(0);
    await page.getByRole('button', { name: 'Redo this file' }).click();
    // Comparing the whole list also proves that there was just one call, for this one path. The
    // other seven files that were undone stay undone.
    await soon(() => callsOf(page, 'checkpoint:redo')).toEqual([
      ['ledger-api', 'fastify', 'turn-b', { paths: ['src/webhooks/sender.ts'], anyway: false }],
    ]);
    await page.keyboard.press('Escape');
    await message(page).waitFor();
    await page.keyboard.press('Control+k');
    await page.keyboard.type('undo the last');
    await page.keyboard.press('Enter');
    // A locator is looked up anew at each use, so this constant finds the second question as well,
    // which the command palette has opened.
    await question.getByText('stays as it is').waitFor();
  });

  test('a message whose commit was made behind the app’s back is not that of the next one', async () => {
    const page = await host.open({ scenario: 'busy' });
    await open(page, 'Upgrade Fastify');
    await page.getByRole('tab', { name: 'Git' }).click();
    const commitMessage = page.getByRole('textbox', { name: 'Commit message' });
    await commitMessage.fill('Ask less often');
    // Commits past the text field with exactly the words that stand in it. The page has to notice
    // from the commit itself that this message is used up, since nobody pressed its own button.
    await page.evaluate(() => api.invoke('git:commit', 'ledger-api', 'Ask less often'));
    await soon(() => commitMessage.inputValue()).toBe('');
  });

  test('a message is written on while the machine of its files is out of reach', async () => {
    const page = await host.open({ scenario: 'busy' });
    await page.evaluate(() => {
      const thread = standIn.world.threads.find(({ id }) => id === 'fastify');
      // The settings are spread first so that only vantleId changes. This happens before the
      // thread is opened, which then finds its files on that machine from the start.
      standIn.changeThread('fastify', { settings: { ...thread?.settings, vantleId: 'rack' } });
    });
    await open(page, 'Upgrade Fastify');
    await page.getByRole('tab', { name: 'Git' }).click();
    const commitMessage = page.getByRole('textbox', { name: 'Commit message' });
    await commitMessage.fill('Take ');
    // The text is handed over as an argument, because a function that runs in the page cannot see
    // the imports of this module.
    await page.evaluate((lost) => {
      standIn.failing.set('vantle:rootOperation', lost);
      // The focus event makes the page look again at once. Tests below use it in the same way
      // after they have changed the world behind the page's back.
      dispatchEvent(new Event('focus'));
    }, CONNECTION_LOST);
    const failure = page.getByRole('alert').filter({ hasText: CONNECTION_LOST });
    await failure.waitFor();
    // Typed through the keyboard and not into the locator, so it lands wherever the focus is. If
    // the failure replaced the field or took its focus, 'Take ' would stay without its end.
    await page.keyboard.type('codec 1.1');
    expect(await commitMessage.inputValue()).toBe('Take codec 1.1');
    await page.evaluate(() => {
      standIn.failing.clear();
      dispatchEvent(new Event('focus'));
    });
    // The same is checked for the way back: as the alert goes, the field must not be built anew
    // under the cursor. '.2' joins on to give 'Take codec 1.1.2'.
    await failure.waitFor({ state: 'detached' });
    await page.keyboard.type('.2');
    expect(await commitMessage.inputValue()).toBe('Take codec 1.1.2');
  });

  test('what is typed while a commit is made is the message of the next one, and none is lost where it fails', async () => {
    const page = await host.open({ scenario: 'busy' });
    await open(page, 'Upgrade Fastify');
    await page.getByRole('tab', { name: 'Git' }).click();
    const commitMessage = page.getByRole('textbox', { name: 'Commit message' });
    await commitMessage.fill('Take codec 1.1');
    // Each round starts with what the round before has left, so their order is fixed. A refused
    // commit gives 'Take codec 1.1' back alone if the field is empty again, and puts it before the
    // new words, after an empty line, if 'NB' was typed. The third commit takes that whole text
    // and leaves only the 'NB' typed during it.
    for (const [failure, keys, left] of [
      ['The hook refused.', ['N', 'Backspace'], 'Take codec 1.1'],
      ['The hook refused.', ['N', 'B'], 'Take codec 1.1\n\nNB'],
      [undefined, ['N', 'B'], 'NB'],
    ] as const) {
      await page.evaluate((why) => {
        // A promise that is resolved cannot hold anything back again, so each round needs a new
        // one. It keeps the commit under way while the keys are pressed.
        standIn.held.set('git:commit', Promise.withResolvers());
        if (why) standIn.failing.set('git:commit', why);
        else standIn.failing.clear();
      }, failure);
      await commitMessage.press('Control+Enter');
      // The field empties while the commit is still held. Waiting for that matters: keys pressed
      // earlier would become part of the message that is being committed.
      await soon(() => commitMessage.inputValue()).toBe('');
      for (const key of keys) await page.keyboard.press(key);
      await page.evaluate(() => standIn.held.get('git:commit')?.resolve());
      await soon(() => commitMessage.inputValue()).toBe(left);
    }
    await page.evaluate(() => {
      // An empty list still means a merge that waits for its commit, only without conflicts. No
      // merge at all is expressed by deleting the property, as happens below.
      standIn.world.conflicted = [];
      standIn.held.set('git:commit', Promise.withResolvers());
      dispatchEvent(new Event('focus'));
    });
    await soon(() => commitMessage.inputValue()).toBe('Merge the senders');
    await commitMessage.press('Control+Enter');
    await soon(() => commitMessage.inputValue()).toBe('');
    await page.keyboard.type('More');
    await page.evaluate(() => {
      // The merge has to be over before the commit is let through, so that the page finds no merge
      // when it looks again.
      delete standIn.world.conflicted;
      standIn.held.get('git:commit')?.resolve();
    });
    // 'NB' was put aside when the message of the merge took the field. It comes back now, and
    // 'More', typed during the commit of the merge, is joined to it after an empty line.
    await soon(() => commitMessage.inputValue()).toBe('NB\n\nMore');
  });

  test('a merge has its own message, and a notice hides neither that nor the answers', async () => {
    const page = await host.open({ scenario: 'busy' });
    await open(page, 'Upgrade Fastify');
    const commitMessage = page.getByRole('textbox', { name: 'Commit message' });
    await page.getByRole('tab', { name: 'Git' }).click();
    await commitMessage.fill('For another commit');
    await page.evaluate(() => {
      standIn.world.conflicted = ['src/webhooks/sender.ts'];
      dispatchEvent(new Event('focus'));
    });
    // The field shows the message of the merge although 'For another commit' was written in it.
    // That draft must not become the message of the merge.
    await soon(() => commitMessage.inputValue()).toBe('Merge the senders');
    await page.evaluate(() => standIn.emit('app:toast', { type: 'error', message: 'A server has ended.' }));
    await page.getByRole('alert').waitFor();
    // With trial, Playwright checks that the element could be clicked but does not click. The
    // check fails if something else would get the click, such as a notice lying over the button.
    await page.getByRole('button', { name: 'Abort the merge' }).click({ trial: true });
    await commitMessage.click({ trial: true });
  });
});

describe('files', () => {
  test('are written, kept while unsaved, and never written over what somebody else wrote', async () => {
    const page = await host.open({ scenario: 'busy' });
    await open(page, 'Upgrade Fastify');
    await page.getByRole('tab', { name: 'Files' }).click();
    const tree = page.getByRole('tree', { name: 'Files' });
    await tree.focus();
    // A letter typed in the tree goes to the line whose name starts with it, here README.md, and
    // Enter opens that file.
    await page.keyboard.type('R');
    await page.keyboard.press('Enter');
    const text = page.getByRole('textbox', { name: 'Text of README.md' });
    const reading = page.getByRole('button', { name: 'Read it' });
    await reading.click();
    // The block between the '---' lines has an empty line inside and must still not read as
    // content. The table holds an entity to be decoded, a real line break, an unknown entity and
    // an escaped tag.
    await text.fill(
      '---\ntitle: About\n\nDue date: May\ntags:\n  - a\n---\n# Begin here\n\n| |\n|-|\n| R&eacute;sum&eacute;<br>&copyright; &lt;br&gt; |',
    );
    const asItReads = page.getByRole('region', { name: 'As it reads' });
    await soon(() => asItReads.getByRole('heading').allInnerTexts()).toEqual(['Begin here']);
    await soon(() => asItReads.getByRole('cell').innerText()).toBe('Résumé\n&copyright; <br>');
    // Whoever clicks beside the text writes on there.
    await reading.click();
    await page.keyboard.type(' and go on');
    await page.getByRole('button', { name: 'Save', exact: true }).click();
    await soon(() => page.getByText('not saved').count()).toBe(0);
    // Saving was a click on a button, yet the next keys belong in the text again, at the place
    // where the writing stopped.
    await page.keyboard.type(' to the end');
    await soon(() => text.innerText()).toMatch(/and go on to the end/);
    await text.fill('Mine');
    await tree.getByText('not saved').waitFor();
    // Going to another thread and back must not cost what is unsaved: 'Mine' exists only in the
    // page, while the file still has its older text.
    await open(page, 'Rotate the webhook');
    await open(page, 'Upgrade Fastify');
    await soon(() => text.innerText()).toBe('Mine');

    await page.evaluate(() => {
      // Changed without any event, so the page cannot know of it yet. Saving itself has to find
      // that the file is no longer the one that was read.
      standIn.world.texts['README.md'] = 'Of somebody else';
    });
    await text.press('Control+s');
    await page.getByText('An agent or another program changed this file').waitFor();
    // The other version is shown for reading only. After a click on it the keys still go into
    // one's own text, so 'And ' and 'Mine' become 'And Mine'.
    await page.getByText('Of somebody else').click();
    await page.keyboard.type('And ');
    await soon(() => text.innerText()).toContain('And Mine');
    const keep = page.getByRole('button', { name: 'Keep mine' });
    await keep.focus();
    // Whoever only hears the page learns from the description of the button which text would be
    // kept.
    expect(await keep.getAttribute('aria-description')).toBe('And Mine');
    await keep.press('Enter');
    await soon(() => page.getByText('Of somebody else').count()).toBe(0);
    // Keeping one's own text only settles the question and writes nothing. The file holds the
    // other text until the next Control+s, which then goes through without asking again.
    expect(await page.evaluate(() => standIn.world.texts['README.md'])).toBe('Of somebody else');
    await soon(() => page.getByText('An agent or another program changed this file').count()).toBe(0);
    await page.keyboard.press('Control+s');
    await soon(() => page.evaluate(() => standIn.world.texts['README.md'])).toBe('And Mine');
    await soon(() => page.getByText('not saved').count()).toBe(0);

    await text.fill('Ours');
    const message = page.getByRole('textbox', { name: 'Message' });
    await message.fill('Shorten it');
    const unseen = page.getByText('The agent does not see what you have not saved in README.md.');
    await unseen.waitFor();
    await message.fill('');
    await page.getByRole('tab', { name: 'Git' }).click();
    const missed = page.getByText('The commit does not see what you have not saved in README.md.');
    await missed.waitFor();
    // The warning is also the description of the field, so it is found here by what a screen
    // reader reads out with the field and not only by its place on the page.
    await page.getByRole('textbox', { name: 'Commit message', description: /^The commit does not see/ }).waitFor();
    await page.getByRole('button', { name: 'Save it' }).click();
    await unseen.waitFor({ state: 'detached' });
    await missed.waitFor({ state: 'detached' });
    await page.evaluate(() => {
      // 'Ours' was saved just before, so the file now reads 'Ours, shorter'. Replacing setInterval
      // keeps new timers from starting, and those that already run are not stopped by it.
      standIn.world.texts['README.md'] += ', shorter';
      // It is not the next look that brings it.
      Object.assign(globalThis, { setInterval: () => 0 });
    });
    await page.getByRole('tab', { name: 'Files' }).click();
    // Whoever comes back writes in what stands there now, and not in what stood there until the next look.
    await soon(() => text.innerText()).toBe('Ours, shorter');
    await text.evaluate((element) => {
      const clipboardData = new DataTransfer();
      // Windows line ends come in with the paste, and the file must get plain ones: 'One\r\nTwo'
      // is saved as 'One\nTwo'.
      clipboardData.setData('text/plain', 'One\r\nTwo');
      element.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
    });
    // The key is pressed in the message field and still saves the open file.
    await message.press('Control+s');
    await soon(() => page.evaluate(() => standIn.world.texts['README.md'])).toContain('One\nTwo');

    await text.fill('a tax, a Tax and taxes');
    await text.press('Control+f');
    const find = page.getByRole('search', { name: 'Find in file' });
    await page.keyboard.type('tax');
    await page.keyboard.press('Enter');
    // Which match comes first depends on where the cursor stood, so each of the three is accepted.
    // The total is what counts: upper case and parts of words are found, too.
    await find.getByText(/^[123] of 3$/).waitFor();
    await find.getByRole('button', { name: 'Replace' }).click();
    await find.getByRole('textbox', { name: 'Replace with' }).fill('fee');
    await find.getByRole('button', { name: 'Replace all' }).click();
    // Each match is replaced by the word as typed, whatever its case was: 'Tax' becomes 'fee', and
    // 'taxes' becomes 'fee' + 'es', so 'feees'.
    await soon(() => text.innerText()).toBe('a fee, a fee and feees');
    await page.keyboard.press('Control+s');
    await soon(() => page.evaluate(() => standIn.world.texts['README.md'])).toBe('a fee, a fee and feees');
    await text.fill('“It’s $1,” he said');
    // Straight quotes and a small letter have to find the curly quotes and the capital in the
    // text. '$1' is an ordinary piece of text both in the search and in the replacement, where a
    // pattern would take it for a group.
    await find.getByRole('textbox', { name: 'Find' }).fill(`"it's $1,"`);
    await find.getByRole('textbox', { name: 'Replace with' }).fill('a $1 fee,');
    await find.getByRole('button', { name: 'Replace all' }).click();
    await soon(() => text.innerText()).toBe('a $1 fee, he said');
    await text.press('Control+a');
    // With text selected, the search starts out with the selection. As all of it is selected,
    // there is exactly one match.
    await page.keyboard.press('Control+f');
    await find.getByText('1 of 1').waitFor();
    await page.keyboard.press('Escape');
    await soon(() => find.count()).toBe(0);

    // What the page gets when the window is about to close. The list of work is empty, so only
    // what is unsaved in the page can bring up the question.
    const close = () => page.evaluate(() => standIn.emit('window:confirmClose', { work: [] }));
    await close();
    await page.getByText('README.md is not saved. Quitting loses').waitFor();
    // Enter gives the harmless answer: the window stays open and the page reports that by
    // declining.
    await page.keyboard.press('Enter');
    await soon(() => callsOf(page, 'app:declineClose')).toHaveLength(1);
    await close();
    // The save is held so that somebody can change their mind while it runs. It still finishes
    // once let go, but the wish to quit has ended with 'Stay', so no confirmation may follow.
    await page.evaluate(() => standIn.held.set('projectFiles:save', Promise.withResolvers()));
    await page.getByRole('button', { name: 'Save it' }).click();
    await page.getByRole('button', { name: 'Stay' }).click();
    await page.evaluate(() => standIn.held.get('projectFiles:save')?.resolve());
    await soon(() => page.getByText('not saved').count()).toBe(0);
    expect(await callsOf(page, 'app:confirmClose')).toEqual([]);
    await text.press('End');
    await page.keyboard.type('!');
    await page.evaluate(() => {
      // Together with the '!' typed before, this makes the next save a conflict. The file is then
      // closed and another tab shown, so the failure has to be reported in the question itself.
      standIn.world.texts['README.md'] = 'Of somebody else';
    });
    await page.getByRole('button', { name: 'Close the file' }).click();
    await page.getByRole('tab', { name: 'Git' }).click();
    await close();
    await page.getByRole('alertdialog').getByRole('button', { name: 'Save it' }).click();
    await page.getByText('It could not be saved. Stay to see why.').waitFor();
    await page.getByRole('button', { name: 'Stay' }).click();
    // Staying has brought the file and its choice back. Once it is settled the focus is in the
    // text, so the next '!' is typed there without a click.
    await page.getByRole('button', { name: 'Save mine' }).click();
    await text.and(page.locator(':focus')).waitFor();
    await page.keyboard.type('!');
    await close();
    await page.getByRole('button', { name: 'Save it' }).click();
    // The first confirmation of this test. The later checks expect 2 and then 3, since the calls
    // are counted from the opening of the page.
    await soon(() => callsOf(page, 'app:confirmClose')).toHaveLength(1);
    expect(await page.evaluate(() => standIn.world.texts['README.md'])).toBe('a $1 fee, he said!!');

    // Whoever leaves before a save is through finds the words again.
    await text.press('End');
    await page.keyboard.type('?');
    // This save stays open until after the quit, so the text is neither safely in its file nor
    // lost. The page has to keep a copy and say so before it lets go.
    await page.evaluate(() => standIn.held.set('projectFiles:save', Promise.withResolvers()));
    await close();
    await page.getByRole('button', { name: 'Save it' }).click();
    await page.getByText('README.md is not saved yet. What you changed there is kept for next time.').waitFor();
    await page.getByRole('button', { name: 'Quit', exact: true }).click();
    await soon(() => callsOf(page, 'app:confirmClose')).toHaveLength(2);
    const kept = () => page.evaluate(() => Object.values(standIn.world.keptTexts ?? {}).join());
    expect(await kept()).toContain('he said!!?');
    await page.evaluate(() => standIn.held.get('projectFiles:save')?.resolve());
    // Once the save is through, the copy has no use any more and has to go. Otherwise an old text
    // could be offered at the next start.
    await soon(kept).toBe('');

    await page.evaluate(() => standIn.failing.set('thread:setDraftState', 'The disk is full.'));
    // The name has to match exactly, because Playwright otherwise looks for it as a part and
    // without regard to case, which would fit 'Commit message' as well.
    await page.getByRole('textbox', { name: 'Message', exact: true }).fill('And the rest');
    await close();
    await page.getByText(/^What you wrote in “.+” is not saved. Quitting loses/).waitFor();
    await page.evaluate(() => standIn.failing.clear());
    await page.getByRole('button', { name: 'Save it' }).click();
    await soon(() => callsOf(page, 'app:confirmClose')).toHaveLength(3);
  });

  test('take the keys of the tree until somebody enters the text, which outlives its file', async () => {
    const page = await host.open({ scenario: 'busy' });
    await page.evaluate(() => {
      // Has the name of a picture but not its content, so the view has to say that it cannot show
      // it.
      standIn.world.texts['tax/map.png'] = 'No picture';
      standIn.world.texts['tax/old.txt'] = 'Old';
      standIn.world.texts['tax/rates.txt'] = 'Low';
    });
    await open(page, 'Upgrade Fastify');
    await page.getByRole('tab', { name: 'Files' }).click();
    await page.getByRole('treeitem', { name: 'tax' }).click();
    const line = page.getByRole('treeitem', { name: 'rates.txt' });
    const text = page.getByRole('textbox', { name: 'Text of tax/rates.txt' });
    const question = page.getByRole('alertdialog', { name: 'Move rates.txt to the trash?' });
    await page.getByRole('treeitem', { name: 'map.png' }).click();
    await page.getByText('This picture could not be shown.').waitFor();
    const old = page.getByRole('treeitem', { name: 'old.txt' });
    await old.click();
    await page.getByRole('textbox', { name: 'Text of tax/old.txt' }).waitFor();
    // A single click has opened the text but left the keyboard in the tree. That is why Delete
    // asks about the file and takes no letter out of its text.
    await page.keyboard.press('Delete');
    await page.getByRole('button', { name: 'Move it' }).click();
    await old.waitFor({ state: 'detached' });
    // The next file has taken its place.
    await page.keyboard.press('Delete');
    await question.getByRole('button', { name: 'Cancel' }).click();
    // Who is asked in vain can be asked again.
    await page.evaluate(() => standIn.failing.set('projectFiles:bringBack', 'Nobody answers.'));
    const back = page.getByRole('button', { name: 'Bring it back' });
    await back.click();
    await page.getByText('Nobody answers.').waitFor();
    await page.evaluate(() => standIn.failing.clear());
    await back.click();
    await old.waitFor();
    // A double click is the way in: the focus moves from the tree into the text, and the keys
    // below are written there.
    await line.dblclick();
    await text.and(page.locator(':focus')).waitFor();
    // An untouched text follows its file.
    for (const now of ['Lower', 'Low']) {
      await page.evaluate((words) => {
        standIn.world.texts['tax/rates.txt'] = words;
        dispatchEvent(new Event('focus'));
      }, now);
      await soon(() => text.innerText()).toBe(now);
    }
    // What came from the file is no step of the writer's own. If Control+z went back to 'Lower',
    // the result below would be 'Too Lower' and not 'Too Low'.
    await page.keyboard.press('Control+z');
    await page.keyboard.type('Too ');
    await soon(() => text.innerText()).toBe('Too Low');
    await line.click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Move to the trash' }).click();
    // The same question as before has one more sentence now, because 'Too ' has been typed and not
    // saved.
    await question.getByText('What is not saved there is lost.').waitFor();
    await question.getByRole('button', { name: 'Cancel' }).click();

    await page.evaluate(() => {
      standIn.world.texts['tax/rates.txt'] = 'High';
    });
    await text.press('Control+s');
    const choice = page.getByRole('alert').getByRole('button', { name: 'Take theirs' });
    await choice.waitFor();
    // What is only read out takes no room, so nothing can push the window away.
    expect(await page.evaluate(() => scrollY)).toBe(0);
    // News stands below a question at the top.
    await page.evaluate(() => standIn.emit('app:toast', { type: 'error', message: 'A server has ended.' }));
    const notice = page.getByRole('alert').filter({ hasText: 'A server has ended.' });
    await soon(async () => ((await notice.boundingBox())?.y ?? 0) > ((await choice.boundingBox())?.y ?? 0)).toBe(true);
    await notice.getByRole('button', { name: 'Close' }).click();
    await choice.click();
    await soon(() => text.innerText()).toBe('High');
    await text.press('Control+z');
    // Taking the other text is one step that can be undone, so one's own words are not gone for
    // good even after 'Take theirs'.
    await soon(() => text.innerText()).toBe('Too Low');

    await page.getByRole('button', { name: 'Close the file' }).click();
    await page.evaluate(() => {
      // All three files go while rates.txt is closed with unsaved words. The tree has nothing left
      // to show for it, so the page must list the text on its own, and it can be opened from
      // there.
      for (const name of ['map.png', 'old.txt', 'rates.txt']) delete standIn.world.texts[`tax/${name}`];
      standIn.emit('projectFiles:changed', { projectId: 'ledger-api', scopeBucketId: 'fastify', directories: [''] });
    });
    await page.getByRole('button', { name: 'rates.txt' }).getByText('gone, not saved').click();
    await soon(() => text.innerText()).toContain('Too Low');
    await page.getByRole('button', { name: 'Let it go' }).click();
    // The button of the same name is pressed twice: first beside the text and then in the
    // question, since these words exist nowhere else.
    await page.getByRole('alertdialog').getByRole('button', { name: 'Let it go' }).click();
    await soon(() => page.getByText('gone, not saved').count()).toBe(0);
  });

  test('list what was found only where it was looked for', async () => {
    const page = await host.open({ scenario: 'busy' });
    await open(page, 'Upgrade Fastify');
    // Whoever looks for words of a text among the names is told where those are found.
    await page.keyboard.press('Control+k');
    await page.keyboard.type('the sea keeps no accounts');
    await page.getByText('Nothing is called that. Ctrl Shift F searches the text of the project.').waitFor();
    await page.keyboard.press('Control+Shift+F');
    const search = page.getByRole('region', { name: 'Search', exact: true });
    const words = search.getByRole('textbox', { name: 'Search the text of the project' });
    await words.fill('Anna');
    await words.press('Enter');
    const found = search.getByText('nothing was found in this project');
    await found.waitFor();
    await open(page, 'Rotate the webhook');
    // A count does not wait. Without this line it could be 0 simply because the search of the
    // other thread was not drawn yet.
    await words.waitFor();
    expect(await found.count()).toBe(0);
    await open(page, 'Upgrade Fastify');
    // The result belongs to the thread where it was looked for, and it is back without another
    // search.
    await found.waitFor();
    // It is true no longer once somebody has written them.
    await page.evaluate(() => {
      standIn.world.texts['guests.txt'] = 'Anna';
      standIn.emit('projectFiles:changed', { projectId: 'ledger-api', scopeBucketId: 'fastify', directories: [''] });
    });
    await search.getByText('“Anna”: 1 place').waitFor();
    // Whoever chooses one goes on in its text, also in the first file that is opened.
    await search.getByRole('button', { name: 'guests.txt' }).press('Enter');
    await page.getByRole('textbox', { name: 'Text of guests.txt' }).and(page.locator(':focus')).waitFor();

    await page.getByRole('textbox', { name: 'Find a file' }).fill('summary');
    await page.getByText('No file is called that.').waitFor();
    await page.evaluate(() => {
      standIn.world.texts['results/summary.csv'] = '1';
      // The words in the field stay as they are. The event alone, naming the folder that has
      // changed, has to bring the new file into the list.
      standIn.emit('projectFiles:changed', {
        projectId: 'ledger-api',
        scopeBucketId: 'fastify',
        directories: ['results'],
      });
    });
    await page.getByRole('option', { name: /summary/ }).waitFor();
  });
});

test('an office document is shown as it reads', async () => {
  const page = await host.open({ scenario: 'busy' });
  await page.evaluate(() => {
    standIn.world.texts['plan.docx'] = '<h1>Plan</h1>';
  });
  await open(page, 'Upgrade Fastify');
  await page.getByRole('tab', { name: 'Files' }).click();
  await page.getByRole('treeitem', { name: 'plan.docx' }).click();
  // The document is drawn in a frame titled with its name. Locators of the page do not look into
  // frames, so it takes a frameLocator to reach the heading.
  await page.frameLocator('iframe[title="plan.docx"]').getByRole('heading', { name: 'Plan' }).waitFor();
});

test('who describes a picture is chosen where nobody could', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Upgrade Fastify');
  await page.evaluate(() => {
    // The failed picture is put in place before the status of the thread changes, so whatever that
    // change sets off already finds it.
    standIn.world.pictures['fastify'] = [
      {
        id: 'card',
        sessionId: 's',
        projectId: 'ledger-api',
        threadId: 'fastify',
        surfaceThreadId: 'fastify',
        error: 'No model that sees pictures is known.',
        kind: 'unknown',
        imageCount: 1,
        createdAt: Date.now(),
      },
    ];
    standIn.changeThread('fastify', { status: 'awaiting_approval' });
  });
  const again = page.getByRole('button', { name: 'Try again' });
  await again.waitFor();
  // Trying again without a model would only fail once more, so the button is of no use until one
  // is chosen.
  await soon(() => again.isDisabled()).toBe(true);
  await page.getByRole('combobox', { name: 'Describes the picture' }).click();
  await page.getByRole('option').nth(1).click();
  await again.click();
  // Only the first five arguments are compared. The test fixes that a model is sent along with the
  // retry but not which one, since it took whatever stood second in the list.
  await soon(async () => (await callsOf(page, 'agent:replyImageDescriptor'))[0]?.slice(0, 5)).toMatchObject([
    'ledger-api',
    'fastify',
    'card',
    'retry',
    { modelId: expect.any(String) },
  ]);
});

test('an open file keeps its unsaved text under a new name, and is copied by key', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Upgrade Fastify');
  await page.getByRole('tab', { name: 'Files' }).click();
  const line = (name: string) => page.getByRole('treeitem', { name });
  await page.evaluate(() => {
    standIn.world.texts['README.md'] = 'Old';
  });
  await line('README.md').click();
  const readme = page.getByRole('textbox', { name: 'Text of README.md' });
  await readme.fill('M');
  await page.getByRole('textbox', { name: 'Message', exact: true }).focus();
  // The cursor stays in its place, however busy the page is as it comes back.
  await readme.evaluate((text) => {
    text.focus();
    const until = performance.now() + 300;
    // Keeps the page busy for 300 milliseconds right after the focus, so everything that waits for
    // its turn comes late. The cursor must still be behind the 'M', or 'ine' would not make it
    // 'Mine'.
    while (performance.now() < until);
  });
  await page.keyboard.type('ine');
  // F2 must select the name without its ending, since typing replaces what is selected: 'ABOUT'
  // turns README.md into ABOUT.md. The wait proves that the open text has followed its file.
  const rename = async (name: string) => {
    await page.getByRole('tree').focus();
    await page.keyboard.press('F2');
    // The ending stays.
    await page.keyboard.type(name);
    await page.keyboard.press('Enter');
    await page.getByRole('textbox', { name: `Text of ${name}.md` }).waitFor();
  };
  await rename('ABOUT all who ever kept the books of this house');
  // However long the name is, it pushes no button out of the window.
  const close = await page.getByRole('button', { name: 'Close the file' }).boundingBox();
  // Compares the right edge of the button with the width of the window. If the button has no box,
  // the value is null and the matcher fails.
  expect(close && close.x + close.width).toBeLessThan(await page.evaluate(() => innerWidth));
  await rename('ABOUT');
  const text = page.getByRole('textbox', { name: 'Text of ABOUT.md' });
  await soon(() => text.innerText()).toBe('Mine');
  // Two renames and no save between them: the words were carried over in the page, and only the
  // Control+s below writes them, to the new name.
  expect(await callsOf(page, 'projectFiles:rename')).toHaveLength(2);
  await text.press('Control+s');
  await soon(() => page.evaluate(() => standIn.world.texts['ABOUT.md'])).toBe('Mine');

  await line('ABOUT.md').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Save a copy…' }).click();
  // Also of a picture or a database, which no channel reads as a text.
  await soon(() => callsOf(page, 'dialog:saveCopy')).toEqual([
    [{ url: expect.stringContaining('://project/ledger-api/ABOUT.md'), suggestedName: 'ABOUT.md' }],
  ]);

  // The key for a menu opens it below the line that it is about.
  const chosen = await line('ABOUT.md').boundingBox();
  await page.getByRole('tree').focus();
  await page.keyboard.press('Shift+F10');
  const menu = await page.getByRole('menu').boundingBox();
  // The distance between the top of the menu and the bottom of the line. Up to 10 pixels are
  // allowed either way, and a missing box fails the test.
  expect(menu && chosen && Math.abs(menu.y - chosen.y - chosen.height)).toBeLessThan(10);
  await page.keyboard.press('Escape');

  await page.getByRole('tree').focus();
  await page.keyboard.press('Control+c');
  // Typing the letter moves from ABOUT.md to docs, so the paste has a folder as its target. What
  // was copied must not change with the selected line.
  await page.keyboard.type('d');
  await page.keyboard.press('Control+v');
  await soon(async () => (await callsOf(page, 'projectFiles:paste')).map((args) => args.slice(0, 5))).toEqual([
    ['ledger-api', 'ABOUT.md', 'ledger-api', 'docs', 'copy'],
  ]);
  // The desktop hands back the file that was copied here, without its text.
  await page.evaluate(() => {
    const data = new DataTransfer();
    // A file with the name of the one copied in the tree counts as that one, so it is pasted by
    // its path in the project and the content '1' does not matter.
    data.items.add(new File(['1'], 'ABOUT.md'));
    document.dispatchEvent(new ClipboardEvent('paste', { clipboardData: data }));
  });
  await soon(() => callsOf(page, 'projectFiles:paste')).toHaveLength(2);
  // Words that were copied since are for a text, and the keyboard has stayed in the tree.
  await page.evaluate(() => {
    const data = new DataTransfer();
    data.setData('text/plain', 'See the ledger');
    document.dispatchEvent(new ClipboardEvent('paste', { clipboardData: data }));
  });
  // What another program copied, also under the same name, or somebody drags out of it.
  await page.evaluate(() => {
    const data = new DataTransfer();
    // The folder in front makes it a different file in spite of the equal name. The paste event
    // and the drop each have a channel of their own, and both have to pass the full path.
    data.items.add(new File(['1'], 'other/ABOUT.md'));
    document.dispatchEvent(new ClipboardEvent('paste', { clipboardData: data }));
    document.querySelector('[title=docs]')?.dispatchEvent(new DragEvent('drop', { dataTransfer: data, bubbles: true }));
  });
  for (const channel of ['projectFiles:importPaths', 'projectFiles:dropPaths']) {
    await soon(async () => (await callsOf(page, channel)).map((args) => args.slice(0, 3))).toEqual([
      ['ledger-api', ['/home/maria/other/ABOUT.md'], 'docs'],
    ]);
  }
  // Still the two from before: neither the plain words nor the foreign files may lead to a paste
  // of what was copied in the tree.
  expect(await callsOf(page, 'projectFiles:paste')).toHaveLength(2);

  const byMenu = async (file: string, name: string) => {
    await line(file).last().click({ button: 'right' });
    await page.getByRole('menuitem', { name, exact: true }).click();
  };
  // The menu works with the real clipboard, which the browser refuses to a page without these
  // permissions. They belong to the context and are taken back below, once the menu has pasted.
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await byMenu('ABOUT.md', 'Cut');
  await page.evaluate(() => navigator.clipboard.writeText('See the ledger'));
  await byMenu('docs', 'Paste');
  await page.getByText('Something else was copied since.').waitFor();
  // A paste after other words were copied would move a file that nobody has in mind any more. It
  // is refused with a message, and the number of calls stays at 2.
  expect(await callsOf(page, 'projectFiles:paste')).toHaveLength(2);
  await byMenu('ABOUT.md', 'Cut');
  await byMenu('docs', 'Paste');
  // Cut differs from copy only in the last of these arguments: 'move' instead of 'copy'. The file
  // has to be cut again, as the refused paste has not moved it.
  await soon(async () => (await callsOf(page, 'projectFiles:paste')).at(-1)?.slice(1, 5)).toEqual([
    'ABOUT.md',
    'ledger-api',
    'docs',
    'move',
  ]);
  await page.context().clearPermissions();
  await byMenu('docs', 'Open a terminal here');
  await soon(async () => (await callsOf(page, 'pty:create')).map((args) => args.at(-1))).toEqual(['docs']);
});

test('words in a file that no project holds are found again, also after a start without the file', async () => {
  const page = await host.open({ scenario: 'busy' });
  const path = '/media/stick/letter.txt';
  // Opens a file by its full path, as the desktop does when it hands one over. It belongs to no
  // project, so no tree lists it.
  await page.evaluate((file) => standIn.emit('openWith:paths', [{ path: file, kind: 'file', name: '' }]), path);
  const text = page.getByRole('textbox', { name: `Text of ${path}` });
  await text.fill('Dear Ada');
  await page.getByRole('button', { name: 'Add to the message' }).click();
  // What is added is the file as it was saved. The message has to say that 'Dear Ada' is not part
  // of it.
  await page.getByText('letter.txt is added without what you have not saved there.').waitFor();
  await page.getByRole('button', { name: /^Remove letter.txt/ }).waitFor();

  await page.keyboard.press('Control+k');
  await page.keyboard.type('letter');
  await page.keyboard.press('Enter');
  await soon(() => text.innerText()).toBe('Dear Ada');
  // The stick is not in.
  await page.reload();
  // After the reload nothing of the page's memory is left, so the words must come from a copy that
  // was kept outside it.
  await soon(() => text.innerText()).toBe('Dear Ada');
});

test('scratch files are kept from the clean-up and given back to it', async () => {
  const page = await host.open({ scenario: 'busy' });
  await page.evaluate(() => {
    standIn.world.texts['.tdl/tmp/measured.csv'] = '1';
  });
  await open(page, 'Upgrade Fastify');
  await page.getByRole('tab', { name: 'Files' }).click();
  const choose = async (name: string, entry: string) => {
    await page.getByRole('treeitem', { name }).click({ button: 'right' });
    await page.getByRole('menuitem', { name: entry }).click();
  };
  await page.getByRole('treeitem', { name: '.tdl' }).click();
  // The folder has to come first: the file inside takes over its exclusion, and only then does its
  // own menu offer to include it again.
  await choose('tmp', 'Exclude from TDL Cleanup');
  await page.getByRole('treeitem', { name: 'tmp' }).click();
  await choose('measured.csv', 'Include in TDL Cleanup');
  // Both directions use the same channel, which switches the state of a path. Each call is reduced
  // to its first argument, where the path is.
  await soon(async () => (await callsOf(page, 'tdlCleanup:toggleExclusion')).map(([input]) => input)).toMatchObject([
    { path: '.tdl/tmp' },
    { path: '.tdl/tmp/measured.csv' },
  ]);
});

test('what could not be read is asked for once more, and counts as nothing until then', async () => {
  const page = await host.open({ scenario: 'busy' });
  // Set before the thread is opened, so that already the first reading fails and the page has no
  // earlier entries to show.
  await page.evaluate(() => standIn.failing.set('memory:getMergedEntries', 'The database is busy.'));
  await open(page, 'Upgrade Fastify');
  await openFifth(page, 'Context');
  const memory = page.getByRole('region', { name: 'Memory' });
  await memory.getByText('The database is busy.').waitFor();
  // A failed reading must not look like an empty memory. The pattern refuses a 0 that stands by
  // itself as well as the words for nothing.
  await soon(() => memory.innerText()).not.toMatch(/\b0\b|Nothing yet/);
  await page.evaluate(() => standIn.failing.clear());
  await memory.getByRole('button', { name: 'Try again' }).click();
  await memory.getByText('Nothing yet').waitFor();
});

test('a dragged folder is named in a message, and what comes from another folder is copied', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Upgrade Fastify');
  await page.getByRole('tab', { name: 'Files' }).click();
  const line = (name: string) => page.getByRole('treeitem', { name });
  await line('docs').dragTo(message(page));
  // The space behind the name is part of it, so that whoever goes on typing does not lengthen the
  // reference.
  await soon(() => message(page).inputValue()).toBe('@docs ');
  await message(page).press('Enter');
  await soon(async () => (await callsOf(page, 'agent:sendPrompt'))[0]?.[5]).toHaveProperty('projectReferences', [
    { id: 'path-0', name: 'docs', path: 'docs', kind: 'directory' },
  ]);

  // Two windows may show two folders, and each has a file of this name.
  const dataTransfer = await page.evaluateHandle(() => new DataTransfer());
  await line('README.md').dispatchEvent('dragstart', { dataTransfer });
  // One and the same DataTransfer lives through the drag, so it holds both what the tree has
  // written into it and the file that the desktop adds. The void keeps evaluate from trying to
  // send the added item back.
  await dataTransfer.evaluate((data) => void data.items.add(new File(['1'], 'README.md')));
  await open(page, 'Stop sending accepted');
  await page.getByRole('heading', { name: 'Stop sending accepted' }).waitFor();
  await page.getByRole('tab', { name: 'Files' }).click();
  await line('docs').dispatchEvent('drop', { dataTransfer });
  // The target now belongs to another scope, 'retries'. Going by the name alone, the page would
  // take its own README.md, so the full path has to go out and the call for a paste inside the
  // project must not be made.
  await soon(async () => (await callsOf(page, 'projectFiles:dropPaths')).map((args) => args.slice(0, 4))).toEqual([
    ['ledger-api', ['/home/maria/README.md'], 'docs', 'retries'],
  ]);
  expect(await callsOf(page, 'projectFiles:paste')).toEqual([]);
});

test('a file moves by hand, and a note stays with its thread', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Upgrade Fastify');
  await page.getByRole('tab', { name: 'Files' }).click();
  const line = (name: string) => page.getByRole('treeitem', { name });
  await line('README.md').dragTo(line('docs'));
  await page.getByText('README.md is in docs now.').waitFor();
  // The title of a line holds its path, which tells the place of the file although its name has
  // not changed.
  await soon(() => line('README.md').getAttribute('title')).toBe('docs/README.md');
  await page.getByRole('button', { name: 'Move it back' }).click();
  await soon(() => line('README.md').getAttribute('title')).toBe('README.md');

  await openFifth(page, 'Note');
  const note = page.getByRole('textbox', { name: 'Your note on this thread' });
  await note.and(page.locator(':focus')).waitFor();
  await page.getByRole('tab', { name: 'Git' }).click();
  await page.getByRole('tab', { name: 'Note' }).click();
  // The focus is in the note when it is first opened and again when its tab comes back, so one can
  // type at once in both cases.
  await note.and(page.locator(':focus')).waitFor();
  await page.keyboard.type('Ask Ada about the deadline');
  await open(page, 'Rotate the webhook');
  await soon(() => note.inputValue()).toBe('');
  await open(page, 'Upgrade Fastify');
  await soon(() => note.inputValue()).toBe('Ask Ada about the deadline');
  // As another window would.
  await page.evaluate(() => {
    const { notes } = standIn.world;
    // Adds to what is stored, so the page has to have saved the note before. The page is told
    // nothing and still shows the shorter text until it looks again.
    for (const id of Object.keys(notes)) notes[id] += ' again';
  });
  // What is typed after a press beside a small field would go to the agent.
  await page.getByRole('tabpanel', { name: 'Note' }).click({ position: { x: 60, y: 500 } });
  await note.and(page.locator(':focus')).waitFor();
  await soon(() => note.inputValue()).toBe('Ask Ada about the deadline again');
  await note.press('Control+End');
  await note.press('Enter');
  // The line break at the end is saved as typed, so that a pause in the writing takes nothing
  // away. After leaving and coming back the note is shown without it.
  await soon(() => callsOf(page, 'note:save')).toContainEqual([
    expect.anything(),
    expect.anything(),
    'Ask Ada about the deadline again\n',
  ]);
  await open(page, 'Round invoice totals');
  await open(page, 'Upgrade Fastify');
  await note.click();
  await soon(() => note.inputValue()).toBe('Ask Ada about the deadline again');
});

describe('scopes', () => {
  test('keep an order of their own, and take threads that are dropped on them', async () => {
    const page = await host.open({ scenario: 'busy' });
    await threads(page).getByRole('region', { name: 'ledger-api' }).getByRole('button', { name: 'main' }).click();
    const board = page.getByRole('main');
    const order = () =>
      board
        .getByRole('region', { name: 'Default' })
        .getByRole('group', { name: 'Needs you' })
        .locator('.item .name')
        .allInnerTexts()
        .then((titles) => titles.map((title) => title.slice(0, 6)));
    await soon(order).toEqual(['Drop t', 'Rotate']);
    await board
      .getByRole('button', { name: 'Rotate the' })
      .dragTo(board.getByRole('button', { name: 'Drop the legacy' }), { targetPosition: { x: 90, y: 4 } });
    await soon(order).toEqual(['Rotate', 'Drop t']);
    await board.getByRole('button', { name: 'Drop the' }).press('Control+Shift+ArrowUp');
    await soon(order).toEqual(['Drop t', 'Rotate']);
    await board
      .getByRole('button', { name: 'Round invoice' })
      .dragTo(board.getByRole('heading', { name: 'Fastify 5' }));
    await soon(() => callsOf(page, 'thread:moveScope')).toEqual([['ledger-api', 'cents', 'fastify']]);
    await board.getByRole('region', { name: 'Fastify 5' }).getByRole('button', { name: 'Round invoice' }).waitFor();
  });

  test('say that a merge waits only until nobody has a conflict left', async () => {
    const page = await host.open({ scenario: 'busy' });
    await threads(page).getByRole('region', { name: 'ledger-api' }).getByRole('button', { name: 'main' }).click();
    await page.evaluate(() => {
      // Set before the merge is started, so it stops at a conflict. The scope was to be removed
      // after it, and that has to wait.
      standIn.world.conflicted = ['src/webhooks/sender.ts'];
    });
    await page.getByRole('button', { name: 'More for Webhook' }).click();
    await page.getByRole('menuitem', { name: 'Merge' }).click();
    await page.getByRole('radio', { name: 'Remove the scope, keep its threads' }).click();
    await page.getByRole('checkbox', { name: 'Remove the scope all the same' }).click();
    await page.getByRole('dialog').getByRole('button', { name: 'Merge', exact: true }).click();
    const notice = page.getByText('The merge waits in main').filter({ hasText: /“Webhook retries” was not removed/ });
    await notice.waitFor();
    await page.getByRole('tab', { name: 'Git' }).click();
    await page.getByText('1 file has conflicts').first().waitFor();
    // The count is taken only after the Git tab has shown the conflict. Looking at the conflict
    // does not solve it, so the notice has to stay.
    expect(await notice.count()).toBe(1);
    await page.evaluate(() => {
      delete standIn.world.conflicted;
      dispatchEvent(new Event('focus'));
    });
    await soon(() => notice.count()).toBe(0);
  });

  test('give a thread a branch of its own, and say what is lost before they go', async () => {
    const page = await host.open({ scenario: 'busy' });
    await open(page, 'Round invoice');
    const name = page.getByRole('textbox', { name: 'Name' });
    const askForScope = async () => {
      await page.getByRole('banner').getByRole('button', { name: 'main' }).click();
      await page.getByRole('menuitem', { name: 'New scope…' }).click();
    };
    // The first scope is still being made when its form is given up with Escape, and it is
    // finished only while the second form is open.
    await page.evaluate(() => standIn.held.set('scope:worktree:create', Promise.withResolvers()));
    await askForScope();
    await name.fill('Tax rates');
    await page.keyboard.press('Enter');
    await page.getByText('Making its work tree').waitFor();
    await page.keyboard.press('Escape');
    // What was given up neither closes the next form nor moves the thread once it is made.
    await askForScope();
    await name.fill('Invoice');
    await page.evaluate(() => standIn.held.get('scope:worktree:create')?.resolve());
    // This question about scope-3 is the sign that the first creation has gone through. Only after
    // it do the next keys prove anything: ' cents' must still land in the second form, whose name
    // then reads 'Invoice cents'.
    await soon(async () => (await callsOf(page, 'scope:worktree:health')).flat()).toContainEqual({
      projectId: 'ledger-api',
      scopeBucketId: 'scope-3',
    });
    await page.keyboard.type(' cents');
    await page.getByRole('textbox', { name: 'Start from' }).fill('release/8.2');
    await page.keyboard.press('Enter');
    await page.getByRole('banner').getByRole('button', { name: 'scope/invoice-cents' }).click();
    // The second call is the one of the second form. The title is the whole name, and the branch
    // asked for is the one that was typed.
    expect((await callsOf(page, 'scope:worktree:create'))[1]?.[1]).toEqual({
      title: 'Invoice cents',
      baseBranch: 'release/8.2',
      runSetup: true,
      environmentMode: 'copy',
    });

    await page.getByRole('menuitem', { name: 'Merge…' }).click();
    await page.getByRole('dialog', { name: 'Merge Invoice cents' }).waitFor();
    await page.keyboard.press('Escape');
    await page.getByRole('banner').getByRole('button', { name: 'scope/invoice-cents' }).click();
    await page.getByRole('menuitem', { name: 'All scopes' }).click();
    await page.getByRole('button', { name: 'New scope' }).click();
    await page.getByRole('textbox', { name: 'Name' }).fill('Next release');
    await page.keyboard.press('Enter');
    await page.getByRole('main').getByRole('region', { name: 'Next release' }).waitFor();
    const scope = page.getByRole('main').getByRole('region', { name: 'Invoice cents' });
    await scope.getByRole('button', { name: 'Round invoice' }).waitFor();
    await page.evaluate(() => {
      const thread = standIn.changeThread('cents', { status: 'executing' });
      // Invoice cents is scope-4, because the scope that was given up has taken scope-3. A thread
      // of another project is bound to it here, so that not only the scope's own threads are at
      // work there.
      const boundScope = { projectId: 'ledger-api', scopeBucketId: 'scope-4' };
      standIn.world.threads.push({ ...thread, id: 'task', projectId: 'assistant', boundScope });
      // The thread was pushed into the world silently. A change without any content makes it known
      // to the page.
      standIn.changeThread('task', {});
    });
    await scope.getByRole('button', { name: 'More for Invoice cents' }).click();
    await page.getByRole('menuitem', { name: 'Delete…' }).click();
    await page.getByRole('dialog').getByText('2 files are not committed and will be lost').waitFor();
    await page.getByRole('dialog').getByText('Delete it all the same').click();
    await page.getByRole('dialog').getByText('2 agents are at work there: that is stopped.').waitFor();
    await page.getByRole('dialog').getByRole('button', { name: 'Delete', exact: true }).click();
    await soon(() => scope.count()).toBe(0);
    // Both agents are stopped, each under its own project, although only one of the threads
    // belongs to ledger-api.
    expect((await callsOf(page, 'agent:abort')).map((args) => args.slice(0, 2))).toEqual([
      ['ledger-api', 'cents'],
      ['assistant', 'task'],
    ]);
    await soon(() => callsOf(page, 'scope:worktree:confirmDeleteScope')).toEqual([
      [{ projectId: 'ledger-api', scopeBucketId: 'scope-4' }, 'token', false],
    ]);
  });
});

test('all that a thread has done stands among its turns', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Upgrade Fastify');
  await page.keyboard.press('Control+k');
  // The first words of the command are enough for the palette, and Enter takes what it finds.
  await page.keyboard.type('all that this');
  await page.keyboard.press('Enter');
  const panel = page.getByRole('tabpanel');
  await panel.getByRole('region', { name: 'Commands' }).getByText('2 passed, 1 failed').waitFor();
  await panel.getByText('npx vitest run test/webhooks').last().click();
  await panel.getByText('Tests 1 failed, 31 passed').waitFor();
  await panel
    .getByRole('region', { name: 'Tracked files not committed yet' })
    .getByRole('button', { name: 'webhooks.md' })
    .click();
  await soon(() => callsOf(page, 'projectFiles:openInEditor')).toHaveLength(1);
  await panel.getByRole('combobox', { name: 'Turn' }).click();
  // Choosing a single turn replaces the collected view by the files changed in that turn.
  await page.getByRole('option').first().click();
  await panel.getByRole('group', { name: 'Changed files' }).waitFor();
});

test('a plan becomes a checklist, whose points say how they stand', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Upgrade Fastify');
  await openFifth(page, 'Plan');
  const plan = page.getByRole('textbox', { name: 'The plan of this thread' });
  await plan.fill('First the gateway\n- Upgrade the gateway');
  const make = page.getByRole('button', { name: 'Make it from the plan' });
  // The button is there before the plan is finished. The second point, typed after that, has to be
  // in the checklist nonetheless, so the text of the moment counts.
  await make.waitFor();
  await plan.press('Control+End');
  await page.keyboard.type('\n- Tell operations');
  await make.click();
  const point = page.getByRole('checkbox', { name: 'Upgrade the gateway' });
  await point.click();
  // Only the two lines with a dash have become points. 'First the gateway' is not one, or the
  // total would be 3.
  await page.getByText('1 of 2').waitFor();
  await page.getByRole('button', { name: 'More for Upgrade the gateway' }).click();
  await page.getByRole('menuitem', { name: 'Say what shows it' }).click();
  await page.keyboard.type('Its tests pass');
  // A click elsewhere leaves the small field, which is what saves its words.
  await plan.click();
  await point.getByText('Its tests pass').waitFor();
  await page.getByRole('button', { name: 'Make it anew' }).click();
  // Making the list anew would cost the point its tick and its proof, hence the question.
  // Cancelling must change neither.
  await page.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }).click();
  await page.getByRole('button', { name: 'Approve' }).click();
  await page.getByText(/^approved \d/).waitFor();
  // The second call repeats 'complete', so adding the proof does not take the tick back. The list
  // is exact, which shows that the cancelled renewal and the approval changed no point.
  expect(await callsOf(page, 'checklist:updateItem')).toEqual([
    ['ledger-api', 'fastify', 'item-0', 'complete', undefined],
    ['ledger-api', 'fastify', 'item-0', 'complete', 'Its tests pass'],
  ]);
});

test('sticky notes are at hand everywhere, in the order somebody gives them', async () => {
  const page = await host.open({ scenario: 'busy' });
  // Enter and Tab are tried in turn: from the title both must lead to the text and not end the
  // note.
  for (const [title, key] of [
    ['Deploy windows', 'Enter'],
    ['Phone numbers', 'Tab'],
  ] as const) {
    await page.getByRole('button', { name: 'New sticky note' }).click();
    await page.getByRole('textbox', { name: 'Title' }).fill(title);
    await page.keyboard.press(key);
    await page.keyboard.type(`${title}: ask Ada`);
    await page.keyboard.press('Escape');
  }
  const strip = page.getByRole('group', { name: 'Sticky notes' }).getByRole('button');
  await soon(() => strip.count()).toBe(2);
  await strip.last().press('Control+Shift+ArrowLeft');
  await soon(() => strip.evaluateAll((notes) => notes.map((note) => note.getAttribute('aria-label')))).toEqual([
    'Phone numbers',
    'Deploy windows',
  ]);
  // The order has just been turned round, so the last note is Deploy windows now and the one that
  // is deleted below. Phone numbers stays.
  await strip.last().click();
  await soon(() => page.getByRole('textbox', { name: 'Text' }).inputValue()).toBe('Deploy windows: ask Ada');
  await page.getByRole('button', { name: 'Delete this note' }).click();
  const question = page.getByRole('alertdialog');
  await question.waitFor();
  // A click beside the question leaves the keyboard with it.
  await page.mouse.click(5, 5);
  expect(await question.locator(':focus').textContent()).toBe('Cancel');
  await question.getByRole('button', { name: 'Delete' }).click();
  await soon(() => strip.count()).toBe(1);
  await strip.click();
  const text = page.getByRole('textbox', { name: 'Text' });
  await soon(() => text.inputValue()).toBe('Phone numbers: ask Ada');

  // Another window deletes it while it is written.
  await text.press('End');
  await page.evaluate(async () => {
    const notes = (await standIn.invoke('note:listSticky')) as { id: string }[];
    // Deletes the one note that is left without the page's doing. The words typed next come before
    // the page has looked, so it writes in a note that is gone already.
    await standIn.invoke('note:deleteSticky', notes[0]?.id);
  });
  await page.keyboard.type(' or Bob');
  await page.evaluate(() => dispatchEvent(new Event('focus')));
  await strip.waitFor();
  // The writing wins over the deletion: the note stands in the strip again, with the old words and
  // the new ones.
  await soon(() => text.inputValue()).toBe('Phone numbers: ask Ada or Bob');

  // Some write all that they think of where a name was meant to stand.
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'New sticky note' }).click();
  // The sentence three times, 197 letters without the last space. The button in the strip must
  // bear all of it as its name, so nothing may be cut off.
  const thought = 'Do the tokens run out while the queue still holds their messages? '.repeat(3).trim();
  await page.locator('[aria-label=Title]:focus').waitFor();
  await page.keyboard.type(thought);
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: thought }).waitFor();
});

test('a new caption is written at once, also of a film that nobody has cut and in a narrow window', async () => {
  const page = await host.open({ scenario: 'busy' });
  await page.setViewportSize({ width: 1_100, height: 800 });
  await page.evaluate(async () => {
    const state = (await standIn.invoke('video:studio')) as VideoStudioState;
    // Takes the edit out and saves the rest, with no captions, so the film looks as if nobody had
    // ever worked on it. The page is opened on the thread only after that.
    const { edit: _, ...document } = state.document;
    await standIn.invoke('video:save', '', '', '', { ...document, captions: [] });
  });
  await open(page, 'Stop sending accepted');
  await openFifth(page, 'Studio');
  await page.getByRole('button', { name: 'Wide view' }).click();
  await page.getByRole('tab', { name: 'Videos' }).click();
  await page.getByRole('button', { name: 'Edit', exact: true }).click();
  await page.getByRole('tab', { name: 'Captions' }).click();
  await page.getByRole('button', { name: 'Add a caption' }).click();
  const text = page.getByRole('textbox', { name: 'Text of the caption' });
  // Nobody clicks into the field: adding the caption has to put the focus there by itself, or the
  // keys below would go elsewhere.
  await soon(() => text.evaluate((element) => element === document.activeElement)).toBe(true);
  await page.keyboard.type('She sings.');
  // In the field the key takes away one letter, the full stop. It must not reach the editor around
  // it and delete the caption.
  await page.keyboard.press('Backspace');
  await soon(() => text.inputValue()).toBe('She sings');
  // Over the picture of the film.
  await text.click();
});
