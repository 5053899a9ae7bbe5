import { chmod, mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { RunCommand, SupervisionInput } from './supervision.ts';

const TERMUX_SERVICE_NAME = 'tdl-vantle';
const SERVICE_FOLDER = 'var/service';
const SHELL = '#!/data/data/com.termux/files/usr/bin/sh';
const BOOT_SCRIPT = 'reroruv-vantle.sh';
const START_ATTEMPTS = 20;
const START_PAUSE_MS = 250;

export function termuxServiceScript({ runtimePath, servicePath, dataRoot, revision }: SupervisionInput): string {
  return [
    SHELL,
    '# Reroruv Vantle service. Supervised by runsv and started at boot; do not edit.',
    `export RERORUV_VANTLE_DATA_ROOT=${quoted(dataRoot)}`,
    ...(revision === '' ? [] : [`export RERORUV_VANTLE_REVISION=${quoted(revision)}`]),
    `exec ${quoted(runtimePath)} ${quoted(servicePath)} daemon`,
    '',
  ].join('\n');
}

export function termuxBootScript({ prefix }: SupervisionInput): string {
  const program = (name: string): string => quoted(`${prefix}/bin/${name}`);
  const profile = quoted(`${prefix}/etc/profile.d/start-services.sh`);
  const supervisorRuns = `${program('pgrep')} -f runsvdir >/dev/null 2>&1`;
  const wait = [
    'n=0',
    'while [ "$n" -lt 20 ]; do',
    `  ${supervisorRuns} && break`,
    '  sleep 0.5',
    '  n=$((n + 1))',
    'done',
  ];
  return [
    SHELL,
    '# Runs at boot through Termux’s boot receiver: restore the service supervisor,',
    '# then bring up this Vantle’s SSH server and the Vantle itself. Safe to repeat.',
    `PREFIX=${quoted(prefix)}`,
    'export PREFIX',
    `export SVDIR=${quoted(`${prefix}/${SERVICE_FOLDER}`)}`,
    `export LOGDIR=${quoted(`${prefix}/var/log`)}`,
    'command -v termux-wake-lock >/dev/null 2>&1 && termux-wake-lock',
    `if [ -r ${profile} ]; then . ${profile}; fi`,
    ...wait,
    `if ! ${supervisorRuns}; then`,
    `  ${program('runsvdir')} "$SVDIR" >/dev/null 2>&1 &`,
    'fi',
    ...wait,
    `${program('sv')} up sshd`,
    `${program('sv')} up ${TERMUX_SERVICE_NAME}`,
    '',
  ].join('\n');
}

/** Writes the scripts; a running service's own is left alone unless it changes. */
export async function installTermuxSupervision(
  input: SupervisionInput,
): Promise<{ serviceFolder: string; bootScript: string }> {
  const serviceFolder = join(input.prefix, SERVICE_FOLDER, TERMUX_SERVICE_NAME);
  const logFolder = join(input.prefix, 'var/log', TERMUX_SERVICE_NAME);
  const bootFolder = join(input.home, '.termux/boot');
  for (const folder of [join(serviceFolder, 'log'), logFolder, bootFolder]) await mkdir(folder, { recursive: true });
  const log = [SHELL, `exec ${quoted(`${input.prefix}/bin/svlogd`)} -tt ${quoted(logFolder)}`, ''].join('\n');
  for (const [path, text] of [
    [join(serviceFolder, 'run'), termuxServiceScript(input)],
    [join(serviceFolder, 'log/run'), log],
  ] as const) {
    if ((await readFile(path, 'utf8').catch(() => '')) !== text) await writeScript(path, text);
  }
  const bootScript = join(bootFolder, BOOT_SCRIPT);
  await writeScript(bootScript, termuxBootScript(input));
  return { serviceFolder, bootScript };
}

/** Whether the supervisor reports the service up. */
export async function startTermuxSupervision({ prefix }: SupervisionInput, run: RunCommand): Promise<boolean> {
  const services = `${prefix}/${SERVICE_FOLDER}`;
  const environment = { PREFIX: prefix, SVDIR: services, LOGDIR: `${prefix}/var/log` };
  const sv = (...args: string[]): Promise<boolean> => run(`${prefix}/bin/sv`, args, environment);
  await rm(`${services}/sshd/down`, { force: true });
  if (!(await sv('up', TERMUX_SERVICE_NAME))) {
    await run(`${prefix}/bin/service-daemon`, ['start'], environment);
    for (let attempt = 0; attempt < START_ATTEMPTS; attempt += 1) {
      await sleep(START_PAUSE_MS);
      if (await sv('up', TERMUX_SERVICE_NAME)) break;
    }
  }
  await sv('up', 'sshd');
  await sv('restart', TERMUX_SERVICE_NAME);
  return sv('status', TERMUX_SERVICE_NAME);
}

async function writeScript(path: string, text: string): Promise<void> {
  await writeFile(path, text, { mode: 0o700 });
  await chmod(path, 0o700);
}

function quoted(text: string): string {
  return `'${text.replaceAll("'", `'\\''`)}'`;
}
