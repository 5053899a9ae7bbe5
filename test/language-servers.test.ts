/*
 * Tries the editor's language help with real language servers. The first test works by keyboard
 * through one TypeScript project in the running app: it installs a server from a local registry,
 * uses fixes, completion, explanations and references, and watches the server process come and go.
 * Its steps build on the text and cursor that earlier ones left in src/main.ts and src/money.ts.
 * The second test leaves out the window and sends requests for CSS, JSON and HTML straight to
 * IdeRequests.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { IdeRequests } from '../src/main/language/ide-requests.ts';
import type { IdeAnswer } from '../src/lib/types/ide.ts';
import { RunningApp, TestHome } from './running-app.ts';
import { PackageRegistry } from './support/package-registry.ts';

/**
 * Serves both tests: the registry of the first is started from these packages, and the second runs
 * the programs in their .bin folder.
 */
const SERVERS = join(import.meta.dirname, 'programs/node_modules');

const MONEY = `/** An amount in cents. */
export interface Amount {
  cents: number;
  currency: string;
}

/** Adds two amounts of one currency. */
export function addAmounts(one: Amount, other: Amount): Amount {
  return { ...one, cents: one.cents + other.cents };
}
`;
/**
 * Calls addAmounts without importing it, which makes the first problem. The Windows line ends and
 * the emoji, which take two UTF-16 units apiece, would expose positions that are counted wrongly.
 */
const MAIN = `const greeting = '👋 hello';\r\nconst price = { cents: 100, currency: 'EUR' };\r\nconsole.log(greeting, '👋', addAmounts(price, price));\r\n`;

const HEAD = '// What the shop sells.\r\n\r\n';

/** The palette reaches everything by name. */
async function pick(page: Page, name: string): Promise<void> {
  await page.keyboard.press('Control+K');
  await page.keyboard.type(name);
  // Enter takes what the list offers at that moment, so the wanted name has to be there first.
  await page.getByRole('option', { name }).first().waitFor();
  await page.keyboard.press('Enter');
}

test('by keyboard, in a TypeScript project, a server is installed and helps until IDE Mode ends', async () => {
  await using registry = await PackageRegistry.start(SERVERS);
  using home = new TestHome();
  const project = home.makeFolder('shop');
  mkdirSync(join(project, 'src'));
  writeFileSync(
    join(project, 'tsconfig.json'),
    '{"compilerOptions":{"strict":true,"module":"esnext","target":"es2024"}}',
  );
  writeFileSync(join(project, 'src/money.ts'), MONEY);
  const file = join(project, 'src/main.ts');
  writeFileSync(file, MAIN);
  await using app = await RunningApp.start(home, {
    dialogAnswers: [[project]],
    environment: { npm_config_registry: registry.address },
  });
  const { page } = app;
  // Chains the keys, so that one is pressed after the press before it has resolved. In press('F8',
  // 'Alt+Enter') the second key acts on the problem that F8 went to.
  const press = (...keys: string[]) =>
    keys.reduce((last, key) => last.then(() => page.keyboard.press(key)), Promise.resolve());
  const text = page.getByRole('textbox', { name: 'Text of src/main.ts' });
  const ide = page.getByRole('region', { name: 'IDE Mode' });
  // Goes by the command lines of the processes that belong to this home, so a server of somebody
  // else on the same machine does not count.
  const isRunning = () => home.processes().some((pid) => readCommand(pid).includes('typescript-language-server'));

  await page.getByRole('button', { name: /^Open a folder/ }).click();
  await page.getByRole('textbox', { name: 'Message', exact: true }).waitFor();
  // The text of a project is searched without a server.
  await press('Control+Shift+F');
  await page.keyboard.type('one currency');
  await press('Enter');
  await page.locator('body > .spoken', { hasText: '“one currency”: 1 place' }).waitFor({ state: 'attached' });
  await page.getByRole('button', { name: 'money.ts:7' }).press('Enter');
  await expect.poll(() => page.locator('.cm-activeLine').innerText()).toContain('one currency');
  await page.getByRole('button', { name: 'Close the list' }).press('Enter');
  await pick(page, 'main.ts');
  await text.waitFor();
  // An open TypeScript file alone must not start a server. Checking this before the switch gives
  // the later checks their meaning.
  expect(isRunning()).toBe(false);
  await pick(page, 'Switch IDE Mode on');
  await ide.getByText('JavaScript / TypeScript is not installed').waitFor();
  await ide.getByRole('button', { name: 'Settings' }).press('Enter');
  await page.getByRole('button', { name: 'Install', exact: true }).press('Enter');
  await page.getByText('npm has installed typescript-language-server').waitFor({ timeout: 90_000 });
  await page.getByText('Installed by the app').waitFor();
  await app.screenshot('ide-settings');
  await press('Escape');

  // The first problem is mended by a fix, and what is typed while the server thinks stays.
  await ide.getByRole('tab', { name: 'Problems 1' }).waitFor();
  await text.focus();
  await press('F8', 'Alt+Enter');
  const fix = page.getByRole('menuitem', { name: /^Add import from/ });
  await fix.waitFor();
  // Others write to the file while somebody chooses.
  writeFileSync(file, HEAD + MAIN);
  await text.getByText(HEAD.trim()).waitFor();
  await fix.press('Enter');
  await text.getByText('import { addAmounts }').waitFor();
  await press('Control+End');
  await page.keyboard.type('price.cur');
  await page.getByRole('option', { name: 'currency' }).waitFor();
  await app.screenshot('ide-completion');
  await press('Enter', 'Control+S');
  // The file must match to the character: the head, the import with a blank line after it, the old
  // text and the completed word. A single line end without its carriage return would fail the
  // comparison.
  const IMPORT = 'import { addAmounts } from "./money";\r\n\r\n';
  await expect.poll(() => readFileSync(file, 'utf8')).toBe(`${HEAD}${IMPORT}${MAIN}price.currency`);

  // An accepted word brings its import.
  writeFileSync(file, MAIN.replace(/addAmounts.*;/, '0);'));
  await expect.poll(() => text.innerText()).not.toContain('addAmounts');
  await text.focus();
  await press('Control+End');
  await page.keyboard.type('addAm');
  // Leaves out a list that is marked as disabled, because Enter would not take a word from it.
  await page
    .locator('.cm-tooltip-autocomplete:not(.cm-tooltip-autocomplete-disabled)')
    .getByRole('option', { name: 'addAmounts' })
    .waitFor();
  // A list that has only just come leaves Enter to whoever meant a new line.
  await pause(100);
  await press('Enter');
  await page.keyboard.type('(price, price);');
  await expect
    .poll(() => text.innerText())
    .toMatch(/^import { addAmounts }[^]*'👋', 0\);\s+addAmounts\(price, price\);$/);

  await press(
    'Control+End',
    'Control+ArrowLeft',
    'Control+ArrowLeft',
    'Control+ArrowLeft',
    'Control+ArrowLeft',
    'Shift+F1',
  );
  await page
    .locator('.explanation')
    .getByText(/An amount|const price/)
    .waitFor();
  await app.screenshot('ide-explanation');
  // Home goes to the start of the last line, where addAmounts stands, so F12 has to open money.ts
  // at its declaration.
  await press('Escape', 'Home', 'F12');
  const money = page.getByRole('textbox', { name: 'Text of src/money.ts' });
  await money.waitFor();
  // The text stands there before the place in it is found.
  await expect.poll(() => page.locator('.cm-activeLine').innerText()).toContain('addAmounts');
  await press('Shift+F12');
  await ide.getByText(/^References of addAmounts/).waitFor();
  await press('Control+Shift+F');
  await page.keyboard.type('one currency');
  await press('Enter');
  await ide.getByRole('button', { name: 'money.ts:7' }).press('Enter');
  // Choosing a place must also move the focus into the text, so that the next key goes to the
  // editor.
  await expect.poll(() => money.evaluate((element) => element === document.activeElement)).toBe(true);

  // What an agent writes into the open file is looked at anew.
  writeFileSync(join(project, 'src/money.ts'), MONEY.replace('cents: number', 'cents: boolean'));
  await press('Escape');
  await ide.getByRole('tab', { name: /^Problems [1-9]/ }).waitFor();
  await app.screenshot('ide-problems');

  expect(isRunning()).toBe(true);
  await pick(page, 'Switch IDE Mode on or off');
  await expect.poll(isRunning).toBe(false);
  // Switched on once more so that there is a running server for the end of the app to take along.
  await pick(page, 'Switch IDE Mode on or off');
  await expect.poll(isRunning).toBe(true);
  await app.stop();
  await expect.poll(isRunning).toBe(false);
});

