/*
 * Holds the foldable rows of a conversation: tool calls, grouped looks, thoughts, and what the
 * user or the app set going. They all go through Row, which keeps the open state and builds its
 * content only when open. Tool calls get their words from lineOf and their content from Result,
 * which falls back from diffs to pictures to Output. Took and Output serve as the running time and
 * the text block, and statusIn settles what a call without an end counts as.
 */
import { ChevronRight } from 'lucide-react';
import { memo, useMemo, useState, type ReactNode } from 'react';
import { previewTypeForPath } from '../../lib/preview-types.ts';
import { STOPPED_BY_USER } from '../../lib/conversation/tool-call-labels.ts';
import { toolKindOf } from '../../lib/conversation/tool-names.ts';
import type { ActivityStatus, ReasoningPart, ToolPart } from '../../lib/types/agent-message.ts';
import { languageOf } from '../changes/change-names.ts';
import { DiffView } from '../diff/diff-view.tsx';
import { count } from '../ui/count.ts';
import { Delta } from '../ui/delta.tsx';
import { Mark, type MarkName } from '../ui/mark.tsx';
import { clock, duration } from '../ui/times.ts';
import { useNow } from '../ui/use-now.ts';
import type { NamedUtilities } from './app-tool-line.ts';
import { changesOf, editsOf } from './line-changes.ts';
import { Markdown } from './markdown.tsx';
import { Picture } from './picture.tsx';
import { pictureName } from './picture-address.ts';
import { argumentLines, commandOf, lineOf, pathOf, wasRefused } from './tools.ts';

export const MARKS: Record<ActivityStatus, MarkName> = {
  pending: 'todo',
  running: 'run',
  completed: 'done',
  error: 'fail',
  aborted: 'stop',
};

interface RowProps {
  mark: MarkName;
  verb: string;
  code?: string;
  /** All of it, where the code is shortened. */
  title?: string;
  note?: ReactNode;
  figure?: ReactNode;
  open?: boolean;
  /** Made only when the row is opened. Whoever opened it by hand wants to see everything. */
  children?: (byHand: boolean) => ReactNode;
}

/**
 * The row follows the open prop until the reader toggles it; from then on the reader's choice
 * wins, even if the prop changes. A row that opened by itself passes false to children, one opened
 * by hand passes true.
 */
export function Row({ mark, verb, code, title = code, note, figure, open = false, children }: RowProps) {
  const [chosen, choose] = useState<boolean>();
  const isOpen = chosen ?? open;
  return (
    <details
      className="tool"
      open={isOpen}
      onToggle={(event) => {
        // The browser also fires toggle when React sets the open attribute. The element then
        // already agrees with isOpen, so nothing is recorded and the change doesn't pass for the
        // reader's choice.
        if (event.currentTarget.open !== isOpen) choose(!isOpen);
      }}
    >
      <summary>
        <Mark name={mark} />
        <ChevronRight className="i fold" />
        <span className="verb">{verb}</span>
        {code && <code title={title}>{firstLine(code)}</code>}
        <span className="note">{note}</span>
        <span className="fact">{figure}</span>
      </summary>
      {isOpen && children?.(chosen === true)}
    </details>
  );
}

/** Some agents never say that a call has begun, and one that was cut off never says that it has ended. */
export function statusIn(running: boolean, status: ActivityStatus): ActivityStatus {
  // Finished states are kept as they are. An unfinished one depends on whether the work goes on:
  // pending becomes running during it and aborted after it.
  if (status !== 'pending' && status !== 'running') return status;
  return running ? 'running' : 'aborted';
}

export const ToolRow = memo(function ToolRow({
  part,
  folder,
  running,
  utilities,
}: {
  part: ToolPart;
  folder: string;
  running: boolean;
  utilities?: NamedUtilities;
}) {
  const status = statusIn(running, part.state.status);
  const line = lineOf(part, folder, utilities);
  // Rejected and stopped calls leave early with the stop mark, whatever their status, and their
  // content is always the whole of it.
  if (wasRefused(part) || part.state.error === STOPPED_BY_USER)
    return (
      <Row
        mark="stop"
        verb={line.verb}
        code={line.code}
        title={commandIn(part) || line.code}
        note={line.note}
        figure={wasRefused(part) ? 'Rejected' : 'Stopped by you'}
      >
        {() => <Result part={part} shown={line.code} status={status} whole />}
      </Row>
    );
  const changes = changesOf(part);
  // Needs both a writing tool and counted changes; only then does the row read "Edited" with the
  // note "new file".
  const isNew = toolKindOf(part.tool) === 'write' && changes;
  const figure = changes ? (
    <Delta added={changes.added} removed={changes.removed} />
  ) : (
    <Took status={status} time={part.state.time} />
  );
  return (
    <Row
      mark={MARKS[status]}
      verb={isNew ? 'Edited' : line.verb}
      code={line.code}
      title={commandIn(part) || line.code}
      note={isNew ? 'new file' : line.note}
      figure={figure}
      open={status === 'error'}
    >
      {(byHand) => <Result part={part} shown={line.code} status={status} whole={byHand} />}
    </Row>
  );
});

