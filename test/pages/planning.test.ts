/*
 * Goes through the planning pages in a browser, from a specification under review to an audit that
 * is sent back. One PageHost serves the whole run, and each test opens pages of its own in the
 * scenario `planned`, so what one changes is not there for the next. The tests look at the page by
 * role and name, read with callsOf what it has asked for, and use `standIn` inside the page to
 * make a call fail or wait, to change a thread or to send an event. Titles, ids and counts come
 * from plannedWorld.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { MERGED_TURN } from './changes-fixtures.ts';
import { PageHost } from './open-pages.ts';
import { callsOf, open, openFifth, soon, threads } from './steps.ts';

/**
 * Set in beforeAll, so it can be used inside a test or hook but not while the module loads.
 */
let host: PageHost;
beforeAll(async () => {
  host = await PageHost.start();
});
// Disposed of by hand, since `await using` would end with the scope of a single hook. The promise
// is returned so that vitest waits for it.
afterAll(() => host[Symbol.asyncDispose]());

/**
 * Opens the plan beside a thread and waits until its stages are there, so that a caller can act at
 * once. A test that has to make a call fail beforehand can't use it and goes through the same
 * steps itself, with the failure set before the thread is opened.
 */
const plan = async (title: string): Promise<Page> => {
  const page = await host.open({ scenario: 'planned' });
  await open(page, title);
  await page.keyboard.press('Control+Shift+E');
  await page.getByRole('tablist', { name: 'Stages' }).waitFor();
  return page;
};
/**
 * The arguments of the latest call on a channel. Without a call it gives an empty array, so a
 * caller that takes it apart gets `undefined` and a failed comparison instead of an exception.
 */
const argumentsOf = async (page: Page, channel: string) => (await callsOf(page, channel)).at(-1) ?? [];

test('older versions that can’t be read are told of, and come on a second try', async () => {
  const page = await host.open({ scenario: 'planned' });
  // Has to be set before the thread is opened; otherwise the versions might have been read by
  // then.
  await page.evaluate(() => standIn.failing.set('spec:listVersions', 'The disk is away.'));
  await open(page, 'Per-tenant rate limits');
  await page.keyboard.press('Control+Shift+E');
  const notice = page.getByRole('alert').filter({ hasText: 'The older versions could not be read. The disk is away.' });
  await notice.waitFor();
  // The cause is taken away before the button is pressed, as the second try would meet the same
  // failure.
  await page.evaluate(() => standIn.failing.clear());
  await notice.getByRole('button', { name: 'Try again' }).click();
  await page.getByRole('button', { name: 'Version 1' }).waitFor();
  // The notice may go a moment after the versions appear, so the count is given as a function that
  // can be asked again.
  await soon(() => notice.count()).toBe(0);
});

test('a signed-off plan is not planned again in its thread', async () => {
  const page = await host.open({ scenario: 'planned' });
  await open(page, 'Rotate certificates');
  // The lifecycle of `tls` has `spec` and `assignment` completed and nothing selected, so the
  // Assignment is signed off here. The entry is found by its explanation, which proves that the
  // reason is told along with the refusal.
  await page.getByRole('combobox', { name: 'Stages' }).click();
  const stage = page.getByRole('menuitemcheckbox', { name: 'Signed off. Plan another in a new thread' });
  await soon(() => stage.isDisabled()).toBe(true);
});

