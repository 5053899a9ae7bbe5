import type { Readable, Writable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { LineReader } from '../../../../lib/formats/line-reader.ts';
import { parseJson } from '../../../../lib/formats/parse-json.ts';
import { isRecord, type UnknownRecord } from '../../../../lib/validation.ts';
import { VANTLE_PROTOCOL_VERSION, VANTLE_SILENCE_MS } from '../../../../lib/vantles/service-protocol.ts';
import { VANTLE_PROTOCOL_MISMATCH, VANTLE_REQUEST_FAILED } from '../../../../lib/vantles/service-refusals.ts';
import { answerLine } from './answer.ts';

/** So long a harness may take to read its input before the next request is looked at. */
const WRITE_MS = 1_000;

export interface AttachParts {
  askDaemon(line: string): Promise<string>;
  workspace(input: unknown): Promise<unknown>;
  rootOperation(input: unknown): Promise<unknown>;
}

/**
 * The app's lasting connection: a line in, a line out, in order. Work on files and git is done here, so that it holds
 * up neither the runs nor another app. Ends with its input, or once the app has been silent: of a laptop that left its
 * network, nobody tells the machine.
 */
export async function attach(input: Readable, output: Writable, parts: AttachParts): Promise<void> {
  const silence = Promise.withResolvers<void>();
  const timer = setTimeout(silence.resolve, VANTLE_SILENCE_MS);
  const served = serve(input, output, parts, () => void timer.refresh());
  await Promise.race([served, silence.promise]).finally(() => clearTimeout(timer));
}

async function serve(input: Readable, output: Writable, parts: AttachParts, heard: () => void): Promise<void> {
  const lines = new LineReader();
  let answered = Promise.resolve();
  for await (const chunk of input as AsyncIterable<Buffer>) {
    heard();
    for (const text of lines.push(chunk)) {
      const line = text.trim();
      if (line === '') continue;
      const request = parseJson(line);
      const answer = answerOf(line, isRecord(request) ? request : {}, parts);
      answered = answered.then(async () => print(output, await answer));
      // The request that stops a harness may stand behind words that this harness never reads.
      const isWrite = isRecord(request) && request['method'] === 'write';
      await (isWrite ? Promise.race([answer, sleep(WRITE_MS)]) : answer);
    }
  }
  await answered;
}

function print(output: Writable, answer: string): Promise<void> {
  return new Promise((resolve) => output.write(`${answer.trim()}\n`, () => resolve()));
}

async function answerOf(line: string, request: UnknownRecord, parts: AttachParts): Promise<string> {
  const { askDaemon, workspace, rootOperation } = parts;
  const { method, protocolVersion, input } = request;
  const work = method === 'workspace' ? workspace : method === 'root-operation' ? rootOperation : undefined;
  if (work !== undefined)
    return answerLine(async () => {
      if (protocolVersion !== VANTLE_PROTOCOL_VERSION) throw new Error(VANTLE_PROTOCOL_MISMATCH);
      return work(input);
    });
  try {
    // A connection that was cut says nothing, and the app would give the next answer to this request.
    return (await askDaemon(`${line}\n`)) || (await answerLine(() => Promise.reject(new Error(VANTLE_REQUEST_FAILED))));
  } catch (error) {
    return answerLine(() => Promise.reject(error));
  }
}
