// How long a word of an agent on another machine takes to the screen, what a look into a folder there costs beside a bare command over the same connection, what becomes of much output, and what machines out of reach cost the start.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { RunningApp, TestHome, waitFor } from '../test/running-app.ts';
import { AgentsElsewhere } from '../test/support/agents-elsewhere.ts';
import { conversationIn, say } from '../test/support/person.ts';
import { writePiFolder } from '../test/support/pi-home.ts';
import { printFigures } from './figures.ts';
import { printRuns } from './support/printed-runs.ts';
import { readPhases } from './support/start-phases.ts';
import { wordsToScreen } from './support/window.ts';

/**
 * Exists only in the page, so just the functions given to `page.evaluate` can use it.
 */
declare const api: PageApi;

const WORDS = 60;
const LOOKS = 20;
const STARTS = 3;
const OUT_OF_REACH = 50;
const AGENTS = [
  ['Claude Code', 'claude-code'],
  ['TDL Pi', 'pi'],
] as const;

/** Machines that take a connection and never say a word. */
async function printStarts(): Promise<void> {
  using home = new TestHome();
  // Kept so that they can be destroyed at the end: a server does not finish closing while
  // connections are open.
  const held: Socket[] = [];
  // With port 0 the system picks a free one, which is known only once the server listens.
  const silent = createServer((socket) => held.push(socket)).listen(0, '127.0.0.1');
  await once(silent, 'listening');
  const { port } = silent.address() as AddressInfo;
  const startOnce = async (work?: (app: RunningApp) => Promise<void>): Promise<number> => {
    // The log keeps the reports of earlier starts. If there are three, the one at index 3 is
    // missing until this start has written its own.
    const before = readPhases(home).length;
    await using app = await RunningApp.start(home);
    const phases = await waitFor(() => readPhases(home)[before], 60_000);
    await work?.(app);
    await app.stop();
    return phases['window:visualReady'] ?? Number.NaN;
  };
  const startOften = async (): Promise<number[]> => {
    const took: number[] = [];
    // One start after the other, so that they do not slow each other down.
    while (took.length < STARTS) took.push(await startOnce());
    return took;
  };
  // The first one has more to do.
  await startOnce();
  printFigures('start to painted window', await startOften());
  // The machines are saved in a start that is not counted; those measured next find them all from
  // the beginning.
  await startOnce(({ page }) =>
    page.evaluate(
      async ([count, at]) => {
        const look = { icon: 'server', color: '#336699' };
        const connection = { host: '127.0.0.1', port: at, user: 'ada', authentication: 'agent' as const };
        for (let index = 0; index < count; index += 1)
          await api.invoke('vantle:save', { ...look, name: `Machine ${index}`, connection });
      },
      [OUT_OF_REACH, port] as const,
    ),
  );
  printFigures(`with ${OUT_OF_REACH} machines out of reach`, await startOften());
  for (const socket of held) socket.destroy();
  silent.close();
}

async function printWork(): Promise<void> {
  await using elsewhere = await AgentsElsewhere.start();
  const { model, machine } = elsewhere;
  using home = new TestHome();
  writePiFolder(join(home.folder, '.pi/agent'), model.url);
  elsewhere.install('pi');
  await using app = await elsewhere.startApp(home);
  const { page } = app;
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  // Both get ready side by side.
  model.script(...AGENTS.map(() => ({ text: 'Ready.' })));
  const threads = [];
  for (const [agent, harnessId] of AGENTS) {
    // The first agent takes the conversation that is open already.
    if (threads.length > 0) await page.getByRole('button', { name: 'New thread' }).first().click();
    threads.push(await elsewhere.workThere(page, agent, harnessId));
    await say(page, `Get ${agent} ready`);
  }
  // Finds a conversation by its first prompt, so the text must match the one given to `say` above.
  const open = (agent: string) => page.getByTitle(`Get ${agent} ready`, { exact: true }).first().click();
  // Both agents must have answered and be ready for the next prompt, or their own start would
  // count as part of the first words.
  for (const [agent] of AGENTS) {
    await open(agent);
    await conversationIn(page).getByText('Ready.').waitFor({ timeout: 90_000 });
    await page.getByRole('button', { name: 'Send', exact: true }).waitFor();
  }
  for (const [agent] of AGENTS) {
    // Both agents write the same words, word0 to word59. The right conversation has to be on the
    // screen before the watching begins, or those of the other one could be taken for new.
    await open(agent);
    const toScreen = await wordsToScreen(page, model);
    model.script({ text: Array.from({ length: WORDS }, (_, index) => `word${index}`).join(' '), paceMs: 100 });
    await say(page, 'Write words');
    await conversationIn(page)
      .getByText(`word${WORDS - 1}`)
      .waitFor({ timeout: 60_000 });
    // A word stands in the text before its frame is noted, and until then its time is infinite and
    // left out. The pause lets the last ones get theirs.
    await pause(200);
    printFigures(`a word of ${agent} there to the screen`, await toScreen());
  }

  const looks = await page.evaluate(
    async ({ looks: count, ...of }) => {
      const took: number[] = [];
      // One look more than is counted: the first is cut off below.
      for (let look = 0; look <= count; look += 1) {
        const began = performance.now();
        await api.invoke('vantle:rootOperation', of.projectId, of.id, 'projectFiles:list', ['']);
        took.push(performance.now() - began);
      }
      return took.slice(1);
    },
    { projectId: threads[0]?.projectId ?? '', id: threads[0]?.id ?? '', looks: LOOKS },
  );
  printFigures('listing a folder there', looks);
  const { clientFolder, port, user, host, identityFile } = machine;
  // The first ssh opens the connection and keeps it for 30 seconds after its last use; those that
  // follow go through its socket in the home folder and need no login.
  const shared = ['ControlMaster=auto', 'ControlPersist=30', `ControlPath=${join(home.folder, 'bare')}`];
  const bare = [...shared.flatMap((option) => ['-o', option]), '-p', String(port), '-i', identityFile];
  // The cable to the machine runs in this very process, and must not be held up.
  const list = async () => {
    const began = performance.now();
    await once(spawn(join(clientFolder, 'ssh'), [...bare, `${user}@${host}`, 'ls -la'], { stdio: 'ignore' }), 'exit');
    return performance.now() - began;
  };
  // Not counted, since it has to set up the shared connection.
  await list();
  const lists: number[] = [];
  while (lists.length < LOOKS) lists.push(await list());
  printFigures('ls over a shared connection', lists);
  // Comes last because it stops whatever still runs on that machine, the two agents included.
  await printRuns(elsewhere);
}

// One after the other, so that the starts are not measured while agents work.
await printWork();
await printStarts();