test('a specification is remarked on, completed and approved without the pointer', async () => {
  const page = await plan('Per-tenant rate limits');
  const bar = page.getByRole('group', { name: 'Approve version 3?' });
  // Two things stand in the way of approval at first: a gap in the document and the open notes.
  // The test clears the notes and then ignores the gap, before Approve can be pressed.
  await bar.getByText('A gap has to be filled').waitFor();
  await soon(() => bar.getByRole('button', { name: 'Approve' }).isDisabled()).toBe(true);
  // Focus and Enter in place of a click, since this part has to work without the pointer.
  await page.getByRole('button', { name: 'Add a note on Test strategy' }).focus();
  await page.keyboard.press('Enter');
  await page.keyboard.type('Five nodes, please');
  await page.keyboard.press('Enter');
  // The two open notes of version 3 and the new one make 3. The note that is already resolved is
  // not counted.
  await bar.getByRole('button', { name: 'Revise with 3 notes' }).waitFor();
  // The outer `at(-1)` takes the last argument of the latest call. A note on a whole section has
  // no quote; toEqual would let one pass that is `undefined`, but not one with words in it.
  expect((await argumentsOf(page, 'spec:addAnnotation')).at(-1)).toEqual({
    section: 'test_strategy',
    body: 'Five nodes, please',
    author: 'user',
  });

  // Words that are selected keep their place in the file.
  await page.getByText('Replay the traffic').evaluate((line) => {
    // The offsets count within the text node and not within the element. In “Replay the traffic of
    // 9 November” the words “the traffic” begin at 7, after “Replay” and a space, and end before
    // 18, as they are 11 characters long.
    const text = line.firstChild;
    if (text) getSelection()?.setBaseAndExtent(text, 7, text, 18);
  });
  await page.getByRole('button', { name: 'Note on this' }).click();
  await page.keyboard.type('Which traffic?');
  await page.keyboard.press('Enter');
  await bar.getByRole('button', { name: 'Revise with 4 notes' }).waitFor();
  // The note is the fifth argument, so four are skipped. For selected words it has the quote and a
  // line number as well; which line it is depends on how the document is written out, so any
  // number will do.
  const [, , , , input] = await argumentsOf(page, 'spec:addAnnotation');
  expect(input).toMatchObject({ quote: 'the traffic', startLine: expect.any(Number) });

  // Two notes from the fixtures and the two written above. Each is waited for until it reads
  // “resolved” before the next is touched, so that the loop doesn't run ahead of the page.
  for (const body of ['With 12 nodes', 'Health checks carry', 'Five nodes', 'Which traffic?']) {
    const note = page.getByRole('complementary').filter({ hasText: body });
    await note.getByRole('button', { name: 'Resolve' }).click();
    await note.getByText('resolved').waitFor();
  }
  await page.getByRole('button', { name: 'Ignore' }).click();
  // A note that is begun and not saved is not passed over.
  await page.getByRole('button', { name: 'Add a note on Problem' }).click();
  await page.keyboard.type('Which tenants?');
  // Playwright waits for a button to be enabled before it clicks, so this step also shows that
  // neither the notes nor the gap hold the approval back any longer.
  await bar.getByRole('button', { name: 'Approve' }).click();
  const unsaved = page.getByRole('alertdialog', { name: 'Go on without your note?' });
  await unsaved.getByText('You have not saved “Which tenants?”.').waitFor();
  // Read once and on purpose before the dialog is answered: while the question stands, nothing may
  // have been sent. After “Go on without” exactly one approval follows.
  expect(await callsOf(page, 'spec:approve')).toHaveLength(0);
  await unsaved.getByRole('button', { name: 'Go on without' }).click();
  await soon(() => callsOf(page, 'spec:approve')).toHaveLength(1);

  // An older version can be looked at but takes no notes, so the buttons for them have to be gone
  // and not merely disabled.
  await page.getByRole('button', { name: 'Version 1' }).click();
  await page.getByText('Version 1 can only be read.').waitFor();
  await soon(() => page.getByRole('button', { name: 'Add a note on Problem' }).count()).toBe(0);
});

