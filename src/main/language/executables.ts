import { homedir } from 'node:os';
import { delimiter, join, resolve } from 'node:path';
import { packagesForCommand } from '../../lib/language-servers.ts';
import { resolveExecutablePathAsync } from '../base/executable-path.ts';

/** The program of a server, by a look at the disk alone: nothing is started and no editor's settings are read. */
export async function resolveIdeExecutable(
  command: string,
  env: NodeJS.ProcessEnv,
  cwd = process.cwd(),
): Promise<string | undefined> {
  if (/[\\/]/.test(command)) return resolveExecutablePathAsync(resolve(cwd, command), env);
  const managed = env['RERORUV_IDE_BIN'];
  const folders = [
    ...(managed && packagesForCommand(command) ? [managed] : []),
    ...(env['PATH'] ?? '').split(delimiter),
    ...masonFolders(env),
  ];
  const found = await resolveExecutablePathAsync(command, { ...env, PATH: folders.filter(Boolean).join(delimiter) });
  return found ?? (command === 'typescript-language-server' ? resolveIdeExecutable('vtsls', env, cwd) : undefined);
}

/** Where Neovim's package manager puts language servers. */
function masonFolders(env: NodeJS.ProcessEnv): string[] {
  const name = env['NVIM_APPNAME'] || 'nvim';
  if (!/^[\w.-]+$/.test(name) || name === '.' || name === '..') return [];
  const home = env['HOME'] || env['USERPROFILE'] || homedir();
  const local = env['LOCALAPPDATA'];
  return [
    join(env['XDG_DATA_HOME'] || join(home, '.local/share'), name, 'mason/bin'),
    ...(local ? [join(local, `${name}-data`, 'mason/bin')] : []),
  ];
}
