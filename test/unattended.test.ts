/*
 * Checks what the app does while nobody attends to it: agreed wake-ups, usage limits that pass,
 * long silent commands, a hired assistant behind a closed window, and questions from a thread that
 * an agent started. The first four tests make their own TestHome, because what the app remembers
 * between two runs lies there; the last one gets its app and model from AgentAtWork. Long waits
 * are skipped by stopping the app, moving stored times back and starting again on the same home.
 * Answers come from model.script in order, or from model.decide, which looks at the request.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { TestPanel, TestSessionBus } from '../src/shell/test-session-bus.ts';
import { RunningApp, TestHome } from './running-app.ts';
import { AgentAtWork } from './support/agents-at-work.ts';
import { showNotices } from './support/desktop-notices.ts';
import { ModelServer, type ModelStep } from './support/model-server.ts';
import { choose, confirmClosing, conversationIn, say } from './support/person.ts';

declare const api: PageApi;

const SONNET = { harnessId: 'claude-code', providerId: 'anthropic', modelId: 'claude-sonnet-4-5' };
const DAY_MS = 86_400_000;

let model: ModelServer;
beforeAll(async () => {
  model = await ModelServer.start();
});
afterAll(() => model[Symbol.asyncDispose]());

/**
 * Calling this again with the same home is a restart with its memory kept; another slot on that
 * home gives a second app beside the first. Entries in environment win over those of the model
 * server, and slot is left out altogether when it is not given.
 */
const start = (home: TestHome, slot?: number, environment: Record<string, string> = {}) =>
  RunningApp.start(home, {
    dialogAnswers: [[home.makeFolder('ledger-api')]],
    environment: { ...model.claudeEnvironment, ...environment },
    ...(slot !== undefined && { slot }),
  });

/**
 * Needed once for a new home. The restarts below find the project and its threads again and do not
 * call it.
 */
async function openProject(page: Page): Promise<void> {
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  await choose(page, 'Agent', 'Claude Code');
  await choose(page, 'Permissions', 'Full Access');
}

const scheduler = (home: TestHome) => join(home.configRoot, 'scheduler');

/** Makes what waits due, as if that time had passed while the app was closed. */
function letTimePass(home: TestHome, file: string): void {
  const path = join(scheduler(home), file);
  const text = readFileSync(path, 'utf8');
  // Without a stored time the replacement would change nothing, and the test would wait for
  // something that never falls due. It fails here instead.
  expect(text).toMatch(/"(?:dueAt|retryAt)": ?\d/);
  // Times are set to one second ago, and resetAt is moved along so that it does not contradict
  // retryAt. A value that is not a number stays as it is.
  writeFileSync(path, text.replaceAll(/"(dueAt|retryAt|resetAt)": ?\d+/g, `"$1": ${Date.now() - 1_000}`));
}

/** As if the app had been closed for that long: what is done every day is due again. */
function letADayPass(home: TestHome): void {
  // The connection closes when the function returns, before the app is started again. All rows
  // move by the same 24 hours, so their distances stay the same, and a time that is NULL stays
  // NULL.
  using database = new DatabaseSync(join(home.configRoot, 'reroruv.db'));
  database.exec(`UPDATE threads SET created_at = created_at - ${DAY_MS}, last_run_at = last_run_at - ${DAY_MS};
    UPDATE assistants SET schedule_updated_at = schedule_updated_at - ${DAY_MS}`);
}

