import { LineReader } from '../../../lib/formats/line-reader.ts';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import type { HarnessProcess } from '../harness-process.ts';
import { PROJECT_RULES } from '../permissions/guarded-files.ts';
import { DEFAULT_PROTECTED_PATTERNS } from '../permissions/protected-paths.ts';

const STREAM_ARGUMENTS = ['--print', '--output-format', 'stream-json', '--input-format', 'stream-json', '--verbose'];
/** The program then reads none of the project's settings, hooks, servers or skills. */
export const WITHOUT_PROJECT_FILES = ['--setting-sources', 'user'];
/** Of a process that is asked questions, without a turn. */
export const questionArguments = (loadsProject: boolean): string[] => [
  ...STREAM_ARGUMENTS,
  ...(loadsProject ? [] : WITHOUT_PROJECT_FILES),
];
/** Settings by which the program asks where it would otherwise decide by itself. */
export const ASKING_SETTINGS = {
  // It reads inside a project without asking, and writes where the project's own rules allow it, unless a rule names the file.
  permissions: {
    ask: [
      ...DEFAULT_PROTECTED_PATTERNS.flatMap((pattern) => [`Read(//**/${pattern})`, `Edit(//**/${pattern})`]),
      ...PROJECT_RULES.map((pattern) => `Edit(//**/${pattern})`),
    ],
  },
  // A project says itself what its sandbox leaves open.
  sandbox: { autoAllowBashIfSandboxed: false },
};

export function controlRequestLine(requestId: string, request: UnknownRecord): string {
  return `${JSON.stringify({ type: 'control_request', request_id: requestId, request })}\n`;
}

export function controlResponseLine(requestId: string, response: UnknownRecord): string {
  return `${JSON.stringify({ type: 'control_response', response: { subtype: 'success', request_id: requestId, response } })}\n`;
}

/** Refuses a request of the program that the app cannot serve; without an answer it would wait for ever. */
export function controlErrorLine(requestId: string, error: string): string {
  return `${JSON.stringify({ type: 'control_response', response: { subtype: 'error', request_id: requestId, error } })}\n`;
}

/** The answer in a record of the program's output, if it is one. */
export function controlAnswer(record: unknown): { requestId: unknown; answer: UnknownRecord | null } | undefined {
  if (!isRecord(record) || record['type'] !== 'control_response' || !isRecord(record['response'])) return undefined;
  const { request_id: requestId, response } = record['response'];
  return { requestId, answer: isRecord(response) ? response : null };
}

export interface ControlQuestion {
  requestId: string;
  request: UnknownRecord;
  timeoutMs: number;
}

/** Undefined when the process ended or the time passed before there was one. */
export type ControlAnswer = UnknownRecord | null | undefined;

/** Asks a process that has no turn. */
export async function askProcess(
  child: HarnessProcess,
  { requestId, request, timeoutMs }: ControlQuestion,
): Promise<ControlAnswer> {
  const answered = Promise.withResolvers<ControlAnswer>();
  const reader = new LineReader();
  const read = (chunk: Buffer): void => {
    const answers = reader.push(chunk).flatMap((line) => controlAnswer(parseJson(line)) ?? []);
    const own = answers.find((each) => each.requestId === requestId);
    if (own) answered.resolve(own.answer);
  };
  const timer = setTimeout(() => answered.resolve(undefined), timeoutMs);
  child.once('exit', () => answered.resolve(undefined));
  child.stderr.resume();
  child.stdout.on('data', read);
  child.stdin.write(controlRequestLine(requestId, request));
  try {
    return await answered.promise;
  } finally {
    clearTimeout(timer);
    child.stdout.off('data', read);
  }
}
