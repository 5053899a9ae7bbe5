/*
 * Ends the app in the ways a person or a system can, and checks what is asked first, what goes on,
 * and what is there at the next start. Most tests start it on a temporary home, put a scripted
 * agent to work and then close the window, use the panel or send a signal. A good end is judged in
 * one place, by exit code, remaining processes and the marker on disk. Starting again on the same
 * home shows what was saved. For the panel, a session bus of the test's own stands in for the
 * desktop, and its address is handed to the app.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { TestPanel, TestSessionBus } from '../src/shell/test-session-bus.ts';
import { endProcess, openWindow, processesWith, RunningApp, TestHome } from './running-app.ts';
import { ModelServer } from './support/model-server.ts';
import { choose, confirmClosing, conversationIn, say } from './support/person.ts';

declare const api: PageApi;

let model: ModelServer;
beforeAll(async () => {
  model = await ModelServer.start();
});
afterAll(() => model[Symbol.asyncDispose]());

async function startWithProject(home: TestHome, environment: Record<string, string> = {}): Promise<RunningApp> {
  // The dialog's answer is itself a list, as folders are chosen, hence the double brackets. What a
  // test passes as environment comes last and so wins over the model's values.
  const app = await RunningApp.start(home, {
    dialogAnswers: [[home.makeFolder('ledger-api')]],
    environment: {
      ...model.claudeEnvironment,
      ...environment,
    },
  });
  await app.page.getByRole('button', { name: /^Open a folder/ }).click();
  return app;
}

/** Has an agent at work that does not come to an end by itself. */
async function keepAgentBusy(page: Page): Promise<void> {
  await choose(page, 'Agent', 'Claude Code');
  // The answer has to be queued before the message is sent, since the request may follow at once.
  // The wait for its text makes sure that the agent is at work when this returns.
  model.script({ text: 'This will take', hang: true });
  await say(page, 'Round the totals');
  await page.getByText('This will take').waitFor();
}

/** As the window's own button does. */
const closeWindow = (page: Page): Promise<void> => page.close({ runBeforeUnload: true });

/** The app has ended well: with this code, without leftovers, and noted as the user's wish. */
async function expectCleanEnd(home: TestHome, app: RunningApp): Promise<void> {
  // Node leaves the exit code at null when a signal kills a process, so 0 also means that the app
  // ended by itself after a SIGTERM.
  await expect.poll(() => app.process.exitCode).toBe(0);
  await expect.poll(() => home.processes()).toEqual([]);
  // The marker has to carry this app's pid: a home is often started more than once, and the marker
  // of an earlier run would otherwise pass.
  expect(JSON.parse(readFileSync(join(home.configRoot, 'shutdown/clean-shutdown.json'), 'utf8'))).toMatchObject({
    marker: { pid: app.process.pid },
  });
}

test('closing the window quits at once when nothing is at work, and asks when an agent is, or waits for an answer', async () => {
  using home = new TestHome();
  await using app = await startWithProject(home);
  const { page } = app;
  const question = page.getByRole('alertdialog');
  const closing = async (answer: string, agent: string): Promise<void> => {
    await closeWindow(page);
    await question.getByText(`1 agent ${agent} in ledger-api. Quitting stops that.`).waitFor();
    if (answer === 'Stay') await app.screenshot('close-question');
    await question.getByRole('button', { name: answer }).click();
    // After Quit the page may vanish while this waits, which rejects the wait; that is as good as
    // a question that has gone.
    await question.waitFor({ state: 'detached' }).catch(() => {});
  };
  await keepAgentBusy(page);
  await closing('Stay', 'is at work');
  expect(app.process.exitCode).toBeNull();
  // The hanging agent is stopped first, so that the next question counts only the one that waits
  // for permission.
  await page.getByRole('main').getByRole('button', { name: 'Stop', exact: true }).click();
  model.script({ run: 'rm -r old' });
  await say(page, 'Remove the old ones');
  await page.getByRole('button', { name: /^Allow once/ }).waitFor();
  await closing('Quit', 'waits for your answer');
  await expectCleanEnd(home, app);

  // The same home is started again. The interrupted turn is shown as closed and is not taken up by
  // itself, so nothing is at work and the window may close without a question.
  await using idle = await RunningApp.start(home);
  await idle.page.getByText('This will take').waitFor();
  await idle.page.getByText('Reroruv was closed while this turn waited for your answer.').first().waitFor();
  await idle.page.getByRole('button', { name: 'Continue' }).waitFor();
  await closeWindow(idle.page);
  await expectCleanEnd(home, idle);
});

