/*
 * Checks the files and folders named with a prompt in two stages. First comes the shape: an array
 * of at most 20 records, each rebuilt from its id, name, path and kind, where a bad one throws.
 * Then the host's projectFilesService gets the rebuilt records with the project and the scope
 * bucket, and its answer is returned as it is.
 */
import type { ProjectPromptReference } from '../../../../lib/types/prompt-reference.ts';
import { INBOX_PROJECT_ID } from '../../../../lib/types/thread.ts';
import { isRecord, validateBoundedString, validateEntityId } from '../../../../lib/validation.ts';
import type { ChatEngine } from '../chat-engine.ts';

const MAX_REFERENCES = 20;

/** The files and folders a user named in a prompt, as far as they exist in the thread's scope. Chats have no project. */
export async function validateProjectReferences(
  host: ChatEngine,
  projectId: string,
  references: unknown,
  scopeBucketId?: string,
): Promise<ProjectPromptReference[]> {
  if (references === undefined || references === null) return [];
  if (!Array.isArray(references) || references.length > MAX_REFERENCES) {
    throw new TypeError(`Project references must be an array of at most ${MAX_REFERENCES} paths`);
  }
  // The limit has been applied by now: 21 references throw even in the inbox, while 20 or fewer
  // give an empty list there unread.
  if (references.length === 0 || projectId === INBOX_PROJECT_ID) return [];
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
