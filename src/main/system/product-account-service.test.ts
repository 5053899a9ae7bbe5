/*
 * Takes one account through status, refused sign-ins, sign-up and sign-out against an HTTP server
 * on the loopback address, with maps in place of file storage and vault. The server records what
 * reaches it, and the final expectations read that record, so the calls must stay in this order.
 */
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { text } from 'node:stream/consumers';
import { expect, it } from 'vitest';
import { ProductAccountService } from './product-account-service.ts';

it('signs in and out, keeps the session in the vault alone, and sends no password in the clear', async () => {
  const asked: unknown[] = [];
  const answer = async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    const body = JSON.parse(await text(request));
    // Recorded before the reply is chosen, so refused requests count too.
    asked.push([request.url, body, request.headers.authorization]);
    const refused = body.password === 'wrong';
    response
      .writeHead(refused ? 401 : 200)
      .end(JSON.stringify(refused ? { message: 'Wrong password' } : { token: 'session-1' }));
  };
  // Port 0 lets the system pick a free port, which is known once the server is listening.
  const server = createServer((...exchange) => void answer(...exchange)).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const address = server.address();
  const apiBase = `http://127.0.0.1:${typeof address === 'object' && address?.port}/api`;
  const files = new Map<string, unknown>();
  const secrets = new Map<string, string>();
  const service = new ProductAccountService({
    storage: {
      read: async (path) => files.get(path) ?? null,
      write: async (path, value) => void files.set(path, value),
    },
    vault: () => ({
      save: async (value, ref) => (secrets.set(ref, value), ref),
      resolve: async (ref) => secrets.get(ref) ?? '',
      exists: async (ref) => secrets.has(ref),
      remove: async (ref) => void secrets.delete(ref),
    }),
    log: { dev: () => {}, info: () => {}, error: () => {} },
  });
  // The password's trailing space must arrive in the recorded body, so trimming it would fail the
  // test.
  const details = { apiBase, email: 'ann@example.test', password: 'pass word ' };
  expect(await service.status()).toEqual({ signedIn: false });
  await expect(service.signIn({ ...details, apiBase: 'http://example.test' })).rejects.toThrow(
    'must begin with https://',
  );
  await expect(service.signIn({ ...details, password: 'wrong' })).rejects.toThrow('Wrong password');
  expect(await service.signIn({ ...details, name: 'Ann' })).toEqual({
    signedIn: true,
    apiBase: `${apiBase}/`,
    email: 'ann@example.test',
    name: 'Ann',
  });
  // The vault must hold one value, the token, and the stored file neither token nor password.
  expect([...secrets.values(), JSON.stringify([...files])]).toEqual([
    'session-1',
    expect.not.stringMatching(/pass word|session-1/),
  ]);
  expect(await service.signOut()).toMatchObject({ signedIn: false, email: 'ann@example.test' });
  expect(asked.slice(1)).toEqual([
    ['/api/v1/sign-up', { email: 'ann@example.test', password: 'pass word ', name: 'Ann' }, undefined],
    ['/api/v1/sign-out', {}, 'Bearer session-1'],
  ]);
  server.close();
});
