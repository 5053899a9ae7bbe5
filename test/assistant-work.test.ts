/*
 * Tests assistants below their pages, by calling the app's channels from within its window and
 * reading the files it leaves. The first test has the model interview the user, turns the closing
 * text into a patch with the app's own recap functions, applies it and waits for the scheduled run
 * and its report. The second lets the first model fail and expects the run to go on with the
 * fallback. Replies are queued before the call that needs them, and the requests that reached the
 * model show what it was told.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { patchOfRecap, readAssistantRecap } from '../src/lib/assistants/recap.ts';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import type { Thread } from '../src/lib/types/thread.ts';
import { RunningApp, TestHome, waitFor } from './running-app.ts';
import { claudeEnvironment, ModelServer, type ModelStep } from './support/model-server.ts';

declare const api: PageApi;

const SONNET = { harnessId: 'claude-code', providerId: 'anthropic', modelId: 'claude-sonnet-4-5' };
/**
 * Differs from the first in the model alone, so the fallback stays with the same harness and
 * provider.
 */
const HAIKU = { ...SONNET, modelId: 'claude-haiku-4-5' };
/** The clock of the assistants looks every half minute. */
const TICK_MS = 45_000;
/** A busy machine takes seconds to save an assistant with its task, and no time before that counts for it. */
const SETUP_MS = 10_000;

const init = (utility_id: string): ModelStep => ({ tool: 'mcp__utilities__tdl_util_init', input: { utility_id } });
const use = (utility_id: string, operation: string, input: object): ModelStep => ({
  tool: 'mcp__utilities__tdl_util_use',
  input: { utility_id, operation, input },
});

/**
 * Waits for the features before handing out the app, so that the tests can call the assistant
 * channels at once.
 */
async function start(home: TestHome, model: ModelServer): Promise<RunningApp> {
  const app = await RunningApp.start(home, { environment: claudeEnvironment(model.url) });
  await app.page.evaluate(() => api.invoke('app:awaitFeatures'));
  return app;
}

/**
 * Joins the text parts of the assistant's own messages; the user's messages and parts such as tool
 * calls are left out. Threads of assistants are addressed with `assistant` in the place of a
 * project id.
 */
const textOf = (page: Page, threadId: string): Promise<string> =>
  page.evaluate(async (id) => {
    const messages = await api.invoke('agent:loadMessages', 'assistant', id);
    return messages
      .filter(({ role }) => role === 'assistant')
      .flatMap(({ parts }) => parts.flatMap((part) => (part.type === 'text' ? [part.text] : [])))
      .join('\n');
  }, threadId);

/**
 * Waits for exactly the given status and returns the thread as it is then. One that ends
 * otherwise, say by failing, is only noticed when the 90 seconds are over.
 */
const settled = (page: Page, threadId: string, status: Thread['status'] = 'completed') =>
  waitFor(async () => {
    const thread = await page.evaluate((id) => api.invoke('thread:get', 'assistant', id), threadId);
    return thread?.status === status ? thread : undefined;
  }, 90_000);