test('a second window asks before its agents end with it, and speaks of no others', async () => {
  using home = new TestHome();
  await using first = await startWithProject(home);
  await keepAgentBusy(first.page);
  await using second = await RunningApp.start(home, { slot: 1, environment: model.claudeEnvironment });
  const question = second.page.getByRole('alertdialog');
  await second.page.getByRole('button', { name: 'New thread' }).first().click();
  // Until it is there, the words would go to the first window's thread.
  await second.page.getByText('Say below what you want done').waitFor();
  await keepAgentBusy(second.page);
  // The call is left unawaited here and judged below. The second window asks to delete the project
  // with its folder, while a thread of the first is at work in it.
  const refused = second.page.evaluate(async () => {
    const [project] = await api.invoke('project:list');
    await api.invoke('project:delete', project!.id, true);
  });
  await expect(refused).rejects.toThrow('“Round the totals” is at work in another window of Reroruv, so nothing was');
  expect(existsSync(join(home.folder, 'ledger-api'))).toBe(true);
  await closeWindow(second.page);
  // Two agents are at work in this project, one for each window. The count of 1 shows that only
  // the window's own is named.
  await question.getByText('1 agent is at work in ledger-api. Quitting stops that.').waitFor();
  await second.screenshot('close-second-window');
  await question.getByRole('button', { name: 'Quit' }).click();
  await expect.poll(() => second.process.exitCode).toBe(0);
  // The first window still has its agent to ask about, so the end of the second did not touch it.
  await closeWindow(first.page);
  await first.page.getByRole('alertdialog').getByText('1 agent is at work in ledger-api').waitFor();
});

test('a system that ends the app, and does so twice, cuts off nothing that it saves', async () => {
  using home = new TestHome();
  // As if it had been started by an agent of another instance.
  await using app = await startWithProject(home, { RERORUV_OWNED: 'i-1-00000000' });
  await keepAgentBusy(app.page);
  const owned = processesWith('environ', 'i-1-00000000');
  // The mark is in the environment of the app's own process and in none of the others it started.
  // Passed on, it would make those look as if they belonged to the other instance.
  expect(home.processes().filter((pid) => owned.includes(pid))).toEqual([app.process.pid]);
  await app.page.getByRole('textbox', { name: 'Message' }).fill('And the taxes');
  // The draft must have reached the app before the signals go out; what is tested is that it
  // survives the end, not how fast typing is stored.
  await expect.poll(() => app.page.evaluate(async () => (await api.invoke('thread:listDrafting')).length)).toBe(1);
  // At the end of a session everything is told to end at once, the browser included.
  for (const pid of [...home.processes(), app.process.pid!]) endProcess(pid, 'SIGTERM');
  // The app's process is told twice: the home's processes already include its pid, as the check
  // above shows, and the list adds it once more. The second signal must not cut short the saving
  // that the first began.
  await expectCleanEnd(home, app);

  await using next = await RunningApp.start(home);
  await expect.poll(() => next.page.getByRole('textbox', { name: 'Message' }).inputValue()).toBe('And the taxes');
  await next.page.getByText('Reroruv was closed while this turn was running.').first().waitFor();
  expect(await next.stop()).toBe(0);
});

test('who starts the app again while it still ends has it again', async () => {
  using home = new TestHome();
  await using app = await startWithProject(home);
  await keepAgentBusy(app.page);
  // Nothing waits for the end here, so the next start meets an app that is still busy with its
  // own.
  app.process.kill('SIGTERM');
  await using next = await RunningApp.start(home);
  await next.page.getByText('Reroruv was closed while this turn was running.').first().waitFor();
  // The elements are evaluated from left to right: the first app's exit code is read before the
  // second is stopped, so the first must have ended by the time the thread was shown again.
  expect([app.process.exitCode, await next.stop()]).toEqual([0, 0]);
});

