/*
 * Lists an assistant's tasks with their next times, and lets the user add, run, rename, move or
 * hand them over. TasksSection reads the tasks from the workspace's threads, sorts them and works
 * out one plan, from which each Task gets its time. A Task holds only what is open in its row, a
 * rename or the place dialog; the changes themselves go through the assistants or threads of the
 * workspace. NewTask keeps its text through useUnsaved, apart from the state that shows the form.
 */
import { Ellipsis, Plus } from 'lucide-react';
import { useRef, useState } from 'react';
import { assistantIsOrvo, taskIsRegular } from '../../lib/assistants/assistant.ts';
import { plannedRuns, scheduleOfTask } from '../../lib/assistants/planned-runs.ts';
import type { Assistant } from '../../lib/types/assistant.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { useSelected, useStore } from '../state/store.ts';
import { useWorkspace, type Workspace } from '../state/workspace.ts';
import { threadEntries } from '../threads/thread-entries.ts';
import { DetailHeading } from '../ui/patterns/frame.tsx';
import { IconButton } from '../ui/icon-button.tsx';
import { Mark } from '../ui/mark.tsx';
import { Menu, type MenuEntry } from '../ui/menu.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { useFormFailure } from '../ui/use-form-failure.tsx';
import { useNow } from '../ui/use-now.ts';
import { useUnsaved } from '../ui/use-unsaved.ts';
import { atMoment } from './assistant-face.ts';
import { assistantsOf } from './assistants.ts';
import { TaskPlaceDialog } from './task-place-dialog.tsx';
import { RenameField } from '../ui/rename-field.tsx';

/**
 * How many rows stand before the rest is folded away. With 11 tasks the button reads “Show 3
 * more”.
 */
const FEW = 8;

/** What the assistant does: each task is a conversation, and each of its runs another one. */
export function TasksSection({ assistant }: { assistant: Assistant }) {
  const workspace = useWorkspace();
  const assistants = assistantsOf(workspace);
  const all = useStore(workspace.threads.all);
  const skipped = useStore(assistants.skipped);
  // The plan and the rows share this one moment, so a time is worded against the same clock that
  // it was planned with.
  const now = useNow(30_000);
  const [isAdding, setAdding] = useState(false);
  // Opening the rest stores the number of tasks at that moment, not a flag, so this stays a plain
  // limit for the slice.
  const [shown, setShown] = useState(FEW);
  // Regular tasks come first: for a regular one and another that is not, the result is 0 - 1,
  // which puts the regular one ahead. The sort is stable, so within each group the order of
  // tasksOf stays. It also returns a new array and leaves its source alone.
  const tasks = assistants
    .tasksOf(assistant, all)
    .toSorted((one, other) => Number(taskIsRegular(other)) - Number(taskIsRegular(one)));
  // Looks up the next time by task id. A task without a planned run is missing here and gets
  // undefined, and an empty map takes the column of times away from all rows.
  const planned = new Map(plannedRuns(assistant, tasks, skipped, now).map(({ taskId, at }) => [taskId, at]));
  return (
    <>
      <DetailHeading title="Tasks">
        <button
          type="button"
          className="quiet"
          onClick={() => setAdding(true)}
          // The field has the focus by now.
          onMouseDown={(event) => isAdding && event.preventDefault()}
        >
          <Plus className="i" />
          New task
        </button>
      </DetailHeading>
      {tasks.slice(0, shown).map((task) => (
        <Task
          key={task.id}
          task={task}
          assistant={assistant}
          next={planned.get(task.id)}
          isTimed={planned.size > 0}
          now={now}
        />
      ))}
      {!tasks.length && !isAdding && (
        <StateLine mark="todo">
          {assistant.schedule
            ? 'No task yet, so there is nothing to run at its time. Add one.'
            : 'No task yet. Add what it should do each time.'}
        </StateLine>
      )}
      {isAdding && <NewTask assistant={assistant} onDone={() => setAdding(false)} />}
      {tasks.length > shown && (
        <button type="button" className="quiet more-records" onClick={() => setShown(tasks.length)}>
          Show {tasks.length - shown} more
        </button>
      )}
    </>
  );
}

