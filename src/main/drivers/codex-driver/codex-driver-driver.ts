/*
 * Translates between the app and Codex for one turn. On the way in, the prompt and its attachments
 * become a single text item followed by image items, with files written to storage where Codex
 * needs a path. On the way out, results are put into the session and their events are passed on
 * through the base host.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { parseDataUrl } from '../../../lib/image-bytes.ts';
import type { CliParseResult, PromptAttachment } from '../../../lib/types/driver.ts';
import { attachmentBytes, attachmentLabel, attachmentReference, isRemoteAttachment } from '../attachment-reference.ts';
import { inlineSvgAttachments, isSvgAttachment } from '../attachment-text.ts';
import type { CliSessionRecord } from '../cli-session.ts';
import { localAttachmentPath } from '../codex/codex-prompts.ts';
import type { ActiveAppServerTurn } from './codex-app-server.ts';
import type { CodexBaseHost } from './codex-base-host.ts';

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

  async codexInput(text: string, attachments: readonly PromptAttachment[], sessionId: string): Promise<CodexInputItem[]> {
    const images: CodexInputItem[] = [];
    const references: string[] = [];
    // SVGs are put into the text further down; their usual type, `image/svg+xml`, would otherwise
    // pass `isImage` and send them as pictures.
    for (const attachment of attachments.filter((each) => !isSvgAttachment(each))) {
      if (!isImage(attachment)) references.push(await attachmentReference(await this.localAttachment(attachment, sessionId)));
      else if (parseDataUrl(attachment.url) || isRemoteAttachment(attachment)) images.push({ type: 'image', url: attachment.url });
      else images.push({ type: 'localImage', path: await localAttachmentPath(attachment) });
    }
    // Empty pieces are dropped, so they leave no stray blank lines. A text file, a PNG and the
    // prompt "Look" give one text item, the file's reference above "Look", and then one image.
    const pieces = [await inlineSvgAttachments(attachments), ...references, text];
    return [textInput(pieces.filter(Boolean).join('\n\n')), ...images];
  }

  /** Codex reads files from disk, so a file that came as bytes is put there until its session is deleted. */
  async localAttachment(attachment: PromptAttachment, sessionId: string): Promise<PromptAttachment> {
    const { url, filename } = attachment;
    // Whatever is not a data URL needs no copy and is handed back unchanged.
    if (!parseDataUrl(url)) return attachment;
    const folder = this.#base.storage.resolve(inputsFolder(sessionId));
    // The random name keeps two attachments called `report.pdf` apart, while the extension still
    // tells the type.
    const path = join(folder, `${randomUUID()}${extname(filename ?? '')}`);
    // Folder and file are open to their owner alone; the mode applies only to folders created
    // here.
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await writeFile(path, await attachmentBytes(attachment), { mode: 0o600 });
    // The label is taken from the original attachment, because the path now ends in a random name.
    return { ...attachment, url: path, filename: attachmentLabel(attachment) };
  }

  applyCodexResult(active: ActiveAppServerTurn, result: CliParseResult): void {
    this.applyToSession(active.session, result);
  }

  /** Into the transcript first, then out to the engine. */
  applyToSession(session: CliSessionRecord, { messages, events = [] }: CliParseResult): void {
    if (messages) this.#base.mergeMessages(session, messages);
    for (const event of events) {
      // The session is changed before the event goes out, so a listener that looks at it finds the
      // event already applied.
      this.#base.applyEventToSession(session, event);
      this.#base.emit(event);
    }
    session.updatedAt = Date.now();
  }
}

export function inputsFolder(sessionId: string): string {
  return `drivers/codex/inputs/${sessionId}`;
}

export function isImage({ mime }: PromptAttachment): boolean {
  return mime.toLowerCase().startsWith('image/');
}
