import { parseJson } from '../../../lib/formats/parse-json.ts';
import { isRecord } from '../../../lib/validation.ts';
import {
  VANTLE_PROTOCOL_VERSION,
  type VantleCall,
  type VantleProbe,
  type VantleRun,
  type VantleRunPage,
  type VantleServiceRequest,
  type WorkspaceOperations,
} from '../../../lib/vantles/service-protocol.ts';

const UNREADABLE = 'The Vantle gave an answer that the app does not understand.';

const FULL_DISK = 'The disk of the Vantle is full. Free some space there, then try again.';
const DISK_FULL = /ENOSPC|no space left on device/i;

export function requestLine(call: VantleCall): string {
  const request: VantleServiceRequest = { protocolVersion: VANTLE_PROTOCOL_VERSION, ...call };
  return JSON.stringify(request);
}

/** The value of an answer line; a refusal is thrown. */
export function decodeAnswer(line: string, withoutWords = UNREADABLE): unknown {
  // Windows may put a mark in front.
  const answer = parseJson(line.replace(/^\uFEFF/, ''));
  if (isRecord(answer) && answer['ok'] === true) return answer['value'];
  const error = isRecord(answer) ? answer['error'] : undefined;
  if (typeof error !== 'string' || error === '') throw new Error(withoutWords);
  throw new Error(DISK_FULL.test(error) ? FULL_DISK : error);
}

export function serviceRevisionOf(probe: unknown): string | undefined {
  const revision = isRecord(probe) ? probe['serviceRevision'] : undefined;
  return typeof revision === 'string' ? revision : undefined;
}

export function readProbe(value: unknown): VantleProbe {
  return checked(value, isProbe);
}

export function readRun(value: unknown): VantleRun {
  return checked(value, isRun);
}

export function readRuns(value: unknown): VantleRun[] {
  return checked(value, isRunList);
}

export function readRunPage(value: unknown): VantleRunPage {
  return checked(value, isRunPage);
}

export function readPort(value: unknown): number {
  const port = isRecord(value) ? value['port'] : undefined;
  if (typeof port !== 'number') throw new Error(UNREADABLE);
  return port;
}

/** The fields of each answer that callers rely on. */
const WORKSPACE_ANSWERS: { [O in keyof WorkspaceOperations]: Record<string, 'string' | 'number' | 'object'> } = {
  ensure: { root: 'string' },
  reserve: { root: 'string' },
  stat: { file: 'object' },
  list: { files: 'object' },
  read: { data: 'string', size: 'number' },
  write: {},
  replace: {},
  publishFile: { file: 'object' },
  mkdir: {},
  symlink: {},
  move: {},
  remove: {},
  clone: { root: 'string' },
  git: { text: 'string' },
  programs: { programs: 'object', fingerprint: 'string' },
};

export function readWorkspaceAnswer<O extends keyof WorkspaceOperations>(
  operation: O,
  value: unknown,
): WorkspaceOperations[O]['answer'] {
  const isAnswer = (answer: unknown): answer is WorkspaceOperations[O]['answer'] =>
    isRecord(answer) &&
    Object.entries(WORKSPACE_ANSWERS[operation]).every(
      ([name, type]) => typeof answer[name] === type && answer[name] !== null,
    );
  return checked(value, isAnswer);
}

function checked<T>(value: unknown, is: (value: unknown) => value is T): T {
  if (!is(value)) throw new Error(UNREADABLE);
  return value;
}

function isProbe(value: unknown): value is VantleProbe {
  return (
    isRecord(value) &&
    typeof value['serviceRevision'] === 'string' &&
    typeof value['home'] === 'string' &&
    typeof value['activeRuns'] === 'number' &&
    isRecord(value['specs']) &&
    Array.isArray(value['harnesses']) &&
    Array.isArray(value['inventory'])
  );
}

function isRun(value: unknown): value is VantleRun {
  return (
    isRecord(value) &&
    typeof value['id'] === 'string' &&
    typeof value['command'] === 'string' &&
    typeof value['status'] === 'string'
  );
}

function isRunList(value: unknown): value is VantleRun[] {
  return Array.isArray(value) && value.every(isRun);
}

function isRunPage(value: unknown): value is VantleRunPage {
  return isRecord(value) && isRun(value['run']) && Array.isArray(value['events']);
}
