/*
 * Runs the request handling of editors against real child processes, and checks the edits,
 * snippets and server definitions it builds on directly. A small server script is written into a
 * fresh folder for each test, and its argument decides whether it behaves, hangs, dies or floods.
 * One helper turns such habits into definitions, another plays the editor's side: it matches
 * posted messages to the promises of its questions and keeps the ids of running server processes.
 * Most process tests therefore end by closing the editor and waiting until none is left.
 */
import { existsSync, readFileSync } from 'node:fs';
import { mkdtemp, mkdir, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { DEFAULT_IDE_LANGUAGE_SERVERS, validateIdeLanguageServers } from '../../lib/language-servers.ts';
import type { IdeLanguageServer } from '../../lib/types/app-config.ts';
import type { IdeAnswer, IdeRequest } from '../../lib/types/ide.ts';
import { processExists } from '../base/process-exists.ts';
import { IdeRequests } from './ide-requests.ts';
import type { IdeWorkerMessage } from './ide-service.ts';
import { selectDefinitions } from './language-sessions.ts';
import { plainSnippet } from './markup.ts';
import { applyTextEdits } from './text-edits.ts';

/**
 * A server whose habits are its argument. It answers with what it was told, in pieces that cut headers and characters.
 */
const STAND_IN = String.raw`
const habit = process.argv[2];
const told = [];
let buffer = Buffer.alloc(0);
const send = (message) => {
  const body = Buffer.from(JSON.stringify({ jsonrpc: '2.0', ...message }));
  const frame = Buffer.concat([Buffer.from('content-length: ' + body.length + '\r\n\r\n'), body]);
  for (let at = 0; at < frame.length; at += 1000) process.stdout.write(frame.subarray(at, at + 1000));
};
if (habit === 'flood') setInterval(() => process.stdout.write(Buffer.alloc(1 << 20, 'x')), 1);
if (habit === 'dies') { console.error('No licence'); process.exit(3); }
const range = (line, from, to) => ({ start: { line, character: from }, end: { line, character: to } });
const ANSWERS = {
  initialize: () => ({ capabilities: { textDocumentSync: 2, completionProvider: {}, codeActionProvider: {}, definitionProvider: true, referencesProvider: true } }),
  'textDocument/completion': ({ position }) => ({
    items: [
      ...Array.from({ length: 6000 }, (_, index) => ({ label: 'other' + index })),
      { label: 'grüße 👋', insertTextFormat: 2, textEdit: { range: range(position.line, 0, position.character), newText: 'gr\${1:uss}()$0' } },
    ],
  }),
  'textDocument/definition': () => [{ uri: process.argv[3], range: range(2, 4, 5) }, { uri: 'file:///etc/hosts', range: range(0, 0, 0) }],
  'textDocument/references': () => [
    ...Array.from({ length: 300 }, (_, line) => ({ uri: 'file:///etc/hosts', range: range(line, 0, 0) })),
    ...Array.from({ length: 300 }, (_, line) => ({ uri: process.argv[3], range: range(line, 0, 0) })),
  ],
  'textDocument/codeAction': () => [{ title: 'Told', command: { command: 'told' } }, { title: 'Told' }, { title: 'Move', kind: 'refactor.move.newFile' }],
};
process.stdin.on('data', (chunk) => {
  buffer = Buffer.concat([buffer, chunk]);
  for (;;) {
    const end = buffer.indexOf('\r\n\r\n');
    const length = Number(/\d+/.exec(buffer.toString('latin1', 0, end))?.[0]);
    if (end < 0 || buffer.length < end + 4 + length) return;
    const { id, method, params } = JSON.parse(buffer.subarray(end + 4, end + 4 + length));
    buffer = buffer.subarray(end + 4 + length);
    if (habit === 'leaves' && method === 'textDocument/didOpen') process.exit(4);
    if (method?.startsWith('textDocument/did')) told.push(method.slice(13) + (params.contentChanges?.[0].range ? ' ' + JSON.stringify(params.contentChanges[0].range.end) : ''));
    if (id === undefined || !method || habit === 'hangs') continue;
    if (method === 'workspace/executeCommand')
      send({ id: 'edit', method: 'workspace/applyEdit', params: { edit: { changes: {
        [process.argv[3]]: [{ range: range(0, 0, 0), newText: told.join() + '\n' }],
        [process.argv[3].replace('a.x', 'b%20c.x')]: [{ range: range(0, 0, 0), newText: '!' }],
      } } } });
    send({ id, result: ANSWERS[method]?.(params) ?? null });
  }
});
`;

let root: string;
beforeEach(async () => {
  // The temporary folder may itself be a link. The server is given addresses below this root, and
  // they must agree with the resolved ones that the requests are answered by.
  root = await realpath(await mkdtemp(join(tmpdir(), 'ide-')));
  await mkdir(join(root, 'app'));
  await writeFile(join(root, 'server.mjs'), STAND_IN);
  // The space in the second name makes its address differ from its path, as the server writes it
  // with %20.
  for (const name of ['a.x', 'b c.x']) await writeFile(join(root, 'app', name), '');
});
afterEach(() => rm(root, { recursive: true, force: true }));

/**
 * Each habit becomes the id, the name and the first argument of one server, so states can be read
 * by habit. The second argument is the address of a.x, to which the server's answers point.
 */
function servers(...habits: string[]): IdeLanguageServer[] {
  // The extension is given as .X while the file is a.x, so every test that uses these servers also
  // needs case to be ignored. The command is the running Node itself, and nothing has to be
  // installed.
  return validateIdeLanguageServers(
    habits.map((habit) => ({
      id: habit,
      name: habit,
      enabled: true,
      command: process.execPath,
      args: [join(root, 'server.mjs'), habit, pathToFileURL(join(root, 'app/a.x')).href],
      languages: [{ extension: '.X', languageId: 'x' }],
    })),
  );
}

function editor(definitions: readonly IdeLanguageServer[], env: NodeJS.ProcessEnv = process.env) {
  const answers = new Map<number, PromiseWithResolvers<IdeAnswer>>();
  // Follows the messages about started and exited processes, so an empty set means that no server
  // is left.
  const pids = new Set<number>();
  const requests = new IdeRequests((message: IdeWorkerMessage) => {
    if ('serverPid' in message) pids[message.add ? 'add' : 'delete'](message.serverPid);
    // Messages about processes and progress have no id and answer no question.
    if (!('id' in message)) return;
    if (message.error === undefined) answers.get(message.id)?.resolve(message.result ?? {});
    else answers.get(message.id)?.reject(new Error(message.error));
  });
  const ask = (
    request: Partial<IdeRequest> & Pick<IdeRequest, 'action'>,
    runsProjectCode = false,
  ): Promise<IdeAnswer> => {
    // Entries are never removed from the map, so its size gives a fresh id each time.
    const id = answers.size + 1;
    const answer = Promise.withResolvers<IdeAnswer>();
    answers.set(id, answer);
    // The result comes through the posted message, not through this promise. The fields of the
    // request come last and can replace the owner or the path.
    void requests.take({
      id,
      root: join(root, 'app'),
      request: { owner: 'editor', path: 'a.x', caseSensitive: false, ...request },
      env,
      servers: definitions,
      runsProjectCode,
    });
    return answer.promise;
  };
  // Gets no answer message, so a test awaits take itself.
  return { ask, pids, configure: (list: IdeLanguageServer[]) => requests.take({ configure: list }) };
}

test('an editor gets what servers know of its text, and nothing of a server is left when it closes', async () => {
  const { ask, pids, configure } = editor(servers('honest'));
  // The caret stands behind "gr". The server sends 6000 other items before the one that fits, so
  // it is found only if the filter comes before any cut. One match is left, and the list is
  // complete.
  const found = await ask({ action: 'completion', text: 'a👋\r\ngr', line: 1, character: 2 });
  expect(found).toMatchObject({
    completions: [{ label: 'grüße 👋', textEdit: { newText: 'gruss()' } }],
    isIncomplete: false,
  });
  expect(await ask({ action: 'definition', text: 'a👋\r\ngr' })).toEqual({
    locations: [{ path: 'a.x', line: 3, character: 4 }],
  });
  const references = await ask({ action: 'references', text: 'a👋\r\ngr' });
  // Of 600 places the first 300 lie outside the project. The 300 inside are cut to 200, which
  // shows that outsiders are removed before the cut.
  expect([references.locations?.length, references.truncated]).toEqual([200, true]);
  await ask({ action: 'sync', text: 'b' });
  const { codeActions } = await ask({ action: 'codeActions', text: 'b' });
  // The server offers three actions, of which one is left.
  expect(codeActions).toHaveLength(1);
  expect(await ask({ action: 'applyCodeAction', text: 'b', payload: codeActions?.[0] })).toEqual({
    text: 'didOpen,didChange {"line":1,"character":2}\nb',
    skippedFiles: ['b c.x'],
  });
  // Whoever only moves on keeps the server, and a change of its definition ends it.
  expect(pids.size).toBe(1);
  const [first = 0] = pids;
  // A further server leaves the definition of the first as it was, so its process stays.
  await configure(servers('honest', 'other'));
  expect(pids).toContain(first);
  await configure(servers('other'));
  // Asks the system about the process itself, and again and again, since an exit takes a moment.
  await expect.poll(() => processExists(first)).toBe(false);
  await ask({ action: 'sync', text: 'c' });
  // Not awaited, so that the close arrives while this request is still under way. It must then end
  // with an empty answer, not with an error.
  const waiting = ask({ action: 'sync', text: 'd' });
  await ask({ action: 'close' });
  expect(await waiting).toEqual({});
  await expect.poll(() => pids.size).toBe(0);
  // The file exists, but beside the project folder and not in it.
  await expect(ask({ action: 'sync', path: '../server.mjs', text: '' })).rejects.toThrow('outside the project');
});

test('the code of a clone runs only when the user has allowed it', async () => {
  const app = join(root, 'app');
  // Each planted script adds its own path to this file, which lies outside the project. As long as
  // it does not exist, none has run.
  const ran = (): string[] => (existsSync(join(root, 'ran')) ? readFileSync(join(root, 'ran'), 'utf8').split(' ') : []);
  // The head is a line that names the interpreter, needed where the file is to be started as a
  // program.
  const plant = async (path: string, head = ''): Promise<void> => {
    const source = `${head}require('fs').appendFileSync(${JSON.stringify(join(root, 'ran'))}, ' ${path}')`;
    await mkdir(join(app, path, '..'), { recursive: true });
    await writeFile(join(app, path), source, { mode: 0o755 });
  };
  await plant('node_modules/typescript/lib/tsserver.js');
  await writeFile(join(app, 'node_modules/typescript/package.json'), '{"version":"6.0.3"}');
  await plant('node_modules/.bin/gopls', `#!${process.execPath}\n`);
  // A planted node would be caught too, if a server's script looked for its interpreter in the
  // project's folder.
  await plant('node_modules/.bin/node', `#!${process.execPath}\n`);
  for (const name of ['a.ts', 'a.go']) await writeFile(join(app, name), '');
  const programs = join(import.meta.dirname, '../../../test/programs/node_modules/.bin');
  // The servers installed for the tests come first in the path, in a copy of the environment.
  const env = { ...process.env, PATH: `${programs}:${process.env['PATH']}` };
  const { ask } = editor(DEFAULT_IDE_LANGUAGE_SERVERS, env);
  const text = 'const a: number = 1;\na;';
  // The question is about the use in the second line, and the answer names the declaration in the
  // first. It shows that TypeScript is served without the project's own copy.
  expect(await ask({ action: 'definition', path: 'a.ts', text, line: 1 })).toMatchObject({
    locations: [{ path: 'a.ts', line: 1 }],
  });
  await expect(ask({ action: 'definition', path: 'a.go', text })).rejects.toThrow('runs code of this project');
  // A sync does not fail for this reason but reports the state, so that an editor can show it.
  expect((await ask({ action: 'sync', path: 'a.go', text })).servers).toMatchObject([{ state: 'unallowed' }]);
  expect(ran()).toEqual([]);

  // The planted program writes its line and ends without speaking the protocol, so the request may
  // fail. Only its trace counts.
  await ask({ action: 'definition', path: 'a.go', text }, true).catch(() => {});
  await ask({ action: 'definition', path: 'a.ts', text }, true).catch(() => {});
  expect(ran()).toContain('node_modules/.bin/gopls');
  await ask({ action: 'close' });
});

test('a server that dies, hangs or floods costs the others nothing', async () => {
  const { ask, pids } = editor(servers('dies', 'hangs', 'flood', 'leaves', 'honest'));
  // Every poll is a sync, which does not wait for the hanging server and does not start the
  // stopped ones again.
  const states = async () =>
    Object.fromEntries(
      ((await ask({ action: 'sync', text: 'gr' })).servers ?? []).map(({ name, state }) => [name, state]),
    );
  await expect
    .poll(states, { timeout: 20_000 })
    .toEqual({ dies: 'stopped', hangs: 'starting', flood: 'stopped', leaves: 'stopped', honest: 'ready' });
  // Without a text this only looks at the servers, in the order of their definitions: 0 is the one
  // that dies, 3 the one that leaves.
  const { servers: told = [] } = await ask({ action: 'sync' });
  expect(told[0]?.message).toMatch(/^Cannot start .* Exited with code 3\. No licence$/);
  // This one had started and ended only when the document was opened, so the message differs from
  // that of a failed start.
  expect(told[3]?.message).toBe('Language server stopped. Exited with code 4.');
  expect((await ask({ action: 'completion', text: 'gr', character: 2 })).completions).toHaveLength(1);
  await ask({ action: 'close' });
  await expect.poll(() => pids.size).toBe(0);
});

test('edits of one text are done together or not at all', () => {
  const edit = (line: number, from: number, to: number, newText: string) => ({
    range: { start: { line, character: from }, end: { line, character: to } },
    newText,
  });
  // The emoji takes two UTF-16 units, so it reaches from character 4 to 6.
  const text = 'one 👋\r\ntwo\n';
  // The edits come out of order, and all positions refer to the old text. Two insertions at one
  // place keep their order, hence "<>" before "TWO".
  expect(applyTextEdits(text, [edit(1, 0, 3, 'TWO'), edit(0, 4, 6, 'x'), edit(1, 0, 0, '<'), edit(1, 0, 0, '>')])).toBe(
    'one x\r\n<>TWO\n',
  );
  expect(applyTextEdits(text, [edit(0, 0, 99, 'x'), edit(1, 3, 3, '!')])).toBe('one 👋\r\ntwo!\n');
  // The ranges 0 to 3 and 2 to 4 overlap, and so neither edit is made.
  expect(applyTextEdits(text, [edit(0, 0, 3, 'x'), edit(0, 2, 4, 'y')])).toBeUndefined();
  const whole = { start: { line: 0, character: 0 }, end: { line: 2, character: 0 } };
  expect(applyTextEdits('one\ntwo', [{ range: whole, newText: 'all' }])).toBe('all');
});

// The columns are the snippet, the text that it inserts and the number of characters behind the
// caret. In the second row a choice gives its first option, with the escaped comma as a plain one,
// and a nested placeholder gives its inner text.
test.each([
  ['log(${1:message})$0', 'log(message)', 0],
  ['${1|a\\,b,c|}: ${2:${3:in}ner};', 'a,b: inner;', 0],
  ['\\$5 ${TM_FILENAME/(.*)/x/} ${x} $', '$5   $', 3],
  ['display: $0;', 'display: ;', 1],
])('a snippet is what it inserts: %s', (snippet, text, behindCaret) =>
  expect(plainSnippet(snippet)).toEqual({ text, behindCaret }),
);

test('a definition of a server is held to its form', () => {
  const [typescript] = DEFAULT_IDE_LANGUAGE_SERVERS;
  // The defaults come back equal, so they already have the form that validation gives.
  expect(validateIdeLanguageServers(DEFAULT_IDE_LANGUAGE_SERVERS)).toEqual(DEFAULT_IDE_LANGUAGE_SERVERS);
  expect(selectDefinitions('src/Button.SVELTE', DEFAULT_IDE_LANGUAGE_SERVERS).map(({ server }) => server.id)).toEqual([
    'svelte',
    'tailwindcss',
  ]);
  // Each row spoils one field of a definition that is otherwise valid, so the refusal can come
  // only from that field.
  for (const [change, refusal] of [
    [{ id: 'a b' }, 'Server IDs must be unique'],
    [{ enabled: undefined }, 'Server enabled must be a boolean'],
    [{ languages: [{ extension: 'ts', languageId: 'x' }] }, 'Extensions must be unique and begin with a dot'],
    [{ env: { '1A': '' } }, 'Environment must contain up to 64 named string values'],
    [{ rootMarkers: ['src/Cargo.toml'] }, 'Root markers must be'],
    [{ command: '  ' }, 'Executable must be a non-empty string, at most 4096 characters'],
  ] as const)
    expect(() => validateIdeLanguageServers([{ ...typescript, ...change }])).toThrow(refusal);
  expect(() => validateIdeLanguageServers([typescript, typescript])).toThrow('Server IDs must be unique');
});
