/*
 * Asks a model server over HTTP whether it is ready and puts the answer in one shape for both
 * engines. A llama.cpp server lists its models itself; for MLX a health request gives the state,
 * and the command line of the process on the port gives the model. `isTaken` tells a port where
 * something answered, even with an error, from one that stayed silent.
 */
import { llamaCppAddressableModelId } from '../../../lib/local-ai/llama-cpp.ts';
import type { LocalAiEngine, LocalAiProbeResult } from '../../../lib/types/local-ai.ts';
import { isRecord } from '../../../lib/validation.ts';
import { enginesOnPort } from './engine-processes.ts';
import { getJson } from './server-request.ts';

const PROBE_TIMEOUT_MS = 2_500;
const MAX_MODEL_ID = 512;

/** Whether a server takes requests, and for which models. */
export async function probeLocalAiServer(
  baseUrl: string,
  port: number,
  runtime: LocalAiEngine,
): Promise<LocalAiProbeResult> {
  if (runtime === 'mlx') return probeMlxServer(baseUrl, port);
  const answer = await getJson(`${baseUrl}/v1/models`, PROBE_TIMEOUT_MS);
  if (answer.kind === 'silent') return notReady('The server is not answering yet');
  if (answer.kind === 'refused') return notReady(`The server answered ${answer.status}`, true);
  if (answer.kind === 'garbled') return notReady('The server answered with invalid JSON', true);
  return { ready: true, isTaken: true, models: readModelIds(answer.body), error: '' };
}

/** It lists every model of the hub cache, whether it serves it or not, so its command line tells which one it has. */
async function probeMlxServer(baseUrl: string, port: number): Promise<LocalAiProbeResult> {
  const answer = await getJson(`${baseUrl}/health`, PROBE_TIMEOUT_MS);
  if (answer.kind === 'silent') return notReady('The server is not answering yet');
  if (answer.kind === 'refused') return notReady('The model is still loading', true);
  // A command without `--model` adds nothing, so a ready server can come with an empty list.
  const models = (await enginesOnPort(port, 'mlx')).flatMap(({ command }) => modelOf(command) ?? []);
  return { ready: true, isTaken: true, models, error: '' };
}

function modelOf(command: string): string | undefined {
  // Reads up to the next option or the end, so blanks survive: `--model /a/My model --port 80`
  // gives `/a/My model`.
  return /\s--model[=\s]\s*(.+?)(?=\s--?[a-z]|\s*$)/i.exec(command)?.[1];
}

export function readModelIds(body: unknown): string[] {
  const data = isRecord(body) && Array.isArray(body['data']) ? (body['data'] as unknown[]) : [];
  const ids = data
    .map((item) => (isRecord(item) ? item['id'] : undefined))
    .filter((id): id is string => typeof id === 'string' && id !== '' && id.length <= MAX_MODEL_ID);
  // Duplicates are removed after the conversion, since different ids may become the same one.
  return [...new Set(ids.map(llamaCppAddressableModelId))];
}

export function notReady(error: string, isTaken = false): LocalAiProbeResult {
  return { ready: false, isTaken, models: [], error };
}
