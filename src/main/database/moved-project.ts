import { sep } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Statement, WorkerWriteResult } from '../../lib/types/database.ts';

const THREADS = 'thread_id IN (SELECT id FROM threads WHERE project_id = ?)';

/**
 * The rows that name a project's folder name its new place: its own, where turns are undone, and what people attached from
 * there. All do or none, for a project that has moved is not asked about again.
 */
export async function moveProjectRows(
  database: { transactionViaWorker(statements: Statement[]): Promise<WorkerWriteResult> },
  projectId: string,
  from: string,
  to: string,
): Promise<void> {
  const [urlBefore, urlAfter] = [from, to].map((folder) => `"url":"${pathToFileURL(folder).href}/`);
  const result = await database.transactionViaWorker([
    { sql: 'UPDATE projects SET path = ? WHERE id = ?', params: [to, projectId] },
    {
      sql: `UPDATE turn_checkpoints
SET data = json_replace(data, '$.before.projectRoot', ?, '$.after.projectRoot', ?)
WHERE project_id = ? AND json_extract(data, '$.before.projectRoot') = ?`,
      params: [to, to, projectId, from],
    },
    {
      sql: `UPDATE agent_messages SET parts = replace(parts, ?, ?) WHERE ${THREADS} AND instr(parts, ?) > 0`,
      params: [urlBefore!, urlAfter!, projectId, urlBefore!],
    },
    {
      sql: `UPDATE OR REPLACE attachment_grants SET canonical_path = ? || substr(canonical_path, length(?) + 1)
WHERE ${THREADS} AND substr(canonical_path, 1, length(?)) = ?`,
      params: [to, from, projectId, from + sep, from + sep],
    },
  ]);
  if (!result.ok) throw new Error(result.error);
}
