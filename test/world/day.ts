import { fork } from 'node:child_process';
import { globSync } from 'node:fs';
import { basename, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { build } from 'esbuild';
import { fastFolder, playApart } from '../support/players.ts';
import type { Fault } from '../support/plays.ts';
import type { Step } from './people.ts';

/** Only then are errors told with the lines of the sources: looking those up takes long. */
const IS_LOGGED = Boolean(process.env['WORLD_LOG']);
const FOLDER = fastFolder('world');

/** What `computer.ts` gives each app in the place of what Node.js has. */
const OWN = `require, process, computer, Math, setTimeout, setInterval, clearTimeout, clearInterval, localStorage, sessionStorage,
  requestIdleCallback, requestAnimationFrame, cancelAnimationFrame, addEventListener, getComputedStyle, matchMedia, innerHeight, document`;
const THREADS = ['database/database', 'database/backup', 'checkpoints/checkpoint', 'background/background-io'];
/** The app and its threads, each bundled as one function. */
const built = build({
  outdir: FOLDER,
  entryNames: '[name]',
  entryPoints: [
    join(import.meta.dirname, 'life.ts'),
    join(import.meta.dirname, 'machine.ts'),
    ...THREADS.map((name) => join(import.meta.dirname, `../../src/main/${name}-worker.ts`)),
  ],
  bundle: true,
  packages: 'external',
  platform: 'node',
  format: 'cjs',
  target: 'esnext',
  supported: { 'dynamic-import': false },
  define: {
    'import.meta.url': JSON.stringify(pathToFileURL(join(import.meta.dirname, 'life.js'))),
    'import.meta.dirname': JSON.stringify(import.meta.dirname),
  },
  banner: { js: `module.exports = ({ ${OWN} }) => { const module = {};` },
  footer: { js: 'return module.exports; };' },
  sourcemap: IS_LOGGED,
  logLevel: 'error',
  plugins: [
    {
      name: 'played',
      setup({ onResolve, onLoad }) {
        // Helpers of tests name it, and nothing here calls it.
        onResolve({ filter: /^vitest$/ }, () => ({ external: true, sideEffects: false }));
        onLoad({ filter: /\/run-program\.ts$/ }, () => ({ contents: 'export const { runProgram } = computer;' }));
        // A function waits for none of its imports.
        onLoad({ filter: /\/(agent|elsewhere)-records\.ts$/ }, ({ path }) => {
          const part = basename(path).split('-')[0];
          const folders = globSync(`*/${part}.ts`, { cwd: join(path, '..') });
          return {
            contents: `${folders.map((file, index) => `import { ${part} as part${index} } from './${file}';`).join('\n')}
              const RECORDS = { ${folders.map((file, index) => `'${file.split('/')[0]}': part${index}`).join()} };
              export const ${part === 'agent' ? 'agentRecord' : 'elsewhereOf'} = (id) => RECORDS[id];`,
          };
        });
      },
    },
  ],
});

const playThere = playApart<Step>(() =>
  fork(join(import.meta.dirname, 'computer.ts'), {
    execArgv: IS_LOGGED ? ['--enable-source-maps'] : [],
    stdio: IS_LOGGED ? 'inherit' : 'ignore',
    env: {
      TZ: 'UTC',
      PATH: '/usr/local/bin:/usr/bin:/bin',
      TMPDIR: FOLDER,
      GIT_AUTHOR_DATE: '2027-01-04T09:00:00Z',
      GIT_COMMITTER_DATE: '2027-01-04T09:00:00Z',
      TDL_FORCE_ADMISSION: 'proceed',
    },
  }),
);

/** Answers the first truth that does not hold. */
export async function playDay(steps: readonly Step[]): Promise<Fault | undefined> {
  await built;
  return playThere(steps);
}
