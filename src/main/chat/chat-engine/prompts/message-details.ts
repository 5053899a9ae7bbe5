/*
 * Turns the untyped details sent with a user's message into a MessageDetails, or throws. One async
 * function reads the known fields by name and hands each to its own checker, so keys it does not
 * know never reach the result. Project references take the longest way: their shape is checked
 * here, and then the host's projectFilesService judges them within the project and the thread's
 * scope bucket.
 */
import {
  MOST_PROMPT_CHARACTERS,
  type MessageDetails,
  type ProjectPromptReference,
} from '../../../../lib/types/prompt-reference.ts';
import { INBOX_PROJECT_ID } from '../../../../lib/types/thread.ts';
import {
  assertEnum,
  assertRecord,
  given,
  isRecord,
  requireString,
  requireTimestamp,
  validateBoundedString,
  validateEntityId,
} from '../../../../lib/validation.ts';
import {
  validatePromptReferences,
  validateTaskReferences,
  validateUserMessagePresentation,
} from '../../../ipc/validation/prompt-input.ts';
import type { ChatEngine } from '../chat-engine.ts';

const MAX_REFERENCES = 20;

/** Anything else that is sent along is dropped: a page speaks for the user and never for the app. */
export async function validateMessageDetails(
  host: ChatEngine,
  [projectId, threadId]: readonly [string, string],
  value: unknown,
): Promise<MessageDetails> {
  // If nothing comes back for the value, an empty record stands in, and each field below is then
  // read as undefined.
  const details = given(value, (given) => assertRecord(given, 'Message details')) ?? {};
  // The scope is taken from the thread that the host holds, not from the sent value. A thread that
  // is not found leaves it undefined.
  const scopeBucketId = host.threadManager.findThread(threadId)?.scopeBucketId;
  return {
    userMessageId: validateUserMessageId(details['userMessageId']),
    begunAt: given(details['begunAt'], (time) => requireTimestamp(time, 'Time of the first word')),
    specAction: given(details['specAction'], (action) => assertEnum(action, ['implement'], 'Planning action')),
    promptContext: given(details['promptContext'], validatePrompt),
    promptReferences: validatePromptReferences(details['promptReferences'] ?? undefined),
    projectReferences: await validateProjectReferences(host, projectId, details['projectReferences'], scopeBucketId),
    taskReferences: validateTaskReferences(details['taskReferences']),
    presentation: validateUserMessagePresentation(details['presentation'] ?? undefined),
  };
}

export function validatePrompt(value: unknown): string {
  const text = requireString(value, 'Prompt', true);
  // A text of exactly MOST_PROMPT_CHARACTERS passes. The length counts UTF-16 units, so most emoji
  // use up two or more.
  if (text.length > MOST_PROMPT_CHARACTERS)
    throw new TypeError(`Prompt must be a string between 0 and ${MOST_PROMPT_CHARACTERS} characters`);
  return text;
}

export function validateUserMessageId(value: unknown): string | undefined {
  return given(value, (id) => validateEntityId(id, 'Message ID'));
}

/** The files and folders a user named in a prompt, as far as they exist in the thread's scope. Chats have no project. */
async function validateProjectReferences(
  host: ChatEngine,
  projectId: string,
  references: unknown,
  scopeBucketId?: string,
): Promise<ProjectPromptReference[]> {
  if (references === undefined || references === null) return [];
  if (!Array.isArray(references) || references.length > MAX_REFERENCES) {
    throw new TypeError(`Project references must be an array of at most ${MAX_REFERENCES} paths`);
  }
  // Shape and size are checked before this, so 21 references throw even in the inbox, while 20 or
  // fewer give an empty list there without a look at the entries.
  if (references.length === 0 || projectId === INBOX_PROJECT_ID) return [];
  // Labels count from one: a bad entry at index 0 is reported as "Project reference 1".
  const checked = references.map((value: unknown, index) => checkReference(value, `Project reference ${index + 1}`));
  return host.state.projectFilesService.validatePromptReferences(projectId, checked, scopeBucketId);
}

function checkReference(value: unknown, label: string): ProjectPromptReference {
  if (!isRecord(value)) throw new TypeError(`${label} must be an object`);
  const { kind } = value;
  if (kind !== 'file' && kind !== 'directory') throw new TypeError(`${label} kind must be file or directory`);
  return {
    id: validateEntityId(value['id'], `${label} ID`),
    name: validateBoundedString(value['name'], `${label} name`, 1, 255),
    path: validateBoundedString(value['path'], `${label} path`, 1, 4096),
    kind,
  };
}