test('an agent has its thread woken at the agreed time: once, with two windows and after a restart', async () => {
  using home = new TestHome();
  const call = (tool: string, input: Record<string, unknown>) => ({ tool: `mcp__utilities__${tool}`, input });
  // The block ends the life of both apps before their file is rewritten, and frees the names for
  // the next run.
  {
    await using first = await start(home);
    await openProject(first.page);
    await using second = await start(home, 1);
    // 540 minutes are nine hours, so the follow-up cannot fall due during the test by itself. The
    // rewritten file makes it due.
    model.script(
      call('tdl_util_init', { utility_id: 'tdl:follow-up' }),
      call('tdl_util_use', {
        utility_id: 'tdl:follow-up',
        operation: 'schedule_followup',
        input: { minutesFromNow: 540, note: 'The bank opens', prompt: 'Ask about payout 12.' },
      }),
      { text: 'I will ask the bank tomorrow.' },
    );
    await say(first.page, 'Where is the payout?');
    await conversationIn(first.page).getByText('I will ask the bank tomorrow.').waitFor({ timeout: 90_000 });
    // The last request carries the tool's answer, so the agent was told that its wish was
    // accepted.
    expect(model.lastRequest.text).toContain('This thread will be woken');
    const offer = conversationIn(first.page).getByRole('group', { name: 'Follow-up' });
    await offer.getByText('The bank opens').waitFor();
    await first.screenshot('follow-up');
    // The other window knows it too, and may hold it back.
    const notices = () => second.page.evaluate(() => api.invoke('followUps:list'));
    await expect.poll(notices).toMatchObject([{ note: 'The bank opens', paused: false }]);
    const [notice] = await notices();
    // The changes are awaited one after the other and end with resume; a follow-up left paused
    // would not be a fair test of the wake-up.
    for (const action of ['pause', 'resume'] as const)
      await second.page.evaluate(([id, change]) => api.invoke('followUps:update', id, change), [
        notice?.id ?? '',
        action,
      ] as const);
    await first.stop();
    await second.stop();
  }
  letTimePass(home, 'follow-ups.json');
  // Marks where the requests of the next run begin.
  const before = model.requests.length;
  model.script({ text: 'The payout came.' });
  // Both start at the same time on one home, so they compete for the same due follow-up.
  const apps = await Promise.all([start(home), start(home, 1)]);
  await using first = apps[0];
  await using second = apps[1];
  for (const { page } of [first, second]) {
    await page.getByRole('button', { name: 'Where is the payout?' }).click();
    await conversationIn(page).getByText('The payout came.').waitFor({ timeout: 90_000 });
    await conversationIn(page).getByText('Scheduled follow-up: The bank opens').first().waitFor();
  }
  const turns = model.requests.slice(before).filter(({ tools }) => tools.length > 0);
  // One request with tools gives [true]. If both windows had woken the thread, the list would be
  // [true, true] and the test would fail.
  expect(turns.map(({ text }) => text.includes('Ask about payout 12.'))).toEqual([true]);
  expect(await second.page.evaluate(() => api.invoke('followUps:list'))).toEqual([]);
});

test('a thread that met a usage limit goes on at its reset, also in the next run of the app', async () => {
  using home = new TestHome();
  // Left by a full disk; it must stop nothing, and stays for whoever wants to read it.
  mkdirSync(scheduler(home), { recursive: true });
  // JSON that breaks off in the middle of a key, so it cannot be parsed.
  for (const file of ['retry-scheduler.json', 'follow-ups.json']) writeFileSync(join(scheduler(home), file), '[{"se');
  {
    await using app = await start(home);
    await app.page.getByText('follow-ups.json is damaged. What could not be read in it is missing here').waitFor();
    await openProject(app.page);
    const limit = { status: 429, error: 'Usage limit reached, resets in 2 hours' };
    model.script(limit, limit, limit);
    await say(app.page, 'Count the francs');
    await app.page.getByText(/Goes on by itself \w+ at/).waitFor({ timeout: 90_000 });
    await app.stop();
  }
  // The unreadable content was set aside under a new name. The next line then finds a retry time
  // in the file with the old name, which shows that it was written afresh.
  expect(readdirSync(scheduler(home))).toContainEqual(expect.stringMatching(/^retry-scheduler\.json\.damaged-/));
  letTimePass(home, 'retry-scheduler.json');
  model.script({ text: 'There are twelve.' });
  await using app = await start(home);
  // The thread is merely opened here. Nobody presses a button to try again, so the answer comes
  // from the stored retry.
  await app.page.getByRole('button', { name: 'Count the francs' }).click();
  await conversationIn(app.page).getByText('There are twelve.').waitFor({ timeout: 90_000 });
  expect(model.lastRequest.text).toContain('Count the francs');
});

