/*
 * Builds the line of JSON that hands a user message and its attachments to the program. An
 * attachment becomes one block: a picture or PDF as a URL or base64, a text as a document,
 * anything else as words that refer to the file. Inline texts share one allowance of characters,
 * and a text that no longer fits is staged below the project folder and referred to instead.
 */
import { join } from 'node:path';
import { decodeText } from '../../../lib/formats/decode-text.ts';
import type { PromptAttachment } from '../../../lib/types/driver.ts';
import {
  attachmentBytes,
  attachmentLabel,
  attachmentReference,
  baseType,
  isPictureForModels,
  isRemoteAttachment,
} from '../attachment-reference.ts';
import { materializeAttachment } from '../attachment-staging.ts';
import { isTextBeyondPrompt, MAX_TEXT_IN_PROMPT } from '../attachment-text.ts';

/** Text beyond the `text/` family. */
const CLAUDE_TEXT_MIMES = new Set([
  'application/json',
  'application/ld+json',
  'application/xml',
  'application/javascript',
  'application/x-javascript',
  'application/typescript',
  'application/x-sh',
  'application/yaml',
  'application/x-yaml',
  'application/toml',
  'application/sql',
  'application/graphql',
  'image/svg+xml',
]);

type ContentBlock =
  | { type: 'text'; text: string }
  | { type: 'image'; source: BlockSource }
  | { type: 'document'; source: BlockSource; title: string };
type BlockSource =
  | { type: 'url'; url: string }
  | { type: 'base64'; media_type: string; data: string }
  | { type: 'text'; media_type: 'text/plain'; data: string };

export interface ClaudeInputOptions {
  /** `now` breaks off what a running turn is at. Without it the message is read behind the next step. */
  priority?: 'now';
  /** The program names the message by it when it reports that the message was taken up. */
  uuid?: string;
}

/** A user message as one line of the program's input. */
export async function claudeStreamInput(
  projectPath: string,
  text: string,
  attachments: readonly PromptAttachment[],
  { priority, uuid }: ClaudeInputOptions = {},
): Promise<string> {
  // Without attachments the content stays a plain string; otherwise it is a list of blocks.
  const content = attachments.length === 0 ? text : await claudeInputBlocks(projectPath, text, attachments);
  const message = {
    type: 'user',
    message: { role: 'user', content },
    parent_tool_use_id: null,
    ...(priority && { priority }),
    ...(uuid && { uuid }),
  };
  // JSON escapes the line breaks within the text, so the one added here is the only one and ends
  // the message.
  return `${JSON.stringify(message)}\n`;
}

async function claudeInputBlocks(
  projectPath: string,
  text: string,
  attachments: readonly PromptAttachment[],
): Promise<ContentBlock[]> {
  const words = { type: 'text', text } as const;
  const files: ContentBlock[] = [];
  let room = MAX_TEXT_IN_PROMPT;
  for (const attachment of attachments) {
    const block = await attachmentBlock(attachment);
    // Only inline text uses up room. Pictures, PDFs and references count as 0 and so fit even when
    // nothing is left.
    const size = block.type === 'document' && block.source.type === 'text' ? block.source.data.length : 0;
    // A text that does not fit leaves the room as it is, so a later, shorter one can still go in.
    // With room for 100, texts of 60, 50 and 40 characters give inline, reference, inline.
    if (size <= room) {
      room -= size;
      files.push(block);
    } else {
      const file = await materializeAttachment(attachment, join(projectPath, '.tdl/tmp/staged'));
      files.push({ type: 'text', text: await attachmentReference(file) });
    }
  }
  // The program looks for a command in the last block alone.
  return text.startsWith('/') ? [...files, words] : [words, ...files];
}

async function attachmentBlock(attachment: PromptAttachment): Promise<ContentBlock> {
  const mime = baseType(attachment.mime);
  const title = attachmentLabel(attachment);
  if (isPictureForModels(attachment)) return { type: 'image', source: await binarySource(attachment, mime) };
  if (mime === 'application/pdf') return { type: 'document', source: await binarySource(attachment, mime), title };
  if (mime.startsWith('text/') || CLAUDE_TEXT_MIMES.has(mime)) {
    // This fails the whole message, since no line is built once one attachment throws.
    if (isRemoteAttachment(attachment)) throw new Error(`Claude cannot attach remote text files directly: ${title}`);
    // A text that is too long by itself becomes a reference here and takes no room from the
    // others.
    if (await isTextBeyondPrompt(attachment)) return { type: 'text', text: await attachmentReference(attachment) };
    const data = decodeText(await attachmentBytes(attachment));
    return { type: 'document', source: { type: 'text', media_type: 'text/plain', data }, title };
  }
  return { type: 'text', text: await attachmentReference(attachment) };
}

async function binarySource(attachment: PromptAttachment, mime: string): Promise<BlockSource> {
  // A remote file is passed on by its address, and its bytes are not fetched here.
  if (isRemoteAttachment(attachment)) return { type: 'url', url: attachment.url };
  return { type: 'base64', media_type: mime, data: (await attachmentBytes(attachment)).toString('base64') };
}