/**
 * Reads Linux's record of a process. One that ended between the listing and this read gives an
 * empty text and so counts as not running.
 */
const readCommand = (pid: number): string => {
  try {
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8');
  } catch {
    return '';
  }
};

test('the real servers for style sheets, pages and data find problems and complete', async () => {
  using home = new TestHome();
  const root = home.makeFolder('site');
  // Holds the resolver of the latest question. Questions must therefore follow one another, since
  // a second one would take over the answer to the first.
  let take = (_answer: IdeAnswer): void => {};
  const requests = new IdeRequests((message) => {
    // Messages without an id answer no question and are passed over. An answer without a result
    // becomes an empty one.
    if ('id' in message) take(message.result ?? {});
  });
  let id = 0;
  const ask = (action: 'sync' | 'completion' | 'close', path: string, text: string, character = 0) =>
    new Promise<IdeAnswer>((resolve) => {
      take = resolve;
      const request = { owner: 'editor', action, path, text, line: 0, character, caseSensitive: false };
      const env = { ...process.env, RERORUV_IDE_BIN: join(SERVERS, '.bin') };
      void requests.take({ id: (id += 1), root, request, env, servers: undefined, runsProjectCode: false });
    });
  for (const [path, text, character, problem, completion] of [
    ['a.css', '.a { col: red; }', 8, /Unknown property/, 'color'],
    ['a.json', '{ "a": }', 0, /Value expected/, undefined],
    ['a.html', '<style>a { colr: red }</style><in', 33, /Unknown property/, 'input'],
  ] as const) {
    writeFileSync(join(root, path), text);
    // Asks again until the server has found the problem, as an early answer may have no problems
    // in it yet.
    await expect
      .poll(async () => (await ask('sync', path, text)).problems?.map(({ message }) => message))
      .toEqual(expect.arrayContaining([expect.stringMatching(problem)]));
    if (!completion) continue;
    const { completions = [] } = await ask('completion', path, text, character);
    expect(completions.map(({ label }) => label)).toContain(completion);
  }
  await ask('close', '', '');
});
