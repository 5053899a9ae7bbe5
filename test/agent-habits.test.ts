/*
 * Runs whole turns through the window of the real app with the command-line agents, while a
 * scripted server plays the model. `startWith` prepares a repository and the agents' settings,
 * starts the app and picks the agent; `ask` then carries one turn to its end. The tests check the
 * visible conversation against the requests that the model received, which shows what an agent
 * remembers after a move, a failure or a command. Each test has a home and an app of its own; the
 * model server is shared.
 */
import { execFileSync } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { RunningApp, TestHome } from './running-app.ts';
import { AcpHome } from './support/acp-home.ts';
import { codexConfiguration } from './support/codex-configuration.ts';
import { ModelServer, type ModelStep } from './support/model-server.ts';
import { choose, conversationIn, say } from './support/person.ts';
import { programPath } from './support/programs.ts';

declare const api: PageApi;

let model: ModelServer;
beforeAll(async () => {
  model = await ModelServer.start();
});
afterAll(() => model[Symbol.asyncDispose]());

/** The app with a repository open, and a thread for the agent. */
async function startWith(home: TestHome, agent: string, added?: AcpHome): Promise<RunningApp> {
  const repo = home.makeFolder('ledger-api');
  for (const args of [
    ['init', '-qb', 'main'],
    ['commit', '-qm', 'Start', '--allow-empty'],
  ]) {
    // The name and address are given on the command line, so the commit does not depend on a git
    // configuration. It may be empty, but it has to exist for a worktree to start from.
    execFileSync('git', ['-c', 'user.name=T', '-c', 'user.email=t@example.invalid', ...args], { cwd: repo });
  }
  writeFileSync(join(home.makeFolder('.codex'), 'config.toml'), codexConfiguration(model.url, { provider: [] }));
  const app = await RunningApp.start(home, { dialogAnswers: [[repo]], environment: model.claudeEnvironment });
  if (added) {
    const { command, args, env } = added.cline();
    await app.page.evaluate((input) => api.invoke('acpAgents:save', input), {
      name: agent,
      command: programPath(command),
      args,
      env,
    });
  }
  await app.page.getByRole('button', { name: /^Open a folder/ }).click();
  await choose(app.page, 'Agent', agent);
  // The scripted server knows the tools of this model.
  if (agent === 'Codex CLI') await choose(app.page, 'Model', 'GPT-5.5');
  return app;
}

/** A whole turn, in which a tool may want leave. */
async function ask(page: Page, question: string, answer: string, ...before: ModelStep[]): Promise<void> {
  model.script(...before, { text: answer });
  await say(page, question);
  // Waits for whichever comes first. A request for leave is granted; if the tool needed none, the
  // click lands on the answer and changes nothing.
  await page
    .getByRole('button', { name: /^Allow once/ })
    .or(conversationIn(page).getByText(answer))
    .click({ timeout: 60_000 });
  await conversationIn(page).getByText(answer).waitFor();
  // The answer can be seen before the turn is over. Waiting for the status keeps the next message
  // from falling into a turn that still runs.
  await expect.poll(async () => (await threadIn(page)).status).toBe('completed');
}

const threadIn = (page: Page) => page.evaluate(async () => (await api.invoke('thread:listRecent'))[0]!);

function serversIn(home: TestHome): number[] {
  return home.processes().filter((pid) => {
    try {
      // Linux separates the arguments in `cmdline` with zero bytes. Matching from the start leaves
      // out a shell that merely has `sleep 400` among its arguments.
      return readFileSync(`/proc/${pid}/cmdline`, 'latin1').startsWith('sleep\x00400');
    } catch {
      // A process may end between the listing and the reading; it then counts as no server.
      return false;
    }
  });
}

test.for([
  ['Claude Code', { tool: 'Bash', input: { command: 'sleep 400', run_in_background: true } }],
  ['Codex CLI', { tool: 'exec_command', input: { cmd: 'sleep 400', yield_time_ms: 300 } }],
] as const)(
  'a server that %s started outlives its turn, holds no message up, and ends with the app',
  async ([agent, start]) => {
    using home = new TestHome();
    await using app = await startWith(home, agent);
    const { page } = app;
    await ask(page, 'Start the server', 'It is up.', start);
    const servers = serversIn(home);
    expect(servers).toHaveLength(1);
    const { processes } = await page.evaluate(() => api.invoke('taskManager:list'));
    expect(processes.map(({ command }) => command)).toContain('sleep 400');
    // Nobody looks at the processes between this one and the end.
    await ask(page, 'Start another', 'Both are up.', start);
    // Requests without tools are side jobs, so the last one with tools belongs to the
    // conversation. It must contain the first answer although the server was still running.
    expect(model.requests.findLast(({ tools }) => tools.length > 0)?.text).toContain('It is up.');
    // The first server has to be one of the two; a count alone would also accept two new ones.
    expect(serversIn(home)).toEqual(expect.arrayContaining(servers));
    expect(serversIn(home)).toHaveLength(2);
    await app.stop();
    await expect.poll(() => serversIn(home)).toEqual([]);
  },
);

