import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { isRecord } from '../src/lib/validation.ts';
import { TestKeyring } from '../src/shell/test-keyring.ts';
import { TestSessionBus } from '../src/shell/test-session-bus.ts';
import { RunningApp, TestHome } from './running-app.ts';
import { AgentAtWork } from './support/agents-at-work.ts';
import { TestRepository } from './support/git-repository.ts';
import { USER_CODE } from './support/github/github-sign-in.ts';
import { GitHubStandIn, TOKEN } from './support/github/github-stand-in.ts';
import {
  answer,
  dialogOf,
  fieldOf,
  filesWith,
  look,
  openTab,
  PATIENCE,
  pick,
  press,
  see,
} from './support/window-steps.ts';

vi.setConfig({ testTimeout: 400_000 });

function publishedAt(folder: string, github: GitHubStandIn): TestRepository {
  const repo = TestRepository.create(folder);
  repo.commit('Start', { 'sender.ts': 'export const accepted = [200];\n', '.gitignore': '.tdl/\n' });
  github.publish(repo);
  return repo;
}

test('from an agent’s changes to a merged pull request and the log of its deployment', async () => {
  await using github = await new GitHubStandIn().listen();
  await using work = await AgentAtWork.start('Claude Code', github.environment);
  const { app, page, model } = work;
  await page.setViewportSize({ width: 1440, height: 900 });
  const repo = publishedAt(work.folder, github);
  repo.git('checkout', '-qb', 'fix/webhook-retries');

  const edit = `sed -i 's/200/200, 202, 409/' sender.ts; touch notes.txt`;
  await work.ask('Stop the repeated webhooks', { run: edit }, { text: 'They count as delivered now.' });
  await work.answered('They count as delivered now.');
  await page.getByRole('tab', { name: 'Git', exact: true }).click();
  await press(page, 'Stage sender.ts');
  await fieldOf(page, 'Commit message').fill('Treat 202 and 409 as delivered');
  await press(page, /^Commit 1 file/);
  await expect.poll(() => repo.status(), PATIENCE).toEqual(['?? notes.txt']);
  await press(page, 'Push');
  await expect.poll(() => github.origin.git('branch'), PATIENCE).toContain('fix/webhook-retries');

  await press(page, 'Sign in');
  await see(page, USER_CODE);
  await look(app, 'github-sign-in');
  github.signIn.approvedBy = 'ada';
  await dialogOf(page).getByRole('button', { name: 'Sign out' }).waitFor();
  await look(app, 'github-account');
  await answer(page, 'Close');

  await press(page, /Open a pull request/);
  await see(page, '1 commit, 1 file');
  const draft = {
    title: 'Stop sending accepted webhooks again',
    description: 'They were sent again after `202` or `409`.',
  };
  model.script({ tool: 'StructuredOutput', input: draft }, { text: 'Done.' });
  await answer(page, 'Draft with an agent');
  await expect.poll(() => fieldOf(page, 'Title').inputValue(), PATIENCE).toBe(draft.title);
  const composing = model.requests.findLast(({ text }) => text.includes('Write a pull request that merges'));
  expect(composing?.text).toContain('+export const accepted = [200, 202, 409];');
  expect(composing?.tools.join()).not.toMatch(/Bash|Read|Write|mcp__/);
  await look(app, 'github-new');
  await answer(page, 'Open it');
  await page.getByRole('heading', { name: draft.title }).waitFor();

  const pull = github.pulls.all[0]!;
  expect(pull).toMatchObject({ login: 'ada', body: draft.description, head: 'fix/webhook-retries', base: 'main' });
  const thread = github.pulls.commentOnLine(pull, 'api-oncall', 'sender.ts', 1, 'Is a 409 really delivered?');
  const run = github.actions.run(pull.title, pull.head, pull.headSha, [
    { name: 'Unit tests', conclusion: 'success', log: 'All passed' },
    {
      name: 'Integration',
      conclusion: 'failure',
      log: '##[group]Run npm test\nnpm test\n##[endgroup]\n##[error]expected 3 deliveries, got 1',
    },
  ]);
  await press(page, 'Refresh');
  await fieldOf(page, 'Reply').fill('Yes, it has the event already, @api');
  await page.getByRole('button', { name: /^@api-oncall/ }).click();
  await fieldOf(page, 'Reply').press('Control+Enter');
  await expect.poll(() => thread.comments[1]?.body, PATIENCE).toBe('Yes, it has the event already, @api-oncall ');
  await pick(page, 'Labels: none', 'webhooks');
  await pick(page, 'More of this comment by api-oncall', 'React', 'Eyes');
  await page.getByRole('button', { name: 'Eyes 1', pressed: true }).waitFor();

  const report = () => /to (\S+report-[\w-]+\.md)/.exec(work.heard)?.[1];
  model.script(
    {
      tool: 'Write',
      get input() {
        return { file_path: report(), content: 'The test **counts retries**.' };
      },
    },
    { text: 'Reported.' },
  );
  await pick(page, /Integration/, 'Hand to an agent');
  await look(app, 'github-handover');
  // The agent is at work then, however long its model takes to say the first word.
  model.decide = () =>
    dialogOf(page)
      .waitFor({ state: 'detached' })
      .then(() => undefined);
  await answer(page, 'Hand it over');
  await see(page, 'Its report is ready');
  expect(work.heard).toContain('expected 3 deliveries, got 1');
  await look(app, 'github-pull-request');
  model.decide = undefined;
  await press(page, /Its report is ready/);
  await dialogOf(page).getByText('counts retries').waitFor();
  await answer(page, 'Close');
  await press(page, 'Resolve');
  await press(page, 'Run again');
  await expect.poll(() => [thread.isResolved, run.jobs[1]?.conclusion], PATIENCE).toEqual([true, null]);
  run.jobs[1]!.conclusion = 'success';
  github.pulls.review(pull, 'payments-lead', 'APPROVE');
  await press(page, 'Refresh');
  await see(page, 'Approved and without conflicts.');
  await openTab(page, 'Pull request', /^Files/);
  await see(page, 'export const accepted = [200, 202, 409];');
  await look(app, 'github-files');

  await page.getByRole('button', { name: 'ledger-api', exact: true }).first().click();
  await page.getByRole('group', { name: 'Pull request' }).getByText('checks passed', { exact: false }).last().waitFor();
  await look(app, 'github-dock');
  await press(page, /Into main/);
  await page.getByRole('tab', { name: 'Commits 1' }).waitFor();
  const push = () => {
    repo.git('commit', '-q', '--allow-empty', '-m', 'Pushed while it was read');
    repo.git('push', '-q', 'origin', 'HEAD');
  };
  push();
  await press(page, 'Review');
  await dialogOf(page).getByRole('radio', { name: 'Approve' }).click();
  await answer(page, 'Send the review');
  await dialogOf(page).getByText('It has new commits.').waitFor();
  await answer(page, 'Cancel');
  await page.getByRole('tab', { name: 'Commits 2' }).waitFor();
  push();
  await press(page, 'Merge');
  await answer(page, 'Squash and merge');
  await dialogOf(page).getByText('Head branch was modified.').waitFor();
  await answer(page, 'Cancel');
  await page.getByRole('tab', { name: 'Commits 3' }).waitFor();
  await press(page, 'Merge');
  await answer(page, 'Squash and merge');
  await press(page, 'Delete its branch');
  await answer(page, 'Delete');
  await see(page, 'Its branch is deleted.');
  expect([github.origin.git('branch'), github.origin.subjects('main')]).toEqual([
    '* main',
    [`${draft.title} (#1)`, 'Start'],
  ]);

  const log = '##[group]Run ./deploy\nsecret plumbing\n##[endgroup]\n\u001b[32mReleased to production\u001b[0m';
  const release = github.actions.run('Release', 'main', github.origin.git('rev-parse', 'main'), [
    { name: 'Deploy', conclusion: null, log },
  ]);
  await press(page, 'Follow its runs');
  await press(page, 'Cancel the run');
  await answer(page, 'Stop it');
  await press(page, 'Run all jobs again');
  await see(page, 'CI #2 is running');
  await look(app, 'github-run');
  release.jobs[0]!.conclusion = 'success';
  github.actions.deploy('production', release, 'in_progress', 'success');
  await openTab(page, 'Kind', /Deployments/);
  await press(page, 'Deploy');
  await expect
    .poll(() => page.getByRole('group', { name: 'Log of Deploy' }).innerText(), PATIENCE)
    .toMatch(/^Run .\/deploy\s+Released to production\s*$/);
  await look(app, 'github-deployment');

  expect(github.requests.filter(({ line, token }) => /\/(logs|avatars)\/\w/.test(line) && token)).toEqual([]);
  expect([app.output.match(/gh[ur]_issued/), filesWith(work.home, /gh[ur]_issued/)]).toEqual([null, []]);
});

