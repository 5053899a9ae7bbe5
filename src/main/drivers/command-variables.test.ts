import { execFileSync, spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { startupPlaces, startupScripts } from './command-variables.ts';

const SHELLS = ['bash', 'zsh'].filter((shell) => spawnSync(shell, ['-c', ':']).status === 0);

/** Of an app that the desktop has started, and of one that a shell gave way to. */
const LEVELS = [undefined, '0'];
const CASES = SHELLS.flatMap((shell) => LEVELS.map((level) => ({ shell, level })));

test.each(CASES)(
  'the commands of $shell have the variables at level $level, and what they start may have others',
  ({ shell, level }) => {
    const folder = mkdtempSync(join(tmpdir(), 'reroruv-shell-'));
    const write = (name: string, text: string) => {
      writeFileSync(join(folder, name), text);
      return join(folder, name);
    };
    vi.stubEnv('SHLVL', level);
    try {
      const own = {
        bash: { BASH_ENV: write('own', 'OWN=yes\n') },
        zsh: { ZDOTDIR: mkdtempSync(join(folder, 'own-')) },
      };
      writeFileSync(join(own.zsh.ZDOTDIR, '.zshenv'), 'OWN=yes\n');
      const say = write('say', 'echo "$OWN: $KEY"\n');
      const run = (app?: number) => {
        const scripts = startupScripts({ commandEnvironment: { KEY: `it's "$1"` } }, { ...own.bash, ...own.zsh }, app);
        for (const [name, text] of Object.entries(scripts)) write(name, text);
        const env = { ...process.env, ...startupPlaces(folder) };
        return execFileSync(shell, ['-c', `. ${say}; KEY=other ${shell} ${say}; :`], { env, encoding: 'utf8' });
      };
      expect(run(1)).toBe('yes: it\'s "$1"\nyes: other\n');
      // An agent that is a script itself must not have them.
      expect(run(process.pid)).toBe('yes: \nyes: it\'s "$1"\n');
    } finally {
      vi.unstubAllEnvs();
      rmSync(folder, { recursive: true });
    }
  },
);