test('with an icon in the panel the app goes on without its window, which comes back from there', async () => {
  using home = new TestHome();
  await using desktop = await TestSessionBus.start();
  const panel = await TestPanel.start(desktop);
  const awakeFor: unknown[] = [];
  await desktop.serve('org.freedesktop.ScreenSaver', '/org/freedesktop/ScreenSaver', {
    name: 'org.freedesktop.ScreenSaver',
    methods: {
      Inhibit: {
        in: { app: 's', reason: 's' },
        out: { cookie: 'u' },
        // push returns the new length of the list, which goes back as the cookie: 1 for the first
        // call. The list itself shows who asked to keep the screen awake, and how often.
        handler: ({ app }: Record<string, string>) => awakeFor.push(app),
      },
    },
  });
  await using app = await startWithProject(home, { DBUS_SESSION_BUS_ADDRESS: desktop.address });
  await keepAgentBusy(app.page);
  // One entry, not several: the running agent leads to a single request.
  await expect.poll(() => awakeFor).toEqual(['Reroruv']);
  await expect.poll(() => panel.icons.length).toBe(1);
  await expect.poll(() => panel.read('ToolTip')).toEqual(['', [], 'Reroruv', 'Reroruv is working 1 thread']);

  await closeWindow(app.page);
  const question = app.page.getByRole('alertdialog');
  await question.getByText('Agents go on with their work').waitFor();
  await confirmClosing(app.page);
  // The confirmation closed the window only. The app's process lives on, and so does its agent, as
  // the reopened window shows.
  expect(app.process.exitCode).toBeNull();
  expect(existsSync(join(home.configRoot, 'background/notice-shown'))).toBe(true);

  await panel.click();
  // The first page went with its window, so the test connects to the new one and uses that page
  // from here on.
  const { page, browser } = await openWindow(home);
  await page.getByText('This will take').waitFor();
  // The agent still hangs, so quitting from the panel asks as well, in the window that is open
  // again.
  await panel.choose('Quit Reroruv');
  await page.getByRole('alertdialog').getByRole('button', { name: 'Quit' }).click();
  await expectCleanEnd(home, app);
  await browser.close();
});

test('a server that an agent left running and an installation go on behind a closed window, and are named before a quit', async () => {
  using home = new TestHome();
  await using desktop = await TestSessionBus.start();
  const panel = await TestPanel.start(desktop);
  await using app = await startWithProject(home, { DBUS_SESSION_BUS_ADDRESS: desktop.address });
  const { page } = app;
  // The system keeps a command line with a zero byte between the arguments, so sleep 3611 has to
  // be sought with that byte in place of the blank. The different numbers tell the two processes
  // apart.
  const runs = (command: string) => processesWith('cmdline', command.replaceAll(' ', '\0')).length > 0;
  await choose(page, 'Agent', 'Claude Code');
  await choose(page, 'Permissions', 'Full Access');
  model.script({ run: 'nohup sleep 3611 > /dev/null 2>&1 &' }, { text: 'The server runs.' });
  await say(page, 'Start the server');
  await conversationIn(page).getByText('The server runs.').waitFor();
  // Once the button is gone the turn is over, and what remains is the server alone. Otherwise the
  // question would be about an agent at work.
  await page.getByRole('main').getByRole('button', { name: 'Stop', exact: true }).waitFor({ state: 'detached' });
  // exec puts sleep in the place of the shell, so the process is found under its own command line,
  // while the app goes on naming it by the command it was given.
  await page.evaluate(() => api.invoke('pty:createCommand', 'install', 'sh', ['-c', 'exec sleep 3612'], 80, 24));
  await expect.poll(() => panel.icons.length).toBe(1);

  await closeWindow(page);
  const goesOn = '“sh -c exec sleep 3612” and “sleep 3611” go on.';
  await page.getByRole('alertdialog').getByText(goesOn).waitFor();
  await app.screenshot('close-over-server');
  await confirmClosing(page);
  // An app that has nothing left to do ends after a minute.
  await new Promise((resolve) => setTimeout(resolve, 75_000));
  // The wait of 75 seconds is longer than the minute after which an idle app ends. That the app
  // and both commands are still there shows that they count as work.
  expect([app.process.exitCode, runs('sleep 3611'), runs('sleep 3612')]).toEqual([null, true, true]);

  await panel.click();
  const { page: again, browser } = await openWindow(home);
  await again.getByText('The server runs.').waitFor();
  await panel.choose('Quit Reroruv');
  const question = again.getByRole('alertdialog');
  await question.getByText('“sleep 3611” still runs in the background. Quitting stops that.').waitFor();
  await question.getByRole('button', { name: 'Quit' }).click();
  // No process may be left, so the server, which nohup had detached from its shell, has to be
  // ended too.
  await expectCleanEnd(home, app);
  await browser.close();
});

test('an app without a window quits from the panel, and by a signal', async () => {
  using home = new TestHome();
  await using desktop = await TestSessionBus.start();
  const panel = await TestPanel.start(desktop);
  // Both ways go through the same home, bus and panel, one after the other, so the second run also
  // starts after a clean end.
  for (const quit of [
    (_app: RunningApp) => panel.choose('Quit Reroruv'),
    async (app: RunningApp) => {
      app.process.kill('SIGTERM');
    },
  ]) {
    // The panel still lists the icon of the earlier run, so the test waits for one more than
    // before instead of for a fixed number.
    const icons = panel.icons.length;
    // Left by an update that never came back: who starts the app sees its window all the same.
    mkdirSync(join(home.configRoot, 'updater'), { recursive: true });
    writeFileSync(join(home.configRoot, 'updater/relaunch-in-background'), '');
    await using app = await RunningApp.start(home, { environment: { DBUS_SESSION_BUS_ADDRESS: desktop.address } });
    await expect.poll(() => panel.icons.length).toBe(icons + 1);
    // Whoever answers for an icon has heard that the panel took it.
    await panel.read('ToolTip');
    await closeWindow(app.page);
    await confirmClosing(app.page);
    await quit(app);
    // The signal is not awaited when it is sent; the polling in here gives the app its time to
    // end.
    await expectCleanEnd(home, app);
  }
});

