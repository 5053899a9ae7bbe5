/*
 * Draws the lists in the rail about work that went on without the reader: runs that ended or were
 * missed, questions that were answered for them, and what will go on later. The data lives in
 * stores of the workspace and of the unattended state, so an act on a line goes there and the
 * lists follow from the stores. Every kind of entry is turned into the same sort of line, and the
 * lines are sorted or grouped before a shared section cuts long lists short.
 */
import { CirclePause, CirclePlay, Play, X } from 'lucide-react';
import { useEffect, useState, type ReactNode } from 'react';
import { NOBODY_ANSWERED } from '../../lib/conversation/unanswered-questions.ts';
import type { BackgroundRun, MissedRun } from '../../lib/types/assistant.ts';
import type { AutoAnswer } from '../../lib/types/auto-answer.ts';
import type { FollowUpNotice } from '../../lib/types/follow-up.ts';
import { ASSISTANT_SPACE_ID } from '../../lib/types/thread.ts';
import { isOrchestrationChildThread } from '../../lib/workspace/thread-roles.ts';
import { useRunName } from '../assistants/run-name.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { ThreadItem } from '../threads/thread-item.tsx';
import { LineWithActs } from '../ui/line-with-acts.tsx';
import { Mark, type MarkName } from '../ui/mark.tsx';
import { dayAndTime, timesInWords } from '../ui/times.ts';
import { useAnswer } from '../ui/use-answer.ts';
import { useNow } from '../ui/use-now.ts';
import { decisionOf, describeRun, missedWords, questionOf } from './run-words.ts';
import { unattendedOf } from './unattended.ts';

/**
 * So many lines a list shows before the rest hides behind a button.
 */
const SHOWN = 5;

/** What happened without the reader, what was decided for them, and what goes on without them. */
export function RailLists() {
  const workspace = useWorkspace();
  const unattended = unattendedOf(workspace);
  useEffect(() => unattended.load(), [unattended]);
  const all = useStore(workspace.threads.all);
  const pauses = useStore(workspace.pauses.all);
  const runs = useStore(unattended.runs);
  const missed = useStore(unattended.missed);
  // The order matters: the grouping below shows the first entry of each thread and merely counts
  // the others. Entries of threads A, A, B give one line for A with `times` 2 and one for B with
  // 1.
  const answers = useStore(workspace.waiting.ranOut);

  // Follow-ups and paused threads come from different stores, so each is reduced to a time and a
  // finished line. That lets them be sorted together, the soonest first.
  const goingOn = [
    ...useStore(unattended.followUps).map((followUp) => ({
      at: followUp.dueAt,
      line: <FollowUp key={followUp.id} followUp={followUp} />,
    })),
    ...[...all.values()].flatMap((thread) => {
      // A paused thread whose end is not known has no time to sort by and is left out.
      const at = thread.status === 'working-paused' ? pauses.get(thread.id)?.until : undefined;
      return at === undefined
        ? []
        : [{ at, line: <ThreadItem key={thread.id} thread={thread} open={false} explained /> }];
    }),
  ];
  return (
    <>
      <Lines
        title="While you were away"
        clear="Dismiss all"
        onClear={() => {
          // One button clears two kinds of entries, and either may be empty, so each is sent only
          // if it holds something. In the list itself failed runs come first whatever their time:
          // one that failed at 9:00 stands above one completed at 11:00.
          if (runs.length > 0) void unattended.acknowledge(runs);
          if (missed.length > 0) void unattended.dismissMissed(missed);
        }}
      >
        {[
          ...runs.map((run) => ({
            failed: run.outcome !== 'completed',
            at: run.settledAt ?? run.startedAt,
            line: <Run key={run.runThreadId} run={run} />,
          })),
          ...missed.map((run) => ({ failed: false, at: run.dueAt, line: <Missed key={run.id} run={run} /> })),
        ]
          // A long list ends in "Show more", which must hide no failure.
          .sort((a, b) => Number(b.failed) - Number(a.failed) || b.at - a.at)
          .map(({ line }) => line)}
      </Lines>
      <Lines title="Answered for you" clear="Dismiss all" onClear={() => void unattended.dismissAnswers()}>
        {[...Map.groupBy(answers, ({ threadId }) => threadId)].map(([threadId, [last, ...earlier]]) =>
          last ? <Answered key={threadId} answer={last} times={1 + earlier.length} /> : null,
        )}
      </Lines>
      <Lines title="Goes on by itself">{goingOn.sort((a, b) => a.at - b.at).map(({ line }) => line)}</Lines>
    </>
  );
}

/**
 * A section with a title, an optional button for the whole list, and the lines, of which a long
 * list shows the first ones.
 */
function Lines({
  title,
  clear,
  onClear,
  children,
}: {
  title: string;
  clear?: string;
  onClear?: () => void;
  children: ReactNode[];
}) {
  const [whole, setWhole] = useState(false);
  // An empty list leaves no heading behind. This stands after `useState`, because hooks must run
  // in the same order on every render.
  if (children.length === 0) return null;
  const hidden = whole ? 0 : Math.max(0, children.length - SHOWN);
  return (
    <section aria-label={title} className="unread">
      <header>
        <h2>{title}</h2>
        {onClear && (
          <button type="button" className="quiet" onClick={onClear}>
            {clear}
          </button>
        )}
      </header>
      {children.slice(0, children.length - hidden)}
      {hidden > 0 && (
        <button type="button" className="item more past" onClick={() => setWhole(true)}>
          <span className="name">Show {hidden} more</span>
        </button>
      )}
    </section>
  );
}

