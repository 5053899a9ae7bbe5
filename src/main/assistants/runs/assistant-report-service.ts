/*
 * Files the report of an assistant's run as a Markdown document in the assistant's workspace.
 * `writeAssistantReport` rejects threads and reports that do not qualify, makes sure the folder
 * exists, builds the document once and then tries file names until one is free. The status table
 * serves twice, as the wording in the document and as the test for whether a run is over.
 */
import { posix } from 'node:path';
import { assistantPriorityLabel } from '../../../lib/assistants/reporting.ts';
import { assistantResultText } from '../../../lib/conversation/assistant-result.ts';
import { errorCode } from '../../../lib/error-code.ts';
import { formatDateTime } from '../../../lib/formats/date-format.ts';
import type { AssistantPriority } from '../../../lib/types/assistant.ts';
import { ASSISTANT_SPACE_ID, type Thread } from '../../../lib/types/thread.ts';
import { isAssistantSetupThread } from '../../../lib/workspace/thread-roles.ts';
import type { ThreadStatus } from '../../../lib/workspace/thread-status.ts';
import { replaceFile } from '../../base/replace-file.ts';
import type { FiledReport } from '../../chat/chat-engine/workflows/assistant-units.ts';
import { assistantThreadWorkspaceDirectory } from '../../threads/thread-workspaces.ts';
import type { StorageEngine } from '../../storage/storage-engine.ts';

/** In the assistant's workspace. */
export const ASSISTANT_REPORTS_DIRECTORY = 'reports';

/** By the statuses that end a run. One that waits for the user or for a retry is not over. */
const STATUS_LABELS: Partial<Record<ThreadStatus, string>> = {
  completed: 'Completed',
  failed: 'Failed',
  interrupted: 'Stopped',
};

/**
 * `title` heads the document and is returned with the filed report; `assistantName` and
 * `taskTitle` step in for the heading when it is blank.
 */
export interface AssistantReportInput {
  thread: Thread;
  title: string;
  taskTitle: string;
  assistantName?: string | undefined;
  priority?: AssistantPriority | undefined;
  report: string;
  status: ThreadStatus;
  /** When the turn ended. */
  at: number;
}

/** The threads in which an assistant works. */
export function isAssistantReportThread(thread: Thread): boolean {
  return thread.projectId === ASSISTANT_SPACE_ID && Boolean(thread.assistantId) && !isAssistantSetupThread(thread);
}

export function assistantReportIsTerminal(status: ThreadStatus): boolean {
  // Follows the table above, so giving a further status a label also makes it count as an end.
  return STATUS_LABELS[status] !== undefined;
}

/** Keeps a run's report where it outlives the thread. Null when there is nothing to keep. */
export async function writeAssistantReport(
  storage: Pick<StorageEngine, 'ensureDirectory' | 'resolve'>,
  input: AssistantReportInput,
): Promise<FiledReport | null> {
  const { thread, report, title, at } = input;
  // A report of nothing but whitespace counts as empty, and no folder is created for it.
  if (!isAssistantReportThread(thread) || report.trim() === '') return null;
  const workspace = assistantThreadWorkspaceDirectory(thread.id, thread.assistantId);
  await storage.ensureDirectory(posix.join(workspace, ASSISTANT_REPORTS_DIRECTORY));
  const document = buildAssistantReportDocument(input);
  // Ends with the first free name, or with an error other than a taken name, which `writeNew`
  // throws on. The document stays the same; only the number in the name changes.
  for (let taken = 0; ; taken += 1) {
    const path = posix.join(ASSISTANT_REPORTS_DIRECTORY, assistantReportFileName(at, thread.id, taken));
    const file = storage.resolve(posix.join(workspace, path));
    // `path` is relative to the workspace, while `file` is the location that the storage resolved.
    if (await writeNew(file, document)) return { title, file, path };
  }
}

/** Sorts by time. Runs of one day begin their ids alike, so a name that is taken gets a number. */
export function assistantReportFileName(at: number, threadId: string, taken = 0): string {
  // The parts are read in local time. Zero padding keeps names in order of time when sorted as
  // text: 9:07:03 becomes 090703 and so comes before 101500.
  const date = new Date(at);
  const two = (part: number) => String(part).padStart(2, '0');
  const day = [date.getFullYear(), two(date.getMonth() + 1), two(date.getDate())].join('-');
  const time = [date.getHours(), date.getMinutes(), date.getSeconds()].map(two).join('');
  // The first try has no number and the second gets 2: for thread "a1b2c3d4" at 9:07:03 with
  // `taken` 1, the name ends in "-090703-a1b2c3-2.md".
  return `${day}-${time}-${threadId.slice(0, 6)}${taken > 0 ? `-${taken + 1}` : ''}.md`;
}

/**
 * The heading is the first non-blank of title, assistant name, task title and "Report". The task
 * gets its own line only when it differs from a known assistant name, and a status without a label
 * appears as it is.
 */
export function buildAssistantReportDocument(input: AssistantReportInput): string {
  const { priority, status, report, at } = input;
  const assistantName = input.assistantName?.trim() ?? '';
  const taskTitle = input.taskTitle.trim();
  return [
    `# ${input.title.trim() || assistantName || taskTitle || 'Report'}`,
    '',
    `- Run: ${formatDateTime(at)}`,
    `- Status: ${STATUS_LABELS[status] ?? status}`,
    ...(assistantName && taskTitle && assistantName !== taskTitle ? [`- Task: ${taskTitle}`] : []),
    ...(priority ? [`- Agreed urgency: ${assistantPriorityLabel(priority)}`] : []),
    '',
    '---',
    '',
    assistantResultText(report),
    '',
  ].join('\n');
}

/** False when the name is taken. */
async function writeNew(file: string, text: string): Promise<boolean> {
  // The exclusive write itself reveals a taken name, so no separate look beforehand could go
  // stale. Other errors must pass through, or the caller's loop would go on trying new names
  // without end.
  try {
    await replaceFile(file, text, { exclusive: true });
    return true;
  } catch (error) {
    if (errorCode(error) === 'EEXIST') return false;
    throw error;
  }
}
