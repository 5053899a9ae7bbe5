import { randomUUID } from 'node:crypto';
import { mkdir, rm } from 'node:fs/promises';
import { join, posix } from 'node:path';
import { posixWord } from '../../lib/commands/shell-words.ts';
import type { UtilityRuntimeOverlay, UtilityRuntimeRequest } from '../../lib/types/utility.ts';
import { atomicWrite } from '../base/stored-files.ts';

/** One folder in it for each running instance, named by its process id: what an instance leaves is removed once it is gone. */
export const RUNTIME_AREA = 'utilities/runtime';

type Variables = Pick<UtilityRuntimeRequest, 'commandEnvironment' | 'secretsScript'>;

/**
 * Gives variables to the commands of an agent, and not to the agent, which would take a project's key for its own: the
 * shells that it starts read a script first.
 */
export function withCommandVariables(overlay: UtilityRuntimeOverlay, variables: Variables): UtilityRuntimeOverlay {
  if (!exportLines(variables)) return overlay;
  const scripts = Object.entries(startupScripts(variables));
  return {
    ...overlay,
    env: { ...overlay.env, ...startupPlaces('{{runtime-directory}}/config/shell') },
    configFiles: [
      ...(overlay.configFiles ?? []),
      ...scripts.map(([name, content]) => ({ id: `shell-${name}`, relativePath: `shell/${name}`, content })),
    ],
  };
}

/** The same for an agent that outlives its turns: each of its shells gets what holds by then. */
export class LastingCommandVariables {
  readonly #folder: string;
  #change = Promise.resolve();

  constructor(storage: { resolve(relativePath: string): string }, id: string = randomUUID()) {
    this.#folder = storage.resolve(`${RUNTIME_AREA}/${process.pid}/${id}`);
  }

  /** With which the agent is started. */
  get environment(): Record<string, string> {
    return startupPlaces(this.#folder);
  }

  /** Never rejects: without them the agent works on. */
  set(variables: Variables = {}): Promise<void> {
    return this.#then(async () => {
      await mkdir(this.#folder, { recursive: true, mode: 0o700 });
      for (const [name, script] of Object.entries(startupScripts(variables)))
        await atomicWrite(join(this.#folder, name), script);
    });
  }

  remove(): Promise<void> {
    return this.#then(() => rm(this.#folder, { recursive: true, force: true }));
  }

  #then(change: () => Promise<void>): Promise<void> {
    return (this.#change = this.#change.then(change).catch(() => undefined));
  }
}

/** Where bash and zsh look for a script to read before a command. */
export function startupPlaces(folder: string): Record<string, string> {
  if (process.platform === 'win32') return {};
  // Without a shell above it, bash takes a program that holds its input for a remote login, and reads another file. A shell
  // that gave way to the app leaves a 0.
  return {
    BASH_ENV: posix.join(folder, 'bash'),
    ZDOTDIR: folder,
    SHLVL: String(Math.max(1, Number(process.env['SHLVL']) || 1)),
  };
}

/** What the user has there is read as well. */
export function startupScripts(
  variables: Variables,
  { BASH_ENV: bash, ZDOTDIR: zsh }: NodeJS.ProcessEnv = process.env,
  app = process.pid,
): Record<'bash' | '.zshenv', string> {
  const restore = (name: string, value = '') => (value ? `export ${name}=${posixWord(value)}\n` : `unset ${name}\n`);
  // Programs below the command inherit the variables, and may have set others in their place. The agent may itself be
  // started by a script, which is the app's own child.
  const given = `if [ "$PPID" != ${app} ]; then\n${restore('BASH_ENV', bash)}${restore('ZDOTDIR', zsh)}${exportLines(variables)}fi\n`;
  return {
    bash: `${bash ? readScript(posixWord(bash)) : ''}${given}`,
    '.zshenv': `${readScript(zsh ? posixWord(posix.join(zsh, '.zshenv')) : '"$HOME/.zshenv"')}${given}`,
  };
}

export function exportLines({ commandEnvironment = {}, secretsScript }: Variables): string {
  const lines = Object.entries(commandEnvironment).map(([name, value]) => exportLine(name, value));
  return `${lines.join('')}${secretsScript ? readScript(posixWord(secretsScript)) : ''}`;
}

/** For any shell that reads POSIX scripts. */
export function exportLine(name: string, value: string): string {
  return `export ${name}=${posixWord(value)}\n`;
}

/** The name is a word of the shell's. */
export function readScript(file: string): string {
  return `if [ -r ${file} ]; then . ${file}; fi\n`;
}
