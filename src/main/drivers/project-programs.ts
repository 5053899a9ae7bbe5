import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { glob, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join, relative } from 'node:path';
import { toPosixPath } from '../../lib/path-text.ts';
import { isUnrestrictedLevel } from '../../lib/permission-level.ts';
import type { TurnSendOptions } from '../../lib/types/driver.ts';
import type { ProjectProgram } from '../../lib/types/permission.ts';
import { isRecord } from '../../lib/validation.ts';
import { readPlainFile } from '../base/read-plain-file.ts';
import { JsonStore, type JsonStoreStorage } from '../storage/json-store.ts';
import { type ProgramFiles, PROJECT_PROGRAM_FILES, UNREADABLE } from './project-program-files.ts';

const ALLOWED_FILE = 'allowed-project-programs.json';
const MAX_FILE_BYTES = 1024 * 1024;

export interface FoundPrograms {
  programs: ProjectProgram[];
  /** Changes with any of the files. */
  fingerprint: string;
}

/** What a project's own files tell a harness to start: hooks, tool servers, plugins. Whoever wrote the project chose them. */
export class ProjectPrograms {
  /** Fingerprints that the user allowed for good, by harness and folder. */
  readonly #allowed: JsonStore<Record<string, unknown>>;
  /** Folders where a turn has run with Full Access last. */
  readonly #unrestricted = new Set<string>();

  constructor(storage: JsonStoreStorage) {
    this.#allowed = new JsonStore(storage, {
      path: ALLOWED_FILE,
      parse: (value) => (isRecord(value) ? value : {}),
      empty: () => ({}),
      damaged: 'aside',
    });
  }

  /** Nothing when the project names no programs, or the user has allowed these very files for good. */
  async unallowed(harnessId: string, projectPath: string): Promise<FoundPrograms | undefined> {
    const found = await findPrograms(PROJECT_PROGRAM_FILES[harnessId] ?? [], projectPath);
    return found && (await this.#allowed.read())[keyOf(harnessId, projectPath)] !== found.fingerprint
      ? found
      : undefined;
  }

  async allowAlways(harnessId: string, projectPath: string, fingerprint: string): Promise<void> {
    await this.#allowed.update((allowed) => ({ ...allowed, [keyOf(harnessId, projectPath)]: fingerprint }));
  }

  /** Whether a process of the harness may read the project's files; without a turn it is one that only looks something up. */
  async mayLoad(harnessId: string, projectPath: string, turn?: TurnSendOptions): Promise<boolean> {
    if (turn?.minimalContext) return false;
    const key = keyOf(harnessId, projectPath);
    if (turn && isUnrestrictedLevel(turn.settings.permissionLevel ?? 'auto_review')) this.#unrestricted.add(key);
    else if (turn) this.#unrestricted.delete(key);
    if (this.#unrestricted.has(key)) return true;
    const found = await this.unallowed(harnessId, projectPath);
    return !found || found.fingerprint === turn?.allowedPrograms;
  }
}

const keyOf = (harnessId: string, projectPath: string): string => `${harnessId}:${projectPath}`;

async function findPrograms(row: readonly ProgramFiles[], projectPath: string): Promise<FoundPrograms | undefined> {
  const hash = createHash('sha256');
  const programs: ProjectProgram[] = [];
  for (const cwd of row.length > 0 ? projectFolders(projectPath) : []) {
    for (const files of row) {
      for (const name of (await Array.fromAsync(glob(files.pattern, { cwd }))).sort()) {
        const path = join(cwd, name);
        const content = await contentOf(path);
        if (content === undefined) continue;
        const commands = files.commands && (content ? files.commands(content.toString()) : [UNREADABLE]);
        if (commands?.length === 0) continue;
        const file = toPosixPath(relative(projectPath, path));
        hash.update(`${file}\0${content?.length}\0`).update(content ?? String(Math.random()));
        programs.push(...(commands ?? []).map((command) => ({ file, command })));
      }
    }
  }
  return programs.length > 0 ? { programs, fingerprint: hash.digest('hex') } : undefined;
}

/** Undefined for a folder or a broken link, null for what is there and can't be read. */
async function contentOf(path: string): Promise<Buffer | null | undefined> {
  const status = await stat(path).catch(() => undefined);
  if (!status || status.isDirectory()) return undefined;
  return status.size > MAX_FILE_BYTES ? null : readPlainFile(path).catch(() => null);
}

/** The folder and those above it up to its repository. What lies in the home folder itself is the user's own. */
function projectFolders(projectPath: string): string[] {
  const folders: string[] = [];
  for (let folder = projectPath; folder !== homedir() && !folders.includes(folder); folder = dirname(folder)) {
    folders.push(folder);
    if (existsSync(join(folder, '.git'))) return folders;
  }
  return folders.slice(0, 1);
}
