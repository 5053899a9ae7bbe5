/*
 * Checks a request to clone a repository and builds the git command for it without running it.
 * Input passes through validateGitCloneInput first, since prepareClone takes its fields as they
 * are. The target is the given folder or one named after the repository in the managed folder, and
 * it must be absent or empty.
 */
import { mkdir, readdir, stat } from 'node:fs/promises';
import { dirname, isAbsolute, join } from 'node:path';
import { onErrorCode } from '../../lib/error-code.ts';
import { deriveRepoNameFromUrl } from '../../lib/workspace/repo-name.ts';
import type { GitCloneHandoff } from '../../lib/types/project.ts';

export interface GitCloneInput {
  url: string;
  destination?: string;
}

/** Where the app clones repositories for the user. */
export const MANAGED_CLONES_FOLDER = 'projects-gh';

const URL_FORMS = [/^https?:\/\/./, /^ssh:\/\/./, /^git:\/\/./, /^git@./, /^(?!.*:\/\/)[^:]+@[^:]+:./];

export function validateGitCloneInput(value: unknown): GitCloneInput {
  if (typeof value !== 'object' || value === null) throw new TypeError('Git clone input must be an object');
  const { url, destination } = value as { url?: unknown; destination?: unknown };
  if (typeof url !== 'string' || url.trim() === '') throw new TypeError('Git URL is required');
  if (url.length > 2048) throw new TypeError('Git URL is too long');
  if (url.includes('\0')) throw new TypeError('Git URL contains invalid characters');
  if (!URL_FORMS.some((form) => form.test(url.trim())))
    throw new TypeError('Git URL must be a valid https:// or ssh (git@host:owner/repo) URL');
  // The key is left out when no destination was given, which lets prepareClone choose one. Null
  // does not count as left out and is refused.
  return { url: url.trim(), ...(destination !== undefined && { destination: validateDestination(destination) }) };
}

/** The command that clones; the page runs it in a terminal, where git can ask for a password. */
export async function prepareClone({ url, destination }: GitCloneInput, configRoot: string): Promise<GitCloneHandoff> {
  const repoName = deriveRepoNameFromUrl(url);
  const clones = join(configRoot, MANAGED_CLONES_FOLDER);
  await mkdir(clones, { recursive: true });
  const target = destination ?? join(clones, repoName);
  await assertFreeDestination(target);
  // The "--" ends git's options, so an address that begins with a dash is not read as one.
  return { command: 'git', args: ['clone', '--', url, target], destination: target, repoName };
}

/** The folders a page may read once the clone is there. */
export function cloneRoots(destination: string): string[] {
  return [dirname(destination), destination];
}

function validateDestination(value: unknown): string {
  if (typeof value !== 'string' || value.trim() === '') throw new TypeError('Destination must be a non-empty path');
  if (value.length > 4096) throw new TypeError('Destination path is too long');
  if (value.includes('\0')) throw new TypeError('Destination contains invalid characters');
  if (!isAbsolute(value.trim())) throw new TypeError('Destination must be an absolute path');
  return value.trim();
}

/**
 * An existing empty folder is accepted because git clones into one. The check holds only for this
 * moment, as the command runs later.
 */
async function assertFreeDestination(path: string): Promise<void> {
  const info = await stat(path).catch(onErrorCode('ENOENT', undefined));
  if (!info) return;
  if (!info.isDirectory()) throw new Error(`Destination already exists and is not a directory: ${path}`);
  if ((await readdir(path)).length > 0) throw new Error(`Destination already exists and is not empty: ${path}`);
}
