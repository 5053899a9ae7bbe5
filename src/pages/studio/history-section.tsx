/*
 * Lists the recorded steps of a design or of one of its screens, with a button to go back to each
 * step that isn't current. Two components read the two kinds of history and bring them into one
 * Step shape, which a shared list then draws. A screen's steps also look up the design's
 * revisions, because the wording of a name and the agent mark depend on them.
 */
import { useState, type ReactNode } from 'react';
import type { WorkRevision } from '../../lib/types/design.ts';
import { Segments } from '../ui/segments.tsx';
import { FailedAnswer, StateLine } from '../ui/state-line.tsx';
import type { Answer } from '../ui/use-answer.ts';
import { useNow } from '../ui/use-now.ts';
import { dayAndTime } from '../ui/times.ts';
import { usePageHistory, useWorkHistory, type WorkPlace } from './work-history.ts';

const LINES = [
  { value: 'screen', label: 'Screen' },
  { value: 'design', label: 'Design' },
] as const;

/** Every recorded step of a design, or of the chosen screen alone, and the way back to it. */
export function HistorySection({ place, entry }: { place: WorkPlace; entry?: string | undefined }) {
  // DesignSide keys this section by the screen, so choosing another screen starts at "screen"
  // again.
  const [line, setLine] = useState<'screen' | 'design'>('screen');
  // Without an entry the switch is hidden and the design's steps are shown, even though line still
  // says "screen".
  const ofScreen = entry !== undefined && line === 'screen';
  return (
    <section className="work-history" aria-label="History">
      <div className="label">
        <h2>History</h2>
        <span className="push" />
        {entry !== undefined && <Segments label="History of" choices={LINES} value={line} onChange={setLine} />}
      </div>
      {ofScreen ? <ScreenSteps place={place} entry={entry} /> : <DesignSteps place={place} />}
    </section>
  );
}

function ScreenSteps({ place, entry }: { place: WorkPlace; entry: string }) {
  const { answer, history, restore } = usePageHistory(place, entry);
  // Only used to enrich the screen's steps. Until it has loaded, the revisions are undefined and
  // names rest on the label alone.
  const design = useWorkHistory(place).history;
  const steps = (history?.revisions ?? []).map(({ revisionId: id, sequence, createdAt, label, present }, index) => {
    const revision = design?.revisions.find((each) => each.id === id);
    // The index counts in the history's own order, so it must be compared here, before Steps
    // reverses the list. When there are modifications no step counts as current, and every step
    // can be restored, the one under the cursor included.
    const isCurrent = index === history?.cursorIndex && !history.modified;
    // A step in which the screen is not present reads "Deleted", whatever its label says.
    return { id, sequence, createdAt, isCurrent, name: present ? nameOf(revision, label) : 'Deleted', revision };
  });
  return <Steps answer={answer} isGit={history?.gitBacked} steps={steps} onRestore={restore} />;
}

function DesignSteps({ place }: { place: WorkPlace }) {
  const { answer, history, restore } = useWorkHistory(place);
  const steps = (history?.revisions ?? []).map((revision) => ({
    ...revision,
    revision,
    isCurrent: revision.id === history?.cursorId && !history.modified,
    name: nameOf(revision),
  }));
  return <Steps answer={answer} isGit={history?.gitBacked} steps={steps} onRestore={restore} />;
}

/**
 * The common shape of both histories. The revision may be missing for a screen's step, so the list
 * must do without its cause.
 */
interface Step {
  id: string;
  sequence: number;
  createdAt: number;
  name: string;
  isCurrent: boolean;
  revision: WorkRevision | undefined;
}

function Steps({
  answer,
  isGit,
  steps,
  onRestore,
}: {
  answer: Answer<unknown> | null;
  isGit: boolean | undefined;
  steps: readonly Step[];
  onRestore: (id: string) => Promise<unknown>;
}): ReactNode {
  const now = useNow(60_000);
  // The order of these checks matters. A failure has to come before the empty case, or it would
  // read as if nothing had been recorded. Git comes next, since such a folder is explained by that
  // line and not by its steps.
  if (answer?.failure) return <FailedAnswer of={answer} />;
  if (isGit) return <StateLine mark="done">Git keeps the history of this folder.</StateLine>;
  // The check on answer keeps this line away while the first answer is still pending; nothing is
  // drawn then.
  if (answer && steps.length === 0) return <StateLine mark="todo">Nothing was recorded yet.</StateLine>;
  // Puts the last step of the history on top. toReversed makes a copy, so the caller's array keeps
  // its order.
  return steps.toReversed().map(({ id, sequence, createdAt, name, isCurrent, revision }) => (
    <div key={id} className="item two bare" aria-current={isCurrent || undefined}>
      <span className="name" title={name}>
        {name}
      </span>
      {isCurrent ? (
        <span className="fact">now</span>
      ) : (
        <button
          type="button"
          className="quiet small"
          aria-label={`Restore step ${sequence}`}
          onClick={() => void onRestore(id)}
        >
          Restore
        </button>
      )}
      <span className="under">
        Step {sequence}
        {revision?.cause === 'agent' && ', agent'}, {dayAndTime(createdAt, now)}
      </span>
    </div>
  ));
}

/** Agents name their steps. */
function nameOf(revision: WorkRevision | undefined, label = revision?.label): string {
  // The default applies only when no label is passed. An empty label also falls through to the
  // wording below.
  if (label) return label;
  // Who made what was there already isn't known.
  if (revision?.cause === 'user') return revision.sequence === 1 ? 'First state' : 'Your edit';
  // The first path is named and the rest are counted: a.css, b.css and c.css give "Changed a.css
  // and 2 more". With no paths, or no revision at all, the name is "First state".
  const [path, ...others] = revision?.changedPaths ?? [];
  return path ? `Changed ${path}${others.length ? ` and ${others.length} more` : ''}` : 'First state';
}