test('tasks are reached by arrow keys, changed while they are a draft, and signed off', async () => {
  const page = await plan('Share the proxy');
  // A name given as a string matches a part of the label, whatever its case, so the first words of
  // a task are enough as long as no other task has them.
  const task = (name: string) => page.getByRole('group', { name: 'Tasks' }).getByRole('button', { name });
  // The arrows lead back from the other view, too.
  await page.getByRole('radio', { name: 'Graph' }).press('ArrowRight');
  await page.getByRole('heading', { name: 'Contents' }).waitFor();
  await page.keyboard.press('ArrowLeft');
  // `b` and `e` both stand second in their phases in TASKS. One step down from `a` and one to the
  // right therefore ends on `e`, “Watch the folder”.
  await task('Load certificates').focus();
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('ArrowRight');
  // Read once without a retry, so the focus has to have moved by the time the key press is done.
  expect(await task('Watch the folder').evaluate((tile) => tile === document.activeElement)).toBe(true);
  await page.keyboard.press('Enter');
  await page.getByRole('heading', { name: 'Watch the folder' }).waitFor();
  await task('Watch the folder').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Move to' }).click();
  await page.getByRole('menuitem', { name: 'Prove' }).click();
  // Compares text, so it needs `phaseId` to come right after `id`, the order in which assignment
  // writes the two keys. Should that order change, this fails although the move worked.
  await soon(async () => JSON.stringify(await argumentsOf(page, 'assignment:saveDraft'))).toContain(
    '"id":"e","phaseId":"prove"',
  );
  // What a worker is told is not begun without the words that its author left there by Escape.
  await page.getByRole('button', { name: 'Edit this task' }).click();
  // End puts the caret behind the text that is there, so the words are added to it. Escape then
  // closes the field without saving them.
  await page.getByRole('textbox', { name: 'What its agent is told' }).press('End');
  await page.keyboard.type(' Delete nothing.');
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Sign off' }).click();
  const unsaved = page.getByRole('alertdialog', { name: 'Go on without your changes?' });
  await unsaved.getByText('You have not saved your changes to “Watch the folder and swap on change”.').waitFor();
  await unsaved.getByRole('button', { name: 'Cancel' }).click();
  // Nothing is typed this time. That “Delete nothing.” is saved all the same shows that the words
  // outlived Escape and the cancelled dialog.
  await page.getByRole('button', { name: 'Edit this task' }).click();
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  await soon(async () => JSON.stringify(await argumentsOf(page, 'assignment:saveDraft'))).toContain('Delete nothing.');
  await page.getByRole('button', { name: 'Sign off' }).click();
  const question = page.getByRole('alertdialog', { name: 'Begin without what is not committed?' });
  await question.getByText('What is new in 1 file will be missing there: README.md').waitFor();
  // The question about files that are not committed comes before the work begins, so up to here
  // nothing may have been started.
  expect(await callsOf(page, 'agent:startAssignment')).toHaveLength(0);
  await page.evaluate(() => standIn.failing.set('agent:startAssignment', 'Git doesn’t know who you are'));
  await question.getByRole('button', { name: 'Sign off' }).click();
  const refusal = page.getByText('Git doesn’t know who you are');
  await refusal.waitFor();
  // Takes away the failure of this channel alone. The thread is still a draft after the refusal,
  // so signing off asks the same question again.
  await page.evaluate(() => standIn.failing.delete('agent:startAssignment'));
  await page.getByRole('button', { name: 'Sign off' }).click();
  await question.getByRole('button', { name: 'Sign off' }).click();
  // The refused call counts too, so one refusal and one success make 2. The message of the first
  // has to vanish with the second.
  await soon(() => callsOf(page, 'agent:startAssignment')).toHaveLength(2);
  await soon(() => refusal.count()).toBe(0);
});

test('who signs off by a key stays with the tasks, and hears that the work begins', async () => {
  const page = await host.open({ scenario: 'planned' });
  // Without a repository there are no uncommitted files to ask about, so one key press leads
  // straight to the start and no dialog takes the focus in between.
  await page.evaluate(() => standIn.failing.set('scope:worktree:sourceInfo', 'That is not a Git repository'));
  await open(page, 'Share the proxy');
  await page.keyboard.press('Control+Shift+E');
  await page.getByRole('button', { name: 'Sign off' }).press('Enter');
  // Waits for `attached`, because waitFor would by default want the element to be visible, and
  // this text is meant for a screen reader.
  await page.locator('body > .spoken', { hasText: 'hands out the tasks' }).waitFor({ state: 'attached' });
  // The button that was pressed is no longer needed after signing off. The focus has to land
  // inside the group of tasks and not fall back to the body, where `closest` would find no group.
  await soon(() => page.evaluate(() => document.activeElement?.closest('[role=group]')?.ariaLabel)).toBe('Tasks');
});

