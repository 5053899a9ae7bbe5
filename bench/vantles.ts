// How long a word of an agent on another machine takes to the screen, and what a look into a folder there costs beside a bare command over the same connection.
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { TestHome } from '../test/running-app.ts';
import { AgentsElsewhere } from '../test/support/agents-elsewhere.ts';
import { conversationIn, say } from '../test/support/person.ts';
import { writePiFolder } from '../test/support/pi-home.ts';
import { printFigures } from './figures.ts';
import { wordsToScreen } from './support/window.ts';

declare const api: PageApi;

const WORDS = 60;
const LOOKS = 20;

await using elsewhere = await AgentsElsewhere.start();
const { model, machine } = elsewhere;
using home = new TestHome();
writePiFolder(join(home.folder, '.pi/agent'), model.url);
elsewhere.install('pi');
await using app = await elsewhere.startApp(home);
const { page } = app;
await page.getByRole('button', { name: /^Open a folder/ }).click();
for (const [agent, harnessId] of [
  ['Claude Code', 'claude-code'],
  ['TDL Pi', 'pi'],
] as const) {
  const { projectId, id } = await elsewhere.workThere(page, agent, harnessId);
  model.script({ text: 'Ready.' });
  await say(page, 'Get ready');
  await conversationIn(page).getByText('Ready.').waitFor({ timeout: 90_000 });
  await page.getByRole('button', { name: 'Send' }).waitFor();
  const toScreen = await wordsToScreen(page, model);
  model.script({ text: Array.from({ length: WORDS }, (_, index) => `word${index}`).join(' '), paceMs: 100 });
  await say(page, 'Write words');
  await conversationIn(page)
    .getByText(`word${WORDS - 1}`)
    .waitFor({ timeout: 60_000 });
  await pause(200);
  printFigures(`a word of ${agent} there to the screen`, await toScreen());

  if (harnessId === 'claude-code') {
    const looks = await page.evaluate(
      async ({ looks: count, ...of }) => {
        const took: number[] = [];
        for (let look = 0; look <= count; look += 1) {
          const began = performance.now();
          await api.invoke('vantle:rootOperation', of.projectId, of.id, 'projectFiles:list', ['']);
          took.push(performance.now() - began);
        }
        return took.slice(1);
      },
      { projectId, id, looks: LOOKS },
    );
    printFigures('listing a folder there', looks);
    const { clientFolder, port, user, host, identityFile } = machine;
    const shared = ['ControlMaster=auto', 'ControlPersist=30', `ControlPath=${join(home.folder, 'bare')}`];
    const bare = [...shared.flatMap((option) => ['-o', option]), '-p', String(port), '-i', identityFile];
    const list = () => {
      const began = performance.now();
      execFileSync(join(clientFolder, 'ssh'), [...bare, `${user}@${host}`, 'ls -la'], { stdio: 'ignore' });
      return performance.now() - began;
    };
    list();
    printFigures('ls over a shared connection', Array.from({ length: LOOKS }, list));
  }
  await page.getByRole('button', { name: 'New thread' }).first().click();
}
