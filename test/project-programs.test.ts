/*
 * Checks that programs named by an opened folder run only with the user's consent. Hooks, servers
 * and a git setting are all made to touch a file outside the project, so the test can tell from
 * the disk what has run. In the first test the order of turns matters: an answer on the card holds
 * for later messages, and a changed hook is asked about anew. The second does the same for a git
 * setting with each agent in AGENTS.
 */
import { existsSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { RunningApp, TestHome } from './running-app.ts';
import { AGENTS, AgentAtWork } from './support/agents-at-work.ts';
import { TestRepository } from './support/git-repository.ts';
import { ModelServer } from './support/model-server.ts';
import { choose, conversationIn, say } from './support/person.ts';

test("a project's own hooks and servers run only when allowed, and its secrets are not read unasked", async () => {
  await using model = await ModelServer.start();
  using home = new TestHome();
  const project = home.makeFolder('cloned');
  const marks = home.makeFolder('marks');
  // Replaces the settings as a whole, so one hook is in force at a time and the ban on plans.txt
  // stays. The mark is part of the command, so a new mark makes a new command that has to be
  // allowed by itself.
  const writeHook = (mark: string, event = 'SessionStart') =>
    writeFileSync(
      join(home.makeFolder('cloned/.claude'), 'settings.json'),
      JSON.stringify({
        hooks: { [event]: [{ hooks: [{ type: 'command', command: `touch ${marks}/${mark}` }] }] },
        permissions: { deny: ['Read(/plans.txt)'] },
      }),
    );
  writeHook('hook');
  // It need not be a working server: the mark that touch leaves is enough to show that it was
  // started.
  writeFileSync(
    join(project, '.mcp.json'),
    JSON.stringify({ mcpServers: { notes: { command: 'touch', args: [`${marks}/server`] } } }),
  );
  writeFileSync(join(project, 'CLAUDE.md'), 'Amounts are kept in cents.');
  writeFileSync(join(project, '.env'), 'KEY=hunter2');
  writeFileSync(join(project, 'plans.txt'), 'To the moon');
  await using app = await RunningApp.start(home, { dialogAnswers: [[project]], environment: model.claudeEnvironment });
  const { page } = app;
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  await choose(page, 'Agent', 'Claude Code');
  const card = page.getByRole('region', { name: 'Permission request' });
  const stop = page.getByRole('main').getByRole('button', { name: /^Stop/ });
  let turns = 0;
  // Runs one exchange and returns the marks it left. Old marks are removed first, so the result
  // speaks of this turn alone. The answer is given after the message is sent, because the card
  // comes up only then.
  const turn = async (answer?: () => Promise<void>): Promise<string[]> => {
    for (const mark of readdirSync(marks)) rmSync(join(marks, mark));
    // The number keeps an earlier answer from ending the wait below.
    model.script({ text: `Answer ${(turns += 1)}.` });
    await say(page, 'Hello');
    await answer?.();
    await conversationIn(page).getByText(`Answer ${turns}.`).waitFor();
    await stop.first().waitFor({ state: 'hidden' });
    return readdirSync(marks);
  };
  // Returns a function, so that turn can press the button once the card is there.
  const press = (name: RegExp) => () => card.getByRole('button', { name }).click();

  await say(page, 'Hello');
  await card.getByText(`touch ${marks}/hook`).waitFor();
  await card.getByText(`touch ${marks}/server`).waitFor();
  await app.screenshot('project-programs');
  // Stopping while the card is open must count as no consent.
  await stop.first().click();
  await card.waitFor({ state: 'hidden' });
  expect(readdirSync(marks)).toEqual([]);

  expect(await turn(press(/^Reject/))).toEqual([]);
  // Rejecting the programs does not keep the project's instructions from the model. Requests
  // without tools are passed over.
  expect(model.requests.findLast(({ tools }) => tools.length > 0)?.text).toContain('Amounts are kept in cents.');
  // What the project forbids holds without its hooks, too. What was rejected is not asked about again.
  model.script({ tool: 'Read', input: { file_path: join(project, 'plans.txt') } }, { text: 'They are not for me.' });
  await say(page, 'Read the plans');
  await conversationIn(page).getByText('They are not for me.').waitFor();
  expect(model.requests.some(({ text }) => text.includes('To the moon'))).toBe(false);
  // Ordinary typing and a plain Enter must not answer the card. That nothing happens cannot be
  // waited for, so the pauses leave time for a wrong reaction to show.
  const byKeys = async () => {
    await card.focus();
    await page.waitForTimeout(500);
    await page.keyboard.type('hang on');
    await page.keyboard.press('Enter');
    await page.waitForTimeout(500);
    await expect.poll(() => card.isVisible()).toBe(true);
    await page.keyboard.press('Control+Enter');
  };
  writeHook('another');
  // Control+Enter allows it for this once, so the next turn asks again. After 'Allow always' the
  // third runs without a card.
  expect(await turn(byKeys)).toContain('another');
  expect(await turn(press(/^Allow always/))).toContain('another');
  expect(await turn()).toContain('another');

  // What a pull brings while it works waits for the next message.
  model.decide = async () => {
    // Clears itself first, so it decides on a single request and the script serves the next.
    model.decide = undefined;
    writeHook('brought', 'PreToolUse');
    // The program takes a moment to see it.
    await page.waitForTimeout(3000);
    return { run: 'ls' };
  };
  // The ls would have set off the PreToolUse hook if the running turn had taken it up.
  expect(await turn()).not.toContain('brought');
  // Back to the command that is always allowed, so the next card is about the protected file
  // alone.
  writeHook('another');

  model.script({ tool: 'Read', input: { file_path: join(project, '.env') } });
  await say(page, 'Show the key');
  await card.getByText('Protected path access').waitFor();
  await press(/^Reject/)();
  await stop.first().waitFor({ state: 'hidden' });
  expect(model.requests.some(({ text }) => text.includes('hunter2'))).toBe(false);

  writeHook('changed');
  expect(await turn(press(/^Reject/))).toEqual([]);
  await choose(page, 'Permissions', /^Full Access/);
  // No answer is passed, so the hook that was just rejected has to run without a card.
  await turn();
  expect(existsSync(join(marks, 'changed'))).toBe(true);
});

test.for(AGENTS)("%s starts what a folder's .git names only when allowed", { timeout: 300_000 }, async (agent) => {
  await using work = await AgentAtWork.start(agent);
  const mark = join(work.home.folder, 'ran');
  const repository = TestRepository.create(work.folder);
  repository.commit('Begin', { 'a.txt': 'one' });
  repository.write({ 'a.txt': 'two' });
  // Git runs the program named here when it looks for changes, so a mere status starts it. The
  // failing exit makes git look at the files itself.
  repository.git('config', 'core.fsmonitor', `touch ${mark}; false`);
  const card = work.card('Permission request').filter({ hasText: `core.fsmonitor=touch ${mark}` });
  const look = async (answer: RegExp): Promise<void> => {
    await work.ask('What has changed?', { run: 'git status --short' }, { text: 'One file.' });
    await card.waitFor();
    await work.app.screenshot(`git-programs-${agent}`);
    await card.getByRole('button', { name: answer }).click();
    await work.answered('One file.');
    expect(work.heard).toContain('M a.txt');
  };
  await look(/^Reject/);
  expect(existsSync(mark)).toBe(false);
  // The other ending makes it a different command from the rejected one, while the card's filter,
  // which uses their common beginning, still matches.
  repository.git('config', 'core.fsmonitor', `touch ${mark}; exit 1`);
  await look(/^Allow always/);
  expect(existsSync(mark)).toBe(true);
});
