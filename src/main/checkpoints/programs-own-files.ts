import { realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { AGENTS } from '../../lib/agents.ts';
import { getConfigRoot } from '../base/config-root.ts';

/**
 * What the app, the agents and other programs keep for themselves in the home folder: it changes whenever they run, and no undo
 * may take it back.
 */
export function programsOwnFiles(home = homedir()): string[] {
  const names = AGENTS.flatMap(({ command, commandAliases = [], skills = '' }) => [
    command,
    ...commandAliases,
    ...(/^~\/\.(?!config\/|agents\/)([^/]+)/.exec(skills)?.slice(1) ?? []),
  ]);
  const own = [...new Set(names)].flatMap((name) => [
    `.${name}`,
    `.${name}.json`,
    `.config/${name}`,
    `.local/share/${name}`,
    `.local/state/${name}`,
  ]);
  return [getConfigRoot(), ...['.cache', ...own].map((path) => join(home, path))].map(whereItLies);
}

function whereItLies(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    return path;
  }
}