test('beside a plan one is told how a turn has ended, but not what its page asks itself', async () => {
  const page = await plan('Share the proxy');
  // Just the two ids are handed back, since what evaluate returns is serialized on its way out of
  // the page.
  const { projectId, id: threadId } = await page.evaluate(() => {
    const { projectId, id } = standIn.world.threads.find(({ title }) => title.startsWith('Share the proxy'))!;
    return { projectId, id };
  });
  for (const kind of ['completed', 'attention'] as const) {
    const news = { id: kind, kind, title: 'News', body: `It is ${kind}.`, projectId, threadId };
    // The function runs inside the page and can't see the variables of the test, so `news` is
    // passed as an argument.
    await page.evaluate(
      (sent) => standIn.emit('notification:show', { ...sent, source: 'project', projectName: '' }, true),
      news,
    );
  }
  // Both notices have been sent before either is looked for. Waiting for the one that must appear
  // gives the page time to deal with them, so that counting the other at zero means something.
  await page.getByText('It is completed.').waitFor();
  expect(await page.getByText('It is attention.').count()).toBe(0);
});

test('a draft offers its workers work trees only where there is a repository', async () => {
  // The first round has a repository and the second has none; with `undefined` no failure is set.
  for (const refusal of [undefined, 'That is not a Git repository']) {
    const page = await host.open({ scenario: 'planned' });
    if (refusal) await page.evaluate((why) => standIn.failing.set('scope:worktree:sourceInfo', why), refusal);
    await open(page, 'Share the proxy');
    await page.keyboard.press('Control+Shift+E');
    // Waits until the page has asked about the repository. Otherwise the missing option could be
    // counted before there was an answer to judge by.
    await soon(() => callsOf(page, 'scope:worktree:sourceInfo').then(({ length }) => length > 0)).toBe(true);
    await page.getByRole('button', { name: 'Load certificates' }).click();
    await page.getByRole('combobox', { name: 'This task runs in' }).click();
    await page.getByRole('option', { name: 'Where its phase runs' }).waitFor();
    await soon(() => page.getByRole('option', { name: /^Its own work tree/ }).count()).toBe(refusal ? 0 : 1);
  }
});

test('an Assignment whose workers all rest says so wherever it is shown, and who stopped them', async () => {
  const page = await plan('Rotate certificates');
  const tab = page.getByRole('tab', { name: 'Assignment' });
  await tab.getByRole('img', { name: 'Running' }).waitFor();
  // `e`, `g` and `j` are the running tasks of the fixture. The lead and these three have to rest
  // together, as a single one still at work would keep the Assignment from being stopped.
  await page.evaluate(() => {
    standIn.changeThread('tls', { status: 'completed' });
    for (const id of ['e', 'g', 'j']) standIn.changeThread(`worker-${id}`, { status: 'interrupted' });
  });
  await tab.getByRole('img', { name: 'Stopped' }).waitFor();
  await page.getByRole('group', { name: 'The workers broke off before the tasks were done.' }).waitFor();
  // The mark on one of the three workers is enough to change the wording from breaking off to
  // being stopped.
  await page.evaluate(() => standIn.changeThread('worker-e', { settings: { stoppedByUserAt: 1 } }));
  await page.getByRole('group', { name: 'The workers were stopped before the tasks were done.' }).waitFor();
  const tasks = page.getByRole('group', { name: 'Tasks' });
  await soon(() => tasks.getByRole('img', { name: 'Running' }).count()).toBe(0);

  // The key that leads to whatever calls leads to what is decided there, also from beside it.
  await page.evaluate(() => standIn.changeThread('tls', { status: 'interrupted' }));
  await page.keyboard.press('Escape');
  const card = page.getByRole('main').getByRole('region', { name: 'Assignment' });
  await card.getByRole('button', { name: 'Resume' }).waitFor();
  await page.keyboard.press('Control+j');
  // The card itself has to have the focus, not a button inside it, so that a stray Enter doesn't
  // resume the work.
  await soon(() => card.evaluate((each) => each === document.activeElement)).toBe(true);
});

test('the cost above the conversation of a lead is that of all who work for it', async () => {
  const page = await host.open({ scenario: 'planned' });
  await open(page, 'Rotate certificates');
  // Searched for in the main region alone; the same amount elsewhere on the page would not count.
  await page.getByRole('main').getByText('$2.15').waitFor();
});

