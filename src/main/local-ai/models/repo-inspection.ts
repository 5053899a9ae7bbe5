/*
 * Tells which engine can run a repository of the hub. The file list and the raw `config.json` come
 * from a cached snapshot where possible and otherwise from the hub; from them the kind of weights
 * and the architecture are derived, and a pure decision step turns these into an answer with a
 * message. Failed reads become empty texts or lists on the way, so missing metadata ends as the
 * kind 'unknown' and not as an error.
 */
import { readdir, readFile } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { parseHuggingFaceModelReference } from '../../../lib/local-ai/hugging-face-reference.ts';
import type { LocalAiRepoDecision } from '../../../lib/types/local-ai.ts';
import { isRecord } from '../../../lib/validation.ts';
import { fetchBounded } from '../../base/fetch-bounded.ts';
import { findExecutable } from '../servers/engine-discovery.ts';
import { readMlxPackage } from '../servers/mlx-package.ts';
import { huggingFaceCacheRoots, type ModelCacheEnvironment, repositoryCacheFolder } from './model-caches.ts';

const HUB = 'https://huggingface.co';
const HUB_TIMEOUT_MS = 10_000;
const MAX_ANSWER_BYTES = 8 * 1024 * 1024;
/**
 * Applies to cached snapshots, after the folder has been listed and reduced to regular files.
 */
const MAX_REPO_FILES = 2_000;

export interface LocalAiRepoFacts {
  weights: 'gguf' | 'mlx' | 'torch' | 'unknown';
  /** As the repository's `config.json` writes it; empty when it names none. */
  modelType: string;
  /**
   * In the package's spelling, with underscores. Empty is read as MLX not being installed.
   */
  mlxArchitectures: readonly string[];
}

/**
 * Each option has a working default; a caller sets them to search other caches, ask another server
 * or fix the list of architectures.
 */
interface InspectionOptions {
  caches?: ModelCacheEnvironment;
  hub?: string;
  mlxArchitectures?: () => Promise<string[]>;
}

interface RepoMetadata {
  files: string[];
  /**
   * The unparsed text, empty when it could not be read.
   */
  config: string;
}

/** Which engine can run a repository of the hub, by what lies in a cache or else by what the hub says. Never fails. */
export async function inspectLocalAiRepo(
  repository: string,
  { caches, hub = HUB, mlxArchitectures = installedArchitectures }: InspectionOptions = {},
): Promise<LocalAiRepoDecision> {
  const name = repository.trim();
  // The name becomes part of a path and of an address.
  if (name.split('/').length !== 2 || parseHuggingFaceModelReference(name)?.repo !== name)
    return { kind: 'unknown', message: 'The repository name is not readable.' };
  // Neither needs the other's result, so a slow hub and the look at the installed package overlap.
  const [{ files, config }, architectures] = await Promise.all([readRepository(name, hub, caches), mlxArchitectures()]);
  return decideLocalAiRepoEngine({
    weights: weightsFromConfig(config, files),
    modelType: modelTypeFromConfig(config),
    mlxArchitectures: architectures,
  });
}

/**
 * Depends on its arguments alone, and the order of the checks matters: GGUF needs no architecture,
 * and only MLX weights get as far as comparing one.
 */
export function decideLocalAiRepoEngine({
  weights,
  modelType,
  mlxArchitectures,
}: LocalAiRepoFacts): LocalAiRepoDecision {
  if (weights === 'unknown')
    return {
      kind: 'unknown',
      message: 'The repository metadata could not be read, so the row runs on its own engine.',
    };
  if (weights === 'gguf')
    return {
      kind: 'engine',
      engine: 'llama.cpp',
      message: 'This repository ships GGUF weights, so the llama.cpp engine runs it.',
    };
  if (weights === 'torch')
    return unsupported(
      `This repository holds ${modelType || 'a Torch'} checkpoints, not GGUF files or MLX weights, so neither engine here can load it.`,
    );
  // The key is for the comparison; the messages keep the spelling of the repository.
  const key = architectureKey(modelType);
  if (key === '')
    return unsupported('These are MLX weights but the repository names no architecture, so mlx-lm cannot load them.');
  // Must precede the lookup below, which would fail on an empty list too and blame the
  // architecture.
  if (mlxArchitectures.length === 0)
    return unsupported(
      'These are MLX weights, and MLX is not installed here. “Engines”, in the list, tells whether it can be. Repositories with GGUF files run with llama.cpp.',
    );
  if (!mlxArchitectures.includes(key))
    return unsupported(
      `These are MLX weights for ${modelType}, an architecture mlx-lm does not implement. Omni and vision MLX models are served by mlx-vlm, which this app does not run.`,
    );
  return {
    kind: 'engine',
    engine: 'mlx',
    message: `These are MLX weights and the installed mlx-lm implements ${modelType}.`,
  };
}

