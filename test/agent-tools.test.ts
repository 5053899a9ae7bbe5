/*
 * Drives the running app through its window while a scripted model decides which tools the agent
 * calls. A test hands `ask` a user message and the model's steps, works the cards that appear,
 * waits with `answered` and then searches `work.heard` for what the tools gave back. Ids and paths
 * are known only once a tool has answered, so steps that need them take functions or getters
 * instead of values. The tests of one agent share one app through `atWork` and differ by thread,
 * so settings, logs and installed utilities carry over from test to test, and their order matters.
 */
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { dailyLogRelativePath } from '../src/main/base/log-paths.ts';
import { processExists } from '../src/main/base/process-exists.ts';
import type { TestHome } from './running-app.ts';
import { AgentAtWork, type AgentName, AGENTS } from './support/agents-at-work.ts';
import { ProtectedToolServer } from './support/protected-tool-server.ts';

/**
 * Exists only inside the page, so it may be used only in functions that are handed to
 * `page.evaluate`.
 */
declare const api: PageApi;

/**
 * Has to stay well above the longest single wait, the 120 seconds in which the secret must vanish
 * from the disk.
 */
const LONG = { timeout: 240_000 };
/**
 * `GREETING` reaches the server only through its environment. The 'Welcome, Bob' that a later test
 * expects therefore shows that the environment was passed on, too.
 */
const GREETER = {
  kind: 'mcp',
  name: 'Greeter',
  description: 'Greets people by name',
  config: {
    transport: 'stdio',
    command: process.execPath,
    args: [join(import.meta.dirname, 'support/tool-server.ts')],
    environment: { GREETING: 'Welcome,' },
  },
};

function processFile(pid: number, name: string): string {
  try {
    return readFileSync(`/proc/${pid}/${name}`, 'utf8');
  } catch {
    // A process may end between being listed and being read. The empty text contains no program's
    // name, so `processesOf` leaves such a process out.
    return '';
  }
}

/**
 * Arguments in `cmdline` are separated by null characters, not blanks, so `program` has to lie
 * within a single argument to be found.
 */
const processesOf = (home: TestHome, program: string): number[] =>
  home.processes().filter((pid) => processFile(pid, 'cmdline').includes(program));

/** Posts as the gateway's script of the running turn would; undefined for an agent that has none. */
function callerOf(home: TestHome): (() => Promise<number>) | undefined {
  // With several such scripts the first one counts.
  const [script] = processesOf(home, 'gateway-script');
  if (script === undefined) return undefined;
  // Entries in `environ` end with a null character, so the value runs up to the next one and may
  // itself contain blanks or equals signs.
  const variable = (name: string) =>
    new RegExp(`RERORUV_UTILITY_BRIDGE_${name}=([^\0]+)`).exec(processFile(script, 'environ'))?.[1];
  // The token stands either in the environment or in a file that the environment names. It is read
  // now, not when posting, so that the returned function still works after the script has ended
  // and its `environ` is gone.
  const token = variable('TOKEN') ?? readFileSync(variable('TOKEN_FILE') ?? '', 'utf8');
  const url = `${variable('URL')}/process/list`;
  return async () =>
    (await fetch(url, { method: 'POST', headers: { authorization: `Bearer ${token}` }, body: '{}' })).status;
}

/**
 * Searches a folder and its subfolders for files with this text, and returns their paths. The
 * comparison is on bytes, so databases and other binary files are searched as well.
 */
function filesHolding(folder: string, text: string): string[] {
  // The first pattern matches anywhere in a name, the second only the whole name: `locks` is
  // passed over, `locks.json` is not.
  const entries = readdirSync(folder, { withFileTypes: true }).filter(
    ({ name }) => !/browser-profile|^locks$/.test(name),
  );
  // The app still runs and may remove files after they were listed, hence the look whether each
  // path is still there. Links and sockets are neither directory nor file here, so they are not
  // followed or read.
  return entries
    .map((entry) => ({ entry, path: join(folder, entry.name) }))
    .filter(({ path }) => existsSync(path))
    .flatMap(({ entry, path }) =>
      entry.isDirectory()
        ? filesHolding(path, text)
        : entry.isFile() && readFileSync(path).includes(text)
          ? [path]
          : [],
    );
}

