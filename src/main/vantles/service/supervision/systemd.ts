import { mkdir } from 'node:fs/promises';
import { userInfo } from 'node:os';
import { join } from 'node:path';
import { replaceFile } from '../../../base/replace-file.ts';
import { runProgram } from '../../../base/run-program.ts';
import type { RunCommand, SupervisionInput } from './supervision.ts';

const UNIT = 'tdl-vantle.service';

/** `Restart=always` brings the service back after it ended for an update. */
export function systemdUnitFile({ runtimePath, servicePath, dataRoot, revision }: SupervisionInput): string {
  return [
    '[Unit]',
    'Description=Reroruv Vantle service',
    'After=network.target',
    '',
    '[Service]',
    'Type=simple',
    'Restart=always',
    'RestartSec=2',
    // All agents run below the service. Short of memory, the system would end them with the one that it has to kill.
    'OOMPolicy=continue',
    `Environment=${quoted(`RERORUV_VANTLE_DATA_ROOT=${dataRoot}`)}`,
    ...(revision === '' ? [] : [`Environment=${quoted(`RERORUV_VANTLE_REVISION=${revision}`)}`]),
    // Only here would a dollar sign stand for a variable.
    `ExecStart=${[runtimePath, servicePath].map((path) => quoted(path).replaceAll('$', '$$$$')).join(' ')} daemon`,
    '',
    '[Install]',
    'WantedBy=default.target',
    '',
  ].join('\n');
}

function quoted(value: string): string {
  return `"${value.replace(/[\\"]/g, '\\$&').replaceAll('\n', '\\n').replaceAll('%', '%%')}"`;
}

export function hasSystemdUserManager(run: RunCommand): Promise<boolean> {
  return run('systemctl', ['--user', 'show', '--property=Version']);
}

/** Whether the service now runs as a unit of the user's own manager. */
export async function startSystemdSupervision(
  input: SupervisionInput,
  run: RunCommand,
  lingers: () => Promise<boolean> = userLingers,
): Promise<boolean> {
  const folder = join(input.home, '.config/systemd/user');
  await mkdir(folder, { recursive: true });
  await replaceFile(join(folder, UNIT), systemdUnitFile(input), { mode: 0o600 });
  // Without it the user's manager, and the service with it, ends when the last session does.
  await run('loginctl', ['enable-linger']);
  const started =
    (await lingers()) &&
    (await run('systemctl', ['--user', 'daemon-reload'])) &&
    (await run('systemctl', ['--user', 'enable', UNIT])) &&
    (await run('systemctl', ['--user', 'restart', UNIT])) &&
    (await run('systemctl', ['--user', 'is-active', UNIT]));
  // A unit left behind would start again and again beside the service that takes its place.
  if (!started) await run('systemctl', ['--user', 'disable', '--now', UNIT]);
  return started;
}

async function userLingers(): Promise<boolean> {
  const { stdout } = await runProgram('loginctl', ['show-user', userInfo().username, '--property=Linger', '--value'], {
    timeoutMs: 5_000,
    maxBytes: 4_096,
  });
  return stdout.toString('utf8').trim() === 'yes';
}
