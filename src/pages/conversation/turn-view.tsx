import { Paperclip } from 'lucide-react';
import { memo } from 'react';
import type { TurnCheckpointSummary } from '../../lib/types/checkpoint.ts';
import { TurnChanges } from '../changes/turn-changes.tsx';
import type { Changes } from '../state/changes.ts';
import { Mark } from '../ui/mark.tsx';
import { atTime } from '../ui/times.ts';
import { AskActions } from './ask-actions.tsx';
import { Markdown } from './markdown.tsx';
import { AgentRow, DidRow, LookedRow, ThoughtRow, ToolRow } from './tool-row.tsx';
import type { Task } from './tools.ts';
import type { Turn, TurnItem } from './turns.ts';

interface Props {
  turn: Turn;
  /** Nothing stands above it. */
  first: boolean;
  folder: string;
  changes?: Changes;
  /** What the turn changed, once that is known. */
  changed?: TurnCheckpointSummary | undefined;
  /** The turn is being written. */
  running: boolean;
  /** Calls that a card asks about: they stand on the card and nowhere else. */
  asked?: ReadonlySet<string> | undefined;
  /** When the reader last left; what came later stands below a line. */
  leftAt?: number | null;
  /** It belongs to no thread's conversation, whose messages can be worked with. */
  aside?: boolean;
  children?: React.ReactNode;
}

export const TurnView = memo(function TurnView({ turn, first, folder, changes, changed, running, asked, leftAt = null, aside = false, children }: Props) {
  const items = asked?.size ? turn.items.filter(item => item.kind !== 'tool' || !asked.has(item.part.callID)) : turn.items;
  const unseen = leftAt === null || items.every(item => item.time > leftAt) ? -1 : items.findIndex(item => item.time > leftAt);
  return (
    <article className={first ? 'turn begins' : 'turn'}>
      {turn.ask && <Ask turn={{ ...turn, ask: turn.ask }} aside={aside} />}
      <div className="col">
        {items.map((item, index) => [
          index === unseen && leftAt !== null && <p key="left-off" className="left-off">You left here at {atTime(leftAt)}</p>,
          <Item key={item.id} item={item} folder={folder} running={running} last={running && index === items.length - 1} />,
        ])}
        {changes && changed && <TurnChanges changes={changes} turn={changed} />}
        {children}
      </div>
    </article>
  );
});

function Ask({ turn, aside }: { turn: Turn & { ask: NonNullable<Turn['ask']> }; aside: boolean }) {
  const { ask } = turn;
  const text = ask.text || ask.files.map(file => file.filename ?? 'a file').join(', ');
  return (
    <div className="ask"><div className="in"><div className="col">
      <p data-line={text.split('\n', 1)[0]}>{text}</p><span className="fact">{!aside && <AskActions turn={turn} />}{atTime(ask.message.createdAt)}</span>
      {ask.files.length > 0 && <div className="files">{ask.files.map(file => <span key={file.id} className="file"><Paperclip className="i" />{file.filename ?? 'File'}</span>)}</div>}
    </div></div></div>
  );
}

function Item({ item, folder, running, last }: { item: TurnItem; folder: string; running: boolean; last: boolean }) {
  switch (item.kind) {
    case 'text': return <Markdown text={item.text} streaming={last} />;
    case 'thought': return <ThoughtRow part={item.part} running={last && !item.part.time?.end} />;
    case 'tool': return <ToolRow part={item.part} folder={folder} running={running} />;
    case 'looked': return <LookedRow parts={item.parts} folder={folder} running={running} />;
    case 'agent': return <AgentRow part={item.part} running={running} />;
    case 'did': return <DidRow action={item.action} body={item.body} />;
    case 'tasks': return <Tasks tasks={item.tasks} />;
    case 'file': return item.part.mime.startsWith('image/') && /^(data|appfile):/.test(item.part.url)
      ? <img className="picture" src={item.part.url} alt={item.part.filename ?? 'Picture'} />
      : <span className="file"><Paperclip className="i" />{item.part.filename ?? 'File'}</span>;
    case 'compacted': return <p className="left-off" title={item.summary}>The conversation so far was summarised for the agent</p>;
    case 'error': return <div className="state" role="status"><Mark name="fail" /><span className="said">{item.text}</span></div>;
  }
}

const TASK_MARKS = { done: 'done', now: 'run', todo: 'todo' } as const;
const TASK_TONES = { done: 'past', now: 'now', todo: undefined } as const;

function Tasks({ tasks }: { tasks: readonly Task[] }) {
  return (
    <ol className="tasks" aria-label={`Tasks, ${tasks.filter(task => task.state === 'done').length} of ${tasks.length} done`}>
      {tasks.map((task, index) => <li key={index} className={TASK_TONES[task.state]}><Mark name={TASK_MARKS[task.state]} /><span className="cut" title={task.text}>{task.text}</span></li>)}
    </ol>
  );
}
