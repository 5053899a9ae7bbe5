/*
 * Checks the way of a prototype from its planned id to the page in a browser, with real files and
 * a real local server. Before each test a small site is written into a temporary project, and the
 * project is deleted afterwards. The finalize helper records that site, with single inputs
 * replaced where a test wants a refusal. The last test registers the folder with the preview
 * service directly, since serving does not depend on a record.
 */
import { cp, mkdir, mkdtemp, readFile, readlink, rename, rm, symlink, truncate, writeFile } from 'node:fs/promises';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { planPrototypeGeneration } from '../../../lib/planning/prototype-plan.ts';
import { AppServiceRegistry } from '../../system/app-service-registry.ts';
import {
  finalizePrototypeArtifact,
  PROTOTYPE_ASSET_BYTE_LIMIT,
  resolvePrototypeArtifactPaths,
} from './prototype-artifacts.ts';
import { PrototypePreviewService } from './prototype-preview-service.ts';

let projectRoot: string;
let folder: string;
const sketch = { featureSlug: 'checkout', prototypeId: 'L1', fidelity: 'lofi', entryFile: 'index.html' } as const;
/**
 * The spaces around the title show that it is trimmed, and the fixed time makes the whole record
 * comparable.
 */
const finalize = (input: { title?: string; entryFile?: string; projectRoot?: string } = {}) =>
  finalizePrototypeArtifact({ ...sketch, title: ' One list ', createdAt: 5, projectRoot, ...input });

beforeEach(async () => {
  projectRoot = await mkdtemp(join(tmpdir(), 'prototypes-'));
  folder = join(projectRoot, '.tdl/specs/checkout/prototypes/L1');
  await mkdir(join(folder, 'assets'), { recursive: true });
  await writeFile(join(folder, 'index.html'), '<link rel="stylesheet" href="assets/a.css">');
  await writeFile(join(folder, 'assets/a.css'), 'p {}');
});
afterEach(() => rm(projectRoot, { recursive: true }));

test('prototypes are planned in pairs', () => {
  // Three prototypes make two batches: a full pair and the one left over.
  const ids = planPrototypeGeneration('lofi', 3).map((batch) => batch.map(({ id }) => id));
  expect(ids).toEqual([['L1', 'L2'], ['L3']]);
  expect(planPrototypeGeneration('hifi')).toEqual([[{ id: 'H1', fidelity: 'hifi' }]]);
  for (const count of [0, 21, 1.5])
    expect(() => planPrototypeGeneration('lofi', count)).toThrow('Prototype count must be between 1 and 20');
  // The first two fail the pattern for features, the last two the one for prototype ids.
  for (const [feature, id] of [
    ['-checkout', 'L1'],
    ['Checkout', 'L1'],
    ['checkout', 'L01'],
    ['checkout', '../L1'],
  ] as const)
    expect(() => resolvePrototypeArtifactPaths('/p', feature, id)).toThrow(TypeError);
});

test('a written prototype is recorded by its contents and linked into the project', async () => {
  const artifact = await finalize();
  expect(artifact).toEqual({
    id: 'L1',
    fidelity: 'lofi',
    title: 'One list',
    entryFile: 'index.html',
    artifactPath: '.tdl/specs/checkout/prototypes/L1',
    previewPath: 'tdl/checkout-l1/',
    contentHash: expect.stringMatching(/^[0-9a-f]{64}$/),
    createdAt: 5,
  });
  expect(await readFile(join(folder, 'prototype.json'), 'utf8')).toBe(`${JSON.stringify(artifact, null, 2)}\n`);
  expect(await readlink(join(projectRoot, 'tdl/checkout-l1'))).toBe(folder);
  expect(await readFile(join(projectRoot, 'tdl/.gitignore'), 'utf8')).toBe('*\n');

  // The record lies among the hashed files, so it has to go before the hashes can be compared.
  await rm(join(folder, 'prototype.json'));
  // Both the name and the folder of the style sheet change here but not its bytes, so the hash
  // must stay the same.
  await rename(join(folder, 'assets/a.css'), join(folder, 'b.css'));
  expect((await finalize()).contentHash).toBe(artifact.contentHash);
  await rm(join(projectRoot, 'tdl/checkout-l1'));
  // A real folder in the place of the link could be the user's own, so finalizing refuses to
  // replace it.
  await mkdir(join(projectRoot, 'tdl/checkout-l1'));
  await expect(finalize()).rejects.toThrow('Prototype preview path already exists: tdl/checkout-l1/');
});

