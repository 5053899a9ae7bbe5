/*
 * Draws a turn stretch by stretch: the question where the turn opens, then the items of the
 * answer, then what belongs to its end. `StretchView` passes the items through `asRead`, takes out
 * those that are shown elsewhere, and works out for the rest whether they are running; `Item` then
 * picks a view by kind. Both are memoised and compare their props by identity, so callers need to
 * hand over the same stretch and item objects for as long as the content is unchanged, or long
 * conversations are drawn anew with each word that arrives.
 */
import { Copy } from 'lucide-react';
import { memo, useContext, useMemo, useState, type ReactNode } from 'react';
import type { AgentTaskItem } from '../../lib/conversation/agent-task-list.ts';
import { saidAt } from '../../lib/conversation/said-at.ts';
import { CONNECTION_LOST, CONNECTION_WAIT } from '../../lib/connection-failure.ts';
import { withoutApiAccess } from '../../lib/assignment/api-access.ts';
import type { TurnCheckpointSummary } from '../../lib/types/checkpoint.ts';
import { ChangesElsewhere } from '../changes/changes-elsewhere.tsx';
import { ChangesBefore, TurnChanges } from '../changes/turn-changes.tsx';
import type { Changes } from '../changes/changes.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { Mark } from '../ui/mark.tsx';
import { inWords, timesInWords } from '../ui/times.ts';
import { useNow, useWhen } from '../ui/use-now.ts';
import { AgentRow } from './steps/agent-row.tsx';
import { AnswerWords } from './answer-words.ts';
import { AskActions } from './ask-actions.tsx';
import { DidRow } from './steps/did-row.tsx';
import { Failure } from './failure.tsx';
import { wordsOf } from './heard-words.ts';
import { HeldSteer } from './held-steer.tsx';
import { copyFormatted } from './markdown/copy-formatted.ts';
import { Picture, ShownWith } from './markdown/picture.tsx';
import { ShownFile } from './shown-file.tsx';
import { Speaker } from './speaker.tsx';
import { ThoughtRow } from './steps/thought-row.tsx';
import { LookedRow, ToolRow } from './steps/tool-row.tsx';
import { answerOf, asRead, type Ask, type Stretch, type Turn, type TurnItem } from './turns.ts';
import { Slot } from '../ui/slot.tsx';
import { plainWords } from '../state/plain-words.ts';
import { useWorkspace } from '../state/workspace.ts';

interface Props {
  stretch: Stretch;
  /** What the answer is about; unknown when the question lies before everything that is loaded. */
  ask: Ask | undefined;
  /** The turn that begins here, with its question. */
  opened: Turn | undefined;
  /** The turn whose answer has ended here. */
  ended?: Turn | undefined;
  /** The answer goes on in the next stretch. */
  goesOn: boolean;
  /** Nothing stands above it. */
  first: boolean;
  folder: string;
  /**
   * Without it no changes are drawn, neither those before a `did` item nor those of the turn,
   * whatever `changed` holds.
   */
  changes?: Changes;
  /** What the turn changed, once that is known. */
  changed?: TurnCheckpointSummary | undefined;
  /** It was at work on another machine. */
  elsewhere?: boolean;
  /** The turn is being written. */
  running: boolean;
  /** Calls that a card asks about, and the failure that is told below: they stand there and nowhere else. */
  shownElsewhere?: ReadonlySet<string> | undefined;
  /** When the reader last left; what came later stands below a line. */
  leftAt?: number | null;
  /** It belongs to no thread's conversation, whose messages can be worked with. */
  aside?: boolean;
  /** What can be done with the question there. */
  actions?: ReactNode;
  /**
   * Stands at the end of the column, below the answer and its changes.
   */
  children?: ReactNode;
}

