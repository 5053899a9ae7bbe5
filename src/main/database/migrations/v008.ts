/*
 * Removes the design rows of threads whose video lies in the agents' scratch directory, and takes
 * the kind "video" from those threads unless they also made a video elsewhere. Both lists are read
 * before the first row is changed, and one directory test serves both, so a folder counts either
 * as scratch or as authored work.
 */
import type { DatabaseSync } from 'node:sqlite';
import { parseAuthoredWorkKinds, serializeAuthoredWorkKinds } from '../thread-row.ts';
import type { Migration } from './schema-upgrade.ts';

export const v008: Migration = {
  version: 8,
  summary: 'video sessions recorded for scratch deliveries are cleared',
  apply(connection) {
    const stray = connection
      .prepare("SELECT thread_id, directory FROM thread_designs WHERE kind = 'video'")
      .all()
      .filter((row) => isAgentScratchDirectory(String(row.directory)))
      .map((row) => String(row.thread_id));
    if (stray.length === 0) return;
    // Threads with a video folder outside the scratch directory; they lose the design row but keep
    // their kinds.
    const authors = new Set(
      connection
        .prepare(`SELECT origin.thread_id, origin.directory
      FROM design_origins AS origin JOIN authored_work_folders AS folder
        ON folder.project_id = origin.project_id AND folder.directory = origin.directory
      WHERE folder.kind = 'video'`)
        .all()
        .filter((row) => !isAgentScratchDirectory(String(row.directory)))
        .map((row) => String(row.thread_id)),
    );
    for (const threadId of stray) clearVideoSession(connection, threadId, authors.has(threadId));
  },
};

/** Clips that an agent delivers into the conversation lie here; they are no work of their own. */
function isAgentScratchDirectory(directory: string): boolean {
  // Matches ".tdl/work" and "./.tdl/work/clip", but not ".tdl/workshop" or an absolute path.
  return /^(\.\/)?\.tdl\/work(\/|$)/.test(directory);
}

function clearVideoSession(connection: DatabaseSync, threadId: string, madeVideo: boolean): void {
  connection.prepare('DELETE FROM thread_designs WHERE thread_id = ?').run(threadId);
  const thread = connection
    .prepare('SELECT authored_work_kind, authored_work_kinds FROM threads WHERE id = ?')
    .get(threadId);
  if (!thread || madeVideo) return;
  const kinds = parseAuthoredWorkKinds(
    typeof thread.authored_work_kinds === 'string' ? thread.authored_work_kinds : null,
  );
  // Only "video" goes: a current kind of "video" becomes null, another one stays, and the list
  // keeps its other entries.
  connection
    .prepare('UPDATE threads SET authored_work_kind = ?, authored_work_kinds = ? WHERE id = ?')
    .run(
      thread.authored_work_kind === 'video' ? null : (thread.authored_work_kind ?? null),
      serializeAuthoredWorkKinds(kinds.filter((kind) => kind !== 'video')),
      threadId,
    );
}
