import { extractJsonObject } from '../../../lib/formats/extract-json-object.ts';
import { parseRecord } from '../../../lib/formats/parse-json.ts';
import type { CuaPermissionStatus } from '../../../lib/types/computer-use.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { buildProcessEnvironmentAsync } from '../../base/process-environment.ts';
import { runProgram } from '../../base/run-program.ts';

const COMMAND_TIMEOUT_MS = 8_000;
const MAX_OUTPUT_BYTES = 256_000;

/** It reports nothing, and asks for updates only when it is told to. */
export const DRIVER_ENVIRONMENT = { CUA_DRIVER_RS_UPDATE_CHECK: 'false', CUA_DRIVER_RS_TELEMETRY_ENABLED: 'false' };

/** What a daemon may do without asking. It reads this once, as it starts. */
export type DaemonMode = 'standard' | 'unrestricted';

export interface CuaDaemonReport {
  /** Null when the driver names no process. */
  pid: number | null;
  mode?: { mode: DaemonMode; source: string };
}

interface CuaDaemonSessions {
  total: number;
  /** Without those that the driver opens for a command of its own. */
  attributed: number;
}

interface CommandOutput {
  /** Of a program that ran to its end. */
  code: number | null;
  text: string;
  error?: string;
}

/** Answers what both outputs said; never fails. */
export async function runDriver(
  binary: string,
  args: readonly string[],
  timeoutMs = COMMAND_TIMEOUT_MS,
): Promise<CommandOutput> {
  const { end, code, stdout, stderr, error } = await runProgram(binary, args, {
    timeoutMs,
    maxBytes: MAX_OUTPUT_BYTES,
    env: { ...(await buildProcessEnvironmentAsync()), ...DRIVER_ENVIRONMENT },
  });
  const failure = error?.message ?? (end === 'exit' ? undefined : `it was ended by a ${end}`);
  return {
    code: end === 'exit' ? code : null,
    text: `${stdout.toString()}\n${stderr.toString()}`,
    ...(failure && { error: failure }),
  };
}

export async function binaryVersion(binary: string): Promise<string | undefined> {
  const { code, text } = await runDriver(binary, ['--version']);
  return code === 0 ? /\b\d+\.\d+\.\d+(?:-[\w.]+)?/.exec(text)?.[0] : undefined;
}

/** The driver lists its subcommands; an old one has no such list, or no `mcp` in it. */
export async function hasMcpSurface(binary: string): Promise<boolean> {
  const { code, text } = await runDriver(binary, ['manifest']);
  return code === 0 && /"mcp"/.test(text);
}

/** Null when there is no daemon; undefined when the driver could not be asked. */
export async function readDaemonReport(binary: string): Promise<CuaDaemonReport | null | undefined> {
  const { code, text } = await runDriver(binary, ['status']);
  if (/daemon is not running/i.test(text)) return null;
  if (code !== 0 || !/daemon is running/i.test(text)) return undefined;
  const pid = /^\s*pid:\s*(\d+)/m.exec(text)?.[1];
  const [, mode, source = ''] = /^\s*permission mode:\s*(standard|unrestricted)\b\s*(?:\((.*)\))?/m.exec(text) ?? [];
  return {
    pid: pid === undefined ? null : Number(pid),
    ...((mode === 'standard' || mode === 'unrestricted') && { mode: { mode, source } }),
  };
}

/** Undefined when the driver could not be asked. */
export async function readDaemonSessions(binary: string): Promise<CuaDaemonSessions | undefined> {
  const { code, text } = await runDriver(binary, ['sessions', 'list', '--json']);
  return code === 0 ? parseDaemonSessions(text) : undefined;
}

function parseDaemonSessions(text: string): CuaDaemonSessions | undefined {
  const sessions = firstJsonObject(text)?.['sessions'];
  if (!Array.isArray(sessions)) return undefined;
  const active = sessions.filter(isRecord).filter(({ state }) => state === 'active');
  return { total: active.length, attributed: active.filter(({ implicit }) => implicit !== true).length };
}

/** What macOS lets the driver do. Only a running daemon knows. */
export async function readPermissionStatus(binary: string): Promise<CuaPermissionStatus> {
  const { code, text } = await runDriver(binary, ['permissions', 'status', '--json']);
  return code === 0 ? parsePermissionStatus(text) : 'unknown';
}

export function parsePermissionStatus(text: string): CuaPermissionStatus {
  const json = firstJsonObject(text);
  if (json?.['daemon_running'] === false) return 'unknown';
  const { accessibility, screen_recording: screenRecording } = json ?? {};
  if (typeof accessibility === 'boolean' && typeof screenRecording === 'boolean')
    return accessibility && screenRecording ? 'granted' : 'missing';
  const isGranted = (name: string): boolean => new RegExp(`${name}.*(?:(?<!not )\\bgranted\\b|✅)`, 'i').test(text);
  if (isGranted('accessibility') && isGranted('screen recording')) return 'granted';
  return /denied|not granted|missing|❌/i.test(text) ? 'missing' : 'unknown';
}

/** In an output that may say other things around it. */
export function firstJsonObject(text: string): UnknownRecord | undefined {
  return parseRecord(extractJsonObject(text) ?? '');
}
