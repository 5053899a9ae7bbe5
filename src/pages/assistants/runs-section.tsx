/*
 * Shows an assistant's history as one list, newest first. Finished runs and their answers are
 * asked of the app in pages, live threads come from the workspace's store, and missed slots from
 * the unattended one; all are merged into lines with a common time. A change in a live run's
 * status makes the app be asked again, so its answer turns up without a reload. Each line then
 * puts its state into a few words.
 */
import { useState } from 'react';
import type { Assistant, BackgroundRun, MissedRun } from '../../lib/types/assistant.ts';
import { failureInWords } from '../../lib/failure-words.ts';
import { brokeOff, undoneBy } from '../../lib/workspace/thread-needs.ts';
import { isAssistantRunThread } from '../../lib/workspace/thread-roles.ts';
import { isThreadBusyStatus, SETTLED_THREAD_STATUSES } from '../../lib/workspace/thread-status.ts';
import { useSelected, useStore } from '../state/store.ts';
import { isAtWork, type ShownThread } from '../state/threads.ts';
import { useWorkspace } from '../state/workspace.ts';
import { faceOf } from '../threads/thread-face.ts';
import { usePause } from '../threads/use-pause.ts';
import { count } from '../ui/count.ts';
import { DetailHeading } from '../ui/patterns/frame.tsx';
import { Mark } from '../ui/mark.tsx';
import { FailedAnswer, StateLine, WorkingLine } from '../ui/state-line.tsx';
import { wait, dayAndTime } from '../ui/times.ts';
import { useAnswer } from '../ui/use-answer.ts';
import { useNow } from '../ui/use-now.ts';
import { firstLine, missedWords } from '../unattended/run-words.ts';
import { unattendedOf } from '../unattended/unattended.ts';
import { dropSecondClick } from '../ui/second-click.ts';

/**
 * Shown at first; each press for more adds three times as many, so 10 grows to 40, then 70.
 */
const FEW = 10;
/** So many are read at once. */
const PAGE = 100;

/**
 * Holds either a run or a missed slot. The other field is typed as undefined, so testing run is
 * enough to tell them apart.
 */
type Line = { at: number } & ({ run: ShownThread; missed?: undefined } | { missed: MissedRun; run?: undefined });

/** What came of each run, the latest first, with those that could not take place. */
export function RunsSection({ assistant }: { assistant: Assistant }) {
  const workspace = useWorkspace();
  const unattended = unattendedOf(workspace);
  const all = useStore(workspace.threads.all);
  const missed = useStore(unattended.missed).filter(({ assistantId }) => assistantId === assistant.id);
  const background = useStore(unattended.runs);
  const [shown, setShown] = useState(FEW);
  const live = [...all.values()].filter((run) => run.assistantId === assistant.id && isAssistantRunThread(run));
  // More than are shown, which tells whether there are more.
  const wanted = (Math.floor(shown / PAGE) + 1) * PAGE;
  // The last argument changes when a live run appears, changes status or goes, or when a larger
  // page is wanted, and so calls for a new reading. With 70 shown, 100 are wanted; with 100 shown,
  // 200 are.
  const answer = useAnswer(
    assistant.id,
    () => workspace.api.invoke('assistant:listRuns', assistant.id, wanted),
    [wanted, ...live.map(({ id, status }) => `${id} ${status}`)].join(),
  );
  // Steps of a second while a run is at work, for its running time; a minute is enough for the
  // rest.
  const now = useNow(live.some(isAtWork) ? 1_000 : 60_000);
  // Stands after the last hook, since React needs the same hooks in the same order on each render.
  if (!answer) return <WorkingLine>Reading its runs</WorkingLine>;

  const { runs: listed = [], deleted = 0 } = answer.value ?? {};
  // Keyed by id, with live threads last: a run found in both places appears once, in its live and
  // therefore newer state.
  const runs = new Map(
    [...listed.map(({ thread }) => thread), ...live].map((run) => [run.id, workspace.threads.shown(run)]),
  );
  const answers = new Map(listed.map(({ thread, answer: words }) => [thread.id, words]));
  // A run stands at the time it was created, a missed slot at the time it was due.
  const lines: Line[] = [
    ...[...runs.values()].map((run) => ({ at: run.createdAt, run })),
    ...missed.map((each) => ({ at: each.dueAt, missed: each })),
  ].toSorted((one, other) => other.at - one.at);
  // A missed slot carries its task as threadId, a run as assistantTaskId; both are compared as the
  // same thing.
  const taskOf = ({ run, missed: slot }: Line) => run?.assistantTaskId ?? slot?.threadId;
  // Counted over all lines read, not just those shown. Lines without a task count together as one
  // more, so a mix of both kinds names the tasks too.
  const hasSeveralTasks = new Set(lines.map(taskOf)).size > 1;
  return (
    <>
      <DetailHeading title="Runs">
        {missed.length > 1 && (
          <button type="button" className="quiet" onClick={() => void unattended.dismissMissed(missed)}>
            Dismiss {count(missed.length, 'missed run')}
          </button>
        )}
      </DetailHeading>
      {answer.failure !== undefined && <FailedAnswer of={answer} />}
      {!lines.length && answer.failure === undefined && (
        <StateLine mark="todo">It has not run yet. Each run gets a line here, with what came of it.</StateLine>
      )}
      {lines
        .slice(0, shown)
        .map((line) =>
          line.run ? (
            <Run
              key={line.run.id}
              run={line.run}
              answer={answers.get(line.run.id) ?? ''}
              unwatched={background.find(({ runThreadId }) => runThreadId === line.run.id)}
              namesTask={hasSeveralTasks}
              now={now}
            />
          ) : (
            <Missed key={line.missed.id} missed={line.missed} namesTask={hasSeveralTasks} now={now} />
          ),
        )}
      {lines.length > shown && (
        <button type="button" className="quiet more-records" onClick={() => setShown(shown + 3 * FEW)}>
          Show {Math.min(3 * FEW, lines.length - shown)} more
        </button>
      )}
      {lines.length <= shown && deleted > 0 && (
        <p className="fact">
          {count(deleted, 'older run')} {deleted === 1 ? 'was' : 'were'} deleted to make room for new ones.
        </p>
      )}
    </>
  );
}

