/*
 * Sorts attachments into document kinds by their declared type and, failing that, by the extension
 * of their name. One table serves both directions: from an attachment to its kind, and from an
 * extension to a MIME type. The kind found here picks the reader in the extraction code, and the
 * label made here goes into log lines and into the text a prompt carries.
 */
import type { PromptAttachment } from '../../lib/types/driver.ts';
import { attachmentLabel } from './attachment-reference.ts';

/** Which attachments are documents, without loading what reads them. */

export type DocumentKind = 'docx' | 'doc' | 'odt' | 'pptx' | 'xlsx' | 'xls' | 'ods' | 'csv';

/**
 * csv stands twice, for commas and for tabs, so the kind alone does not tell the separator;
 * extensionIsTsv does.
 */
const KINDS: readonly { kind: DocumentKind; mime: string; extension: string }[] = [
  { kind: 'docx', mime: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document', extension: 'docx' },
  { kind: 'doc', mime: 'application/msword', extension: 'doc' },
  { kind: 'odt', mime: 'application/vnd.oasis.opendocument.text', extension: 'odt' },
  {
    kind: 'pptx',
    mime: 'application/vnd.openxmlformats-officedocument.presentationml.presentation',
    extension: 'pptx',
  },
  { kind: 'xlsx', mime: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet', extension: 'xlsx' },
  { kind: 'xls', mime: 'application/vnd.ms-excel', extension: 'xls' },
  { kind: 'ods', mime: 'application/vnd.oasis.opendocument.spreadsheet', extension: 'ods' },
  { kind: 'csv', mime: 'text/csv', extension: 'csv' },
  { kind: 'csv', mime: 'text/tab-separated-values', extension: 'tsv' },
];

export function documentKind(attachment: PromptAttachment): DocumentKind | undefined {
  const mime = attachment.mime.toLowerCase().split(';', 1)[0]?.trim();
  const extension = documentExtension(attachment);
  // The whole table is searched by type before the extension counts: text/csv named a.docx is a
  // csv. A general type such as application/octet-stream matches no row and leaves the choice to
  // the name.
  return (KINDS.find((known) => known.mime === mime) ?? KINDS.find((known) => known.extension === extension))?.kind;
}

export function isDocumentAttachment(attachment: PromptAttachment): boolean {
  return documentKind(attachment) !== undefined;
}

export function extensionIsTsv(attachment: PromptAttachment): boolean {
  return documentExtension(attachment) === 'tsv';
}

/** For an extension in lower case, without its dot. */
export function documentMimeForExtension(extension: string): string | undefined {
  return KINDS.find((known) => known.extension === extension)?.mime;
}

/** On one line. */
export function documentAttachmentLabel(attachment: PromptAttachment): string {
  return attachmentLabel(attachment).replace(/[\r\n]+/g, ' ');
}

/** What a prompt carries in the attachment's stead. */
export function formatDocumentAsText(attachment: PromptAttachment, content: string): string {
  const label = documentAttachmentLabel(attachment);
  return [
    `Attached document ${label} (extracted text):`,
    `--- BEGIN DOCUMENT ${label} ---`,
    content,
    `--- END DOCUMENT ${label} ---`,
  ].join('\n\n');
}

function documentExtension({ filename, url }: PromptAttachment): string {
  const name = (filename || url).split(/[?#]/, 1)[0] ?? '';
  // A slash behind the last dot stays in, so folder.csv/read gives csv/read, which matches no row.
  return name.slice(name.lastIndexOf('.') + 1).toLowerCase();
}
