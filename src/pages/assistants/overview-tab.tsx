/*
 * Lays out the first view of an assistant: its description, the buttons that act on it, its tasks,
 * its runs and how it works. Orvo gets buttons for talking in place of the run controls, and
 * neither tasks nor runs. The controls derive what they offer from the workspace's threads, the
 * skipped slots and the clock, and hand each press to the assistants object, whose stores bring
 * the result back.
 */
import { assistantIsOrvo, taskIsRegular } from '../../lib/assistants/assistant.ts';
import { plannedRuns } from '../../lib/assistants/planned-runs.ts';
import type { Assistant } from '../../lib/types/assistant.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Frame } from '../ui/patterns/frame.tsx';
import { dropSecondClick } from '../ui/second-click.ts';
import { inWords } from '../ui/times.ts';
import { useNow } from '../ui/use-now.ts';
import { assistantsOf } from './assistants.ts';
import { MoreMenu } from './more-menu.tsx';
import { HowItWorks } from './how-it-works.tsx';
import { RunsSection } from './runs-section.tsx';
import { TasksSection } from './tasks-section.tsx';

export function OverviewTab({ assistant }: { assistant: Assistant }) {
  const isOrvo = assistantIsOrvo(assistant);
  return (
    <Frame actions={<MoreMenu assistant={assistant} />}>
      <div className="scroll">
        <div className="detail assistant">
          {assistant.description && (
            <div className="read">
              <p>{assistant.description}</p>
            </div>
          )}
          {isOrvo ? <TalkToOrvo assistant={assistant} /> : <Doings assistant={assistant} />}
          {!isOrvo && <TasksSection assistant={assistant} />}
          {!isOrvo && <RunsSection assistant={assistant} />}
          <HowItWorks assistant={assistant} />
        </div>
      </div>
    </Frame>
  );
}

/**
 * Neither press changes anything here: one opens the assistant, the other asks for a new
 * conversation and does not wait for it.
 */
function TalkToOrvo({ assistant }: { assistant: Assistant }) {
  const assistants = assistantsOf(useWorkspace());
  return (
    <div className="answers">
      <button type="button" className="primary" onClick={() => assistants.open(assistant)}>
        Talk to Orvo
      </button>
      <button type="button" className="quiet" onClick={() => void assistants.newOrvoConversation()}>
        New conversation
      </button>
    </div>
  );
}

/** What can be done with it as a whole, and when it goes on by itself. */
function Doings({ assistant }: { assistant: Assistant }) {
  const workspace = useWorkspace();
  const assistants = assistantsOf(workspace);
  // Read through the store of all threads, so that a task that is added or changed renders the
  // buttons anew.
  const tasks = assistants.tasksOf(assistant, useStore(workspace.threads.all));
  const skipped = useStore(assistants.skipped);
  // One reading of the clock serves the plan, the check for today and the words, so they agree
  // with each other.
  const now = useNow(30_000);
  const planned = plannedRuns(assistant, tasks, skipped, now);
  // Undefined when nothing is planned, which also hides both skip buttons.
  const [next] = planned;
  // Compares calendar days on the local clock, not a span of 24 hours: at 23:50 a run due at 00:10
  // is not today.
  const isToday = next && new Date(next.at).toDateString() === new Date(now).toDateString();
  // Skipped slots that are still to come; those already past no longer matter to the reader.
  const left = skipped.filter(({ assistantId, dueAt }) => assistantId === assistant.id && dueAt > now);
  // The latest of them. With 09:00 and 12:00 skipped and the next run at 15:00, this is 12:00, and
  // the line adds that what comes before is skipped.
  const lastLeft = left.toSorted((one, other) => other.dueAt - one.dueAt)[0];
  // Pause makes sense only with a clock to stop. Without one, the line says that it runs when
  // asked, instead of that no run is planned.
  const hasClock = tasks.some(taskIsRegular) && assistant.schedule !== null;
  return (
    <div className="answers" onClickCapture={dropSecondClick}>
      {assistant.paused ? (
        <button
          type="button"
          className="primary"
          onClick={() => void assistants.change(assistant.id, { paused: false })}
        >
          Resume
        </button>
      ) : null}
      <button
        type="button"
        className={assistant.paused ? 'quiet' : 'primary'}
        onClick={() => void assistants.runNow(assistant)}
      >
        Run now
      </button>
      {next && (
        <>
          <button type="button" className="quiet" onClick={() => void assistants.skip(assistant, 'next')}>
            Skip the next run
          </button>
          {isToday && (
            <button type="button" className="quiet" onClick={() => void assistants.skip(assistant, 'today')}>
              Skip today
            </button>
          )}
        </>
      )}
      {!assistant.paused && hasClock && (
        <button type="button" className="quiet" onClick={() => void assistants.change(assistant.id, { paused: true })}>
          Pause
        </button>
      )}
      <span className="push" />
      <span className="fact cut" role="status">
        {assistant.paused
          ? 'Paused: no run begins by itself'
          : next
            ? `Next run ${inWords(next.at, now)}${lastLeft && lastLeft.dueAt < next.at ? ', what comes before is skipped' : ''}`
            : hasClock
              ? 'No run is planned'
              : 'Runs when you ask'}
      </span>
    </div>
  );
}
