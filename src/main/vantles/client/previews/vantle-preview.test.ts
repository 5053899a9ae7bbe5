/*
 * Opens previews through a test service and SSH to a second machine, and visits them with plain
 * HTTP requests as a browser would. The first two tests share one VantlePreview, which the second
 * disposes of at its end, so their order counts and the third makes its own. Real files and a
 * small development server on that machine show what passes through.
 */
import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { SecondMachine } from '../../../../../test/support/second-machine.ts';
import { VantleSsh } from '../../ssh/vantle-ssh.ts';
import { startTestVantleService, VANTLE } from '../test-vantle-service.ts';
import { VantleService } from '../vantle-service.ts';
import { VantlePreview } from './vantle-preview.ts';

const PORT = 45_173;
/** Says what it was asked, and repeats what comes through a socket. */
const DEVELOPMENT_SERVER = `
const server = require('http').createServer((request, response) => {
  if (request.url === '/slow') return setTimeout(() => response.writeHead(200, { connection: 'close' }).end('slow'), 300);
  response.end(JSON.stringify([request.method, request.url, request.headers.host, request.headers.cookie ?? '']));
});
server.on('upgrade', ({ headers }, socket) => {
  socket.write('HTTP/1.1 101 Switching Protocols\\r\\nUpgrade: echo\\r\\nConnection: Upgrade\\r\\n\\r\\n' + headers.origin + ' ');
  socket.pipe(socket);
});
server.listen(${PORT}, '127.0.0.1');`;

let started: Awaited<ReturnType<typeof startTestVantleService>>;
let machine: SecondMachine;
let ssh: VantleSsh;
let service: VantleService;
let previews: VantlePreview;

beforeAll(async () => {
  started = await startTestVantleService();
  ({ machine, ssh, service } = started);
  previews = new VantlePreview(service, ssh);
}, 60_000);

afterAll(async () => {
  await previews.dispose();
  await started.stop();
});

/**
 * Follows no redirect, since the cookie and the location stand on the first answer. Only the name
 * and value of the cookie are kept, as a browser sends them back.
 */
async function enter(address: string): Promise<{ answer: Response; origin: string; headers: { cookie: string } }> {
  const answer = await fetch(address, { redirect: 'manual' });
  const cookie = answer.headers.get('set-cookie')?.split(';')[0] ?? '';
  return { answer, origin: new URL(address).origin, headers: { cookie } };
}

test('A folder of the Vantle is shown to whoever has its address', async () => {
  const folder = join(machine.homeFolder, 'site');
  mkdirSync(folder);
  writeFileSync(join(folder, 'index.html'), '<h1>Hi');
  writeFileSync(join(folder, 'ä b.css'), Buffer.alloc(300_000, 'a'));
  const root = join(machine.home, 'site');
  const address = await previews.open(VANTLE, root);
  const { answer, origin, headers } = await enter(address);
  expect([await answer.text(), answer.headers.get('content-type')]).toEqual(['<h1>Hi', 'text/html; charset=utf-8']);
  // More at once than are read at a time.
  const sizes = Array.from({ length: 7 }, async () => (await fetch(`${origin}/ä b.css?v`, { headers })).text());
  // Four are read at a time and three wait; the seven also stay within the eight connections a
  // preview accepts.
  expect((await Promise.all(sizes)).map(({ length }) => length)).toEqual(Array.from({ length: 7 }, () => 300_000));
  // The first goes without the cookie and gets 404. A lone % cannot be decoded, hence 400. The
  // escaped slash keeps fetch from resolving the dots, so ../.ssh/known_hosts reaches the read,
  // whose failure gives 404.
  const statuses = ['/index.html', '/%', '/..%2f.ssh/known_hosts'].map(async (path, at) => {
    return (await fetch(origin + path, at === 0 ? {} : { headers })).status;
  });
  expect(await Promise.all(statuses)).toEqual([404, 400, 404]);

  const next = await previews.open(VANTLE, root);
  expect(next).not.toBe(address);
  await expect(fetch(address)).rejects.toThrow();
  await expect(previews.open(VANTLE, join(root, 'none'))).rejects.toThrow('ENOENT');
}, 60_000);

test('A development server of the Vantle takes the page for one of its own machine', async () => {
  // The script arrives on standard input. With its output sent elsewhere, the server in the
  // background does not hold the command open.
  await ssh.execute(VANTLE, `cat > server.cjs; node server.cjs >/dev/null 2>&1 &`, DEVELOPMENT_SERVER);
  const entrance = await previews.openPort(VANTLE, PORT);
  const { answer, origin, headers } = await enter(entrance);
  expect([answer.status, answer.headers.get('location')]).toEqual([302, '/']);
  // Leading slashes are dropped: //a?b would otherwise send the browser to a host named a.
  for (const path of ['a?b', '//a?b'])
    expect((await enter(entrance + path)).answer.headers.get('location')).toBe('/a?b');
  const cookie = `theme=dark; ${headers.cookie}`;
  const asked = await fetch(`${origin}/a?b`, { method: 'POST', body: 'c', headers: { cookie } });
  // The preview's own cookie is taken out, and the host is the server's, not the preview's.
  expect(await asked.json()).toEqual(['POST', '/a?b', `127.0.0.1:${PORT}`, 'theme=dark']);
  expect((await fetch(`${origin}/a`)).status).toBe(404);
  // Many such servers end the connection with each answer.
  const slow = Array.from({ length: 6 }, async () => (await fetch(`${origin}/slow`, { headers })).text());
  // Four connections are allowed at once, so two requests must get a new one after another has
  // ended.
  expect(await Promise.all(slow)).toEqual(Array.from({ length: 6 }, () => 'slow'));

  const upgrade = { ...headers, origin, connection: 'Upgrade', upgrade: 'echo' };
  const socket = request(origin, { headers: upgrade }).end();
  const [, stream, head] = await once(socket, 'upgrade');
  // The first bytes after the handshake may already have come along with it.
  let text = String(head);
  stream.on('data', (chunk: Buffer) => (text += String(chunk)));
  stream.write('hello');
  await expect.poll(() => text).toBe(`http://127.0.0.1:${PORT} hello`);
  stream.destroy();

  await previews.dispose();
  await expect(fetch(origin)).rejects.toThrow();
  await expect(previews.openPort(VANTLE, PORT)).rejects.toThrow('The Vantle previews are closed.');
}, 60_000);

test('Any number of previews can be opened, and the one that was left the longest goes', async () => {
  const many = new VantlePreview(service, ssh);
  onTestFinished(() => many.dispose());
  const opened: string[] = [];
  // One more than the sixteen that may be open. They open one after another, as only four openings
  // may be under way and the order decides which goes.
  for (let number = 0; number < 17; number += 1) {
    mkdirSync(join(machine.homeFolder, `site-${number}`), { recursive: true });
    opened.push(await many.open(VANTLE, join(machine.home, `site-${number}`)));
  }
  // An empty folder answers 404, which still counts as open; only a failed fetch gives false.
  const isOpen = await Promise.all(opened.map((address) => fetch(address).then(Boolean, () => false)));
  expect(isOpen).toEqual(opened.map((_address, number) => number > 0));
}, 60_000);