function unsupported(message: string): LocalAiRepoDecision {
  return { kind: 'unsupported', message };
}

/**
 * File names come first: a GGUF file decides even when the config is missing or unreadable. After
 * that the config is needed. With `a.safetensors`, a `quantization` object gives 'mlx' and `{}`
 * gives 'torch'; with no files at all, `{}` gives 'unknown'.
 */
function weightsFromConfig(text: string, files: readonly string[]): LocalAiRepoFacts['weights'] {
  if (files.some((file) => /\.gguf$/i.test(file))) return 'gguf';
  const config = parseJson(text);
  if (config === undefined || config === null) return 'unknown';
  if (isRecord(config) && isRecord(config['quantization'])) return 'mlx';
  // Without their list nobody knows that no GGUF file is among them.
  return files.length > 0 ? 'torch' : 'unknown';
}

/**
 * A config that isn't an object, or whose `model_type` isn't a string, gives the empty string, the
 * same as one that names none.
 */
function modelTypeFromConfig(text: string): string {
  const config = parseJson(text);
  const type = isRecord(config) ? config['model_type'] : undefined;
  return typeof type === 'string' ? type.trim() : '';
}

/** The package names its modules with underscores. */
function architectureKey(modelType: string): string {
  // A run of separators becomes one underscore: 'Qwen2.5-VL' turns into 'qwen2_5_vl'.
  return modelType.toLowerCase().replace(/[-.\s]+/g, '_');
}

async function installedArchitectures(): Promise<string[]> {
  return (await readMlxPackage(await findExecutable('mlx_lm.server'))).architectures;
}

async function readRepository(
  name: string,
  hub: string,
  caches: ModelCacheEnvironment | undefined,
): Promise<RepoMetadata> {
  // The halves fall back separately: a cached snapshot with files but no config takes its files
  // from disk and asks the hub for the config alone.
  const cached = await readCached(name, caches);
  const [files, config] = await Promise.all([
    cached.files.length > 0 ? cached.files : readHubFiles(name, hub),
    cached.config || fetchText(`${hub}/${name}/resolve/main/config.json`),
  ]);
  return { files, config };
}

/** From the snapshot whose name sorts last. One that is made of links lists nothing, since parts may be missing. */
async function readCached(name: string, caches: ModelCacheEnvironment | undefined): Promise<RepoMetadata> {
  for (const root of huggingFaceCacheRoots(caches)) {
    // The caller has already made sure that the name parses, so the empty fallback serves the
    // types.
    const snapshots = join(root, repositoryCacheFolder(name) ?? '', 'snapshots');
    const names = await readdir(snapshots).catch(() => []);
    // Descending order, so 'bbb' is tried before 'aaa'. Names within one folder are distinct,
    // hence no case for equal ones.
    for (const snapshot of names.toSorted((one, other) => (one < other ? 1 : -1))) {
      const folder = join(snapshots, snapshot);
      const files = await snapshotFiles(folder);
      const config = await readFile(join(folder, 'config.json'), 'utf8').catch(() => '');
      // Files and config are returned from the same snapshot. One without regular files is passed
      // over together with its config, and the search goes on to the next snapshot or root.
      if (files.length > 0) return { files, config };
    }
  }
  return { files: [], config: '' };
}

/**
 * Directory entries describe a link as a link, so `isFile` drops it even when its target exists.
 * Paths are given relative to the snapshot with forward slashes on every system, like the names
 * from the hub.
 */
async function snapshotFiles(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => []);
  return entries
    .filter((entry) => entry.isFile())
    .slice(0, MAX_REPO_FILES)
    .map((entry) => relative(folder, join(entry.parentPath, entry.name)).split(sep).join('/'));
}

async function readHubFiles(name: string, hub: string): Promise<string[]> {
  // An answer of another shape yields an empty list, and entries without a usable name are skipped
  // one by one.
  const answer = parseJson(await fetchText(`${hub}/api/models/${name}?blobs=false`));
  const siblings = isRecord(answer) && Array.isArray(answer['siblings']) ? (answer['siblings'] as unknown[]) : [];
  return siblings
    .map((each) => (isRecord(each) ? each['rfilename'] : undefined))
    .filter((file): file is string => typeof file === 'string' && file !== '');
}

/**
 * A rejected request and a status outside 200 to 299 both give the empty string, so callers can't
 * tell a missing file from an unreachable hub.
 */
async function fetchText(url: string): Promise<string> {
  const response = await fetchBounded(url, { timeoutMs: HUB_TIMEOUT_MS, maxBytes: MAX_ANSWER_BYTES }).catch(
    () => undefined,
  );
  return response && response.status >= 200 && response.status < 300 ? response.body.toString('utf8') : '';
}
