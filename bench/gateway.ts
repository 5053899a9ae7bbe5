// What the gateway adds to a call of a server's tool and to the start of a turn, with 200 utilities registered.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { request, type IncomingMessage } from 'node:http';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { StdioMcpClient } from '../src/main/utilities/mcp/stdio-mcp-client.ts';
import { TestRegistry } from '../src/main/utilities/registry/test-registry.ts';
import { UtilityOrchestrationService } from '../src/main/utilities/utility-orchestration-service/utility-orchestration-service.ts';
import { UtilityRuntimeService } from '../src/main/utilities/utility-runtime-service.ts';
import { AgentAtWork } from '../test/support/agents-at-work.ts';
import { printFigures } from './figures.ts';
import { timeFirstWord } from './support/first-word.ts';

const UTILITIES = 200;
const CALLS = 300;
const TURNS = 40;
const MESSAGES = 9;
/**
 * The same server is used through the gateway, directly and by the command line alone, so its own
 * speed is in both sides of each comparison. It runs with the Node.js that runs this benchmark.
 */
const SERVER = { command: process.execPath, args: [join(import.meta.dirname, '../test/support/tool-server.ts')] };

async function timed(work: () => Promise<unknown>): Promise<number> {
  const began = performance.now();
  await work();
  return performance.now() - began;
}

async function repeated(times: number, measure: (round: number) => Promise<number>): Promise<number[]> {
  const figures: number[] = [];
  // One at a time, so that measurements do not slow each other.
  for (let round = 0; round < times; round += 1) figures.push(await measure(round));
  return figures;
}

async function measureGateway(): Promise<void> {
  using place = new TestRegistry();
  const { storage, registry, root } = place;
  const instructions = 'Read https://docs.vendor.example/guide and set VENDOR_API_KEY first. '.repeat(60);
  // Even numbers are servers and odd ones skills, a hundred of each. The one kept here is number 0
  // and so a server, which the calls of its tool below depend on.
  const [server] = await registry.createMany(
    Array.from({ length: UTILITIES }, (_, index) => ({
      name: `Utility ${index}`,
      description: `Looks after the ledger's part number ${index}, from its invoices to its reports.`,
      ...(index % 2
        ? { kind: 'skill', config: { instructions } }
        : { kind: 'mcp', config: { transport: 'stdio', ...SERVER } }),
    })),
  );
  const gateway = new UtilityOrchestrationService(place.services);
  const runtimes = new UtilityRuntimeService(storage);
  // A turn's preparation as measured: starting it at the gateway, then having the runtime prepared
  // with the server that the gateway answered, which is also written into the configuration file.
  const prepare = async () => {
    const turn = await gateway.startTurn({
      harnessId: 'claude-code',
      projectId: 'ledger',
      threadId: 'thread',
      sessionId: 'session',
      projectPath: root,
      permissionLevel: 'auto_review',
      nativeCapabilities: [],
      budgetContext: { selectedModelInputTokens: 0, composedTurnTokens: 0, parentTurnId: 'turn' },
      resolveExecutingModelVisionCapable: async () => true,
      attributeReinjectedResult: () => {},
    });
    const configFiles = [{ id: 'mcp', relativePath: 'claude/mcp.json', content: JSON.stringify(turn.server) }];
    await runtimes.prepare({ projectPath: root, resolvedUtilities: [turn.server] }, { configFiles });
    return turn;
  };
  printFigures("preparing a turn's tools", await repeated(TURNS, () => timed(prepare)), 'ms', 1);

  // The calls below need a turn's address and token. This takes one more, outside the timing.
  const { url, token } = (await prepare()).directEndpoint;
  const post = async (route: string, input: object): Promise<void> => {
    const sent = request(url + route, { method: 'POST', headers: { authorization: `Bearer ${token}` } });
    // Ending the request returns the request itself, so the listener is in place before a response
    // can come. A failed connection rejects here.
    const [response]: IncomingMessage[] = await once(sent.end(JSON.stringify(input)), 'response');
    // Read to its end, so the time covers the whole answer and not just its headers.
    const body = response && (await text(response));
    if (response?.statusCode !== 200) throw new Error(body);
  };
  const search = () => timed(() => post('/search', { query: 'vendor invoices' }));
  printFigures('a search', await repeated(TURNS, search), 'ms', 1);
  // The search starts its own clock after the pause, so the 1,050 ms are not in the figure.
  const afterPause = () => new Promise((resolve) => setTimeout(resolve, 1_050)).then(search);
  printFigures('a search that reads the registry anew', await repeated(MESSAGES, afterPause), 'ms', 1);

  // Done once before the loop, so that the timed calls hold the invocation alone.
  await post('/activate', { utility_id: server?.id });
  const direct = await StdioMcpClient.connect(SERVER.command, SERVER.args, {});
  const input = { who: 'Bob' };
  // Each round takes one call through the gateway and then one directly: 5.2 ms and 3.0 ms give
  // 2.2. A single difference can fall below zero when the direct call happens to be slow.
  const added = async () =>
    (await timed(() => post('/invoke', { utility_id: server?.id, operation: 'greet', input }))) -
    (await timed(() => direct.callTool('greet', input)));
  printFigures('added to a call of a tool', await repeated(CALLS, added), 'ms', 1);
  await Promise.all([direct.close(), gateway.dispose(), runtimes.dispose()]);
}

/** In turns, so that both meet the same load. */
async function measureFirstWord(): Promise<void> {
  await using work = await AgentAtWork.start('Claude Code');
  const { model, home, folder } = work;
  const alone = async (): Promise<number> => {
    // The model's answer has to be laid ready before the command asks for it.
    model.script({ text: 'Answer' });
    const config = JSON.stringify({ mcpServers: { trivial: SERVER } });
    const streaming = ['--output-format', 'stream-json', '--verbose', '--include-partial-messages'];
    const began = performance.now();
    // The environment holds just the path, the test's home and the model's settings, so settings
    // from the developer's own shell do not reach the command. It works in the same folder as the
    // app's agent.
    const child = spawn(
      join(import.meta.dirname, '../node_modules/.bin/claude'),
      ['-p', 'Message', ...streaming, '--mcp-config', config, '--strict-mcp-config'],
      {
        cwd: folder,
        env: { PATH: process.env['PATH'], HOME: home.folder, ...model.claudeEnvironment },
        stdio: ['ignore', 'pipe', 'inherit'],
      },
    );
    // Stays NaN until a piece of output holds a text delta, and only the first such piece sets it.
    // If none came, the round's figure would be NaN.
    let firstWord = Number.NaN;
    child.stdout.on('data', (data: Buffer) => {
      if (Number.isNaN(firstWord) && data.includes('text_delta')) firstWord = performance.now() - began;
    });
    // The close event comes after the output has been read to its end, which the exit event does
    // not promise.
    await once(child, 'close');
    return firstWord;
  };
  const rounds: [withApp: number, without: number][] = [];
  // The elements of the pair are evaluated in order, so the command alone starts only when the
  // app's measurement is over.
  for (let round = 0; round < MESSAGES; round += 1) rounds.push([await timeFirstWord(work, round), await alone()]);
  printFigures(
    'Enter to the first word',
    rounds.map(([withApp]) => withApp),
  );
  printFigures(
    'claude -p alone, with one server',
    rounds.map(([, without]) => without),
  );
  // Taken round by round. The median of these differences need not equal the difference of the two
  // medians above.
  printFigures(
    'more than alone',
    rounds.map(([withApp, without]) => withApp - without),
  );
}

// The first part closes its servers before the second starts, so neither is a load on the other.
await measureGateway();
await measureFirstWord();
