/*
 * Answers for running processes, terminals and project actions out of lists that one call of
 * runningAnswers holds. Killing a process and saving or reordering actions change the list first
 * and emit afterwards, so whoever asks again on that event gets the new state. Terminals run
 * nothing: the three ways to create one share a function that returns a fixed pid and sends
 * ready-made output later.
 */
import type { ProjectAction } from '../../src/lib/types/project-action.ts';
import type { TaskManagerProcess } from '../../src/lib/types/task-manager.ts';
import type { Handlers, StandIn } from './stand-in.ts';

const MB = 1_048_576;
/**
 * Start and memory follow from the pid, which makes the rows differ: pid 412 began 412 seconds ago
 * and holds 412 MB. In this module the name hides Node's global process.
 */
const process = (
  pid: number,
  threadId: string,
  threadTitle: string,
  command: string,
  ports: number[],
  cpuPercent: number,
): TaskManagerProcess => ({
  pid,
  parentPid: 0,
  command,
  startedAt: Date.now() - pid * 1_000,
  scope: 'thread',
  cwd: '/home/maria/code/ledger-api',
  projectId: 'ledger-api',
  threadId,
  threadTitle,
  ports,
  cpuPercent,
  memoryBytes: pid * MB,
});

/** Terminals and whatever else runs on the machine. */
export function runningAnswers(standIn: StandIn): Handlers {
  const processes = [
    process(412, 'retries', 'Stop sending accepted webhooks again', 'node server.ts --port 3000', [3000], 3),
    process(98, 'retries', 'Stop sending accepted webhooks again', 'npx vitest --watch test/webhooks', [], 41),
    process(230, 'simd', 'Port the header parser to SIMD', 'cargo bench --bench headers', [], 388),
  ];
  let actions: ProjectAction[] = [
    { id: 'dev', name: 'Dev server', script: 'npm run dev', variables: [], color: null, createdAt: 0, updatedAt: 0 },
  ];
  // The output goes out on a channel named after the id. The timer lets the answer reach the
  // caller first, who then has 20 ms to listen.
  const start = (id: string) => {
    setTimeout(
      () =>
        standIn.emit(
          `pty:data:${id}`,
          '\x1b[32mmaria\x1b[0m:~/code/ledger-api$ npm test\r\nSee https://example.org/a-long-address\r\n32 passed\r\n\x1b[32mmaria\x1b[0m:~/code/ledger-api$ ',
        ),
      20,
    );
    return { id, pid: 99 };
  };
  return {
    'taskManager:list': () => ({
      processes,
      sampledAt: Date.now(),
      power: { source: 'ac', thermalState: 'unknown' },
      services: [
        {
          id: 'index',
          kind: 'worker',
          name: 'File index',
          detail: null,
          scope: 'app',
          projectId: null,
          threadId: null,
          pid: null,
          port: null,
          url: null,
          startedAt: 0,
          stoppable: false,
          cpuPercent: null,
          memoryBytes: null,
        },
      ],
      surfaces: [{ pid: 12, kind: 'window', title: 'Reroruv', url: '', cpuPercent: 2, memoryBytes: 180 * MB }],
    }),
    'taskManager:killProcess': (pid) => {
      processes.splice(
        processes.findIndex((each) => each.pid === pid),
        1,
      );
      standIn.emit('agent:processesChanged', 'ledger-api', 'retries');
    },
    'pty:create': start,
    'pty:createAction': start,
    'projectActions:list': () => actions,
    'projectActions:save': (projectId, id, input) => {
      // A new action is numbered by the length of the list: beside the one that is there from the
      // start it becomes action-1.
      const action: ProjectAction = { ...input, id: id ?? `action-${actions.length}`, createdAt: 0, updatedAt: 0 };
      // Filtering first keeps ids unique, and an action that is saved again moves to the end.
      actions = [...actions.filter((each) => each.id !== id), action];
      standIn.emit('projectActions:changed', projectId, actions);
      return action;
    },
    'projectActions:reorder': (projectId, ids) => {
      // An action that the ids leave out has index -1 and so comes first.
      actions = actions.toSorted((a, b) => ids.indexOf(a.id) - ids.indexOf(b.id));
      standIn.emit('projectActions:changed', projectId, actions);
      return actions;
    },
    'projectActions:markRun': () => null,
    'pty:createCommand': start,
    'pty:destroy': () => undefined,
  };
}