function Item({
  mark,
  tone,
  name,
  at,
  times = 1,
  children,
  onOpen,
}: {
  mark: MarkName;
  tone: 'fresh' | 'ended' | '';
  name: string;
  at: number;
  times?: number;
  /**
   * Has to be plain text, since it also goes into the tooltip under the name.
   */
  children: string;
  onOpen: () => void;
}) {
  // The time is worded against a clock that moves each minute, so the words stay right while the
  // line stands there.
  const when = dayAndTime(at, useNow(60_000));
  return (
    <button type="button" className={`item ${tone}`} title={`${name}\n${children}`} onClick={onOpen}>
      <Mark name={mark} />
      <span className="name">{name}</span>
      <span className="fact">{times > 1 ? timesInWords(times, when) : when}</span>
      <span className="excerpt">{children}</span>
    </button>
  );
}

function Run({ run }: { run: BackgroundRun }) {
  const workspace = useWorkspace();
  const unattended = unattendedOf(workspace);
  // Asked once per run. Until the answer is in, or if it fails, the line stands with an empty
  // excerpt.
  const words = useAnswer(run.runThreadId, () => describeRun(workspace.api, run))?.value;
  const name = useRunName(run.assistantId, words?.task) || 'A run';
  // The outcome is looked at first, so a failed run is marked at once, without waiting for its
  // words. A completed one starts as `fresh` and turns to `review` if the words say `isShort`.
  const mark = run.outcome !== 'completed' ? 'fail' : words?.isShort ? 'review' : 'fresh';
  return (
    <LineWithActs name={name} acts={[{ label: 'Dismiss', icon: X, run: () => void unattended.acknowledge([run]) }]}>
      <Item
        mark={mark}
        tone={mark === 'fresh' ? 'fresh' : 'ended'}
        name={name}
        at={run.settledAt ?? run.startedAt}
        onOpen={() => {
          // Opening a run counts as having read it, so the line is acknowledged as well. Neither
          // call waits for the other.
          void workspace.openFrom(ASSISTANT_SPACE_ID, run.runThreadId);
          void unattended.acknowledge([run]);
        }}
      >
        {words?.outcome ?? ''}
      </Item>
    </LineWithActs>
  );
}

/**
 * Unlike a finished run, a missed one is not dismissed by being opened: it still waits for the
 * reader to run it or dismiss it.
 */
function Missed({ run }: { run: MissedRun }) {
  const workspace = useWorkspace();
  const unattended = unattendedOf(workspace);
  const name = useRunName(run.assistantId, run.title);
  return (
    <LineWithActs
      name={name}
      acts={[
        { label: 'Run it', icon: Play, run: () => void unattended.runMissed(run) },
        { label: 'Dismiss', icon: X, run: () => void unattended.dismissMissed([run]) },
      ]}
    >
      <Item
        mark="review"
        tone=""
        name={name}
        at={run.dueAt}
        onOpen={() => void workspace.openFrom(ASSISTANT_SPACE_ID, run.threadId)}
      >
        {missedWords(run)}
      </Item>
    </LineWithActs>
  );
}

/** The newest of a thread's, and how many there are. */
function Answered({ answer, times }: { answer: AutoAnswer; times: number }) {
  const workspace = useWorkspace();
  const unattended = unattendedOf(workspace);
  const name = questionOf(answer);
  const thread = useStore(workspace.threads.all).get(answer.threadId);
  // The thread may not be in the store, and then this is undefined; for a thread that is no
  // orchestration child it is false. Both become an empty text below, so neither word gets into
  // the excerpt.
  const worker = thread && isOrchestrationChildThread(thread) && `${thread.title}. `;
  // Compared with `NOBODY_ANSWERED` for the mark: `done` needs both the outcome `auto-answered`
  // and a real decision.
  const decision = decisionOf(answer);
  return (
    <LineWithActs
      name={name}
      acts={[{ label: 'Dismiss', icon: X, run: () => unattended.dismissAnswersIn(answer.threadId) }]}
    >
      <Item
        mark={answer.outcome === 'auto-answered' && decision !== NOBODY_ANSWERED ? 'done' : 'stop'}
        tone=""
        name={name}
        at={answer.at}
        times={times}
        onOpen={() => void workspace.openFrom(answer.projectId, answer.threadId)}
      >
        {`${worker || ''}${decision}`}
      </Item>
    </LineWithActs>
  );
}

function FollowUp({ followUp }: { followUp: FollowUpNotice }) {
  const workspace = useWorkspace();
  const unattended = unattendedOf(workspace);
  const { projectId, threadId, dueAt, note, paused, heldFor } = followUp;
  // The note stands in as the name when the thread is not in the store.
  const name = useStore(workspace.threads.all).get(threadId)?.title ?? note;
  // Calling this with an action only makes the handler; the change is sent when that handler runs.
  // That is why it can be called while the acts are put together.
  const change = (action: 'pause' | 'resume' | 'cancel') => () => void unattended.changeFollowUp(followUp, action);
  return (
    <LineWithActs
      name={name}
      acts={[
        paused
          ? { label: 'Resume', icon: CirclePlay, run: change('resume') }
          : { label: 'Pause', icon: CirclePause, run: change('pause') },
        { label: 'Cancel', icon: X, run: change('cancel') },
      ]}
    >
      <Item
        mark={paused ? 'stop' : 'pause'}
        tone=""
        name={name}
        at={dueAt}
        onOpen={() => void workspace.openFrom(projectId, threadId)}
      >
        {paused ? `${heldFor ?? 'Held back'}: ${note}` : note}
      </Item>
    </LineWithActs>
  );
}
