/*
 * Reads what a thread has to show besides its messages: the text of its plan or progress document,
 * and the artifacts made in it. The document is read straight from disk after its path has been
 * checked, while the artifacts come from a service that is given the thread, its messages and the
 * project path. A missing document or thread gives null or an empty list, but a path or id that is
 * not allowed throws.
 */
import { readFile, realpath } from 'node:fs/promises';
import { basename, isAbsolute } from 'node:path';
import type { GeneratedArtifact, PlanArtifact } from '../../../../lib/types/generated-artifact.ts';
import { validateEntityId } from '../../../../lib/validation.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { resolveProjectPath } from '../changes/turn-paths.ts';

const PLAN_DOCUMENTS = ['plan.md', 'progress.md'];

/** A thread's plan or progress; nothing when it has none. */
export async function readPlanArtifact(path: string): Promise<PlanArtifact | null> {
  // A link of that name could lead to any file.
  const file = isAbsolute(path) ? await realpath(path).catch(() => path) : path;
  // Both the given path and the one it resolves to must pass. If nothing can be resolved, the
  // given path is checked twice, and the failed read then gives null.
  if (![path, file].every(isPlanDocument))
    throw new TypeError('Only the plan and the progress of a thread can be read here');
  const text = await readFile(file, 'utf8').catch(() => '');
  return text.trim() === '' ? null : { text, path };
}

/** The pictures that the thread's agents made, newest first. */
export async function listArtifacts(
  host: ChatEngine,
  projectId: string,
  threadId: string,
): Promise<GeneratedArtifact[]> {
  validateEntityId(projectId, 'Project ID');
  validateEntityId(threadId, 'Thread ID');
  // A thread that is still being created would not be found below, and the list would come back
  // empty.
  await host.threadCreation.awaitReady(threadId);
  const thread = await host.threadManager.getThread(projectId, threadId);
  if (!thread) return [];
  const [messages, projectPath] = await Promise.all([
    host.units['messages-load'].loadMessages(projectId, threadId),
    resolveProjectPath(host, projectId),
  ]);
  return host.state.generatedArtifactService.artifactsFor(thread, projectPath, messages);
}

function isPlanDocument(path: string): boolean {
  // All three must hold: /a/.tdl/t/plan.md passes, while /a/plan.md lacks the folder and
  // /a/.tdl/t/notes.md has the wrong name.
  return isAbsolute(path) && PLAN_DOCUMENTS.includes(basename(path)) && /[\\/]\.tdl[\\/]/.test(path);
}