test('a project that was moved or copied shows its own prototypes from then on', async () => {
  await finalize();
  const copy = await mkdtemp(join(tmpdir(), 'copied-'));
  // Links are copied word for word, so the link in the copy still leads into the first project
  // until finalize runs there.
  await cp(projectRoot, copy, { recursive: true, verbatimSymlinks: true });
  await finalize({ projectRoot: copy });
  expect(await readlink(join(copy, 'tdl/checkout-l1'))).toBe(join(copy, '.tdl/specs/checkout/prototypes/L1'));
  await rm(copy, { recursive: true });
});

test('what is no plain small site is refused, and nothing is recorded', async () => {
  await expect(finalize({ title: '  ' })).rejects.toThrow('Prototype title is required');
  await expect(finalize({ entryFile: '../index.html' })).rejects.toThrow(
    'Prototype entry file escapes its approved root',
  );
  await expect(finalize({ entryFile: 'assets' })).rejects.toThrow('must be a regular file');
  const large = join(folder, 'large');
  await writeFile(large, '');
  // Sets the length one byte above the limit without writing 25 MiB of data.
  await truncate(large, PROTOTYPE_ASSET_BYTE_LIMIT + 1);
  await expect(finalize()).rejects.toThrow('Prototype asset exceeds 26214400 bytes');
  await rm(large);
  // The target lies inside the folder, and the link is refused all the same.
  await symlink('index.html', large);
  await expect(finalize()).rejects.toThrow('Prototype assets cannot contain symlinks');
  await rm(folder, { recursive: true });
  // Now the prototype's folder itself is a link that leads out of the project.
  await symlink(tmpdir(), folder);
  await expect(finalize()).rejects.toThrow('Artifact escapes its approved root');
  // This path goes through the link into the temporary folder, and proves that no record was
  // written there either.
  await expect(readFile(join(folder, 'prototype.json'))).rejects.toThrow('ENOENT');
});

test('a registered prototype is served with its policy, and nothing outside its folder', async () => {
  const services = new AppServiceRegistry();
  const previews = new PrototypePreviewService(services);
  const port = await previews.start();
  expect(await previews.start()).toBe(port);
  const get = (path: string) => fetch(`http://127.0.0.1:${port}/${path}`);
  // The files exist already, but a slug is unknown until it is registered.
  expect((await get('tdl/checkout-l1/')).status).toBe(404);
  previews.register('checkout-l1', folder);
  previews.setCdnPolicy({ allowExternalCdn: true, userOrigins: ['a.example'] });
  // Asked for without the final slash: fetch follows the redirect, and the address it ends at has
  // the slash.
  const page = await get('tdl/checkout-l1');
  expect(page.url).toBe(`http://127.0.0.1:${port}/tdl/checkout-l1/`);
  expect(page.headers.get('content-security-policy')).toContain('https://a.example');
  expect(await page.text()).toContain('stylesheet');
  expect((await get('tdl/checkout-l1/assets/a.css')).headers.get('content-type')).toBe('text/css; charset=utf-8');
  await symlink(projectRoot, join(folder, 'out'));
  // Five reasons for the same answer: a link that leads out, a folder without an index, a slug
  // nobody registered, a path without the leading tdl, and an empty path.
  for (const path of ['tdl/checkout-l1/out/', 'tdl/checkout-l1/assets/', 'tdl/other/', 'checkout-l1/', ''])
    expect((await get(path)).status, path).toBe(404);
  // The encoded slash reaches the server as it is, since fetch does not read this segment as a
  // step upwards. The server refuses the path as malformed.
  expect((await get('tdl/checkout-l1/..%2findex.html')).status).toBe(400);
  expect((await get('favicon.ico')).headers.get('content-type')).toBe('image/png');
  // Goes to the same address and port as before, so the host name alone accounts for the refusal.
  const foreign = await new Promise<number | undefined>((resolve, reject) => {
    const headers = { host: 'attacker.example' };
    request({ port, host: '127.0.0.1', path: '/tdl/checkout-l1/', headers }, ({ statusCode }) => resolve(statusCode))
      .on('error', reject)
      .end();
  });
  expect(foreign).toBe(403);
  expect(services.list()).toMatchObject([{ name: 'Prototype previews', port }]);
  // Stopping has to free the port and also take the entry out of the registry.
  await previews.stop();
  await expect(get('')).rejects.toThrow();
  expect(services.list()).toEqual([]);
});
