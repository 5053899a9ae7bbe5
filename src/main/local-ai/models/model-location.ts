import { isAbsolute } from 'node:path';
import type { LocalAiEngine, LocalAiModelLocation } from '../../../lib/types/local-ai.ts';
import { isRecord } from '../../../lib/validation.ts';
import { MAX_MODEL_PATH } from '../../../lib/local-ai/server-entry.ts';
import { getJson } from '../servers/server-request.ts';
import { findMlxSnapshot } from './model-caches.ts';
import { measureModelPath } from './model-size.ts';

const PROPS_TIMEOUT_MS = 2_500;

interface RunningModel {
  baseUrl: string;
  runtime: LocalAiEngine;
  reference: string;
}

/** Where the model of a running server lies, so that its next start needs no hub. */
export function resolveModelLocation({
  baseUrl,
  runtime,
  reference,
}: RunningModel): Promise<LocalAiModelLocation | null> {
  return runtime === 'mlx' ? resolveMlxSnapshot(reference) : resolveLlamaCppModel(baseUrl);
}

/** llama.cpp says which file it has loaded; null where that is not all. */
async function resolveLlamaCppModel(baseUrl: string): Promise<LocalAiModelLocation | null> {
  const answer = await getJson(`${baseUrl}/props`, PROPS_TIMEOUT_MS);
  const { model_path: reported, modalities } = answer.kind === 'json' && isRecord(answer.body) ? answer.body : {};
  // A part of its own lets it see and hear. The hub's name stands for both; the file alone would be blind from now on.
  if (isRecord(modalities) && Object.values(modalities).includes(true)) return null;
  const path = typeof reported === 'string' ? reported.trim() : '';
  if (!isAbsolute(path) || path.length > MAX_MODEL_PATH) return null;
  return { path, bytes: (await measureModelPath(path)) ?? 0 };
}

async function resolveMlxSnapshot(reference: string): Promise<LocalAiModelLocation | null> {
  const path = findMlxSnapshot(reference);
  return path === undefined ? null : { path, bytes: (await measureModelPath(path)) ?? 0 };
}
