import { createInterface } from 'node:readline';
import type { Readable, Writable } from 'node:stream';
import { parseJson } from '../../../../lib/formats/parse-json.ts';
import { isRecord } from '../../../../lib/validation.ts';
import { VANTLE_PROTOCOL_VERSION } from '../../../../lib/vantles/service-protocol.ts';
import { VANTLE_PROTOCOL_MISMATCH } from '../../../../lib/vantles/service-refusals.ts';
import { answerLine } from './answer.ts';

export interface AttachParts {
  askDaemon(line: string): Promise<string>;
  workspace(input: unknown): Promise<unknown>;
  rootOperation(input: unknown): Promise<unknown>;
}

/**
 * The app's lasting connection: a line in, a line out, in order. Work on files and git is done here, so that it holds
 * up neither the runs nor another app.
 */
export async function attach(input: Readable, output: Writable, parts: AttachParts): Promise<void> {
  for await (const text of createInterface({ input, crlfDelay: Infinity })) {
    const line = text.trim();
    if (line === '') continue;
    const answer = await answerOf(line, parts);
    await new Promise<void>((resolve) => output.write(`${answer.trim()}\n`, () => resolve()));
  }
}

async function answerOf(line: string, { askDaemon, workspace, rootOperation }: AttachParts): Promise<string> {
  const request = parseJson(line);
  const method = isRecord(request) ? request['method'] : undefined;
  const work = method === 'workspace' ? workspace : method === 'root-operation' ? rootOperation : undefined;
  if (isRecord(request) && work !== undefined)
    return answerLine(async () => {
      if (request['protocolVersion'] !== VANTLE_PROTOCOL_VERSION) throw new Error(VANTLE_PROTOCOL_MISMATCH);
      return work(request['input']);
    });
  try {
    return await askDaemon(`${line}\n`);
  } catch (error) {
    return answerLine(() => Promise.reject(error));
  }
}
