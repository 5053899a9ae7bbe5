import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { GitClient } from './git-client.ts';
import { gitDirPath } from './git-reads.ts';

/** Runs git with another index than that of the checkout, which stays as it is. There is none at its path before. */
export async function withIndexApart<T>(
  git: GitClient,
  task: (apart: GitClient, path: string) => Promise<T>,
): Promise<T> {
  const path = join(await gitDirPath(git), `tdl-apart-${process.pid}.index`);
  try {
    return await task(git.with({ env: { GIT_INDEX_FILE: path } }), path);
  } finally {
    await rm(path, { force: true }).catch(() => undefined);
  }
}
