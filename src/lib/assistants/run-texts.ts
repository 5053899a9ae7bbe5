import { formatDateTimeWithWeekday } from '../formats/date-format.ts';

/** "Run of Wed, Sep 23, 8:05 AM" */
export function assistantRunTitle(startedAt: number): string {
  return `Run of ${formatDateTimeWithWeekday(startedAt)}`;
}

/** What a run begins with; the instructions it follows come with every turn. */
export function assistantRunPrompt(task: { title: string }, assistantName: string | undefined): string {
  const title = task.title.trim();
  return [
    `Run this task now${assistantName ? ` as ${assistantName}` : ''}${title ? `: ${title}` : '.'}`,
    'Do the whole of it as your instructions describe, and end with the result.',
  ].join('\n');
}
