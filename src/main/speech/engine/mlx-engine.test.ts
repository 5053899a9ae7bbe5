import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { MlxMetalRuntime } from './mlx-metal-runtime.ts';
import { MlxSpeechBackend } from './mlx-speech-backend.ts';

/** Answers after a line of another kind, and says which process it is. */
const WORKER = `#!${process.execPath}
require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
  const { id, operation, model, transcript } = JSON.parse(line);
  if (transcript === 'wait') return;
  if (transcript === 'die') { process.stderr.write('no memory'); process.kill(process.pid, 'SIGKILL'); }
  process.stdout.write('loading ' + model + '\\n');
  if (transcript === 'refuse') return console.log(JSON.stringify({ id, ok: false, error: 'No such model' }));
  console.log(JSON.stringify({ id, ok: true, text: operation === 'cleanup' ? process.pid + ' ' + transcript : undefined }));
});
`;

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'mlx-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/**
 * Creates the parent folders too. The mode counts only when the file is new; writing an existing
 * path again keeps its inode, so hard links to it stay links.
 */
function write(path: string, content: string | Buffer, mode = 0o644): string {
  const file = join(folder, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content, { mode });
  return file;
}

/**
 * With a one-character mark this gives 4 + 2,000 = 2,004 bytes. Two marks differ in content but
 * not in size.
 */
const library = (mark: string) => Buffer.concat([Buffer.from('MTLB'), Buffer.from(mark.repeat(2_000))]);

/**
 * `release` is spread last, so a test can add `unzip` and a pinned release, or replace any of the
 * defaults.
 */
function runtimeWith(env: Record<string, string> = {}, release = {}) {
  const worker = write('app/mlx-worker', WORKER, 0o755);
  const options = { platformKey: 'darwin-arm64', home: join(folder, 'home'), env, log: { info: () => undefined } };
  return new MlxMetalRuntime(worker, join(folder, 'runtime'), { ...options, ...release });
}

test('the worker answers by id, and is started anew after a cancellation or its end', async () => {
  write('home/.local/lib/python3.12/site-packages/mlx/lib/mlx.metallib', library('a'));
  const backend = new MlxSpeechBackend(runtimeWith());
  const clean = (transcript: string, signal = new AbortController().signal) =>
    backend.cleanup(transcript, { id: 'm', directory: '/models/m', cleanupProfile: 'instruct' }, signal);
  // Both requests are in flight together. The equal process id in front of each answer shows that
  // one worker served both.
  const answers = await Promise.all([clean('one'), clean('two')]);
  const [first] = answers[0].split(' ');
  expect(answers).toEqual([`${first} one`, `${first} two`]);
  await expect(clean('refuse')).rejects.toThrow('No such model');
  const controller = new AbortController();
  const waiting = clean('wait', controller.signal);
  // The worker leaves `wait` unanswered, so it is the abort that ends this request. The delay lets
  // the request get under way first.
  setTimeout(() => controller.abort(), 100);
  await expect(waiting).rejects.toThrow('Speech operation cancelled.');
  // Another process id proves that the cancellation cost the old worker its life.
  expect((await clean('three')).startsWith(`${first} `)).toBe(false);
  await expect(clean('die')).rejects.toThrow('MLX speech worker exited with signal SIGKILL. no memory');
  await expect(clean('four')).resolves.toContain('four');
  await backend.dispose();
  expect(backend.isResident()).toBe(false);

  const elsewhere = new MlxMetalRuntime('', folder, { platformKey: 'linux-x64' });
  expect(await new MlxSpeechBackend(elsewhere).capabilities()).toEqual([]);
  expect(await elsewhere.status()).toMatchObject({ supported: false, available: false, downloadRequired: false });
});

test('the best library on the machine is placed beside the worker once, and keeps its origin', async () => {
  await expect(runtimeWith().prepare()).rejects.toThrow('Downloading an MLX model installs it.');
  write('home/.local/lib/python3.12/site-packages/mlx/lib/mlx.metallib', library('a'));
  const worker = await runtimeWith().prepare();
  const placed = join(dirname(worker), 'mlx.metallib');
  // The inode tells whether the file was replaced: a second preparation must leave it as it is.
  const { ino } = statSync(placed);
  const again = runtimeWith();
  expect(await again.prepare()).toBe(worker);
  expect(statSync(placed).ino).toBe(ino);
  // The chosen path is now the placed file itself, yet its source stays `python`, because the
  // state file remembers where it came from.
  expect(await again.status()).toMatchObject({ prepared: true, source: 'python', selectedPath: placed });
  const override = write('own.metallib', library('b'));
  const notOne = write('notes.txt', 'MTLB');
  // The blank variable does not keep the second one from being used.
  const own = runtimeWith({ RERORUV_MLX_METALLIB_PATH: ' ', MLX_METALLIB_PATH: override });
  await own.prepare();
  expect(readFileSync(placed)).toEqual(library('b'));
  // The file placed just before is recorded as coming from the environment, and that recorded
  // origin goes along with its path.
  expect(await runtimeWith({ RERORUV_MLX_METALLIB_PATH: notOne }).status()).toMatchObject({ source: 'environment' });
});

test('a release is installed only as it is pinned', async () => {
  write('wheel/mlx/lib/mlx.metallib', library('c'));
  // A tar archive takes the place of the ZIP here, which is why `unzip` is handed in as well.
  const wheel = execFileSync('tar', ['-c', '-C', join(folder, 'wheel'), 'mlx']);
  const server = createServer((_request, response) => response.end(wheel)).listen(0, '127.0.0.1');
  // Port 0 lets the system choose, so the address can be read only once the server listens.
  await new Promise((resolve) => server.once('listening', resolve));
  const sha = (content: Buffer) => createHash('sha256').update(content).digest('hex');
  const pinned = {
    version: '1',
    wheelName: 'mlx.whl',
    wheelUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
    wheelSha256: sha(wheel),
    wheelCeilingBytes: wheel.length,
    metallibSha256: sha(library('c')),
    metallibBytes: library('c').length,
  };
  const unzip = async (archive: string, target: string) => void execFileSync('tar', ['-xf', archive, '-C', target]);
  try {
    // The wheel passes its own checksum and size limit here; only the digest of the library inside
    // is wrong.
    await expect(
      runtimeWith({}, { unzip, release: { ...pinned, metallibSha256: sha(wheel) } }).ensure(),
    ).rejects.toThrow('The MLX engine download failed its Metal library checksum.');
    const runtime = runtimeWith({}, { unzip, release: pinned });
    expect(await runtime.ensure()).toMatchObject({ prepared: true, source: 'managed', downloadRequired: false });
  } finally {
    server.close();
  }
});