/**
 * An app is entered once it has started and stays until the end of the file, where it is disposed
 * of. A start that fails leaves no entry, so the next test with that agent tries again.
 */
const atWork = new Map<AgentName, AgentAtWork>();
afterAll(async () => {
  for (const work of atWork.values()) await work[Symbol.asyncDispose]();
});

/** A new thread in the app that all tests with this agent share. */
async function newThreadOf(agent: AgentName): Promise<AgentAtWork> {
  const known = atWork.get(agent);
  const work = known ?? (await AgentAtWork.start(agent));
  atWork.set(agent, work);
  // An app that has just started is used as it is; only a known one needs a new thread.
  if (!known) return work;
  await work.page.keyboard.press('Control+n');
  // Without this wait, an answer still on show from the previous thread could satisfy what the
  // next test waits for.
  await expect.poll(() => work.conversation.getByRole('article').count()).toBe(0);
  return work;
}

test.for(AGENTS)('%s finds, activates and calls the file server that the user added', LONG, async (agent) => {
  const work = await newThreadOf(agent);
  const { page, home, conversation } = work;
  const archive = home.makeFolder('archive');
  writeFileSync(join(archive, 'note.txt'), 'The key is under the mat');

  await page.keyboard.press('Control+,');
  await page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name: 'Utilities' }).click();
  await page.getByRole('button', { name: /^Add/ }).first().click();
  const dialog = page.getByRole('dialog');
  await dialog.getByLabel('Name', { exact: true }).fill('Archive');
  await dialog.getByLabel('Command').fill(`mcp-server-filesystem ${archive}`);
  await dialog.getByRole('button', { name: /^Test/ }).click();
  // The pattern leaves the number of tools open but demands that the server really answered before
  // it is added.
  await dialog.getByText(/^It answers, and has \d+ tools/).waitFor();
  await dialog.getByRole('button', { name: 'Add it' }).click();
  await dialog.waitFor({ state: 'detached' });
  await page.keyboard.press('Escape');

  // A function, because the id is heard only in the answer to `tdl_util_find`. Called earlier, it
  // would give undefined.
  const found = () => ({ utility_id: /"id":"([^"]+)","name":"Archive"/.exec(work.heard)?.[1] });
  const read = work.call('tdl_util_use', () => ({
    ...found(),
    operation: 'read_text_file',
    input: { path: join(archive, 'note.txt') },
  }));
  // What was seen while the turn ran. After its end the processes are gone and can't be asked any
  // more.
  const during: { servers?: number[]; post?: () => Promise<number>; status?: Promise<number> } = {};
  await work.ask(
    'Where is the key?',
    work.call('tdl_util_find', { query: 'filesystem' }),
    work.call('tdl_util_init', found),
    read,
    {
      delayMs: 200,
      // A getter, so that it runs when the model is about to answer: the tools have been called by
      // then, but the turn is still going on. `??=` keeps the first findings if the text is read
      // again. An empty list of servers counts as a finding, too.
      get text() {
        during.servers ??= processesOf(home, 'mcp-server-filesystem');
        during.post ??= callerOf(home);
        during.status ??= during.post?.();
        return 'It is under the mat.';
      },
      paceMs: 100,
    },
  );
  await work.answered('It is under the mat.');
  await work.app.screenshot(`agent-tools-${agent}`);
  expect(work.heard).toContain('list_directory');
  expect(work.heard).toContain('The key is under the mat');
  expect((await conversation.locator('.tool summary').allInnerTexts()).join(' ').replace(/\s+/g, ' ')).toMatch(
    /Looked for a utility: filesystem .*Loaded Archive .*Used Archive: read text file/,
  );
  // One process, although both init and use needed the server.
  expect(during.servers).toHaveLength(1);
  await expect.poll(() => during.servers?.filter(processExists)).toEqual([]);
  // The same call with the same token is made twice: it gets 200 during the turn and 404 after it,
  // so the token ends with its turn. The two agents left out here are not checked for this.
  if (agent !== 'Codex CLI' && agent !== 'TDL Pi')
    expect([await during.status, await during.post?.()]).toEqual([200, 404]);

  // The next turn has a token of its own, and the server in the thread's bank.
  writeFileSync(join(archive, 'note.txt'), 'The key is in the shed');
  // Neither find nor init comes before the call this time. The note was rewritten just before, so
  // the new words can't stem from the first reading.
  await work.ask('And now?', read, { text: 'It has moved.' });
  await work.answered('It has moved.');
  expect(work.heard).toContain('The key is in the shed');
});

