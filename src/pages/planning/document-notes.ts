/*
 * Carries remarks between their stored form and the margin beside a document. `notesOf` turns
 * stored annotations into notes to draw; `notingWith` gives the actions that write new ones back
 * through `PlanWork`. Both place quotes against `file`, the exported text, so it has to be the
 * text that the offsets were measured in.
 */
import type { DocumentAnnotation, DocumentAnnotationInput } from '../../lib/types/planning/document.ts';
import type { DocumentNote, NoteActions } from '../ui/patterns/margin-notes.tsx';
import { nthOfQuote, placeOfQuote } from '../ui/patterns/quotes.ts';
import type { NotedKind, PlanWork } from './plan-work.ts';

/** Of whoever sits here. */
const AUTHOR = 'user';

/** `file` is the document as it is exported, in which each remark has its place. */
export function notesOf(annotations: readonly DocumentAnnotation[], file: string): DocumentNote[] {
  // An absent or empty quote leaves the `quote` key out altogether, and the note then belongs to
  // its part as a whole.
  return annotations.map(({ id, section, quote, startOffset, body, author, createdAt, resolvedAt }) => ({
    id,
    part: section,
    ...(quote && { quote: { text: quote, nth: nthOfQuote(file, quote, startOffset) } }),
    body,
    by: author === AUTHOR ? 'You' : author,
    createdAt,
    resolvedAt,
  }));
}

interface Noted<Section extends string> {
  kind: NotedKind;
  document: { id: string; version: number };
  /** The document as it is exported. */
  file: string;
  isSection: (part: string) => part is Section;
  add: (input: DocumentAnnotationInput<Section>) => Promise<unknown>;
}

export function notingWith<Section extends string>(
  work: PlanWork,
  { kind, document, file, isSection, add }: Noted<Section>,
): NoteActions {
  return {
    document: work.typedFor(document),
    add: async (part, body, quote) => {
      // A part that is no section of this document answers `false` before anything is sent.
      if (!isSection(part)) return false;
      const about = quote && { quote: quote.text, ...placeOfQuote(file, quote) };
      // Only `undefined` counts as not added; even a `null` from `work.do` would count as added.
      return (await work.do(() => add({ section: part, body, author: AUTHOR, ...about }))) !== undefined;
    },
    change: (id, body) => work.changeNote(kind, document, id, body),
    resolve: (id) => work.resolveNote(kind, document, id),
  };
}
