// What the app adds to an answer of a language server, and a key in a long file meanwhile: node bench/language.ts
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { RunningApp, TestHome } from '../test/running-app.ts';
import { printFigures } from './figures.ts';
import { printTyping } from './support/window.ts';

/**
 * Gives the app a small language server as a command and measures two things: the time the app
 * adds to a completion, and typing in a long file with and without IDE Mode. The server builds its
 * lists of words once at its start and reports its own time in the detail of the first completion,
 * which complete subtracts. Script and files are written before the app starts, and the server is
 * registered for the extension .x before the folder is opened.
 */
declare const api: PageApi;

const LINES = 10_000;
const TIMES = 20;

/** Offers as many words as the file's name says, and tells in the first how long it took itself. */
const SERVER = String.raw`
let chunks = [], size = 0;
const items = (count) => JSON.stringify(Array.from({ length: count }, (_, index) => ({
  label: 'word-' + index, kind: 10, sortText: '1' + String(index).padStart(6, '0'), documentation: 'What word ' + index + ' does, in a sentence.',
  textEdit: { range: { start: { line: 0, character: 0 }, end: { line: 0, character: 0 } }, newText: 'word-' + index },
}))).slice(1);
const offers = { few: items(1000), many: items(20000) };
process.stdin.on('data', (chunk) => {
  const began = performance.now();
  chunks.push(chunk); size += chunk.length;
  for (;;) {
    let all = chunks.length === 1 ? chunks[0] : Buffer.concat(chunks);
    const end = all.indexOf('\r\n\r\n');
    const length = Number(/\d+/.exec(all.toString('latin1', 0, end))?.[0]);
    chunks = [all];
    if (end < 0 || all.length < end + 4 + length) return;
    const { id, method, params } = JSON.parse(all.subarray(end + 4, end + 4 + length));
    chunks = [all.subarray(end + 4 + length)];
    if (id === undefined || !method) continue;
    const result = method === 'initialize' ? '{"capabilities":{"textDocumentSync":1,"completionProvider":{}}}'
      : method === 'textDocument/completion' ? '[{"label":"took","sortText":"0","detail":"' + (performance.now() - began) + '"},' + offers[params.textDocument.uri.includes('many') ? 'many' : 'few']
      : 'null';
    const body = Buffer.from('{"jsonrpc":"2.0","id":' + id + ',"result":' + result + '}');
    process.stdout.write('Content-Length: ' + body.length + '\r\n\r\n');
    process.stdout.write(body);
  }
});
`;

using home = new TestHome();
const folder = home.makeFolder('project');
const script = join(home.folder, 'server.mjs');
writeFileSync(script, SERVER);
const text = Array.from({ length: LINES }, (_, index) => `line ${index} of a long file with some words\n`).join('');
for (const name of ['few.x', 'many.x']) writeFileSync(join(folder, name), `\n${text}`);
await using app = await RunningApp.start(home, { dialogAnswers: [[folder]] });
const { page } = app;
// The server runs with the same Node as this bench, so nothing else has to be installed.
await page.evaluate(
  ([command = '', path = '']) =>
    api.invoke('config:update', {
      ideLanguageServers: [
        {
          id: 'words',
          name: 'Words',
          enabled: true,
          command,
          args: [path],
          languages: [{ extension: '.x', languageId: 'x' }],
          env: {},
          rootMarkers: [],
          initializationOptions: {},
          settings: {},
        },
      ],
    }),
  [process.execPath, script],
);
await page.getByRole('button', { name: /^Open a folder/ }).click();
await page.getByRole('textbox', { name: 'Message', exact: true }).waitFor();

/** From the page to the server and back, without what the server took itself. */
const complete = (path: string): Promise<number> =>
  page.evaluate(
    async ([name = '', content = '']) => {
      const [project] = await api.invoke('project:list');
      const ask = (text: object) =>
        api.invoke('projectFiles:ide', project?.id ?? '', {
          owner: 'bench',
          action: 'completion',
          path: name,
          line: 0,
          character: 0,
          ...text,
        });
      // The whole text goes over before the clock starts, so the timed request carries only a
      // small change.
      await ask({ revision: 1, text: content });
      const range = { start: { line: 9, character: 0 }, end: { line: 9, character: 0 } };
      const began = performance.now();
      const { completions = [] } = await ask({ revision: 2, change: { of: 1, range, newText: 'typed' } });
      // An answer with few words would be quick for the wrong reason, so it stops the run.
      if (completions.length < 250) throw new Error('Too few words came');
      // The server's own entry has sortText "0" and the words start with "1", so it stays in front
      // when they are sorted. If 12 ms pass and its detail says 3.5, the result is 8.5; without a
      // number there it would be NaN.
      return performance.now() - began - Number(completions[0]?.detail);
    },
    [path, `\n${text}`],
  );
for (const [name, path] of [
  ['added to 1,000 completions', 'few.x'],
  ['added to 20,000 completions', 'many.x'],
] as const) {
  // This first call is not counted, so what happens only once for a file stays out of the figures.
  await complete(path);
  const took: number[] = [];
  for (let time = 0; time < TIMES; time += 1) took.push(await complete(path));
  printFigures(name, took, 'ms', 1);
}

await page.getByRole('tab', { name: 'Files' }).click();
await page.getByRole('treeitem', { name: 'many.x' }).click();
const editor = page.getByRole('textbox', { name: 'Text of many.x' });
await editor.waitFor();
console.log('in a file of 10,000 lines:');
// Typed before IDE Mode is switched on, as the figure to compare the last one with.
await printTyping(page, editor);
await page.getByRole('button', { name: 'IDE Mode' }).click();
// The name given to the server in the config has to show up in the region before typing is timed
// again.
await page.getByRole('region', { name: 'IDE Mode' }).getByText('Words', { exact: true }).waitFor();
console.log('the same in IDE Mode, with 20,000 completions for a word:');
await printTyping(page, editor);
