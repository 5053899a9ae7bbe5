/*
 * Drives the OAuth sign-in of an MCP utility over real HTTP, from the first authorization through
 * renewal and revocation to refusal and cancelling. `setUp` joins a test registry, its vault and a
 * protected tool server to one sign-in service, and returns helpers that read the state they
 * share. The service hands out the address to open through `broadcast`; a `browse` callback then
 * fetches it, keeps it, or sends back a return of its own making. Tests steer the rest by emptying
 * the server's token sets and comparing them with what the service holds.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { McpOAuthEvent, McpUtility } from '../src/lib/types/utility.ts';
import { McpOAuthService } from '../src/main/utilities/mcp-oauth/mcp-oauth-service.ts';
import { TestRegistry } from '../src/main/utilities/registry/test-registry.ts';
import { TurnMcpClients } from '../src/main/utilities/utility-orchestration-service/turn-mcp-clients.ts';
import { REGISTRY_PATH } from '../src/main/utilities/registry/utility-registry-service.ts';
import { ProtectedToolServer } from './support/protected-tool-server.ts';

/** `browse` plays the browser. */
async function setUp(browse: (address: URL) => unknown = (address) => fetch(address)) {
  const place = new TestRegistry();
  const server = await ProtectedToolServer.start();
  const { registry, vault } = place;
  const events: McpOAuthEvent[] = [];
  const broadcast = (event: McpOAuthEvent) => {
    events.push(event);
    // The request is not awaited: `broadcast` returns at once, and the sign-in itself waits for
    // the return that this request brings about.
    if (event.kind === 'authorize') void browse(new URL(event.authUrl));
  };
  // Port 0 asks the system for a free port, so no fixed callback port has to be available.
  const oauth = new McpOAuthService({ vault, registry, broadcast, callbackPorts: [0] });
  // The service goes first, while the server, registry and vault it works with still exist.
  onTestFinished(async () => {
    await oauth.dispose();
    await server[Symbol.asyncDispose]();
    place[Symbol.dispose]();
  });
  const config = { transport: 'http', url: server.url };
  const { id } = await registry.create({ kind: 'mcp', name: 'Tracker', description: '', config });
  // Reads the utility anew at each call, so a test that changes its config gets a token judged by
  // the new one.
  const token = async () => oauth.accessToken((await registry.get(id))!);
  const browserOpenings = () => events.filter(({ kind }) => kind === 'authorize').length;
  return { place, server, oauth, id, events, token, browserOpenings };
}

/** The address to which the server would send the browser back, with these parameters. */
function wayBack({ searchParams }: URL, parameters: Record<string, string>): string {
  // The parameters are spread last, so a `state` among them replaces the genuine one. Without it
  // the return carries the state the service is waiting for.
  const query = new URLSearchParams({ state: searchParams.get('state') ?? '', ...parameters });
  return `${searchParams.get('redirect_uri')}?${query.toString()}`;
}

test('two callers share one sign-in, whose secrets stay in the vault until they are revoked', async () => {
  const { place, server, oauth, id, token, browserOpenings } = await setUp();
  // Both calls start before either is awaited, and `toBe` then demands the very same object, not
  // an equal one.
  const [status, joined] = await Promise.all([oauth.authorize(id), oauth.authorize(id)]);
  expect(joined).toBe(status);
  expect(status).toMatchObject({ state: 'connected', enabled: true, accountLabel: 'ada', resource: server.url });
  // Comparing with the whole set also proves that the server issued a single access token.
  expect([await token()]).toEqual([...server.accessTokens]);
  expect(place.fileText(REGISTRY_PATH)).not.toMatch(/access-|refresh-/);
  // The grant still holds, so this call must finish without the browser: the count stays at 1 for
  // three calls.
  await oauth.authorize(id);
  expect(browserOpenings()).toBe(1);

  expect(await oauth.disconnect(id)).toMatchObject({ state: 'not_connected', enabled: false, required: false });
  expect(server.revoked).toEqual([...server.refreshTokens]);
  expect(await place.secretRefs()).toEqual([]);
});

