import { mkdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { isRecord } from '../../../lib/validation.ts';
import { vantleDataRoot } from '../../../lib/vantles/layout.ts';
import { replaceFile } from '../../base/replace-file.ts';

export const UTILITY_HOST_PROTOCOL_VERSION = 1;
const POLL_MS = 100;

/** How a running host is found, and the key to all it does. */
export interface VantleUtilityHostState {
  protocolVersion: number;
  /** Of the service that it belongs to. */
  revision: string;
  port: number;
  hostToken: string;
  pid: number;
  startedAt: number;
}

/** One for each account: it stays where it is when the service's data root is moved. */
export function utilityHostFolder(home: string): string {
  return join(vantleDataRoot(home), 'utility-host');
}

export async function readVantleUtilityHostState(home: string): Promise<VantleUtilityHostState | undefined> {
  const state = parseJson(await readFile(statePath(home), 'utf8').catch(() => ''));
  return isState(state) ? state : undefined;
}

export async function writeVantleUtilityHostState(home: string, state: VantleUtilityHostState): Promise<void> {
  await mkdir(utilityHostFolder(home), { recursive: true, mode: 0o700 });
  await replaceFile(statePath(home), JSON.stringify(state), { mode: 0o600 });
}

/** Undefined when no host has shown itself in time. */
export async function waitForVantleUtilityHostState(
  home: string,
  timeoutMs: number,
): Promise<VantleUtilityHostState | undefined> {
  const deadline = Date.now() + timeoutMs;
  for (;;) {
    const state = await readVantleUtilityHostState(home);
    if (state || Date.now() >= deadline) return state;
    await sleep(POLL_MS);
  }
}

/** Leaves the file of another host alone. */
export async function removeVantleUtilityHostState(home: string, hostToken: string): Promise<void> {
  const state = await readVantleUtilityHostState(home);
  if (state?.hostToken === hostToken) await rm(statePath(home), { force: true });
}

function statePath(home: string): string {
  return join(utilityHostFolder(home), 'host.json');
}

function isState(value: unknown): value is VantleUtilityHostState {
  if (!isRecord(value)) return false;
  const { protocolVersion, revision, port, hostToken, pid, startedAt } = value;
  return (
    Number.isSafeInteger(protocolVersion) &&
    typeof revision === 'string' &&
    isWithin(port, 65_535) &&
    typeof hostToken === 'string' &&
    hostToken !== '' &&
    isWithin(pid, Number.MAX_SAFE_INTEGER) &&
    Number.isFinite(startedAt)
  );
}

function isWithin(value: unknown, maximum: number): boolean {
  return typeof value === 'number' && Number.isSafeInteger(value) && value > 0 && value <= maximum;
}
