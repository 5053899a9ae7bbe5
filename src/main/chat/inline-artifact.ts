/*
 * Builds the assistant messages that show a workspace file in the conversation.
 * `inlineArtifactMessage` checks the requested path, then its type and size, and hands the
 * finished part to `publishedMessage`, which supplies the id and the times. A failed check throws,
 * so no message is made.
 */
import { randomUUID } from 'node:crypto';
import { readFile, realpath, stat } from 'node:fs/promises';
import { basename, extname, relative, resolve } from 'node:path';
import { treeFileAddress } from '../../lib/windows/app-file-address.ts';
import { toPosixPath } from '../../lib/path-text.ts';
import { previewTypeForPath } from '../../lib/previews/preview-types.ts';
import { INLINE_ARTIFACT_ID_PREFIX } from '../../lib/types/agent-message.ts';
import type { AgentMessage, AgentPart } from '../../lib/types/agent-message.ts';
import { validateBoundedString } from '../../lib/validation.ts';
import { isInside } from '../base/contained-path.ts';

const MAX_PATH_LENGTH = 4_096;
const MAX_DOCUMENT_BYTES = 64_000;
/**
 * These go into the message as text. SVG is listed here and so never takes the media path,
 * although it is an image.
 */
const DOCUMENT_LANGUAGES = new Map([
  ['.svg', 'svg'],
  ['.html', 'html'],
  ['.htm', 'html'],
]);

export interface RenderContext {
  /** The thread's workspace. */
  root: string;
  projectId: string;
  threadId: string;
  /** Whose folder the workspace is, in a project. */
  scopeBucketId?: string;
}

/** A message of the app's own, which shows an agent's work in its conversation. */
export function publishedMessage(
  partsOf: (messageID: string) => AgentPart[],
  name: string = randomUUID(),
): AgentMessage {
  // Made before the parts, because each of them carries the id of its message.
  const id = `${INLINE_ARTIFACT_ID_PREFIX}${name}`;
  const now = Date.now();
  return {
    id,
    role: 'assistant',
    inlineArtifact: true,
    origin: 'orchestrator',
    visibility: 'conversation',
    parts: partsOf(id),
    createdAt: now,
    completedAt: now,
  };
}

/** Media stays in its file; HTML and SVG become a fenced block that the page draws. */
export async function inlineArtifactMessage(
  request: { path?: unknown },
  { root, ...place }: RenderContext,
): Promise<AgentMessage> {
  const named = validateBoundedString(request.path, 'path', 1, MAX_PATH_LENGTH);
  // Links are resolved on both sides before comparing: a link that leads out of the workspace is
  // refused, while a workspace reached through a link still works. A missing file rejects here.
  const [workspace, file] = await Promise.all([realpath(root), realpath(resolve(root, named))]);
  if (!isInside(workspace, file)) throw new Error('Artifact path must be inside this thread workspace');
  const language = DOCUMENT_LANGUAGES.get(extname(file).toLowerCase());
  const media = language ? null : previewTypeForPath(file);
  if (!language && (!media || media.kind === 'document'))
    throw new Error('Unsupported artifact format; use HTML, SVG, an image, audio or video');
  const info = await stat(file);
  if (!info.isFile() || info.size === 0) throw new Error('Artifact must be a nonempty file');

  if (media) {
    if (info.size > media.maxBytes) throw new Error('Artifact exceeds the file preview size limit');
    const path = toPosixPath(relative(workspace, file));
    // The file's time in whole milliseconds is part of the address, so a rewritten file gets a new
    // one.
    const url = treeFileAddress({ ...place, path, version: Math.floor(info.mtimeMs) });
    return publishedMessage((messageID) => [
      { type: 'file', id: `${messageID}-media`, messageID, mime: media.mime, filename: basename(file), url },
    ]);
  }
  if (info.size >= MAX_DOCUMENT_BYTES) throw new Error('HTML/SVG artifacts must be smaller than 64000 bytes');
  const bytes = await readFile(file);
  // The file may have grown since `stat`, so the bytes really read are measured again.
  if (bytes.length >= MAX_DOCUMENT_BYTES) throw new Error('HTML/SVG artifact exceeds the size limit');
  const content = bytes.toString('utf8');
  // One tilde longer than the longest run in the content, and at least three, so the content can't
  // close its own block: a run of four gives five, none gives three.
  const fence = '~'.repeat((content.match(/~+/g) ?? []).reduce((most, run) => Math.max(most, run.length + 1), 3));
  const text = `${fence}artifact-${language}\n${content}\n${fence}`;
  return publishedMessage((messageID) => [
    { type: 'text', id: `${messageID}-preview`, messageID, phase: 'final_answer', text },
  ]);
}
