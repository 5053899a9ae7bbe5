import { sep } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Statement, WorkerWriteResult } from '../../lib/types/database.ts';
import { canonicalPath, formerPlace } from '../base/contained-path.ts';

const THREADS = 'thread_id IN (SELECT id FROM threads WHERE project_id = ?)';

/**
 * The rows that name a project's folder name its new place: its own, where turns are undone, and what people attached from
 * there, also to what they have yet to send. All do or none, for a project that has moved is not asked about again.
 */
export async function moveProjectRows(
  database: { transactionViaWorker(statements: Statement[]): Promise<WorkerWriteResult> },
  projectId: string,
  from: string,
  to: string,
): Promise<void> {
  // Whoever opened the project through a link chose another path than its files have. What was attached is named by either.
  const [before, after] = await Promise.all([formerPlace(from), canonicalPath(to)]);
  const places = new Map([
    [before, after],
    [from, to],
  ]);
  const attached = [...places].flatMap((folders): Statement[] => {
    const [urlBefore, urlAfter] = folders.map((folder) => `"url":"${pathToFileURL(folder).href}/`);
    const [draftBefore, draftAfter] = folders.map((folder) => `"path":${JSON.stringify(folder + sep).slice(0, -1)}`);
    return [
      {
        sql: `UPDATE agent_messages SET parts = replace(parts, ?, ?) WHERE ${THREADS} AND instr(parts, ?) > 0`,
        params: [urlBefore!, urlAfter!, projectId, urlBefore!],
      },
      {
        sql: 'UPDATE threads SET draft_json = replace(draft_json, ?, ?) WHERE project_id = ? AND instr(draft_json, ?) > 0',
        params: [draftBefore!, draftAfter!, projectId, draftBefore!],
      },
    ];
  });
  const result = await database.transactionViaWorker([
    { sql: 'UPDATE projects SET path = ? WHERE id = ?', params: [to, projectId] },
    {
      // Assistants, who belong to no project, have worked there as well.
      sql: `UPDATE turn_checkpoints
SET data = json_replace(data, '$.before.projectRoot', ?, '$.after.projectRoot', ?)
WHERE json_extract(data, '$.before.projectRoot') = ?`,
      params: [after, after, before],
    },
    ...attached,
    {
      sql: `UPDATE OR REPLACE attachment_grants SET canonical_path = ? || substr(canonical_path, length(?) + 1)
WHERE ${THREADS} AND substr(canonical_path, 1, length(?)) = ?`,
      params: [after, before, projectId, before + sep, before + sep],
    },
  ]);
  if (!result.ok) throw new Error(result.error);
}
