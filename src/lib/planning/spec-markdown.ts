/*
 * Writes an engineering specification as Markdown and reads it back. Export puts the summary down
 * as plain text and each other section as a fenced JSON block under a fixed heading. Import cuts
 * the file at those headings, parses each block and checks its shape piece by piece, with a label
 * passed down so that an error names the exact place. Reading stops at the first fault. The
 * heading names are shared by both directions, so renaming one makes files exported earlier
 * unreadable or drops their section.
 */
import { errorText } from '../error-text.ts';
import { FILE_OPERATIONS } from '../types/planning/spec.ts';
import type {
  EngineeringSpec,
  EngineeringSpecContent,
  SpecCheckpoint,
  SpecFileOperation,
  SpecPhase,
} from '../types/planning/spec.ts';
import { isRecord } from '../validation.ts';
import type { UnknownRecord } from '../validation.ts';

/** The Markdown can't be read as a specification. */
class SpecMarkdownError extends Error {
  override readonly name = 'SpecMarkdownError';
}

const SUMMARY = 'TL;DR';
const NOTES = 'Additional Info';
/**
 * This order decides which missing heading is reported first. Sections in a file may stand in
 * another order.
 */
const SECTIONS = [
  SUMMARY,
  'Problem',
  'Resolution',
  'Success Criteria',
  'Test Strategy',
  'Documentation',
  NOTES,
  'Commit Pattern',
  'Constraints & Risks',
] as const;
type SectionName = (typeof SECTIONS)[number];

/**
 * The names go into the pattern unescaped, which works while none holds a character special to
 * regular expressions. The blanks allowed at the end include a carriage return, so Windows files
 * match; matchAll needs the g flag.
 */
const HEADING = new RegExp(`^## (${SECTIONS.join('|')})[^\\S\\n]*$`, 'gm');
/**
 * The anchors take in the whole body, so prose around the block is refused. The match is greedy:
 * two blocks are taken as one text, which then fails as JSON.
 */
const FENCED_JSON = /^```json[^\S\n]*\n([\s\S]*)\n```$/;

/** A document for readers, in which every section but the summary is one block of JSON that is read back. */
export function exportEngineeringSpecMarkdown({ id, version, content }: EngineeringSpec): string {
  const { additionalInfo, constraints, risks } = content;
  // A blank additionalInfo gets no section, so it is absent after import instead of empty.
  const sections: [name: SectionName, value: unknown][] = [
    ['Problem', content.problem],
    ['Resolution', { phases: content.phases }],
    ['Success Criteria', content.successCriteria],
    ['Test Strategy', content.testStrategy],
    ['Documentation', content.documentationRequirements],
    ...(additionalInfo?.trim() ? [[NOTES, additionalInfo] satisfies [SectionName, unknown]] : []),
    ['Commit Pattern', content.commitPattern],
    ['Constraints & Risks', { constraints, risks }],
  ];
  return [
    `# ${id} – Specification v${version}`,
    `## ${SUMMARY}`,
    content.resolutionSummary,
    ...sections.flatMap(([name, value]) => [`## ${name}`, `\`\`\`json\n${JSON.stringify(value, null, 2)}\n\`\`\``]),
  ]
    .join('\n\n')
    .concat('\n');
}

export function importEngineeringSpecMarkdown(markdown: string): { content: EngineeringSpecContent } {
  if (markdown.trim() === '') throw new SpecMarkdownError('Specification Markdown is empty.');
  const bodies = sectionBodies(markdown);
  // The summary may be missing because older files keep it in Resolution, and the notes because
  // export leaves them out when blank.
  for (const name of SECTIONS)
    if (!bodies.has(name) && name !== SUMMARY && name !== NOTES)
      throw new SpecMarkdownError(`Missing required heading "## ${name}".`);
  // The empty fallback serves the type checker: required sections were checked above, and the
  // notes are read only when present.
  const json = (name: SectionName): unknown => parseSection(name, bodies.get(name) ?? '');

  const problem = text(json('Problem'), 'Problem');
  const resolution = record(json('Resolution'), 'Resolution');
  const summary = bodies.get(SUMMARY);
  // Only a missing heading leads to the older place. A summary section with nothing under it gives
  // an empty summary.
  const resolutionSummary = summary ?? text(resolution['summary'], 'Resolution.summary');
  const limits = record(json('Constraints & Risks'), 'Constraints & Risks');
  return {
    content: {
      problem,
      resolutionSummary,
      phases: list(resolution['phases'], 'Resolution.phases').map(phase),
      successCriteria: texts(json('Success Criteria'), 'Success Criteria'),
      testStrategy: text(json('Test Strategy'), 'Test Strategy'),
      documentationRequirements: texts(json('Documentation'), 'Documentation'),
      ...(bodies.has(NOTES) && { additionalInfo: text(json(NOTES), NOTES) }),
      commitPattern: text(json('Commit Pattern'), 'Commit Pattern'),
      constraints: texts(limits['constraints'], 'Constraints & Risks.constraints'),
      risks: texts(limits['risks'], 'Constraints & Risks.risks'),
    },
  };
}

