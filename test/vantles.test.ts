/*
 * Drives the real window through one long story: a second machine is added under Settings, its key
 * accepted, an agent installed on it, and a thread moved there and home again. The steps lean on
 * each other, so their order matters: the machine named rack must be set up before the thread can
 * move to it, and the folder work made there is what is edited, previewed and copied at the end.
 * What the window shows is checked against the disk of the machine, read through
 * machine.homeFolder or with commands sent by machine.run.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, existsSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { expect, test } from 'vitest';
import { VANTLE_NPM_PREFIX } from '../src/lib/vantles/layout.ts';
import { RunningApp, TestHome } from './running-app.ts';
import { searchPath } from './support/programs.ts';
import { hasOwnUsers, SecondMachine } from './support/second-machine.ts';
import { answer, dialogOf, fieldOf, look, openTab, PATIENCE, pick, press, see } from './support/window-steps.ts';

/** Installs an agent that only knows its version. */
const NPM = `#!/bin/sh
[ "$1" = --version ] && echo 11.0.0 && exit
[ "$1" = install ] || exit 0
mkdir -p "$npm_config_prefix/bin"
echo "npm http fetch GET 200 $3"
printf '#!/bin/sh\\necho codex-cli 9.9.9\\n' > "$npm_config_prefix/bin/codex"
chmod +x "$npm_config_prefix/bin/codex"
`;

