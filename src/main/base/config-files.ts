import { existsSync, lstatSync, realpathSync } from 'node:fs';
import { access, mkdir, open, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, isAbsolute, join, posix, relative, resolve, sep, win32 } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { APP_SLUG, ORG_SLUG } from '../../lib/brand.ts';
import { errorText } from '../../lib/error-text.ts';
import { generateId } from '../../lib/ids.ts';
import { INSTALL_MARKER } from './config-layout.ts';

export { generateId } from '../../lib/ids.ts';

/** On Windows, virus scanners and indexers hold a file for a moment after it was written. */
const PASSING_RENAME_ERRORS = new Set(process.platform === 'win32' ? ['EACCES', 'EBUSY', 'EPERM'] : ['EBUSY']);
const RENAME_DELAYS_MS = [20, 60, 150, 400];
const SAFE_DIRECTORY_NAME = /^[A-Za-z0-9_][A-Za-z0-9._-]{0,127}$/;

export interface ConfigRootChoice {
  root: string;
  /** What became of `RERORUV_CONFIG_ROOT`; absent when it is not set. */
  redirect?: 'followed' | 'ignored';
}

/** Where the configuration root is, and whether the environment moved it there. */
export function chooseConfigRoot(
  environment: NodeJS.ProcessEnv = process.env,
  unpackaged = isUnpackagedLaunch(),
): ConfigRootChoice {
  const root = join(homedir(), '.config', ORG_SLUG, APP_SLUG);
  const redirected = environment['RERORUV_CONFIG_ROOT'];
  if (redirected === undefined || redirected === '') return { root };
  const allowed = isAbsolute(redirected) && (unpackaged || Boolean(environment['RERORUV_SMOKE_OUTPUT']));
  return allowed ? { root: resolve(redirected), redirect: 'followed' } : { root, redirect: 'ignored' };
}

export function getConfigRoot(): string {
  return chooseConfigRoot().root;
}

/** Whether this process runs from a source tree and not from an installed build. */
export function isUnpackagedLaunch(): boolean {
  return !existsSync(join(import.meta.dirname, INSTALL_MARKER));
}

export function getProjectPath(projectId: string): string {
  return join(getConfigRoot(), 'projects', plainSegment(projectId, 'project id'));
}

/** The absolute path of a relative one, which can neither name nor follow a link to a place outside the root. */
export function resolveWithinRoot(root: string, relativePath: string): string {
  if (posix.isAbsolute(relativePath) || win32.isAbsolute(relativePath) || /^[A-Za-z]:/.test(relativePath)) {
    throw new Error(`Storage path must be relative: "${relativePath}"`);
  }
  if (hasParentSegment(relativePath))
    throw new Error(`Storage path cannot contain parent traversal: "${relativePath}"`);
  const base = resolve(root);
  const target = resolve(base, relativePath);
  if (!isWithin(base, target)) throw new Error(`Storage path escapes the config root: "${relativePath}"`);

  let prefix = base;
  for (const segment of relative(base, target).split(sep).filter(Boolean)) {
    prefix = join(prefix, segment);
    const entry = lstatSync(prefix, { throwIfNoEntry: false });
    if (!entry) break;
    // What is no link stays where it is. Logs come through here with every line, so nothing more is asked of the disk.
    if (!entry.isSymbolicLink()) continue;
    // A link whose target is missing could be made to lead anywhere later.
    const canonical = realPathOr(prefix, undefined);
    if (canonical === undefined || !isWithin(realPathOr(base, base), canonical)) {
      throw new Error(`Storage path follows a symlink outside the config root: "${relativePath}"`);
    }
  }
  return target;
}

/** Replaces the file's content whole; readers see the old text or the new, also after a power failure when `durable`. */
export async function writeAtomically(path: string, text: string, durable: boolean): Promise<void> {
  const temporary = `${path}.${process.pid}.${generateId()}.tmp`;
  try {
    if (durable) await writeFlushed(temporary, text);
    else await writeFile(temporary, text, { flag: 'wx', mode: 0o600 });
    await renameOver(temporary, path);
    if (durable) await flushFolder(dirname(path));
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => undefined);
    throw error;
  }
}