test(
  'an assistant is set up in a conversation, runs at its time by what was agreed, and leaves a report',
  { timeout: 240_000 },
  async () => {
    await using model = await ModelServer.start();
    using home = new TestHome();
    await using app = await start(home, model);
    const { page } = app;
    const AUTHORING = 'tdl:assistant-authoring';
    // An hour ahead, so that it cannot come due during the test. It only serves to check that the
    // time survives the way through the recap.
    const runsAt = Date.now() + 3_600_000;
    const plan = {
      name: 'Kim',
      scheduled: true,
      scheduleName: 'Letters',
      schedule: { cadence: 'once', onceAt: runsAt },
      connections: [],
      delivery: { channel: 'in-app' },
    };
    // The interview first saves name, reporting and checkpoint by tool calls, each taking one
    // request, and then presents the rest as text for the user to agree to.
    model.script(
      init(AUTHORING),
      use(AUTHORING, 'save_identity', { name: 'Kim' }),
      use(AUTHORING, 'save_reporting', { priority: { timeliness: 'today', impact: 'team' } }),
      use(AUTHORING, 'save_checkpoint', { markdown: 'Kim counts the letters.' }),
      {
        text: [
          'Kim counts your letters.',
          '````knowledge',
          '## Manner\nBrief.\n## Work\nCount the letters of the day.',
          '````',
          '```assistant',
          JSON.stringify(plan),
          '```',
        ].join('\n'),
      },
    );
    // Creating returns the assistant together with the thread of its interview; `startSetup` then
    // sets the conversation going.
    const { assistant, knowledgeThread } = await page.evaluate(async (primary) => {
      const created = await api.invoke('assistant:create', {
        name: 'New assistant',
        agents: { primary, fallbacks: [] },
      });
      await api.invoke('assistant:startSetup', created.assistant.id);
      return created;
    }, SONNET);
    await settled(page, knowledgeThread.id);
    const interview = model.requests.findLast(({ tools }) => tools.length > 0);
    expect(interview?.text).toContain('You are a new assistant of the user');
    expect(interview?.text).toContain('In this conversation the user sets you up.');
    // What the tools saved is in force at once: the name is no longer `New assistant`. The
    // instructions in the closing text are a mere proposal until the update further down.
    expect(await page.evaluate((id) => api.invoke('assistant:get', id), assistant.id)).toMatchObject({
      name: 'Kim',
      priority: { timeliness: 'today', impact: 'team' },
      knowledge: '',
    });
    expect(await page.evaluate((id) => api.invoke('assistant:readCheckpoint', id), assistant.id)).toBe(
      'Kim counts the letters.',
    );

    // Reads the recap from the stored conversation, so the text has gone through the model server
    // and the app before it is parsed.
    const recap = readAssistantRecap(await textOf(page, knowledgeThread.id));
    if (!recap) throw new Error('The agent presented no assistant');
    const patch = patchOfRecap(recap, assistant, []);
    // The agent gave only `cadence` and `onceAt`; the empty list of times is filled in by the
    // patch.
    expect(patch.schedule).toEqual({ cadence: 'once', times: [], onceAt: runsAt });
    // The interview may have taken longer.
    patch.schedule = { cadence: 'once', times: [], onceAt: Date.now() + SETUP_MS };
    // Has to be queued before the update, as that sets the schedule and the run may start soon
    // after.
    model.script(
      init('tdl:assistant-report'),
      use('tdl:assistant-report', 'save_report', { title: 'Letters of the day', markdown: '# Two letters\nOne each.' }),
      { text: 'Counting is over. <assistant_result>Two letters came.</assistant_result>' },
    );
    // Its clock comes with a task.
    await page.evaluate(([id, changes]) => api.invoke('assistant:update', id, changes), [
      assistant.id,
      { ...patch, authoringThreadId: knowledgeThread.id },
    ] as const);
    // An empty list or a run without an outcome keeps the wait going. The limit is 135 seconds: 45
    // for the clock to notice and 90 for the run itself.
    const [run] = await waitFor(async () => {
      const runs = await page.evaluate(() => api.invoke('assistant:listBackgroundRuns'));
      return runs[0]?.outcome ? runs : undefined;
    }, TICK_MS + 90_000);
    expect(run).toMatchObject({ assistantId: assistant.id, outcome: 'completed' });

    // The run must be told its name and the instructions agreed in the interview, not just the
    // title of its task.
    const asked = model.requests.findLast(({ tools }) => tools.length > 0)?.text ?? '';
    for (const told of ['You are Kim', 'Count the letters of the day.', 'This thread runs the assistant'])
      expect(asked).toContain(told);
    const reports = join(home.configRoot, 'assistant-cwd', assistant.id, 'reports');
    const [file = ''] = readdirSync(reports);
    // The name is a date, six digits and six word characters, so reports sort by day.
    expect(file).toMatch(/^\d{4}-\d\d-\d\d-\d{6}-\w{6}\.md$/);
    const report = readFileSync(join(reports, file), 'utf8');
    // The head is added by the app, as the agent sent only a title and the text. `Letters` comes
    // from `scheduleName` in the plan.
    expect(report).toMatch(/^# Letters of the day\n\n- Run: .+\n- Status: Completed\n- Task: Letters\n/);
    // The urgency is put together from `today` and `team`, saved during the interview. The agent's
    // text follows below the rule unchanged.
    expect(report).toContain('- Agreed urgency: Today, for the team\n\n---\n\n# Two letters\nOne each.\n');
    const messages = await page.evaluate((id) => api.invoke('agent:loadMessages', 'assistant', id), run!.runThreadId);
    // The run's conversation must also cite the file by the title of the report, with a path
    // relative to the assistant's folder.
    expect(messages.flatMap(({ parts }) => parts)).toContainEqual(
      expect.objectContaining({
        filename: 'Letters of the day',
        cited: expect.objectContaining({ path: `reports/${file}` }),
      }),
    );
  },
);

// Sets the assistant up directly, without an interview, and starts its task by hand, so no clock
// is involved.
test('a task whose model fails goes on with the next one of its assistant', { timeout: 180_000 }, async () => {
  await using model = await ModelServer.start();
  using home = new TestHome();
  await using app = await start(home, model);
  const { page } = app;
  const down = { status: 529, error: 'Overloaded' };
  // It asks twice before it gives up.
  model.script(down, down, { text: '<assistant_result>Done after all.</assistant_result>' });
  const run = await page.evaluate(
    async ([primary, fallback]) => {
      const { assistant } = await api.invoke('assistant:create', {
        name: 'Kim',
        knowledge: 'Count the letters.',
        agents: { primary, fallbacks: [fallback] },
      });
      // The task starts with the settings of the first model, so a change to the second can only
      // come from the fallback.
      const task = await api.invoke('thread:create', {
        projectId: 'assistant',
        providerId: primary.providerId,
        title: 'Letters',
        assistantId: assistant.id,
        settings: { ...primary, permissionLevel: 'auto_review' },
      });
      return api.invoke('assistant:runTaskNow', task.id);
    },
    [SONNET, HAIKU] as const,
  );
  // The run itself now carries the settings of the fallback, not merely its last request.
  expect((await settled(page, run.id)).settings).toMatchObject(HAIKU);
  expect(await textOf(page, run.id)).toContain('Done after all.');
  const asked = model.requests.filter(({ tools }) => tools.length > 0).map(({ body }) => body['model']);
  // The second part of the name tells the models apart: `claude-sonnet-4-5` gives `sonnet`. Two
  // failed requests to the first and one to the next use up the three scripted replies.
  expect(asked.map((name) => String(name).split('-')[1])).toEqual(['sonnet', 'sonnet', 'haiku']);
});
