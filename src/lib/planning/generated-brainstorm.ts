/*
 * Turns a model's brainstorm reply into checked content and a map of what it declared about its
 * prototypes. The prototype list is split off first, the rest goes through one of two content
 * parsers, and the result must then carry a confidence label in its context section. A failure in
 * any of these steps leaves as a GeneratedBrainstormOutputError that holds the refused value as
 * text. Prototype entries are filtered instead: a bad one costs only itself.
 */
import { errorText } from '../error-text.ts';
import type { BrainstormContent } from '../types/planning/brainstorm.ts';
import { isRecord } from '../validation.ts';
import { parseGeneratedBrainstormContent, parseGeneratedBrainstormFallbackContent } from './brainstorm-content.ts';
import { GeneratedOutputError } from './generated-output-error.ts';
import { SAFE_PROTOTYPE_ID } from './prototype-plan.ts';

/**
 * Whole words in any case: "verified" counts, "unverified" does not. Without the g flag, test()
 * keeps no position between calls.
 */
const CONFIDENCE_LABEL = /\b(?:Verified|Inferred|Unknown)\b/i;

export class GeneratedBrainstormOutputError extends GeneratedOutputError {
  override readonly name = 'GeneratedBrainstormOutputError';
}

/** What a model says of a prototype that it wrote. The rest is read from the files. */
export interface DeclaredPrototype {
  title?: string;
  parentPrototypeId?: string;
}

export interface GeneratedBrainstorm {
  content: BrainstormContent;
  /** By prototype id. */
  declared: Map<string, DeclaredPrototype>;
}

/** Refuses research that does not say how sure it is. */
function requireEvidenceDrivenBrainstorm(content: BrainstormContent): BrainstormContent {
  // A missing context section becomes empty text, which fails the label test like a section
  // without labels.
  const context = content.sections.find(({ id }) => id === 'context')?.markdown.trim() ?? '';
  if (!CONFIDENCE_LABEL.test(context))
    throw new TypeError('Brainstorm research is incomplete: evidence confidence labels');
  return content;
}

/** A report as a model submitted it. Every fault becomes the one error that asks for a repair. */
export function parseBrainstormGeneratedOutput(value: unknown, isStructured: boolean): GeneratedBrainstorm {
  const parse = isStructured ? parseGeneratedBrainstormContent : parseGeneratedBrainstormFallbackContent;
  try {
    // The prototypes are taken out so that the content parser does not meet them. A value that is
    // no record goes to the parser whole and declares none.
    const { prototypes, ...document } = isRecord(value) ? value : { prototypes: undefined };
    const content = requireEvidenceDrivenBrainstorm(parse(isRecord(value) ? document : value));
    return { content, declared: declaredPrototypes(prototypes) };
  } catch (error) {
    const text = typeof value === 'string' ? value : JSON.stringify(value, null, 2);
    throw new GeneratedBrainstormOutputError(errorText(error) || 'Invalid Brainstorm output', text);
  }
}

function declaredPrototypes(value: unknown): Map<string, DeclaredPrototype> {
  const declared = new Map<string, DeclaredPrototype>();
  for (const entry of Array.isArray(value) ? value : []) {
    const { id, title, parentPrototypeId: parent } = isRecord(entry) ? entry : {};
    // An entry without a well-formed id is passed over: "L1" is kept, "L0" and "x" are not.
    if (typeof id !== 'string' || !SAFE_PROTOTYPE_ID.test(id)) continue;
    // A later entry with the same id replaces the earlier one. A blank title or an unfit parent is
    // left out while the entry stays; only an L id can be a parent, so "H1" is dropped.
    declared.set(id, {
      ...(typeof title === 'string' && title.trim() !== '' && { title }),
      ...(typeof parent === 'string' &&
        SAFE_PROTOTYPE_ID.test(parent) &&
        parent.startsWith('L') && { parentPrototypeId: parent }),
    });
  }
  return declared;
}
