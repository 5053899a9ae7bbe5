import type { Page } from 'playwright-core';
import { expect, test, vi } from 'vitest';
import { TestKeyring } from '../src/shell/test-keyring.ts';
import { TestSessionBus } from '../src/shell/test-session-bus.ts';
import { RunningApp, TestHome } from './running-app.ts';
import { BUILD_STEPS, COOLIFY_TOKEN, serveCoolify } from './support/coolify-server.ts';
import { TestRepository } from './support/git-repository.ts';
import { GitHubStandIn } from './support/github/github-stand-in.ts';
import { choose } from './support/person.ts';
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

vi.setConfig({ testTimeout: 300_000 });

async function openFolder(
  home: TestHome,
  path: string,
  desktop: TestSessionBus,
  environment = {},
): Promise<RunningApp> {
  // The keyring joins the bus before the app starts, so it is there from the app's first look. The
  // bus address is set last in the environment below, and a caller's `environment` cannot replace
  // it.
  await TestKeyring.start(desktop);
  const app = await RunningApp.start(home, {
    dialogAnswers: [[path]],
    environment: { ...environment, DBUS_SESSION_BUS_ADDRESS: desktop.address },
  });
  await app.page.setViewportSize({ width: 1440, height: 900 });
  await press(app.page, /^Open a folder/);
  await app.page.getByRole('tab', { name: 'Git', exact: true }).waitFor();
  return app;
}

/**
 * Playwright matches a plain name as a part of the option's name, ignoring case, so several
 * options may fit a title and `first()` settles on the topmost.
 */
async function command(page: Page, title: string): Promise<void> {
  await page.keyboard.press('Control+k');
  await dialogOf(page).getByRole('combobox').fill(title);
  await page.getByRole('option', { name: title }).first().click();
}

