// What the app adds to the first word of a warm Pi session, and what a host saves of the memory of eight processes.
import { join } from 'node:path';
import { isRecord } from '../src/lib/validation.ts';
import { startHarnessProcess } from '../src/main/drivers/harness-process.ts';
import { prepareHarnessInvocation } from '../src/main/drivers/harness-runtime.ts';
import { localRpcTransport, PiRpcClient } from '../src/main/drivers/pi/pi-rpc-client.ts';
import { AgentAtWork } from '../test/support/agents-at-work.ts';
import { ModelServer } from '../test/support/model-server.ts';
import { PiHome } from '../test/support/pi-home.ts';
import { printFigures } from './figures.ts';
import { timeFirstWord } from './support/first-word.ts';
import { megabytesOf } from './support/processes.ts';

/**
 * The loop below runs from round 0 to round 11, so 11 warm rounds are left when the first is set
 * apart.
 */
const MESSAGES = 11;
const SESSIONS = 8;

/** Pi as a user runs it, without any extension. */
async function startPiAlone(cwd: string, agentDirectory: string) {
  const env = { PATH: process.env['PATH'] ?? '', PI_CODING_AGENT_DIR: agentDirectory, PI_OFFLINE: '1' };
  const child = await startHarnessProcess(await prepareHarnessInvocation('pi', [], { cwd, env }));
  // Belong to the question that is running: the time of its first word, and its end. Each ask
  // replaces both, so only one may run at a time.
  let [word, end] = [Promise.withResolvers<number>(), Promise.withResolvers<void>()];
  const client = new PiRpcClient(localRpcTransport(child), {
    onEvent({ type, assistantMessageEvent: update }) {
      // Each piece of text comes through here, but a promise settles once, so the first time
      // stands.
      if (isRecord(update) && update['type'] === 'text_delta') word.resolve(performance.now());
      if (type === 'agent_settled') end.resolve();
    },
  });
  /** Answers the time to the first word. */
  const ask = async (): Promise<number> => {
    // The new promises must be in place before the prompt goes out, or its events would settle the
    // old ones.
    [word, end] = [Promise.withResolvers(), Promise.withResolvers()];
    const began = performance.now();
    await Promise.all([client.prompt({ message: 'Message' }), end.promise]);
    return (await word.promise) - began;
  };
  return { pid: child.pid ?? 0, ask, [Symbol.asyncDispose]: () => client.dispose() };
}

async function measureFirstWord(): Promise<void> {
  await using work = await AgentAtWork.start('TDL Pi');
  // Works in the folder and agent directory of the app's Pi, and is disposed of before work, which
  // owns them.
  await using alone = await startPiAlone(work.folder, join(work.home.folder, '.pi/agent'));
  const rounds: { withApp: number; without: number }[] = [];
  for (let round = 0; round <= MESSAGES; round += 1)
    rounds.push({ withApp: await timeFirstWord(work, round), without: await alone.ask() });
  const [cold, ...warm] = rounds;
  const print = (name: string, of: (round: (typeof rounds)[number]) => number) => printFigures(name, warm.map(of));
  printFigures('Enter to the first word, first turn', [cold?.withApp ?? Number.NaN]);
  print('Enter to the first word, warm', ({ withApp }) => withApp);
  print('Pi alone, warm', ({ without }) => without);
  // Subtracts within each round: 900 ms with the app and 850 ms alone give 50.
  print('more than alone', ({ withApp, without }) => withApp - without);
}

async function measureMemory(): Promise<void> {
  await using model = await ModelServer.start();
  using home = new PiHome(model.url);
  await using processes = new AsyncDisposableStack();
  const pids: number[] = [];
  using agent = home.startDriver();
  for (let count = 0; count < SESSIONS; count += 1) {
    // Each round adds one session to the shared driver and one process of its own, and both have
    // answered a message before memory is read.
    await agent.ask(await agent.driver.createSession(home.project, 'Measured'), 'Message');
    const alone = processes.use(await startPiAlone(home.project, home.agentDirectory));
    await alone.ask();
    pids.push(alone.pid);
  }
  // Reads both while everything still runs. The processes are disposed of when the function is
  // left.
  const [hosted, apart] = [megabytesOf(agent.pids), megabytesOf(pids)];
  printFigures(`${SESSIONS} sessions in one host`, [hosted], 'MB');
  printFigures(`${SESSIONS} processes of Pi alone`, [apart], 'MB');
  printFigures('the share of the host', [(hosted / apart) * 100], '%');
}

// Awaited to its end, so its eight processes are gone before the first word is timed.
await measureMemory();
await measureFirstWord();
