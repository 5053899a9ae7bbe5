/*
 * Runs an OAuth-protected MCP server in the test's own process on a free loopback port. A client
 * registers, is redirected straight back with a code, trades that for tokens and then posts to
 * `/mcp`, where the bearer check lets only known access tokens through to the one tool. The token
 * sets and `revoked` are public, so a test can watch the flow or change it midway.
 */
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { InvalidGrantError, InvalidTokenError } from '@modelcontextprotocol/sdk/server/auth/errors.js';
import { requireBearerAuth } from '@modelcontextprotocol/sdk/server/auth/middleware/bearerAuth.js';
import type { OAuthServerProvider } from '@modelcontextprotocol/sdk/server/auth/provider.js';
import { mcpAuthRouter } from '@modelcontextprotocol/sdk/server/auth/router.js';
import { createMcpExpressApp } from '@modelcontextprotocol/sdk/server/express.js';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import type { OAuthClientInformationFull, OAuthTokens } from '@modelcontextprotocol/sdk/shared/auth.js';

/**
 * Only the middle part holds data, the base64url JSON of the claims; here the email is a single
 * space, so only the username says who the user is.
 */
const ID_TOKEN = `x.${Buffer.from(JSON.stringify({ email: ' ', preferred_username: 'ada' })).toString('base64url')}.x`;

/** A remote MCP server behind OAuth, made of the SDK's own server half. Its user agrees to everything at once. */
export class ProtectedToolServer {
  readonly url: string;
  readonly revoked: string[] = [];
  readonly accessTokens = new Set<string>();
  /** Each is good for one use. */
  readonly refreshTokens = new Set<string>();
  /**
   * Read whenever tokens are issued, so a change reaches only later ones. It is merely what the
   * client is told; to have a token refused, delete it from `accessTokens`.
   */
  expiresInSeconds = 3_600;
  readonly #server: Server;

  static async start(): Promise<ProtectedToolServer> {
    const server = createServer();
    // Port 0 lets the system choose, so the port is known only once the server listens, and the
    // constructor builds its URLs from it.
    await once(server.listen(0, '127.0.0.1'), 'listening');
    return new ProtectedToolServer(server);
  }

  private constructor(server: Server) {
    const address = server.address();
    const origin = `http://127.0.0.1:${typeof address === 'object' ? address?.port : ''}`;
    this.#server = server;
    this.url = `${origin}/mcp`;
    const provider = this.#provider();
    const app = createMcpExpressApp();
    app.use(mcpAuthRouter({ provider, issuerUrl: new URL(origin), resourceServerUrl: new URL(this.url) }));
    // The SDK's router serves the metadata under this path because the resource is `/mcp`; a 401
    // points the client to it.
    const resourceMetadataUrl = `${origin}/.well-known/oauth-protected-resource/mcp`;
    app.post('/mcp', requireBearerAuth({ verifier: provider, resourceMetadataUrl }), serveTools);
    server.on('request', app);
  }

  async [Symbol.asyncDispose](): Promise<void> {
    // Kept-alive connections would otherwise hold back the `close` event awaited next.
    this.#server.close().closeAllConnections();
    await once(this.#server, 'close');
  }

  #provider(): OAuthServerProvider {
    const clients = new Map<string, OAuthClientInformationFull>();
    const challenges = new Map<string, string>();
    const issue = (): OAuthTokens => {
      const [access_token, refresh_token] = [`access-${randomUUID()}`, `refresh-${randomUUID()}`];
      this.accessTokens.add(access_token);
      this.refreshTokens.add(refresh_token);
      return {
        access_token,
        refresh_token,
        token_type: 'Bearer',
        expires_in: this.expiresInSeconds,
        id_token: ID_TOKEN,
      };
    };
    return {
      clientsStore: {
        getClient: (id) => clients.get(id),
        registerClient(client) {
          const registered = { ...client, client_id: randomUUID() };
          clients.set(registered.client_id, registered);
          return registered;
        },
      },
      async authorize(_, { redirectUri, state = '', codeChallenge }, response) {
        const code = randomUUID();
        challenges.set(code, codeChallenge);
        response.redirect(`${redirectUri}?${new URLSearchParams({ code, state }).toString()}`);
      },
      // The SDK compares this with the client's verifier before it calls
      // `exchangeAuthorizationCode`, which therefore ignores its arguments.
      challengeForAuthorizationCode: async (_, code) => challenges.get(code) ?? '',
      exchangeAuthorizationCode: async () => issue(),
      exchangeRefreshToken: async (_, token) => {
        // `delete` tests and removes in one step: a token's first use answers true, its second
        // false and so an invalid grant.
        if (!this.refreshTokens.delete(token)) throw new InvalidGrantError('The refresh token is used up');
        return issue();
      },
      verifyAccessToken: async (token) => {
        if (!this.accessTokens.has(token)) throw new InvalidTokenError('Unknown token');
        // The SDK demands an expiry in seconds, not milliseconds. Counted anew at each check, it
        // always lies a minute ahead.
        return { token, clientId: '', scopes: [], expiresAt: Date.now() / 1_000 + 60 };
      },
      revokeToken: async (_, { token }) => void this.revoked.push(token),
    };
  }
}

async function serveTools(request: IncomingMessage & { body?: unknown }, response: ServerResponse): Promise<void> {
  const tools = new McpServer({ name: 'error-tracker', version: '1' });
  tools.registerTool(
    'list_errors',
    { description: 'The errors of the last day', annotations: { readOnlyHint: true } },
    () => ({
      content: [{ type: 'text', text: 'TypeError in checkout' }],
    }),
  );
  // Without a session id generator the transport is stateless, so each request gets its own server
  // and transport.
  const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: undefined });
  await tools.connect(transport);
  // The app's JSON parser has already consumed the stream, so the parsed body must be handed over.
  await transport.handleRequest(request, response, request.body);
}