test('with a project’s token: failures name the next step, comments stay inert, and conflicts are settled locally', async () => {
  await using github = await new GitHubStandIn().listen();
  await using desktop = await TestSessionBus.start();
  await TestKeyring.start(desktop);
  using home = new TestHome();
  const repo = publishedAt(home.makeFolder('ledger-api'), github);
  repo.git('checkout', '-qb', 'accept-202');
  repo.commit('Accept 202', { 'sender.ts': 'export const accepted = [200, 202];\n' });
  repo.git('checkout', '-qb', 'document');
  repo.commit('Document it', { 'readme.md': '202 counts.\n' });
  repo.git('checkout', '-q', 'main');
  repo.commit('Accept 409', { 'sender.ts': 'export const accepted = [200, 409];\n' });
  repo.git('push', '-q', '--all');
  github.pulls.open('ada', { title: 'Document 202', head: 'document', base: 'accept-202', draft: true });
  const pull = github.pulls.open('ada', { title: 'Accept 202', head: 'accept-202' });

  let knocks = 0;
  await using local = createServer((socket) => void ((knocks += 1), socket.destroy()));
  await once(local.listen(0), 'listening');
  const address = local.address();
  const port = isRecord(address) ? String(address['port']) : '';
  writeFileSync(join(repo.path, '.git/private.png'), '');
  const hostile = [
    '<script>document.title = "ran"</script><img src=x onerror="document.title = \'ran\'"><!-- unseen -->Plain words',
    '```artifact-html\n<script>parent.document.title = "ran"</script>\n```',
    `![a](http://127.0.0.1:${port}/) ![b](https://localhost:${port}/) <img alt="c" src="https://[::1]:${port}/"> ![d](.git/private.png) [e](javascript:alert(1))`,
  ];
  github.items.comment(pull, 'stranger', hostile.join('\n\n'));

  const environment = {
    ...github.environment,
    RERORUV_GITHUB_CLIENT_ID: '',
    DBUS_SESSION_BUS_ADDRESS: desktop.address,
  };
  await using app = await RunningApp.start(home, { dialogAnswers: [[repo.path]], environment });
  const { page } = app;
  await page.setViewportSize({ width: 1440, height: 900 });
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  await page.getByRole('tab', { name: 'Git', exact: true }).click();
  await press(page, 'History');
  await openTab(page, 'Project', /^Pull requests/);
  await press(page, 'Credentials');
  await page.getByLabel('Token').fill(TOKEN);
  await answer(page, 'Save the token');
  await dialogOf(page).waitFor({ state: 'detached' });
  await openTab(page, 'Project', /^Pull requests/);

  const comment = page.getByRole('article').filter({ hasText: 'Plain words' });
  await comment.getByText('[d]').waitFor();
  await page.getByRole('region', { name: 'Stack' }).getByText('Document 202').waitFor();
  await look(app, 'github-conflicts');
  await expect.poll(() => comment.innerText()).not.toContain('unseen');
  await expect.poll(() => comment.locator('script, iframe, a, img:not(.avatar)').count()).toBe(0);

  const typed = 'Worth a second look';
  await fieldOf(page, 'Comment').fill(typed);
  const troubles = [
    ['offline', 'GitHub could not be reached. Check your connection and try again.'],
    ['rate limit', /rate limit is used up. Try again in 1\d minutes./],
    [
      'no right',
      'Reroruv needs Pull requests read and write access for acme/ledger-api, and GitHub refused it. Give the token that right',
    ],
    [undefined, 'GitHub no longer accepts the token'],
  ] as const;
  for (const [kind, sentence] of troubles) {
    github.trouble = kind && { kind };
    if (!kind) github.tokens.clear();
    await press(page, 'Comment');
    await page.locator('.comment-form').getByText(sentence).waitFor();
  }
  github.tokens.set(TOKEN, 'ada');
  github.trouble = { kind: 'offline' };
  await press(page, 'Refresh');
  const list = page.getByRole('region', { name: 'Pull requests' });
  await list.getByText('could not be reached').waitFor();
  await look(app, 'github-offline');
  github.trouble = undefined;
  await list.getByRole('button', { name: /Document 202/ }).click();
  await press(page, 'Mark it ready');
  await see(page, 'Merge into accept-202?');
  await list.getByRole('button', { name: /Accept 202/ }).click();
  await expect.poll(() => fieldOf(page, 'Comment').inputValue()).toBe(typed);
  await press(page, 'Comment');
  await expect.poll(() => pull.comments.map(({ body }) => body).slice(1), PATIENCE).toEqual([typed]);

  await press(page, 'Resolve locally');
  await press(page, 'Abort the merge');
  await answer(page, 'Abort the merge');
  await press(page, 'Back to main');
  await expect.poll(() => repo.git('branch', '--show-current'), PATIENCE).toBe('main');
  await openTab(page, 'Project', /^Pull requests/);
  await press(page, 'Resolve locally');
  await see(page, '1 file has conflicts.');
  repo.commit('Merge main', { 'sender.ts': 'export const accepted = [200, 202, 409];\n' });
  await press(page, 'Push and finish');
  await expect.poll(() => repo.git('branch', '--show-current'), PATIENCE).toBe('main');
  await openTab(page, 'Project', /^Pull requests/);
  await see(page, 'Merge into main?');

  expect([knocks, await page.title()]).toEqual([0, expect.not.stringContaining('ran')]);
  expect([app.output.includes(TOKEN), filesWith(home, new RegExp(TOKEN))]).toEqual([false, []]);
});

