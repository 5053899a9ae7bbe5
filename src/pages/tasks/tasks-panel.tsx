/*
 * Lists what runs on the computer for the app, sorted into processes of this thread, other
 * processes, helpers, and windows or pages. One hook polls for a snapshot, and all groups are
 * drawn from that same snapshot, so their figures belong to one moment. Buttons send a request to
 * stop something and do not change the list themselves; a row goes once a later snapshot no longer
 * has it.
 */
import { useEffect, useState } from 'react';
import { asTyped } from '../../lib/commands/as-typed.ts';
import type {
  TaskManagerProcess,
  TaskManagerService,
  TaskManagerSnapshot,
  TaskManagerSurface,
} from '../../lib/types/task-manager.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { isRemoteVantleId } from '../../lib/vantles/vantle.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Mark } from '../ui/mark.tsx';
import { dropSecondClick } from '../ui/second-click.ts';
import { StateLine, WorkingLine } from '../ui/state-line.tsx';
import { clock } from '../ui/times.ts';
import './tasks.css';

/**
 * The wait between one answer and the next question, so a slow answer delays the next look instead
 * of piling up requests.
 */
const LOOK_MS = 2_000;
/** Helpers whose names say how they are made: what each is there for. */
const PURPOSES: Readonly<Record<string, string>> = {
  'Utility gateway': 'Tools for agents',
  'Assignment API': 'Reports of workers',
};

/** What runs beside the conversations: programs that agents started, the app's own helpers, and its pages. */
export function TasksPanel({ thread: { id: threadId, settings } }: { thread: Thread }) {
  const { api, notices } = useWorkspace();
  const snapshot = useSnapshot();
  // Null only until the first answer arrives, as later failures keep the last snapshot.
  if (!snapshot)
    return (
      <div className="dock-state">
        <WorkingLine>Looking at what runs</WorkingLine>
      </div>
    );
  const { processes, services, surfaces, power, sampledAt } = snapshot;
  // `force` comes from the row, which knows whether it has asked before.
  const stop = (process: TaskManagerProcess, force: boolean) =>
    void notices.attempt(() => api.invoke('taskManager:killProcess', process.pid, force));
  // Matched by the thread's id, so a process without a thread, or of another one, falls to the
  // list below.
  const own = processes.filter((process) => process.threadId === threadId);
  // A helper of the app is listed under its own name.
  const others = processes.filter(
    (process) => process.threadId !== threadId && !services.some(({ pid }) => pid === process.pid),
  );
  return (
    <div className="scroll running">
      <Group title="Started in this thread">
        {own.length ? (
          own.map((process) => <Process key={process.pid} process={process} where="" now={sampledAt} stop={stop} />)
        ) : (
          <StateLine mark="todo">
            {isRemoteVantleId(settings?.vantleId)
              ? 'What this thread starts runs on another machine, and is not listed here.'
              : 'Nothing that this thread started runs now.'}
          </StateLine>
        )}
      </Group>
      {others.length > 0 && (
        <Group title="Started elsewhere">
          {others.map((process) => (
            <Process
              key={process.pid}
              process={process}
              where={process.threadTitle ?? ''}
              now={sampledAt}
              stop={stop}
            />
          ))}
        </Group>
      )}
      {services.length > 0 && (
        <Group title="Helpers of the app">
          {services.map((service) => (
            <Service
              key={service.id}
              service={service}
              stop={() => void notices.attempt(() => api.invoke('taskManager:stopService', service.id))}
            />
          ))}
        </Group>
      )}
      {surfaces.length > 0 && (
        <Group title="Windows and pages">
          {surfaces.map((surface) => (
            <Surface key={surface.pid} surface={surface} />
          ))}
        </Group>
      )}
      {power.source === 'battery' && (
        <Group title="Power">
          <StateLine mark="run">The computer runs on its battery.</StateLine>
        </Group>
      )}
    </div>
  );
}