test('a token about to run out is renewed once for all who ask, and a dead grant asks for the browser', async () => {
  const { server, oauth, id, token, browserOpenings } = await setUp();
  server.expiresInSeconds = 5;
  await oauth.authorize(id);
  // With five seconds to live, the first token already counts as running out. Index 0 came with
  // the sign-in, so three answers equal to index 1 mean one renewal shared by the three callers.
  const tokens = await Promise.all([token(), token(), token()]);
  expect(tokens).toEqual(Array(3).fill([...server.accessTokens][1]));

  server.refreshTokens.clear();
  // Asking for a token yields null here and opens no browser, as the count below shows; a new
  // `authorize` is what brings the grant back.
  expect(await token()).toBeNull();
  expect(await oauth.status(id)).toMatchObject({
    state: 'error',
    error: 'MCP OAuth authorization has to be completed in a browser',
  });
  expect(browserOpenings()).toBe(1);
  expect(await oauth.authorize(id)).toMatchObject({ state: 'connected' });
});

test('a token that the server has withdrawn is renewed without a question, for as long as that works', async () => {
  const { place, server, oauth, id } = await setUp();
  await oauth.authorize(id);
  const { registry, vault } = place;
  const mcpSignIn = vi.fn(async () => ({ status: 'unanswered' as const }));
  const log = { dev: vi.fn(), info: vi.fn(), error: vi.fn() };
  const turn = { projectId: 'p', threadId: 't', projectPath: place.root, sessionId: 's', harnessId: 'codex' };
  const clients = new TurnMcpClients(turn, { registry, vault, oauth, executors: { mcpSignIn }, log });
  onTestFinished(() => clients.close());
  const call = async () => clients.callTool((await registry.get(id)) as McpUtility, 'list_errors', {});
  const found = { content: [{ text: 'TypeError in checkout' }] };
  // The client still holds a token that the server no longer knows. The first call has to renew
  // it, and the second shows that the renewed one works.
  server.accessTokens.clear();
  expect([await call(), await call()]).toMatchObject([found, found]);
  expect(mcpSignIn).not.toHaveBeenCalled();

  server.accessTokens.clear();
  server.refreshTokens.clear();
  // The order counts: the first call reports the server's 401, and the one after it ends with the
  // sign-in question unanswered.
  await expect(call()).rejects.toThrow('401');
  await expect(call()).rejects.toThrow('Nobody answered in time');
});

test('a grant does not follow its utility to another host', async () => {
  const { place, oauth, id, token } = await setUp();
  await using other = await ProtectedToolServer.start();
  await oauth.authorize(id);
  // The utility keeps its id and changes its address, so a grant looked up by id alone would still
  // be found.
  await place.registry.change(id, ({ config }) => ({ config: { ...config, transport: 'http', url: other.url } }));
  expect(await token()).toBeNull();
  expect(await oauth.status(id)).toMatchObject({ state: 'not_connected' });
  await oauth.authorize(id);
  expect([await token()]).toEqual([...other.accessTokens]);
});

test('a forged return ends nothing, and cancelling closes the port', async () => {
  const opened = Promise.withResolvers<URL>();
  // The resolver serves as `browse`: the address is caught but not fetched, which keeps the
  // sign-in open until it is cancelled.
  const { oauth, id, events } = await setUp(opened.resolve);
  const signingIn = oauth.authorize(id);
  const forged = wayBack(await opened.promise, { code: 'theirs', state: 'guessed' });
  expect((await fetch(forged)).status).toBe(400);
  expect(await oauth.status(id)).toMatchObject({ state: 'authorizing' });
  expect(await oauth.cancel(id)).toMatchObject({ state: 'not_connected' });
  expect(await signingIn).toMatchObject({ state: 'not_connected' });
  expect(events.at(-1)).toMatchObject({ kind: 'progress', message: 'Authorization cancelled' });
  // The address that answered 400 above now refuses the connection, which shows that the listener
  // is gone.
  await expect(fetch(forged)).rejects.toThrow('fetch failed');
});

// Each row pairs the parameters of the return with a part of the expected error. The second brings
// a code, but names an issuer other than the server that was asked.
test.for<[Record<string, string>, string]>([
  [{ error: 'access_denied' }, 'The authorization was refused: access_denied'],
  [{ code: 'c', iss: 'https://other.test' }, 'from another authorization server'],
])('a return with %j fails the sign-in', async ([parameters, sentence]) => {
  const { oauth, id, events } = await setUp((address) => fetch(wayBack(address, parameters)));
  await expect(oauth.authorize(id)).rejects.toThrow(sentence);
  expect(events.at(-1)).toMatchObject({ kind: 'failed' });
  expect(await oauth.status(id)).toMatchObject({ state: 'error', error: expect.stringContaining(sentence) });
});
