/*
 * Reads a thread's visible messages in order of time, turns them into Markdown and writes that to
 * the requested path. Each step is synchronous, and errors from the database or the file system
 * reach the caller as exceptions.
 */
import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import type { StatementExecutor } from '../../lib/types/database.ts';
import { buildTranscriptMarkdown } from '../../lib/conversation/transcript.ts';
import { atomicWriteSync } from '../base/stored-files.ts';
import { mapMessageRows } from './agent-message-row.ts';
import type { DamagedRowReport } from './agent-message-row.ts';
import type { WorkerOperations, WorkerOutcome } from './worker-protocol.ts';

/**
 * The id settles the order of messages with equal times.
 */
const CONVERSATION_SQL = `SELECT * FROM agent_messages
  WHERE thread_id = ? AND session_id IS NULL AND visibility IN ('conversation', 'working_trace') ORDER BY created_at, id`;

/** Writes a thread's conversation as Markdown. Whatever stood at the destination stays until the new text is complete. */
export function exportTranscript(
  executor: StatementExecutor,
  { threadId, includeTrace, destinationPath }: WorkerOperations['export-transcript']['request'],
  report: DamagedRowReport,
): WorkerOutcome<'export-transcript'> {
  const markdown = buildTranscriptMarkdown(mapMessageRows(executor.all(CONVERSATION_SQL, threadId), false, report), {
    includeTrace,
  });
  // Checked before the disk is touched, so an empty conversation creates no folder and replaces no
  // file.
  if (markdown.trim() === '') return { ok: false, error: 'no conversation to export' };
  mkdirSync(dirname(destinationPath), { recursive: true });
  atomicWriteSync(destinationPath, markdown);
  return { ok: true, path: destinationPath };
}
