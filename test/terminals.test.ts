import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { RunningApp, TestHome } from './running-app.ts';

declare const api: PageApi;
declare const heard: Record<string, string>;

/** Serves a repository to whoever knows the password, as a plain web server does. */
async function serveRepository(home: TestHome) {
  const bare = join(home.folder, 'served/ledger.git');
  const work = home.makeFolder('work');
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=T', '-c', 'user.email=t@example.invalid', ...args], {
      cwd: work,
      stdio: 'ignore',
    });
  git('init', '-qb', 'main');
  git('commit', '-qm', 'Start', '--allow-empty');
  git('clone', '-q', '--bare', '.', bare);
  git('--git-dir', bare, 'update-server-info');
  const allowed = `Basic ${btoa('ada:engine')}`;
  const server = createServer(({ url = '', headers }, response) => {
    if (headers.authorization !== allowed)
      return response.writeHead(401, { 'WWW-Authenticate': 'Basic realm="ledger"' }).end();
    const path = join(home.folder, 'served', new URL(url, 'http://x').pathname);
    return existsSync(path) ? response.end(readFileSync(path)) : response.writeHead(404).end();
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/ledger.git`,
    [Symbol.dispose]: () => server.close(),
  };
}

/** Collects what a terminal says, and acknowledges it. */
const listen = (page: Page, id: string) =>
  page.evaluate((terminal) => {
    const texts = ((globalThis as { heard?: Record<string, string> }).heard ??= {});
    texts[terminal] = '';
    api.on(`pty:data:${terminal}`, (text) => {
      texts[terminal] += text;
      api.send('pty:ack', terminal, text.length);
    });
    api.on(`pty:exit:${terminal}`, (code) => {
      texts[terminal] += `[exit ${code}]`;
    });
  }, id);
const output = (page: Page, id: string) => expect.poll(() => page.evaluate((terminal) => heard[terminal], id));
const type = (page: Page, id: string, text: string) =>
  page.evaluate((typed) => api.send('pty:write', ...typed), [id, text] as const);

test('a clone asks for its password, and a shell outlives the page but not the app', async () => {
  using home = new TestHome();
  using repository = await serveRepository(home);
  await using app = await RunningApp.start(home);
  const { page } = app;

  await page.getByRole('button', { name: 'Clone a repository' }).click();
  await page.getByRole('textbox', { name: 'Address' }).fill(repository.url);
  await page.keyboard.press('Enter');
  const dialog = page.getByRole('dialog', { name: 'Clone ledger' });
  // Whoever hears the window hears what a program says first.
  await dialog.locator('.screen .spoken', { hasText: 'Username for' }).waitFor({ state: 'attached' });
  await page.keyboard.type('ada\n');
  await dialog.getByText('Password for').first().waitFor();
  await app.screenshot('clone');
  await page.keyboard.type('engine\n');
  await page.getByRole('navigation', { name: 'Threads' }).getByRole('region', { name: 'ledger' }).waitFor();
  const destination = join(home.configRoot, 'projects-gh/ledger');
  expect(existsSync(join(destination, '.git/HEAD'))).toBe(true);

  // What is typed while a shell opens is for it, and no message to an agent.
  const message = page.getByRole('textbox', { name: 'Message' });
  await message.focus();
  await page.keyboard.press('Control+Shift+S');
  await page.keyboard.type('echo e$((4*2))ly\n');
  await page.locator('.terminal .xterm-rows', { hasText: 'e8ly' }).waitFor();
  expect(await message.inputValue()).toBe('');

  // One in view leaves the focus to whoever writes a message, until it is called.
  const hasFocus = () =>
    page.getByRole('textbox', { name: 'Terminal input' }).evaluate((field) => field === document.activeElement);
  await page.getByRole('tab', { name: 'Terminal' }).click();
  await expect.poll(hasFocus).toBe(true);
  await message.click();
  await page.keyboard.press('Control+,');
  await page.getByRole('navigation', { name: 'Settings' }).waitFor();
  await page.keyboard.press('Control+w');
  await page.locator('.terminal .xterm-rows').waitFor();
  expect(await message.evaluate((field) => field === document.activeElement)).toBe(true);
  await page.keyboard.press('Control+k');
  await page.keyboard.type('Show the terminal');
  await page.keyboard.press('Enter');
  await expect.poll(hasFocus).toBe(true);
  // Whoever hears the window hears what a program printed.
  await page.keyboard.type('seq 7 | tail -1\n');
  await page.locator('.screen .spoken', { hasText: /^7/ }).waitFor({ state: 'attached' });
  await page.keyboard.type('sleep 1; echo late\n');
  await page.locator('.screen .spoken', { hasText: /^late/ }).waitFor({ state: 'attached' });
  // And what the shell wrote for them.
  await page.keyboard.press('ArrowUp');
  await page.locator('.screen .spoken', { hasText: /^sleep 1; echo late$/ }).waitFor({ state: 'attached' });
  await page.keyboard.press('Control+c');
  // Until then, the shell may mix up what is typed with the line that it leaves.
  await page.locator('.screen .xterm-rows', { hasText: '^C' }).waitFor();
  // The window names the branch that was chosen there.
  await page.keyboard.type('git switch -c fix/totals\n');
  await page.getByRole('region', { name: 'ledger' }).getByText('fix/totals').waitFor();
  // Also when it was more than the terminal keeps.
  await page.keyboard.type('seq 20000\n');
  await page.locator('.screen .spoken', { hasText: /^199\d\d\s/ }).waitFor({ state: 'attached' });

  const project = await page.evaluate(async () => (await api.invoke('project:list'))[0]!);
  const open = () => page.evaluate((projectId) => api.invoke('pty:create', 'shell', projectId, '', 80, 24), project.id);
  await listen(page, 'shell');
  const shell = await open();
  await type(page, 'shell', 'sleep 600 & echo "in $PWD"\r');
  await output(page, 'shell').toContain(`in ${destination}`);
  await page.evaluate(
    (projectId) =>
      api.invoke('projectActions:save', projectId, undefined, {
        name: 'Build',
        script: 'echo built >> .git/runs; cat .git/runs',
        variables: [],
        color: null,
      }),
    project.id,
  );
  await page.getByRole('button', { name: 'Run a command' }).click();
  await page.getByRole('menuitem', { name: 'Build' }).click();
  const screen = page.locator('.terminal .xterm-rows');
  await expect.poll(() => screen.innerText()).toMatch(/^built\s+Ended/);
  await page.getByRole('button', { name: 'Run a command' }).click();
  await page.getByRole('menuitem', { name: 'Delete' }).press('ArrowRight');
  await page.locator('[role=menuitem]:focus', { hasText: 'Build' }).press('Enter');
  await page.getByRole('button', { name: 'Bring it back' }).click();
  const kept = () => page.evaluate((projectId) => api.invoke('projectActions:list', projectId), project.id);
  await expect.poll(kept).toMatchObject([{ name: 'Build' }]);
  const loaded = page.waitForEvent('load');
  await page.evaluate(() => location.reload());
  await loaded;
  await listen(page, 'shell');
  expect(await open()).toEqual(shell);
  await output(page, 'shell').toContain(`in ${destination}`);
  await page.getByRole('button', { name: 'Build ended' }).click();
  await expect.poll(() => screen.innerText()).toMatch(/^built\s+Ended/);
  expect(readFileSync(join(destination, '.git/runs'), 'utf8')).toBe('built\n');

  // One click ends no command that is still running.
  const alert = page.getByRole('alertdialog');
  await page.getByRole('button', { name: 'Shell 1' }).click();
  await page.getByRole('textbox', { name: 'Terminal input' }).focus();
  await page.keyboard.type('sleep 601\n');
  const commands = () =>
    execFileSync('ps', ['-o', 'args=', '-p', home.processes().join()], { encoding: 'utf8' }).split('\n');
  await expect.poll(commands).toContain('sleep 601');
  await page.getByRole('button', { name: 'Not started New Thread' }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Delete…' }).click();
  await alert.getByText('“sleep 601” still runs in its terminals').waitFor();
  await app.screenshot('delete-over-terminal');
  await alert.getByRole('button', { name: 'Cancel' }).click();
  await page.getByRole('button', { name: 'End this terminal' }).click();
  await alert.getByText('“sleep 601” still runs in it').waitFor();
  await app.screenshot('end-terminal');
  await alert.getByRole('button', { name: 'End it' }).click();
  await expect.poll(commands).not.toContain('sleep 601');

  await page.close({ runBeforeUnload: true });
  await alert.getByText('“sleep 600” still runs in a terminal').waitFor();
  await app.screenshot('quit-over-terminal');
  await alert.getByRole('button', { name: 'Quit' }).click();
  await expect.poll(() => app.process.exitCode).toBe(0);
  await expect.poll(() => home.processes()).toEqual([]);
});