/**
 * Maps each known heading to the trimmed text up to the next known one. Unknown headings do not
 * end a section, and text before the first known heading, such as the title line, is ignored.
 */
function sectionBodies(markdown: string): Map<SectionName, string> {
  const headings = [...markdown.matchAll(HEADING)];
  const bodies = new Map<SectionName, string>();
  for (const [index, heading] of headings.entries()) {
    // The pattern admits only known names; the search turns the matched string into the narrower
    // type.
    const name = SECTIONS.find((known) => known === heading[1]);
    if (name === undefined) continue;
    if (bodies.has(name)) throw new SpecMarkdownError(`Section "${name}" appears more than once.`);
    // For the last heading the end is undefined, so the slice runs to the end of the file.
    bodies.set(name, markdown.slice(heading.index + heading[0].length, headings[index + 1]?.index).trim());
  }
  return bodies;
}

function parseSection(name: SectionName, body: string): unknown {
  const json = FENCED_JSON.exec(body)?.[1];
  // A missing fence is reported apart from bad JSON inside one, which is caught below.
  if (json === undefined) throw new SpecMarkdownError(`Section "${name}" must contain exactly one fenced JSON block.`);
  try {
    return JSON.parse(json);
  } catch (error) {
    throw new SpecMarkdownError(`Section "${name}" contains invalid JSON: ${errorText(error) || 'unknown JSON error'}`);
  }
}

/**
 * Serves directly as a map callback, whose index goes into the label: a fault may read
 * "Resolution.phases[0].checkpoints[1].id must be text." Members not named here are dropped.
 */
function phase(value: unknown, index: number): SpecPhase {
  const label = `Resolution.phases[${index}]`;
  const { id, title, objective, checkpoints, fileOperations, commit } = record(value, label);
  return {
    id: text(id, `${label}.id`),
    title: text(title, `${label}.title`),
    objective: text(objective, `${label}.objective`),
    checkpoints: list(checkpoints, `${label}.checkpoints`).map((entry, at) =>
      checkpoint(entry, `${label}.checkpoints[${at}]`),
    ),
    fileOperations: list(fileOperations, `${label}.fileOperations`).map((entry, at) =>
      fileOperation(entry, `${label}.fileOperations[${at}]`),
    ),
    commit: text(commit, `${label}.commit`),
  };
}

function checkpoint(value: unknown, label: string): SpecCheckpoint {
  const { id, description, evidence } = record(value, label);
  return {
    id: text(id, `${label}.id`),
    description: text(description, `${label}.description`),
    evidence: text(evidence, `${label}.evidence`),
  };
}

function fileOperation(value: unknown, label: string): SpecFileOperation {
  const { path, operation, reason } = record(value, label);
  // Comparing against the list gives back a typed operation without a cast, and undefined for any
  // other value. This runs before path and reason are checked, so a bad operation is reported
  // first.
  const known = FILE_OPERATIONS.find((candidate) => candidate === operation);
  if (!known) throw new SpecMarkdownError(`${label}.operation must be one of: ${FILE_OPERATIONS.join(', ')}.`);
  return { path: text(path, `${label}.path`), operation: known, reason: text(reason, `${label}.reason`) };
}

/**
 * Checks the type alone: empty text is accepted.
 */
function text(value: unknown, label: string): string {
  if (typeof value !== 'string') throw new SpecMarkdownError(`${label} must be text.`);
  return value;
}

function record(value: unknown, label: string): UnknownRecord {
  if (!isRecord(value)) throw new SpecMarkdownError(`${label} must be an object.`);
  return value;
}

function list(value: unknown, label: string): unknown[] {
  if (!Array.isArray(value)) throw new SpecMarkdownError(`${label} must be a list.`);
  return value;
}

/**
 * Labels each entry by position, so a number in first place gives "Success Criteria[0] must be
 * text." An empty list passes.
 */
function texts(value: unknown, label: string): string[] {
  return list(value, label).map((entry, index) => text(entry, `${label}[${index}]`));
}