test.for(['Claude Code', 'Codex CLI'] as const)(
  'a secret reaches a command of %s and nothing else',
  LONG,
  async (agent) => {
    const work = await newThreadOf(agent);
    const secret = 'sesame-4711-open';
    // Empty until the tool has answered, since the path is taken from that answer.
    const path = () => /"secret_path":"([^"]+)"/.exec(work.heard)?.[1] ?? '';
    let mode = 0;
    await work.ask(
      'Deploy it',
      work.call('tdl_ask_secret', {
        secrets: [{ title: 'Deploy key', environment_variable: 'DEPLOY_KEY' }],
        apply_environment: true,
      }),
      {
        // Runs when the model's second step is due, by which time the secret is saved and its path
        // known. JavaScript fills in `path()`, while the escaped `\${#DEPLOY_KEY}` is left for the
        // shell, which replaces it with the variable's length. The command prints lengths only, so
        // the test itself doesn't carry the secret into the conversation.
        get run() {
          // The mask drops the bits for the kind of file: 0o100600 becomes 0o600. It has to be
          // read here because the file is removed later.
          mode = statSync(path()).mode & 0o777;
          return `echo "length $(wc -c < ${path()}) and \${#DEPLOY_KEY}"`;
        },
      },
      { text: 'It is deployed.' },
    );
    await work.conversation.getByLabel('DEPLOY_KEY').fill(secret);
    await work.app.screenshot('agent-tools-secret');
    await work.conversation.getByRole('button', { name: 'Save secret' }).click();
    const allow = work.card('Permission request').getByRole('button', { name: /^Allow once/ });
    // Whether the command needs permission is left open, so the wait ends with whichever comes
    // first, the card or the answer.
    await allow.or(work.conversation.getByText('It is deployed.')).waitFor();
    if (await allow.isVisible()) await allow.click();
    await work.answered('It is deployed.');
    // The secret has 16 characters, so this reads 'length 16 and 16'. A line break added to the
    // file would make the first number 17.
    expect(work.heard).toContain(`length ${secret.length} and ${secret.length}`);
    expect(mode).toBe(0o600);
    await expect.poll(() => existsSync(path())).toBe(false);

    // Whoever uses the machine sees the command lines of all programs.
    const seen = `echo "still \${#DEPLOY_KEY}"; tr '\\0' ' ' < /proc/$$/cmdline`;
    // The shell prints its own command line into the conversation. Had the secret been put there,
    // it would turn up in the model's requests, which are searched below.
    await work.ask('Do it again', { run: seen }, { text: 'It is deployed again.' });
    await work.answered('It is deployed again.');
    expect(work.heard).toContain(`still ${secret.length}`);
    expect(work.model.requests.filter(({ text }) => text.includes(secret))).toEqual([]);
    // A program that waits for the next message has it ready for its commands, and is given up after 80 seconds.
    await expect.poll(() => filesHolding(work.home.folder, secret), { timeout: 120_000 }).toEqual([]);
  },
);

