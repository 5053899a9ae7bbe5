import { fork, type ChildProcess } from 'node:child_process';
import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ENDS_THE_APP, type Step } from './people.ts';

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
  const folder = mkdtempSync(join(realpathSync(tmpdir()), 'day-'));
  let next: ChildProcess | undefined;
  try {
    for (let from = 0; ;) {
      const app = next ?? startApp(folder);
      // Loading it takes as long as a dozen steps.
      next = steps.slice(from).some(([deed]) => ENDS_THE_APP.has(deed)) ? startApp(folder) : undefined;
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

function startApp(folder: string): ChildProcess {
  return fork(join(import.meta.dirname, 'life.ts'), [folder], {
    execArgv: ['--disable-warning=ExperimentalWarning', '--import', join(import.meta.dirname, 'played-time.ts')],
    stdio: process.env['WORLD_LOG'] ? 'inherit' : 'ignore',
    env: {
      PLAYED_TIME: '1',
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