test('a plan tells which model its workers get, and who waits for a limit', async () => {
  const page = await plan('Rotate certificates');
  const tasks = page.getByRole('group', { name: 'Tasks' });
  // The configuration is spread into a new object, so that the change touches the default of the
  // workers and leaves the other settings as they were. `worker-j` is the thread of “Report the
  // days left”.
  await page.evaluate(() => {
    const { config } = standIn;
    const worker = { harnessId: 'codex', providerId: 'openai', modelId: 'gpt' };
    standIn.emit('config:changed', { ...config, agentDefaults: { ...config.agentDefaults, worker } });
    standIn.changeThread('worker-j', { status: 'working-paused' });
  });
  await tasks.getByText('GPT-5.2 Codex').waitFor();
  await tasks.getByRole('button', { name: 'Report the days left' }).getByText('paused').waitFor();
  // First takes the running tasks out of the way, so that what is left to tell is the state of the
  // lead. The plan is altered before the thread, so that whatever the change of the thread sets
  // off meets the altered tasks.
  await page.evaluate(() => {
    const plan = standIn.world.plans['tls']?.assignment[0];
    for (const task of plan?.content.tasks ?? []) if (task.status === 'running') task.status = 'reported';
    standIn.changeThread('tls', { status: 'working-paused' });
  });
  await page.getByText('The Sr. Engineer is paused').waitFor();
  await page.evaluate(() => standIn.changeThread('tls', { status: 'awaiting_approval' }));
  await page.getByText('The Sr. Engineer needs you').waitFor();
});

test('among the workers of a plan, one that ended without doing its task has no tick', async () => {
  const page = await host.open({ scenario: 'planned' });
  // Done before the thread is opened. The thread `worker-a` keeps its status `completed` while its
  // task has failed, so a page that went by the thread alone would show a tick.
  await page.evaluate(() => {
    const task = standIn.world.plans['tls']?.assignment[0]?.content.tasks.find(({ id }) => id === 'a');
    if (task) Object.assign(task, { status: 'failed', threadId: 'worker-a' });
  });
  await open(page, 'Rotate certificates');
  await openFifth(page, 'Plan');
  const worker = page.getByRole('region', { name: 'Workers' }).getByRole('button', { name: 'wrk-alder' });
  await worker.getByRole('img', { name: 'Failed' }).waitFor();
});

test('a worker that asks is heard, and its answer by a key leaves the keyboard in the conversation', async () => {
  const page = await host.open({ scenario: 'planned' });
  await threads(page).waitFor();
  // In the fixture this worker awaits approval from the start. It is first set to `executing` and
  // then back, so that there is a change to be heard; setting the same status again would be none.
  await page.evaluate(() => {
    const { id } = standIn.world.threads.find(({ title }) => title.startsWith('wrk-maple'))!;
    const parts = [{ type: 'text' as const, id: 'task', messageID: 'task', text: 'Keep connections open' }];
    standIn.world.messages[id] = [{ id: 'task', role: 'user', createdAt: 1, parts }];
    standIn.changeThread(id, { status: 'executing', userInputLocked: true });
    standIn.changeThread(id, { status: 'awaiting_approval' });
  });
  await page
    .locator('body > .spoken', { hasText: /^wrk-maple.* asks you something\.$/ })
    .waitFor({ state: 'attached' });
  await open(page, 'wrk-maple');
  const card = page.getByRole('region', { name: 'Permission request' });
  await card.focus();
  // `null` means that the attribute is gone altogether, not that it is empty. Giving the card the
  // focus is what marks it as read.
  await soon(() => card.getAttribute('data-unread')).toBe(null);
  await page.keyboard.press('Control+Enter');
  await card.waitFor({ state: 'detached' });
  // `and` asks for one element that matches both, so the conversation itself must have the focus.
  // The card held it until it was removed, and without a new place for it the next key would go
  // nowhere.
  await page.getByRole('region', { name: 'Conversation' }).and(page.locator(':focus')).waitFor();
});

