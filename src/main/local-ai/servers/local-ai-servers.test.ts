/*
 * Tests discovery, probing, stopping and logs against real processes, files and sockets. Each test
 * gets a fresh temporary folder in `folder`, set before it and removed after it, so paths must be
 * built inside a test and not while the module loads. Shell scripts written there play the engines
 * and Homebrew, and small HTTP servers on free loopback ports play model servers.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { appendFile, chmod, mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { writeLlamaServer } from '../../../../test/support/llama-server.ts';
import { waitForReportedPort } from '../llama/spawned-llama-server.ts';
import { resolveModelLocation } from '../models/model-location.ts';
import { detectLocalAiRuntimes, parseVersion } from './engine-discovery.ts';
import { stopLocalAiServer } from './engine-processes.ts';
import { LocalAiLogs } from './local-ai-logs.ts';
import { probeLocalAiServer } from './server-probe.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'local-ai-servers-'));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

/**
 * Writes an executable script below the test's folder, making its parent folders. With an empty
 * script it also lays down files that only need to exist, such as Python modules.
 */
async function program(path: string, script: string): Promise<void> {
  await mkdir(dirname(join(folder, path)), { recursive: true });
  await writeFile(join(folder, path), `#!/bin/sh\n${script}\n`);
  await chmod(join(folder, path), 0o755);
}

it('asks a server of the user for its models, and ends only a server', async () => {
  const model = join(folder, 'My model.gguf');
  await writeFile(model, 'GGUF');
  // Port 0 lets the system choose a free one, so the number is known only once the server reports
  // it.
  const child: ChildProcess = spawn(await writeLlamaServer(folder), ['--model', model, '--port', '0']);
  const port = await waitForReportedPort(child, 60_000);
  const baseUrl = `http://127.0.0.1:${port}`;
  // The blank in the file's name comes back as a hyphen in the model's id.
  expect(await probeLocalAiServer(baseUrl, port, 'llama.cpp')).toEqual({
    ready: true,
    isTaken: true,
    models: ['My-model.gguf'],
    error: '',
  });
  // The reference is empty, so the path has to come from the running server; 4 is the length of
  // `GGUF`.
  expect(await resolveModelLocation({ baseUrl, runtime: 'llama.cpp', reference: '' })).toEqual({
    path: model,
    bytes: 4,
  });
  // The wrong engine goes first: it must match no process and leave the server running for the
  // next call.
  expect(await stopLocalAiServer(port, 'mlx')).toBe(false);
  expect(await stopLocalAiServer(port, 'llama.cpp')).toBe(true);
  // A child ended by a signal has a `signalCode` and no `exitCode`, so either one counts. Its end
  // may be seen here only after the stop has answered, hence the polling.
  await expect.poll(() => child.signalCode ?? child.exitCode, { timeout: 10_000 }).not.toBeNull();
  expect(await probeLocalAiServer(baseUrl, port, 'llama.cpp')).toMatchObject({
    ready: false,
    isTaken: false,
    error: 'The server is not answering yet',
  });

  // This server lives in the test's own process, so a stop that went by the port alone would end
  // the test run.
  const other = createServer((_request, response) => response.writeHead(503).end());
  await new Promise<void>((resolve) => other.listen(0, '127.0.0.1', resolve));
  const taken = (other.address() as AddressInfo).port;
  expect(await stopLocalAiServer(taken, 'llama.cpp')).toBe(false);
  expect(await probeLocalAiServer(`http://127.0.0.1:${taken}`, taken, 'mlx')).toMatchObject({
    isTaken: true,
    error: 'The model is still loading',
  });
  other.close();
});

// The server names a path in both cases; only the model without vision may be resolved to it.
it.each([
  [false, { path: '/m.gguf', bytes: 0 }],
  [true, null],
])('a model that sees (%s) is not taken for its one file', async (vision, location) => {
  const answer = JSON.stringify({ model_path: '/m.gguf', modalities: { vision, audio: false } });
  const server = createServer((_request, response) => response.end(answer));
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  expect(await resolveModelLocation({ baseUrl, runtime: 'llama.cpp', reference: 'owner/name' })).toEqual(location);
  server.close();
});

it('reports both engines, and what Homebrew has for them', async () => {
  // Written to stderr, so it also checks that both streams are read.
  await program('bin/llama-server', 'echo "version: 0.5.0 (build 11146, commit abc)" >&2');
  // `$3` is the formula after `outdated --json=v2`, so only llama.cpp gets an update. The script
  // ends with 1 either way, and the update must still be read.
  await program('bin/brew', `[ "$3" = llama.cpp ] && echo '{"formulae":[{"current_version":"0.6.0"}]}'; exit 1`);
  // Running it would tell nothing: the version has to come from the name of the `dist-info`
  // folder.
  await program('mlx/bin/mlx_lm.server', 'exit 1');
  // The package is recognised only by a module without a leading underscore, here `qwen3.py`.
  for (const path of ['models/qwen3.py', 'models/_base.py'])
    await program(`mlx/lib/python3/site-packages/mlx_lm/${path}`, '');
  await program('mlx/lib/python3/site-packages/mlx_lm-0.31.0.dist-info/METADATA', '');
  const environment = { PATH: `${join(folder, 'bin')}:${join(folder, 'mlx/bin')}:/usr/bin:/bin` };
  const [llama, mlx] = await detectLocalAiRuntimes({}, { platform: 'darwin', home: folder, environment });
  expect(llama).toMatchObject({
    installed: true,
    version: '0.5.0 (build 11146)',
    installer: 'homebrew',
    updateAvailable: true,
    latestVersion: '0.6.0',
  });
  expect(mlx).toMatchObject({ installed: true, version: '0.31.0', updateAvailable: false, latestVersion: '' });
  expect([parseVersion('build 11146'), parseVersion('unknown')]).toEqual(['build 11146', '']);
});

it('reads a log as a terminal would show it, and follows it also when it begins anew', async () => {
  const logs = new LocalAiLogs(join(folder, 'logs'));
  // Used as a file name, this id would lead out of the log folder.
  const id = '../any id';
  // This first read also makes the log folder, which `writeFile` needs below.
  expect(await logs.tail(id)).toEqual([]);
  const path = logs.pathOf(id);
  expect(dirname(path)).toBe(join(folder, 'logs'));
  // Longer than the 131072 bytes that are read, so reading begins amid the `x` line and that cut
  // line is dropped. `100%` overwrites `10%` after the carriage return.
  await writeFile(path, `${'x'.repeat(200_000)}\n10%\r\u001B[32m100%\u001B[0m\r\nready`);
  expect(await logs.tail(id)).toEqual(['100%', 'ready']);

  let gained = '';
  // Following begins at the present end, so `ready` is not delivered; the answer false on `last`
  // ends it.
  await logs.follow(id, (text) => {
    gained += text;
    return !text.includes('last');
  });
  await appendFile(path, ' to serve');
  await expect.poll(() => gained).toBe(' to serve');
  // The new 5 bytes are fewer than those already read, so reading starts again from 0.
  await writeFile(path, 'again');
  await expect.poll(() => gained).toBe(' to serveagain');
  await appendFile(path, ' last');
  await expect.poll(() => gained).toContain('last');
  await appendFile(path, 'nobody listens');
  // There is no change to poll for, so a fixed wait gives an unwanted delivery the time to show.
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(gained).toBe(' to serveagain last');
  logs.dispose();
});