function Task({
  task,
  assistant,
  next,
  isTimed,
  now,
}: {
  task: Thread;
  assistant: Assistant;
  next: number | undefined;
  /** The times stand in a column of their own. */
  isTimed: boolean;
  now: number;
}) {
  const workspace = useWorkspace();
  const [renaming, setRenaming] = useState(false);
  const [isPlacing, setPlacing] = useState(false);
  const line = useRef<HTMLButtonElement>(null);
  // Undefined for a task without a binding, and also for one whose project is not in the list. The
  // line of facts tells the two apart by boundScope: the first says nothing of a place, the second
  // says that the project is archived or gone.
  const project = useSelected(workspace.projects.list, (all) =>
    all?.find(({ id }) => id === task.boundScope?.projectId),
  );
  const isRegularTask = taskIsRegular(task);
  // A paused assistant may have no next time to show, so the schedule itself is asked as well.
  // That way the task still reads “on schedule” during the pause.
  const isOnClock = next !== undefined || (assistant.paused && scheduleOfTask(task, assistant) !== null);
  if (renaming)
    return (
      <RenameField
        title={task.title}
        next={line}
        onDone={(title) => {
          setRenaming(false);
          // An empty title or the old one only closes the field. The thread is renamed when there
          // is a title and it differs.
          if (title && title !== task.title) void workspace.threads.rename(task, title);
        }}
      />
    );
  return (
    <div className="record task-record">
      {isRegularTask ? (
        <Mark name="todo" label={next ? 'Waits for its time' : 'Part of every run'} />
      ) : (
        <Mark name="stop" label="Only by hand" />
      )}
      <button
        ref={line}
        type="button"
        className="open-record"
        title={`Open “${task.title}”`}
        onClick={() => workspace.navigation.openThread(task.id)}
      >
        {isTimed && <span className="when">{next !== undefined && atMoment(next, now)}</span>}
        <span className={isRegularTask ? 'cut strong' : 'cut'}>{task.title}</span>
      </button>
      <span className="fact">
        {[
          task.boundScope && `in ${project?.name ?? 'a project that is archived or gone'}`,
          isOnClock ? 'on schedule' : isRegularTask ? '' : 'only by hand',
        ]
          .filter(Boolean)
          .join(', ')}
      </span>
      <Menu
        entries={() =>
          taskEntries(
            workspace,
            task,
            () => setRenaming(true),
            () => setPlacing(true),
          )
        }
        trigger={<IconButton label={`More for ${task.title}`} icon={Ellipsis} className="icon small" />}
      />
      {isPlacing && <TaskPlaceDialog task={task} onClose={() => setPlacing(false)} />}
    </div>
  );
}

/**
 * Builds the menu from the state at the time of the call; Task passes it on in a function, not as
 * a finished list. Renaming and placing come in as callbacks because their state lives in the row.
 */
function taskEntries(workspace: Workspace, task: Thread, rename: () => void, place: () => void): MenuEntry[] {
  const assistants = assistantsOf(workspace);
  // Leaves out the present owner and the assistant that assistantIsOrvo picks out. A list that has
  // not been read yet counts as empty, and then “Give it to” is missing from the menu.
  const others = (assistants.list.get()?.value ?? []).filter(
    (assistant) => assistant.id !== task.assistantId && !assistantIsOrvo(assistant),
  );
  // The second entry changes sides with the task: false keeps it out of the regular runs, null
  // lifts that again. At the end come the entries that other threads have too, and only the first
  // of them, at index 0, is set apart.
  return [
    { label: 'Run it now', run: () => void assistants.runTask(task) },
    taskIsRegular(task)
      ? { label: 'Run it only by hand', run: () => void assistants.setTaskScheduled(task, false) }
      : { label: 'Run it with the others', run: () => void assistants.setTaskScheduled(task, null) },
    { label: 'Where it works…', run: place },
    ...(others.length
      ? [
          {
            label: 'Give it to',
            entries: others.map((assistant, key) => ({
              key,
              label: assistant.name,
              run: () => void assistants.assignTask(task, assistant),
            })),
          },
        ]
      : []),
    ...threadEntries(workspace, task, rename).map((entry, index) => (index ? entry : { ...entry, apart: true })),
  ];
}

/** One line to write: what is to be done each time. */
function NewTask({ assistant, onDone }: { assistant: Assistant; onDone: () => void }) {
  const assistants = assistantsOf(useWorkspace());
  // The key holds the assistant's id, so each assistant has a draft of its own. Null means no
  // draft, which is why the field turns emptied text into null.
  const { content, change, settle } = useUnsaved<string>(`new task ${assistant.id}`);
  const title = content ?? '';
  const [busy, setBusy] = useState(false);
  const failure = useFormFailure();
  const add = async () => {
    // Text of spaces alone adds nothing, and a second submit while the first is under way would
    // add the task twice.
    if (!title.trim() || busy) return;
    setBusy(true);
    failure.clear();
    // The task gets the trimmed text, while settle gets the text as it was typed: “ Water the
    // plants ” is added without its outer spaces. A failed add goes to failure.tell and does not
    // settle the draft. Since that handler takes the rejection, the line below still runs and
    // frees the form.
    await assistants.addTask(assistant, title.trim()).then(() => settle(title), failure.tell);
    setBusy(false);
  };
  return (
    <>
      <form
        className="record new-record"
        onSubmit={(event) => {
          event.preventDefault();
          void add();
        }}
        onKeyDown={(event) => {
          if (event.key !== 'Escape') return;
          // Keeps the key from handlers further up, which could close more than this form. Escape
          // leaves the draft as it is; the Cancel button drops it.
          event.stopPropagation();
          onDone();
        }}
      >
        <Mark name="todo" label="A new task" />
        <input
          className="field"
          autoFocus
          aria-label="What it should do"
          placeholder="What should it do each time?"
          maxLength={240}
          value={title}
          onChange={(event) => change(event.target.value || null)}
        />
        <button type="submit" className="plain" disabled={!title.trim() || busy}>
          Add
        </button>
        <button
          type="button"
          className="quiet"
          onClick={() => {
            change(null);
            onDone();
          }}
        >
          {title ? 'Cancel' : 'Done'}
        </button>
      </form>
      {failure.line}
    </>
  );
}
