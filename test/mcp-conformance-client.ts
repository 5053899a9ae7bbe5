/*
 * Connects to the MCP server whose address is the last argument, lists its tools and calls the
 * first one. When the server refuses with 401 or 403, it signs in and tries again. Any other
 * failure ends the program with an error.
 */
import { withTimeout } from '../src/lib/async/timing.ts';
import { parseJson } from '../src/lib/formats/parse-json.ts';
import { isRecord } from '../src/lib/validation.ts';
import { textOf } from '../src/lib/wire-readers.ts';
import { McpOAuthService } from '../src/main/utilities/mcp-oauth/mcp-oauth-service.ts';
import { connectMcpServer } from '../src/main/utilities/mcp/mcp-connection.ts';
import { mcpOAuthChallengeHeader } from '../src/main/utilities/mcp/mcp-failures.ts';
import { TestRegistry } from '../src/main/utilities/registry/test-registry.ts';

/** The app's MCP client and sign-in as a program for the conformance suite. It also plays the user and their browser. */

const MOST_SIGN_INS = 2;
/** One scenario would hold its call for a minute, waiting to ask the user something. */
const CALL_LIMIT_MS = 10_000;

using place = new TestRegistry();
const { registry, vault } = place;
const { id } = await registry.create({
  kind: 'mcp',
  name: 'Scenario',
  description: '',
  config: { transport: 'http', url: process.argv.at(-1) },
});
const oauth = new McpOAuthService({
  vault,
  registry,
  // All scenarios run at once.
  callbackPorts: [0],
  broadcast: (event) => {
    // Fetching the address stands in for the user who opens it and agrees. Nobody waits for it
    // here, as the sign-in goes on by itself.
    if (event.kind === 'authorize') void fetch(event.authUrl);
  },
});
const context = parseJson(process.env['MCP_CONFORMANCE_CONTEXT'] ?? '');
const ownClient = isRecord(context)
  ? { clientId: textOf(context, 'client_id'), clientSecret: textOf(context, 'client_secret') }
  : {};

async function useServer(): Promise<void> {
  const utility = await registry.get(id);
  if (utility?.kind !== 'mcp') throw new Error('The server is gone');
  // Asked for anew on every try, so the one after a sign-in can carry its token.
  const authorization = await oauth.accessToken(utility);
  const client = await connectMcpServer({ config: utility.config, environment: {}, credentials: [], authorization });
  try {
    const [tool] = await client.listTools();
    if (tool) await withTimeout(client.callTool(tool.name, { a: 2, b: 3 }), CALL_LIMIT_MS, 'No answer');
  } finally {
    await client.close();
  }
}

for (let signIns = 0; ; signIns++) {
  try {
    await useServer();
    break;
  } catch (refusal) {
    // Two sign-ins allow three tries: the refusal that comes with signIns at 2 is thrown on.
    if (signIns === MOST_SIGN_INS || !/\(40[13]\)/.test(String(refusal))) throw refusal;
    // The challenge is noted first, so that it is known when the sign-in begins.
    await oauth.noteChallenge(id, mcpOAuthChallengeHeader(refusal));
    await oauth.authorize(id, ownClient);
  }
}
