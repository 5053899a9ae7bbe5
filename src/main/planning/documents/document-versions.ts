import type { Database } from '../../database/database.ts';
import { markThreadEngineeringEngaged } from './engineering-mark.ts';
import type { FeatureFiles } from './feature-files.ts';

/** What every version of every planning document has. */
export interface VersionedDocument {
  /** Shared by all versions. */
  id: string;
  projectId: string;
  threadId: string;
  /** Counted from 1. */
  version: number;
  /** Of kinds whose table repeats it. */
  status?: string;
  createdAt: number;
  updatedAt: number;
}

export interface DocumentKind<Document extends VersionedDocument> {
  table: string;
  idColumn: string;
  /** The table repeats the status and the time of the last change beside the document. */
  hasStateColumns: boolean;
  /** The Markdown of the version that was written last, for kinds that have such a file. */
  currentFile?: string;
  /** The Markdown of one version. */
  versionFile: (id: string, version: number) => string;
  markdown: (document: Document) => string;
  /** Threads have documents of this kind without engineering stages. */
  isForAnyThread?: boolean;
  /** Brings a stored document into today's form. */
  revive?: (stored: Document) => Document;
}

export interface DocumentWrite<Document extends VersionedDocument> {
  /** The version that gives way to the written one, in its new state. */
  superseded?: Document;
  /** False leaves the Markdown of the current version alone. */
  isCurrent?: boolean;
  /** Writes the thread's workflow row, in the same transaction. */
  workflow?: () => void;
}

/**
 * The stored versions of one kind of planning document, each mirrored as Markdown in the project. What a change writes,
 * rows and workflow together, is stored whole or not at all; the files follow, and are made anew by the next write.
 */
export class DocumentVersions<Document extends VersionedDocument> {
  readonly #database: Database;
  readonly #files: FeatureFiles;
  readonly #kind: DocumentKind<Document>;

  constructor(database: Database, files: FeatureFiles, kind: DocumentKind<Document>) {
    this.#database = database;
    this.#files = files;
    this.#kind = kind;
  }

  get(id: string, version: number): Document | null {
    const { table, idColumn } = this.#kind;
    const row = this.#database.get<{ data: string }>(
      `SELECT data FROM ${table} WHERE ${idColumn} = ? AND version = ?`,
      id,
      version,
    );
    return row ? this.parse(row.data) : null;
  }

  /** Ascending. */
  list(id: string): Document[] {
    const { table, idColumn } = this.#kind;
    return this.#database
      .all<{ data: string }>(`SELECT data FROM ${table} WHERE ${idColumn} = ? ORDER BY version`, id)
      .map(({ data }) => this.parse(data));
  }

  latest(id: string): Document | null {
    const { table, idColumn } = this.#kind;
    const row = this.#database.get<{ data: string }>(
      `SELECT data FROM ${table} WHERE ${idColumn} = ? ORDER BY version DESC LIMIT 1`,
      id,
    );
    return row ? this.parse(row.data) : null;
  }

  /** The document of a row's `data`, for callers that read rows themselves. */
  parse(data: string): Document {
    const stored: Document = JSON.parse(data);
    return this.#kind.revive?.(stored) ?? stored;
  }

  /** Stores a new version, or a stored one in its new state, and answers it. */
  async write(document: Document, options: DocumentWrite<Document> = {}): Promise<Document> {
    const { superseded, isCurrent = true, workflow } = options;
    const { versionFile, currentFile, markdown, isForAnyThread } = this.#kind;
    // A project without a folder is refused before anything is stored.
    const place = this.#files.place(document.projectId, document.threadId);
    this.#database.transaction(() => {
      this.#put(document);
      if (superseded) this.#put(superseded);
      workflow?.();
      if (!isForAnyThread) markThreadEngineeringEngaged(this.#database, document.projectId, document.threadId);
    });
    const text = markdown(document);
    await Promise.all([
      this.#files.mirrorAt(place, versionFile(document.id, document.version), text),
      isCurrent && currentFile && this.#files.mirrorAt(place, currentFile, text),
      superseded && this.#files.mirrorAt(place, versionFile(superseded.id, superseded.version), markdown(superseded)),
    ]);
    return document;
  }

  /** Of the version's Markdown, whether or not it was written. */
  markdownPath(projectId: string, threadId: string, id: string, version: number): Promise<string> {
    return this.#files.absolutePath(projectId, threadId, this.#kind.versionFile(id, version));
  }

  #put(document: Document): void {
    const { table, idColumn, hasStateColumns } = this.#kind;
    const { id, version, projectId, threadId, createdAt, updatedAt, status } = document;
    const row = {
      [idColumn]: id,
      version,
      project_id: projectId,
      thread_id: threadId,
      data: JSON.stringify(document),
      created_at: createdAt,
      ...(hasStateColumns && { status: status ?? null, updated_at: updatedAt }),
    };
    const columns = Object.keys(row);
    this.#database.run(
      `INSERT OR REPLACE INTO ${table} (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})`,
      ...Object.values(row),
    );
  }
}