/** What a call changed, looked at or gave back. The whole of it also tells what was called, as far as the row doesn't. */
function Result({
  part,
  shown,
  status,
  whole,
}: {
  part: ToolPart;
  shown: string;
  status: ActivityStatus;
  whole: boolean;
}) {
  const { error, output, input } = part.state;
  // Kept for as long as the part is the same object, so a redraw doesn't read the edits again. It
  // must run before the returns below, as hooks may not be conditional.
  const edits = useMemo(() => editsOf(part), [part]);
  if (edits.length)
    return edits.map((sides, index) => (
      <DiffView key={index} sides={sides} language={languageOf(shown)} layout="unified" />
    ));
  if (picturesOf(part).length) return <Pictures parts={[part]} />;
  // Commands are shown as typed and other tools by their arguments, a line for each. Reads,
  // searches and edits give an empty text here and thus no head.
  const call = commandIn(part) || (toolKindOf(part.tool) === 'other' ? argumentLines(input).join('\n') : '');
  // Error and output are both told, with an empty line between them; the sentence from SILENCE
  // appears only if neither has text.
  const text =
    [error?.replace(WORDLESS, 'It failed without saying why.'), output].filter(Boolean).join('\n\n') || SILENCE[status];
  // Output reads end only when it mounts, so the key forces a new one when whole changes; without
  // it a row reopened by hand could stay cut to its last lines.
  return (
    <Output
      key={String(whole)}
      head={whole && (call !== shown || call.includes('\n')) ? call : ''}
      text={text}
      end={!whole}
    />
  );
}

const commandIn = ({ tool, state }: ToolPart): string =>
  toolKindOf(tool) === 'run' ? commandOf(state.input).trim() : '';

/** What stands for a reason where an agent gives none. */
const WORDLESS = /^Codex \w+ failed$/;
const SILENCE: Record<ActivityStatus, string> = {
  pending: 'Nothing has come back yet.',
  running: 'Nothing has come back yet.',
  completed: 'Nothing came back.',
  error: 'It failed without saying why.',
  aborted: 'It was stopped before anything came back.',
};

export const LookedRow = memo(function LookedRow({
  parts,
  folder,
  running: live,
}: {
  parts: readonly ToolPart[];
  folder: string;
  running: boolean;
}) {
  const [only] = parts;
  // A single look needs no summary and is drawn with its own target and result.
  if (parts.length === 1 && only) return <ToolRow part={only} folder={folder} running={live} />;
  // The Set holds the shown paths, so two reads of a.ts and one of b.ts make two files.
  const files = new Set(
    parts.filter((part) => toolKindOf(part.tool) === 'read').map((part) => lineOf(part, folder).code),
  ).size;
  const searches = parts.filter((part) => toolKindOf(part.tool) === 'search').length;
  // One call still under way keeps the whole group marked as running, and its duration is held
  // back until then.
  const running = parts.some((part) => statusIn(live, part.state.status) === 'running');
  // The span runs from the earliest start to the latest end. Infinity and 0 stand for missing
  // times, and the checks on the figure keep them from being shown as a duration.
  const start = Math.min(...parts.map((part) => part.state.time?.start ?? Infinity));
  const end = Math.max(...parts.map((part) => part.state.time?.end ?? 0));
  const note = [files && count(files, 'file'), searches && count(searches, 'search', 'searches')]
    .filter(Boolean)
    .join(', ');
  return (
    <Row
      mark={running ? 'run' : 'done'}
      verb="Looked"
      note={`at ${note}`}
      figure={!running && end > start && Number.isFinite(start) ? duration(end - start) : ''}
    >
      {() => (
        <>
          <Output
            text={parts
              .map((part) => {
                const line = lineOf(part, folder);
                return `${line.verb.padEnd(7)}${line.code || line.note}`;
              })
              .join('\n')}
          />
          <Pictures parts={parts} />
        </>
      )}
    </Row>
  );
});

/** The files that a call has looked at and that are no text. */
function picturesOf(part: ToolPart): string[] {
  // An unfinished or failed read, or another kind of tool, gives an empty path, so it adds no
  // picture.
  const path = part.state.status === 'completed' && toolKindOf(part.tool) === 'read' ? pathOf(part) : '';
  return previewTypeForPath(path)?.kind === 'image' ? [path] : [];
}

