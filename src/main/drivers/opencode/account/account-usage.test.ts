import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import { readOpenCodeAccountUsage } from './account-usage.ts';

test("an account's limits are read with its own key; without a key or a subscription there are none", async () => {
  const usage = {
    rolling: { percent: 12, resetsAt: '2030-01-01T00:00:00Z', status: 'ok' },
    weekly: { percent: 130 },
    monthly: { status: 'ok' },
  };
  let requests = 0;
  await using server = createServer(({ headers }, response) => {
    requests += 1;
    response.writeHead(headers.authorization === 'Bearer go' ? 200 : 403).end(JSON.stringify({ usage }));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const read = (store: object) =>
    readOpenCodeAccountUsage({ XDG_DATA_HOME: '/nowhere', OPENCODE_AUTH_CONTENT: JSON.stringify(store) }, 'v1', url);

  expect(await read({ openai: { key: 'other' } })).toBeNull();
  expect(requests).toBe(0);
  expect(await read({ opencode: { key: 'zen' } })).toBeNull();
  expect((await read({ opencode: { key: 'zen' }, 'opencode-go': { key: 'go' } }))?.rateLimits).toMatchObject([
    { id: 'opencode-go:rolling', usedPercent: 12, resetsAt: Date.UTC(2030, 0), windowMinutes: 300 },
    { id: 'opencode-go:weekly', usedPercent: 100 },
  ]);
});