test('a notification leads to its issue, which is answered, sorted, related and closed', async () => {
  await using github = await new GitHubStandIn().listen();
  await using desktop = await TestSessionBus.start();
  using home = new TestHome();
  const repo = TestRepository.create(home.makeFolder('ledger-api'));
  repo.commit('Start', { 'readme.md': 'Ledger\n' });
  github.publish(repo);
  const { items, issues } = github;
  // Numbers follow the order of adding: this issue is #1, its blocker #2, and the one opened in
  // the window later becomes #3. The relations checked below are pairs of these numbers.
  const issue = items.add('Issue', 'api-oncall', 'Webhooks arrive six times', 'Although we answer `202`, @ada.');
  const blocker = items.add('Issue', 'payments-lead', 'Agree on the retry schedule');
  items.comment(issue, 'payments-lead', 'The same with 409.');
  const [other, mention] = [issues.notify(blocker, 'assign'), issues.notify(issue, 'mention')];
  await using app = await openFolder(home, repo.path, desktop, github.environment);
  const { page } = app;

  await command(page, 'Show the inbox');
  // Set before the press, so that the sign-in finds its approval. The issue opened later carries
  // this login.
  github.signIn.approvedBy = 'ada';
  await press(page, 'Sign in');
  await dialogOf(page).getByRole('button', { name: 'Sign out' }).waitFor();
  await answer(page, 'Close');
  await press(page, /Agree on the retry/);
  await press(page, 'Save');
  await pick(page, 'More of the notification', 'Ignore it');
  await press(page, 'Mark as done');
  await expect.poll(() => other, PATIENCE).toMatchObject({ state: 'done', ignored: true });
  // One notification counts under both tabs, since it was saved before it was marked as done.
  await page.getByRole('tab', { name: 'Done 1' }).waitFor();
  await page.getByRole('tab', { name: 'Saved 1' }).waitFor();
  await press(page, /Webhooks arrive/);
  await expect.poll(() => mention.state, PATIENCE).toBe('read');
  await look(app, 'inbox');
  await press(page, 'Show it');

  await see(page, 'The same with 409.');
  await pick(page, 'More of this comment by payments-lead', 'Edit');
  await fieldOf(page, 'Edited text').fill('The same with 409 and 410.');
  // Changes the comment on the server while its editor is open with the older text.
  issue.comments[0]!.body = 'The same with 409, since May.';
  // Nothing has shown that yet.
  await press(page, 'Save');
  await see(page, 'The same with 409, since May.');
  // The first save must leave the other person's text alone. It takes "Keep mine" and a second
  // save to replace it.
  expect(issue.comments[0]!.body).toBe('The same with 409, since May.');
  await press(page, 'Keep mine');
  await press(page, 'Save');
  await expect.poll(() => issue.comments[0]?.body, PATIENCE).toBe('The same with 409 and 410.');
  // Refuses just the posting of comments. After the trouble is lifted, Comment is pressed again
  // without filling the field, so the text has to outlast the refusal.
  github.trouble = { kind: 'no right', only: /^POST .*comments/ };
  await fieldOf(page, 'Comment').fill('I will look into it.');
  await press(page, 'Comment');
  await see(page, 'needs Issues read and write access');
  github.trouble = undefined;
  await press(page, 'Comment');
  await expect.poll(() => issue.comments[1]?.body, PATIENCE).toBe('I will look into it.');
  await pick(page, 'More of this comment by payments-lead', 'React', 'Eyes');
  await page.getByRole('button', { name: 'Eyes 1', pressed: true }).waitFor();
  await pick(page, 'Labels: none', 'bug');
  await page.getByRole('button', { name: 'Labels: bug' }).waitFor();
  // Somebody else labels it, too, which the page does not know yet.
  issue.labels.push('webhooks');
  // The page still believes that `bug` is the sole label. Adding `docs` must not send its stale
  // list as the whole truth, or `webhooks` would be lost.
  await pick(page, /^Labels:/, 'docs');
  await pick(page, 'Assignees: none', 'ada');
  await pick(page, 'Milestone: none', 'October release');
  await press(page, 'Add an issue that blocks it');
  await page.getByRole('radio', { name: blocker.title }).click();
  await look(app, 'issue-candidates');
  await answer(page, 'Add');
  await expect.poll(() => issues.relations.BlockedBy, PATIENCE).toEqual([[1, 2]]);
  // `toMatchObject` compares arrays in full, so a lost, doubled or additional label fails here.
  const facts = { labels: ['bug', 'webhooks', 'docs'], assignees: ['ada'], milestone: 1 };
  await expect.poll(() => issue, PATIENCE).toMatchObject(facts);

  await press(page, 'New issue');
  await fieldOf(page, 'Title').fill('Treat 409 as delivered');
  await pick(page, /^Labels None/, 'webhooks');
  await look(app, 'issue-new');
  await answer(page, 'Open it');
  await page.getByRole('heading', { name: 'Treat 409 as delivered' }).waitFor();
  await press(page, 'Choose its parent');
  await page.getByRole('radio', { name: issue.title }).click();
  await answer(page, 'Add');
  await press(page, 'Close issue');
  await see(page, /#3, closed/);
  expect(items.get(3)).toMatchObject({ login: 'ada', labels: ['webhooks'], state_reason: 'completed' });
  await pick(page, /Webhooks arrive six times #1$/, 'Show it');
  // The count covers the child #3 alone; the blocker #2 is still open and is no part of it.
  await see(page, '1 of 1 closed');
  await look(app, 'issue');
  await pick(page, /Agree on the retry schedule #2$/, 'Remove the relation');
  // Removing the blocker must leave the other kind of relation alone: #1 stays the parent of #3.
  await expect.poll(() => issues.relations, PATIENCE).toEqual({ SubIssue: [[1, 3]], BlockedBy: [] });
});

test('a project that is not on GitHub monitors a container, down to the first line of a failed build', async () => {
  using coolify = await serveCoolify();
  await using desktop = await TestSessionBus.start();
  using home = new TestHome();
  await using app = await openFolder(home, home.makeFolder('ledger-api'), desktop);
  const { page } = app;
  // A function rather than a value, so that each poll reads the log anew.
  const log = () => page.getByRole('group', { name: 'Log', exact: true }).innerText();

  await command(page, 'Add a cloud account');
  await fieldOf(page, 'Name').fill('Production');
  await fieldOf(page, 'Base URL').fill(coolify.origin);
  // The wrong token comes first, to see the server's refusal in the form, which is then corrected
  // in place.
  await page.getByLabel('API token').fill('mistyped');
  await answer(page, 'Test the connection');
  await see(page, 'Unauthenticated.');
  await page.getByLabel('API token').fill(COOLIFY_TOKEN);
  await answer(page, 'Test the connection');
  await see(page, 'sees 2 containers');
  await look(app, 'cloud-add-account');
  await answer(page, 'Add');
  await page.getByRole('heading', { name: 'Production' }).waitFor();
  await look(app, 'cloud-accounts');

  await pick(page, 'Go to a project', 'ledger-api');
  await pick(page, 'Attach', 'Production');
  await press(page, 'Add containers');
  await page.getByRole('checkbox', { name: /ledger-api/ }).click();
  await page.getByRole('checkbox', { name: /docs/ }).click();
  await look(app, 'cloud-add-containers');
  await answer(page, 'Add');
  // Without the `m` flag `$` stands for the end of the whole text, so the failing lines must be
  // the last ones shown.
  await expect.poll(log, PATIENCE).toMatch(/\$ npm run build\nnpm ERR! missing "}]" in build$/);
  expect(await log()).not.toContain('Step 1 of');
  await look(app, 'cloud-container');
  // Each press fetches an older part: the first reaches back to step 500, the second to step 1.
  // Waiting in between keeps the second press from coming before the first part is there. The
  // trailing `of` keeps `Step 1` from matching `Step 10`.
  for (const step of [500, 1]) {
    await press(page, 'Show earlier lines');
    await expect.poll(log, PATIENCE).toContain(`Step ${step} of`);
  }
  // Takes every number after "Step " and compares the list with 1 to `BUILD_STEPS`, so a gap, a
  // repeat or a wrong order where two parts meet would show.
  expect((await log()).match(/(?<=Step )\d+/g)?.map(Number)).toEqual(
    Array.from({ length: BUILD_STEPS }, (_, index) => index + 1),
  );
  await choose(page, 'Log of', 'Service worker');
  await see(page, 'listening on 3000');
  await press(page, /docs/);
  await see(page, 'Application is not running.');

  await page.locator('header').getByRole('button', { name: 'ledger-api' }).click();
  await command(page, 'Show the issues');
  await openTab(page, 'Project', /Deployments/);
  await pick(page, /^Production/, 'Detach');
  await answer(page, 'Detach');
  await see(page, 'Attach a cloud account');
  // The pair holds whether the app's output contains the token and which files in the home match
  // the pattern; comparing both at once shows both in a failure.
  expect([app.output.includes(COOLIFY_TOKEN), filesWith(home, /coolify-secret/)]).toEqual([false, []]);
});