export function atomicWrite(path: string, text: string): Promise<void> {
  return writeAtomically(path, text, false);
}

export function atomicWriteDurable(path: string, text: string): Promise<void> {
  return writeAtomically(path, text, true);
}

export function writeJson(path: string, value: unknown): Promise<void> {
  return atomicWrite(path, `${JSON.stringify(value, null, 2)}\n`);
}

/** A file of the app that holds no JSON any more. */
export class CorruptFileError extends Error {
  readonly path: string;

  constructor(path: string, cause: unknown) {
    super(`Corrupt JSON file "${path}": ${errorText(cause)}`, { cause });
    this.path = path;
  }
}

/** The parsed value; null when the file is missing. */
export async function readJson(path: string): Promise<unknown> {
  const text = await readTextFile(path);
  if (text === null) return null;
  try {
    return JSON.parse(text);
  } catch (error) {
    throw new CorruptFileError(path, error);
  }
}

/** The file's text; null when it is missing. */
export async function readTextFile(path: string): Promise<string | null> {
  try {
    return await readFile(path, 'utf8');
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
}

export async function ensureDir(path: string): Promise<void> {
  await mkdir(path, { recursive: true, mode: 0o700 });
}

export async function pathIsAccessible(path: string): Promise<boolean> {
  return access(path).then(
    () => true,
    () => false,
  );
}

export function validateScopeDirectoryName(name: string): string {
  if (!SAFE_DIRECTORY_NAME.test(name)) throw new Error(`Managed scope directory name is not path-safe: "${name}"`);
  return name;
}

/** The folder of a managed worktree, spelled as git registers it: with the links above it followed. */
export function getScopeRootPath(projectId: string, directoryName: string): string {
  const logical = join(getProjectPath(projectId), 'scope', validateScopeDirectoryName(directoryName));
  const missing: string[] = [];
  for (let ancestor = logical; ; ancestor = dirname(ancestor)) {
    if (existsSync(ancestor)) {
      try {
        return join(realpathSync(ancestor), ...missing);
      } catch {
        return logical;
      }
    }
    if (dirname(ancestor) === ancestor) return logical;
    missing.unshift(basename(ancestor));
  }
}

/** Whether an error says that a file or its folder does not exist. */
export function isMissing(error: unknown): boolean {
  return errorCode(error) === 'ENOENT' || errorCode(error) === 'ENOTDIR';
}

export function errorCode(error: unknown): string | undefined {
  return error instanceof Error && 'code' in error && typeof error.code === 'string' ? error.code : undefined;
}

function plainSegment(value: string, label: string): string {
  if (!/^[^./\\\0][^/\\\0]*$/.test(value)) throw new Error(`This is not a ${label}: "${value}"`);
  return value;
}

function hasParentSegment(path: string): boolean {
  return path.split(/[/\\]+/).includes('..');
}

function isWithin(root: string, path: string): boolean {
  return path === root || path.startsWith(root.endsWith(sep) ? root : root + sep);
}

function realPathOr<T>(path: string, fallback: T): string | T {
  try {
    return realpathSync(path);
  } catch (error) {
    if (isMissing(error)) return fallback;
    throw error;
  }
}

async function writeFlushed(path: string, text: string): Promise<void> {
  const file = await open(path, 'wx', 0o600);
  try {
    await file.writeFile(text, 'utf8');
    await file.sync();
  } finally {
    await file.close();
  }
}

async function renameOver(from: string, to: string): Promise<void> {
  for (const delay of [...RENAME_DELAYS_MS, undefined]) {
    try {
      return await rename(from, to);
    } catch (error) {
      if (delay === undefined || !PASSING_RENAME_ERRORS.has(errorCode(error) ?? '')) throw error;
      await sleep(delay);
    }
  }
}

async function flushFolder(path: string): Promise<void> {
  // Some platforms refuse to open a folder; the file itself is flushed already.
  const folder = await open(path, 'r').catch(() => undefined);
  if (folder === undefined) return;
  try {
    await folder.sync().catch(() => undefined);
  } finally {
    await folder.close();
  }
}
