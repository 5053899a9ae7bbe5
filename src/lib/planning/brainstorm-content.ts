/*
 * Checks generated Brainstorm content and returns it in the form that is stored, throwing at the
 * first fault. The strict parser reads title, summary, sections and then prototypes, and copies
 * known members only. The fallback parser first turns named members of many shapes into a list of
 * sections with Markdown and then calls the strict one, so both entries keep the same contract.
 * Sections come out in the order of their definitions, whatever order they had.
 */
import { BRAINSTORM_SECTION_DEFINITIONS, PROTOTYPE_FIDELITIES } from '../types/planning/brainstorm.ts';
import type {
  BrainstormContent,
  BrainstormSection,
  BrainstormSectionId,
  PrototypeArtifact,
} from '../types/planning/brainstorm.ts';
import { assertRecord, isRecord, requireString } from '../validation.ts';
import { prototypeFidelity, SAFE_PROTOTYPE_ID } from './prototype-plan.ts';

/**
 * L1 and L12 match; L0, L01 and H1 do not.
 */
const SKETCH_ID = /^L[1-9]\d*$/;
/**
 * Uppercase hex digits are refused.
 */
const SHA_256 = /^[0-9a-f]{64}$/;

/** What models call the sections when they answer without a schema, the likeliest name first. */
const FALLBACK_SECTION_KEYS: Readonly<Record<BrainstormSectionId, readonly string[]>> = {
  context: ['context', 'what_we_learned', 'whatWeLearned', 'research', 'findings'],
  goals: ['goals', 'what_we_are_building', 'whatWeAreBuilding', 'objectives', 'goal'],
  decisions: ['decisions', 'aligned_decisions', 'alignedDecisions'],
  open_questions: ['open_questions', 'openQuestions', 'still_to_decide', 'stillToDecide', 'questions'],
  constraints: ['constraints', 'boundaries', 'limits'],
  proposed_direction: [
    'proposed_direction',
    'proposedDirection',
    'agreed_direction',
    'agreedDirection',
    'direction',
    'recommendation',
  ],
  additional_info: ['additional_info', 'additionalInfo', 'additional_notes', 'additionalNotes', 'notes'],
};

/** The contract of every stored Brainstorm. Throws a type error that names the first fault. */
export function parseGeneratedBrainstormContent(value: unknown): BrainstormContent {
  // Members not named here are dropped without an error.
  const { title, summary, sections, prototypes } = assertRecord(value, 'Brainstorm document');
  return {
    title: requireString(title, 'Brainstorm title'),
    summary: requireString(summary, 'Brainstorm summary'),
    sections: parseSections(sections),
    ...(prototypes !== undefined && { prototypes: parsePrototypes(prototypes) }),
  };
}

/** Also takes sections as members by name, as a model writes them that was given no schema. */
export function parseGeneratedBrainstormFallbackContent(value: unknown): BrainstormContent {
  // An array of sections is already the strict form, and a value that is no object is left to the
  // strict parser, which names the fault.
  if (!isRecord(value) || Array.isArray(value['sections'])) return parseGeneratedBrainstormContent(value);
  // If sections is an object, it is the only source; otherwise the names are looked up beside
  // title and summary.
  const source = isRecord(value['sections']) ? value['sections'] : value;
  const sections = BRAINSTORM_SECTION_DEFINITIONS.flatMap(({ id, title }) => {
    // The first name with any value but undefined decides, even if that value is blank or null;
    // later names are then not tried.
    const key = FALLBACK_SECTION_KEYS[id].find((name) => source[name] !== undefined);
    const markdown = key === undefined ? null : fallbackSectionMarkdown(source[key]);
    // A section without text is left out, so the strict parser reports a required one as missing
    // and accepts the lack of an optional one.
    return markdown === null ? [] : [{ id, title, markdown }];
  });
  // The new list must come after the spread to replace a sections object. Title, summary and
  // prototypes pass through unchanged to the strict checks.
  return parseGeneratedBrainstormContent({ ...value, sections });
}

function parseSections(value: unknown): BrainstormSection[] {
  if (!Array.isArray(value)) throw new TypeError('Brainstorm sections must be an array');
  // Every entry is read before the set is judged, so a bad title is reported ahead of a missing
  // section.
  const parsed = value.map(parseSection);
  const given = new Set<BrainstormSectionId>();
  for (const { id } of parsed) {
    if (given.has(id)) throw new TypeError(`Brainstorm section ${id} must appear at most once`);
    given.add(id);
  }
  // Only the optional note is dropped when blank. Another section may have blank Markdown and
  // stays, as open_questions does when nothing is open. This follows the search for repeats, so
  // two blank notes are still refused.
  const kept = parsed.filter(({ id, markdown }) => id !== 'additional_info' || markdown.trim() !== '');
  // Walking the definitions and not the input gives the document order and finds missing sections
  // in one pass.
  return BRAINSTORM_SECTION_DEFINITIONS.flatMap(({ id, required }) => {
    const section = kept.find((candidate) => candidate.id === id);
    if (!section && required) throw new TypeError(`Brainstorm section ${id} is required`);
    return section ? [section] : [];
  });
}

