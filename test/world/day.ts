import { fork, type ChildProcess } from 'node:child_process';
import { existsSync, globSync, mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'esbuild';
import { ENDS_THE_APP, type Step } from './people.ts';

/** The app and its threads, bundled once for all days: a start then takes a fifth of the time. */
const PROGRAM = join(import.meta.dirname, `../../out-world-${process.pid}/main`);
const LOADED_FIRST = ['played-time', 'disk'];
const built = build({
  outdir: PROGRAM,
  entryNames: '[name]',
  entryPoints: ['life', ...LOADED_FIRST]
    .map((name) => join(import.meta.dirname, `${name}.ts`))
    .concat(globSync(join(import.meta.dirname, '../../src/main/**/*-worker.ts'))),
  bundle: true,
  splitting: true,
  packages: 'external',
  platform: 'node',
  format: 'esm',
  target: 'esnext',
  sourcemap: true,
  logLevel: 'error',
});
/** Where nothing waits for a disk. */
const MEMORY = existsSync('/dev/shm') ? '/dev/shm' : realpathSync(tmpdir());
process.on('exit', () => rmSync(join(PROGRAM, '..'), { recursive: true, force: true }));

export interface Fault {
  /** The truth that does not hold, and what was seen in its place. */
  broken: string;
  what: string;
  /** The step behind which it showed. */
  at: number;
}

/** What a part of a day tells while it is played. */
export type News = { at: number } | Fault | { ended: true };

/** Plays a day, with a new process for each start of the app. Answers the first truth that does not hold. */
export async function playDay(steps: readonly Step[]): Promise<Fault | undefined> {
  await built;
  const folder = mkdtempSync(join(MEMORY, 'day-'));
  let next: ChildProcess | undefined;
  try {
    for (let from = 0, starts = 1; ; starts += 1) {
      const app = next ?? startApp(folder, starts);
      // Loading it takes as long as a dozen steps.
      next = steps.slice(from).some(([deed]) => ENDS_THE_APP.has(deed)) ? startApp(folder, starts + 1) : undefined;
      const end = await playPart(app, steps, from);
      if ('ended' in end) return undefined;
      if ('broken' in end) return end;
      from = end.at + 1;
    }
  } finally {
    next?.kill('SIGKILL');
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

async function playPart(app: ChildProcess, steps: readonly Step[], from: number): Promise<News> {
  app.send({ steps, from });
  const end = await new Promise<News>((resolve) => {
    let at = from - 1;
    app.on('message', (news: News) => {
      if ('broken' in news || 'ended' in news) resolve(news);
      else at = news.at;
    });
    app.on('exit', (code, signal) =>
      resolve(at < from ? { broken: 'the app starts', what: `It ended with ${code ?? signal}.`, at } : { at }),
    );
  });
  app.kill('SIGKILL');
  return end;
}

function startApp(folder: string, start: number): ChildProcess {
  return fork(join(PROGRAM, 'life.js'), [folder], {
    execArgv: ['--enable-source-maps', ...LOADED_FIRST.flatMap((name) => ['--import', join(PROGRAM, `${name}.js`)])],
    stdio: process.env['WORLD_LOG'] ? 'inherit' : 'ignore',
    env: {
      PLAYED_TIME: String(start),
      TZ: 'UTC',
      // Files are read in the order in which they were asked for.
      UV_THREADPOOL_SIZE: '1',
      PATH: '/usr/local/bin:/usr/bin:/bin',
      HOME: folder,
      TMPDIR: folder,
      RERORUV_CONFIG_ROOT: join(folder, 'config'),
      RERORUV_TEST_OFFLINE_MARK: join(folder, 'offline'),
      TDL_FORCE_ADMISSION: 'proceed',
      NODE_COMPILE_CACHE: join(tmpdir(), 'reroruv-world'),
    },
  });
}

/** The same fault with as few steps as still lead to it. */
export async function shorten(day: readonly Step[], { broken, at }: Fault): Promise<readonly Step[]> {
  let shortest = day.slice(0, at + 1);
  for (let size = Math.ceil(shortest.length / 2); size > 0; size = size === 1 ? 0 : Math.ceil(size / 2)) {
    for (let from = shortest.length - size; from > -size; from -= size) {
      const shorter = shortest.toSpliced(Math.max(0, from), Math.min(size, size + from));
      if ((await playDay(shorter))?.broken === broken) shortest = shorter;
    }
  }
  return shortest;
}
