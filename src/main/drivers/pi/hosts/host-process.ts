import { existsSync } from 'node:fs';
import { findPackageJSON } from 'node:module';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { lazy } from '../../../../lib/async/lazy.ts';
import { LineReader } from '../../../../lib/formats/line-reader.ts';
import { Logger } from '../../../base/logger.ts';
import { buildProcessEnvironmentAsync } from '../../../base/process-environment.ts';
import { TRUSTS_SYSTEM } from '../../../base/proxy-settings.ts';
import { stopChild } from '../../../base/process-group-stop.ts';
import { entryUrl } from '../../../entry-url.ts';
import { type HarnessProcess, startHarnessProcess } from '../../harness-process.ts';
import { bundledPiRuntime } from '../../harness-runtime.ts';

const STOP_GRACE_MS = 2_000;
const RESIZER_FILE = 'photon_rs_bg.wasm';

export interface PiHostListeners {
  /** The process has its id now. */
  onSpawn(): void;
  onLine(line: string): void;
  /** Also when it could not be started. */
  onExit(): void;
}

/** One host process as the supervisor sees it. */
export interface PiHostTransport {
  /** 0 until the process has one. */
  readonly pid: number;
  /** Lines wait until the process reads, and keep their order. */
  send(line: string): void;
  stop(): void;
}

export function spawnPiHost(listeners: PiHostListeners): PiHostTransport {
  let pid = 0;
  const started = startHost().then(
    (child) => {
      pid = child.pid ?? 0;
      const lines = new LineReader();
      child.stdout.on('data', (chunk: Buffer) => lines.push(chunk).forEach((line) => line && listeners.onLine(line)));
      child.stderr.setEncoding('utf8').on('data', (text: string) => Logger.dev('[pi host]', text.trim()));
      child.once('exit', () => {
        listeners.onExit();
        // What its sessions started in its group.
        void stopChild(child, STOP_GRACE_MS);
      });
      listeners.onSpawn();
      return child;
    },
    (error: unknown) => {
      Logger.error('The Pi host could not be started:', error);
      listeners.onExit();
    },
  );
  return {
    get pid() {
      return pid;
    },
    send: (line) => void started.then((child) => child?.stdin.write(`${line}\n`)),
    stop: () => void started.then((child) => child && stopChild(child, STOP_GRACE_MS)),
  };
}

/** Like every harness it leads a process group, and ends with the app however that ends. */
async function startHost(): Promise<HarnessProcess> {
  const runtime = await bundledPiRuntime('pi');
  if (!runtime) throw new Error('Pi does not ship with this build');
  void auditOnce();
  const entry = fileURLToPath(entryUrl('./drivers/pi/session-host/pi-host-worker.ts'));
  // The library that Pi's own program is made of; it loads in a fraction of the time of the package's main entry.
  const library = join(dirname(runtime.resolvedPath), 'index.js');
  const env = await buildProcessEnvironmentAsync();
  return startHarnessProcess({
    command: runtime.executable,
    args: [TRUSTS_SYSTEM, entry, library],
    env,
    shell: false,
    runtime,
  });
}

const auditOnce = lazy(async () => {
  const runtime = await bundledPiRuntime('pi');
  if (runtime) auditPiImageSupport(runtime.resolvedPath);
});

/** Pi drops every picture that it cannot make small enough, and says so to the model alone. */
function auditPiImageSupport(piEntry: string): void {
  const searched = [dirname(piEntry), dirname(process.execPath)];
  try {
    searched.push(dirname(findPackageJSON('@silvia-odwyer/photon-node', piEntry) ?? piEntry));
  } catch {
    // The package is not installed.
  }
  if (searched.some((folder) => existsSync(join(folder, RESIZER_FILE)))) return;
  Logger.error(`Pi image resizing is unavailable: ${RESIZER_FILE} was not found, so every attached image is dropped`, {
    searched,
    consequence:
      'Pi replaces each image with "[Image omitted: could not be resized below the inline image size limit.]" and the model falls back to reading the file path with shell tools.',
  });
}