export const StretchView = memo(function StretchView({
  stretch,
  ask,
  opened,
  ended,
  goesOn,
  first,
  folder,
  changes,
  changed,
  elsewhere,
  running,
  shownElsewhere,
  leftAt = null,
  aside = false,
  actions,
  children,
}: Props) {
  // The time is needed for the left-off line alone, so a stretch without one passes null.
  const now = useNow(leftAt === null ? null : 60_000);
  // Kept per stretch, so that rows which `asRead` puts together stay the same objects when another
  // prop changes, and the memoised `Item` can skip them.
  const all = useMemo(() => asRead(stretch.items), [stretch]);
  // The set mixes two sorts of ids: a tool is looked up by the id of its call, anything else by
  // its own.
  const items = shownElsewhere?.size
    ? all.filter((item) => !shownElsewhere.has(item.kind === 'tool' ? item.part.callID : item.id))
    : all;
  // Counted after the filter, so that it matches the index in the loop below. With items at 5, 8
  // and 12 and `leftAt` 8 it is 2, and the line stands above the third. When nothing is newer it
  // is -1, which no index equals.
  const unseen = leftAt === null ? -1 : items.findIndex((item) => item.time > leftAt);
  // What ran when a turn broke off does not run again when it goes on.
  const broken = items.findLastIndex(({ kind }) => kind === 'error');
  // With an error as the third of five items, `broken` is 2 and just the last two can count as
  // running. Without an error it is -1, which holds nothing back.
  return (
    <article className={['turn', first && 'begins', goesOn && 'goes-on'].filter(Boolean).join(' ')}>
      {opened?.ask && (
        <div className="asked">
          <Question turn={{ ...opened, ask: opened.ask }} aside={aside} actions={actions} />
          <div className="rest">
            <Passed ask={opened.ask} />
          </div>
        </div>
      )}
      {ask && <Passed ask={ask} />}
      <div className="col">
        {items.map((item, index) => [
          index === unseen && leftAt !== null && (
            <p key="left-off" className="left-off">
              You left here {inWords(leftAt, now)}
            </p>
          ),
          changes && item.kind === 'did' && (
            <ChangesBefore key="changes" changes={changes} messageId={item.messageId} />
          ),
          <ShownWith key={item.id} value={item}>
            <Item
              item={item}
              folder={folder}
              running={running && index > broken}
              last={running && !goesOn && index === items.length - 1}
            />
          </ShownWith>,
        ])}
        {ended && (
          <div className="answer-actions">
            <CopyAnswer turn={ended} />
            <Slot name="AnswerActions" props={{ turn: ended }} />
          </div>
        )}
        {changes && changed && <TurnChanges changes={changes} turn={changed} />}
        {ended && elsewhere && <ChangesElsewhere />}
        {children}
      </div>
    </article>
  );
});

function CopyAnswer({ turn }: { turn: Turn }) {
  const { notices } = useWorkspace();
  const { said } = useContext(AnswerWords);
  const answer = answerOf(turn, said);
  // The return has to stay below the hooks, which React needs to be called in the same order at
  // each drawing.
  if (answer === '') return null;
  return (
    <IconButton label="Copy the answer" icon={Copy} onClick={() => void notices.attempt(() => copyFormatted(answer))} />
  );
}

/** A whole turn, for conversations that stay short. */
export function TurnView({
  turn,
  first,
  children,
  ...rest
}: Pick<Props, 'first' | 'folder' | 'running' | 'aside' | 'actions' | 'children'> & { turn: Turn }) {
  const last = turn.stretches.length - 1;
  // Of three stretches, the first gets the question, the first two go on, and the third gets the
  // children. `running` goes to all of them; `goesOn` keeps the earlier ones from showing their
  // last item as still being written. A turn without stretches draws nothing, not even the
  // children.
  return turn.stretches.map((stretch, index) => (
    <StretchView
      key={stretch.id}
      stretch={stretch}
      ask={turn.ask}
      opened={index ? undefined : turn}
      goesOn={index < last}
      first={first && !index}
      {...rest}
    >
      {index === last && children}
    </StretchView>
  ));
}

/** What was said of elements of pages and of passages, and of which. */
const remarksOf = ({ text, message: { references = [] } }: Ask): string[] =>
  references.flatMap(({ label, comment }) => {
    // A reference without a comment gives no remark.
    if (!comment) return [];
    // Where the question already contains the comment, the label is enough; otherwise the reader
    // would see the same words twice.
    return text.includes(comment) ? `On ${label}` : `On ${label}: ${comment}`;
  });

/** The first line of the question, in view while the reader is anywhere in its answer. */
function Passed({ ask }: { ask: Ask }) {
  // This repeats the question, so it is hidden from screen readers, and its words stand in
  // `data-text`, where they add no second text to the page.
  const when = useWhen();
  return (
    <div className="passed" aria-hidden="true">
      <div className="in">
        <div className="col">
          <p data-text={wordsOf(ask).split('\n', 1)[0]} />
          <span className="fact" data-text={when(saidAt(ask.message))} />
        </div>
      </div>
    </div>
  );
}

/**
 * The type demands a turn with a question. `StretchView` checks for one and puts it into a copy of
 * the turn, because TypeScript does not carry a check of one property over to the whole object.
 * When `aside` is set, the caller's `actions` replace the usual ones and no held message is shown.
 */
function Question({ turn, aside, actions }: { turn: Turn & { ask: Ask }; aside: boolean; actions: ReactNode }) {
  const { ask } = turn;
  const when = useWhen();
  const [isWhole, setWhole] = useState(false);
  // `words` is shown first and `whole` on demand. The button for switching appears when the two
  // differ and `whole` is not empty.
  const [words, whole] = [wordsOf(ask), withoutApiAccess(ask.text)];
  return (
    <div className="ask" role="group" aria-label="What was asked">
      <div className="col">
        {ask.quote && (
          <span className="quote fact cut" title={ask.quote.excerpt}>
            To {ask.quote.speakerName}: {plainWords(ask.quote.excerpt)}
          </span>
        )}
        <p>{isWhole ? whole : words}</p>
        <span
          className="fact"
          title={turn.rate === undefined ? undefined : `Answered at ${Math.round(turn.rate)} tokens a second`}
        >
          {aside ? actions : <AskActions turn={turn} />}
          {when(saidAt(ask.message))}
        </span>
        {ask.files.length > 0 && (
          <div className="files">
            <ShownWith value={{ id: ask.message.id, until: ask.message.createdAt }}>
              {ask.files.map((file) => (
                <Picture key={file.id} source={file.url} name={file.filename ?? 'File'} small />
              ))}
            </ShownWith>
          </div>
        )}
        {remarksOf(ask).map((remark, index) => (
          <span key={index} className="quote fact cut" title={remark}>
            {remark}
          </span>
        ))}
        {whole && words !== whole && (
          <button type="button" className="quiet whole" aria-expanded={isWhole} onClick={() => setWhole(!isWhole)}>
            {isWhole ? 'Show the task alone' : 'Show the whole brief'}
          </button>
        )}
        {!aside && <HeldSteer ask={ask} />}
      </div>
    </div>
  );
}