function Pictures({ parts }: { parts: readonly ToolPart[] }) {
  // Several calls may have read the same picture; it is drawn once, and its path can serve as the
  // key.
  return [...new Set(parts.flatMap(picturesOf))].map((path) => (
    <Picture key={path} source={path} name={pictureName(path)} />
  ));
}

export const ThoughtRow = memo(function ThoughtRow({ part, running }: { part: ReasoningPart; running: boolean }) {
  // The row prefers the summary, while the opened row prefers the full text and uses the summary
  // only if there is none.
  const text = part.summary || part.text;
  // Without both times there is no figure, so a thought that is still going on shows none.
  const { start, end } = part.time ?? {};
  return (
    <Row
      mark={running ? 'run' : 'done'}
      verb="Thought"
      note={firstLine(text.replaceAll('**', ''))}
      figure={start && end ? duration(end - start) : ''}
    >
      {() => <Told text={part.text || text} />}
    </Row>
  );
});

/** What the person answered, in one line; the questions are inside. */
/** Turns that the app began by itself, where the work led there. */
const GOES_ON =
  /^(?:Rework after |Auditor requested |Resume Assignment coordination$|Start (?:Achievement|brainstorm)$|Review Brainstorm$)/;

export const DidRow = memo(function DidRow({ action, body }: { action: string; body: string }) {
  // Answers are the lines that begin with three spaces, a dash and a space. Cutting five
  // characters turns "   - Blue" into "Blue", and several answers are joined with commas.
  const answers = body
    .split('\n')
    .filter((line) => line.startsWith('   - '))
    .map((line) => line.slice(5));
  // An alternative is told by the first line of the body, as it isn't written as a list of
  // answers.
  const said = action.startsWith('Alternative for ') ? firstLine(body) : answers.join(', ');
  // Another conversation handed this one its work.
  const [, sender] = /^Task (from .+)/s.exec(action) ?? [];
  // The action "Task from Planning" gives the verb "Task" and the note "from Planning". An action
  // that matches GOES_ON reads as "Next", and what is left counts as the user's own. Answers found
  // in the body take the place of the action in the note.
  return (
    <Row
      mark="done"
      verb={sender ? 'Task' : GOES_ON.test(action) ? 'Next' : 'You'}
      note={<b>{said || (sender ?? action)}</b>}
    >
      {() => <Output text={body} wrap />}
    </Row>
  );
});

export function Took({ status, time }: { status: ActivityStatus; time: { start: number; end?: number } | undefined }) {
  const running = status === 'running' && time !== undefined;
  // The clock ticks each second only while a started call runs; null is passed for the rest. The
  // hook stands above the return for a missing time, so that it is called on every render.
  const now = useNow(running ? 1_000 : null);
  if (!time) return null;
  // A call that no longer runs but has no end shows nothing, as its duration can't be known.
  return running ? clock(now - time.start) : time.end ? duration(time.end - time.start) : null;
}

/** What agents write for themselves and for each other. */
export const Told = ({ text }: { text: string }) => (
  <div className="told">
    <Markdown text={text.trim() || 'Nothing has been said yet.'} />
  </div>
);

/** As much of a long failure as is shown unasked: its reason mostly stands at the end. */
const LAST_LINES = 8;

/** What a call gave back, below the whole of what was called where the row shows only a part of that. */
export function Output({
  head = '',
  text,
  wrap = false,
  end = false,
}: {
  head?: string;
  text: string;
  wrap?: boolean;
  end?: boolean;
}) {
  // Only the first value of end counts. Later the state changes in one direction, from cut to
  // whole, when the button is pressed.
  const [whole, setWhole] = useState(!end);
  const lines = text.trimEnd().split('\n');
  // Twelve lines leave 4 hidden and show the last 8. Nine would hide just 1, and since the button
  // would take up that line anyway, the checks for more than 1 show all nine. Short texts give a
  // negative number and are shown in full.
  const hidden = whole ? 0 : lines.length - LAST_LINES;
  if (!text && !head) return null;
  return (
    <pre className={wrap ? 'wrap' : undefined} tabIndex={0}>
      {head && (
        <b>
          {head}
          {text && '\n'}
        </b>
      )}
      {hidden > 1 && (
        <button type="button" className="more-lines" onClick={() => setWhole(true)}>
          {hidden} lines before these
        </button>
      )}
      {(hidden > 1 ? lines.slice(hidden) : lines).join('\n')}
    </pre>
  );
}

/**
 * Trims first, so leading empty lines don't leave the row blank; an empty text gives an empty
 * string.
 */
const firstLine = (text: string): string => text.trim().split('\n', 1)[0] ?? '';