test('a worker that waits stands below its lead, and what waits for the reader is answered on the rail', async () => {
  const page = await host.open({ scenario: 'planned' });
  await open(page, 'wrk-maple');
  // Either sign of the request will do. `first` is needed because Playwright refuses a locator
  // that matches two elements, which happens when both are there.
  await page.getByRole('region', { name: 'Command' }).or(page.getByText('Run this command?')).first().waitFor();
  await soon(() => threads(page).getByRole('button', { name: 'wrk-larch' }).count()).toBe(0);

  await page.getByTitle('What needs you, rests or is at work').click();
  // Sends an answer that expired for `worker-j` and then ends its thread. The list of threads has
  // to say “Ran out”, so the expiry must show over the plain end.
  await page.evaluate(() => {
    const entries = [{ prompt: 'cargo publish', options: [], picked: 'Reject' }];
    const answer = { id: '1', kind: 'permission', outcome: 'expired', threadId: 'worker-j', entries } as const;
    standIn.emit('assistant:autoAnswersChanged', [{ ...answer, projectId: 'edge-proxy', at: Date.now() }]);
    standIn.changeThread('worker-j', { status: 'completed' });
  });
  const ranOut = page.getByRole('region', { name: 'Answered for you' }).getByTitle('cargo publish');
  await ranOut.getByText('wrk-spruce').waitFor();
  await threads(page).getByRole('button', { name: 'wrk-spruce' }).getByText('Ran out').waitFor();
  const review = page
    .getByRole('complementary', { name: 'Needs you' })
    .getByRole('region', { name: 'Keep connections' });
  // The two findings of the report on `pool`.
  await review.getByText('The audit found 2 things').waitFor();
  await review.getByRole('button', { name: 'Send it back' }).click();
  const known = page.getByRole('textbox', { name: 'What else it should know' });
  await known.fill('The leak first');
  // Holds the answer back until `resolve` is called below, so that the test can look at the page
  // while the call is still under way.
  await page.evaluate(() => standIn.held.set('agent:submitAchievementAuditFeedback', Promise.withResolvers()));
  await page.getByRole('dialog').getByRole('button', { name: 'Send it back' }).click();
  // Nobody waits in front of it for the first word of a slow agent.
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  // Opens the dialog anew while the first call is pending. The late answer has to leave this
  // second text alone.
  await review.getByRole('button', { name: 'Send it back' }).click();
  await known.fill('And the log');
  await page.evaluate(() => standIn.held.get('agent:submitAchievementAuditFeedback')?.resolve());
  // `audit-pool` is the id that `base` makes of kind and thread. The text is the first one, as the
  // second has been typed but not sent.
  await soon(() => argumentsOf(page, 'agent:submitAchievementAuditFeedback')).toEqual([
    'edge-proxy',
    'pool',
    'audit-pool',
    1,
    'The leak first',
  ]);
  await soon(() => page.getByText('The audit found 2 things').count()).toBe(0);
  expect(await known.inputValue()).toBe('And the log');
  await page.keyboard.press('Escape');
  await soon(() => review.count()).toBe(0);
});

test('a report is mended by hand, set aside, and the audit is offered again', async () => {
  const page = await plan('Keep connections');
  await page.getByRole('button', { name: 'Edit', exact: true }).click();
  // The next one takes its place at once.
  const finding = page.getByRole('group', { name: 'Finding 1' });
  // The second click falls on the finding that has moved up under the pointer. The fixture has
  // two, and the saved report below must still have one, so a double click removes no more than a
  // single one.
  await finding.getByRole('button', { name: 'Remove' }).dblclick({ delay: 60 });
  await page.getByRole('textbox', { name: 'In short' }).fill('One leak is left.');
  await page.getByRole('button', { name: 'Save' }).click();
  await page.getByRole('article').getByText('One leak is left.').waitFor();
  const [, content] = await argumentsOf(page, 'audit:save');
  // toMatchObject compares arrays by length as well, so this demands exactly one finding.
  // `verification` is checked because the test never edits it: saving has to send it along.
  expect(content).toMatchObject({ findings: [expect.anything()], verification: expect.anything() });
  await page.getByText('The audit found 1 thing').first().waitFor();

  await page.getByRole('button', { name: 'More for this document' }).click();
  await page.getByRole('menuitem', { name: 'Set this report aside' }).click();
  await page.getByRole('button', { name: 'Begin the audit' }).waitFor();
});

