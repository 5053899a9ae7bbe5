import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { isAbsolute, join, relative, resolve, sep } from 'node:path';
import { parseHuggingFaceModelReference } from '../../../lib/local-ai/hugging-face-reference.ts';

/** Where engines keep the models that they fetch. They run with the app's own environment. */
export interface ModelCacheEnvironment {
  env?: Readonly<Record<string, string | undefined>>;
  home?: string;
}

/** A model's place in a cache, and the folder name it takes among the app's own models. */
export interface LocalAiCacheLocation {
  kind: 'hf' | 'llama';
  name: string;
}

const REPOSITORY = 'models--';

/** In the order in which the hub's own client looks. */
export function huggingFaceCacheRoots({ env = process.env, home = homedir() }: ModelCacheEnvironment = {}): string[] {
  return distinctRoots([
    env['HF_HUB_CACHE'],
    env['HUGGINGFACE_HUB_CACHE'],
    below(env['HF_HOME'], 'hub'),
    below(env['XDG_CACHE_HOME'], 'huggingface/hub'),
    join(home, '.cache/huggingface/hub'),
  ]);
}

export function llamaCppCacheRoots({ env = process.env, home = homedir() }: ModelCacheEnvironment = {}): string[] {
  return distinctRoots([env['LLAMA_CACHE'], join(home, '.cache/llama.cpp'), join(home, 'Library/Caches/llama.cpp')]);
}

/** The folder of a repository in a hub cache; null for what names none. */
export function repositoryCacheFolder(reference: string): string | null {
  const repo = parseHuggingFaceModelReference(reference)?.repo;
  return repo === undefined ? null : REPOSITORY + repo.replace('/', '--');
}

/** The folder that a reference's model takes among the app's own; empty for what names no repository. */
export function repositoryFolderName(reference: string): string {
  return repositoryCacheFolder(reference)?.slice(REPOSITORY.length) ?? '';
}

/** Null for a path outside every cache. */
export function cacheLocation(path: string, environment?: ModelCacheEnvironment): LocalAiCacheLocation | null {
  const target = resolve(path);
  for (const root of huggingFaceCacheRoots(environment)) {
    const [repository = ''] = segmentsBelow(root, target);
    if (repository.startsWith(REPOSITORY)) return { kind: 'hf', name: repository.slice(REPOSITORY.length) };
  }
  for (const root of llamaCppCacheRoots(environment)) {
    const [first, ...rest] = segmentsBelow(root, target);
    if (first === undefined) continue;
    const name = `${rest.length > 0 ? first : 'llama-cpp'}--llama-cpp`;
    return { kind: 'llama', name: name.replace(/[^\w.-]/g, '-') };
  }
  return null;
}

/**
 * The folder with a repository's whole MLX model; undefined while it is not there or still being fetched. It never
 * waits, because the question before the app ends is put together with it.
 */
export function findMlxSnapshot(reference: string, environment?: ModelCacheEnvironment): string | undefined {
  const folder = repositoryCacheFolder(reference);
  if (folder === null) return undefined;
  for (const root of huggingFaceCacheRoots(environment)) {
    const snapshots = join(root, folder, 'snapshots');
    const names = namesIn(snapshots);
    const main = readMainCommit(join(root, folder));
    const ordered = names.includes(main) ? [main, ...names.filter((name) => name !== main)] : names;
    const complete = ordered.map((name) => join(snapshots, name)).find(isCompleteSnapshot);
    if (complete !== undefined) return complete;
  }
  return undefined;
}

/** Whether an MLX server would load the repository without a download. */
export function mlxModelCached(reference: string, environment?: ModelCacheEnvironment): boolean {
  return findMlxSnapshot(reference, environment) !== undefined;
}

function isCompleteSnapshot(folder: string): boolean {
  // A link whose target is still being fetched does not exist.
  const files = namesIn(folder).filter((name) => existsSync(join(folder, name)));
  return files.includes('config.json') && files.some((name) => /\.(?:safetensors|npz)$/i.test(name));
}

function readMainCommit(repository: string): string {
  try {
    return readFileSync(join(repository, 'refs/main'), 'utf8').trim();
  } catch {
    return '';
  }
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

function below(folder: string | undefined, name: string): string | undefined {
  return folder && join(folder, name);
}

function distinctRoots(roots: readonly (string | undefined)[]): string[] {
  const absolute = roots.filter((root): root is string => root !== undefined && isAbsolute(root));
  return [...new Set(absolute.map((root) => resolve(root)))];
}

function segmentsBelow(root: string, target: string): string[] {
  return target.startsWith(root + sep) ? relative(root, target).split(sep) : [];
}
