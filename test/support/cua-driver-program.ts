/*
 * Puts a command line around the computer-use engine: it tells its version, lists its subcommands
 * or serves tools over stdin and stdout. When serving, each line is one JSON-RPC message, which is
 * passed to the engine and answered on a line of its own. With any other argument, or none, it
 * complains on stderr and exits with 1.
 */
import { createInterface } from 'node:readline';
import { CuaDriver } from '@trycua/cua-driver';

/** The driver's engine comes as a package; this gives it the command line that the app asks. */
const VERSION = '0.34.0';

interface Request {
  id?: number | string;
  method: string;
  params?: { name?: string; arguments?: object };
}

async function serveTools(): Promise<void> {
  const driver = CuaDriver.create(undefined);
  const answer = async ({ method, params }: Request): Promise<unknown> => {
    if (method === 'initialize')
      return {
        protocolVersion: '2025-03-26',
        capabilities: { tools: {} },
        serverInfo: { name: 'cua-driver', version: VERSION },
      };
    if (method === 'tools/list') {
      const listed: unknown = JSON.parse(await driver.listToolsJson());
      // The protocol wants an object with the tools in it, so a bare list is wrapped.
      return Array.isArray(listed) ? { tools: listed } : listed;
    }
    if (method === 'tools/call')
      return JSON.parse((await driver.callTool(params?.name ?? '', JSON.stringify(params?.arguments ?? {}))).rawJson);
    throw new Error(`Method not found: ${method}`);
  };
  const lines = createInterface({ input: process.stdin });
  lines.on('line', (line) => {
    const request = JSON.parse(line) as Request;
    // A message without an id is a notification and must get no answer; an id of 0 still gets one.
    if (request.id === undefined) return;
    const send = (body: object): void =>
      void process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', id: request.id, ...body })}\n`);
    // Nothing waits here, so answers can overtake each other and are matched by id. A failure,
    // such as an unknown method, becomes an error answer and the serving goes on.
    answer(request).then(
      (result) => send({ result }),
      (error: unknown) => send({ error: { code: -32_000, message: String(error) } }),
    );
  });
  // Ends the program with its input, even if a call is still running.
  lines.on('close', () => process.exit());
}

switch (process.argv[2]) {
  case '--version':
    console.log(`cua-driver ${VERSION}`);
    break;
  case 'manifest':
    console.log(JSON.stringify({ subcommands: [{ name: 'mcp' }, { name: 'serve' }] }));
    break;
  case 'mcp':
    await serveTools();
    break;
  default:
    console.error('Cua Driver daemon is not running');
    process.exitCode = 1;
}