function parseSection(value: unknown, index: number): BrainstormSection {
  const entry = assertRecord(value, `Brainstorm section ${index}`);
  const id = requireString(entry['id'], `Brainstorm section ${index} ID`);
  const definition = BRAINSTORM_SECTION_DEFINITIONS.find((candidate) => candidate.id === id);
  if (!definition) throw new TypeError(`Unsupported brainstorm section: ${id}`);
  // Both the current and the legacy title are valid, and the given one is kept: a context section
  // called "Context" is not renamed.
  const titles: string[] = [definition.title, definition.legacyTitle];
  const title = requireString(entry['title'], `Brainstorm section ${id} title`);
  if (!titles.includes(title))
    throw new TypeError(`Brainstorm section ${id} title must be ${titles.map((name) => `"${name}"`).join(' or ')}`);
  return {
    id: definition.id,
    title,
    markdown: requireString(entry['markdown'], `Brainstorm section ${id} Markdown`, true),
  };
}

function parsePrototypes(value: unknown): PrototypeArtifact[] {
  if (!Array.isArray(value) || value.length === 0)
    throw new TypeError('Brainstorm prototypes must be a non-empty array when present');
  // Shared by all entries of one list, which is how a repeated ID is noticed.
  const given = new Set<string>();
  return value.map((entry: unknown, index) => parsePrototype(entry, index, given));
}

function parsePrototype(value: unknown, index: number, given: Set<string>): PrototypeArtifact {
  const entry = assertRecord(value, `Brainstorm prototype ${index}`);
  const id = requireString(entry['id'], `Brainstorm prototype ${index} ID`);
  // Tested before the ID is added, or each prototype would be its own duplicate. A bad form and a
  // repeat share one message.
  if (!SAFE_PROTOTYPE_ID.test(id) || given.has(id))
    throw new TypeError(`Invalid or duplicate Brainstorm prototype ID: ${id}`);
  given.add(id);
  const label = `Brainstorm prototype ${id}`;
  const fidelity = PROTOTYPE_FIDELITIES.find((known) => known === entry['fidelity']);
  if (!fidelity) throw new TypeError(`${label} has invalid fidelity`);
  // The ID decides the fidelity: H1 marked as lofi is refused.
  if (fidelity !== prototypeFidelity(id)) throw new TypeError(`${label} fidelity does not match its ID`);
  const parent = entry['parentPrototypeId'];
  const parentPrototypeId = parent === undefined ? undefined : requireString(parent, `${label} parent`);
  // A prototype may be based on L1 but not on H1.
  if (parentPrototypeId !== undefined && !SKETCH_ID.test(parentPrototypeId))
    throw new TypeError(`${label} parent must be a LoFi identifier`);
  const createdAt = entry['createdAt'];
  // Zero is allowed. The string "5", fractions, NaN and negative numbers are not.
  if (typeof createdAt !== 'number' || !Number.isSafeInteger(createdAt) || createdAt < 0)
    throw new TypeError(`${label} createdAt must be a timestamp`);
  const contentHash = requireString(entry['contentHash'], `${label} content hash`);
  if (!SHA_256.test(contentHash)) throw new TypeError(`${label} content hash must be SHA-256`);
  return {
    id,
    fidelity,
    title: requireString(entry['title'], `${label} title`),
    ...(parentPrototypeId !== undefined && { parentPrototypeId }),
    entryFile: requireString(entry['entryFile'], `${label} entry file`),
    artifactPath: requireString(entry['artifactPath'], `${label} artifact path`),
    previewPath: requireString(entry['previewPath'], `${label} preview path`),
    contentHash,
    createdAt,
  };
}

/** Null for a value without text. */
function fallbackSectionMarkdown(value: unknown): string | null {
  // For an object the first string among markdown, content and text wins; any other value is
  // looked at as it is.
  const own = isRecord(value) ? [value['markdown'], value['content'], value['text']] : [value];
  const text = own.find((member) => typeof member === 'string');
  // Text is passed on untrimmed. A blank one ends the search with null, even if the object has
  // other members.
  if (text !== undefined) return text.trim() === '' ? null : text;
  // Without a text of its own, a value becomes a list: array items as they are, object members
  // with their names. A bare number or null has neither and gives null.
  const items = Array.isArray(value) ? value.map(plainText) : memberTexts(value);
  // Further lines of an item are indented by two spaces so that Markdown keeps them in the same
  // bullet.
  const lines = items.filter(Boolean).map((item) => `- ${item.replaceAll('\n', '\n  ')}`);
  return lines.length > 0 ? lines.join('\n') : null;
}

/**
 * Flattens nested values into one text: { choice: 'SQLite', reason: 'It is there' } becomes
 * "choice: SQLite; reason: It is there". Null gives an empty text, which callers filter out.
 */
function plainText(value: unknown): string {
  if (typeof value === 'string') return value.trim();
  if (typeof value === 'number' || typeof value === 'boolean') return String(value);
  return (Array.isArray(value) ? value.map(plainText) : memberTexts(value)).filter(Boolean).join('; ');
}

/**
 * Members without text are dropped together with their names. { why_now: ['a', 'b'] } gives "why
 * now: a; b".
 */
function memberTexts(value: unknown): string[] {
  if (!isRecord(value)) return [];
  return Object.entries(value).flatMap(([name, member]) => {
    const text = plainText(member);
    return text ? [`${name.replaceAll('_', ' ')}: ${text}`] : [];
  });
}
