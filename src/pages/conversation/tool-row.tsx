import { ChevronRight } from 'lucide-react';
import { memo, useState, type ReactNode } from 'react';
import type { ActivityStatus, ReasoningPart, ToolPart } from '../../lib/types/agent-message.ts';
import { count } from '../ui/count.ts';
import { Delta } from '../ui/delta.tsx';
import { Mark, type MarkName } from '../ui/mark.tsx';
import { clock, duration } from '../ui/times.ts';
import { useNow } from '../ui/use-now.ts';
import { changesOf } from './line-changes.ts';
import { kindOf, lineOf } from './tools.ts';

export const MARKS: Record<ActivityStatus, MarkName> = { pending: 'todo', running: 'run', completed: 'done', error: 'fail', aborted: 'stop' };

interface RowProps {
  mark: MarkName;
  verb: string;
  code?: string;
  note?: ReactNode;
  figure?: ReactNode;
  open?: boolean;
  /** Made only when the row is opened. */
  children?: () => ReactNode;
}

export function Row({ mark, verb, code, note, figure, open = false, children }: RowProps) {
  const [isOpen, setOpen] = useState(open);
  return (
    <details className="tool" open={isOpen} onToggle={event => setOpen(event.currentTarget.open)}>
      <summary>
        <Mark name={mark} /><ChevronRight className="i fold" /><span className="verb">{verb}</span>
        {code && <code title={code}>{firstLine(code)}</code>}<span className="note">{note}</span><span className="fact">{figure}</span>
      </summary>
      {isOpen && children?.()}
    </details>
  );
}

/** Some agents never say that a call has begun, and one that was cut off never says that it has ended. */
export function statusIn(running: boolean, status: ActivityStatus): ActivityStatus {
  if (status !== 'pending' && status !== 'running') return status;
  return running ? 'running' : 'aborted';
}

export const ToolRow = memo(function ToolRow({ part, folder, running }: { part: ToolPart; folder: string; running: boolean }) {
  const { time, error, output } = part.state;
  const status = statusIn(running, part.state.status);
  const line = lineOf(part, folder);
  const changes = changesOf(part);
  const isNew = kindOf(part.tool) === 'write' && changes;
  const figure = changes ? <Delta added={changes.added} removed={changes.removed} /> : <Took status={status} time={time} />;
  return (
    <Row mark={MARKS[status]} verb={isNew ? 'Edited' : line.verb} code={line.code} note={isNew ? 'new file' : line.note} figure={figure} open={status === 'error'}>
      {() => <Output text={[line.code.includes('\n') && line.code, error, output].filter(Boolean).join('\n\n') || detailsOf(part)} />}
    </Row>
  );
});

export const LookedRow = memo(function LookedRow({ parts, folder, running: live }: { parts: readonly ToolPart[]; folder: string; running: boolean }) {
  const [only] = parts;
  if (parts.length === 1 && only) return <ToolRow part={only} folder={folder} running={live} />;
  const files = new Set(parts.filter(part => kindOf(part.tool) === 'read').map(part => lineOf(part, folder).code)).size;
  const searches = parts.filter(part => kindOf(part.tool) === 'search').length;
  const running = parts.some(part => statusIn(live, part.state.status) === 'running');
  const start = Math.min(...parts.map(part => part.state.time?.start ?? Infinity));
  const end = Math.max(...parts.map(part => part.state.time?.end ?? 0));
  const note = [files && count(files, 'file'), searches && count(searches, 'search', 'searches')].filter(Boolean).join(', ');
  return (
    <Row mark={running ? 'run' : 'done'} verb="Looked" note={`at ${note}`} figure={!running && end > start && Number.isFinite(start) ? duration(end - start) : ''}>
      {() => <Output text={parts.map(part => { const line = lineOf(part, folder); return `${line.verb.padEnd(7)}${line.code}`; }).join('\n')} />}
    </Row>
  );
});

export const ThoughtRow = memo(function ThoughtRow({ part, running }: { part: ReasoningPart; running: boolean }) {
  const text = part.summary || part.text;
  const { start, end } = part.time ?? {};
  return (
    <Row mark={running ? 'run' : 'done'} verb="Thought" note={firstLine(text.replaceAll('**', ''))} figure={start && end ? duration(end - start) : ''}>
      {() => <Output text={part.text || text} wrap />}
    </Row>
  );
});

/** What the person answered, in one line; the questions are inside. */
export const DidRow = memo(function DidRow({ action, body }: { action: string; body: string }) {
  const answers = body.split('\n').filter(line => line.startsWith('   - ')).map(line => line.slice(5));
  return <Row mark="done" verb="You" note={<b>{answers.join(', ') || action}</b>}>{() => <Output text={body} wrap />}</Row>;
});

export function Took({ status, time }: { status: ActivityStatus; time: { start: number; end?: number } | undefined }) {
  const running = status === 'running' && time !== undefined;
  const now = useNow(running ? 1_000 : null);
  if (!time) return null;
  return running ? clock(now - time.start) : time.end ? duration(time.end - time.start) : null;
}

export function Output({ text, wrap = false }: { text: string; wrap?: boolean }) {
  return text ? <pre className={wrap ? 'wrap' : undefined} tabIndex={0}>{text.trimEnd()}</pre> : null;
}

function detailsOf(part: ToolPart): string {
  return Object.keys(part.state.input).length ? JSON.stringify(part.state.input, null, 2) : '';
}

const firstLine = (text: string): string => text.trim().split('\n', 1)[0] ?? '';
