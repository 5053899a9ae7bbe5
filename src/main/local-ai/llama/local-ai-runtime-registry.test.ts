/*
 * Runs the registry against real child processes and checks when a server is shared, ended or
 * fails to start. `beforeEach` gives each test a new folder, executable and registry, whose hooks
 * only fill the `journal` and `listed` sets. The tests read these to see which processes the
 * registry still answers for, and `afterEach` ends what a failed test left running.
 */
import { writeFileSync } from 'node:fs';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { writeLlamaServer } from '../../../../test/support/llama-server.ts';
import { processExists } from '../../base/process-exists.ts';
import { type ListedServer, LocalAiRuntimeRegistry } from './local-ai-runtime-registry.ts';
import { type LocalAiServerRequest, SpawnedLlamaServer } from './spawned-llama-server.ts';

let folder: string;
let executable: string;
let registry: LocalAiRuntimeRegistry;
/** The processes that a later launch would look for. */
let journal: Set<number>;
/** What the user sees running. */
let listed: Set<ListedServer>;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'local-ai-'));
  executable = await writeLlamaServer(folder);
  journal = new Set();
  listed = new Set();
  registry = new LocalAiRuntimeRegistry(
    SpawnedLlamaServer.launch,
    {
      registerProcess: (pid) => journal.add(pid),
      unregisterProcess: (pid) => journal.delete(pid),
      listServer: (server) => {
        listed.add(server);
        return () => listed.delete(server);
      },
    },
    'keep',
  );
});
// Real timers return first: a test that failed under fake ones would otherwise pass them on to
// `dispose` and the next test.
afterEach(async () => {
  vi.useRealTimers();
  await registry.dispose();
  await rm(folder, { recursive: true, force: true });
});

/**
 * The label is not part of the command line, so requests that differ only in it share a server.
 * `model` is the file's content and, with a dash for its space, its name.
 */
function request(label: string, model = 'GGUF'): LocalAiServerRequest {
  const modelFile = join(folder, `${model.replace(' ', '-')}.gguf`);
  writeFileSync(modelFile, model);
  const args = ['--model', modelFile, '--host', '127.0.0.1', '--port', '0'];
  return { runtime: 'llama.cpp', executable, modelFile, args, cwd: folder, label };
}

const only = (pids: Set<number>): number => [...pids][0] ?? 0;

it('shares one server, which answers only who knows its key, until its last user leaves', async () => {
  const [cleanup, again, lessons] = await Promise.all([
    registry.ensureServer(request('cleanup')),
    registry.ensureServer(request('cleanup')),
    registry.ensureServer(request('lessons')),
  ]);
  // Handles are kept by label: both `cleanup` calls get the same object, `lessons` its own with
  // the same port and key.
  expect(again).toBe(cleanup);
  expect(journal.size).toBe(1);
  const ask = async (authorization: string): Promise<number> =>
    (await fetch(`http://127.0.0.1:${lessons.port}/props`, { headers: { authorization } })).status;
  expect([await ask(''), await ask(`Bearer ${lessons.key}`)]).toEqual([401, 200]);

  const pid = only(journal);
  await registry.release(cleanup);
  expect([registry.isAlive(cleanup), registry.isAlive(lessons)]).toEqual([false, true]);
  await registry.release(lessons);
  expect(processExists(pid)).toBe(false);
  expect(journal).toEqual(new Set());
});

it('unloads an idle server, and starts a new one when it is needed again', async () => {
  const handle = await registry.ensureServer(request('cleanup'));
  const pid = only(journal);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  registry.setUnloadOption('5m');
  vi.advanceTimersByTime(4 * 60_000);
  expect(registry.isAlive(handle)).toBe(true);
  vi.advanceTimersByTime(4 * 60_000);
  expect(registry.isAlive(handle)).toBe(true);
  // At eight minutes `isAlive` restarted the five-minute window. `isLoaded` at twelve does not, so
  // the window closes at thirteen.
  vi.advanceTimersByTime(4 * 60_000);
  expect(registry.isLoaded(handle)).toBe(true);
  vi.advanceTimersByTime(60_000);
  expect(registry.isAlive(handle)).toBe(false);
  vi.useRealTimers();
  // The timer retires the server with nobody awaiting it, so the process may outlive its handle
  // for a moment.
  await vi.waitFor(() => expect(processExists(pid)).toBe(false), 10_000);
  const again = await registry.ensureServer(request('cleanup'));
  expect([...listed]).toMatchObject([{ label: 'cleanup', port: again.port }]);
  for (const { stop } of listed) await stop();
  expect([registry.isAlive(again), listed.size]).toEqual([false, 0]);
});

it('says why a server did not start, and leaves nothing behind', async () => {
  await expect(registry.ensureServer(request('cleanup', 'GGUF broken'))).rejects.toThrow('failed to load model');
  // Node emits `exit` before `close`, and the error comes with `close`, so the entry is already
  // gone here.
  expect(journal).toEqual(new Set());
  const missing = { ...request('cleanup'), executable: join(folder, 'missing') };
  await expect(registry.ensureServer(missing)).rejects.toThrow('llama-server could not be started.');
  // Never writes an address. `exec` puts `sleep` in the shell's place, under the pid that the
  // journal holds.
  const mute = join(folder, 'mute');
  await writeFile(mute, '#!/bin/sh\nexec sleep 60\n', { mode: 0o755 });
  await expect(registry.ensureServer({ ...request('cleanup'), executable: mute, portTimeoutMs: 100 })).rejects.toThrow(
    'llama-server did not report its port.',
  );
  // `launch` rejects without waiting for the process to end, so the entry may go a little later.
  await vi.waitFor(() => expect(journal).toEqual(new Set()), 10_000);
});
