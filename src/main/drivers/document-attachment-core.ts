import { open, readFile, stat } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { decodeText } from '../../lib/formats/decode-text.ts';
import { parseDataUrl } from '../../lib/formats/image-bytes.ts';
import type { PromptAttachment } from '../../lib/types/driver.ts';
import { Logger } from '../base/logger.ts';
import { isZip, readZip, ZipError } from '../base/zip.ts';
import type { ZipArchive } from '../base/zip.ts';
import { isRemoteAttachment } from './attachment-reference.ts';
import { documentAttachmentLabel, documentKind, extensionIsTsv } from './document-attachment-meta.ts';
import type { DocumentKind } from './document-attachment-meta.ts';
import { CompoundFile, isCompoundFile } from './documents/compound-file.ts';
import { blocksToHtml, blocksToText } from './documents/document-blocks.ts';
import type { DocumentBlock } from './documents/document-blocks.ts';
import {
  CUT_NOTE,
  MAX_ARCHIVE_BYTES,
  MAX_DOCUMENT_BYTES,
  MAX_EXTRACTED_CHARACTERS,
  MAX_PREVIEW_CHARACTERS,
} from './documents/document-limits.ts';
import { readExcelWorkbook } from './documents/excel-workbook.ts';
import { readLegacyExcelWorkbook } from './documents/legacy-excel.ts';
import { readLegacyWordBlocks } from './documents/legacy-word.ts';
import { readOpenDocumentBlocks, readOpenDocumentSheets } from './documents/open-document.ts';
import { readWordBlocks } from './documents/word-document.ts';
import { readDelimitedText, workbookToHtml, workbookToText } from './documents/workbook.ts';
import type { Workbook } from './documents/workbook.ts';
import { pptxDeckToHtml, pptxDeckToText, readPptxDeck } from './presentation-attachment.ts';

/** A document in the two forms it is used in. Made on demand: one of them is all that is asked for. */
interface ReadableDocument {
  toText(): string | undefined;
  toHtml(): string;
}

/** The text of a document; nothing when it can't be read, so that the caller sends the file instead. */
export async function readDocumentText(attachment: PromptAttachment): Promise<string | undefined> {
  const text = await convert(attachment, 'extract', (document) => document.toText());
  if (text === undefined || text.length <= MAX_EXTRACTED_CHARACTERS) return text;
  const omitted = (text.length - MAX_EXTRACTED_CHARACTERS).toLocaleString('en-US');
  return `${text.slice(0, MAX_EXTRACTED_CHARACTERS)}\n\n[Document truncated: ${omitted} additional characters omitted.]`;
}

/** Markup for a page that isolates it; nothing when there is none to show. */
export async function readDocumentPreviewHtml(attachment: PromptAttachment): Promise<string | undefined> {
  const html = await convert(attachment, 'render', (document) => document.toHtml());
  if (html === undefined || html.length <= MAX_PREVIEW_CHARACTERS) return html;
  // Browsers close what a cut leaves open. Behind it, a note would end up inside.
  const beginning = html.slice(0, html.lastIndexOf('<', MAX_PREVIEW_CHARACTERS));
  return beginning.startsWith(CUT_NOTE) ? beginning : `${CUT_NOTE}\n${beginning}`;
}

async function convert(
  attachment: PromptAttachment,
  action: 'extract' | 'render',
  write: (document: ReadableDocument) => string | undefined,
): Promise<string | undefined> {
  try {
    const document = await openDocument(attachment, action === 'render');
    return (document && write(document)?.trim()) || undefined;
  } catch (error) {
    // A damaged or oversized archive is a file like any other.
    if (!(error instanceof ZipError))
      Logger.error(`Failed to ${action} document ${documentAttachmentLabel(attachment)}:`, error);
    return undefined;
  }
}

async function openDocument(attachment: PromptAttachment, isShown: boolean): Promise<ReadableDocument | undefined> {
  const kind = documentKind(attachment);
  // The first rows of a table are all that is shown, however long it is. An agent gets a long one as a file.
  const bytes = kind && (await documentAttachmentBytes(attachment, isShown && kind === 'csv'));
  if (!bytes) return undefined;
  if (kind === 'csv')
    return openWorkbook(readDelimitedText(decodeText(bytes), extensionIsTsv(attachment) ? '\t' : undefined));
  // Programs open a file by what it holds, so that many have the extension of another form.
  if (isCompoundFile(bytes)) return openLegacyDocument(kind, new CompoundFile(bytes));
  if (!isZip(bytes)) return undefined;
  const archive = readZip(bytes, { maxEntryBytes: MAX_DOCUMENT_BYTES, maxBytes: MAX_ARCHIVE_BYTES });
  switch (kind) {
    case 'docx':
    case 'doc':
      return openBlocks(readWordBlocks(archive));
    case 'odt':
      return openBlocks(readOpenDocumentBlocks(archive));
    case 'xlsx':
    case 'xls':
      return openWorkbook(readExcelWorkbook(archive));
    case 'ods':
      return openWorkbook(readOpenDocumentSheets(archive));
    case 'pptx':
      return openDeck(archive);
  }
}

function openLegacyDocument(kind: DocumentKind, file: CompoundFile): ReadableDocument | undefined {
  switch (kind) {
    case 'doc':
    case 'docx':
      return openBlocks(readLegacyWordBlocks(file));
    case 'xls':
    case 'xlsx':
      return openWorkbook(readLegacyExcelWorkbook(file));
    default:
      return undefined;
  }
}

function openBlocks(blocks: readonly DocumentBlock[] | undefined): ReadableDocument | undefined {
  return blocks && { toText: () => blocksToText(blocks), toHtml: () => blocksToHtml(blocks) };
}

function openWorkbook(workbook: Workbook | undefined): ReadableDocument | undefined {
  return workbook && { toText: () => workbookToText(workbook), toHtml: () => workbookToHtml(workbook) };
}

function openDeck(archive: ZipArchive): ReadableDocument | undefined {
  const deck = readPptxDeck(archive);
  return deck && { toText: () => pptxDeckToText(deck), toHtml: () => pptxDeckToHtml(deck) };
}

/** Nothing for what is too large, missing or on the web: documents are never fetched. */
async function documentAttachmentBytes(attachment: PromptAttachment, canBeCut: boolean): Promise<Buffer | undefined> {
  const { url } = attachment;
  if (isRemoteAttachment(attachment)) return undefined;
  const data = parseDataUrl(url);
  if (data) {
    // Three bytes take four characters, or three each.
    if (data.payload.length > (data.isBase64 ? Math.ceil(MAX_DOCUMENT_BYTES / 3) * 4 : MAX_DOCUMENT_BYTES * 3))
      return undefined;
    const bytes = data.isBase64 ? Buffer.from(data.payload, 'base64') : Buffer.from(decodeURIComponent(data.payload));
    return bytes.length > 0 && bytes.length <= MAX_DOCUMENT_BYTES ? bytes : undefined;
  }
  const path = /^file:/i.test(url) ? fileURLToPath(url) : url;
  const info = await stat(path).catch(() => undefined);
  if (!info?.isFile()) return undefined;
  if (info.size <= MAX_DOCUMENT_BYTES) return readFile(path);
  if (!canBeCut) return undefined;
  await using file = await open(path);
  const { buffer, bytesRead } = await file.read(Buffer.alloc(MAX_DOCUMENT_BYTES));
  return buffer.subarray(0, bytesRead);
}
