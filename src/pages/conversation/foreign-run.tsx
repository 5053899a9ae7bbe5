/*
 * Finds out whether another window runs a thread, and offers to move that run here. The hook
 * useForeignRun keeps the list of such runs from an event and one first request. ForeignRunLine
 * tells what the other window does, and its button moves the run at once unless commandAtWork
 * finds a command that would be cut off; then the user is asked first.
 */
import { useEffect, useState } from 'react';
import type { Thread } from '../../lib/types/thread.ts';
import type { ForeignRun } from '../../lib/types/thread-transfer.ts';
import { toolKindOf } from '../../lib/conversation/tool-names.ts';
import { useWorkspace } from '../state/workspace.ts';
import { CommandText } from '../ui/command-text.tsx';
import { Confirm } from '../ui/confirm.tsx';
import { Mark } from '../ui/mark.tsx';
import { stepAtWork } from './steps/step-at-work.ts';
import { firstLine } from './steps/step-row.tsx';
import { commandOf } from './steps/tool-line.ts';
import type { Turn } from './turns.ts';

/** Whether another window of the app, a process of its own, runs the thread. */
export function useForeignRun(threadId: string): ForeignRun | undefined {
  const { api } = useWorkspace();
  const [runs, setRuns] = useState<readonly ForeignRun[]>([]);
  useEffect(() => {
    // True once an event has brought a list or the effect has ended. The answer to the first
    // request is then dropped, as it may be older than the event or come too late.
    let isHeard = false;
    // Listening starts before the request, so that a change between the two is not missed.
    const stop = api.on('thread:foreignRunsChanged', (now) => {
      isHeard = true;
      setRuns(now);
    });
    api.invoke('thread:listForeignRuns').then(
      (now) => {
        if (!isHeard) setRuns(now);
      },
      () => undefined,
    );
    return () => {
      isHeard = true;
      stop();
    };
  }, [api]);
  return runs.find((run) => run.threadId === threadId);
}

/** Stands in the place of the composer: only the window that runs a thread can steer and stop it. */
export function ForeignRunLine({ thread, run, turn }: { thread: Thread; run: ForeignRun; turn: Turn | undefined }) {
  const { api, notices } = useWorkspace();
  const [moving, setMoving] = useState(false);
  /** The command that the move would end halfway, while the user is asked about it. */
  const [endangered, setEndangered] = useState('');
  const move = async () => {
    setMoving(true);
    await notices.attempt(async () => {
      const { ok, reason } = await api.invoke('thread:transferRun', thread.projectId, thread.id);
      // A refusal arrives as an ordinary answer, so it is thrown to reach `notices.attempt` like a
      // call that failed.
      if (!ok) throw new Error(reason);
    });
    setMoving(false);
  };
  const isAsking = thread.status === 'awaiting_approval';
  const ask = () => {
    // A thread that awaits approval is moved without a question, as is one with no command at
    // work.
    const command = isAsking ? '' : commandAtWork(turn);
    if (command) setEndangered(command);
    else void move();
  };
  return (
    <div className="strip" role="status">
      <div className="col">
        <Mark name={isAsking ? 'question' : 'run'} />
        <span className="now cut">
          {isAsking
            ? 'Another window waits for your answer'
            : run.workflow
              ? 'Another window works on this thread, and on all that belong to it'
              : 'Another window works on this thread'}
        </span>
        <span className="push" />
        <button type="button" className="plain" disabled={moving} onClick={ask}>
          {moving ? 'Moving' : 'Go on here'}
        </button>
      </div>
      {endangered && (
        <Confirm
          title="Stop the command and go on here?"
          confirm="Go on here"
          cancel="Leave it there"
          onAnswer={(confirmed) => {
            // Emptied for either answer, which closes the question; the move has no need of the
            // command.
            setEndangered('');
            if (confirmed) void move();
          }}
        >
          <code>
            <CommandText text={firstLine(endangered)} />
          </code>{' '}
          still runs in the other window. It would end halfway.
        </Confirm>
      )}
    </div>
  );
}

function commandAtWork(turn: Turn | undefined): string {
  // Only a tool step of the kind `run` gives its command. Other steps, and a missing turn, give
  // the empty text, which ForeignRunLine takes as leave to move at once.
  const step = turn && stepAtWork(turn.items);
  return step?.kind === 'tool' && toolKindOf(step.part.tool) === 'run' ? commandOf(step.part.state.input) : '';
}