/** Looked at anew while it is in view, and at once when something starts or ends. */
function useSnapshot(): TaskManagerSnapshot | null {
  const { api } = useWorkspace();
  const [snapshot, setSnapshot] = useState<TaskManagerSnapshot | null>(null);
  useEffect(() => {
    // Guards against an answer that arrives after the panel has gone, which would otherwise set
    // state and start a new timer.
    let here = true;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const look = async () => {
      // A look caused by an event replaces the one that was waiting.
      clearTimeout(timer);
      // A failure becomes null: the old snapshot stays on view and the next look is still planned.
      const found = await api.invoke('taskManager:list').catch(() => null);
      if (!here) return;
      if (found) setSnapshot(found);
      // Cleared again because two looks can overlap. If an event starts a second while the first
      // waits for its answer, both get here, and the later one must remove the timer of the
      // earlier or two loops would run on.
      clearTimeout(timer);
      timer = setTimeout(() => void look(), LOOK_MS);
    };
    void look();
    const stop = api.on('agent:processesChanged', () => void look());
    // `here` is set first, so a look still waiting for its answer plans nothing after the timer is
    // cleared.
    return () => {
      here = false;
      clearTimeout(timer);
      stop();
    };
  }, [api]);
  return snapshot;
}

function Group({ title, children }: { title: string; children: React.ReactNode }) {
  return (
    <section aria-label={title}>
      <h2>{title}</h2>
      {children}
    </section>
  );
}

function Process({
  process,
  where,
  now,
  stop,
}: {
  process: TaskManagerProcess;
  where: string;
  /**
   * The time of the snapshot and not of the render, so running times move on only with a new
   * snapshot.
   */
  now: number;
  stop: (process: TaskManagerProcess, force: boolean) => void;
}) {
  // Rows are keyed by pid, so this stays with its process from one snapshot to the next.
  const [asked, setAsked] = useState(false);
  const name = asTyped(process.command);
  // Empty pieces drop out, including the 0 that a process without ports gives. Ports 3000 and 3001
  // read "port 3000, 3001", followed by the running time and the thread's title if there is one.
  const facts = [process.ports.length && `port ${process.ports.join(', ')}`, clock(now - process.startedAt), where]
    .filter(Boolean)
    .join(', ');
  return (
    <div className="runner" title={`${process.command}\n${process.cwd}`}>
      <Mark name="run" />
      <div>
        <code className="cut">{name}</code>
        <span className="fact cut">{facts}</span>
      </div>
      <Load of={process} />
      <button
        type="button"
        className="quiet"
        aria-label={`${asked ? 'Force' : 'Stop'} ${name}`}
        title={asked ? 'End it at once' : 'Ask it to end'}
        onClickCapture={dropSecondClick}
        onClick={() => {
          // The first click passes false and asks the process to end. From then on the button says
          // "Force" and passes true, whether or not the first request succeeded.
          stop(process, asked);
          setAsked(true);
        }}
      >
        {asked ? 'Force' : 'Stop'}
      </button>
    </div>
  );
}

function Service({ service, stop }: { service: TaskManagerService; stop: () => void }) {
  // A known helper shows its purpose in place of both name and detail, which stay in the tooltip.
  // Any other name finds nothing here and is shown as it is, with its detail.
  const purpose = PURPOSES[service.name];
  const { name, detail, port } = service;
  return (
    <div className="runner" title={[name, detail, port && `Port ${port}`].filter(Boolean).join('\n')}>
      <Mark name="run" />
      <div>
        <span className="cut">{purpose ?? name}</span>
        {!purpose && <span className="fact cut">{detail}</span>}
      </div>
      <Load of={service} />
      {service.stoppable && (
        <button type="button" className="quiet" aria-label={`Stop ${purpose ?? name}`} onClick={stop}>
          Stop
        </button>
      )}
    </div>
  );
}

/**
 * Has no button, as pages are only listed here. One without a title shows its address.
 */
function Surface({ surface }: { surface: TaskManagerSurface }) {
  return (
    <div className="runner" title={surface.url}>
      <Mark name="done" label="Open" />
      <div>
        <span className="cut">{surface.title || surface.url}</span>
      </div>
      <Load of={surface} />
    </div>
  );
}

/**
 * Null means that there is no figure, and its place stays empty, while a measured 0 is shown.
 * Memory is divided by 1,048,576, so 3,145,728 bytes read "3 MB".
 */
function Load({ of: { cpuPercent, memoryBytes } }: { of: { cpuPercent: number | null; memoryBytes: number | null } }) {
  return (
    <span className="fact load">
      {cpuPercent !== null && <span>{Math.round(cpuPercent)}%</span>}
      {memoryBytes !== null && <span>{Math.round(memoryBytes / 1_048_576)} MB</span>}
    </span>
  );
}
