import { ChevronRight } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { showMarks } from '../../../lib/direction-marks.ts';
import type { ActivityStatus } from '../../../lib/types/agent-message.ts';
import { CommandText } from '../../ui/command-text.tsx';
import { Mark, type MarkName } from '../../ui/mark.tsx';
import { clock, duration } from '../../ui/times.ts';
import { useNow } from '../../ui/use-now.ts';
import { Markdown } from '../markdown/markdown.tsx';

export const MARKS: Record<ActivityStatus, MarkName> = {
  pending: 'todo',
  running: 'run',
  completed: 'done',
  error: 'fail',
  aborted: 'stop',
};

interface StepRowProps {
  mark: MarkName;
  verb: string;
  code?: string;
  isCommand?: boolean;
  /** All of it, where the code is shortened. */
  title?: string;
  note?: ReactNode;
  figure?: ReactNode;
  open?: boolean;
  /** Made only when the row is opened. Whoever opened it by hand wants to see everything. */
  children?: (byHand: boolean) => ReactNode;
}

/** One step of an agent in one line, and all of it below once the line is opened. */
export function StepRow({
  mark,
  verb,
  code,
  isCommand = false,
  title = code,
  note,
  figure,
  open = false,
  children,
}: StepRowProps) {
  const [chosen, choose] = useState<boolean>();
  const isOpen = chosen ?? open;
  return (
    <details
      className="tool"
      open={isOpen}
      onToggle={(event) => {
        if (event.currentTarget.open !== isOpen) choose(!isOpen);
      }}
    >
      <summary>
        <Mark name={mark} />
        <ChevronRight className="i fold" />
        <span className="verb">{verb}</span>
        {code && (
          <code title={title}>{isCommand ? <CommandText text={firstLine(code)} /> : showMarks(firstLine(code))}</code>
        )}
        <span className="note">{note}</span>
        <span className="fact">{figure}</span>
      </summary>
      {isOpen && children?.(chosen === true)}
    </details>
  );
}

/** Some agents never say that a call has begun, and one that was cut off never says that it has ended. */
export function statusIn(running: boolean, status: ActivityStatus): ActivityStatus {
  if (status !== 'pending' && status !== 'running') return status;
  return running ? 'running' : 'aborted';
}

export function Took({ status, time }: { status: ActivityStatus; time: { start: number; end?: number } | undefined }) {
  const running = status === 'running' && time !== undefined;
  const now = useNow(running ? 1_000 : null);
  // How long it took would read as if it had been done.
  if (status === 'aborted') return 'Stopped';
  if (!time) return null;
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
  const [whole, setWhole] = useState(!end);
  const lines = text.trimEnd().split('\n');
  const hidden = whole ? 0 : lines.length - LAST_LINES;
  if (!text && !head) return null;
  return (
    <pre className={wrap ? 'wrap' : undefined} tabIndex={0}>
      {head && (
        <b>
          {showMarks(head)}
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

export const firstLine = (text: string): string => text.trim().split('\n', 1)[0] ?? '';
