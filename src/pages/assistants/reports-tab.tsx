/*
 * Lists the reports that runs have filed as Markdown and shows the chosen one. The files are
 * reached through the assistant's own conversation thread, whose id goes along with each call to
 * list or read. The list is read first, with titles taken from the newest files; the text of the
 * shown report is then read separately and split into the facts the app wrote on top and the
 * report itself.
 */
import { useState } from 'react';
import type { Assistant } from '../../lib/types/assistant.ts';
import { ASSISTANT_SPACE_ID } from '../../lib/types/thread.ts';
import { Markdown } from '../conversation/markdown/markdown.tsx';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Detail } from '../ui/patterns/frame.tsx';
import { List } from '../ui/patterns/list.tsx';
import { FailedAnswer, StateLine, WorkingLine } from '../ui/state-line.tsx';
import { dayAndTime, moment } from '../ui/times.ts';
import { useAnswer } from '../ui/use-answer.ts';
import { useNow } from '../ui/use-now.ts';
import { isTask } from './assistants.ts';
import { MoreMenu } from './more-menu.tsx';

const FOLDER = 'reports';
/** As runs name them: the time and the first letters of their thread. */
const FILE_NAME = /^(\d{4})-(\d\d)-(\d\d)-(\d\d)(\d\d)(\d\d)/;
/** Ends what the app wrote above the report itself. */
const HEAD_END = '\n---\n';
/**
 * Each title costs a read of its file, so older reports beyond this many go by their file name.
 */
const MOST_TITLES = 60;

interface Report {
  path: string;
  /** In whose folder it lies. */
  threadId: string;
  title: string;
  at: number;
}

/** What runs filed to be read again. It outlives their conversations. */
export function ReportsTab({ assistant }: { assistant: Assistant }) {
  const { api, threads } = useWorkspace();
  // The latest change to one of its runs, tasks left out. It goes to useAnswer below, so that the
  // list is read again after a run has moved on. The 0 stands in when there are no threads, where
  // Math.max would give -Infinity.
  const ended = useSelected(threads.all, (all) =>
    Math.max(0, ...all.values().map((run) => (run.assistantId === assistant.id && !isTask(run) ? run.updatedAt : 0))),
  );
  const read = ({ path, threadId }: Pick<Report, 'path' | 'threadId'>) =>
    api.invoke('projectFiles:read', ASSISTANT_SPACE_ID, path, undefined, threadId);
  const answer = useAnswer(
    assistant.id,
    async (): Promise<Report[]> => {
      // Its tasks may work in projects; this conversation is always at home.
      const threadId = (await api.invoke('assistant:getKnowledgeThread', assistant.id))?.id;
      if (!threadId) return [];
      const list = (folder: string) => api.invoke('projectFiles:list', ASSISTANT_SPACE_ID, folder, undefined, threadId);
      // Looks in the home folder first: before the first report there is no such folder to list,
      // and that counts as empty, not as a failure.
      if (!(await list('')).some(({ path }) => path === FOLDER)) return [];
      const files = (await list(FOLDER)).filter(({ name }) => name.endsWith('.md')).toSorted(byNameDown);
      return Promise.all(
        files.map(async ({ name, path }, index) => {
          // A file that can't be read costs its title alone. Without the catch, Promise.all would
          // reject and the whole list would fail.
          const text = index < MOST_TITLES ? await read({ path, threadId }).catch(() => null) : null;
          return { path, threadId, at: timeOf(name), title: /^# (.+)$/m.exec(text?.content ?? '')?.[1] ?? name };
        }),
      );
    },
    ended,
  );
  const now = useNow(60_000);
  const [chosen, choose] = useState<string | null>(null);
  const reports = answer?.value ?? [];
  // Falls back to the newest when nothing is chosen or the chosen file is gone.
  const shown = reports.find(({ path }) => path === chosen) ?? reports[0];
  const text = useAnswer(shown?.path ?? '', async () => (shown ? read(shown) : null));
  const [head = '', ...rest] = text?.value?.content.split(HEAD_END) ?? [];
  // Only the first divider separates: 'A---B---C', each rule on its own line, gives head A and
  // body B---C, with the later rule put back. Without a divider the whole text is the body.
  const body = rest.length > 0 ? rest.join(HEAD_END) : head;
  // Takes the list lines of the head, without the link to the run and the unsurprising status: '-
  // Status: Failed' becomes 'Status: Failed', while '- Status: Completed' is dropped.
  const facts =
    rest.length > 0 ? [...head.matchAll(/^- (?!Run:|Status: Completed)(.+)$/gm)].map(([, fact]) => fact) : [];
  return (
    <List
      label="Reports"
      search={reports.length > 8}
      groups={[
        {
          items: reports.map(({ path, title, at }) => ({
            id: path,
            name: title,
            mark: 'done',
            markLabel: 'Report',
            fact: moment(at, now),
          })),
        },
      ]}
      chosen={shown?.path}
      onChoose={choose}
      actions={<MoreMenu assistant={assistant} />}
    >
      {!answer && <WorkingLine>Reading the reports</WorkingLine>}
      {answer?.failure !== undefined && <FailedAnswer of={answer} />}
      {answer?.value && !shown && (
        <StateLine mark="todo">
          No report yet. A run leaves one here when it found something worth reading again.
        </StateLine>
      )}
      {shown && (
        <Detail title={shown.title} lead={[dayAndTime(shown.at, now), ...facts].join(', ')}>
          {text?.failure !== undefined && <FailedAnswer of={text} />}
          {body && <Markdown text={body} />}
        </Detail>
      )}
    </List>
  );
}

/**
 * Names start with the time, largest unit first, so descending names put the newest report on top.
 */
const byNameDown = (one: { name: string }, other: { name: string }): number => (one.name < other.name ? 1 : -1);

function timeOf(name: string): number {
  // The first element is the whole match and is skipped. '2026-09-23-080500' gives 8:05 on 23
  // September on the local clock; months count from 0, hence the 9 becomes 8.
  const [, year, month, day, hours, minutes, seconds] = FILE_NAME.exec(name)?.map(Number) ?? [];
  return new Date(year ?? 0, (month ?? 1) - 1, day, hours, minutes, seconds).getTime();
}