test("two threads of one added agent never call with each other's token", LONG, async () => {
  const work = await newThreadOf('Added agent');
  const { page } = work;
  const search = async (query: string) => {
    await work.ask(`Look for ${query}`, work.call('tdl_util_find', { query }), { text: `I looked for ${query}.` });
    await work.answered(`I looked for ${query}.`);
  };
  // One thread looks for apples, a second for pears, and then the first for plums. Going back is
  // what would reveal a thread that kept using the other's token.
  await search('apples');
  await page.keyboard.press('Control+n');
  await page.getByText('I looked for apples.').waitFor({ state: 'detached' });
  await search('pears');
  // `nth` counts from zero, so this is the second entry with such a title. The wait for the apples
  // afterwards confirms that it is the right thread.
  await page
    .getByRole('navigation')
    .getByText(/^(?:Where is the key\?|Look for apples|Look for pears|Side answer)$/)
    .nth(1)
    .click();
  await page.getByText('I looked for apples.').waitFor();
  await search('plums');
  const log = readFileSync(join(work.home.configRoot, dailyLogRelativePath('utility-events.jsonl')), 'utf8');
  // Earlier tests with this agent may have logged searches as well, so only the last three count.
  const threads = [...log.matchAll(/"threadId":"([^"]+)","query"/g)].map(([, id]) => id).slice(-3);
  // Ids differ from run to run, so each is compared with the first: same, other, same.
  expect(threads.map((id) => id === threads[0])).toEqual([true, false, true]);
});

test('a server that an agent starts shows under Tasks, and a destructive command asks first', LONG, async () => {
  const work = await newThreadOf('Claude Code');
  const { page, folder, home } = work;
  // Port 0 lets the system pick a free one, so the number shown under Tasks can't be known
  // beforehand.
  writeFileSync(join(folder, 'serve.js'), 'require("node:http").createServer().listen(0, "127.0.0.1")');
  writeFileSync(join(home.makeFolder('ledger-api/notes'), 'a.txt'), 'Keep me');
  // Requests without tools are not steps of the agent and would upset the count.
  const turns = () => work.model.requests.filter(({ tools }) => tools.length > 0).length;
  const before = turns();
  await work.ask(
    'Start the server',
    work.call('tdl_process_list'),
    { run: 'rm -rf notes' },
    work.call('tdl_process_start', { command: 'rm -rf notes' }),
    work.call('tdl_process_start', { command: `${process.execPath} serve.js`, label: 'Dev server' }),
    { text: 'It runs.' },
  );
  const card = work.card('Permission request');
  const cards: string[] = [];
  // The first request is answered with the process list, the second with `rm -rf notes` as a
  // command and the third with the same through `tdl_process_start`. Waiting for the count keeps
  // the card of the second from being taken for that of the third.
  for (const asked of [2, 3]) {
    await expect.poll(() => turns() - before).toBe(asked);
    await card.getByRole('button', { name: 'Say what to do instead' }).waitFor();
    // Cut off up to the end of its line, so that the two cards can be compared: both ways to the
    // same command have to ask alike.
    cards.push((await card.innerText()).replace(/Rejected .*/, ''));
    await work.app.screenshot('agent-tools-process-card');
    await card.getByRole('button', { name: 'Say what to do instead' }).click();
    // The number tells the two refusals apart: 'Keep the notes 3' in what was heard belongs to
    // `tdl_process_start`.
    await card.getByRole('textbox').fill(`Keep the notes ${asked}`);
    await page.keyboard.press('Enter');
  }
  await work.answered('It runs.');
  expect(cards[1]).toBe(cards[0]);
  expect(work.heard).toContain('The user rejected this action. Keep the notes 3');
  expect(work.heard).toContain('{"processes":[]}');
  expect(existsSync(join(folder, 'notes/a.txt'))).toBe(true);

  await page.keyboard.press('Control+k');
  await page.getByRole('option').first().waitFor();
  await page.keyboard.type('running processes');
  await page.getByRole('option', { name: /running processes/ }).click();
  const own = page.getByRole('region', { name: 'Started in this thread' });
  await own.getByText(/port \d+/).waitFor();
  await work.app.screenshot('agent-tools-tasks');
  await own.getByRole('button', { name: 'Stop Dev server' }).click();
  await own.getByText('Nothing that this thread started runs now.').waitFor();
  // No polling here: once the window says that nothing runs, the process has to be gone.
  expect(processesOf(home, 'serve.js')).toEqual([]);
});

