import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import { APP_NAME } from '../../../lib/brand.ts';
import { escapeHtml } from '../../../lib/formats/html.ts';
import { CALLBACK_HOST, MCP_OAUTH_CALLBACK_PATH, redirectUrlFor } from '../../../lib/mcp-oauth-redirect.ts';

export interface AuthorizationAnswer {
  code: string;
  /** The issuer, where the server names itself. */
  iss?: string;
}

export interface CallbackListener {
  redirectUrl: string;
  /** Fails when the server refuses, the time is up or the listener is closed. */
  answer: Promise<AuthorizationAnswer>;
  close(): void;
}

/** Waits on the first free port for the browser to come back with this `state`. */
export async function openCallbackListener(
  ports: readonly number[],
  state: string,
  timeoutMs: number,
): Promise<CallbackListener> {
  let cause: unknown;
  for (const port of ports) {
    try {
      return await listen(port, state, timeoutMs);
    } catch (error) {
      cause = error;
    }
  }
  throw new Error('No loopback port was free for the authorization redirect', { cause });
}

async function listen(port: number, state: string, timeoutMs: number): Promise<CallbackListener> {
  const { promise: answer, resolve, reject } = Promise.withResolvers<AuthorizationAnswer>();
  // It may fail before anybody waits for it.
  answer.catch(() => undefined);
  const server = createServer((request, response) => {
    const url = URL.parse(request.url ?? '', `http://${CALLBACK_HOST}`);
    // Any page may call this port, so a request without the state ends nothing.
    if (url?.pathname !== MCP_OAUTH_CALLBACK_PATH || url.searchParams.get('state') !== state)
      return show(response, 400, 'This is not the sign-in that is waited for.');
    const { code, iss, error, error_description: description } = Object.fromEntries(url.searchParams);
    if (code && !error) {
      show(response, 200, `You can close this tab and go back to ${APP_NAME}.`);
      return resolve({ code, iss });
    }
    const refusal = `The authorization was refused: ${description || error || 'no code came back'}`;
    show(response, 400, refusal);
    reject(new Error(refusal));
  });
  await once(server.listen(port, CALLBACK_HOST), 'listening');
  const timer = setTimeout(() => reject(new Error('The browser did not finish signing in in time')), timeoutMs);
  const address = server.address();
  return {
    redirectUrl: redirectUrlFor(typeof address === 'object' && address ? address.port : port),
    answer,
    close() {
      clearTimeout(timer);
      reject(new Error('Authorization cancelled'));
      server.close();
    },
  };
}

function show(response: ServerResponse, status: number, sentence: string): void {
  response.writeHead(status, {
    'content-type': 'text/html; charset=utf-8',
    'cache-control': 'no-store',
    connection: 'close',
  });
  response.end(
    `<!doctype html><meta name="color-scheme" content="light dark"><title>${APP_NAME}</title><p style="font: 15px/24px system-ui; margin: 48px">${escapeHtml(sentence)}</p>`,
  );
}
