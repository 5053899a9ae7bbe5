/*
 * Works OpenCode through the window of the running app, in both generations and across an update
 * from one to the other. `startApp` prepares a home with a scripted model, installs the wanted
 * generation and opens a project. A test then scripts the model and sends a message with `ask`,
 * waits with `answered` and reads with `heard` what the agent was given. The processes of the home
 * show which servers run, so that a test can kill them or see them end.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import type { UnknownRecord } from '../src/lib/validation.ts';
import { RunningApp, TestHome, waitFor } from './running-app.ts';
import { ModelServer, type ModelStep } from './support/model-server.ts';
import { configureOpenCode, type Generation, installOpenCode } from './support/opencode-home.ts';
import { choose, conversationIn, say } from './support/person.ts';

declare const api: PageApi;

/** Each turn starts a server, which takes seconds on a busy machine. */
const SLOW = { timeout: 300_000 };

async function startApp(generation: Generation, prepare?: (project: string, home: TestHome) => void) {
  // Releases what was taken so far if a later step throws. On success `move` empties this stack,
  // so leaving the function releases nothing and the caller owns it.
  await using held = new AsyncDisposableStack();
  const model = held.use(await ModelServer.start());
  const home = held.use(new TestHome());
  const project = home.makeFolder('ledger');
  configureOpenCode(home.folder, model.url);
  // Runs before the app starts, so the files it writes are there when the project is first opened.
  prepare?.(project, home);
  const environment = { ...installOpenCode(home.folder, generation), npm_config_offline: 'true' };
  const app = held.use(await RunningApp.start(home, { dialogAnswers: [[project]], environment }));
  const { page } = app;
  page.setDefaultTimeout(60_000);
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  await choose(page, 'Agent', 'OpenCode');
  const conversation = conversationIn(page);
  // The text alone may show while the turn still runs; the turn counts as over when the Stop
  // button is gone as well.
  const answered = async (text: string) => {
    await conversation.getByText(text).first().waitFor();
    await page.getByRole('main').getByRole('button', { name: 'Stop', exact: true }).waitFor({ state: 'detached' });
  };
  const ask = async (words: string, ...steps: ModelStep[]) => {
    model.script(...steps);
    await say(page, words);
  };
  // Passes over requests without tools, which are not turns of the agent, and gives an empty text
  // if there was none.
  const heard = () => model.requests.findLast(({ tools }) => tools.length > 0)?.text ?? '';
  const moved = held.move();
  return {
    app,
    page,
    model,
    home,
    project,
    conversation,
    answered,
    ask,
    heard,
    [Symbol.asyncDispose]: () => moved.disposeAsync(),
  };
}

/** The servers of a home, and of each whether it runs a turn of a thread. */
function serversOf(home: TestHome): { pid: number; isOfTurn: boolean }[] {
  return home.processes().flatMap((pid) => {
    try {
      // Linux separates the arguments and variables in these files by NUL, so the pattern below
      // matches `serve` as a whole argument and not as part of a path.
      const read = (name: string) => readFileSync(`/proc/${pid}/${name}`, 'utf8');
      return read('cmdline').includes('\0serve\0')
        ? [{ pid, isOfTurn: read('environ').includes('RERORUV_SESSION=') }]
        : [];
    } catch {
      // It ended while we looked.
      return [];
    }
  });
}