test('a utility is installed on a yes or after the tag, and works in the same turn', LONG, async () => {
  const work = await newThreadOf('Codex CLI');
  const { page } = work;
  // The first test added Archive.
  const installed = async () =>
    (await page.evaluate(() => api.invoke('utilities:list')))
      .filter(({ appOwned, name }) => !appOwned && name !== 'Archive')
      .map(({ name }) => name);
  const bundle = { name: 'Greeter', utilities: [{ definition: GREETER }] };
  // The reason contains the tag on purpose. Written by the agent and not by the user, it grants
  // nothing: `manage` follows in the same turn and is refused.
  const suggest = work.call('tdl_util_suggest', { reason: 'It knows how to greet @tdl-utility users.', bundle });
  const manage = work.call('tdl_util_use', {
    utility_id: 'tdl:gateway',
    operation: 'call',
    input: {
      tool: 'tdl_util_manage',
      arguments: {
        action: 'install_bundle',
        bundle: {
          name: 'Manners',
          entries: [{ type: 'skill', name: 'Manners', config: { instructions: 'Say please.' } }],
        },
      },
    },
  });
  const card = work.card('Suggested capability');
  await work.ask('Greet Bob', suggest, manage, { text: 'Then not.' });
  await card.waitFor();
  // Who can't see what would be installed hears it.
  await page.getByRole('region', { description: /It knows how to greet.*Greeter/s }).waitFor();
  await work.app.screenshot('agent-tools-suggestion');
  await card.getByRole('button', { name: 'Not now' }).click();
  await work.answered('Then not.');
  expect(work.heard).toContain('Tool is not granted to this turn');
  expect(await installed()).toEqual([]);

  // The id is given out on installing, so the batch below is put together only when its step is
  // due.
  const id = () => /"installed":\[\{"id":"([^"]+)"/.exec(work.heard)?.[1];
  const calls = () => [
    { tool: 'tdl_util_init', arguments: { utility_id: id() } },
    { utility_id: id(), operation: 'greet', input: { who: 'Bob' } },
  ];
  await work.ask(
    'Do greet Bob',
    suggest,
    work.call('tdl_util_use', () => ({ utility_id: 'tdl:gateway', operation: 'batch', input: { calls: calls() } })),
    { text: 'Bob is greeted.' },
  );
  await card.getByRole('button', { name: 'Install in Reroruv' }).click();
  await work
    .card('Permission request')
    .getByRole('button', { name: /^Allow once/ })
    .click();
  await work.answered('Bob is greeted.');
  expect(work.heard).toContain('Welcome, Bob');

  // The message is typed by hand this time instead of going through `ask`, so the model's steps
  // have to be set before it is sent.
  work.model.script(manage, { text: 'I have manners now.' });
  await page.getByRole('textbox', { name: 'Message' }).pressSequentially('Learn manners @tdl');
  await page.getByRole('option', { name: /@tdl-hey/ }).waitFor();
  await work.app.screenshot('agent-tools-tags');
  await page.getByRole('option', { name: /@tdl-utility/ }).click();
  await page.keyboard.press('Enter');
  await work.answered('I have manners now.');
  expect(await installed()).toEqual(['Greeter', 'Manners']);
});

