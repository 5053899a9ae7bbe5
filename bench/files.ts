// The file tree of a project with 200,000 files: its first answer, searches, and what it does while a checkout rewrites the project: node bench/files.ts
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { RunningApp, TestHome, waitFor } from '../test/running-app.ts';

declare const api: PageApi;

const AREAS = 20;
const FOLDERS = 100;
const FILES = 100;
/** Areas in which the second branch has other files. */
const REWRITTEN = 2;

/** A project of two branches. Git would take longest to write the first one, so that is done here. */
function makeProject(path: string): void {
  // The identity is given with each command, so commits work on a machine without a Git
  // configuration. The output is trimmed because it is mostly a hash that goes into the next
  // command's input.
  const git = (args: string[], input = ''): string =>
    execFileSync('git', ['-c', 'user.name=b', '-c', 'user.email=b@example.invalid', ...args], {
      cwd: path,
      input,
      stdio: 'pipe',
    })
      .toString()
      .trim();
  git(['init', '-q']);
  const treeOf = (count: number, line: (index: number) => string): string =>
    git(['mktree'], Array.from({ length: count }, (_, index) => `${line(index)}\n`).join(''));
  const areaOf = (name: string): string => {
    const blob = git(['hash-object', '-w', '--stdin'], '');
    // The folders of an area all point to this one tree, and its files to one empty blob. Git thus
    // stores a handful of objects for 200,000 names.
    const folder = treeOf(FILES, (index) => `100644 blob ${blob}\t${name}-${index}.ts`);
    return treeOf(FOLDERS, (index) => `040000 tree ${folder}\tpart-${index}`);
  };
  const [ledger, account] = [areaOf('ledger'), areaOf('account')];
  // The branch "before" has ledger files in all areas. In "after", areas 0 and 1 point to the
  // account tree, so a checkout removes the ledger files there and writes account files.
  for (const [branch, changed] of [
    ['before', 0],
    ['after', REWRITTEN],
  ] as const) {
    git([
      'branch',
      branch,
      git([
        'commit-tree',
        treeOf(AREAS, (index) => `040000 tree ${index < changed ? account : ledger}\tarea-${index}`),
        '-m',
        branch,
      ]),
    ]);
  }
  // Writes 20 × 100 × 100 files with the names and the empty content of the branch "before", so
  // that the folder matches it without a checkout.
  for (let area = 0; area < AREAS; area += 1) {
    for (let part = 0; part < FOLDERS; part += 1) {
      const folder = join(path, `area-${area}/part-${part}`);
      mkdirSync(folder, { recursive: true });
      for (let file = 0; file < FILES; file += 1) writeFileSync(join(folder, `ledger-${file}.ts`), '');
    }
  }
  // HEAD is pointed at the branch and the index filled from it. Neither step touches the files,
  // which are already in place.
  git(['symbolic-ref', 'HEAD', 'refs/heads/before']);
  git(['read-tree', 'before']);
  // Otherwise the checkout would first have to read every file.
  git(['update-index', '-q', '--refresh']);
}

/** How many watches the app holds, of the system's limited number. */
function countWatches(pid: number): number {
  const folder = `/proc/${pid}/fdinfo`;
  return readdirSync(folder).reduce((sum, file) => {
    try {
      // Linux lists each watch of an inotify descriptor as a line of its own that begins with this
      // word. Other descriptors have no such line and add 0.
      return sum + (readFileSync(`${folder}/${file}`, 'utf8').match(/^inotify/gm)?.length ?? 0);
    } catch {
      // A descriptor may be closed between the listing and the reading. It then counts as nothing.
      return sum;
    }
  }, 0);
}

function print(name: string, ...values: number[]): void {
  // The median stands at half the length, rounded down: index 5 of 10 values. The worst is printed
  // only when there is more than one.
  const sorted = values.toSorted((a, b) => a - b);
  const at = (index: number): string => (sorted[index] ?? Number.NaN).toFixed(0).padStart(6);
  console.log(
    `${name.padEnd(52)} ${at(sorted.length >> 1)} ms${sorted.length > 1 ? `   worst ${at(sorted.length - 1)} ms   (${sorted.length} times)` : ''}`,
  );
}

using home = new TestHome();
const folder = home.makeFolder('project');
makeProject(folder);
await using app = await RunningApp.start(home);
const projectId = await app.page.evaluate(
  async (path) => (await api.invoke('project:create', { name: 'Large', path })).id,
  folder,
);
const list = (directory: string): Promise<number> =>
  app.page.evaluate(
    async ([project = '', path = '']) => {
      // Timed within the page, so the figure holds the call to the main process and back but not
      // the trip of the evaluation.
      const began = performance.now();
      await api.invoke('projectFiles:list', project, path);
      return performance.now() - began;
    },
    [projectId, directory],
  );
const search = (query: string): Promise<{ took: number; found: number }> =>
  app.page.evaluate(
    async ([project = '', text = '']) => {
      const began = performance.now();
      const { length } = await api.invoke('projectFiles:search', project, text, 'all');
      return { took: performance.now() - began, found: length };
    },
    [projectId, query],
  );

print('first list of the project', await list(''));
print('list of a folder', await list('area-7'), await list('area-8'), await list('area-9'));
/**
 * Taken before the first attempt, so the printed time includes attempts that failed and the waits
 * between them.
 */
const asked = performance.now();
// A busy machine may take longer for the list than a search waits.
await waitFor(() => search('ledger-7').catch(() => undefined), 60_000);
print('first search, right after', performance.now() - asked);
const pid = app.process.pid ?? 0;
// The project has 2,000 folders below its areas. Going on before there are at least that many
// watches would let the checkout start while the app is still setting them up.
await waitFor(() => countWatches(pid) >= AREAS * FOLDERS || undefined);
console.log(`${'watches for 200,000 files'.padEnd(52)} ${String(countWatches(pid)).padStart(6)}`);
const searches: number[] = [];
// Each round asks for another folder, so no query is repeated.
for (let count = 0; count < 10; count += 1) searches.push((await search(`part-${count}/ ledger`)).took);
print('search', ...searches);

/**
 * Started without blocking, since this process has to go on asking for lists while Git works.
 */
const checkout = spawn('git', ['checkout', '-q', 'after'], { cwd: folder });
/**
 * Listened for at once: the exit may come during the loop below, and a listener added after it
 * would wait for an event that is over.
 */
const ended = once(checkout, 'exit');
const lists: number[] = [];
const began = performance.now();
while (checkout.exitCode === null) lists.push(await list(''));
await ended;
if (checkout.exitCode !== 0) throw new Error('The checkout failed');
// Two areas of 10,000 files each, counted twice because the old names go and new ones come:
// 40,000.
print(`a checkout of ${REWRITTEN * FOLDERS * FILES * 2} names`, performance.now() - began);
print('list of the project meanwhile', ...lists);
const over = performance.now();
// Both halves are needed, one for the names that came and one for those that went. After the
// checkout 200 files are called account-99.ts, one in each folder of two areas, so an answer of 60
// is a full but cut one. No ledger file may be left in area-0.
await waitFor(
  async () =>
    ((await search('account-99.ts')).found === 60 && (await search('area-0/ ledger')).found === 0) || undefined,
);
print('until searches know all of it', performance.now() - over);