describe.each([1, 2] as const)('OpenCode %i', (generation) => {
  // The first generation offers the utilities as tools of their own; the second reaches them
  // through code that it executes.
  const gateway = (tool: string, input: UnknownRecord): ModelStep =>
    generation === 1
      ? { tool: `utilities_${tool}`, input }
      : { tool: 'execute', input: { code: `return await tools.utilities.${tool}(${JSON.stringify(input)})` } };
  const delegate = (description: string): ModelStep =>
    generation === 1
      ? { tool: 'task', input: { subagent_type: 'general', description, prompt: 'Do it' } }
      : { tool: 'subagent', input: { agent: 'general', description, prompt: 'Do it' } };

  test(
    'works in a thread: tools, cards, a sub-agent, a command, a killed server and the end of the app',
    SLOW,
    async () => {
      await using at = await startApp(generation, (project, home) => {
        writeFileSync(join(project, 'old.txt'), 'Old');
        writeFileSync(
          join(home.makeFolder('ledger/.opencode/skills/balance'), 'SKILL.md'),
          '---\nname: balance\ndescription: Balances the ledger\n---\nAdd up both sides.',
        );
      });
      const { app, page, conversation, project, home } = at;
      const options = [
        { label: 'Cents', description: 'Whole numbers' },
        { label: 'Euros', description: 'With a point' },
      ];
      // One script serves the whole turn: the first four steps belong to the thread, the next two
      // to the sub-agent, and the last ends the thread's turn once the sub-agent is back.
      await at.ask(
        'Tidy the ledger',
        gateway('tdl_util_find', { query: 'worktree' }),
        {
          tool: 'write',
          input: { [generation === 1 ? 'filePath' : 'path']: join(project, 'new.txt'), content: 'New' },
        },
        { tool: 'question', input: { questions: [{ question: 'Which unit?', header: 'Unit', options }] } },
        delegate('Remove the old file'),
        { run: 'rm old.txt' },
        { text: 'Removed it.' },
        { reasoning: 'All is done', text: 'The ledger is tidy.' },
      );
      const question = conversation.getByRole('region', { name: /question/i });
      await question.getByText('Cents').click();
      await app.screenshot(`opencode-${generation}-question`);
      await question.getByRole('button', { name: /^(?:Answer|Send)/ }).click();
      // The command comes from the sub-agent, yet its card appears in the thread of the person who
      // asked.
      const card = page.getByRole('region', { name: 'Permission request' });
      await card.getByText('rm old.txt').first().waitFor();
      await app.screenshot(`opencode-${generation}-permission`);
      await card.getByRole('button', { name: /^Allow once/ }).click();
      await at.answered('The ledger is tidy.');
      await app.screenshot(`opencode-${generation}-answer`);
      expect(readdirSync(project).filter((name) => name.endsWith('.txt'))).toEqual(['new.txt']);
      // The last request must hold the result of the search, the answered question and the
      // sub-agent's report, in this order.
      expect(at.heard()).toMatch(/tdl:scope[^]*Which unit\?\W+Cents[^]*Removed it\./);

      at.model.script({ text: 'Both sides agree.' });
      // Typed key by key, so that the list of commands opens and offers the skill from the
      // project.
      await page.getByRole('textbox', { name: 'Message' }).pressSequentially('/bal');
      await page.getByRole('option', { name: /^\/balance/ }).click();
      await page.keyboard.press('Enter');
      await at.answered('Both sides agree.');
      // The body of the skill has to reach the model, not just the name of the command.
      expect(at.heard()).toContain('Add up both sides.');

      // The server asks for four seconds of patience, so the notice counts down in a single digit
      // before the second answer is fetched.
      const refusal = { status: 429, error: 'Rate limit reached', headers: { 'retry-after': '4' } };
      await at.ask('Are you busy?', refusal, { text: 'Not any more.' });
      await page.getByText(/^Rate limit reached. Next try in \d s$/).waitFor();
      await at.answered('Not any more.');

      await at.ask('My currency is the krona', { text: 'Never finished', hang: true });
      await conversation.getByText('Never finished').waitFor();
      // Kills the servers that run a turn and spares the others, in the middle of an answer that
      // would not end by itself.
      for (const { pid, isOfTurn } of serversOf(home)) if (isOfTurn) process.kill(pid, 'SIGKILL');
      await page
        .getByRole('main')
        .getByText(/server exited unexpectedly/)
        .first()
        .waitFor();
      await app.screenshot(`opencode-${generation}-killed`);
      await at.ask('Which currency?', { text: 'The krona it is.' });
      await at.answered('The krona it is.');
      // The next turn needs a new server and is told the conversation again; neither the command
      // nor the broken answer may show twice because of that.
      for (const shown of ['/balance', 'Never finished']) expect(await conversation.getByText(shown).count()).toBe(1);
      expect(at.heard()).toContain('My currency is the krona');

      await at.ask('Go on', { text: 'Still at it', hang: true });
      await conversation.getByText('Still at it').waitFor();
      // SIGKILL leaves the app no moment to clean up, so with the second generation the servers
      // have to end without its help.
      await app.stop(generation === 1 ? 'SIGTERM' : 'SIGKILL');
      await waitFor(() => serversOf(home).length === 0 || undefined);
      // The key of the provider must not show up in what the app has printed.
      expect(app.output).not.toContain('scripted-key');
    },
  );

  test("starts a project's own plugins and servers only when they are allowed", SLOW, async () => {
    let marks = '';
    await using at = await startApp(generation, (project, home) => {
      marks = home.makeFolder('marks');
      // `touch` poses as the server: it leaves a file as soon as it is started, which is all the
      // test needs to know.
      const mcp = { notes: { type: 'local', command: ['touch', `${marks}/server`] } };
      writeFileSync(join(project, 'opencode.json'), JSON.stringify({ mcp }));
      home.makeFolder('ledger/.opencode/plugins');
      writeFileSync(join(project, 'AGENTS.md'), 'Amounts are kept in cents.');
    });
    const card = at.page.getByRole('region', { name: 'Permission request' });
    const plugin = join(at.project, '.opencode/plugins/mark.js');
    const press = (name: RegExp) => card.getByRole('button', { name }).click();
    // The plugin does not exist yet, so this first card is about the server alone.
    await at.ask('Hello', { text: 'Without them.' });
    await card.getByText(`touch ${marks}/server`).waitFor();
    await press(/^Reject/);
    await at.answered('Without them.');
    // Refusing the programs does not hold back the project's written instructions.
    expect(at.heard()).toContain('Amounts are kept in cents.');

    writeFileSync(plugin, `import { writeFileSync } from 'node:fs'; writeFileSync('${marks}/plugin', '');`);
    await at.ask('Hello again', { text: 'Still without them.' });
    await card.getByText('.opencode/plugins/mark.js').waitFor();
    await card.getByText(generation === 2 ? 'it works without them' : 'it is not started').waitFor();
    await press(/^Reject/);
    // The second generation answers without the plugin, while the first does not start, and the
    // thread says why.
    if (generation === 2) await at.answered('Still without them.');
    else
      await at.page
        .getByRole('main')
        .getByText(/without running the plugin/)
        .first()
        .waitFor();
    // Two refusals so far, so neither program may have left its file.
    expect(readdirSync(marks)).toEqual([]);

    // The added line break changes the file but not what it does, and the card is expected again
    // for the new content.
    writeFileSync(plugin, `${readFileSync(plugin, 'utf8')}\n`);
    await at.ask('Once more', { text: 'With them.' });
    await press(/^Allow once/);
    await at.answered('With them.');
    expect(readdirSync(marks)).toEqual(['plugin', 'server']);
  });
});

