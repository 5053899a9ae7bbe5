import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { requireString, requireVersion, validateEntityId } from '../../../lib/validation.ts';
import { isUnderWay } from '../../../lib/workspace/thread-status.ts';
import { replaceFile } from '../../base/replace-file.ts';
import type { Core } from '../../core/core.ts';
import { threadIds } from '../../ipc/validation/fields.ts';
import type { ThreadManager } from '../../threads/thread-manager.ts';

/** What the channels of every kind of document are served with. */
export interface DocumentChannels {
  ipc: Pick<Core['ipc'], 'handle'>;
  /** In the editor that the user prefers. */
  openInEditor: (path: string) => Promise<void>;
}

export type DocumentRef = [projectId: string, threadId: string, id: string];
export type VersionRef = [...DocumentRef, version: number];

interface VersionedDocuments<Document> {
  getVersion(...ref: VersionRef): Document | null;
  listVersions(...ref: DocumentRef): Document[];
  markdownPath(...ref: VersionRef): Promise<string>;
  updateAnnotation(...remark: [...VersionRef, annotationId: string, body: string]): Promise<Document>;
  resolveAnnotation(...remark: [...VersionRef, annotationId: string]): Promise<Document>;
}

/** The handlers that are the same for every kind of document; `title` names the kind, `remark` an annotation's text. */
export function versionHandlers<Document>(documents: VersionedDocuments<Document>, title: string, remark: string) {
  const documentRef = (project: unknown, thread: unknown, id: unknown): DocumentRef => [
    ...threadIds(project, thread),
    validateEntityId(id, `${title} ID`),
  ];
  const versionRef = (...[project, thread, id, version]: unknown[]): VersionRef => [
    ...documentRef(project, thread, id),
    requireVersion(version),
  ];
  const findVersion = (...ref: VersionRef): Document => {
    const document = documents.getVersion(...ref);
    if (!document) throw new Error(`${title} version not found`);
    return document;
  };
  return {
    documentRef,
    versionRef,
    findVersion,
    /** Brings the version's file up to date and answers its path. */
    writeFile: async (markdown: (document: Document) => string, ...address: unknown[]): Promise<string> => {
      const ref = versionRef(...address);
      const text = markdown(findVersion(...ref));
      return writeMarkdownFile(await documents.markdownPath(...ref), text);
    },
    listVersions: (_event: unknown, ...address: [project: unknown, thread: unknown, id: unknown]) =>
      documents.listVersions(...documentRef(...address)),
    updateAnnotation: (_event: unknown, ...[project, thread, id, version, annotation, body]: unknown[]) =>
      documents.updateAnnotation(
        ...versionRef(project, thread, id, version),
        validateEntityId(annotation, 'Annotation ID'),
        requireString(body, remark),
      ),
    resolveAnnotation: (_event: unknown, ...[project, thread, id, version, annotation]: unknown[]) =>
      documents.resolveAnnotation(
        ...versionRef(project, thread, id, version),
        validateEntityId(annotation, 'Annotation ID'),
      ),
  };
}

/** The handlers that show a document's file. `write` brings the file up to date first and answers its path. */
export function fileHandlers<Shown extends unknown[]>(
  openInEditor: DocumentChannels['openInEditor'],
  write: (...shown: Shown) => Promise<string>,
) {
  return {
    openInEditor: async (_event: unknown, ...shown: Shown): Promise<string> => {
      const path = await write(...shown);
      await openInEditor(path);
      return path;
    },
    revealInFiles: (_event: unknown, ...shown: Shown): Promise<string> => write(...shown),
  };
}

/** What comes of an approved document is the user's next decision, also where no run has led to it. */
export async function awaitDecision(
  threads: Pick<ThreadManager, 'getThread' | 'setStatus'>,
  { projectId, threadId }: { projectId: string; threadId: string },
): Promise<void> {
  const thread = await threads.getThread(projectId, threadId);
  // Its workers, or others that it set to work, go on.
  if (!thread || thread.waitsFor || thread.status === 'spec' || isUnderWay(thread.status)) return;
  await threads.setStatus(projectId, threadId, 'spec', { read: true });
}

/** Answers the path. */
export async function writeMarkdownFile(path: string, markdown: string): Promise<string> {
  await mkdir(dirname(path), { recursive: true });
  await replaceFile(path, markdown);
  return path;
}
