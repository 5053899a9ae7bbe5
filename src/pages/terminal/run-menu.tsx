/*
 * Keeps a live list of the project's actions and turns it into menu entries. Choosing one either
 * opens a terminal tab at once or first sets asked, which brings up a dialog for its values;
 * editing goes through asked too. Changes are sent over the api, and the list on screen follows
 * when projectActions:changed comes back, not before.
 */
import { Play } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { ProjectAction } from '../../lib/types/project-action.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { useWorkspace } from '../state/workspace.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { Menu, type MenuEntry } from '../ui/menu.tsx';
import { EditCommand, RunWithValues } from './command-dialogs.tsx';
import { terminalsOf } from './terminals.ts';

/**
 * An edit without an action is a new command.
 */
type Asked = { kind: 'edit'; action?: ProjectAction } | { kind: 'run'; action: ProjectAction };

/** Commands that the project keeps, each run with one click in a terminal of its own. */
export function RunMenu({ thread }: { thread: Thread }) {
  const workspace = useWorkspace();
  const { api, notices } = workspace;
  const { projectId } = thread;
  const [actions, setActions] = useState<readonly ProjectAction[]>([]);
  const [asked, setAsked] = useState<Asked | null>(null);
  useEffect(() => {
    // Turns false on unmount or when the project changes, so that a late answer doesn't put the
    // old project's actions into the list.
    let here = true;
    api.invoke('projectActions:list', projectId).then(
      (found) => {
        if (here) setActions(found);
      },
      () => undefined,
    );
    const stop = api.on('projectActions:changed', (changed, found) => {
      // The event comes for whichever project changed, so those of others are passed over.
      if (changed === projectId) setActions(found);
    });
    return () => {
      here = false;
      stop();
    };
  }, [api, projectId]);

  const run = (action: ProjectAction, values: Record<string, string> = {}) => {
    // The tab carries script and values itself, so a later edit of the action leaves a terminal
    // that is already open as it was.
    terminalsOf(workspace).open(thread, { command: { name: nameOf(action), script: action.script, values } });
    void api.invoke('projectActions:markRun', projectId, action.id).catch(() => undefined);
  };
  const putFirst = ({ id }: ProjectAction) => {
    // With a, b, c in the list and c chosen, others is a, b and the order sent is c, a, b.
    const others = actions.map((each) => each.id).filter((each) => each !== id);
    void notices.attempt(() => api.invoke('projectActions:reorder', projectId, [id, ...others]));
  };
  const remove = async (action: ProjectAction) => {
    // The id of the action just above, which the undo passes to save along with the action.
    // Deleting b from a, b, c gives a; deleting a looks at index -1 and gives undefined.
    const before = actions[actions.indexOf(action) - 1]?.id;
    // A deletion that failed must not be announced, nor offered for undoing.
    if (!(await notices.succeeds(() => api.invoke('projectActions:delete', projectId, action.id)))) return;
    notices.removed(`“${nameOf(action)}” is deleted.`, () =>
      notices.attempt(() => api.invoke('projectActions:save', projectId, undefined, action, before)),
    );
  };
  const entries: MenuEntry[] = [
    ...actions.map((action) => ({
      label: nameOf(action),
      // An action without variables has nothing to ask and runs right away with no values.
      run: () => (action.variables.length ? setAsked({ kind: 'run', action }) : run(action)),
    })),
    { label: 'New command…', apart: actions.length > 0, run: () => setAsked({ kind: 'edit' }) },
    ...(actions.length
      ? [
          {
            label: 'Change',
            entries: actions.map((action) => ({
              label: nameOf(action),
              run: () => setAsked({ kind: 'edit', action }),
            })),
          },
          ...(actions.length > 1
            ? [
                {
                  label: 'Move to the top',
                  entries: actions.slice(1).map((action) => ({ label: nameOf(action), run: () => putFirst(action) })),
                },
              ]
            : []),
          {
            label: 'Delete',
            entries: actions.map((action) => ({ label: nameOf(action), run: () => void remove(action) })),
          },
        ]
      : []),
  ];
  return (
    <>
      <Menu
        entries={entries}
        trigger={<IconButton label="Run a command" icon={Play} title="Run a command of the project" />}
      />
      {asked?.kind === 'edit' && (
        <EditCommand projectId={projectId} action={asked.action} onClose={() => setAsked(null)} />
      )}
      {asked?.kind === 'run' && (
        <RunWithValues
          action={asked.action}
          onRun={(values) => run(asked.action, values)}
          onClose={() => setAsked(null)}
        />
      )}
    </>
  );
}

/**
 * An empty name falls through to the first line of the trimmed script: a blank line, then "npm
 * test", then "npm run lint" gives "npm test". A script of blanks alone gives "Command".
 */
const nameOf = ({ name, script }: ProjectAction): string => name || script.trim().split('\n', 1)[0] || 'Command';
