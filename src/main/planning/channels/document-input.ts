/*
 * Turns values of unknown shape into typed annotation and authorship inputs for Brainstorms, audit
 * reports and PRDs. Each validator first asserts that it has a record and then builds a new object
 * from the fields it knows, so extra fields do not get through. Required fields throw when they
 * are wrong; some optional texts are dropped instead. The document-specific validators differ
 * mainly in their section lists and error labels and share the helpers for place, text and author.
 */
import { AUDIT_SECTIONS, type AuditAnnotationInput } from '../../../lib/types/planning/audit-report.ts';
import {
  BRAINSTORM_SECTION_DEFINITIONS,
  type BrainstormAnnotationInput,
  type BrainstormInput,
} from '../../../lib/types/planning/brainstorm.ts';
import type { DocumentAnnotationInput, DocumentAuthor } from '../../../lib/types/planning/document.ts';
import { PRD_SECTION_DEFINITIONS, type PrdAnnotationInput } from '../../../lib/types/planning/prd.ts';
import {
  assertRecord,
  requireString,
  requireVersion,
  type UnknownRecord,
  validateBoundedInteger,
  validateEntityId,
} from '../../../lib/validation.ts';
import { optional } from '../../ipc/validation/fields.ts';

type Place = Pick<DocumentAnnotationInput, 'startLine' | 'endLine' | 'startOffset' | 'endOffset'>;

/** The member of a list that the value equals. */
export function oneOf<const T>(value: unknown, allowed: readonly T[], refusal: string): T {
  // Compares strictly, without conversion, and returns the list's own member, which gives the
  // caller the narrow type.
  const found = allowed.find((candidate) => candidate === value);
  // Tests for undefined and not for falsiness, so a list may contain 0, false or an empty string.
  if (found === undefined) throw new TypeError(refusal);
  return found;
}

/** Those of the fields that hold text; anything else in them is left out. */
export function textsOf<const Name extends string>(
  record: UnknownRecord,
  names: readonly Name[],
): { [Key in Name]?: string } {
  const texts: { [Key in Name]?: string } = {};
  for (const name of names) {
    const value = record[name];
    // An empty string is text and stays. From `{ harnessId: 'pi', modelId: 3 }` only `harnessId`
    // is taken, without an error for the number.
    if (typeof value === 'string') texts[name] = value;
  }
  return texts;
}

/** Where in the exported Markdown a remark belongs. */
export function annotationRange(record: UnknownRecord): Place {
  const place = annotationPlace(record);
  if (isBefore(place.endLine, place.startLine))
    throw new TypeError('Annotation end line must be greater than or equal to its start line');
  if (isBefore(place.endOffset, place.startOffset))
    throw new TypeError('Annotation end offset must be greater than or equal to its start offset');
  return place;
}

/**
 * Checks the four numbers one by one; how an end relates to its start is left to
 * `annotationRange`.
 */
function annotationPlace(record: UnknownRecord): Place {
  // Takes the label first and returns the check, since `optional` hands over only the value. Lines
  // count from 1, offsets below from 0.
  const line = (label: string) => (value: unknown) => validateBoundedInteger(value, label, 1, Number.MAX_SAFE_INTEGER);
  const offset = (label: string) => (value: unknown) =>
    validateBoundedInteger(value, label, 0, Number.MAX_SAFE_INTEGER);
  return {
    ...optional(record, 'startLine', line('Annotation start line')),
    ...optional(record, 'endLine', line('Annotation end line')),
    ...optional(record, 'startOffset', offset('Annotation start offset')),
    ...optional(record, 'endOffset', offset('Annotation end offset')),
  };
}

function isBefore(end: number | undefined, start: number | undefined): boolean {
  // False as soon as either side is missing, so an incomplete pair is never reported as reversed.
  return end !== undefined && start !== undefined && end < start;
}

/**
 * The labels name the field in the error, so that each kind of document reports in its own words.
 */
