/*
 * Writes the config files and the manifest for one launch into a directory of their own, and
 * removes them again. `prepare` checks the paths, registers the cleanup and only then writes, so
 * whatever reaches the disk has an entry in `#owned` through which `dispose` can remove it.
 * `#overlays` remembers what a finished runtime was made from, which lets a later `prepare` hand
 * it back. The process ID in the path tells `removeAbandoned` whose directories are left over.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { dirname, join, posix, win32 } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { PreparedUtilityRuntime, UtilityRuntimeOverlay, UtilityRuntimeRequest } from '../../lib/types/utility.ts';
import { processExists } from '../base/process-exists.ts';
import { RUNTIME_AREA } from '../drivers/command-variables.ts';
import type { StorageEngine } from '../storage/storage-engine.ts';

type RuntimeStorage = Pick<StorageEngine, 'resolve' | 'listDirectories' | 'remove'>;
type ConfigFile = NonNullable<UtilityRuntimeOverlay['configFiles']>[number];

/** The files with which a harness is launched for one turn. They hold the turn's token, so only their owner reads them. */
export class UtilityRuntimeService {
  readonly #storage: RuntimeStorage;
  /**
   * The cleanup of each runtime by ID, from before its first write until its removal has settled,
   * whether that worked or not.
   */
  readonly #owned = new Map<string, () => Promise<void>>();
  /** Of those whose files are still there, by id. */
  readonly #overlays = new Map<string, UtilityRuntimeOverlay>();

  constructor(storage: RuntimeStorage) {
    this.#storage = storage;
  }

  /** Answers the earlier one when it would be the same again. */
  async prepare(
    { projectPath, resolvedUtilities }: Pick<UtilityRuntimeRequest, 'projectPath' | 'resolvedUtilities'>,
    overlay: UtilityRuntimeOverlay = {},
    earlier?: PreparedUtilityRuntime,
  ): Promise<PreparedUtilityRuntime> {
    // `cleanup` forgets the overlay, so for a removed runtime this compares `undefined` with an
    // object and falls through to new files.
    if (earlier && isDeepStrictEqual(this.#overlays.get(earlier.id), overlay)) return earlier;
    const { env = {}, args = [], allowedTools: named = [], configFiles = [] } = overlay;
    // Has to stay ahead of the first write: a bad path then throws while there is no directory to
    // clear away.
    const files = checkedFiles(configFiles);
    const id = randomUUID();
    const directory = this.#storage.resolve(`${RUNTIME_AREA}/${process.pid}/${id}`);
    const manifestPath = join(directory, 'manifest.json');
    const allowedTools = [...new Set(named)];
    // Describes the launch without its secrets: the names of the variables but not their values,
    // the number of arguments, and the paths of the files but not their content.
    const manifest = {
      id,
      projectPath,
      utilities: resolvedUtilities.map(({ utility, binding }) => ({
        id: utility.id,
        kind: utility.kind,
        bindingStrategy: binding.strategy,
        transportName: binding.transportName,
      })),
      environmentKeys: Object.keys(env).toSorted(),
      argumentCount: args.length,
      allowedTools,
      configFiles: configFiles.map((file) => ({ id: file.id, relativePath: file.relativePath })),
      createdAt: Date.now(),
    };
    let removal: Promise<void> | undefined;
    // May be called repeatedly: later calls get the promise of the first. The overlay goes at
    // once, before the removal ends, so that `prepare` cannot hand out files that are just being
    // deleted.
    const cleanup = (): Promise<void> => {
      this.#overlays.delete(id);
      return (removal ??= rm(directory, { recursive: true, force: true }).finally(() => this.#owned.delete(id)));
    };
    // Registered before the first write, so `dispose` also reaches a runtime that is still being
    // written.
    this.#owned.set(id, cleanup);
    const configPaths: Record<string, string> = {};
    try {
      for (const [path, file] of files)
        await writePrivate((configPaths[file.id] = join(directory, 'config', path)), file.content);
      // Comes last, so a manifest on disk means that the config files before it were written.
      await writePrivate(manifestPath, JSON.stringify(manifest, null, 2));
    } catch (error) {
      // A failing removal is swallowed here, so that the caller learns of the write error that
      // caused it.
      await cleanup().catch(() => {});
      throw error;
    }
    // Reached only when every write has succeeded, so a half-written runtime is never offered
    // again.
    this.#overlays.set(id, overlay);
    return {
      id,
      directory,
      manifestPath,
      env: { ...env },
      args: [...args],
      configPaths,
      allowedTools,
      cleanup,
    };
  }

  /** What instances left that are gone. */
  async removeAbandoned(): Promise<void> {
    const owners = await this.#storage.listDirectories(RUNTIME_AREA);
    // The directory names are process IDs. This process is running, so its own directory stays.
    const gone = owners.filter((pid) => !processExists(Number(pid)));
    await Promise.all(gone.map((pid) => this.#storage.remove(`${RUNTIME_AREA}/${pid}`)));
  }

  /**
   * One removal that fails neither stops the others nor makes this reject.
   */
  async dispose(): Promise<void> {
    await Promise.allSettled([...this.#owned.values()].map((cleanup) => cleanup()));
  }
}

/**
 * The modes apply only to what is newly created; an existing file or directory would keep its own.
 * Parents made on the way get 0o700 as well.
 */
async function writePrivate(path: string, text: string): Promise<void> {
  await mkdir(dirname(path), { recursive: true, mode: 0o700 });
  await writeFile(path, text, { mode: 0o600 });
}

/** By their paths in normal form. */
function checkedFiles(files: readonly ConfigFile[]): Map<string, ConfigFile> {
  const byPath = new Map<string, ConfigFile>();
  const ids = new Set<string>();
  for (const file of files) {
    const { id, relativePath } = file;
    if (id.trim() === '') throw new TypeError('Utility runtime config file ID is required');
    if (ids.has(id)) throw new TypeError(`Duplicate utility runtime config file ID: ${id}`);
    // Splits at both kinds of slash, so that `a\..\b` is seen as three segments on every platform.
    const segments = relativePath.trim().split(/[\\/]/);
    const path = posix.normalize(segments.join('/'));
    // `..` is looked for in the raw segments, since normalising has already turned `a/../b` into
    // `b`. A blank path has become `.`, the config directory itself. The Windows test for absolute
    // paths covers `/a` as well as `c:/a`.
    if (path === '.' || path.includes('\0') || win32.isAbsolute(path) || segments.includes('..'))
      throw new TypeError(`Invalid utility runtime config path: ${relativePath}`);
    // Compared in normal form: `a/b` and `a//b` are one file, and the second would overwrite the
    // first.
    if (byPath.has(path)) throw new TypeError(`Duplicate utility runtime config path: ${relativePath}`);
    ids.add(id);
    byPath.set(path, file);
  }
  return byPath;
}