test('a copy of a thread goes through its stages, too', async () => {
  const page = await host.open({ scenario: 'planned' });
  await threads(page).getByRole('button', { name: 'Per-tenant rate limits' }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Copy as a new thread' }).click();
  // The id of the copy is made while the page runs, so just its beginning can be compared.
  await soon(() => argumentsOf(page, 'engineeringLifecycle:inherit')).toEqual([
    'edge-proxy',
    'limits',
    expect.stringMatching(/^fork-/),
  ]);
});

test('a task that is stuck goes on or is handed back, and a plan that is signed off says what leads on', async () => {
  const page = await plan('Rotate certificates');
  const task = (name: string) => page.getByRole('group', { name: 'Tasks' }).getByRole('button', { name });
  await page.getByText('A signed-off plan keeps its tasks.').waitFor();
  // Shares the undoing out between two turns: with the paths p, q and r, the turn of `worker-a`
  // has undone p and that of `tls` has undone q and r. Neither covers the whole by itself, so the
  // page has to put them together to say that all was undone. The change to `tls` comes last, when
  // the plan and the turns are ready.
  await page.evaluate(() => {
    const watching = standIn.world.plans['tls']?.assignment[0]?.content.tasks.find(({ id }) => id === 'e');
    if (watching) watching.status = 'attention';
    const turn = standIn.world.turns['fastify']?.[1];
    if (turn) {
      const [first = '', ...others] = turn.changes.map(({ path }) => path);
      standIn.world.turns['worker-a'] = [{ ...turn, rolledBackPaths: [first] }];
      standIn.world.turns['tls'] = [{ ...turn, createdAt: turn.createdAt - 1, rolledBackPaths: others }];
    }
    standIn.changeThread('tls', { read: true });
  });
  await task('Load certificates').click();
  await page.getByText('All that its worker changed was undone').waitFor();
  await task('Watch the folder').click();
  await page.getByRole('group', { name: 'What its tests printed' }).getByText('1 failed').waitFor();
  await page.getByRole('button', { name: 'Resume the Assignment' }).click();
  await soon(() => callsOf(page, 'agent:resumeAssignmentAttention')).toHaveLength(1);
  await page.getByRole('button', { name: 'Have it report to the Sr. Engineer' }).click();
  // The last argument names the worker by its thread, which assignment derives from the task `e`.
  await soon(async () => (await argumentsOf(page, 'agent:reportWorkerToCoordinator')).at(-1)).toBe('worker-e');
  // What waits for it leads on, too, however many tasks lie between.
  await task('Remove the nightly restart').click();
  await page.getByText('“Watch the folder and swap on change” comes first').waitFor();
  await page.getByRole('button', { name: 'Resume the Assignment' }).click();
  // Counts from the start of the page, so the press above and this one make 2.
  await soon(() => callsOf(page, 'agent:resumeAssignmentAttention')).toHaveLength(2);
});

test('an undo of what a plan has taken in leads on to who takes it out there', async () => {
  const page = await plan('Rotate certificates');
  // Gives the worker a turn under the id MERGED_TURN and a work tree of its own. The id is passed
  // in as an argument, since an import of the test isn't known inside the page.
  await page.evaluate((id) => {
    const turn = standIn.world.turns['fastify']?.[1];
    if (turn) standIn.world.turns['worker-a'] = [{ ...turn, id, threadId: 'worker-a' }];
    standIn.changeThread('worker-a', { workingDirectory: '/home/maria/trees/wrk-alder' });
  }, MERGED_TURN);
  await page.getByRole('group', { name: 'Tasks' }).getByRole('button', { name: 'Load certificates' }).click();
  await page.getByRole('button', { name: 'Open its thread' }).click();
  await page.getByRole('tabpanel').getByRole('button', { name: 'Undo this turn' }).click();
  const question = page.getByRole('alertdialog', { name: 'Undo this turn?' });
  await question.getByText('to have it taken out there, too, tell the Sr. Engineer.').waitFor();
});

test('a revision that changed nothing says so', async () => {
  const page = await plan('Per-tenant rate limits');
  // The two open notes of version 3. Putting the thread back to `spec` below ends the revision
  // without a new version having been added, which is the case that the message is for.
  await page.getByRole('button', { name: 'Revise with 2 notes' }).click();
  await page.getByText('The Sr. Engineer works on the specification').waitFor();
  await page.evaluate(() => standIn.changeThread('limits', { status: 'spec' }));
  await page.getByText('Nothing has changed since you asked for a revision.').waitFor();
});
