import {
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { isMissing } from '../../lib/error-code.ts';
import { generateId } from '../../lib/ids.ts';
import type { CheckpointFile } from '../../lib/types/checkpoint.ts';
import { getProjectPath } from '../base/config-root.ts';
import { fileText, parseFileText } from './file-text.ts';

type Files = Record<string, CheckpointFile>;

/** No turn's id has a dot. */
const PREPARED = 'next.';
const MANY_FILES = 2_000;
const PIECE_LENGTH = 65_536;

/**
 * All files of a project as a running turn found them, beside the database: as part of the turn's record they would make
 * every read of it slow. Gone once the turn can't be opened again.
 */
export class OpeningFiles {
  /** What this process wrote, which saves reading it again. */
  readonly #written = new Map<string, Files>();
  /** Another process may have prepared other files. */
  readonly #prepared = PREPARED + generateId();

  write(projectId: string, turnId: string, files: Files): void {
    const path = pathOf(projectId, turnId);
    const same = this.#written.entries().find(([other, written]) => written === files && other !== path)?.[0];
    if (same !== undefined && linked(same, path)) touch(path);
    else {
      mkdirSync(join(path, '..'), { recursive: true });
      const temporary = `${path}.tmp`;
      try {
        writeFileSync(temporary, encode(files), { mode: 0o600 });
        renameSync(temporary, path);
      } catch (error) {
        // On a nearly full disk it would take the last room.
        rmSync(temporary, { force: true });
        throw error;
      }
    }
    this.#written.set(path, files);
  }

  /** Writes ahead what the next turn most likely finds: its start then only has to give it a name. */
  prepare(projectId: string, files: Files): void {
    // The project may have been deleted meanwhile.
    if (Object.keys(files).length < MANY_FILES || !existsSync(getProjectPath(projectId))) return;
    try {
      this.dropPrepared(projectId);
      this.write(projectId, this.#prepared, files);
    } catch {
      // The next turn writes them itself, and tells why when it can't.
    }
  }

  /** No checkpoint needs these. */
  dropPrepared(projectId: string): void {
    for (const name of namesIn(folderOf(projectId))) if (name.startsWith(PREPARED)) this.remove(projectId, name);
  }

  read(projectId: string, turnId: string): Files | undefined {
    const path = pathOf(projectId, turnId);
    const written = this.#written.get(path);
    if (written) return written;
    try {
      return decode(readFileSync(path, 'utf8'));
    } catch (error) {
      if (isMissing(error)) return undefined;
      throw error;
    }
  }

  /** Keeps it for a while yet, though hardly anybody will read it. */
  leave(projectId: string, turnId: string, longer = 0): void {
    const path = pathOf(projectId, turnId);
    this.#written.delete(path);
    touch(path, longer);
  }

  remove(projectId: string, turnId: string): void {
    const path = pathOf(projectId, turnId);
    this.#written.delete(path);
    rmSync(path, { force: true });
  }

  /** The turns of a project that have such a file, with the time it was written. */
  list(projectId: string): { turnId: string; writtenAt: number }[] {
    const folder = folderOf(projectId);
    return namesIn(folder)
      .filter((name) => !name.startsWith(PREPARED))
      .map((turnId) => ({
        turnId,
        writtenAt: statSync(join(folder, turnId), { throwIfNoEntry: false })?.mtimeMs ?? 0,
      }));
  }
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch (error) {
    if (isMissing(error)) return [];
    throw error;
  }
}

function folderOf(projectId: string): string {
  return join(getProjectPath(projectId), 'running-turns');
}

function pathOf(projectId: string, turnId: string): string {
  return join(folderOf(projectId), turnId);
}

/** Begins its age anew, or later. */
function touch(path: string, longer = 0): void {
  const time = new Date(Date.now() + longer);
  try {
    utimesSync(path, time, time);
  } catch (error) {
    if (!isMissing(error)) throw error;
  }
}

function linked(existing: string, path: string): boolean {
  try {
    rmSync(path, { force: true });
    linkSync(existing, path);
    return true;
  } catch {
    return false;
  }
}

/** In pieces: to join a hundred thousand texts one by one takes twice as long. Last comes their number. */
function encode(files: Files): string {
  const pieces: string[] = [];
  let piece = '';
  let count = 0;
  for (const path in files) {
    const file = files[path];
    if (!file) continue;
    piece += `${fileText(file)} ${path}\0`;
    count += 1;
    if (piece.length < PIECE_LENGTH) continue;
    pieces.push(piece);
    piece = '';
  }
  return [...pieces, piece, count].join('');
}

/** Nothing where a power failure has taken some of them: the turn would seem to have made those, and its undo would delete them. */
function decode(text: string): Files | undefined {
  const lines = text.split('\0');
  if (lines.pop() !== String(lines.length)) return undefined;
  const files: Files = Object.create(null);
  for (const line of lines) {
    const end = line.indexOf(' ', 65);
    const path = line.slice(end + 1);
    files[path] = parseFileText(path, line.slice(0, end));
  }
  return files;
}
