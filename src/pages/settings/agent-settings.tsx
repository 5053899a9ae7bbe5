/*
 * Edits how new threads choose a model, which models help out, which files are protected and what
 * agents are told. The fields read from the `config` store and write through `settings.change`, so
 * the page keeps no copy of these settings. A change to a nested object such as `agentDefaults`
 * hands over the whole object, including the parts that stay the same.
 */
import { DEFAULT_AGENT_BEHAVIOR_PROMPT } from '../../lib/agent-behavior.ts';
import { DEFAULT_BUNDLED_PI_FILE_PATTERNS, type AgentDefaults, type AgentModelSelection } from '../../lib/types/app-config.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Segments, type Choice } from '../ui/segments.tsx';
import { Tick } from '../ui/tick.tsx';
import { ModelChoice } from './model-choice.tsx';
import { Setting } from './setting.tsx';
import { TextSetting } from './text-setting.tsx';

/**
 * The two values stand for `syncFromThreadChanges`: `last` is true and `fixed` is false. The model
 * field shows only for `fixed`.
 */
const STARTS: Choice<'last' | 'fixed'>[] = [{ value: 'last', label: 'The model used last' }, { value: 'fixed', label: 'Always this one' }];
/** The only agent that asks about protected files. */
const GUARDING_AGENT = 'pi';

export function AgentSettings() {
  const { settings, harnesses } = useWorkspace();
  const config = useStore(settings.config);
  const rows = useStore(harnesses.rows) ?? [];
  // The config is not there until the store has it. The hooks stand above this return because
  // React needs them called in the same order in every render.
  if (!config) return null;

  const { agentDefaults, auxiliaryAgents } = config;
  // Sets the model of one role, or removes the role's key when nothing is selected. With models
  // for `seniorEngineer` and `imageDescriptor`, clearing the latter leaves an object with just the
  // former and `syncFromThreadChanges`. The type keeps that flag from being passed as a role.
  const setRole = (role: keyof Omit<AgentDefaults, 'syncFromThreadChanges'>, selection: AgentModelSelection | undefined) => {
    const { [role]: _, ...others } = agentDefaults;
    void settings.change({ agentDefaults: selection ? { ...others, [role]: selection } : others });
  };
  // The same for the helper models, which are keyed by the id of the harness. Entries of harnesses
  // that are not shown now are carried along in `others`.
  const setHelper = (harnessId: string, selection: AgentModelSelection | undefined) => {
    const { [harnessId]: _, ...others } = auxiliaryAgents;
    void settings.change({ auxiliaryAgents: selection ? { ...others, [harnessId]: selection } : others });
  };
  // Only available harnesses get a row for their helper model, and the protected files show only
  // if the guarding agent is among them.
  const ready = rows.filter(row => row.status === 'available');

  // Pictures are offered to any model whose `attachment` is not `false`, so one that does not say
  // is offered too. Protected patterns are edited as text, one a line: saving trims the lines and
  // drops blank ones, so `*.pem`, an empty line and ` .env ` become two patterns.
  return (
    <div className="sheet-of-settings">
      <h2>New threads</h2>
      <Setting name="Begin with"><Segments label="New threads begin with" choices={STARTS} value={agentDefaults.syncFromThreadChanges ? 'last' : 'fixed'} onChange={start => void settings.change({ agentDefaults: { ...agentDefaults, syncFromThreadChanges: start === 'last' } })} /></Setting>
      {!agentDefaults.syncFromThreadChanges && <Setting name="Model"><ModelChoice label="Model of new threads" none="Choose a model" value={agentDefaults.seniorEngineer} onChange={selection => setRole('seniorEngineer', selection)} /></Setting>}

      <h2>Help for other models</h2>
      <Setting name="Describes pictures" note="For models that can’t see."><ModelChoice label="Describes pictures" none="The first that can see" suits={model => model.attachment !== false} value={agentDefaults.imageDescriptor} onChange={selection => setRole('imageDescriptor', selection)} /></Setting>
      {ready.map(row => (
        <Setting key={row.id} name={`Names the threads of ${row.name}`} note="And sums up what a search found."><ModelChoice label={`Names the threads of ${row.name}`} none="The thread’s own" value={auxiliaryAgents[row.id]} onChange={selection => setHelper(row.id, selection)} /></Setting>
      ))}

      {ready.some(row => row.id === GUARDING_AGENT) && (
        <>
          <h2>Protected files</h2>
          <Tick checked={config.bundledPiSensitiveFileProtectionEnabled} onChange={isOn => void settings.change({ bundledPiSensitiveFileProtectionEnabled: isOn })}>Ask before an agent touches one</Tick>
          {config.bundledPiSensitiveFileProtectionEnabled && <TextSetting label="Protected files, one pattern a line" rows={8} value={config.bundledPiSensitiveFilePatterns.join('\n')} shipped={DEFAULT_BUNDLED_PI_FILE_PATTERNS.join('\n')}
            onSave={text => settings.change({ bundledPiSensitiveFilePatterns: text.split('\n').map(line => line.trim()).filter(Boolean) })} />}
        </>
      )}

      <h2>What every agent is told</h2>
      <TextSetting label="What every agent is told" rows={18} value={config.agentBehaviorPrompt} shipped={DEFAULT_AGENT_BEHAVIOR_PROMPT} onSave={agentBehaviorPrompt => settings.change({ agentBehaviorPrompt })} />
    </div>
  );
}
