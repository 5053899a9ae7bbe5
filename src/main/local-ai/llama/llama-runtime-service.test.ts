/*
 * Tests the llama.cpp runtime service against real files, processes and a local HTTP server,
 * without the network. Before each test a small fake server program is packed into an archive,
 * which the HTTP server then hands out as the release. The service helper builds a new instance
 * over the same temporary folder each time, so what a second instance knows it must have read from
 * disk.
 */
import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdir, mkdtemp, readdir, readFile, realpath, rm, symlink, writeFile } from 'node:fs/promises';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { writeLlamaServer } from '../../../../test/support/llama-server.ts';
import { ProcessTable } from '../../base/process-table.ts';
import { runProgram } from '../../base/run-program.ts';
import { LlamaRuntimeService } from './llama-runtime-service.ts';

let folder: string;
let archive: Buffer;
let releases: Server;
const signal = new AbortController().signal;

beforeEach(async () => {
  // The temporary folder may itself be a link, as on macOS; resolved here, it matches the real
  // paths that the service reports.
  folder = await realpath(await mkdtemp(join(tmpdir(), 'llama-runtime-')));
  const packed = join(folder, 'packed');
  await mkdir(join(packed, 'llama-b1'), { recursive: true });
  await writeLlamaServer(join(packed, 'llama-b1'));
  await runProgram('tar', ['-czf', join(folder, 'llama.tar.gz'), '-C', packed, '.'], {
    timeoutMs: 9_000,
    maxBytes: 99,
  });
  archive = await readFile(join(folder, 'llama.tar.gz'));
  // Answers any address with the archive, so the tests do not check which one is asked for.
  releases = createServer((_request, response) => response.end(archive));
  // Port 0 lets the system choose a free one, which the service helper reads back for its base
  // address.
  await new Promise<void>((resolve) => releases.listen(0, '127.0.0.1', resolve));
});
afterEach(async () => {
  releases.close();
  await rm(folder, { recursive: true, force: true });
});

function service(change: { sha256?: string; byteSize?: number; processes?: ProcessTable } = {}): LlamaRuntimeService {
  const sha256 = createHash('sha256').update(archive).digest('hex');
  // The change is spread last and so replaces the true digest or size, which makes a correct
  // archive look wrong.
  const asset = { archiveName: 'llama.tar.gz', byteSize: archive.length, sha256, ...change };
  return new LlamaRuntimeService({
    configRoot: join(folder, 'config'),
    home: join(folder, 'home'),
    platform: 'linux',
    architecture: 'x64',
    environment: async () => ({ PATH: join(folder, 'bin') }),
    readProcesses: async () => change.processes ?? new ProcessTable([]),
    release: {
      tag: 'b1',
      baseUrl: `http://127.0.0.1:${(releases.address() as AddressInfo).port}`,
      assets: { 'linux-x64': asset },
    },
  });
}

it('installs the pinned release, and keeps it when a later download fails', async () => {
  const runtime = service();
  expect(await runtime.status()).toMatchObject({ available: false, downloadRequired: true });
  const installed = await runtime.download(signal);
  const path = join(runtime.managedDirectory(), 'llama-b1/llama-server');
  expect(installed).toMatchObject({
    selectedPath: path,
    version: 'b1',
    selectedBuild: 99_999,
    downloadRequired: false,
  });

  const wrong = 'The llama.cpp runtime download failed its checksum verification.';
  await expect(service({ sha256: '0'.repeat(64) }).download(signal)).rejects.toThrow(wrong);
  // The archive is longer than 10 bytes, so this download fails by its size and not by its
  // checksum.
  await expect(service({ byteSize: 10 }).download(signal)).rejects.toThrow('Download exceeded the expected size.');
  // Neither failure may leave a partial folder beside the good one or remove it.
  expect(await readdir(join(folder, 'config/speech/runtime'))).toEqual(['llama-b1']);
  expect(await service().status()).toMatchObject({ selectedPath: path });
});

it('finds each installation once, its own before others', async () => {
  await mkdir(join(folder, 'bin'));
  await mkdir(join(folder, 'home/.local/bin'), { recursive: true });
  const own = await writeLlamaServer(join(folder, 'bin'));
  await symlink(own, join(folder, 'home/.local/bin/llama-server'));
  const runtime = service();
  // The program lies in PATH and is linked from .local/bin. Both resolve to one file, so there is
  // one entry, under the link, because that folder is searched first.
  expect((await runtime.status()).installations).toEqual([
    { path: join(folder, 'home/.local/bin/llama-server'), realPath: own, source: 'canonical' },
  ]);
  expect((await runtime.download(signal)).installations.map(({ source }) => source)).toEqual(['managed', 'canonical']);
  // With the managed copy gone, the same instance has to fall back to the one that is left.
  await rm(runtime.managedDirectory(), { recursive: true });
  expect(await runtime.status(true)).toMatchObject({ selectedPath: own });
  for (const [version, selectedBuild] of [
    ['4589 (eb7cf15a)', 4589],
    ['0 (unknown)', undefined],
  ]) {
    // Overwriting keeps the file's permissions, so the script stays executable. It prints to
    // stderr, so the version must be read from there; build 0 counts as unknown.
    await writeFile(own, `#!/bin/sh\necho "version: ${version}\nbuilt with cc 14.2 for x86_64-linux-gnu" >&2\n`);
    expect((await service().status()).selectedBuild).toBe(selectedBuild);
  }
});

it('ends exactly the servers that a crash left behind', async () => {
  // Real processes, so that the test can see which of them receive a signal; what they seem to be
  // comes from the table below.
  const servers = Array.from({ length: 4 }, () => spawn('sleep', ['60'], { stdio: 'ignore' }));
  const [left, owned, recycled, manual] = servers.map(({ pid = 0 }) => pid) as [number, number, number, number];
  const row = { cpuPercent: 0, memoryBytes: 0, command: '/opt/llama-server --port 0' };
  // Only the first is an orphan: it is a registered server whose parent is the user's systemd. The
  // second still has a living parent, the third number now belongs to vim, and the fourth is a
  // server that nobody registered.
  const processes = new ProcessTable([
    { ...row, pid: left, parentPid: 700 },
    { ...row, pid: 700, parentPid: 1, command: '/usr/lib/systemd/systemd --user' },
    { ...row, pid: owned, parentPid: process.pid },
    { ...row, pid: process.pid, parentPid: 1, command: 'another instance' },
    { ...row, pid: recycled, parentPid: 1, command: 'vim' },
    { ...row, pid: manual, parentPid: 1 },
  ]);
  const earlier = service();
  for (const pid of [left, owned, recycled]) earlier.registerServerProcess(pid, '/opt/llama-server', folder);
  const journal = join(folder, 'config/speech/owned-processes.json');
  try {
    // What is registered reaches the disk in a moment.
    await expect.poll(() => readFile(journal, 'utf8').catch(() => '')).toContain(String(recycled));
    // The unregistered server appears in neither list: recovery goes by the journal, not by the
    // name of a program.
    expect(await service({ processes }).recoverOrphans()).toEqual({ killed: [left], skipped: [owned, recycled] });
    expect(servers.map((server) => server.signalCode !== null)).toEqual([true, false, false, false]);
    // The lists must be equally long to match, so this also proves that the ended and the recycled
    // process have left the journal.
    expect(JSON.parse(await readFile(journal, 'utf8'))).toMatchObject({ roots: [{ pid: owned }] });
  } finally {
    // Runs after a failed expectation too, so that no sleeping process outlives the test.
    for (const server of servers) server.kill();
  }
});
