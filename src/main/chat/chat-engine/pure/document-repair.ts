/*
 * Builds the texts and messages that accompany generated documents: repair instructions after a
 * failed validation, a lesson for later attempts, the working status, input for the preference
 * model and a notice about rejected diagrams. A validator's diagnostic is the main input: it is
 * quoted in a repair instruction, and its wording selects the lesson. All functions are pure, and
 * even times derive from their arguments.
 */
import { APP_NAME } from '../../../../lib/brand.ts';
import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import type { SessionStatus } from '../../../../lib/types/session.ts';

/** What is said around documents that an agent writes for the app, and what the model that remembers preferences reads. */

const MAX_SPEC_ATTEMPTS = 3;
/**
 * Counted in string length, over the joined text of one answer.
 */
const MAX_MEMORY_CONTEXT = 20_000;

export interface RejectedDocument {
  /** The validator's words. */
  diagnostic: string;
  /** Where the rejected document was saved, relative to the project. */
  repairArtifactPath?: string;
}

export function specRepairInstruction(rejected: RejectedDocument): string {
  return repairInstruction(rejected, 'specification', 'replacement JSON object');
}

export function brainstormRepairInstruction(rejected: RejectedDocument): string {
  return repairInstruction(rejected, 'Brainstorm', 'replacement Brainstorm JSON object');
}

export function prdRepairInstruction(rejected: RejectedDocument): string {
  return repairInstruction(rejected, 'PRD', 'replacement PRD JSON object');
}

/**
 * Shared by the three document kinds, which differ only in the names filled in. With an artifact
 * path the model is sent to the saved output; without one, or with an empty one, it has just the
 * diagnostic to go by.
 */
function repairInstruction(
  { diagnostic, repairArtifactPath }: RejectedDocument,
  document: string,
  replacement: string,
): string {
  return [
    `The previous ${document} output failed deterministic validation.`,
    `Exact validator diagnostic: ${diagnostic}`,
    repairArtifactPath
      ? `Read the rejected output and diagnostic at ${repairArtifactPath}. Correct that output and return one complete ${replacement} matching the required schema.`
      : `Correct the reported contract violation and return one complete ${replacement} matching the required schema.`,
    'Do not explain the correction and do not return a partial patch.',
  ].join('\n');
}

/** What a model is told in advance after it failed so before. */
const SPEC_LESSONS = {
  'valid-json-object':
    'Return the specification as one valid JSON object, with no Markdown fences and no text around it.',
  'assignment-graph-required':
    'Include the complete assignment graph: every phase with its tasks, and only dependencies on tasks that exist.',
  'required-spec-fields': 'Fill in every required field of the specification schema; leave none out.',
  'spec-schema-conformance':
    'Follow the specification schema exactly: its field names, its types and its allowed values.',
} as const;

/**
 * Derived from the table's keys, so a code without an instruction does not compile.
 */
export type SpecLessonCode = keyof typeof SPEC_LESSONS;

export interface SpecGenerationLesson {
  code: SpecLessonCode;
  instruction: string;
}

export function specGenerationLesson({ diagnostic }: Pick<RejectedDocument, 'diagnostic'>): SpecGenerationLesson {
  // Lowercased here because the fragments compared in specLessonCode are all lower case; "invalid
  // JSON" would not be found otherwise.
  const code = specLessonCode(diagnostic.toLowerCase());
  return { code, instruction: SPEC_LESSONS[code] };
}

/** Nothing for a code of another version. */
export function knownSpecGenerationLessonInstruction(code: string): string | undefined {
  // Searching the table's own entries keeps a code like "toString" from finding an inherited
  // property, as plain indexing would.
  return Object.entries(SPEC_LESSONS).find(([known]) => known === code)?.[1];
}

function specLessonCode(diagnostic: string): SpecLessonCode {
  // The order decides: "Missing field: the assignment graph" also contains "missing", but gets the
  // more specific graph lesson. A diagnostic that fits none of the fragments falls to schema
  // conformance.
  if (diagnostic.includes('invalid json')) return 'valid-json-object';
  if (diagnostic.includes('assignment graph')) return 'assignment-graph-required';
  return diagnostic.includes('missing') ? 'required-spec-fields' : 'spec-schema-conformance';
}

/** The status of a thread whose first specification is being written while its session says nothing of its own. */
export function initialSpecWorkingStatus(
  pending: { attempts: number; createdAt: number; updatedAt: number },
  label?: string,
): SessionStatus {
  // A pending record that has counted no attempt yet is shown as attempt 1, not 0.
  const attempt = Math.max(1, pending.attempts);
  return {
    state: 'working',
    startedAt: pending.createdAt,
    activity: {
      kind: 'spec_generation',
      label: label ?? `Formulating specification · attempt ${attempt}/${MAX_SPEC_ATTEMPTS}`,
      attempt,
      maxAttempts: MAX_SPEC_ATTEMPTS,
      updatedAt: pending.updatedAt,
    },
  };
}

/** What the model that looks for preferences learns of an answer. */
export function assistantMemoryDecisionContext({ parts }: Pick<AgentMessage, 'parts'>): string {
  // Text is taken over trimmed, and a tool call shrinks to its name and title; its input and
  // output are not passed on. Other parts become empty strings, which are filtered out below so
  // that they leave no blank lines.
  const lines = parts.map((part) => {
    if (part.type === 'text') return part.text.trim();
    if (part.type !== 'tool') return '';
    const title = part.state.title?.trim();
    return `Tool used: ${part.tool}${title ? ` (${title})` : ''}`;
  });
  // Cut after joining, so the limit covers the whole context and the beginning of the answer is
  // what survives.
  return lines.filter(Boolean).join('\n').slice(0, MAX_MEMORY_CONTEXT);
}

/** A short reaction says little without what it refers to. */
export function composeMemoryUserInput(
  message: string,
  selections: readonly { text: string; comment?: string }[],
): string {
  // Without selections the message goes out bare, with no heading before it.
  if (selections.length === 0) return message;
  // The number comes from the position among all selections, so a comment still points to its
  // numbered block below when earlier selections have none.
  const comments = selections.flatMap(({ comment }, index) =>
    comment ? [`Selection ${index + 1} comment:\n${comment}`] : [],
  );
  return [
    `User message:\n${message}`,
    ...(comments.length > 0 ? [`User-authored selection comments:\n${comments.join('\n\n')}`] : []),
    `Referenced assistant response selections (context only):\n${selections.map(({ text }, index) => `<selection ${index + 1}>\n${text}\n</selection>`).join('\n\n')}`,
  ].join('\n\n');
}

/** Stands right after the message it is about. */
export function mermaidValidationNotice(
  { id: rejectedId, createdAt, completedAt }: AgentMessage,
  detail: string,
): AgentMessage {
  // Derived from the rejected message, so the same rejection gives the same id again.
  const id = `${rejectedId}-mermaid-validation`;
  // One millisecond after the rejected message ended, or after it began if it never completed,
  // which puts the notice behind it when sorted by time.
  const at = (completedAt ?? createdAt) + 1;
  const text = `${APP_NAME} rejected the response after the model returned invalid Mermaid twice. No invalid diagram was accepted. ${detail}`;
  return {
    id,
    role: 'assistant',
    origin: 'assistant',
    visibility: 'conversation',
    createdAt: at,
    completedAt: at,
    parts: [{ type: 'text', id: `${id}-text`, messageID: id, text, phase: 'final_answer' }],
  };
}
