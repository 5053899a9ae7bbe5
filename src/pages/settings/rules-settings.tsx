/*
 * Draws the rules page: when agents ask, go on alone, set others to work, and what they are all
 * told. Plain rows come from SettingsAt by place, while the page itself draws what depends on the
 * available agents or holds a longer text. All of it reads the one config store, and a change goes
 * back as a patch with just the changed key, so the page keeps no copy of its own.
 */
import { AGENT_BEHAVIOR_PROMPT_MAX_LENGTH, DEFAULT_AGENT_BEHAVIOR_PROMPT } from '../../lib/agent-behavior.ts';
import { DEFAULT_BUNDLED_PI_FILE_PATTERNS, type AppConfig } from '../../lib/types/app-config.ts';
import { AGENTS, PI_AGENT_ID } from '../../lib/agents.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { filledLines } from '../ui/filled-lines.ts';
import { StateLine } from '../ui/state-line.tsx';
import { Tick } from '../ui/tick.tsx';
import { SettingField, SettingsAt } from './setting-field.tsx';
import { TextSetting } from './text-setting.tsx';

export function RulesSettings() {
  const { settings, harnesses } = useWorkspace();
  const config = useStore(settings.config);
  // Without rows nothing counts as ready, so the question cap and the Pi fields stay hidden until
  // the store has some.
  const rows = useStore(harnesses.rows) ?? [];
  // The hooks must stay above this return, as React needs the same hooks on every render.
  if (!config) return null;
  // Drops the promise, which suits a tick. The text settings call settings.change themselves,
  // because they need its answer to know whether to settle their draft.
  const change = (patch: Partial<AppConfig>) => void settings.change(patch);
  const isReady = (id: string) => rows.some((row) => row.id === id && row.status === 'available');

  return (
    <div className="sheet-of-settings">
      <h2>When they ask</h2>
      <SettingsAt place="rules/questions" />
      {AGENTS.some(({ id, capsQuestions }) => capsQuestions && isReady(id)) && <SettingField of="agentQuestionCap" />}
      {isReady(PI_AGENT_ID) && (
        <>
          <Tick
            checked={config.bundledPiSensitiveFileProtectionEnabled}
            onChange={(isOn) => change({ bundledPiSensitiveFileProtectionEnabled: isOn })}
            note="Only TDL Pi asks. Each line below is a name or a pattern."
          >
            Ask before touching a protected file
          </Tick>
          {config.bundledPiSensitiveFileProtectionEnabled && (
            <TextSetting
              label="Protected files, one pattern a line"
              rows={8}
              value={config.bundledPiSensitiveFilePatterns.join('\n')}
              shipped={DEFAULT_BUNDLED_PI_FILE_PATTERNS.join('\n')}
              onSave={(text) => settings.change({ bundledPiSensitiveFilePatterns: filledLines(text) })}
            />
          )}
        </>
      )}

      <h2>When they go on by themselves</h2>
      <SettingsAt place="rules/alone" />

      <h2>When they set others to work</h2>
      <SettingsAt place="rules/others" />

      <h2>What every agent is told</h2>
      <TextSetting
        label="What every agent is told"
        rows={18}
        value={config.agentBehaviorPrompt}
        shipped={DEFAULT_AGENT_BEHAVIOR_PROMPT}
        onSave={(agentBehaviorPrompt) => settings.change({ agentBehaviorPrompt })}
      />
      {config.agentBehaviorPrompt.length > AGENT_BEHAVIOR_PROMPT_MAX_LENGTH && (
        <StateLine mark="fail">
          Agents get only the first {count(AGENT_BEHAVIOR_PROMPT_MAX_LENGTH, 'character')} of this text.
        </StateLine>
      )}
    </div>
  );
}
