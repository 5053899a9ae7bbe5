/*
 * Lets the reader set what new work trees of a project start with: the commands, how environment
 * files get there, and whether the commands run. Nothing is held here: the values come in with the
 * board, a change is sent as a patch, and the board that comes back replaces the old one in the
 * scopes store.
 */
import type { EnvironmentMode, ScopeWorktreeDefaults } from '../../lib/types/scope.ts';
import { SavedField } from '../settings/saved-field.tsx';
import { useWorkspace } from '../state/workspace.ts';
import { Segments, type Choice } from '../ui/segments.tsx';
import { Tick } from '../ui/tick.tsx';
import { commandLine, readCommands } from './scope-facts.ts';

const MODES: Choice<EnvironmentMode>[] = [
  { value: 'copy', label: 'Copied' },
  { value: 'symlink', label: 'Linked' },
];

/** What happens in each new work tree of the project. */
export function WorktreeDefaults({ projectId, defaults }: { projectId: string; defaults: ScopeWorktreeDefaults }) {
  const { scopes, api } = useWorkspace();
  // A patch has just the field that was changed. The call answers a whole board, which is what
  // both change and save of Scopes expect from their work.
  const send = (patch: Partial<ScopeWorktreeDefaults>) => api.invoke('scope:setWorktreeDefaults', projectId, patch);
  // For the choices and the tick, where a failure becomes a notice. The text field uses
  // scopes.save instead, which rejects, so that the failure reaches the field that was being
  // saved.
  const change = (patch: Partial<ScopeWorktreeDefaults>) => void scopes.change(projectId, () => send(patch));
  return (
    <section className="sheet-of-settings" aria-label="New work trees">
      <h2>New work trees</h2>
      <SavedField
        key={projectId}
        name="Commands that set new work trees up"
        of={projectId}
        kind="lines"
        note="One program with its arguments on a line."
        placeholder="npm ci"
        value={defaults.setupCommands.map(commandLine).join('\n')}
        onSave={(text) => scopes.save(projectId, () => send({ setupCommands: readCommands(text) }))}
      />
      <div className="setting">
        <div>
          <b>Files with the environment</b>
          <p className="fact">
            Such as <code>.env</code>, which git does not carry over.
          </p>
        </div>
        <Segments
          label="Files with the environment"
          choices={MODES}
          value={defaults.environmentMode}
          onChange={(environmentMode) => change({ environmentMode })}
        />
      </div>
      <Tick checked={defaults.runSetupByDefault} onChange={(runSetupByDefault) => change({ runSetupByDefault })}>
        Run the commands in every new work tree
      </Tick>
    </section>
  );
}
