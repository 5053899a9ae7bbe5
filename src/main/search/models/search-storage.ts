/*
 * Lays out the folders and files of the search under one root, and turns ids and file names into
 * paths. Names are checked first and a bad one throws, so the resulting path stays directly inside
 * its folder. The folders have to be made by initialize before anything is written to them.
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { pathIsAccessible } from '../../base/stored-files.ts';

/**
 * From 2 to 100 characters. There is no slash and no leading dot, so neither ".." nor a nested
 * path can pass.
 */
const MODEL_ID = /^[a-z0-9][a-z0-9._-]{1,99}$/;
const STAGING_FILE = /^[a-z0-9][a-z0-9._-]{2,200}$/;

export function isSearchModelId(value: unknown): value is string {
  return typeof value === 'string' && MODEL_ID.test(value);
}

/** Where the search by meaning keeps its files. */
export class SearchStorage {
  readonly modelsDirectory: string;
  readonly stagingDirectory: string;
  readonly threadIndex: string;
  readonly summaries: string;
  readonly #indexDirectory: string;

  constructor(root: string) {
    this.modelsDirectory = join(root, 'models');
    this.stagingDirectory = join(root, 'staging');
    this.#indexDirectory = join(root, 'index');
    this.threadIndex = join(this.#indexDirectory, 'thread-index.bin');
    // Unlike the three folders, this one is not made by initialize.
    this.summaries = join(this.#indexDirectory, 'thread-summaries');
  }

  async initialize(): Promise<void> {
    // With recursive, a folder that exists already is no error, so this may run at each start.
    for (const folder of [this.modelsDirectory, this.stagingDirectory, this.#indexDirectory])
      await mkdir(folder, { recursive: true });
  }

  modelDirectory(modelId: string): string {
    if (!isSearchModelId(modelId)) throw new Error('Invalid search model id.');
    return join(this.modelsDirectory, modelId);
  }

  stagingFile(name: string): string {
    if (!STAGING_FILE.test(name)) throw new Error('Invalid staging file name.');
    return join(this.stagingDirectory, name);
  }

  async exists(path: string): Promise<boolean> {
    return pathIsAccessible(path);
  }
}
