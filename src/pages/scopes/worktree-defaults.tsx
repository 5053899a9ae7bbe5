import type { EnvironmentMode, ScopeWorktreeDefaults, SetupCommandSpec } from '../../lib/types/scope.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Segments, type Choice } from '../ui/segments.tsx';
import { Tick } from '../ui/tick.tsx';
import { useUnsaved } from '../ui/use-unsaved.ts';
import { commandLine } from './scope-facts.ts';

const MODES: Choice<EnvironmentMode>[] = [
  { value: 'copy', label: 'Copied' },
  { value: 'symlink', label: 'Linked' },
];

/** What happens in each new work tree of the project. */
export function WorktreeDefaults({ projectId, defaults }: { projectId: string; defaults: ScopeWorktreeDefaults }) {
  const { scopes, api } = useWorkspace();
  const written = defaults.setupCommands.map(commandLine).join('\n');
  const unsaved = useUnsaved(`set up ${projectId}`, written);
  const text = unsaved.content ?? written;
  const change = (patch: Partial<ScopeWorktreeDefaults>) =>
    scopes.change(projectId, () => api.invoke('scope:setWorktreeDefaults', projectId, { ...defaults, ...patch }));
  return (
    <section className="sheet-of-settings" aria-label="New work trees">
      <h2>New work trees</h2>
      <div className="setting">
        <div>
          <b>Commands that set them up</b>
          <p className="fact">
            One program with its arguments on a line, such as <code>npm ci</code>.
          </p>
        </div>
        <textarea
          className="field"
          rows={3}
          aria-label="Commands that set new work trees up"
          value={text}
          onChange={(event) => unsaved.change(event.target.value)}
          onBlur={() => {
            if (text !== written)
              void change({ setupCommands: readCommands(text) }).then((done) => done && unsaved.settle(text));
          }}
        />
      </div>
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
          onChange={(environmentMode) => void change({ environmentMode })}
        />
      </div>
      <Tick checked={defaults.runSetupByDefault} onChange={(runSetupByDefault) => void change({ runSetupByDefault })}>
        Run the commands in every new work tree
      </Tick>
    </section>
  );
}

/** Quotes hold an argument with spaces together. */
function readCommands(text: string): SetupCommandSpec[] {
  return text.split('\n').flatMap((line) => {
    const [executable, ...args] = (line.match(/"[^"]*"|'[^']*'|\S+/g) ?? []).map((word) =>
      word.replace(/^(["'])(.*)\1$/, '$2'),
    );
    return executable ? [{ executable, args }] : [];
  });
}