/**
 * `running` can hold for many rows at once, `last` for the final item of the turn alone. Texts and
 * thoughts go by `last`, since just the one at the end can still grow; calls go by `running`,
 * since several may be under way together.
 */
const Item = memo(function Item({
  item,
  folder,
  running,
  last,
}: {
  item: TurnItem;
  folder: string;
  running: boolean;
  last: boolean;
}) {
  const { toolRows } = useWorkspace().features;
  const { Words } = useContext(AnswerWords);
  switch (item.kind) {
    case 'text':
      return <Words text={item.text} streaming={last} />;
    case 'speaker':
      return <Speaker message={item.message} author={item.author} />;
    case 'thought':
      // A thought is over once it has an end time or something follows it, so one that never got
      // an end time does not seem to go on.
      return <ThoughtRow part={item.part} running={last && !item.part.time?.end} />;
    case 'tool': {
      // The first feature that takes the part draws it, so the order of `toolRows` matters;
      // `ToolRow` draws what none of them takes.
      const Row = toolRows.find(({ takes }) => takes(item.part))?.Row ?? ToolRow;
      return <Row part={item.part} folder={folder} running={running} />;
    }
    case 'looked':
      return <LookedRow parts={item.parts} folder={folder} running={running} />;
    case 'agent':
      return <AgentRow part={item.part} folder={folder} running={running} />;
    case 'did':
      return <DidRow did={item.presentation} />;
    case 'tasks':
      return <Tasks tasks={item.tasks} running={running} />;
    case 'file':
      return <ShownFile part={item.part} />;
    case 'compacted':
      return (
        <p className="left-off" title={item.summary}>
          {SUMMARY_LINES[item.state]}
        </p>
      );
    case 'error':
      return <FailedTries {...item} />;
  }
});

/**
 * A failure younger than this when its row is mounted is announced to screen readers: one from
 * 1,500 ms ago is, one from 2,000 ms ago is not. The age is taken once, in the initial state, so
 * the role does not change as time passes.
 */
const NEWS_MS = 2_000;

function FailedTries({ text, times, time }: Extract<TurnItem, { kind: 'error' }>) {
  const when = useWhen();
  // It comes back from below the conversation when the agent tries again, which must not sound like a new failure.
  const [isNews] = useState(() => Date.now() - time < NEWS_MS);
  // What still waits is told below the conversation.
  const failure = text === CONNECTION_WAIT ? CONNECTION_LOST : text;
  // The count appears from the second failure on, together with the time of the latest.
  return (
    <div className="state" role={isNews ? 'status' : undefined}>
      <Mark name="fail" />
      <span className="said">
        <Failure text={failure} />
      </span>
      {times > 1 && <span className="fact">{timesInWords(times, when(time))}</span>}
    </div>
  );
}

/**
 * Keyed by the state of a `compacted` item; a state without an entry would draw an empty
 * paragraph.
 */
const SUMMARY_LINES = {
  begun: 'The agent began to summarise the conversation so far',
  done: 'The conversation so far was summarised for the agent',
  failed: 'The conversation could not be summarised',
  cleared: 'The agent has forgotten the conversation so far',
};

/**
 * `as const` keeps the marks as literal types instead of widening them to plain strings.
 */
const TASK_LOOKS = {
  completed: { mark: 'done', tone: 'past' },
  in_progress: { mark: 'run', tone: 'now' },
  pending: { mark: 'todo', tone: undefined },
} as const;

function Tasks({ tasks, running }: { tasks: readonly AgentTaskItem[]; running: boolean }) {
  return (
    <ol
      className="tasks"
      aria-label={`Tasks, ${tasks.filter((task) => task.status === 'completed').length} of ${tasks.length} done`}
    >
      {tasks.map(({ id, label, status }) => {
        // Nobody works on it any more once the turn is over.
        const { mark, tone } = TASK_LOOKS[status === 'in_progress' && !running ? 'pending' : status];
        return (
          <li key={id} className={tone}>
            <Mark name={mark} />
            <span className="cut" title={label}>
              {label}
            </span>
          </li>
        );
      })}
    </ol>
  );
}
