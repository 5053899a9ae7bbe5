/*
 * Runs the index service against a temporary folder that holds one file, a.ts. The first test uses
 * the real worker and follows what disposal does to waiting and sent questions; the second puts
 * small inline scripts in its place, to see how callers fare when the thread ends or stays silent.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ProjectFileIndexService } from './project-file-index-service.ts';

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'index-service-'));
  writeFileSync(join(root, 'a.ts'), '');
});
afterEach(() => rmSync(root, { recursive: true }));

test('a question that waits for a tree that is given up answers nothing, and the next starts anew', async () => {
  const changes: unknown[] = [];
  const index = new ProjectFileIndexService({ onChange: (...change) => void changes.push(change) });
  const names = async (key: string) => (await index.search(key, root, '', 'all')).map((entry) => entry.name);
  // Both are asked before either is answered, so 'q' still waits in the queue when it is disposed.
  const [first, waiting] = [names('p'), names('q')];
  index.dispose('q');
  expect(await first).toEqual(['a.ts']);
  expect(await waiting).toEqual([]);
  mkdirSync(join(root, 'new'));
  await vi.waitFor(() => expect(changes).toEqual([['p', ['']]]));

  const lost = names('p');
  await vi.waitFor(() => expect(index.indexKeys()).toEqual(['p']));
  // 'p' is the last key, so the thread ends and the question already sent is rejected instead of
  // answered with nothing.
  index.dispose('p');
  await expect(lost).rejects.toThrow('Project file index disposed');
  expect(await names('p')).toEqual(['a.ts', 'new']);
  index.dispose('p');

  changes.length = 0;
  // Only the first prewarm meets a new key, hence a single report.
  for (let opened = 0; opened < 2; opened += 1) await index.prewarm('p', root);
  expect(changes).toEqual([['p', null]]);
  index.dispose('p');
});

test('a thread that ends or hangs fails who waits, and no one after', async () => {
  const script = (body: string) => new URL(`data:text/javascript,${encodeURIComponent(body)}`);
  // Inside a worker this ends the thread, not the process.
  const ends = new ProjectFileIndexService({ script: script('process.exit()') });
  await expect(ends.search('p', root, '', 'all')).rejects.toThrow('Project file index worker exited');
  const hangs = new ProjectFileIndexService({
    script: script("import { parentPort } from 'node:worker_threads'; parentPort.on('message', () => {})"),
    deadlineMs: 300,
  });
  await expect(hangs.search('p', root, '', 'all')).rejects.toThrow('Project file search timed out');
  // The thread hangs here too, but prewarm swallows the timeout.
  await hangs.prewarm('p', root);
  hangs.dispose('p');
});