test('an agent’s draft is repaired, unpushed work is published with it, and a review gets a work tree of its own', async () => {
  await using github = await new GitHubStandIn().listen();
  await using work = await AgentAtWork.start('Codex CLI', github.environment);
  const { page, model } = work;
  await page.setViewportSize({ width: 1440, height: 900 });
  const repo = publishedAt(work.folder, github);
  repo.git('checkout', '-qb', 'document');
  repo.commit('Document it', { 'readme.md': '202 counts.\n' });
  repo.write({ 'faq.md': 'So does 409.\n' });
  github.signIn.approvedBy = 'ada';
  await page.getByRole('tab', { name: 'Git', exact: true }).click();
  await press(page, 'Sign in');
  await answer(page, 'Close');
  await press(page, /Open a pull request/);
  await page.getByRole('checkbox', { name: 'Commit the other changes too' }).click();

  // What the agent writes of one branch is not said of another.
  const late = Promise.withResolvers<void>();
  model.decide = () => late.promise.then(() => ({ text: '{"title":"Of document","description":"Both."}' }));
  await answer(page, 'Draft with an agent');
  await expect.poll(() => model.requests.at(-1)?.text, PATIENCE).toContain('Write a pull request that merges');
  const choose = async (head: string) => {
    await dialogOf(page).getByRole('combobox', { name: 'Head branch' }).click();
    await page.getByRole('option', { name: head }).click();
  };
  await choose('main');
  late.resolve();
  await dialogOf(page).getByText('The branches were changed meanwhile').waitFor();
  expect(await fieldOf(page, 'Title').inputValue()).toBe('');
  model.decide = undefined;
  await choose('document');

  model.script(
    { text: 'I would call it Documents.' },
    { text: 'Now:\n```json\n{"title":"Document what counts","description":"Both."}\n```' },
  );
  await answer(page, 'Draft with an agent');
  await expect.poll(() => fieldOf(page, 'Title').inputValue(), PATIENCE).toBe('Document what counts');
  expect(model.lastRequest.text).toMatch(/So does 409.*Correction 1/s);
  // What is written goes on from its branch, whatever is checked out meanwhile.
  await answer(page, 'Cancel');
  repo.git('checkout', '-q', 'main');
  await press(page, 'New pull request');
  await dialogOf(page).getByRole('combobox', { name: 'Head branch' }).getByText('document').waitFor();
  await answer(page, 'Cancel');
  repo.git('checkout', '-q', 'document');
  await press(page, 'New pull request');
  await page.getByRole('checkbox', { name: 'Commit the other changes too' }).click();
  await answer(page, 'Push and open it');
  await page.getByRole('heading', { name: 'Document what counts' }).waitFor();
  expect(github.origin.subjects('document')).toEqual(['Document what counts', 'Document it', 'Start']);

  model.script({ text: 'Nothing to add.' });
  await press(page, 'Hand to an agent');
  const address = repo.git('remote', 'get-url', 'origin');
  repo.git('remote', 'set-url', 'origin', `${repo.path}-gone`);
  await answer(page, 'Hand it over');
  await dialogOf(page).getByRole('alert').getByText('git fetch failed').waitFor();
  repo.git('remote', 'set-url', 'origin', address);
  await answer(page, 'Hand it over');
  await expect.poll(() => work.heard, PATIENCE).toContain('Review pull request acme/ledger-api#1');
  const checkout = new TestRepository(/checked out at (\S+);/.exec(work.heard)?.[1] ?? '');
  expect([checkout.git('branch', '--show-current'), checkout.read('faq.md')]).toEqual([
    'tdl-pr-review-1',
    'So does 409.\n',
  ]);
  await press(page, /No report is written/);
  await work.answered('Nothing to add.');
  await page.getByRole('group', { name: 'Pull request' }).getByText('Document what counts').waitFor();

  repo.git('push', '-q', 'origin', 'document~1:refs/heads/readme');
  const input = { title: 'The readme alone', head: 'readme', base: 'main' };
  await work.ask(
    'Open one for the readme in this scope',
    work.call('tdl_util_init', { utility_id: 'tdl:scope' }),
    work.call('tdl_util_use', { utility_id: 'tdl:scope', operation: 'open_pull_request', input }),
    { text: 'It is open.' },
  );
  await work.answered('It is open.');
  expect(github.pulls.all[1]).toMatchObject(input);
});
