import { isRecord, type UnknownRecord } from '../../lib/validation.ts';
import { documentKey } from './document-key.ts';
import type { Selection } from './language-sessions.ts';
import type { Session } from './session.ts';

/** A server that holds the document, and why it was chosen. */
export interface Entry extends Selection {
  session: Session;
}

/** A document as one request sees it. */
export interface OpenDocument {
  uri: string;
  text: string;
  entries: readonly Entry[];
}

/** Gives a server the editor's text, whole; the one that it has already is not sent again. */
export function syncDocument(session: Session, uri: string, languageId: string, text: string): void {
  const known = session.documents.get(uri);
  if (known?.text === text) return;
  const version = (known?.version ?? 0) + 1;
  session.documents.set(uri, { text, version });
  session.diagnosed.delete(documentKey(uri));
  if (!known) {
    session.notify('textDocument/didOpen', { textDocument: { uri, languageId, version, text } });
    return;
  }
  const kind = syncKind(session.capabilities);
  if (kind === 0) return;
  const change = kind === 2 ? { range: { start: { line: 0, character: 0 }, end: endOf(known.text) }, text } : { text };
  session.notify('textDocument/didChange', { textDocument: { uri, version }, contentChanges: [change] });
}

/** Whoever offers one of these; `completionProvider`, for one. */
export const providersOf = (entries: readonly Entry[], capability: string): Entry[] =>
  entries.filter(({ session }) => offers(session.capabilities, capability));

/** It is declared as `true` or with its options. */
export const offers = (capabilities: UnknownRecord, capability: string): boolean => Boolean(capabilities[capability]);

function syncKind({ textDocumentSync }: UnknownRecord): unknown {
  return isRecord(textDocumentSync) ? textDocumentSync['change'] : textDocumentSync;
}

function endOf(text: string): { line: number; character: number } {
  const lastStart = text.lastIndexOf('\n') + 1;
  let line = 0;
  for (let at = text.indexOf('\n'); at !== -1; at = text.indexOf('\n', at + 1)) line += 1;
  return { line, character: text.length - lastStart };
}
