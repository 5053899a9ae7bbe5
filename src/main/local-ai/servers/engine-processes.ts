import { setTimeout as sleep } from 'node:timers/promises';
import type { LocalAiEngine } from '../../../lib/types/local-ai.ts';
import { ProcessTable, readProcessTable } from '../../base/process-table.ts';
import { detectPorts } from '../../drivers/process-probes.ts';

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
  const table = await readProcessTable().catch(() => new ProcessTable([]));
  const engines = [...table.entries].filter(({ command }) => ENGINES[runtime].test(command));
  const ports = await detectPorts(engines.map(({ pid }) => pid));
  return engines.filter(({ pid }) => ports.get(pid)?.includes(port));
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
    if (!(await detectPorts([pid])).get(pid)?.includes(port)) return true;
  }
  return false;
}

function signal(pid: number, name: NodeJS.Signals): boolean {
  try {
    return process.kill(pid, name);
  } catch {
    return false;
  }
}
