import { parseJson } from '../../lib/formats/parse-json.ts';
import type { CliParseResult, CliTurnCommand } from '../../lib/types/driver.ts';
import type { CliSessionRecord } from './cli-session.ts';

export interface CliParseContext {
  /** The live record. */
  session: CliSessionRecord;
  sessionId: string;
  projectPath: string;
}

export interface CliLineReaderOptions {
  driverId: string;
  /** What one record means; nothing when it means nothing. */
  parse(value: unknown, context: CliParseContext): CliParseResult | undefined;
  apply(result: CliParseResult, session: CliSessionRecord): void;
  log: { dev(...args: unknown[]): void };
}

type RecordHook = Pick<CliTurnCommand, 'onJsonRecord'> | undefined;

/** Reads what a harness prints: one JSON record a line, with some noise between them. */
export class PersistentCliLineReader {
  readonly #options: CliLineReaderOptions;

  constructor(options: CliLineReaderOptions) {
    this.#options = options;
  }

  consumeLine(line: string, session: CliSessionRecord, projectPath: string, invocation?: RecordHook): void {
    const text = trimLine(line);
    if (text === '') return;
    const value = parseJson(text) ?? recoverJsonValue(text);
    if (value === null) {
      // A record that was torn apart is a piece of the conversation.
      this.#options.log.dev(`${this.#options.driverId} emitted a non-JSONL stdout line`, { characters: text.length });
      return;
    }
    this.#consumeRecord(value, session, projectPath, invocation);
  }

  /** For the error stream, where a line that is no record is ordinary output. */
  consumeLineIfPresent(line: string, session: CliSessionRecord, projectPath: string, invocation?: RecordHook): void {
    const value = parseJson(trimLine(line));
    if (value !== undefined && value !== null) this.#consumeRecord(value, session, projectPath, invocation);
  }

  #consumeRecord(value: unknown, session: CliSessionRecord, projectPath: string, invocation: RecordHook): void {
    invocation?.onJsonRecord?.(value);
    const result = this.#options.parse(value, { session, sessionId: session.id, projectPath });
    if (!result) return;
    if (result.nativeSessionId) session.nativeSessionId = result.nativeSessionId;
    this.#options.apply(result, session);
  }
}

/** The one object of a line that has other text around it; null when there is no such object. */
export function recoverJsonValue(line: string): unknown {
  const start = line.indexOf('{');
  const end = line.lastIndexOf('}');
  if (start === -1 || end < start || line.slice(0, start).includes('}') || line.slice(end + 1).includes('{'))
    return null;
  return parseJson(line.slice(start, end + 1)) ?? null;
}

function trimLine(line: string): string {
  return line.replace(/^\r+/, '').trimEnd();
}
