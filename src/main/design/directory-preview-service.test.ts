/*
 * Runs the preview service against real folders under the system's temporary directory, with real
 * HTTP requests and a registry of its own. Each test begins with `shop/index.html` holding `one`
 * and an empty `shop/parts`. The `changed` hook pushes the origins it is given into `changes`,
 * which the tests empty and then poll, so that one batch of writes can be told from the next.
 */
import { mkdirSync, mkdtempSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { AppServiceRegistry } from '../system/app-service-registry.ts';
import { DirectoryPreviewService } from './directory-preview-service.ts';

let home: string;
let services: AppServiceRegistry;
let previews: DirectoryPreviewService;
let changes: string[];

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'served-'));
  services = new AppServiceRegistry();
  previews = new DirectoryPreviewService(services);
  changes = [];
  previews.changed.add((origin) => changes.push(origin));
  mkdirSync(join(home, 'shop/parts'), { recursive: true });
  writeFileSync(join(home, 'shop/index.html'), 'one');
});
afterEach(async () => {
  // The servers go first, so that none still serves a folder while it is being removed.
  await previews.dispose();
  rmSync(home, { recursive: true });
});

const read = async (url: string): Promise<string> => (await fetch(url)).text();
/**
 * Empties the list before it waits, so a change told before the call does not count and the poll
 * ends only with a later one.
 */
const nextChange = async (): Promise<void> => {
  changes.length = 0;
  await expect.poll(() => changes.length).toBeGreaterThan(0);
};

test('what is written in a folder is told once for each batch, also after the folder was made anew', async () => {
  const { url } = await previews.open(join(home, 'shop'));
  // Once by itself, for what was written before anybody listened.
  await nextChange();
  changes.length = 0;
  for (const name of ['a.css', 'parts/b.js', 'index.html']) writeFileSync(join(home, 'shop', name), 'two');
  // Still part of the same batch: four writes in a row, and the poll passes once the list holds
  // exactly one origin.
  writeFileSync(join(home, 'shop/.hidden'), '');
  await expect.poll(() => changes).toEqual([new URL(url).origin]);
  rmSync(join(home, 'shop'), { recursive: true });
  await nextChange();
  mkdirSync(join(home, 'shop'));
  writeFileSync(join(home, 'shop/index.html'), 'three');
  expect(await read(`${url}index.html`)).toBe('three');
  await nextChange();
  changes.length = 0;
  writeFileSync(join(home, 'shop/index.html'), 'four');
  await expect.poll(() => changes.length).toBe(1);
});

test('pages of a folder that was moved away are told when it is back', async () => {
  const { url } = await previews.open(join(home, 'shop'));
  await nextChange();
  renameSync(join(home, 'shop'), join(home, 'aside'));
  await nextChange();
  // The server outlives its folder: it answers with 404 while the folder is away, and the same
  // address works again once it is back.
  expect((await fetch(`${url}index.html`)).status).toBe(404);
  renameSync(join(home, 'aside'), join(home, 'shop'));
  await nextChange();
  expect(await read(`${url}index.html`)).toBe('one');
});

test('a moved folder keeps its address, and a taken port is no failure', async () => {
  const first = await previews.open(join(home, 'shop'));
  // This folder is served and then deleted, so its own move must fail below without failing the
  // relocation of `shop` around it.
  mkdirSync(join(home, 'shop/gone'));
  await previews.open(join(home, 'shop/gone'));
  rmSync(join(home, 'shop/gone'), { recursive: true });
  const inner = await previews.open(join(home, 'shop/parts'));
  renameSync(join(home, 'shop'), join(home, 'store'));
  // The project may be known by a link.
  symlinkSync(home, join(home, 'link'));
  // `link/shop` no longer exists by now, as `shop` has been renamed, yet it must still be matched
  // to the canonical root that was served.
  await previews.relocate(join(home, 'link/shop'), join(home, 'store'));
  expect(await read(`${first.url}index.html`)).toBe('one');
  expect(previews.registrationFor(first.root)).toBeUndefined();
  // `parts` has a server of its own, which moves along under its relative path and keeps its port.
  expect(previews.registrationFor(join(home, 'store/parts'))?.port).toBe(inner.port);
  expect(previews.rootForOrigin(new URL(first.url).origin)).toBe(join(home, 'store'));
  // A failure of the named folder itself is passed on, and the server goes on serving from where
  // it was.
  await expect(previews.relocate(join(home, 'store'), join(home, 'none'))).rejects.toThrow('ENOENT');
  expect(await read(`${first.url}index.html`)).toBe('one');

  // Port 0 lets the system choose a free port, which is then surely taken when `open` asks for it.
  const taken = createServer().listen(0, '127.0.0.1');
  await new Promise((resolve) => taken.once('listening', resolve));
  const { port } = taken.address() as AddressInfo;
  mkdirSync(join(home, 'other'));
  expect((await previews.open(join(home, 'other'), { port })).port).not.toBe(port);
  taken.close();
  await previews.dispose();
  expect(services.list()).toEqual([]);
  // With no port passed, `open` asks `formerPort`. The port of the first server is free again
  // after the disposal above.
  previews.formerPort = (root) => (root === join(home, 'other') ? first.port : undefined);
  expect((await previews.open(join(home, 'other'))).port).toBe(first.port);
});

test('the app answers its own paths, whatever lies in the folder', async () => {
  mkdirSync(join(home, 'shop/__tdl'));
  writeFileSync(join(home, 'shop/__tdl/canvas.html'), 'mine');
  const { url } = await previews.open(join(home, 'shop'));
  expect(await read(`${url}__tdl/canvas.html`)).toContain('data-tdl-frame="index.html"');
  expect((await fetch(`${url}__tdl/canvas.css`)).headers.get('content-type')).toBe('text/css; charset=utf-8');
});
