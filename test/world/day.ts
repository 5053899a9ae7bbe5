import { fork, type ChildProcess } from 'node:child_process';
import { existsSync, globSync, mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { availableParallelism, tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'esbuild';
import { processExists } from '../../src/main/base/process-exists.ts';
import type { Step } from './people.ts';

/** Only then are errors told with the lines of the sources: looking those up takes long. */
const IS_LOGGED = Boolean(process.env['WORLD_LOG']);
const ROOT = join(import.meta.dirname, '../..');
const PROGRAM = ownFolder(join(ROOT, 'node_modules/.cache'));
/** Where nothing waits for a disk. */
const DAYS = ownFolder(existsSync('/dev/shm') ? '/dev/shm' : realpathSync(tmpdir()));

/** What a process that was killed left behind goes with the next one. */
function ownFolder(parent: string): string {
  const remove = (name: string) => rmSync(join(parent, name), { recursive: true, force: true, maxRetries: 5 });
  for (const name of globSync('world-*', { cwd: parent })) if (!processExists(Number(name.slice(6)))) remove(name);
  process.on('exit', () => remove(`world-${process.pid}`));
  mkdirSync(join(parent, `world-${process.pid}`), { recursive: true });
  return join(parent, `world-${process.pid}`);
}

// Else Node.js looks for that in each file.
writeFileSync(join(PROGRAM, 'package.json'), '{"type":"module"}');

const played = (what: string): string => join(import.meta.dirname, `played-${what}.ts`);
const LOADED_FIRST = ['time', 'disk'];
/** The app, bundled once for all days, with what is played in the place of threads and programs. */
const built = build({
  outdir: PROGRAM,
  entryNames: '[name]',
  entryPoints: [
    join(import.meta.dirname, 'life.ts'),
    ...LOADED_FIRST.map(played),
    ...globSync(join(ROOT, 'src/main/**/*-worker.ts')),
  ],
  bundle: true,
  splitting: true,
  packages: 'external',
  platform: 'node',
  format: 'esm',
  target: 'esnext',
  sourcemap: IS_LOGGED,
  logLevel: 'error',
  plugins: [
    {
      name: 'played',
      setup({ onResolve, onLoad }) {
        // Helpers of tests name it, and nothing here calls it.
        onResolve({ filter: /^vitest$/ }, () => ({ external: true, sideEffects: false }));
        onResolve({ filter: /\/run-program\.ts$|^node:worker_threads$/ }, ({ importer }) =>
          importer.endsWith('-worker.ts') ? { path: importer, namespace: 'thread' } : { path: played('programs') },
        );
        onLoad({ filter: /./, namespace: 'thread' }, () => ({
          contents: `export * from '${played('programs')}';
            import { threadOf } from '${played('programs')}';
            export const { parentPort, workerData } = threadOf(import.meta.url);`,
          resolveDir: import.meta.dirname,
        }));
      },
    },
  ],
});

/** Days played side by side. */
const AT_ONCE = Math.ceil(availableParallelism() / 2);
/** Whereupon the person goes on in another app. */
const TAKES_AN_APP = new Set<Step[0]>(['quits and comes back', 'loses the app', 'turns to another window of the app']);

export interface Fault {
  /** The truth that does not hold, and what was seen in its place. */
  broken: string;
  what: string;
  /** The step behind which it showed. */
  at: number;
}

/**
 * What an app says: which step it is at, that others may live as far as it will, when it has something to do again after the
 * person left it, or how the day ended.
 */
export type News = { step: number } | { until: number } | { due: number } | Fault | { ended: true };

/** What an app hears: that the person goes on there, that they are elsewhere until then, or when the others have something to do. */
export type Order = { steps: readonly Step[]; from: number; isAlone: boolean } | { until: number } | { due: number };

class App {
  readonly process: ChildProcess;
  /** The step that the person was at. */
  at = -1;
  #answer: (news?: Exclude<News, { step: number }>) => void = () => {};

  constructor(folder: string, start: number) {
    this.process = fork(join(PROGRAM, 'life.js'), [folder], {
      execArgv: [
        ...(IS_LOGGED ? ['--enable-source-maps'] : []),
        ...LOADED_FIRST.flatMap((name) => ['--import', join(PROGRAM, `played-${name}.js`)]),
      ],
      stdio: IS_LOGGED ? 'inherit' : 'ignore',
      env: {
        PLAYED_TIME: String(start),
        TZ: 'UTC',
        PATH: '/usr/local/bin:/usr/bin:/bin',
        HOME: folder,
        GIT_AUTHOR_DATE: '2027-01-04T09:00:00Z',
        GIT_COMMITTER_DATE: '2027-01-04T09:00:00Z',
        TMPDIR: folder,
        RERORUV_CONFIG_ROOT: join(folder, 'config'),
        RERORUV_TEST_OFFLINE_MARK: join(folder, 'offline'),
        TDL_FORCE_ADMISSION: 'proceed',
        NODE_COMPILE_CACHE: join(PROGRAM, 'compiled'),
      },
    });
    this.process.on('message', (news: News) => {
      if ('step' in news) this.at = news.step;
      else this.#answer(news);
    });
    this.process.on('exit', () => this.#answer());
  }

  /** Answers nothing when the app has ended. */
  tell(order: Order): Promise<Exclude<News, { step: number }> | undefined> {
    return new Promise((resolve) => {
      this.#answer = resolve;
      if (this.process.connected) this.process.send(order);
      else resolve(undefined);
    });
  }
}

/** Plays a day, with a new process for each start of the app. Answers the first truth that does not hold. */
export async function playDay(steps: readonly Step[]): Promise<Fault | undefined> {
  await built;
  const folder = mkdtempSync(join(DAYS, 'day-'));
  const started: App[] = [];
  const load = (): App => started[started.push(new App(folder, started.length + 1)) - 1] as App;
  /** The person is at the first one. */
  let [app, other]: [App, App?] = [load()];
  let next: App | undefined;
  try {
    for (let from = 0; ;) {
      // Loading one takes as long as a dozen steps.
      next ??= steps.slice(from).some(([deed]) => TAKES_AN_APP.has(deed)) ? load() : undefined;
      let news = await app.tell({ steps, from, isAlone: !other });
      while (news && 'until' in news) {
        // It may end over that: half of a write was the last that it did.
        const lived = await other?.tell(news);
        if (!lived) other = undefined;
        news = await app.tell({ due: lived && 'due' in lived ? lived.due : Number.MAX_SAFE_INTEGER });
      }
      if (news && 'ended' in news) return undefined;
      if (news && 'broken' in news) return news;
      if (app.at < from) return { broken: 'the app starts', what: 'It ended.', at: from - 1 };
      from = app.at + 1;
      // The person turns to the other app, or starts one.
      const left = news ? app : undefined;
      if (!other) {
        other = next ?? load();
        next = undefined;
      }
      [app, other] = [other, left];
    }
  } finally {
    for (const { process } of started) process.kill('SIGKILL');
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

/** The same fault with as few steps as still lead to it. Ever smaller pieces are left out, several of them side by side. */
export async function shorten(day: readonly Step[], { broken, at }: Fault): Promise<readonly Step[]> {
  const breaks = async (steps: readonly Step[]): Promise<boolean> => (await playDay(steps))?.broken === broken;
  let shortest = day.slice(0, at + 1);
  for (let pieces = 2; pieces <= shortest.length && shortest.length > 1;) {
    const size = Math.ceil(shortest.length / pieces);
    const shorter = Array.from({ length: Math.ceil(shortest.length / size) }, (_, index) =>
      shortest.toSpliced(index * size, size),
    );
    let found: Step[] | undefined;
    while (shorter.length > 0 && !found) {
      const some = shorter.splice(0, AT_ONCE);
      const results = await Promise.all(some.map(breaks));
      found = some[results.indexOf(true)];
    }
    if (found) shortest = found;
    pieces = found
      ? Math.max(pieces - 1, 2)
      : pieces === shortest.length
        ? Infinity
        : Math.min(pieces * 2, shortest.length);
  }
  return shortest;
}
