/*
 * Draws the steps of an agent's work: one row for a tool call, and one row that sums up several
 * reads and searches. ToolRow takes its words from lineOf and first sorts out calls that were
 * refused, rejected, skipped or stopped, then picks a figure for the others. What lies inside a
 * row is built by a function handed to StepRow, where Result chooses between diffs, pictures and
 * plain output. LookedRow hands a lone call back to ToolRow and otherwise counts, times and lists
 * its calls.
 */
import { memo, useMemo } from 'react';
import { previewTypeForPath } from '../../../lib/previews/preview-types.ts';
import { APP_NAME } from '../../../lib/brand.ts';
import { appRefusalIn } from '../../../lib/conversation/app-refusals.ts';
import { STOPPED_BY_USER } from '../../../lib/conversation/tool-call-labels.ts';
import { toolKindOf } from '../../../lib/conversation/tool-names.ts';
import { wasRefused, wasSkipped } from '../../../lib/conversation/unmade-calls.ts';
import type { ActivityStatus, ToolPart } from '../../../lib/types/agent-message.ts';
import { languageOf } from '../../files/path-names.ts';
import { DiffView } from '../../diff/diff-view.tsx';
import { count } from '../../ui/count.ts';
import { Delta } from '../../ui/delta.tsx';
import { duration } from '../../ui/times.ts';
import type { NamedUtilities } from './app-tool-line.ts';
import { changesOf, editsOf } from './line-changes.ts';
import { Picture } from '../markdown/picture.tsx';
import { pictureName } from '../markdown/picture-address.ts';
import { MARKS, Output, statusIn, StepRow, Took } from './step-row.tsx';
import { argumentLines, commandOf, lineOf, pathOf } from './tool-line.ts';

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
  const refusal = appRefusalIn(part.state.error);
  // The order decides the label: a refusal by the app comes before a rejection, and that before a
  // skipped call. If nothing matches, the last comparison gives false and the call is drawn as an
  // ordinary row below.
  const unfinished = refusal
    ? `Refused by ${APP_NAME}: ${refusal.why}`
    : wasRefused(part.state)
      ? 'Rejected'
      : wasSkipped(part.state)
        ? 'Not run'
        : part.state.error === STOPPED_BY_USER && 'Stopped by you';
  // These rows pass whole without asking who opened them, so what was called is told along with
  // the reason.
  if (unfinished)
    return (
      <StepRow
        mark="stop"
        verb={line.verb}
        code={line.code}
        isCommand={toolKindOf(part.tool) === 'run'}
        title={commandIn(part) || line.code}
        note={line.note}
        figure={unfinished}
      >
        {() => <Result part={part} shown={line.code} status={status} refusal={refusal?.more} whole />}
      </StepRow>
    );
  const changes = changesOf(part);
  // A write counts as a new file only if changesOf has counts for it; otherwise the row keeps the
  // verb from lineOf.
  const isNew = toolKindOf(part.tool) === 'write' && changes;
  // Line counts win over the time taken, and a command left running says so because it has no end
  // to measure.
  const figure = changes ? (
    <Delta added={changes.added} removed={changes.removed} />
  ) : isLeftRunning(part) ? (
    'Left running'
  ) : (
    <Took status={status} time={part.state.time} />
  );
  // A failed call starts open, and byHand then tells Result whether the reader asked for more than
  // the short view.
  return (
    <StepRow
      mark={MARKS[status]}
      verb={isNew ? 'Edited' : line.verb}
      code={line.code}
      isCommand={toolKindOf(part.tool) === 'run'}
      title={commandIn(part) || line.code}
      note={isNew ? 'new file' : line.note}
      figure={figure}
      open={status === 'error'}
    >
      {(byHand) => <Result part={part} shown={line.code} status={status} whole={byHand} />}
    </StepRow>
  );
});

