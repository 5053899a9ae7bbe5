import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { requireVersion, validateEntityId } from '../../../lib/validation.ts';
import { replaceFile } from '../../base/replace-file.ts';
import type { Core } from '../../core/core.ts';
import { threadIds } from '../../ipc/validation/fields.ts';

/** What the channels of every kind of document are served with. */
export interface DocumentChannels {
  ipc: Pick<Core['ipc'], 'handle'>;
  /** In the editor that the user prefers. */
  openInEditor: (path: string) => Promise<void>;
}

export type DocumentRef = [projectId: string, threadId: string, id: string];
export type VersionRef = [...DocumentRef, version: number];

/** Checks what names a document of a thread; the label is that of its id. */
export function documentRef(projectId: unknown, threadId: unknown, id: unknown, label: string): DocumentRef {
  return [...threadIds(projectId, threadId), validateEntityId(id, label)];
}

export function versionRef(
  projectId: unknown,
  threadId: unknown,
  id: unknown,
  version: unknown,
  label: string,
): VersionRef {
  return [...documentRef(projectId, threadId, id, label), requireVersion(version)];
}

/** Writes a document's Markdown anew before somebody looks at the file, and answers its path. */
export async function writeMarkdownFile(path: string, markdown: string): Promise<string> {
  await mkdir(dirname(path), { recursive: true });
  await replaceFile(path, markdown);
  return path;
}
