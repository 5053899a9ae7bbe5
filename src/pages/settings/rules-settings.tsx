import { AGENT_BEHAVIOR_PROMPT_MAX_LENGTH, DEFAULT_AGENT_BEHAVIOR_PROMPT } from '../../lib/agent-behavior.ts';
import { DEFAULT_BUNDLED_PI_FILE_PATTERNS, type AppConfig } from '../../lib/types/app-config.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { filledLines } from '../ui/filled-lines.ts';
import { Pick } from '../ui/pick.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { Tick } from '../ui/tick.tsx';
import { withOwn } from './general-settings.tsx';
import { SavedField } from './saved-field.tsx';
import { Setting } from './setting.tsx';
import { TextSetting } from './text-setting.tsx';

const QUESTIONS = [1, 2, 3, 4, 5, 6, 8, 10];
const MINUTE = 60_000;
const WAITS = [1, 5, 15, 30, 60, 240].map((minutes) => minutes * MINUTE);
/** The only agent that asks about protected files. */
const GUARDING_AGENT = 'pi';

export function RulesSettings() {
  const { settings, harnesses } = useWorkspace();
  const config = useStore(settings.config);
  const rows = useStore(harnesses.rows) ?? [];
  if (!config) return null;
  const change = (patch: Partial<AppConfig>) => void settings.change(patch);
  const isReady = (id: string) => rows.some((row) => row.id === id && row.status === 'available');

  return (
    <div className="sheet-of-settings">
      <h2>When they ask</h2>
      <Setting
        name="A question waits"
        note="Then a question gets the answer that the agent recommends, and a permission is refused. The time starts when you leave."
      >
        <Pick
          label="A question waits"
          className="pick boxed"
          choices={withOwn(WAITS, config.questionTimeoutMs).map((ms) => ({ value: ms, label: span(ms) }))}
          value={config.questionTimeoutMs}
          onChange={(questionTimeoutMs) => change({ questionTimeoutMs })}
        />
      </Setting>
      {isReady('codex') && (
        <Setting name="Questions at once" note="As many as Codex CLI may put on one card.">
          <Pick
            label="Questions at once"
            className="pick boxed"
            choices={withOwn(QUESTIONS, config.agentQuestionCap).map((value) => ({ value, label: String(value) }))}
            value={config.agentQuestionCap}
            onChange={(agentQuestionCap) => change({ agentQuestionCap })}
          />
        </Setting>
      )}
      {isReady(GUARDING_AGENT) && (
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
      <Tick
        checked={config.resumeWorkOnRestart}
        onChange={(resumeWorkOnRestart) => change({ resumeWorkOnRestart })}
        note="Threads that were at work when the app ended start again with it."
      >
        Go on after a restart
      </Tick>
      <Tick
        checked={config.autoRetryAfterReset}
        onChange={(autoRetryAfterReset) => change({ autoRetryAfterReset })}
        note="A thread that ran into a usage limit starts again when the limit ends."
      >
        Go on when a limit ends
      </Tick>
      <Tick
        checked={config.autoRunMissedAssistantRuns}
        onChange={(autoRunMissedAssistantRuns) => change({ autoRunMissedAssistantRuns })}
        note="After an absence the oldest start first, five at a time. Otherwise they wait for you."
      >
        Make up for the missed runs of assistants
      </Tick>

      <h2>When they set others to work</h2>
      <Tick
        checked={config.capacityProbes}
        onChange={(capacityProbes) => change({ capacityProbes })}
        note="Each time they look for a place for the work, every provider is asked for its limits."
      >
        Tell them what each account has left
      </Tick>
      <SavedField
        name="What Orvo calls you"
        value={config.userName}
        placeholder="Nothing yet"
        onSave={async (userName) => {
          await settings.change({ userName: userName.trim() });
        }}
      />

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

function span(ms: number): string {
  const minutes = Math.round(ms / MINUTE);
  if (minutes >= 60 && minutes % 60 === 0) return minutes === 60 ? '1 hour' : `${minutes / 60} hours`;
  return minutes === 1 ? '1 minute' : `${minutes} minutes`;
}
