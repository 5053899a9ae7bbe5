/*
 * Drives the bundled service through real child processes inside a temporary folder. `create` lays
 * out the home, the data folder and the bundle; `run` starts one process per mode and collects its
 * output, which `attach` and `workspace` then parse. `call` instead writes straight to the
 * daemon's socket. The data root ties them together, since the bundle, the socket and the lock
 * file are all found from it, and `remove` must come last.
 */
import { spawn } from 'node:child_process';
import { mkdtemp, mkdir, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { VANTLE_NPM_PREFIX } from '../../../lib/vantles/layout.ts';
import {
  VANTLE_PROTOCOL_VERSION,
  type VantleCall,
  type WorkspaceRequest,
} from '../../../lib/vantles/service-protocol.ts';
import { processExists } from '../../base/process-exists.ts';
import { serviceBundle } from '../service-bundle.ts';
import { askDaemon } from './daemon/daemon-client.ts';
import { readLock } from './daemon/service-lock.ts';
import { servicePaths } from './service-paths.ts';

/** The service as a machine runs it: one file in a folder of its own, a home, and programs that the test writes. */
export class TestService {
  readonly home: string;
  readonly dataRoot: string;
  revision = 'first';

  /**
   * Only works out the paths; `create` makes the folders, since a constructor cannot wait for
   * that.
   */
  private constructor(folder: string) {
    this.home = join(folder, 'home');
    this.dataRoot = join(folder, 'data');
  }

  static async create(): Promise<TestService> {
    // Resolved, because the temporary directory may itself lie behind a symbolic link, as on
    // macOS, and would then differ from paths that were made canonical.
    const service = new TestService(await realpath(await mkdtemp(join(tmpdir(), 'vantle-'))));
    await mkdir(join(service.home, VANTLE_NPM_PREFIX, 'bin'), { recursive: true });
    await mkdir(service.dataRoot);
    await writeFile(join(service.dataRoot, 'service.mjs'), (await serviceBundle()).text);
    return service;
  }

  /** A shell script under the name of a program. */
  async addProgram(name: string, script: string): Promise<void> {
    await writeFile(join(this.home, VANTLE_NPM_PREFIX, 'bin', name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  }

  /** Nobody hears of the progress when the connection is lost. */
  async run(mode: string, input = '', { isHeard = true } = {}): Promise<string> {
    const child = spawn(process.execPath, [join(this.dataRoot, 'service.mjs'), mode], {
      cwd: this.home,
      env: {
        // Not this machine's own agents.
        PATH: '/usr/bin:/bin',
        HOME: this.home,
        RERORUV_VANTLE_DATA_ROOT: this.dataRoot,
        RERORUV_VANTLE_REVISION: this.revision,
        GIT_CONFIG_GLOBAL: join(this.home, '.gitconfig'),
        GIT_CONFIG_NOSYSTEM: '1',
      },
    });
    // A child that exits before it has read its input breaks the pipe, and without a listener that
    // error would end the test process.
    child.stdin.on('error', () => undefined);
    child.stdin.end(input);
    // Listened for before anything is awaited, so the event cannot be missed. After a signal the
    // code is null, which counts as a failure below.
    const ended = new Promise<number | null>((resolve) => child.on('close', resolve));
    // Closes the reading end, so what the child writes there finds no reader. A failure then has
    // an empty message.
    if (!isHeard) child.stderr.destroy();
    // Both streams are drained while the process runs; a full pipe would otherwise block the
    // child, and it would never end.
    const [output, errors, code] = await Promise.all([text(child.stdout), isHeard ? text(child.stderr) : '', ended]);
    if (code !== 0) throw new Error(errors.trim());
    return output;
  }

  /** What the running service answers; its refusals are thrown. */
  async call(call: VantleCall): Promise<unknown> {
    const request = `${JSON.stringify({ protocolVersion: VANTLE_PROTOCOL_VERSION, ...call })}\n`;
    return valueOf(await askDaemon(servicePaths(this.dataRoot).socket, request));
  }

  /** Several requests over one connection, as the app sends them. */
  async attach(calls: readonly VantleCall[]): Promise<UnknownRecord[]> {
    const lines = calls.map((call) => JSON.stringify({ protocolVersion: VANTLE_PROTOCOL_VERSION, ...call }));
    const output = await this.run('attach', `\n${lines.join('\n')}\n`);
    // Refusals come back as answers here, while `call` throws them. Output without a line of JSON
    // makes the parsing throw.
    return output.trim().split('\n').map(answerOf);
  }

  /**
   * A value that is not a record becomes an empty one, so a test cannot tell the two apart.
   */
  async workspace(request: WorkspaceRequest, options?: { isHeard: boolean }): Promise<UnknownRecord> {
    const value = valueOf(await this.run('workspace', JSON.stringify(request), options));
    return isRecord(value) ? value : {};
  }

  async kill(): Promise<void> {
    const pid = await readLock(join(this.dataRoot, 'service.pid'));
    if (pid === undefined) return;
    // This signal cannot be caught, so the service gets no chance to tidy up after itself.
    process.kill(pid, 'SIGKILL');
    // The signal only starts the end. Waiting until the process is gone keeps a later start or the
    // removal of the folder from meeting it alive.
    while (processExists(pid)) await new Promise((resolve) => setTimeout(resolve, 10));
  }

  async remove(): Promise<void> {
    // The process may have gone between the reading of the lock and the signal; the folder must be
    // removed even then.
    await this.kill().catch(() => undefined);
    await rm(join(this.home, '..'), { recursive: true, force: true });
  }
}

function answerOf(line: string): UnknownRecord {
  const answer: unknown = JSON.parse(line);
  if (!isRecord(answer)) throw new Error(`No answer: ${line}`);
  return answer;
}

function valueOf(line: string): unknown {
  const answer = answerOf(line);
  if (answer['ok'] !== true) throw new Error(String(answer['error']));
  return answer['value'];
}
