/*
 * Checks that a thread goes on when its agent changes, fails, disappears or signs in anew. Claude
 * Code and Codex talk to one scripted model server, whose recorded requests show what an agent was
 * told and which key it used, while the page shows the chosen model and the reason for a failure.
 * Some tests put the agents in a folder of their own, as links or small shell scripts, to be able
 * to break or remove them. The server is shared by all tests here, so a handler set on it has to
 * be taken off again.
 */
import { mkdirSync, renameSync, symlinkSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { endProcess, processesWith, RunningApp, TestHome, waitFor } from './running-app.ts';
import { configureCodex } from './support/codex-configuration.ts';
import { ModelServer } from './support/model-server.ts';
import { choose, conversationIn, say } from './support/person.ts';

declare const api: PageApi;

const programs = join(import.meta.dirname, '../node_modules/.bin');
/** The scripted server knows the tools of this model. */
const SMALL_CODEX = 'GPT-5.5';
let model: ModelServer;
beforeAll(async () => {
  model = await ModelServer.start();
});
afterAll(() => model[Symbol.asyncDispose]());

/** Agents that a test may remove; answers where Claude Code lies. */
function installAgents(home: TestHome): { program: string; PATH: string } {
  // The folder holds links, so a test can remove one and leave node_modules as it is.
  const folder = home.makeFolder('programs');
  for (const name of ['claude', 'codex']) symlinkSync(join(programs, name), join(folder, name));
  // This replaces the usual PATH, so a program is found only in these four folders. The links come
  // first and win over an agent installed in the system folders.
  return { program: join(folder, 'claude'), PATH: [folder, dirname(process.execPath), '/usr/bin', '/bin'].join(':') };
}

/** Claude Code and Codex, each with the scripted model. */
function startWithBoth(home: TestHome): Promise<RunningApp> {
  // Codex learns of the scripted server from files in its home, Claude Code from environment
  // variables, so both have to be in place before the start.
  configureCodex(join(home.folder, '.codex'), model.url);
  return RunningApp.start(home, {
    dialogAnswers: [[home.makeFolder('ledger-api')]],
    environment: model.claudeEnvironment,
  });
}

test('a thread goes on with another agent, which knows what was said, and back again', async () => {
  using home = new TestHome();
  await using app = await startWithBoth(home);
  const { page } = app;
  const conversation = conversationIn(page);
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  // Asks within the open thread, after a change of agent if need be, and waits until the answer is
  // shown. It returns the newest request that holds the question, or undefined if there is none,
  // which is why the checks below use a question mark.
  const ask = async (agent: string, question: string, answer: string) => {
    await choose(page, 'Agent', agent);
    if (agent === 'Codex CLI') await choose(page, 'Model', SMALL_CODEX);
    model.script({ text: answer });
    await say(page, question);
    await conversation.getByText(answer).waitFor();
    return model.requests.findLast(({ text }) => text.includes(question));
  };
  await ask('Claude Code', 'My favourite colour is teal', 'Teal is noted.');
  const toCodex = await ask('Codex CLI', 'Which colour is it?', 'It is the one you named.');
  // The path tells who asked: Codex calls /responses, Claude Code calls /messages.
  expect(toCodex?.path).toContain('/responses');
  expect(toCodex?.text).toContain('My favourite colour is teal');
  expect(toCodex?.text).toContain('Teal is noted.');
  await app.screenshot('changed-agent');
  // Claude Code wasn't running this thread when Codex answered, so that answer has to be handed
  // over to it along with the new question.
  const back = await ask('Claude Code', 'And what did you say last?', 'That you had named it.');
  expect(back?.path).toContain('/messages');
  expect(back?.text).toContain('It is the one you named.');

  // Counting starts at zero, so this is the second message, the one that Codex answered. The reply
  // goes to Codex although Claude Code is chosen at this point.
  await conversation.getByRole('button', { name: 'More for this message' }).nth(1).click();
  await page.getByRole('menuitem', { name: 'Reply to the answer' }).click();
  await page.getByText('To Codex CLI: It is the one you named.').waitFor();
  // It has the model that it worked with here, and not its first one.
  await choose(page, 'Agent', 'Codex CLI');
  await expect.poll(() => page.getByRole('combobox', { name: 'Model' }).textContent()).toContain(SMALL_CODEX);
});

test('an agent that fails says why, and the thread goes on with another one', async () => {
  using home = new TestHome();
  configureCodex(join(home.folder, '.codex'), model.url);
  // The folder has to exist before the start, because the app gets its PATH only then.
  const { program, PATH } = installAgents(home);
  await using app = await RunningApp.start(home, {
    dialogAnswers: [[home.makeFolder('ledger-api')]],
    environment: { ...model.claudeEnvironment, PATH },
  });
  const { page } = app;
  const conversation = conversationIn(page);
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  await choose(page, 'Agent', 'Claude Code');
  model.script({ text: 'Teal is noted.' });
  await say(page, 'My favourite colour is teal');
  await conversation.getByText('Teal is noted.').waitFor();

  const answers = `case "$*" in *--version*) echo "2.1.0 (Claude Code)"; exit;; *"auth status"*) echo '{"loggedIn":true}'; exit;; esac`;
  // A script that is undefined means that no program is left at all. In the third case $$ is the
  // shell's own process id, so the script kills itself.
  const failures: [what: string, script: string | undefined, sentence: RegExp][] = [
    [
      'prints rubbish',
      `${answers}\necho "%%% {{{"; echo "[1,2"`,
      /Claude Code ended without an answer that could be read. Update it/,
    ],
    [
      'is too old',
      `${answers}\necho "error: unknown option '--verbose'" >&2; exit 1`,
      /This release of Claude Code may be too old. Update it/,
    ],
    ['is killed', `${answers}\nkill -9 $$`, /could not start on this machine. Its install is the likeliest cause/],
    ['is gone', undefined, /"claude" was not found/],
  ];
  for (const [what, script, sentence] of failures) {
    // The program is a link in the first round, and writing to it would overwrite the real one in
    // node_modules. Removing it also makes the mode below count, which applies only to a file that
    // is newly created.
    rmSync(program);
    if (script !== undefined) writeFileSync(program, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
    // One that has been started ahead would take the next words.
    const started = new Set(home.processes());
    // The search by command line may find agents outside this test, so only those among the
    // processes of this home are ended.
    for (const pid of processesWith('cmdline', 'stream-json')) if (started.has(pid)) endProcess(pid);
    await say(page, `Now one that ${what}`);
    // The sentence may stand in more than one place, and a wait on several matches would throw.
    await page.getByText(sentence).first().waitFor();
    await app.screenshot(`agent-that-${what.replaceAll(' ', '-')}`);
  }

  await choose(page, 'Agent', 'Codex CLI');
  await choose(page, 'Model', SMALL_CODEX);
  model.script({ text: 'It is teal.' });
  await say(page, 'Which colour is it?');
  await conversation.getByText('It is teal.').waitFor();
  // Codex was not there for the first message and four failed turns lie in between, yet it has to
  // know what was said.
  expect(model.lastRequest.text).toContain('My favourite colour is teal');
});

test('a conversation that is longer than the model can read is summarised before the next try', async () => {
  using home = new TestHome();
  await using app = await startWithBoth(home);
  const { page } = app;
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  await choose(page, 'Agent', 'Codex CLI');
  await choose(page, 'Model', SMALL_CODEX);
  model.script({ text: 'Teal is noted.' });
  await say(page, 'My favourite colour is teal');
  await conversationIn(page).getByText('Teal is noted.').waitFor();
  const error = 'Your input exceeds the context window of this model. Please adjust your input and try again.';
  const summary = 'The user likes teal.';
  model.sideAnswer = () => ({ text: summary });
  // Each request without the summary is refused as too long, and one that holds it is answered.
  // "It is teal." can therefore show only after the conversation has been summarised and sent
  // again in that form.
  model.decide = ({ text }) => (text.includes(summary) ? { text: 'It is teal.' } : { status: 400, error });
  // Runs even if the test fails. Handlers left on the shared server would answer the requests of
  // the tests that follow.
  onTestFinished(() => {
    model.sideAnswer = model.decide = undefined;
  });
  await say(page, 'Which colour is it?');
  await page.getByText('The conversation is longer than the model can read at once.').first().waitFor();
  await app.screenshot('too-long-conversation');
  await page.getByRole('button', { name: 'Make room and try again' }).click();
  await conversationIn(page).getByText('It is teal.').waitFor();
});

test('a thread keeps its model while one of another agent is looked at', async () => {
  using home = new TestHome();
  await using app = await startWithBoth(home);
  const { page } = app;
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  // Leaves behind a thread that can be found by its first words, "Begin with" and the agent's
  // name, which the loop below clicks on.
  const begin = async (agent: string, name: RegExp) => {
    await choose(page, 'Agent', agent);
    await choose(page, 'Model', name);
    model.script({ text: 'Here I am.' });
    await say(page, `Begin with ${agent}`);
    await conversationIn(page).getByText('Here I am.').waitFor();
  };
  await begin('Claude Code', /^Haiku/);
  // Without a new thread the second call would change the agent of the first one, and there would
  // be nothing to switch between.
  await page.getByRole('button', { name: 'New thread', exact: true }).click();
  await begin('Codex CLI', /^GPT-5.5/);
  for (const [agent, name] of [
    ['Claude Code', /^Haiku/],
    ['Codex CLI', /^GPT-5.5/],
    ['Claude Code', /^Haiku/],
  ] as const) {
    // The Codex thread is open when the loop begins, so each of the three rounds really changes
    // threads, and Claude Code is visited twice.
    await page.getByRole('button', { name: new RegExp(`Begin with ${agent}`) }).click();
    // The agent is awaited first, so that the model read next belongs to this thread and not to
    // the one just left.
    await page.getByRole('combobox', { name: 'Agent' }).getByText(agent).waitFor();
    await expect.poll(() => page.getByRole('combobox', { name: 'Model' }).textContent()).toMatch(name);
  }
  const kept = await page.evaluate(async () =>
    (await api.invoke('thread:listRecent')).map(({ settings }) => settings?.modelId),
  );
  // The stored settings are checked as well as the page. Sets ignore the order of the threads, and
  // if one model had overwritten the other, only one entry would be left.
  expect(new Set(kept)).toEqual(new Set(['gpt-5.5', 'haiku']));
});

test('a new thread takes an agent that is still there', async () => {
  using home = new TestHome();
  const { program, PATH } = installAgents(home);
  await using app = await RunningApp.start(home, {
    dialogAnswers: [[home.makeFolder('ledger-api')]],
    environment: { ...model.claudeEnvironment, PATH },
  });
  const { page } = app;
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  await choose(page, 'Agent', 'Claude Code');
  // Claude Code is removed while it is the chosen agent, so a new thread can't just take over the
  // last choice.
  rmSync(program);
  // Awaited, so that the app has looked for its agents again before the new thread picks one.
  await page.evaluate(() => api.invoke('providers:checkAll', true));
  await page.getByRole('button', { name: 'New thread', exact: true }).click();
  await expect.poll(() => page.getByRole('combobox', { name: 'Agent' }).textContent()).toContain('Codex CLI');
});

test('a sign-in from the settings counts at once, also for what already runs', async () => {
  using home = new TestHome();
  const codexHome = join(home.folder, '.codex');
  configureCodex(codexHome, model.url, { key: 'new-key' });
  // Takes the key away but leaves the rest of the configuration, so Codex starts signed out. The
  // login script below copies the key back.
  renameSync(join(codexHome, 'auth.json'), join(home.folder, 'key.json'));
  const folder = home.makeFolder('programs');
  // The maker's own page would ask the user; everything else is the real program.
  const script = `#!/bin/sh\nif [ "$*" = login ]; then cp "$HOME/key.json" "$HOME/.codex/auth.json"; echo "Signed in"; else exec "${join(programs, 'codex')}" "$@"; fi\n`;
  // The script acts by itself only when login is the sole argument. For the rest, exec puts the
  // real program in the place of the shell, so signals sent to the process reach it directly.
  writeFileSync(join(folder, 'codex'), script, { mode: 0o755 });
  const PATH = [folder, dirname(process.execPath), '/usr/bin', '/bin'].join(':');
  await using app = await RunningApp.start(home, {
    dialogAnswers: [[home.makeFolder('ledger-api')]],
    environment: { PATH },
  });
  const { page } = app;
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  await choose(page, 'Agent', 'Codex CLI');
  await choose(page, 'Model', SMALL_CODEX);
  // This turn has to fail for want of a key. It also leaves an agent that was started before the
  // sign-in, which the last part of the test relies on.
  await say(page, 'Are you there?');
  await page
    .getByText(/Codex sign-in .*Sign in/)
    .first()
    .waitFor();

  await page.keyboard.press('Control+,');
  await page.getByRole('button', { name: 'Harnesses' }).click();
  await page.getByRole('button', { name: 'Sign in: Codex CLI' }).click();
  const terminal = page.getByRole('dialog', { name: 'Sign in to Codex CLI' });
  await terminal.getByText('Done.').waitFor();
  await app.screenshot('signed-in');
  await terminal.getByRole('button', { name: 'Close' }).click();
  // The entry for OpenAI shows that the settings know of the sign-in before they are closed.
  await page.getByRole('button', { name: 'More for OpenAI' }).waitFor();
  await page.keyboard.press('Escape');

  model.script({ text: 'Here I am.' });
  await say(page, 'And now?');
  await conversationIn(page).getByText('Here I am.').waitFor();
  // The key did not exist for Codex when the app started, so its arrival here shows that the
  // sign-in counts without a restart.
  expect(model.lastRequest.headers.authorization).toBe('Bearer new-key');
});

/** Where the key of work comes from, how the second account is signed in, and who it is with. */
const ACCOUNTS = [
  {
    harnessId: 'codex',
    providerId: 'openai',
    modelId: 'gpt-5.5',
    variable: 'CODEX_HOME',
    // A function, because the table is built while the file loads and model gets its value only in
    // beforeAll. Reading model.url right here would throw.
    signIn: (folder: string, key: string) => configureCodex(folder, model.url, { key }),
    environment: () => ({}),
  },
  {
    harnessId: 'claude-code',
    providerId: 'anthropic',
    modelId: 'claude-sonnet-4-5',
    variable: 'CLAUDE_CONFIG_DIR',
    // Writes the credentials file as a finished sign-in would leave it. It expires 86,400,000 ms
    // from now, which is one day, so the token stays valid throughout the test.
    signIn(folder: string, key: string) {
      const credential = {
        accessToken: key,
        refreshToken: 'again',
        expiresAt: Date.now() + 86_400_000,
        scopes: ['user:inference', 'user:profile'],
        subscriptionType: 'max',
      };
      mkdirSync(folder, { recursive: true });
      writeFileSync(join(folder, '.credentials.json'), JSON.stringify({ claudeAiOauth: credential }), { mode: 0o600 });
    },
    // The first account of Claude Code takes its key from the environment. That of Codex takes it
    // from the .codex folder, so its row adds nothing here.
    environment: () => ({ ...model.claudeEnvironment, ANTHROPIC_AUTH_TOKEN: 'key-of-work' }),
  },
];

test.each(ACCOUNTS)(
  'two accounts of $harnessId work at once, each with its own key',
  async ({ harnessId, providerId, modelId, variable, signIn, environment }) => {
    using home = new TestHome();
    configureCodex(join(home.folder, '.codex'), model.url, { key: 'key-of-work' });
    await using app = await RunningApp.start(home, {
      dialogAnswers: [[home.makeFolder('ledger-api')]],
      environment: environment(),
    });
    const { page } = app;
    await page.getByRole('button', { name: /^Open a folder/ }).click();
    await page.getByRole('combobox', { name: 'Agent' }).waitFor();
    // Begins a login for a second account. The answer holds its id and the environment variables
    // that point the agent to the folder of this account.
    const login = await page.evaluate(async (harness) => {
      await api.invoke('providerAccounts:list', harness, true);
      return api.invoke('providerAccounts:beginLogin', harness);
    }, harnessId);
    // Only one argument can be passed to evaluate, so both values travel in an array.
    const isSignedIn = () =>
      page.evaluate(
        async ([harness, id]) => (await api.invoke('providerAccounts:getAuthStatus', harness!, undefined, id)).state,
        [harnessId, login.accountId],
      );
    // Beginning a login must not count as being signed in. Only the credentials written next may
    // change that.
    expect(await isSignedIn()).toBe('unauthenticated');
    // Takes the place of the person's own sign-in, with a key that differs from the first
    // account's so that the requests can be told apart.
    signIn(login.environment?.[variable] ?? '', 'key-of-home');
    await page.evaluate(
      ([id, provider]) => api.invoke('providerAccounts:finalizePending', id!, provider!, 'Home'),
      [login.accountId, providerId],
    );

    // Both turns start together and either may take the first step, so the two steps are alike.
    // The pace stretches the answers so that the turns overlap.
    model.script({ text: 'One moment', paceMs: 400 }, { text: 'One moment', paceMs: 400 });
    const accounts = await page.evaluate(
      async (chosen) => {
        // This function runs in the page and can't see the variables of the test, so they are
        // handed in as chosen.
        const [project] = await api.invoke('project:list');
        const list = await api.invoke('providerAccounts:list', chosen.harnessId);
        const threads = await Promise.all(
          list.map(async ({ id, label }) => {
            // The account id ties a thread to its account; the other settings are the same for
            // both.
            const settings = { ...chosen, accountId: id, permissionLevel: 'auto_review' as const };
            const thread = await api.invoke('thread:create', {
              projectId: project!.id,
              providerId: chosen.providerId,
              title: label,
              settings,
            });
            return { label, id: thread.id, settings };
          }),
        );
        // All threads exist before the first prompt is sent, so the turns begin at nearly the same
        // time.
        await Promise.all(
          threads.map(({ id, label, settings }) =>
            api.invoke('agent:sendPrompt', project!.id, id, settings, `I am ${label} of ${chosen.harnessId}`, []),
          ),
        );
        return list;
      },
      { harnessId, providerId, modelId },
    );
    // The account that was there from the start comes first and the new one second. The keys below
    // are expected in the same order.
    expect(accounts.map(({ containerKind }) => containerKind)).toEqual(['legacy-default', 'managed']);
    // Goes on trying as long as undefined comes back, that is until both accounts have sent their
    // words. Requests without tools are passed over, even if they hold the same text.
    const sent = await waitFor(() => {
      const found = accounts.map(({ label }) =>
        model.requests.find(({ text, tools }) => tools.length > 0 && text.includes(`I am ${label} of ${harnessId}`)),
      );
      return found.every((each) => each !== undefined) ? found : undefined;
    });
    expect(sent.map((each) => each?.headers.authorization)).toEqual(['Bearer key-of-work', 'Bearer key-of-home']);
    // Either request may come first, so only the distance counts: less than ten seconds.
    expect(Math.abs((sent[0]?.receivedAt ?? 0) - (sent[1]?.receivedAt ?? 0))).toBeLessThan(10_000);
  },
);