test('a command that says nothing for 45 minutes is left alone, and its agent is told how it ended', async () => {
  using home = new TestHome();
  // Two files serve as signals: the first tells the moved clock how far to jump, the second ends
  // the command.
  const [minutes, built] = [join(home.folder, 'minutes'), join(home.folder, 'built')];
  const clock = new URL('support/moving-clock.js', import.meta.url);
  clock.searchParams.set('by', minutes);
  // Node loads the module named in NODE_OPTIONS before a program's own code, so the clock is in
  // place when the app starts counting.
  await using app = await start(home, undefined, { NODE_OPTIONS: `--import=${clock.href}` });
  await openProject(app.page);
  model.script(
    { text: 'I build the release.', run: `until [ -e ${built} ]; do sleep 0.1; done; echo The release is built` },
    { text: 'You can ship it.' },
  );
  await say(app.page, 'Build the release');
  const line = app.page.getByRole('main').getByRole('status');
  await line.getByText(/until \[ -e/).waitFor();
  writeFileSync(minutes, '45');
  // The file disappears once its number has been taken up, so the page is moved only after that.
  await expect.poll(() => existsSync(minutes)).toBe(false);
  // The page has a clock of its own, which NODE_OPTIONS does not reach. The old function is kept
  // first, or the new one would call itself without end.
  await app.page.evaluate(() => {
    const { now } = Date;
    Date.now = () => now() + 45 * 60_000;
  });
  // The pattern accepts 40 to 49 minutes, so the time the test itself takes does no harm.
  await line.getByText(/^No word for 4\d min\. Running/).waitFor();
  await app.screenshot('silent-command');
  writeFileSync(built, '');
  await conversationIn(app.page).getByText('You can ship it.').waitFor();
  expect(model.lastRequest.text).toContain('The release is built');
});

test(
  'one night: a hired assistant runs behind a closed window, after the app was killed and when a usage limit has passed',
  { timeout: 420_000 },
  async () => {
    using home = new TestHome();
    await using desktop = await TestSessionBus.start();
    await TestPanel.start(desktop);
    const { shown } = await showNotices(desktop);
    const startIn = () => start(home, undefined, { DBUS_SESSION_BUS_ADDRESS: desktop.address });
    // Read at each request for Bills, so that switching it off later lifts the limit without a new
    // script.
    let isLimited = true;
    const taken: string[] = [];
    const hire = { name: 'Kim', purpose: 'Counts what came', request: 'Count letters and bills' };
    const look = { tool: 'tdl_orchestrate_targets', arguments: {} };
    const hiring: ModelStep[] = [
      { tool: 'mcp__utilities__tdl_util_use', input: { utility_id: 'tdl:gateway', operation: 'call', input: look } },
      { tool: 'mcp__utilities__tdl_create_assistant', input: hire },
      { text: 'Kim is here.' },
    ];
    // The hiring talk is recognised by its prompt and takes its steps in order; a task is
    // recognised by the word after the colon. 'Run this task now as Kim: Bills' gives 'Bills',
    // which meets the limit at first and is then not recorded in taken. Letters is recorded and
    // answered at once.
    model.decide = ({ text, tools }) => {
      if (tools.length === 0) return undefined;
      if (text.includes('Have it all counted')) return hiring.shift();
      const task = /Run this task now as Kim: (\w+)/.exec(text)?.[1];
      if (!task) return undefined;
      if (task === 'Bills' && isLimited) return { status: 429, error: 'Usage limit reached, resets in 2 hours' };
      taken.push(task);
      return { text: `<assistant_result>${task} are counted.</assistant_result>` };
    };
    const runsOf = (page: Page) => page.evaluate(() => api.invoke('assistant:listBackgroundRuns'));
    {
      await using app = await startIn();
      const { page } = app;
      await openProject(page);
      await page.evaluate(() => api.invoke('app:awaitFeatures'));
      await page.evaluate(async (seniorEngineer) => {
        const { agentDefaults } = await api.invoke('config:get');
        const patch = { agentDefaults: { ...agentDefaults, seniorEngineer }, autoRunMissedAssistantRuns: true };
        await api.invoke('config:update', patch);
        const orvo = await api.invoke('assistant:createOrvoConversation');
        await api.invoke('agent:sendPrompt', 'assistant', orvo.id, orvo.settings ?? {}, 'Have it all counted', []);
      }, SONNET);
      const findKim = () =>
        page.evaluate(async () => (await api.invoke('assistant:list')).find(({ name }) => name === 'Kim')?.id);
      await expect.poll(findKim, { timeout: 90_000 }).toBeDefined();
      // At the next full minute for which there is time.
      const at = new Date(Date.now() + 70_000);
      // Cutting off the seconds leaves between 10 and 70 seconds. At 10:15:30 the sum is 10:16:40,
      // so the time is '10:16', half a minute away; at 10:15:55 it is '10:17'.
      const time = [at.getHours(), at.getMinutes()].map((part) => String(part).padStart(2, '0')).join(':');
      // Kim gets work in two ways: Letters through the assistant's own schedule, and Bills as a
      // thread that carries Kim's id.
      await page.evaluate(
        async ([assistantId, settings, daily]) => {
          const schedule = { cadence: 'daily' as const, times: [daily] };
          await api.invoke('assistant:update', assistantId, { scheduled: true, schedule, scheduleName: 'Letters' });
          const task = { projectId: 'assistant', providerId: settings.providerId, title: 'Bills', assistantId };
          await api.invoke('thread:create', { ...task, settings: { ...settings, permissionLevel: 'auto_review' } });
        },
        [(await findKim()) ?? '', SONNET, time] as const,
      );
      // With this option the page may ask before it closes, and the call does not wait for the
      // closing. The question is answered in the next line.
      await page.close({ runBeforeUnload: true });
      await confirmClosing(page);
      await expect
        .poll(() => shown, { timeout: 180_000 })
        .toContainEqual(['Kim: Letters', expect.stringMatching(/^Run of/)]);
      const retries = join(scheduler(home), 'retry-scheduler.json');
      // The retry must be on disk before the kill, because SIGKILL leaves the app no moment to
      // write. While the file is missing the value is false, which does not match, and the poll
      // goes on.
      await expect
        .poll(() => existsSync(retries) && readFileSync(retries, 'utf8'), { timeout: 90_000 })
        .toMatch(/"retryAt"/);
      // Nothing came to the front for it.
      const windows = page.context().pages();
      expect(windows.map((each) => each.url()).filter((url) => url.includes('index.html'))).toEqual([]);
      await app.stop('SIGKILL');
    }
    letTimePass(home, 'retry-scheduler.json');
    letADayPass(home);
    // Lifted before the restart, or the retry would meet the limit again.
    isLimited = false;
    await using app = await startIn();
    const { page } = app;
    // Letters was recorded once before the kill and Bills not at all, so one Letters and two Bills
    // must follow. They are sorted because their order is left open.
    await expect.poll(() => taken.toSorted(), { timeout: 180_000 }).toEqual(['Bills', 'Bills', 'Letters', 'Letters']);
    await expect
      .poll(async () => (await runsOf(page)).map(({ outcome }) => outcome), { timeout: 90_000 })
      .toEqual(Array(4).fill('completed'));
    // What the person had open is still what they see.
    await page.getByText('Say below what you want done').waitFor();
    await page.getByTitle('What needs you, rests or is at work').click();
    const away = page.getByRole('region', { name: 'While you were away' });
    await app.screenshot('one-night');
    for (const result of ['Letters are counted.', 'Bills are counted.'])
      await expect.poll(() => away.getByText(result).count()).toBe(2);
  },
);

test('the question of a thread that an agent set to work is answered in the conversation it was sent from', async () => {
  await using work = await AgentAtWork.start('Claude Code');
  const { page, conversation } = work;
  const question = (text: string): ModelStep => ({
    tool: 'AskUserQuestion',
    input: {
      questions: [
        {
          question: text,
          header: 'Archive',
          multiSelect: false,
          options: ['Yearly', 'Monthly'].map((label) => ({ label, description: label })),
        },
      ],
    },
  });
  // Steps for the thread that is set to work: it asks first, and ends once it has the answer.
  const other: ModelStep[] = [question('Which archive?'), { text: 'Archived by month.' }];
  const heard: string[] = [];
  work.model.decide = ({ text, tools }) => {
    if (text.includes('@tdl-hey') || tools.length === 0) return undefined;
    heard.push(text);
    return other.shift();
  };
  const projectId = await page.evaluate(async () => (await api.invoke('project:list'))[0]?.id ?? '');
  // The third answer is for later, when the new thread has ended and the first agent is called
  // again.
  await work.ask(
    '@tdl-hey Have the reports archived',
    work.call('tdl_util_use', {
      utility_id: 'tdl:gateway',
      operation: 'call',
      input: {
        tool: 'tdl_orchestrate_dispatch',
        arguments: { projectId, prompt: 'Archive the reports', title: 'The archive' },
      },
    }),
    { text: 'It is on its way.' },
    { text: 'All is archived.' },
  );
  const card = conversation.getByRole('region', { name: 'The archive' }).getByRole('region', { name: 'Question' });
  await card.getByText('Which archive?').waitFor({ timeout: 90_000 });
  await work.app.screenshot('delegated-question');
  // Label and description of an option are the same text, so it can be found twice.
  await card.getByText('Monthly').first().click();
  await card.getByRole('button', { name: 'Answer' }).click();
  await card.waitFor({ state: 'detached' });
  await conversation.getByText('All is archived.').waitFor({ timeout: 90_000 });
  // Unlike a dot, [^] also matches line breaks. The question must stand before the chosen answer
  // in the thread's last request.
  expect(heard.at(-1)).toMatch(/Which archive\?[^]*Monthly/);
});
