/*
 * Checks what goes along with a prompt: how the message is shown, the passages it refers to and
 * the assignment tasks it names. These checks throw on a bad entry, and an absent list becomes an
 * empty one. `scopeHarnessCommands` works differently: it takes commands already typed, drops or
 * shortens what does not fit, and gives each one an ID that holds its harness and source.
 */
import { cutText } from '../../../lib/text-bounds.ts';
import type { UserPresentation } from '../../../lib/types/agent-message.ts';
import type { HarnessCommand, ScopedHarnessCommand } from '../../../lib/types/driver.ts';
import type { AssignmentTaskReference, PromptReference } from '../../../lib/types/prompt-reference.ts';
import { assertRecord, isRecord, validateBoundedString, validateEntityId } from '../../../lib/validation.ts';

/** What a page attaches to a prompt. */

const MAX_REFERENCE_CHARACTERS = 100_000;
const MAX_TASK_REFERENCES = 20;
const MAX_COMMAND_NAME = 256;
const MAX_COMMAND_DESCRIPTION = 2_048;

/**
 * Undefined means that there is no special presentation; null is refused as not being an object.
 */
export function validateUserMessagePresentation(value: unknown): UserPresentation | undefined {
  if (value === undefined) return undefined;
  if (!isRecord(value)) throw new TypeError('User message presentation must be an object');
  const action = validateBoundedString(value['action'], 'Presentation action', 1, 120);
  const body = value['body'];
  if (body === undefined) return { action };
  if (typeof body !== 'string') throw new TypeError('Presentation body must be a string');
  // A body of nothing but blanks counts as no body, instead of failing the check.
  return body.trim() === ''
    ? { action }
    : { action, body: validateBoundedString(body, 'Presentation body', 1, 20_000) };
}

export function validatePromptReferences(value: unknown): PromptReference[] {
  if (value === undefined) return [];
  if (!Array.isArray(value)) throw new TypeError('Prompt references must be an array of selections');
  // Shared by all the entries of this call. Two texts of 60,000 and 50,000 characters are each
  // within the limit, but the second brings the total to 110,000 and throws. Labels and comments
  // are not counted.
  let characters = 0;
  return value.map((entry: unknown, index) => {
    const label = `Prompt reference ${index + 1}`;
    if (!isRecord(entry)) throw new TypeError(`${label} must be an object`);
    const { id, comment, kind, threadId, projectId } = entry;
    const reference: PromptReference = {
      id: validateEntityId(id, `${label} ID`),
      label: validateBoundedString(entry['label'], `${label} label`, 1, 100),
      text: validateBoundedString(entry['text'], `${label} text`, 1, MAX_REFERENCE_CHARACTERS),
    };
    characters += reference.text.length;
    if (characters > MAX_REFERENCE_CHARACTERS)
      throw new TypeError('Prompt reference text cannot exceed 100,000 characters in total');
    // An empty comment is treated as none, since the check asks for at least one character.
    if (comment !== undefined && comment !== '')
      reference.comment = validateBoundedString(comment, `${label} comment`, 1, 2_000);
    if (kind !== undefined) reference.kind = validatePromptReferenceKind(kind, label);
    // A thread reference must name its thread, while the project is optional. For other kinds both
    // IDs are dropped without being checked.
    if (reference.kind === 'thread') {
      reference.threadId = validateEntityId(threadId, `${label} thread`);
      if (projectId !== undefined) reference.projectId = validateEntityId(projectId, `${label} project`);
    }
    return reference;
  });
}

/** Pages name what was selected in; only `thread` means more than a name. */
function validatePromptReferenceKind(value: unknown, label: string): string {
  return validateBoundedString(value, `${label} kind`, 1, 64);
}

/**
 * The whole list fails if one task is malformed; tasks named twice are kept twice.
 */
export function validateTaskReferences(value: unknown): AssignmentTaskReference[] {
  if (value === undefined || value === null) return [];
  if (!Array.isArray(value) || value.length > MAX_TASK_REFERENCES)
    throw new TypeError(`Assignment task references must be an array of at most ${MAX_TASK_REFERENCES} tasks`);
  return value.map((reference: unknown) => {
    const { assignmentId, taskId } = assertRecord(reference, 'Assignment task reference');
    return {
      assignmentId: validateEntityId(assignmentId, 'Assignment ID'),
      taskId: validateEntityId(taskId, 'Assignment task ID'),
    };
  });
}

/** Those that can be typed behind a slash, each once. */
export function scopeHarnessCommands(harnessId: string, commands: readonly HarnessCommand[]): ScopedHarnessCommand[] {
  const scoped = new Map<string, ScopedHarnessCommand>();
  for (const { name: rawName, source: rawSource, description: rawDescription } of commands) {
    const name = rawName.trim();
    // A blank or a slash within the name would make it unclear where the command ends, so such a
    // command is left out without an error.
    if (name === '' || name.length > MAX_COMMAND_NAME || /[\s/]/.test(name)) continue;
    // Any other source, an absent one included, counts as `command`.
    const source = rawSource === 'mcp' || rawSource === 'skill' ? rawSource : 'command';
    const description = cutText((rawDescription ?? '').trim(), MAX_COMMAND_DESCRIPTION);
    const id = `${harnessId}:${source}:${name}`;
    // The first of equal IDs wins. With harness `h`, ` plan ` without a source becomes
    // `h:command:plan`; a skill called `plan` gets `h:skill:plan`, so both stay. An empty
    // description adds no key.
    if (!scoped.has(id)) scoped.set(id, { id, harnessId, name, source, ...(description && { description }) });
  }
  return [...scoped.values()];
}
