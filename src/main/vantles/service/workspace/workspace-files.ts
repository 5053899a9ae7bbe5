import { constants } from 'node:fs';
import { chmod, copyFile, link, lstat, mkdir, open, opendir, rm, symlink } from 'node:fs/promises';
import { dirname, isAbsolute, join, resolve } from 'node:path';
import { errorCode, onErrorCode } from '../../../../lib/error-code.ts';
import type { UnknownRecord } from '../../../../lib/validation.ts';
import {
  WORKSPACE_CHUNK_BYTES,
  WORKSPACE_PAGE_ENTRIES,
  type WorkspaceFileInfo,
  type WorkspaceOperations,
} from '../../../../lib/vantles/service-protocol.ts';
import { isInside } from '../../../base/contained-path.ts';
import { renameOver } from '../../../base/stored-files.ts';
import { fileInfo, workspacePath } from './workspace-paths.ts';

type FileOperation = Exclude<keyof WorkspaceOperations, 'clone' | 'git' | 'programs'>;
type FileOperations = {
  [Name in FileOperation]: (root: string, request: UnknownRecord) => Promise<WorkspaceOperations[Name]['answer']>;
};

const NO_FOLLOW = constants.O_NOFOLLOW ?? 0;
/** A pipe would otherwise be waited for until somebody writes into it. */
const READ_ONLY = constants.O_RDONLY | NO_FOLLOW | (constants.O_NONBLOCK ?? 0);
const { compare } = new Intl.Collator('en');

/** Small steps from which the app builds every transfer of files. */
export const FILE_OPERATIONS: FileOperations = {
  ensure: async (root) => {
    await mkdir(root, { recursive: true });
    return { root };
  },
  reserve: async (root) => {
    await mkdir(dirname(root), { recursive: true });
    await mkdir(root, { mode: 0o700 });
    return { root };
  },
  stat: async (root, { path }) => ({ root, file: await fileInfo(root, await workspacePath(root, path, 'parent')) }),
  list: async (root, { path, after }) => {
    const names = await namesAfter(await workspacePath(root, path, 'entry'), after);
    const entries = await Promise.all(
      names.map((name) => fileInfo(root, join(root, String(path), name)).catch(onErrorCode('ENOENT', undefined))),
    );
    const files = entries.filter((entry): entry is WorkspaceFileInfo => entry !== undefined);
    const last = names.at(-1);
    return { root, files, ...(names.length === WORKSPACE_PAGE_ENTRIES && last !== undefined && { after: last }) };
  },
  read: async (root, { path, offset }) => {
    const position = readOffset(offset);
    const file = await open(await workspacePath(root, path, 'entry'), READ_ONLY);
    try {
      if (!(await file.stat()).isFile()) throw new Error('That is no file.');
      const chunk = Buffer.alloc(WORKSPACE_CHUNK_BYTES);
      let length = 0;
      for (let bytes = -1; bytes !== 0 && length < chunk.length; length += bytes)
        bytes = (await file.read(chunk, length, chunk.length - length, position + length)).bytesRead;
      return { root, data: chunk.toString('base64', 0, length), size: (await file.stat()).size };
    } finally {
      await file.close();
    }
  },
  write: async (root, { path, offset, data, exclusive, mode }) => {
    const position = readOffset(offset);
    const bytes = Buffer.from(typeof data === 'string' ? data : '', 'base64');
    if (bytes.length > WORKSPACE_CHUNK_BYTES) throw new Error('Transfer chunk too large.');
    const create = exclusive === true ? constants.O_CREAT | constants.O_EXCL : 0;
    const target = await workspacePath(root, path, 'parent');
    const file = await open(target, constants.O_RDWR | NO_FOLLOW | create, readMode(mode) ?? 0o600);
    try {
      for (let done = 0; done < bytes.length;)
        done += (await file.write(bytes, done, bytes.length - done, position + done)).bytesWritten;
    } finally {
      await file.close();
    }
    return { root };
  },
  replace: async (root, { path, staged, mode }) => {
    const target = await workspacePath(root, path, 'parent');
    const source = await stagedFile(root, staged);
    const permissions = readMode(mode);
    if (permissions !== undefined) await chmod(source, permissions);
    await renameOver(source, target);
    return { root };
  },
  publishFile: async (root, { path, staged }) => {
    const target = await workspacePath(root, path, 'parent');
    const source = await stagedFile(root, staged);
    // Unlike a rename, neither replaces a file. Some file systems have no links.
    await link(source, target).catch((error: unknown) => {
      if (errorCode(error) === 'EEXIST') throw error;
      return copyFile(source, target, constants.COPYFILE_EXCL);
    });
    await rm(source);
    return { root, file: await fileInfo(root, target) };
  },
  mkdir: async (root, { path, exclusive }) => {
    await mkdir(await workspacePath(root, path, 'parent'), { recursive: exclusive !== true });
    return { root };
  },
  symlink: async (root, { path, target }) => {
    const place = await workspacePath(root, path, 'parent');
    if (typeof target !== 'string' || isAbsolute(target) || !isInside(root, resolve(dirname(place), target)))
      throw new Error('Symbolic link leaves the workspace.');
    await symlink(target, place);
    return { root };
  },
  move: async (root, { path, to }) => {
    const source = await entryBelow(root, path);
    const target = await entryBelow(root, to);
    await lstat(source);
    await mkdir(dirname(target), { recursive: true });
    await renameOver(source, target);
    return { root };
  },
  remove: async (root, { path }) => {
    await rm(await entryBelow(root, path), { recursive: true });
    return { root };
  },
};

/**
 * The names that follow one, as many as a page holds; a large folder is never sorted whole. Sockets and pipes hold nothing, and
 * belong to the programs that made them.
 */
async function namesAfter(folder: string, after: unknown): Promise<string[]> {
  const page: string[] = [];
  for await (const entry of await opendir(folder)) {
    const { name } = entry;
    if (!entry.isFile() && !entry.isDirectory() && !entry.isSymbolicLink()) continue;
    if (typeof after === 'string' && byName(name, after) <= 0) continue;
    const last = page.at(-1);
    if (page.length === WORKSPACE_PAGE_ENTRIES && last !== undefined && byName(name, last) > 0) continue;
    const at = page.findIndex((other) => byName(name, other) < 0);
    page.splice(at === -1 ? page.length : at, 0, name);
    page.length = Math.min(page.length, WORKSPACE_PAGE_ENTRIES);
  }
  return page;
}

/** Names that look alike to a reader are still different, or a page could pass one over. */
function byName(left: string, right: string): number {
  return compare(left, right) || (left < right ? -1 : Number(left > right));
}

async function entryBelow(root: string, path: unknown): Promise<string> {
  const entry = await workspacePath(root, path, 'parent');
  if (resolve(entry) === resolve(root)) throw new Error('Choose a relative workspace path.');
  return entry;
}

async function stagedFile(root: string, staged: unknown): Promise<string> {
  const path = await workspacePath(root, staged, 'parent');
  if (!(await lstat(path)).isFile()) throw new Error('Invalid staged file.');
  return path;
}

function readOffset(value: unknown): number {
  if (typeof value !== 'number' || !Number.isSafeInteger(value) || value < 0) throw new Error('Invalid offset.');
  return value;
}

function readMode(value: unknown): number | undefined {
  return typeof value === 'number' ? value & 0o777 : undefined;
}
