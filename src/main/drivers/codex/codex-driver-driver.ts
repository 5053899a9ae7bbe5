/*
 * Translates between the app's prompts and results and Codex's. On the way in, attachments are
 * sorted into pictures and text, and files that came as bytes are written to a folder of the
 * session so that Codex can open them. On the way out, parsed messages and events are applied to
 * the session record and then emitted. The unit holds no state of its own; sessions and storage
 * come from the base.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { parseDataUrl } from '../../../lib/formats/image-bytes.ts';
import type { CliParseResult, PromptAttachment } from '../../../lib/types/driver.ts';
import { attachmentBytes, attachmentLabel, attachmentReference, isRemoteAttachment } from '../attachment-reference.ts';
import { formatSvgAsText, isSvgAttachment, readSvgAttachmentText } from '../attachment-text.ts';
import type { CliSessionRecord } from '../cli-session.ts';
import { localAttachmentPath } from './codex-prompts.ts';
import type { ActiveAppServerTurn } from './codex-app-server.ts';
import type { CodexBaseHost } from './codex-base-host.ts';
import { atTheirPlaces } from './codex-stream-fold.ts';

export type CodexInputItem =
  | { type: 'text'; text: string; text_elements: [] }
  | { type: 'image'; url: string }
  | { type: 'localImage'; path: string };

export function textInput(text: string): CodexInputItem {
  return { type: 'text', text, text_elements: [] };
}

/** What goes into a turn and what comes out of it. */
export class CodexDriverDriver {
  readonly #base: CodexBaseHost;

  constructor(base: CodexBaseHost) {
    this.#base = base;
  }

  async codexInput(
    text: string,
    attachments: readonly PromptAttachment[],
    sessionId: string,
  ): Promise<CodexInputItem[]> {
    const { texts, images } = await this.sortAttachments(attachments, sessionId);
    // One text item comes first, with attachment words before the user's text and blank lines
    // between; empty parts are skipped. Two references and the text `Hi` give three paragraphs.
    // With no text at all the item is still there, but empty.
    return [textInput([...texts, text].filter(Boolean).join('\n\n')), ...(await Promise.all(images.map(imageInput)))];
  }

  /** The pictures, and the words that stand for everything else: drawings as they are, files by their place. */
  async sortAttachments(
    attachments: readonly PromptAttachment[],
    sessionId: string,
  ): Promise<{ texts: string[]; images: PromptAttachment[] }> {
    const drawings: string[] = [];
    const references: string[] = [];
    const images: PromptAttachment[] = [];
    for (const attachment of attachments) {
      // Markup that could be read makes the attachment text. An SVG without readable markup is
      // kept out of the pictures below and becomes a file reference.
      const markup = await readSvgAttachmentText(attachment);
      if (markup !== undefined) drawings.push(formatSvgAsText(attachment, markup));
      else if (isImage(attachment) && !isSvgAttachment(attachment)) images.push(attachment);
      else references.push(await attachmentReference(await this.localAttachment(attachment, sessionId)));
    }
    // Drawings come before references, whatever their order in the prompt; within each group the
    // order is kept.
    return { texts: [...drawings, ...references], images };
  }

  /** Codex reads files from disk, so a file that came as bytes is put there until its session is deleted. */
  async localAttachment(attachment: PromptAttachment, sessionId: string): Promise<PromptAttachment> {
    const { url, filename } = attachment;
    // Only data URLs carry their bytes with them. Any other attachment is returned unchanged, and
    // nothing is written.
    if (!parseDataUrl(url)) return attachment;
    const folder = this.#base.storage.resolve(inputsFolder(sessionId));
    // The random name keeps two files of the same name apart and keeps the user's file name out of
    // the path, save for its extension.
    const path = join(folder, `${randomUUID()}${extname(filename ?? '')}`);
    // Folder and file are created for the owner alone, since attachments may be private.
    // `recursive` also makes an existing folder no error.
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await writeFile(path, await attachmentBytes(attachment), { mode: 0o600 });
    // The label is taken from the original attachment, because the new path would show just the
    // random name.
    return { ...attachment, url: path, filename: attachmentLabel(attachment) };
  }

  applyCodexResult(active: ActiveAppServerTurn, result: CliParseResult): void {
    this.applyToSession(active.session, result);
  }

  /** Into the transcript first, then out to the engine. */
  applyToSession(session: CliSessionRecord, { messages = [], events = [] }: CliParseResult): void {
    // Messages go in before the events, so an event about a message can find it in the session.
    // `atTheirPlaces` works from the session as it is before the merge.
    this.#base.mergeMessages(session, atTheirPlaces(session, messages));
    for (const event of events) {
      this.#base.applyEventToSession(session, event);
      this.#base.emit(event);
    }
    session.updatedAt = Date.now();
  }
}

/**
 * Relative to the driver's storage. Anything that cleans up after a session must build the path
 * here too, or the written files are missed.
 */
export function inputsFolder(sessionId: string): string {
  return `drivers/codex/inputs/${sessionId}`;
}

function isImage({ mime }: PromptAttachment): boolean {
  return mime.toLowerCase().startsWith('image/');
}

/**
 * Pictures held in a data URL or on a remote address are passed as they are; others are given as a
 * path on disk.
 */
async function imageInput(attachment: PromptAttachment): Promise<CodexInputItem> {
  const { url } = attachment;
  return parseDataUrl(url) || isRemoteAttachment(attachment)
    ? { type: 'image', url }
    : { type: 'localImage', path: await localAttachmentPath(attachment) };
}