/** What a call changed, looked at or gave back. The whole of it also tells what was called, as far as the row doesn't. */
function Result({
  part,
  shown,
  status,
  refusal,
  whole,
}: {
  part: ToolPart;
  shown: string;
  status: ActivityStatus;
  /** Why the app refused the call; what the agent was told is longer. */
  refusal?: string | undefined;
  whole: boolean;
}) {
  const { error, output, input } = part.state;
  // The hook has to stay above the early returns, since React needs the same hooks in the same
  // order on each render.
  const edits = useMemo(() => editsOf(part), [part]);
  if (edits.length)
    return edits.map((sides, index) => (
      <DiffView key={index} sides={sides} language={languageOf(shown)} layout="unified" />
    ));
  if (picturesOf(part).length) return <Pictures parts={[part]} />;
  // Only commands and tools of the kind "other" have something to put above their output; for a
  // read or a search this stays empty.
  const call = commandIn(part) || (toolKindOf(part.tool) === 'other' ? argumentLines(input).join('\n') : '');
  const reason = error?.replace(WORDLESS, 'It failed without saying why.');
  // Most agents tell the reason of a failure as its output, too.
  const silence = isLeftRunning(part) ? 'Nothing had come back when the turn ended.' : SILENCE[status];
  // A refusal replaces everything else. Otherwise error and output are joined, but an output equal
  // to the error is dropped: "no such file" in both is shown once. If both are empty, the sentence
  // for silence stands in.
  const text = refusal ?? ([reason, output !== error && output].filter(Boolean).join('\n\n') || silence);
  // The key changes with whole, so React mounts a fresh Output instead of keeping the state of the
  // short one. The head is left out when the row already shows the call in full on one line.
  return (
    <Output
      key={String(whole)}
      head={whole && (call !== shown || call.includes('\n')) ? call : ''}
      text={text}
      end={!whole}
    />
  );
}

/** The turn ended before its command did. */
const isLeftRunning = ({ state }: ToolPart): boolean => state.metadata?.['leftRunning'] === true;

/**
 * Empty for tools that run no command, which lets callers fall back with ||.
 */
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
  if (parts.length === 1 && only) return <ToolRow part={only} folder={folder} running={live} />;
  // Files are counted by the path shown, so reading one file three times counts as one file;
  // searches are counted one by one.
  const files = new Set(
    parts.filter((part) => toolKindOf(part.tool) === 'read').map((part) => lineOf(part, folder).code),
  ).size;
  const searches = parts.filter((part) => toolKindOf(part.tool) === 'search').length;
  const running = parts.some((part) => statusIn(live, part.state.status) === 'running');
  // A missing start counts as Infinity and a missing end as 0, so they never win over real times.
  // With no times at all, end > start is false and no figure appears. Starts of 100 and 300 with
  // ends of 250 and 900 give 800, pauses between the calls included.
  const start = Math.min(...parts.map((part) => part.state.time?.start ?? Infinity));
  const end = Math.max(...parts.map((part) => part.state.time?.end ?? 0));
  // A count of zero is falsy and is filtered out, so no "0 files" appears.
  const note = [files && count(files, 'file'), searches && count(searches, 'search', 'searches')]
    .filter(Boolean)
    .join(', ');
  return (
    <StepRow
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
                // Seven columns fit "Looked" and a space, which lines up the targets below each
                // other.
                return `${line.verb.padEnd(7)}${line.code || line.note}`;
              })
              .join('\n')}
          />
          <Pictures parts={parts} />
        </>
      )}
    </StepRow>
  );
});

/** The files that a call has looked at and that are no text. */
function picturesOf(part: ToolPart): string[] {
  // Only a completed read yields a path, so no picture is drawn for a file that the agent failed
  // to read.
  const path = part.state.status === 'completed' && toolKindOf(part.tool) === 'read' ? pathOf(part) : '';
  return previewTypeForPath(path)?.kind === 'image' ? [path] : [];
}

function Pictures({ parts }: { parts: readonly ToolPart[] }) {
  // The Set drops repeated paths, which also keeps the keys unique.
  return [...new Set(parts.flatMap(picturesOf))].map((path) => (
    <Picture key={path} source={path} name={pictureName(path)} />
  ));
}
