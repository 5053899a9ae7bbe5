/*
 * Tests the model caches, the adoption of models into the app's folder, and the choice of an
 * engine for a repository. Real files and links in a temporary folder play the hub's and
 * llama.cpp's caches, and a small HTTP server on the local machine plays the hub. `put` writes
 * plain files and `putSnapshot` builds the linked layout on top of it. The shared `caches`
 * environment points each lookup into that folder, so the user's own models are neither read nor
 * moved.
 */
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { mkdir, mkdtemp, readdir, readFile, realpath, rm, stat, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { pathIsAccessible } from '../../base/stored-files.ts';
import { ModelAdoption } from './model-adoption.ts';
import { findMlxSnapshot, huggingFaceCacheRoots, type ModelCacheEnvironment } from './model-caches.ts';
import { decideLocalAiRepoEngine, inspectLocalAiRepo } from './repo-inspection.ts';

/**
 * The hub's folder form of `owner/name`, relative to `folder`: with HF_HOME set to `folder`, the
 * cache root is its `hub`.
 */
const REPOSITORY = 'hub/models--owner--name';
let folder: string;
let caches: ModelCacheEnvironment;
let adoption: ModelAdoption;

beforeEach(async () => {
  // Resolved first, because on some systems the temporary folder is itself reached through a link;
  // the expected paths then have one spelling.
  folder = await realpath(await mkdtemp(join(tmpdir(), 'local-models-')));
  // The home lies in the test's folder too, since the default cache roots are derived from it even
  // when the variables are set.
  caches = { home: join(folder, 'home'), env: { HF_HOME: folder, LLAMA_CACHE: join(folder, 'llama') } };
  adoption = new ModelAdoption(join(folder, 'own'), caches);
});
afterEach(() => rm(folder, { recursive: true, force: true }));

/**
 * The text defaults to the path itself, so files written without one still differ in content.
 */
async function put(path: string, text = path): Promise<string> {
  await mkdir(dirname(join(folder, path)), { recursive: true });
  await writeFile(join(folder, path), text);
  return join(folder, path);
}

/** As the hub's client lays it out: the files are links to what was fetched. */
async function putSnapshot(commit: string, files: readonly string[]): Promise<string> {
  // Blob names carry the commit, so two snapshots share no blob and a file's text tells which
  // snapshot it came from.
  const snapshot = join(folder, REPOSITORY, 'snapshots', commit);
  await mkdir(snapshot, { recursive: true });
  for (const name of files)
    await symlink(await put(`${REPOSITORY}/blobs/${commit}-${name}`, `${name} of ${commit}`), join(snapshot, name));
  return snapshot;
}

it('knows the caches of the hub, each once', () => {
  // HF_HOME yields `/a/hub` again, which is dropped as a duplicate, and the relative
  // XDG_CACHE_HOME is ignored. The default below the home comes last.
  const env = { HF_HUB_CACHE: '/a/hub', HF_HOME: '/a', XDG_CACHE_HOME: 'relative' };
  expect(huggingFaceCacheRoots({ env, home: '/home/u' })).toEqual(['/a/hub', '/home/u/.cache/huggingface/hub']);
});

it('finds a whole MLX model, also where the main branch is still being fetched', async () => {
  // `model.bin` doesn't count as MLX weights, so this snapshot is incomplete although `refs/main`
  // names it. The search then has to go on to `bbb` once that is there.
  await putSnapshot('aaa', ['config.json', 'model.bin']);
  await put(`${REPOSITORY}/refs/main`, 'aaa\n');
  expect(findMlxSnapshot('owner/name', caches)).toBeUndefined();
  const whole = await putSnapshot('bbb', ['config.json', 'model.safetensors']);
  expect(findMlxSnapshot('owner/name', caches)).toBe(whole);
  expect(findMlxSnapshot('a/../../hub', caches)).toBeUndefined();
});

describe('adopting a model', () => {
  it('takes a repository out of the hub cache with all that it links to', async () => {
    // Both snapshots map to the same folder of the app, so the second adoption replaces the first.
    // Removing `aaa` leaves the repository in place because `bbb` still lies beside it; with `bbb`
    // gone, `snapshots` is empty and the whole repository goes.
    const older = await putSnapshot('aaa', ['config.json', 'model.safetensors']);
    const newer = await putSnapshot('bbb', ['config.json', 'model.safetensors']);
    const own = join(folder, 'own/owner--name');
    expect(await adoption.adoptLocalAiModel('owner/name', older)).toBe(own);
    expect(await adoption.adoptLocalAiModel('owner/name', newer)).toBe(own);
    expect(await readFile(join(own, 'model.safetensors'), 'utf8')).toBe('model.safetensors of bbb');
    expect(await pathIsAccessible(join(folder, REPOSITORY))).toBe(false);
    // The two methods differ for a model that is already the app's: this one returns its path, the
    // other null because a saved row needs no change.
    expect(await adoption.adoptLocalAiModel('owner/name', own)).toBe(own);
    expect(await adoption.adoptCachedModelPath(own)).toBeNull();
    expect(await pathIsAccessible(join(own, 'config.json'))).toBe(true);
  });

  it('leaves one copy of a file, which the hub’s cache still leads to', async () => {
    const file = join(await putSnapshot('aaa', ['model.gguf', 'other.gguf']), 'model.gguf');
    const own = join(folder, 'own/owner--name/model.gguf');
    expect(await adoption.adoptLocalAiModel('owner/name:Q4', file)).toBe(own);
    // `stat` follows the links: the snapshot's name leads to the blob, which is now a link to the
    // app's file. Equal inodes show that one copy is left.
    expect([(await stat(file)).ino, await readFile(own, 'utf8')]).toEqual([(await stat(own)).ino, 'model.gguf of aaa']);
    // Another server of the same model.
    expect(await adoption.adoptLocalAiModel('owner/name:Q4', file)).toBe(own);
    expect(await adoption.adoptCachedModelPath(file)).toBe(own);
    // Only the named file was taken: `other.gguf` is not here, and neither is a temporary file.
    expect(await readdir(dirname(own))).toEqual(['model.gguf']);
  });

  it('takes files out of the cache of llama.cpp', async () => {
    const [direct, below] = [await put('llama/one.gguf'), await put('llama/x/two.gguf')];
    // A file directly in the cache has no folder to be named after, so `llama-cpp` takes that
    // place; the one below `x` becomes `x--llama-cpp`.
    expect(await adoption.adoptCachedModelPath(direct)).toBe(join(folder, 'own/llama-cpp--llama-cpp/one.gguf'));
    expect(await adoption.adoptCachedModelPath(below)).toBe(join(folder, 'own/x--llama-cpp/two.gguf'));
    expect(await pathIsAccessible(direct)).toBe(false);
  });

  it('leaves what is incomplete, or lies in no cache', async () => {
    const snapshot = await putSnapshot('aaa', ['config.json', 'model.safetensors']);
    // Leaves the snapshot's `config.json` as a link to nothing. The weights are still found, so
    // the copying starts and fails at that link.
    await rm(join(folder, REPOSITORY, 'blobs/aaa-config.json'));
    const own = await put('documents/model.gguf');
    // One part of a split model is refused although it lies in a cache: moved alone, it would lose
    // the other part.
    const part = await put('llama/large-00001-of-00002.gguf');
    expect(await adoption.adoptCachedModelPath(part)).toBeNull();
    expect(await pathIsAccessible(part)).toBe(true);
    expect(await adoption.adoptLocalAiModel('owner/name', snapshot)).toBeNull();
    expect(await adoption.adoptLocalAiModel('owner/name', own)).toBeNull();
    expect(await adoption.adoptCachedModelPath(own)).toBeNull();
    expect([await pathIsAccessible(join(snapshot, 'model.safetensors')), await pathIsAccessible(own)]).toEqual([
      true,
      true,
    ]);
    // The failed copy left no folder under the final name that could pass for a whole model.
    expect(await pathIsAccessible(join(folder, 'own/owner--name'))).toBe(false);
  });
});

describe('which engine runs a repository', () => {
  let server: Server;
  let site: Record<string, string>;
  beforeEach(async () => {
    site = {};
    server = createServer(({ url = '' }, response) => {
      // The key is the whole URL with its query, so a request spelled differently gets a 404.
      response.writeHead(url in site ? 200 : 404).end(site[url]);
    });
    // Port 0 lets the system pick a free port, which `inspect` reads back from the server's
    // address.
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  });
  afterEach(() => server.close());

  const inspect = (name = 'owner/name'): ReturnType<typeof inspectLocalAiRepo> =>
    inspectLocalAiRepo(name, {
      caches,
      hub: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
      // A fixed list, so the outcome doesn't depend on whether MLX is installed on the machine.
      mlxArchitectures: async () => ['qwen3'],
    });

  // The columns are the repository's files, its config, and the expected kind and part of the
  // message. An undefined entry leaves its address unserved, so that half of the metadata is
  // missing. The first row has its suffix in capitals to show that case doesn't matter.
  it.each([
    [['a.safetensors', 'b.GGUF'], {}, 'engine', 'so the llama.cpp engine runs it'],
    [['a.safetensors'], { quantization: {}, model_type: 'qwen3' }, 'engine', 'the installed mlx-lm implements qwen3'],
    [['a.safetensors'], { quantization: {}, model_type: 'omni' }, 'unsupported', 'MLX weights for omni'],
    [['a.safetensors'], { quantization: {} }, 'unsupported', 'names no architecture'],
    [['a.safetensors'], {}, 'unsupported', 'holds a Torch checkpoints'],
    [['a.safetensors'], undefined, 'unknown', 'could not be read'],
    [undefined, {}, 'unknown', 'could not be read'],
  ])('%j with %j: %s', async (files, config, kind, message) => {
    const siblings = files?.map((rfilename) => ({ rfilename }));
    if (siblings) site['/api/models/owner/name?blobs=false'] = JSON.stringify({ siblings });
    if (config) site['/owner/name/resolve/main/config.json'] = JSON.stringify(config);
    expect(await inspect()).toMatchObject({ kind, message: expect.stringContaining(message) });
  });

  it('tells a missing engine from one that lacks the architecture', () => {
    // An empty list of architectures stands for an engine that isn't there, so the message must
    // not blame `qwen3`.
    const facts = { weights: 'mlx', modelType: 'qwen3', mlxArchitectures: [] } as const;
    expect(decideLocalAiRepoEngine(facts)).toMatchObject({ message: expect.stringContaining('MLX is not installed') });
  });

  it('reads the cache first, and no name that is none', async () => {
    // Plain files, not links, because a cached snapshot made of links lists nothing. `bbb` sorts
    // last and is the one read; had `aaa` counted, its GGUF file would have chosen llama.cpp.
    await put(`${REPOSITORY}/snapshots/aaa/model.gguf`);
    await put(`${REPOSITORY}/snapshots/bbb/config.json`, '{"model_type":"bert"}');
    expect(await inspect()).toMatchObject({ kind: 'unsupported', message: expect.stringContaining('holds bert') });
    // Three segments, one segment, and two that form no repository name.
    for (const name of ['owner/name/extra', 'name', '../..'])
      expect(await inspect(name)).toEqual({ kind: 'unknown', message: 'The repository name is not readable.' });
  });
});
