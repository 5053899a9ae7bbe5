import { parseJson } from '../../../lib/formats/parse-json.ts';
import { isRecord } from '../../../lib/validation.ts';
import type { LocalAiServerHandle } from './local-ai-runtime-registry.ts';

const MAX_ERROR_CHARS = 2_000;

interface ModelRequest {
  /** What the model is for, as a failure names it: "embedding". */
  model: string;
  signal: AbortSignal;
}

/** Asks a server that the app runs for itself. Fails with what the server said. */
export async function postToModel(
  { port, key }: LocalAiServerHandle,
  path: string,
  body: unknown,
  { model, signal }: ModelRequest,
): Promise<unknown> {
  const response = await fetch(`http://127.0.0.1:${port}${path}`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', authorization: `Bearer ${key}` },
    body: JSON.stringify(body),
    signal,
  });
  if (response.ok) return response.json();
  const detail = detailOf((await response.text()).slice(0, MAX_ERROR_CHARS));
  const failed = `The ${model} model request failed (${response.status})`;
  throw new Error(detail ? `${failed}: ${detail}` : `${failed}.`);
}

function detailOf(text: string): string {
  const body = parseJson(text);
  if (body === undefined) return text;
  const error = isRecord(body) ? body['error'] : undefined;
  return isRecord(error) && typeof error['message'] === 'string' ? error['message'] : '';
}
