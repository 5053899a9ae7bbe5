import { setTimeout as sleep } from 'node:timers/promises';
import type { LocalAiEngine } from '../../../lib/types/local-ai.ts';
import { isExecutableFile } from '../../base/executable-path.ts';
import { runProgram } from '../../base/run-program.ts';

const LSOF = ['/usr/sbin/lsof', '/usr/bin/lsof', '/sbin/lsof', '/bin/lsof'];
const LSOF_TIMEOUT_MS = 5_000;
const MAX_OUTPUT_BYTES = 1024 * 1024;
const TERMINATE_POLL_MS = 200;
const TERMINATE_POLLS = 15;
/** The program itself, or the module that an interpreter runs. */
const ENGINES: Readonly<Record<LocalAiEngine, RegExp>> = {
  'llama.cpp': /(?:^|[\s/\\])llama-server(?:\.exe)?(?:\s|$)/,
  mlx: /(?:^|[\s/\\])mlx_lm(?:\.|\s+)server(?:\s|$)/,
};

/** An engine's process that listens on a port. */
export interface EngineProcess {
  pid: number;
  command: string;
}

export async function enginesOnPort(port: number, runtime: LocalAiEngine): Promise<EngineProcess[]> {
  const processes = await Promise.all(
    (await listeningPids(port)).map(async (pid) => ({ pid, command: await processCommand(pid) })),
  );
  return processes.filter(({ command }) => ENGINES[runtime].test(command));
}

/**
 * Ends the engine that holds a port, which may have outlived the app that started it; whatever else holds the port is
 * left alone. Answers whether there was one.
 */
export async function stopLocalAiServer(port: number, runtime: LocalAiEngine): Promise<boolean> {
  let isStopped = false;
  for (const { pid } of await enginesOnPort(port, runtime)) {
    if (!signal(pid, 'SIGTERM')) continue;
    isStopped = true;
    if (!(await hasLeft(port, pid))) signal(pid, 'SIGKILL');
  }
  return isStopped;
}

async function hasLeft(port: number, pid: number): Promise<boolean> {
  for (let poll = 0; poll < TERMINATE_POLLS; poll += 1) {
    await sleep(TERMINATE_POLL_MS);
    if (!(await listeningPids(port)).includes(pid)) return true;
  }
  return false;
}

async function listeningPids(port: number): Promise<number[]> {
  for (const lsof of LSOF) {
    if (!(await isExecutableFile(lsof))) continue;
    const text = await outputOf(lsof, ['-nP', `-iTCP:${port}`, '-sTCP:LISTEN', '-t']);
    return text
      .split('\n')
      .map(Number)
      .filter((pid) => Number.isInteger(pid) && pid > 0);
  }
  return [];
}

async function processCommand(pid: number): Promise<string> {
  return (await outputOf('ps', ['-ww', '-o', 'command=', '-p', String(pid)])).trim();
}

async function outputOf(program: string, args: readonly string[]): Promise<string> {
  const { stdout } = await runProgram(program, args, { timeoutMs: LSOF_TIMEOUT_MS, maxBytes: MAX_OUTPUT_BYTES });
  return stdout.toString();
}

function signal(pid: number, name: NodeJS.Signals): boolean {
  try {
    return process.kill(pid, name);
  } catch {
    return false;
  }
}
