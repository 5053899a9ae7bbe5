/*
 * Keeps JSON documents that tie the names of environment variables to refs of secrets, one
 * document for a project and one for a thread. Asking for either checks the ID, derives a path
 * from it and hands back a new JsonStore over the shared storage, through which the caller then
 * reads and writes. Parsing is lenient at every level: a file or entry that lacks a required part
 * is dropped by itself, and its neighbours stay.
 */
import { DEFAULT_ENV_FILE_NAME } from '../../lib/secrets/project-env.ts';
import type { ProjectEnvEntry, ProjectEnvFile } from '../../lib/types/project-env.ts';
import { isRecord } from '../../lib/validation.ts';
import type { Log } from '../base/logger.ts';
import { JsonStore, type JsonStoreStorage } from '../storage/json-store.ts';

/**
 * The ID becomes part of a path, so neither a dot nor a slash may pass: "a-1" leads to
 * project-env/a-1.json, while "../a" throws.
 */
const SAFE_ID = /^[a-zA-Z0-9_-]{1,128}$/;

export interface ProjectEnvManifest {
  version: 1;
  projectId: string;
  files: ProjectEnvFile[];
}

export interface ThreadEnvManifest {
  version: 1;
  threadId: string;
  entries: ProjectEnvEntry[];
}

interface ProjectEnvStorage extends JsonStoreStorage {
  remove(relativePath: string): Promise<void>;
}

/** Which names the env files of projects, and threads, declare. The documents hold no value. */
export class ProjectEnvStore {
  readonly #storage: ProjectEnvStorage;
  readonly #log: Log;

  constructor(storage: ProjectEnvStorage, log: Log) {
    this.#storage = storage;
    this.#log = log;
  }

  project(projectId: string): JsonStore<ProjectEnvManifest> {
    return new JsonStore(this.#storage, {
      path: projectPath(projectId),
      // The ID comes from the caller and not from the stored value, so a document always carries
      // the ID that it was asked for by.
      parse: (value) => ({ version: 1, projectId, files: listOf(value, 'files').flatMap(readFile) }),
      empty: () => ({ version: 1, projectId, files: [] }),
      damaged: 'aside',
      log: this.#log,
    });
  }

  thread(threadId: string): JsonStore<ThreadEnvManifest> {
    return new JsonStore(this.#storage, {
      path: threadPath(threadId),
      parse: (value) => ({ version: 1, threadId, entries: listOf(value, 'entries').flatMap(readEntry) }),
      empty: () => ({ version: 1, threadId, entries: [] }),
      damaged: 'aside',
      log: this.#log,
    });
  }

  /**
   * Not an async method: a bad ID throws at once instead of rejecting the promise.
   */
  removeProject(projectId: string): Promise<void> {
    return this.#storage.remove(projectPath(projectId));
  }

  removeThread(threadId: string): Promise<void> {
    return this.#storage.remove(threadPath(threadId));
  }
}

function projectPath(projectId: string): string {
  return `project-env/${assertId(projectId)}.json`;
}

/**
 * The folder of their own keeps a thread and a project with the same ID from sharing a document.
 */
function threadPath(threadId: string): string {
  return `project-env/threads/${assertId(threadId)}.json`;
}

function assertId(id: string): string {
  if (!SAFE_ID.test(id)) throw new TypeError('This ID cannot name a file of environment secrets');
  return id;
}

function listOf(value: unknown, key: 'files' | 'entries'): unknown[] {
  const list = isRecord(value) ? value[key] : undefined;
  return Array.isArray(list) ? list : [];
}

function readFile(value: unknown): ProjectEnvFile[] {
  if (!isRecord(value)) return [];
  const { group, fileName, mode, entries, updatedAt, importedFrom, writtenTo } = value;
  // A usable file name wins. The mode counts only where the name is missing, empty or no text.
  const name = isText(fileName) ? fileName : legacyModeFileName(mode);
  // The group may be empty, since only its type is checked, and so may the list of entries.
  if (typeof group !== 'string' || name === undefined || !Array.isArray(entries)) return [];
  return [
    {
      group,
      fileName: name,
      updatedAt: numberOf(updatedAt),
      entries: entries.flatMap(readEntry),
      ...(isText(importedFrom) && { importedFrom }),
      ...(isText(writtenTo) && { writtenTo }),
    },
  ];
}

function readEntry(value: unknown): ProjectEnvEntry[] {
  // Both the name and the ref must be there, for an entry without a ref leads to no secret.
  if (!isRecord(value) || !isText(value['name']) || !isText(value['secretRef'])) return [];
  return [{ name: value['name'], secretRef: value['secretRef'], updatedAt: numberOf(value['updatedAt']) }];
}

/** Files once had a run mode in place of a name. */
function legacyModeFileName(mode: unknown): string | undefined {
  // "default" gives the bare file name, and "staging" gives that name with ".staging" behind it. A
  // mode such as "My.Mode" gives undefined, and readFile then drops the file.
  if (mode === 'default') return DEFAULT_ENV_FILE_NAME;
  return typeof mode === 'string' && /^[a-z0-9-]+$/.test(mode) ? `${DEFAULT_ENV_FILE_NAME}.${mode}` : undefined;
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

function numberOf(value: unknown): number {
  return typeof value === 'number' ? value : 0;
}