test('what was typed and not saved is there after quitting, and joins or faces what was saved meanwhile', async () => {
  using home = new TestHome();
  const openSettings = async (page: Page, name: string): Promise<void> => {
    const menu = page.getByRole('navigation', { name: 'Settings' });
    // The shortcut is pressed only while the settings are closed; within them a change of section
    // needs just the menu.
    if (!(await menu.isVisible())) await page.keyboard.press('Control+,');
    await menu.getByRole('button', { name }).click();
  };
  const rules = (page: Page) => page.getByRole('textbox', { name: 'What every agent is told' });
  const memory = (page: Page) => page.getByRole('textbox', { name: 'Text of shared/memory.md' });
  const note = (page: Page) => page.getByRole('textbox', { name: 'Text', exact: true });
  // The block bounds the life of the first app: it is stopped and disposed of at the end, before
  // the second is started on the same home.
  {
    await using app = await startWithProject(home);
    const { page } = app;
    await page.getByText('Say below what you want done').waitFor();
    await page.evaluate(() => api.invoke('memory:addEntry', 'Tabs', 'Indent with tabs.', { scopes: ['projects'] }));
    await page.getByRole('button', { name: 'New sticky note' }).click();
    await note(page).fill('Call the bank');
    await page.keyboard.press('Escape');
    await openSettings(page, 'Rules for agents');
    await rules(page).fill('Answer in Dutch.');
    await openSettings(page, 'Memory');
    await page.getByRole('tab', { name: 'As text' }).click();
    // The click puts the cursor in the line of that entry and End moves it behind the text, so the
    // words typed next extend this entry and not another.
    await memory(page).getByText('Indent with tabs.').click();
    await page.keyboard.press('End');
    await page.keyboard.type(' Never with spaces.');
    expect(await app.stop()).toBe(0);
  }
  await using app = await RunningApp.start(home);
  const { page } = app;
  // Both texts are changed past their editors, while the kept drafts still rest on the older
  // state. This sets up the two cases below: a clash over the rules and a joining of the memory.
  await page.evaluate(async () => {
    await api.invoke('config:update', { agentBehaviorPrompt: 'Answer in French.' });
    await api.invoke('memory:addEntry', 'Cents', 'Amounts are cents.', { scopes: ['projects'] });
  });
  await page.getByRole('button', { name: 'New note' }).click();
  await expect.poll(() => note(page).inputValue()).toBe('Call the bank');
  await page.keyboard.press('Escape');
  await openSettings(page, 'Rules for agents');
  // The draft is shown and not the saved text. As both sides changed the same text, neither wins
  // by itself, and the person has to choose.
  await expect.poll(() => rules(page).inputValue()).toBe('Answer in Dutch.');
  await page.getByText('This was changed elsewhere since you began').waitFor();
  await page.getByText('Answer in French.').waitFor();
  await app.screenshot('text-changed-elsewhere');
  await page.getByRole('button', { name: 'Keep mine' }).click();
  // Keeping one's own text is not yet saving it. The page can hold several such buttons, so the
  // right one is sought in the setting that contains the rules.
  await page
    .locator('.text-setting', { has: rules(page) })
    .getByRole('button', { name: 'Save' })
    .click();
  await page.getByRole('status').getByText('Saved').waitFor();

  await openSettings(page, 'Memory');
  await page.getByRole('tab', { name: 'As text' }).click();
  await memory(page).getByText('Never with spaces.').waitFor();
  await app.screenshot('memory-as-text');
  // No choice is needed here: the draft changed one entry and the other side added another, so
  // saving keeps both.
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  await memory(page).getByText('Amounts are cents.').waitFor();
  // Read back from the app and not from the page, so this shows what was really saved: the chosen
  // rules, the extended entry, and the one added meanwhile.
  expect(
    await page.evaluate(async () => [
      (await api.invoke('config:get')).agentBehaviorPrompt,
      ...(await api.invoke('memory:getEntries')).map(({ content }) => content),
    ]),
  ).toEqual(['Answer in Dutch.', 'Indent with tabs. Never with spaces.', 'Amounts are cents.']);
});
