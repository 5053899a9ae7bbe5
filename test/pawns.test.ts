/*
 * Runs the app against a scripted model server and checks what becomes of an agent that another
 * agent has started with the tdl_pawn_agent tool. Both talk to the same server, so its `decide`
 * callback tells them apart by the text of a request, and leaves a request to the scripted steps
 * by returning undefined. Two of the tests hold the pawn's report back in a promise, look at the
 * state in between, and then resolve it. The last one starts the app twice on one home folder,
 * with the pawn still at work when the first run ends.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { RunningApp, TestHome } from './running-app.ts';
import { AgentAtWork } from './support/agents-at-work.ts';
import { ModelServer } from './support/model-server.ts';
import type { ModelRequest, ModelStep } from './support/model-server.ts';
import { choose, conversationIn, say } from './support/person.ts';

declare const api: PageApi;

/**
 * These words must occur in what a pawn sends to the model. If they did not, its requests would be
 * taken for those of its spawner and would use up the spawner's steps.
 */
const CONTRACT = 'You are a pawn agent';

test.for(['Claude Code', 'TDL Pi'] as const)(
  'a pawn of %s works beside its spawner, which hears its report and can be seen to',
  { timeout: 240_000 },
  async (agent) => {
    await using work = await AgentAtWork.start(agent);
    const { app, conversation, model, folder } = work;
    const report = Promise.withResolvers<ModelStep>();
    const pawn = ({ text }: ModelRequest): ModelStep | Promise<ModelStep> | undefined => {
      if (!text.includes(CONTRACT)) return undefined;
      // The file serves as the memory of this callback. At the pawn's first request it does not
      // exist, so the pawn is told to create it; the next request finds it and gets the pending
      // promise, which keeps the pawn at work until the test resolves it.
      return existsSync(join(folder, 'totals.txt')) ? report.promise : { run: 'echo 42 > totals.txt' };
    };
    model.decide = pawn;
    await work.ask(
      'Have the totals checked',
      work.call('tdl_pawn_agent', { task: 'Add up every total', purpose: 'Check the totals' }),
      { text: 'A pawn is at it' },
    );
    await work.answered('A pawn is at it');
    await conversation.getByText('Check the totals').first().click();
    const steps = conversation.getByRole('group', { name: 'What the agent does: Check the totals' });
    await steps
      .getByText(/totals.txt/)
      .first()
      .waitFor();
    await app.screenshot('pawn-at-work');

    // Scripted before the report is released, because the report itself sets off the spawner's
    // next request.
    model.script({ text: 'I commit what the pawn did' });
    report.resolve({ text: 'The totals hold. Created totals.txt, uncommitted.' });
    await work.answered('I commit what the pawn did');
    expect(work.heard).toMatch(/Pawn agent pawn-.+: Check the totals finished its task/);
    await conversation.getByText(/^Pawn finished/).waitFor();
    await app.screenshot('pawn-finished');
  },
);

test('who set a thread to work hears of its end once the pawns of that thread are through', async () => {
  await using work = await AgentAtWork.start('Claude Code');
  const { page, conversation, model } = work;
  const report = Promise.withResolvers<ModelStep>();
  // One step for each request of the dispatched thread, in order: it spawns a pawn, ends its own
  // answer, and speaks again once the pawn has reported. The test ends by checking that none is
  // left.
  const other: ModelStep[] = [
    work.call('tdl_pawn_agent', { task: 'Add up every total' }),
    { text: 'A pawn is at it' },
    { text: 'The totals hold.' },
  ];
  model.decide = ({ text, tools }) => {
    if (text.includes(CONTRACT)) return report.promise;
    return text.includes('@tdl-hey') || tools.length === 0 ? undefined : other.shift();
  };
  const projectId = await page.evaluate(async () => (await api.invoke('project:list'))[0]?.id ?? '');
  const dispatch = {
    tool: 'tdl_orchestrate_dispatch',
    arguments: { projectId, prompt: 'Check them', title: 'The totals' },
  };
  await work.ask(
    '@tdl-hey Have the totals checked',
    work.call('tdl_util_use', { utility_id: 'tdl:gateway', operation: 'call', input: dispatch }),
    { text: 'It is on its way.' },
    { text: 'All is checked.' },
  );
  const threadOfWork = () =>
    page.evaluate(async (id) => {
      const thread = (await api.invoke('thread:list', id)).find(({ title }) => title === 'The totals');
      return [thread?.status, thread?.waitsFor];
    }, projectId);
  await expect.poll(threadOfWork, { timeout: 90_000 }).toEqual(['completed', 'agents']);
  await work.answered('It is on its way.');
  const row = page.getByRole('button', { name: /The totals/ }).first();
  await row.getByRole('img', { name: 'Running' }).waitFor();
  await work.app.screenshot('work-of-a-pawn');
  // count() looks once and does not wait, so it says something only after the row has been seen
  // running.
  expect(await conversation.getByText('All is checked.').count()).toBe(0);

  report.resolve({ text: 'Every total is right.' });
  await conversation.getByText('All is checked.').waitFor({ timeout: 90_000 });
  expect(other).toEqual([]);
  expect(work.heard).toContain('"The totals" on this computer has finished successfully');
  expect(await threadOfWork()).toEqual(['completed', undefined]);
});

test(
  'a pawn goes on after the sudden end of the app, and its spawner still hears of it',
  { timeout: 240_000 },
  async () => {
    await using model = await ModelServer.start();
    using home = new TestHome();
    const options = { dialogAnswers: [[home.makeFolder('ledger-api')]], environment: model.claudeEnvironment };
    // Read anew at each request, so the same callback lets the pawn hang in the first run and
    // finish in the second.
    let hangs = true;
    model.decide = ({ text }) => {
      if (!text.includes(CONTRACT)) return undefined;
      return hangs ? { text: 'Adding up', hang: true } : { text: 'The totals hold.' };
    };
    // The block ends the first app: `await using` disposes of it at the closing brace, before
    // another one starts on the same home. The model server is declared outside and outlives both.
    {
      await using app = await RunningApp.start(home, options);
      const { page } = app;
      await page.getByRole('button', { name: /^Open a folder/ }).click();
      await choose(page, 'Agent', 'Claude Code');
      const input = { task: 'Add up every total' };
      model.script({ tool: 'mcp__utilities__tdl_pawn_agent', input }, { text: 'A pawn is at it' });
      await say(page, 'Have the totals checked');
      await conversationIn(page).getByText('A pawn is at it').waitFor();
      await page.getByText('1 agent at work').waitFor();
    }
    hangs = false;
    await using app = await RunningApp.start(home, options);
    model.script({ text: 'I have read what the pawn says' });
    await conversationIn(app.page).getByText('I have read what the pawn says').waitFor();
    expect(model.requests.at(-1)?.text).toContain('The totals hold.');
    await conversationIn(app.page).getByText('Add up every total').first().waitFor();
  },
);