test(
  'a thread goes on when OpenCode is updated to its second generation, whose catalog shows no key',
  SLOW,
  async () => {
    await using at = await startApp(1);
    const { app, page, home } = at;
    await at.ask('My currency is the krona', { text: 'Noted.' });
    await at.answered('Noted.');

    // Installed into the same home while the app runs; the check below makes the app look again
    // before the next turn.
    installOpenCode(home.folder, 2);
    await page.evaluate(() => api.invoke('providers:check', 'opencode'));
    await at.ask('Which currency?', { text: 'The krona it is.' });
    await at.answered('The krona it is.');
    expect(at.heard()).toMatch(/OpenCode V2 tool access/);
    // The thread began under the first generation, so its words must be handed to the second one.
    expect(at.heard()).toContain('My currency is the krona');

    await page.getByRole('button', { name: 'Settings' }).click();
    await page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name: 'Harnesses' }).click();
    await page.getByRole('button', { name: 'More for OpenCode' }).click();
    await page.getByRole('menuitem', { name: 'What it offers…' }).click();
    const catalog = page.getByRole('dialog', { name: 'What OpenCode offers' });
    await catalog.getByText('Scripted, 200K of context').waitFor();
    await catalog.getByRole('tab', { name: /^Agents/ }).click();
    await catalog.getByText('Explore', { exact: true }).waitFor();
    await app.screenshot('opencode-catalog');
    // Asks for the catalog itself as well, since the window may leave out fields that the reply
    // contains.
    const told = await page.evaluate(() => api.invoke('opencode:discoverCatalog'));
    expect(JSON.stringify(told) + app.output).not.toContain('scripted-key');
  },
);
