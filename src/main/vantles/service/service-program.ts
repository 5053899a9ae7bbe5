import { homedir } from 'node:os';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import type { Readable } from 'node:stream';
import { errorText } from '../../../lib/error-text.ts';
import { vantleDataRoot } from '../../../lib/vantles/layout.ts';
import { MAX_ROOT_OPERATION_BYTES, MAX_VANTLE_REQUEST_BYTES } from '../../../lib/vantles/service-protocol.ts';
import { VANTLE_REQUEST_TOO_LARGE, VANTLE_WORKSPACE_FAILED } from '../../../lib/vantles/service-refusals.ts';
import { Logger } from '../../base/logger.ts';
import { runUtilityHost } from '../utility-host/run-utility-host.ts';
import { UtilityHostProcess } from '../utility-host/utility-host-process.ts';
import { runVantleUtilityRelay } from '../utility-host/run-utility-relay.ts';
import { dropInheritedOwnership } from '../../base/process-ownership.ts';
import { answerLine } from './daemon/answer.ts';
import { attach } from './daemon/attach.ts';
import { askDaemon } from './daemon/daemon-client.ts';
import { migrateLegacyRoot, runDaemon } from './daemon/daemon.ts';
import { adoptRuntimePath } from './machine/runtime-path.ts';
import { serviceCommand, servicePaths, serviceRevision } from './service-paths.ts';
import { ensureDaemon } from './supervision/ensure.ts';
import { RootOperations } from './workspace/root-operations.ts';
import { WorkspaceService } from './workspace/workspace-operations.ts';

// The program that the app installs on another machine: one file, which Node.js runs there by itself.

const LEGACY_ROOT = '.reroruv-vantle';

const paths = servicePaths();
const workspaces = new WorkspaceService();
const roots = new RootOperations(paths.trash);
const workspace = (input: unknown): Promise<unknown> => workspaces.run(input);
const rootOperation = (input: unknown): Promise<unknown> => roots.run(input);

const MODES: Record<string, () => Promise<void>> = {
  daemon: async () => {
    if (paths.root === vantleDataRoot(homedir())) await migrateLegacyRoot(join(homedir(), LEGACY_ROOT), paths);
    const home = homedir();
    const utilityHost = new UtilityHostProcess({ home, revision: serviceRevision(), command: serviceCommand() });
    await runDaemon(paths, { utilityHost, workspace, rootOperation });
  },
  'utility-host': () => runUtilityHost(homedir(), serviceRevision()),
  'utility-relay': () => runVantleUtilityRelay({ home: homedir(), input: process.stdin, output: process.stdout }),
  attach: () =>
    attach(process.stdin, process.stdout, {
      askDaemon: (line) => askDaemon(paths.socket, line),
      workspace,
      rootOperation,
    }),
  ensure: async () => print(await ensureDaemon(paths)),
  request: async () => print(await askDaemon(paths.socket, await readAll(process.stdin, MAX_VANTLE_REQUEST_BYTES))),
  workspace: () => answerAlone(MAX_VANTLE_REQUEST_BYTES, workspace),
  'root-operation': () => answerAlone(MAX_ROOT_OPERATION_BYTES, rootOperation),
};

async function answerAlone(maxBytes: number, work: (input: unknown) => Promise<unknown>): Promise<void> {
  const text = await readAll(process.stdin, maxBytes);
  await print(await answerLine(async () => work(JSON.parse(text.toString('utf8'))), VANTLE_WORKSPACE_FAILED));
}

async function readAll(input: Readable, maxBytes: number): Promise<Buffer> {
  let bytes = 0;
  return buffer(
    input.map((chunk: Buffer) => {
      bytes += chunk.length;
      if (bytes > maxBytes) throw new Error(VANTLE_REQUEST_TOO_LARGE);
      return chunk;
    }),
  );
}

function print(text: string): Promise<void> {
  return new Promise((resolve) => process.stdout.write(text, () => resolve()));
}

async function main(): Promise<void> {
  Logger.useStandardError();
  // Who asked may have lost the connection, and work such as a clone ends all the same.
  process.stderr.on('error', () => undefined);
  adoptRuntimePath();
  dropInheritedOwnership();
  const mode = MODES[process.argv[2] ?? ''];
  if (mode === undefined) throw new Error('Use ensure, attach, request, workspace, or daemon.');
  await mode();
}

main().then(
  // An answer that was printed is whole; whatever still waits, such as an idle connection, must not hold up the caller.
  () => process.argv[2] !== 'daemon' && process.exit(),
  (error: unknown) => {
    process.stderr.write(`${errorText(error)}\n`, () => process.exit(1));
  },
);
