import type { Database } from '../../database/database.ts';
import { Logger } from '../../base/logger.ts';

export interface NoticedDelivery {
  projectId: string;
  threadId: string;
  text: string;
  deliver: (text: string) => Promise<void>;
  /** Before the delivery, when the agent gets more than the text. */
  recordTransport?: (text: string) => Promise<void>;
}

interface Notice {
  directory: string;
  destination: string;
  revision: string;
}

/** Hands a message to a thread's agent and tells it of folders that the user has moved since the last one. */
export async function deliverWithWorkPathNotices(
  database: Pick<Database, 'queryViaWorker' | 'transactionViaWorker'>,
  { projectId, threadId, text, deliver, recordTransport }: NoticedDelivery,
): Promise<void> {
  const read = await database.queryViaWorker<Notice>(
    `SELECT directory, destination, revision FROM work_path_notices
     WHERE project_id = ? AND thread_id = ? ORDER BY directory`,
    [projectId, threadId],
  );
  if (!read.ok) throw new Error('Could not read pending work path updates');
  const notices = read.rows;
  if (notices.length === 0) return deliver(text);
  const noticed = withNotices(notices, text);
  await recordTransport?.(noticed);
  await deliver(noticed);
  // By revision: a folder that was moved meanwhile is still to be told of.
  const write = await database.transactionViaWorker(
    notices.map(({ directory, revision }) => ({
      sql: 'DELETE FROM work_path_notices WHERE project_id = ? AND thread_id = ? AND directory = ? AND revision = ?',
      params: [projectId, threadId, directory, revision],
    })),
  );
  if (!write.ok)
    Logger.error('Delivered work path updates could not be acknowledged', { projectId, threadId, error: write.error });
}

function withNotices(notices: readonly Notice[], text: string): string {
  return [
    '[update notice]',
    'The user moved or renamed these design/video folders in this project:',
    ...notices.map(({ directory, destination }) => `${JSON.stringify(directory)} -> ${JSON.stringify(destination)}`),
    'Use the new locations for every later file operation, command, preview and checkpoint. Paths in earlier messages are outdated. Moving one folder does not change where the project saves new work by default.',
    '',
    '[user message]',
    text,
  ].join('\n');
}
