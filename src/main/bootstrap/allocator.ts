import { TRUSTS_SYSTEM } from '../base/proxy-settings.ts';

/** By itself glibc gives every thread a store of its own and keeps ever larger blocks there, so the process would grow for as long as agents work. */
const SETTINGS = { MALLOC_ARENA_MAX: '2', MALLOC_MMAP_THRESHOLD_: '131072' };
/** Names the settings that came from here and not from the user. */
const ADDED = 'RERORUV_ALLOCATOR';

/** For a shell that starts Node.js with `TRUSTS_SYSTEM`: its process need not begin again. */
export const LEAN_START = [
  'added=',
  ...Object.entries(SETTINGS).map(
    ([name, value]) => `[ -n "\${${name}+set}" ] || { export ${name}=${value}; added="$added ${name}"; }`,
  ),
  `export ${ADDED}="$added"`,
].join('\n');

/**
 * The allocator reads its settings only when a program begins, as Node.js does with its flags: this one begins again with them, in
 * the same process, and hands the settings to nobody.
 */
export function beginWithLeanAllocator(script: string): void {
  const { platform, env, execPath, execArgv, argv } = process;
  const added = env[ADDED];
  if (added !== undefined) {
    for (const name of [ADDED, ...added.split(' ')]) delete env[name];
    return;
  }
  if (platform !== 'linux') return;
  const missing = Object.keys(SETTINGS).filter((name) => env[name] === undefined);
  const flags = execArgv.includes(TRUSTS_SYSTEM) ? execArgv : [...execArgv, TRUSTS_SYSTEM];
  process.execve?.(execPath, [execPath, ...flags, script, ...argv.slice(2)], {
    ...SETTINGS,
    ...env,
    [ADDED]: missing.join(' '),
  });
}
