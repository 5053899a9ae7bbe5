/*
 * Sets which models begin new threads, describe pictures and write titles and summaries, with the
 * profiles in between. Every model field is a `ModelChoice` that reports a selection or undefined,
 * and `setRole` or `setHelper` writes it into the configuration. The roles under `agentDefaults`
 * hold for all agents, while `auxiliaryAgents` has an entry per agent. Having no entry is a valid
 * state, and the `none` text of each field says what holds then.
 */
import { smallJobsModel } from '../../lib/providers/free-models.ts';
import type { AgentDefaults, AgentModelSelection } from '../../lib/types/app-config.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Segments, type Choice } from '../ui/segments.tsx';
import { ModelChoice, useCatalogs } from './model-choice.tsx';
import { ProfileSettings } from './profile-settings.tsx';
import { Setting } from './setting.tsx';

const STARTS: Choice<'last' | 'fixed'>[] = [
  { value: 'last', label: 'The model used last' },
  { value: 'fixed', label: 'Always the same' },
];

/**
 * For pictures, only a model whose `attachment` is expressly false is left out; one that says
 * nothing about it stays on offer. The field for a second describer is shown only while a first
 * one is chosen.
 */
export function ModelsSettings() {
  const { settings, harnesses } = useWorkspace();
  const config = useStore(settings.config);
  // Until the agents are known the list is empty, so the last section and its heading are left out
  // instead of the page waiting for them.
  const rows = useStore(harnesses.rows) ?? [];
  const catalogs = useCatalogs();
  if (!config) return null;

  const { agentDefaults, auxiliaryAgents } = config;
  // `syncFromThreadChanges` is excluded from the roles because it is a switch, not a model
  // selection.
  const setRole = (
    role: keyof Omit<AgentDefaults, 'syncFromThreadChanges'>,
    selection: AgentModelSelection | undefined,
  ) => {
    // Choosing nothing removes the key instead of storing undefined. Clearing `imageDescriptor`
    // takes out just that key, so a saved `imageDescriptorFallback` stays in the configuration
    // while its field is hidden.
    void settings.change(({ agentDefaults: { [role]: _before, ...others } }) => ({
      agentDefaults: selection ? { ...others, [role]: selection } : others,
    }));
  };
  // Works as `setRole` does, but keyed by agent id: a choice for one agent leaves the entries of
  // the others as they are.
  const setHelper = (harnessId: string, selection: AgentModelSelection | undefined) => {
    void settings.change(({ auxiliaryAgents: { [harnessId]: _before, ...others } }) => ({
      auxiliaryAgents: selection ? { ...others, [harnessId]: selection } : others,
    }));
  };
  // Only available agents get a field. An entry saved for an agent that is not available now stays
  // in `auxiliaryAgents` and shows again with the agent.
  const ready = rows.filter((row) => row.status === 'available');

  return (
    <div className="sheet-of-settings">
      <h2>New threads</h2>
      <Setting name="Begin with">
        <Segments
          label="New threads begin with"
          choices={STARTS}
          value={agentDefaults.syncFromThreadChanges ? 'last' : 'fixed'}
          onChange={(start) =>
            void settings.change((now) => ({
              agentDefaults: { ...now.agentDefaults, syncFromThreadChanges: start === 'last' },
            }))
          }
        />
      </Setting>
      {!agentDefaults.syncFromThreadChanges && (
        <Setting name="Model">
          <ModelChoice
            label="Model of new threads"
            none="Choose a model"
            value={agentDefaults.seniorEngineer}
            onChange={(selection) => setRole('seniorEngineer', selection)}
          />
        </Setting>
      )}

      <ProfileSettings profiles={config.modelProfiles} />

      <h2>Pictures for models that can’t see</h2>
      <Setting name="Describes pictures">
        <ModelChoice
          label="Describes pictures"
          none="The first that can see"
          suits={(model) => model.attachment !== false}
          value={agentDefaults.imageDescriptor}
          onChange={(selection) => setRole('imageDescriptor', selection)}
        />
      </Setting>
      {agentDefaults.imageDescriptor && (
        <Setting name="When that one fails">
          <ModelChoice
            label="Describes pictures when the first fails"
            none="Nobody else"
            suits={(model) => model.attachment !== false}
            value={agentDefaults.imageDescriptorFallback}
            onChange={(selection) => setRole('imageDescriptorFallback', selection)}
          />
        </Setting>
      )}

      {ready.length > 0 && <h2>Thread titles and summaries</h2>}
      {ready.map((row) => (
        <Setting key={row.id} name={`For threads of ${row.name}`}>
          <ModelChoice
            label={`Titles and summaries for threads of ${row.name}`}
            none={smallJobsModel(row.id, catalogs)}
            value={auxiliaryAgents[row.id]}
            onChange={(selection) => setHelper(row.id, selection)}
          />
        </Setting>
      ))}
    </div>
  );
}
