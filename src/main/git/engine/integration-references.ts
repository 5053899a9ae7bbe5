/*
 * Turns the span between two commits into the paths an integration deleted and changed, and
 * derives two findings from them: which changed paths are dependency manifests, and which
 * references to deleted files are left. Git supplies the paths, while the search through the
 * sources is done by the scan function that the caller passes in.
 */
import { posix } from 'node:path';
import type { DanglingReference } from '../../../lib/types/source-control/git.ts';
import type { GitClient } from './git-client.ts';
import { parseNameStatus } from './git-ranges.ts';
import type { ScanReferences } from './peer-sync.ts';

export const SOURCE_EXTENSIONS = ['.ts', '.tsx', '.svelte', '.js', '.jsx', '.mjs', '.cjs'];
const DEPENDENCY_MANIFESTS = new Set(['package.json', 'bun.lock', 'bun.lockb']);

interface IntegrationChanges {
  deleted: string[];
  changed: string[];
}

/** A moved file counts as deleted from its old place, where imports may still look for it. */
export async function integrationChanges(git: GitClient, before: string, after: string): Promise<IntegrationChanges> {
  const entries = parseNameStatus(await git.read('diff', '--name-status', '--no-renames', '-z', before, after, '--'));
  return {
    deleted: entries.filter(({ status }) => status === 'deleted').map(({ path }) => path),
    changed: entries.map(({ path }) => path),
  };
}

export function changedDependencyManifests({ changed }: IntegrationChanges): string[] {
  // Matching the last path segment also catches nested packages, such as
  // `packages/x/package.json`.
  return changed.filter((path) => DEPENDENCY_MANIFESTS.has(posix.basename(path)));
}

export async function findDanglingReferences(
  git: GitClient,
  deletedPaths: string[],
  scan: ScanReferences,
): Promise<DanglingReference[]> {
  if (deletedPaths.length === 0) return [];
  // The list ends in a NUL, so the last piece is empty; having no extension, it falls out in the
  // filter below.
  const tracked = (await git.read('ls-files', '-z')).split('\0');
  return scan(
    git.directory,
    deletedPaths,
    tracked.filter((path) => SOURCE_EXTENSIONS.includes(posix.extname(path))),
  );
}
