import { lstat, mkdir, realpath, rename, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { KeyedQueue } from '../../../../lib/async/keyed-queue.ts';
import { errorCode } from '../../../../lib/error-code.ts';
import { generateId } from '../../../../lib/ids.ts';
import { gitCommand } from './git-command.ts';
import { vantleGitEnvironment } from './git-environment.ts';

const GITHUB_HOST = 'github.com';
const NAME = String.raw`[A-Za-z0-9_.-]+`;
const SCP_ADDRESS = new RegExp(`^git@${GITHUB_HOST}:(${NAME})/(${NAME}?)(?:\\.git)?$`);
const PATH = new RegExp(`^/+(${NAME})/+(${NAME}?)(?:\\.git)?/*$`);
const MAX_CLONE_OUTPUT_BYTES = 64 * 1024 ** 2;
const PUBLISH_PAUSES_MS = [50, 100, 200, 400, 800, 1_600];
const PASSING_ERRORS = new Set(['EPERM', 'EACCES', 'EBUSY', 'ENOTEMPTY']);

/** The one address by which a repository of GitHub is cloned, or undefined for anything else. */
export function normalizeGitHubSshUrl(value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined;
  const text = value.trim();
  const [, owner = '', name = ''] = SCP_ADDRESS.exec(text) ?? PATH.exec(pathOfGitHubUrl(text)) ?? [];
  return /[^.]/.test(owner) && /[^.]/.test(name) ? `git@${GITHUB_HOST}:${owner}/${name}.git` : undefined;
}

function pathOfGitHubUrl(text: string): string {
  const url = URL.parse(text);
  const isPlain = url?.hostname.toLowerCase() === GITHUB_HOST && !url.username && !url.password;
  return isPlain && !url.search && !url.hash ? url.pathname : '';
}

/** Clones repositories into the checkouts of scopes. What is there already is adopted or left alone. */
export class ScopeClones {
  readonly #queue = new KeyedQueue();

  async clone(checkout: string, url: unknown, localIdentityFile: unknown): Promise<{ root: string }> {
    const address = normalizeGitHubSshUrl(url);
    if (address === undefined)
      throw new Error('Only GitHub repositories can be cloned onto a Vantle. Check the project’s repository address.');
    return this.#queue.run(checkout, () => cloneIntoScope(checkout, address, localIdentityFile));
  }
}

async function cloneIntoScope(
  checkout: string,
  address: string,
  localIdentityFile: unknown,
): Promise<{ root: string }> {
  const parent = dirname(checkout);
  await mkdir(parent, { recursive: true, mode: 0o700 });
  const present = await lstat(checkout).catch(() => undefined);
  if (present !== undefined) {
    if (!present.isDirectory()) throw new Error('The scope checkout path already exists and is not a directory.');
    if (!(await isScopeCheckout(checkout, address)))
      throw new Error('The existing scope checkout belongs to a different repository. It was left untouched.');
    return { root: checkout };
  }
  const staging = `${checkout}.reroruv-${generateId()}.tmp`;
  try {
    await gitCommand(parent, ['clone', '--progress', '--', address, staging], {
      asked: true,
      env: await vantleGitEnvironment(localIdentityFile),
      maxBytes: MAX_CLONE_OUTPUT_BYTES,
      // It may take hours, and the app waits for as long as it hears of it.
      onProgress: () => void process.stderr.write('\n'),
    });
    if (!(await isScopeCheckout(staging, address))) throw new Error('The cloned repository failed scope verification.');
    await publishClone(staging, checkout).catch(async (error: unknown) => {
      // Another process may have cloned the same repository meanwhile.
      if (!(await isScopeCheckout(checkout, address))) throw error;
    });
    return { root: checkout };
  } finally {
    await rm(staging, { recursive: true, force: true });
  }
}

/** Whether a folder is the top of a checkout of exactly this repository. */
export async function isScopeCheckout(folder: string, address: string): Promise<boolean> {
  try {
    if (!(await lstat(folder)).isDirectory()) return false;
    // `git remote get-url` would answer what the user's own rewriting rules make of it.
    const origin = await gitCommand(folder, ['config', '--get', 'remote.origin.url']);
    const top = await gitCommand(folder, ['rev-parse', '--show-toplevel']);
    return origin.trim() === address && (await realpath(top.replace(/\r?\n$/, ''))) === (await realpath(folder));
  } catch {
    return false;
  }
}

export async function publishClone(
  staging: string,
  checkout: string,
  move: (from: string, to: string) => Promise<void> = rename,
): Promise<void> {
  for (const pauses = PUBLISH_PAUSES_MS.values(); ;) {
    const code = await move(staging, checkout).then(
      () => undefined,
      (error: unknown) => {
        const failure = errorCode(error) ?? '';
        if (!PASSING_ERRORS.has(failure)) throw error;
        return failure;
      },
    );
    if (code === undefined) return;
    const pause = pauses.next().value;
    if (pause === undefined)
      throw new Error(
        `The Vantle could not move the new checkout into place (${code}). Something on the Vantle is holding a file in it open; close it and retry.`,
      );
    await sleep(pause);
  }
}