test.for(['Codex CLI', 'Added Cline'])(
  '%s goes on in a thread that was moved to a worktree, and back',
  { timeout: 180_000 },
  async (agent) => {
    using home = new TestHome();
    using added = new AcpHome(model.url);
    await using app = await startWith(home, agent, agent === 'Added Cline' ? added : undefined);
    const { page } = app;
    await ask(page, 'Where are you?', 'In the project.');
    const { projectId, id } = await threadIn(page);
    const moveTo = (scope: string) =>
      page.evaluate((to) => api.invoke('thread:moveScope', to.projectId, to.id, to.scope), { projectId, id, scope });
    // The text of the latest request that belongs to the conversation, read anew at each call.
    const told = () => model.requests.findLast(({ tools }) => tools.length > 0)?.text;
    await moveTo(
      await page.evaluate(async (projectId) => {
        const { bucket } = await api.invoke('scope:create', projectId, { name: 'Review' });
        await api.invoke(
          'scope:worktree:create',
          { projectId, scopeBucketId: bucket.id },
          { title: 'Review', runSetup: false, environmentMode: 'copy' },
        );
        return bucket.id;
      }, projectId),
    );
    await ask(page, 'And now?', 'In the worktree.');
    expect(told()).toContain('In the project.');
    // The folder of the worktree has this in its path, so the agent really works there and does
    // not just remember the project.
    expect(told()).toContain('/scope/');
    await moveTo('default');
    await ask(page, 'And at last?', 'Back again.');
    expect(told()).toContain('In the project.');
    expect(told()).toContain('In the worktree.');
    // Each answer appears once and in order: retelling the conversation to the agent must not
    // repeat it on the screen.
    expect(
      await conversationIn(page)
        .getByText(/^(In the project|In the worktree|Back again)\.$/)
        .allInnerTexts(),
    ).toEqual(['In the project.', 'In the worktree.', 'Back again.']);
  },
);

test('a summary that failed is not told as made', async () => {
  using home = new TestHome();
  await using app = await startWith(home, 'Codex CLI');
  const { page } = app;
  const conversation = conversationIn(page);
  await ask(page, 'Hello', 'Hello to you.');
  const { projectId, id } = await threadIn(page);
  const summarise = () =>
    page.evaluate((thread) => api.invoke('agent:compactSession', thread.projectId, thread.id), { projectId, id });
  model.sideAnswer = () => ({ status: 400, error: 'Too much to read' });
  await expect(summarise()).rejects.toThrow('Too much to read');
  await conversation.getByText('Too much to read').waitFor();
  model.sideAnswer = () => ({ hang: true });
  // The expectation is attached now and awaited after the stop. The rejection therefore has a
  // handler when it comes, and the test can press the button meanwhile.
  const stopped = expect(summarise()).rejects.toThrow('The summary was stopped');
  await page.getByText('Summarising the conversation').waitFor();
  // It waits for the summary, and a stop is meant for both.
  await say(page, 'Are you there?');
  await page.getByRole('button', { name: 'Stop' }).click();
  await stopped;
  model.sideAnswer = undefined;
  // Counting from zero, this is the second notice: one for the refused summary and one for the
  // stopped one.
  await conversation.getByText('could not be summarised').nth(1).waitFor();
  await expect.poll(() => conversation.innerText()).not.toContain('was summarised');
  await summarise();
  await conversation.getByText('was summarised').waitFor();
});

test('Claude Code offers the commands and skills of the project', async () => {
  using home = new TestHome();
  // Written before the app starts, so that the agent finds it. `$ARGUMENTS` stands for what
  // follows the command: '/ship Oslo' becomes 'Pack the crate for Oslo'.
  writeFileSync(join(home.makeFolder('ledger-api/.claude/commands'), 'ship.md'), 'Pack the crate for $ARGUMENTS');
  writeFileSync(
    join(home.makeFolder('ledger-api/.claude/skills/tidy'), 'SKILL.md'),
    '---\nname: tidy\ndescription: Tidy up\n---\nSweep the floor',
  );
  await using app = await startWith(home, 'Claude Code');
  const { page } = app;
  await page.getByRole('textbox', { name: 'Message' }).fill('/');
  await expect
    .poll(() => page.getByRole('option').allInnerTexts())
    .toEqual(
      ['config', 'settings', 'ship', 'tidy', 'usage-credits'].map((name) => expect.stringContaining(`/${name}`)),
    );
  await ask(page, '/ship Oslo', 'It is packed.');
  expect(model.requests.some(({ text }) => text.includes('Pack the crate for Oslo'))).toBe(true);
  await ask(page, '/tidy now', 'It is swept.');
  // The conversation shows what the user typed, while the model receives the instructions of the
  // skill.
  await conversationIn(page).getByText('/tidy now').waitFor();
  expect(model.requests.some(({ text }) => text.includes('Sweep the floor'))).toBe(true);
});