test('a server that demands a sign-in raises a card, and the call goes on afterwards', LONG, async () => {
  // `await using` stops the server when the test ends, also when it fails.
  await using server = await ProtectedToolServer.start();
  const work = await newThreadOf('Claude Code');
  const { page } = work;
  // The function runs in the page and can't see the test's variables, so the address is passed in
  // as an argument.
  const [tracker] = await page.evaluate((url) => {
    // Instead of opening a window, the page notes the address on its body, where the test can read
    // it. The result is null, as for a window that did not open.
    window.open = (address) => ((document.body.dataset['opened'] = String(address)), null);
    const definition = { kind: 'mcp', name: 'Tracker', description: '', config: { transport: 'http', url } } as const;
    return api.invoke('utilities:installBundle', { name: 'Tracker', utilities: [{ definition }] });
  }, server.url);
  await work.ask(
    'What broke?',
    work.call('tdl_util_init', { utility_id: tracker?.id }),
    work.call('tdl_util_use', { utility_id: tracker?.id, operation: 'list_errors' }),
    { text: 'I have read the errors.' },
  );
  await work.card('Sign-in').waitFor();
  await work.app.screenshot('agent-tools-sign-in');
  await work.card('Sign-in').getByRole('button', { name: 'Sign in' }).click();
  // The user's browser, which is signed in already.
  await fetch((await page.locator('body[data-opened]').getAttribute('data-opened')) ?? '');
  // The picture is taken whether or not the answer comes, and a failure is still passed on.
  await work.answered('I have read the errors.').finally(() => work.app.screenshot('agent-tools-signed-in'));
  expect(work.heard).toContain('The errors of the last day');
  expect(work.heard).toContain('TypeError in checkout');
});

test('an agent is held to what was asked, and its work stays in the conversation', LONG, async () => {
  const work = await newThreadOf('Claude Code');
  const { page, folder, conversation } = work;
  const use = (utility_id: string, operation: string, input: object) =>
    work.call('tdl_util_use', { utility_id, operation, input });
  writeFileSync(
    join(folder, 'logo.svg'),
    '<svg xmlns="http://www.w3.org/2000/svg" width="240" height="60"><text y="40" font-size="32" fill="var(--ink)">Ledger</text></svg>',
  );
  writeFileSync(join(folder, 'guide.md'), 'Leave room around it.');
  // The first text would normally end the turn. The steps after it are reached only because the
  // app asks the agent to go on, with the sentence that is looked for below. The next message does
  // the same with a claim that a tool is missing.
  await work.ask(
    'Design a logo for the ledger',
    { text: 'Imagine a wordmark.' },
    use('tdl:artifact', 'render', { path: 'logo.svg' }),
    use('tdl:cite-report', 'cite_report', { paths: ['guide.md', 'missing.md'] }),
    { text: 'There it is.' },
  );
  await work.answered('There it is.');
  expect(work.heard).toContain('This turn asked for a logo and no artifact was rendered');
  // Of the two paths only `guide.md` was written, so one is cited and the other is reported as
  // missing.
  expect(work.heard).toMatch(/"cited":1,"missing":\["missing.md"\]/);

  await work.ask(
    'Give the work a scope of its own',
    { text: 'A scope tool is not available in this session.' },
    work.call('tdl_util_init', { utility_id: 'tdl:scope' }),
    use('tdl:scope', 'list', {}),
    { text: 'There is one scope so far.' },
  );
  await work.answered('There is one scope so far.');
  expect(work.heard).toContain('Your previous answer concluded that a capability is unavailable');
  expect(work.heard).toMatch(/"kind":"project","path":"[^"]*ledger-api"/);

  // The wait has to begin before the reload, or the event could pass unnoticed. What shows
  // afterwards must come from what was stored, not from the state of the old page.
  await Promise.all([page.waitForEvent('load'), page.evaluate(() => location.reload())]);
  await conversation.frameLocator('iframe').getByText('Ledger').waitFor();
  await expect.poll(() => conversation.locator('.shown-file').allInnerTexts()).toEqual(['guide.md']);
  await work.app.screenshot('agent-tools-work');
});
