/*
 * Starts the app twice in one home and checks what the second run makes of a first that was
 * frozen, killed, closed in a turn or cut off from its connection. The first run sits in an inner
 * block whose end disposes of it before the second starts, so what the second shows comes from
 * what was left in the home. One model server answers for the whole file, and a test scripts its
 * replies before the step that lets the agent ask for them.
 */
import { once } from 'node:events';
import { existsSync, globSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { RunningApp, TestHome, waitFor } from './running-app.ts';
import { ModelServer } from './support/model-server.ts';
import { choose, conversationIn, say } from './support/person.ts';

let model: ModelServer;
beforeAll(async () => {
  model = await ModelServer.start();
});
afterAll(() => model[Symbol.asyncDispose]());

/**
 * The folder dialog is answered in advance, so the click opens `ledger-api` at once. `changes` is
 * spread last and wins over the model's own environment, which lets a test send the agent to
 * another address. With Full Access a scripted command runs without a permission card to answer.
 */
async function startWithProject(home: TestHome, changes: Record<string, string> = {}): Promise<RunningApp> {
  const app = await RunningApp.start(home, {
    dialogAnswers: [[home.makeFolder('ledger-api')]],
    environment: { ...model.claudeEnvironment, ...changes },
  });
  const { page } = app;
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  await choose(page, 'Agent', 'Claude Code');
  await choose(page, 'Permissions', 'Full Access');
  return app;
}

/** The command lines of all that runs in the home, the app and its window included. */
function processesIn({ folder }: TestHome): string[] {
  return readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .flatMap((pid) => {
      // Reading `environ` also throws for a process of another user, which then counts as not
      // belonging to the home.
      try {
        // The entries are separated by NUL and compared whole, so a home `/tmp/a` does not match a
        // process with `HOME=/tmp/ab`. Children inherit the variable, so even one that has
        // detached itself from the app is found.
        const belongs = readFileSync(`/proc/${pid}/environ`, 'utf8').split('\0').includes(`HOME=${folder}`);
        return belongs ? [readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ')] : [];
      } catch {
        // It ended while we looked.
        return [];
      }
    })
    .filter(Boolean);
}

/** Those that the window's page has written. */
const isInFileOf = (profile: string, text: string): boolean =>
  globSync('Default/File System/**', { cwd: profile, withFileTypes: true }).some(
    (entry) => entry.isFile() && readFileSync(join(entry.parentPath, entry.name), 'utf8').includes(text),
  );

test('what was sent and typed while the app hung is back in the composer, though everything was killed at once', async () => {
  const TYPED = ['Why are the totals off?', 'And the taxes?', 'Call the bank'];
  using home = new TestHome();
  const options = { dialogAnswers: [[home.makeFolder('project')]], environment: model.claudeEnvironment };
  const composerOf = ({ page }: RunningApp) => page.getByRole('textbox', { name: 'Message' });
  const noteOf = ({ page }: RunningApp) => page.getByRole('textbox', { name: 'Text', exact: true });
  {
    await using app = await RunningApp.start(home, options);
    await app.page.getByRole('button', { name: /^Open a folder/ }).click();
    await choose(app.page, 'Agent', 'Claude Code');
    await composerOf(app).fill('Why are');
    await app.page.getByText('Draft').waitFor();
    await app.page.getByRole('button', { name: 'New sticky note' }).click();
    await noteOf(app).waitFor();
    // The next start opens it again.
    const windowState = join(home.configRoot, 'window-state/window-state.json');
    await expect.poll(() => readFileSync(windowState, 'utf8')).toContain('threadId');
    // SIGSTOP cannot be caught: from here on `app.process` stores nothing, while the page still
    // takes input. What is typed below can come back only through what the page itself writes.
    // That is why the window state had to name the thread before this line.
    app.process.kill('SIGSTOP');
    await noteOf(app).fill('Call the bank');
    await app.page.keyboard.press('Escape');
    await say(app.page, 'Why are the totals off?');
    await conversationIn(app.page).getByText('Why are the totals off?').first().waitFor();
    await composerOf(app).fill('And the taxes?');
    // Killing before all three texts are on disk would make the outcome a matter of timing.
    for (const text of TYPED) await waitFor(() => isInFileOf(home.profile, text) || undefined);
    home.endProcesses();
  }
  await using app = await RunningApp.start(home, options);
  // The message sent to the frozen app comes first, then the unsent text after a blank line. The
  // third text belongs to the note.
  await expect.poll(() => composerOf(app).inputValue()).toBe('Why are the totals off?\n\nAnd the taxes?');
  await app.page.getByRole('button', { name: 'New note' }).click();
  await expect.poll(() => noteOf(app).inputValue()).toBe('Call the bank');
  // Once the texts are back, the page's own files have to let go of them.
  for (const text of TYPED) await waitFor(() => !isInFileOf(home.profile, text) || undefined);
});

test('an agent whose app was killed goes on after the next start, and nothing of the old run stays', async () => {
  using home = new TestHome();
  {
    await using app = await startWithProject(home);
    // `setsid -f` puts `sleep` into a session of its own, so it does not end with the shell that
    // started it. The second reply hangs, which keeps the turn unfinished when the kill comes.
    model.script(
      { text: 'First a server.', run: 'setsid -f sleep 3600' },
      { text: 'It runs, and next I will', hang: true },
    );
    await say(app.page, 'Start the server and test it');
    await conversationIn(app.page).getByText('It runs, and next I will').waitFor();
    // Without this check the opposite one after the restart would also pass if `sleep` had never
    // started.
    expect(processesIn(home)).toContainEqual(expect.stringContaining('sleep 3600'));
    await app.stop('SIGKILL');
  }
  // Scripted before the start, because the turn goes on without a click.
  model.script({ text: 'test it. All is well.' });
  await using app = await RunningApp.start(home, { environment: model.claudeEnvironment });
  const conversation = conversationIn(app.page);
  await conversation.getByText('test it. All is well.').waitFor();
  const words = await conversation.innerText();
  for (const text of [
    'Start the server and test it',
    'First a server.',
    'It runs, and next I will',
    'Reroruv ended before the agent had finished.',
  ]) {
    // Splitting at a text that occurs once gives two pieces; one piece would mean it was lost,
    // three that the resumed turn repeated it.
    expect(words.split(text), text).toHaveLength(2);
  }
  expect(model.lastRequest.text).toContain('Start the server and test it');
  await app.screenshot('resumed-after-kill');
  expect(processesIn(home)).not.toContainEqual(expect.stringContaining('sleep 3600'));
  expect(await app.stop()).toBe(0);
  await waitFor(() => processesIn(home).length === 0 || undefined);
});

// Unlike after a kill, an orderly stop leaves the turn at rest: the next run shows a notice, and
// the reply comes after the click on Continue.
test('a turn that was closed with the app waits until its user wants it to go on', async () => {
  using home = new TestHome();
  {
    await using app = await startWithProject(home);
    model.script({ text: 'Once upon a time', hang: true });
    await say(app.page, 'Tell me a story');
    await conversationIn(app.page).getByText('Once upon a time').waitFor();
    expect(await app.stop()).toBe(0);
  }
  await using app = await RunningApp.start(home, { environment: model.claudeEnvironment });
  await app.page.getByText('Reroruv was closed while this turn was running.').first().waitFor();
  await app.screenshot('closed-in-a-turn');
  model.script({ text: 'there was a ledger.' });
  await app.page.getByRole('button', { name: 'Continue' }).click();
  await conversationIn(app.page).getByText('there was a ledger.').waitFor();
  expect(model.lastRequest.text).toContain('Tell me a story');
});

test('a turn that lost its connection goes on when that is back, also in the next run of the app', async () => {
  using home = new TestHome();
  const { port } = new URL(model.url);
  // A relay between the agent and the model server. It looks for the mark file at each new
  // connection, so creating or removing that file takes the line down or brings it back without
  // touching either end.
  const road = createServer((socket) => {
    if (existsSync(home.offlineMark)) return socket.destroy();
    socket.pipe(connect(Number(port), '127.0.0.1')).pipe(socket);
  }).listen(0, '127.0.0.1');
  await once(road, 'listening');
  const address = road.address();
  // `address()` may also give a string or null, so this narrows the type before the port is read.
  if (typeof address !== 'object' || !address) throw new Error('No port');
  const environment = { ...model.claudeEnvironment, ANTHROPIC_BASE_URL: `http://127.0.0.1:${address.port}` };
  writeFileSync(home.offlineMark, '');
  {
    await using app = await startWithProject(home, environment);
    await say(app.page, 'Add up the totals');
    await app.page.getByText('The turn waits until it is back.').first().waitFor();
    await app.screenshot('waits-for-connection');
    expect(await app.stop()).toBe(0);
  }
  // The same environment again: the relay still listens on the port that the system chose for it.
  await using app = await RunningApp.start(home, { environment });
  await app.page.getByText('The turn waits until it is back.').first().waitFor();
  // The reply must be ready before the mark goes, since the turn then continues by itself.
  model.script({ text: 'The totals are right.' });
  rmSync(home.offlineMark);
  await conversationIn(app.page).getByText('The totals are right.').waitFor();
  road.close();
});
