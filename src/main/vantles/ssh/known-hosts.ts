/*
 * Asks the client itself for the settings it would use for this launch, then searches the key
 * files named there with `ssh-keygen`, stopping at the first that has the host.
 */
import { homedir } from 'node:os';
import { resolveExecutablePathAsync } from '../../base/executable-path.ts';
import { runProgram } from '../../base/run-program.ts';
import type { SshLaunch } from './ssh-launch.ts';

const LIMITS = { timeoutMs: 5_000, maxBytes: 262_144 };

/** Whether the user's client has a key of the host, right or wrong: it then decides without asking anybody. */
export async function isHostKnown({ executable, args, env }: SshLaunch): Promise<boolean> {
  // Keeps the options, the `--` and the destination after it, but no remote command: with `--` at
  // index 4, the slice ends before 6.
  const destination = args.indexOf('--') + 2;
  const described = await runProgram(executable, ['-G', ...args.slice(0, destination)], { env, ...LIMITS });
  const settings = new Map(
    described.stdout
      .toString()
      .split('\n')
      .map((line): [string, string] => [line.split(' ', 1)[0] ?? '', line.slice(line.indexOf(' ') + 1)]),
  );
  const host = settings.get('hostkeyalias') ?? settings.get('hostname');
  const keygen = await resolveExecutablePathAsync('ssh-keygen', env);
  if (host === undefined || keygen === undefined) return false;
  const port = settings.get('port') ?? '22';
  // Keys of another port are stored as `[host]:2222`, while an alias stands for itself whatever
  // the port.
  const name = port === '22' || settings.has('hostkeyalias') ? host : `[${host}]:${port}`;
  const files = `${settings.get('userknownhostsfile') ?? ''} ${settings.get('globalknownhostsfile') ?? ''}`;
  for (const file of files.split(' ').filter(Boolean)) {
    const path = file.replace(/^~(?=\/)/, homedir());
    const found = await runProgram(keygen, ['-F', name, '-f', path], { env, ...LIMITS });
    if (found.end === 'exit' && found.code === 0) return true;
  }
  return false;
}