export function annotationTexts(
  record: UnknownRecord,
  bodyLabel: string,
  authorLabel = 'Annotation author',
): Pick<DocumentAnnotationInput, 'body' | 'author' | 'quote'> {
  return {
    body: requireString(record['body'], bodyLabel),
    author: requireString(record['author'], authorLabel),
    ...optional(record, 'quote', (quote) => requireString(quote, 'Annotation quote')),
  };
}

export function validateBrainstormAnnotationInput(value: unknown): BrainstormAnnotationInput {
  const record = assertRecord(value, 'Brainstorm annotation input');
  return {
    ...annotationRange(record),
    section: sectionOf(record['section'], BRAINSTORM_SECTION_DEFINITIONS, 'Invalid Brainstorm section'),
    ...annotationTexts(record, 'Brainstorm annotation body', 'Brainstorm annotation author'),
  };
}

export function validateAuditAnnotationInput(value: unknown): AuditAnnotationInput {
  const record = assertRecord(value, 'Audit annotation input');
  // `AUDIT_SECTIONS` is already a flat list of allowed values and goes to `oneOf` directly; the
  // other two kinds have definitions and go through `sectionOf`.
  return {
    section: oneOf(record['section'], AUDIT_SECTIONS, 'Invalid audit section'),
    ...annotationRange(record),
    ...annotationTexts(record, 'Audit annotation'),
  };
}

export function validatePrdAnnotationInput(value: unknown): PrdAnnotationInput {
  const record = assertRecord(value, 'PRD annotation input');
  return {
    section: sectionOf(record['section'], PRD_SECTION_DEFINITIONS, 'Invalid PRD section'),
    ...annotationTexts(record, 'PRD annotation body', 'PRD annotation author'),
    ...annotationPlace(record),
  };
}

/**
 * Reduces the definitions to their IDs, so a new section is accepted here as soon as it is
 * defined.
 */
function sectionOf<const Id extends string>(value: unknown, sections: readonly { id: Id }[], refusal: string): Id {
  return oneOf(
    value,
    sections.map(({ id }) => id),
    refusal,
  );
}

/** Who wrote a version of the document that the label names. */
export function validateDocumentAuthor(value: unknown, label: string, sourceRefusal: string): DocumentAuthor {
  const record = assertRecord(value, label);
  // Only 'agent' and 'manual' may be claimed by a caller; 'markdown_import', for one, is refused.
  // The harness, provider and model are optional, and a value of another type is left out rather
  // than rejected.
  return {
    source: oneOf(record['source'], ['agent', 'manual'], sourceRefusal),
    actor: requireString(record['actor'], `${label} actor`),
    ...textsOf(record, ['harnessId', 'providerId', 'modelId']),
  };
}

export function validateBrainstormProvenance(value: unknown): DocumentAuthor {
  return validateDocumentAuthor(value, 'Brainstorm provenance', 'Invalid brainstorm provenance source');
}

export function validatePrdProvenance(value: unknown): DocumentAuthor & Partial<BrainstormInput> {
  // The author fields and the Brainstorm fields lie side by side in one record, so the same value
  // is read twice.
  return {
    ...validateDocumentAuthor(value, 'PRD provenance', 'Invalid PRD provenance source'),
    ...brainstormInputOf(assertRecord(value, 'PRD provenance')),
  };
}

/** The finalized Brainstorm that a document was built on. */
export function brainstormInputOf(record: UnknownRecord): Partial<BrainstormInput> {
  const { brainstormId, brainstormInputHash } = record;
  // A value that is not a string spreads as false and adds nothing, whereas a string must pass its
  // check or throws. The three fields are handled separately, which is why the result is partial.
  return {
    ...(typeof brainstormId === 'string' && { brainstormId: validateEntityId(brainstormId, 'Brainstorm ID') }),
    ...optional(record, 'brainstormVersion', requireVersion),
    ...(typeof brainstormInputHash === 'string' && {
      brainstormInputHash: requireString(brainstormInputHash, 'Brainstorm input hash'),
    }),
  };
}