test.runIf(hasOwnUsers)('a bare machine is added, trusted and set up, and a thread works there', async () => {
  using home = new TestHome();
  const programs = mkdtempSync(join(tmpdir(), 'programs-'));
  // mkdtempSync makes a folder that its owner alone may enter. The second machine runs under a
  // user of its own, who has to find npm and apt-get in here.
  chmodSync(programs, 0o755);
  // This npm answers each install by writing a codex that prints 9.9.9, the version awaited later
  // in the Agents tab.
  writeFileSync(join(programs, 'npm'), NPM, { mode: 0o755 });
  // Asked for updates, the real one thinks longer than all else here.
  writeFileSync(join(programs, 'apt-get'), '#!/bin/sh\n', { mode: 0o755 });
  const machine = await SecondMachine.start(mkdtempSync(join(tmpdir(), 'machine-')), { programs: [programs] });
  try {
    const shop = home.makeFolder('shop');
    execFileSync('git', ['init', '-q', shop]);
    // The client folder of the machine stands first, so its programs win over others of the same
    // name.
    const path = [machine.clientFolder, searchPath(join(home.folder, '.programs'))].join(delimiter);
    // Declared inside the try block, the app is closed when that block is left, thus before the
    // finally clause stops the machine it is connected to. The home goes last.
    await using app = await RunningApp.start(home, { paths: [shop], environment: { PATH: path } });
    const { page } = app;
    await page.setViewportSize({ width: 1440, height: 900 });
    await page.getByRole('region', { name: 'shop', exact: true }).locator('.item[aria-current]').waitFor(PATIENCE);

    const openVantles = async () => {
      await press(page, 'Settings');
      await page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name: 'Vantles' }).click();
    };
    await openVantles();
    await page.getByRole('button', { name: 'Add a Vantle' }).first().click();
    await fieldOf(page, 'Host').fill(machine.host);
    await fieldOf(page, 'Port').fill(String(machine.port));
    await fieldOf(page, 'User').fill(machine.user);
    await fieldOf(page, 'Name').fill('rack');
    await page.getByRole('combobox', { name: 'Sign in with' }).click();
    await page.getByRole('option', { name: 'A key file' }).click();
    await fieldOf(page, 'Key file').fill(machine.identityFile);
    await look(app, 'vantle-add');
    await answer(page, 'Add');

    // Nobody has ever connected to it.
    await see(page, /SHA256:/);
    await look(app, 'vantle-trust');
    await answer(page, 'Trust it');
    const harnesses = page.getByRole('checkbox');
    // The list appears some time after the key is trusted, so the first click gets PATIENCE and
    // the others can follow at once. Codex is left untouched, being the one agent that the npm
    // above can put in place.
    await harnesses.filter({ hasText: 'Claude Code' }).click(PATIENCE);
    for (const name of ['OpenCode', 'TDL Pi']) await harnesses.filter({ hasText: name }).click();
    await look(app, 'vantle-setup');
    await press(page, 'Set up rack');
    await see(page, 'This machine is ready for agents.');
    await look(app, 'vantle-ready');
    expect(existsSync(join(machine.homeFolder, VANTLE_NPM_PREFIX, 'bin/codex'))).toBe(true);
    await openTab(page, 'rack', /Agents/);
    await see(page, /9\.9\.9/);
    await openTab(page, 'rack', /Connection/);
    await see(page, 'second-machine');
    await look(app, 'vantle-connection');

    await page.getByRole('button', { name: 'Terminal' }).click();
    // The $ is the prompt. Keys typed before the shell shows it could be lost.
    await page.locator('.terminal-dialog .xterm-rows').filter({ hasText: '$' }).waitFor(PATIENCE);
    await look(app, 'vantle-terminal');
    await page.keyboard.type('id -un > shell-user\n');
    // The name is relative, so finding the file here shows that the shell runs on the machine and
    // began in the home folder of its user.
    await expect.poll(() => existsSync(join(machine.homeFolder, 'shell-user')), PATIENCE).toBe(true);
    await answer(page, 'Close');
    await press(page, 'Settings');

    // The thread goes on in a folder of that machine, and the window shows its files.
    await machine.run('mkdir work && cd work && git init -q && echo hello > from-the-rack.txt');
    await machine.run('cd work && mkdir -p .venv/bin && ln -s /usr/bin/python3 .venv/bin && touch .venv/pyvenv.cfg');
    // The * covers all of .venv, this .gitignore included. Git is thus left with from-the-rack.txt
    // alone, and the question on the way home speaks of 1 file.
    await machine.run('echo "*" > work/.venv/.gitignore');
    await pick(page, 'Local', 'rack');
    await dialogOf(page).getByRole('radio', { name: 'In a folder that is there' }).click();
    await fieldOf(page, 'Folder').fill(`${machine.home}/work`);
    await answer(page, 'Work there');
    await page.getByRole('button', { name: 'rack' }).first().waitFor(PATIENCE);
    await openTab(page, 'Beside the conversation', /Files/);
    await see(page, 'from-the-rack.txt');
    await look(app, 'vantle-files');
    // A text that begins like the key of a place is a text all the same.
    await page.getByRole('treeitem', { name: 'from-the-rack.txt' }).click();
    await page.getByRole('textbox', { name: 'Text of from-the-rack.txt' }).getByText('hello').click();
    // Home brings the caret before hello, so the saved line reads "vantle: src/main.ts says
    // hello". The caret then stays behind "says ", which is why the "also " typed next lands in
    // the middle of the line.
    await page.keyboard.press('Home');
    await page.keyboard.type('vantle: src/main.ts says ');
    await page.keyboard.press('Control+s');
    await expect.poll(() => machine.run('cat work/from-the-rack.txt'), PATIENCE).toMatch(/^vantle: .* hello/);

    // What was typed there goes with the machine, which the question tells.
    await page.keyboard.type('also ');
    await openVantles();
    await pick(page, 'More about rack', 'Remove…');
    await see(page, 'What you wrote in from-the-rack.txt is not saved.');
    await see(page, /What this thread has not pushed lies on rack alone/);
    await look(app, 'vantle-remove');
    await answer(page, 'Save first');
    await expect.poll(() => machine.run('cat work/from-the-rack.txt'), PATIENCE).toMatch(/says also hello/);
    // Saving takes away the warning but leaves the question open. Cancel then keeps rack, which
    // the rest of the test still needs.
    await page.getByText('is not saved.').waitFor({ state: 'detached' });
    await answer(page, 'Cancel');
    await press(page, 'Settings');
    await openTab(page, 'Beside the conversation', /Git/);
    await see(page, 'from-the-rack.txt');

    // The code keeps to single quotes because the shell line below wraps it in double ones. Its
    // title tells whether the address asked for contains log, so the two previews can be told
    // apart.
    const server =
      "require('http').createServer((_, to) => to.setHeader('content-type', 'text/html').end('<title>Served there' + (_.url.includes('log') ? ' as logged' : '') + '</title>')).listen(8123, '127.0.0.1')";
    // With its output sent away and the & at the end, the command returns while the server goes on
    // running.
    await machine.run(`nohup node -e "${server}" > /dev/null 2>&1 &`);
    await pick(page, 'rack', 'Preview a port…');
    await fieldOf(page, 'Port').fill('8123');
    await answer(page, 'Open');
    await see(page, 'Served there');
    await look(app, 'vantle-preview');
    await openTab(page, 'Beside the conversation', /Terminal/);
    await page.locator('.xterm-rows').filter({ hasText: '$' }).waitFor(PATIENCE);
    // The shell drops the quotes, so the whole address stands in the output alone. The typed line
    // reads /"log" and does not match the locator below.
    await page.keyboard.type('clear; echo http://localhost:8123/"log"\n');
    const address = page.locator('.xterm-rows').getByText('http://localhost:8123/log');
    const within = { force: true, position: { x: 40, y: 5 } };
    // xterm.js looks for links under a moving pointer, so the hover comes before the click and at
    // the same point.
    await address.hover(within);
    await address.click(within);
    await see(page, 'Served there as logged');

    // Without a remote repository in common, the files come home as a copy beside the project.
    await pick(page, 'rack', 'Local');
    await see(page, /1 file is not committed on rack: from-the-rack.txt/);
    await look(app, 'vantle-come-home-alone');
    await answer(page, 'Choose the folder…');
    await answer(page, 'Review');
    await see(page, /Without .venv/);
    await look(app, 'vantle-copy');
    await answer(page, 'Copy, and work here');
    await page.getByRole('button', { name: 'Local', exact: true }).waitFor(PATIENCE);
    // The end of the folder's name is not known here, so the copy is found by how its name begins.
    const [copy = ''] = readdirSync(home.folder).filter((name) => name.startsWith('shop-rack-'));
    expect(readFileSync(join(home.folder, copy, 'from-the-rack.txt'), 'utf8')).toBe(
      'vantle: src/main.ts says also hello\n',
    );
  } finally {
    await machine.stop();
  }
});