function Run({
  run,
  answer,
  unwatched,
  namesTask,
  now,
}: {
  run: ShownThread;
  answer: string;
  unwatched: BackgroundRun | undefined;
  namesTask: boolean;
  now: number;
}) {
  const workspace = useWorkspace();
  const task = useSelected(workspace.threads.all, (all) => all.get(run.assistantTaskId ?? '')?.title);
  const cards = useSelected(workspace.waiting.cards, (all) => all.get(run.id));
  const pause = usePause(run);
  const face = faceOf(run, cards ?? [], now, pause);
  // Decides what stands at the right: the face's own fact while the run is open, and afterwards
  // how long it took.
  const isSettled = SETTLED_THREAD_STATUSES.includes(run.status);
  // The thread's own error goes first; the summary kept for the unattended run fills in when the
  // thread has none.
  const failure = run.status === 'failed' ? (run.lastError ?? unwatched?.errorSummary) : undefined;
  // The order is the rank: a failure outweighs a wait for approval, then come a pause, work under
  // way, and last what came of it. A run that broke off after writing 'Checked two inboxes' reads
  // 'Broke off. Checked two inboxes' if nothing was undone. When all parts are empty, the status
  // tells a run that has not begun from one that ended silently.
  const state = failure
    ? (failureInWords(failure) ?? failure)
    : run.status === 'awaiting_approval'
      ? 'Waits for you'
      : (pause?.reason ??
        (isThreadBusyStatus(run.status)
          ? 'At work'
          : [
              run.status === 'interrupted' && (brokeOff(run) ? 'Broke off' : 'Stopped'),
              undoneBy(run),
              firstLine(answer),
            ]
              .filter(Boolean)
              .join('. ') || (run.status === 'created' ? 'Has not begun' : 'Ended without an answer')));
  // The task is named in the line only when there are several; otherwise it moves to the tooltip.
  const words = namesTask && task ? `${task}: ${state}` : state;
  const answered = unwatched?.autoAnswered ?? 0;
  return (
    <button
      type="button"
      className={['record', face.tone].filter(Boolean).join(' ')}
      title={[!namesTask && task, words, answered > 0 && `${count(answered, 'question')} answered for you`]
        .filter(Boolean)
        .join('\n')}
      onClick={() => workspace.navigation.openThread(run.id)}
    >
      <Mark name={face.mark} />
      <span className="when">{dayAndTime(run.createdAt, now)}</span>
      <span className="cut">{words}</span>
      <span className="fact">
        {/* Nobody saw when it broke off. */}
        {!isSettled ? face.fact : !brokeOff(run) && wait(run.lastActivity - run.createdAt)}
      </span>
    </button>
  );
}

/**
 * A slot that passed without a run. It has no thread to open, so the line is no button itself but
 * holds two: run it after all, or dismiss it.
 */
function Missed({ missed, namesTask, now }: { missed: MissedRun; namesTask: boolean; now: number }) {
  const unattended = unattendedOf(useWorkspace());
  return (
    <div className="record" title={missed.title} onClickCapture={dropSecondClick}>
      <Mark name="review" label="Missed" />
      <span className="when">{dayAndTime(missed.dueAt, now)}</span>
      <span className="cut">{[namesTask && missed.title, missedWords(missed)].filter(Boolean).join(': ')}</span>
      <button type="button" className="quiet small" onClick={() => void unattended.runMissed(missed)}>
        Run it
      </button>
      <button type="button" className="quiet small" onClick={() => void unattended.dismissMissed([missed])}>
        Dismiss
      </button>
    </div>
  );
}
