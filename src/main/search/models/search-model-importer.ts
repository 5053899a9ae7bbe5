/*
 * Copies a model from elsewhere on the disk into the models folder and tries the copy. The source
 * is checked first, then an id is chosen, the files are copied, and the probe reports dimensions
 * and context size. The result only describes the new folder; entering it in a list is up to the
 * caller. When copying or probing fails, the folder is removed again.
 */
import { cp, mkdir, readdir, rm, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { hasGgufMagic, directoryByteSize, isGgufName, locateGgufModel } from './model-files.ts';
import type { SearchStorage } from './search-storage.ts';

export interface ImportedSearchModel {
  modelId: string;
  directory: string;
  byteSize: number;
  dimensions: number;
  contextTokens: number;
  label: string;
}

/** Tries a model, and tells what it answers. */
export type ProbeModel = (directory: string) => Promise<{ dimensions: number; contextTokens: number }>;

/**
 * With the nine characters of "imported-" this makes 89 at most, which leaves eleven for a counter
 * before the storage refuses the id.
 */
const MAX_ID_LENGTH = 80;

/** Takes over a model that the user already has. */
export class SearchModelImporter {
  readonly #storage: SearchStorage;
  readonly #probe: ProbeModel;

  constructor(storage: SearchStorage, probe: ProbeModel) {
    this.#storage = storage;
    this.#probe = probe;
  }

  async importFromPath(path: string): Promise<ImportedSearchModel> {
    const source = await stat(path).catch(() => undefined);
    if (!source) throw new Error('The selected path does not exist.');
    if (source.isDirectory()) await assertContainsGguf(path);
    else if (source.isFile()) await assertGgufFile(path);
    else throw new Error('The selected path is neither a file nor a folder.');

    // This has to come before the id is chosen, since that reads the folder and fails when it is
    // missing.
    await mkdir(this.#storage.modelsDirectory, { recursive: true });
    const modelId = await this.#uniqueModelId(path);
    const directory = this.#storage.modelDirectory(modelId);
    try {
      // Model hubs keep links to files elsewhere, which may go.
      if (source.isDirectory()) await cp(path, directory, { recursive: true, dereference: true });
      else await cp(path, join(directory, basename(path)), { dereference: true });
      // The copy is tried and not the source, so a bad copy is noticed too.
      const { dimensions, contextTokens } = await this.#probe(directory);
      const byteSize = await directoryByteSize(directory);
      return { modelId, directory, byteSize, dimensions, contextTokens, label: basename(path) };
    } catch (error) {
      // A failed removal is ignored, so that the caller learns why the import failed.
      await rm(directory, { recursive: true, force: true }).catch(() => undefined);
      throw error instanceof Error && error.message !== ''
        ? error
        : new Error('The model could not be imported.', { cause: error });
    }
  }

  /**
   * "Tiny Q8_0.gguf" becomes imported-tiny-q8-0, and imported-tiny-q8-0-2 if that folder exists.
   * Dashes are trimmed after the cut, which may itself leave one at the end. A name without Latin
   * letters or digits becomes imported-model.
   */
  async #uniqueModelId(path: string): Promise<string> {
    const name = basename(path)
      .toLowerCase()
      .replace(/\.gguf$/, '')
      .replace(/[^a-z0-9]+/g, '-')
      .slice(0, MAX_ID_LENGTH)
      .replace(/^-+|-+$/g, '');
    const taken = new Set(await readdir(this.#storage.modelsDirectory));
    for (let count = 1; ; count += 1) {
      const id = `imported-${name || 'model'}${count === 1 ? '' : `-${count}`}`;
      if (!taken.has(id)) return id;
    }
  }
}

async function assertContainsGguf(folder: string): Promise<void> {
  const model = await locateGgufModel(folder).catch((error: unknown) => {
    throw new Error('The folder does not contain a .gguf embedding model.', { cause: error });
  });
  // The name alone proves little, so the first bytes of the found file are read as well.
  await assertGgufFile(model);
}

async function assertGgufFile(path: string): Promise<void> {
  if (!isGgufName(path)) throw new Error('A single model file must end in .gguf.');
  if (!(await hasGgufMagic(path))) throw new Error('The selected file is not a GGUF model.');
}
