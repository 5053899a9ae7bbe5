import { useState } from 'react';
import type { AppConfig, BackgroundMode, ContrastLevel } from '../../lib/types/app-config.ts';
import { TEXT_SIZES } from '../state/appearance.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Pick } from '../ui/pick.tsx';
import { Segments, type Choice } from '../ui/segments.tsx';
import { Tick } from '../ui/tick.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { Setting } from './setting.tsx';

const THEMES: Choice<string>[] = [{ value: 'system', label: 'Like the system' }, { value: 'light', label: 'Light' }, { value: 'dark', label: 'Dark' }];
const CONTRASTS: Choice<ContrastLevel>[] = [{ value: 'normal', label: 'Normal' }, { value: 'more', label: 'More' }, { value: 'intense', label: 'Intense' }];
const BACKGROUND: Choice<BackgroundMode>[] = [{ value: 'off', label: 'Quits' }, { value: 'scheduled', label: 'Stays for planned work' }, { value: 'always', label: 'Stays' }];
const QUESTIONS = [1, 2, 3, 4, 5, 6, 8, 10];
const SYSTEM_EDITOR = 'system';
const MINUTE = 60_000;
const WAITS = [1, 5, 15, 30, 60, 240];

export function GeneralSettings() {
  const { settings, harnesses } = useWorkspace();
  const hasCodex = useStore(harnesses.rows)?.some(row => row.id === 'codex' && row.status === 'available');
  const config = useStore(settings.config);
  if (!config) return null;
  const change = (patch: Partial<AppConfig>) => void settings.change(patch);
  const sizes = [...new Set([...TEXT_SIZES, config.appFontSize])].sort((a, b) => a - b);
  const waits = [...new Set([...WAITS.map(minutes => minutes * MINUTE), config.questionTimeoutMs])].sort((a, b) => a - b);

  return (
    <div className="sheet-of-settings">
      <h2>Look</h2>
      <Setting name="Theme"><Segments label="Theme" choices={THEMES} value={config.theme === 'light' || config.theme === 'dark' ? config.theme : 'system'} onChange={theme => change({ theme })} /></Setting>
      <Setting name="Text size"><Pick label="Text size" className="pick boxed" choices={sizes.map(size => ({ value: size, label: `${size} px` }))} value={config.appFontSize} onChange={appFontSize => change({ appFontSize })} /></Setting>
      <Setting name="Contrast"><Segments label="Contrast" choices={CONTRASTS} value={config.contrastLevel} onChange={contrastLevel => change({ contrastLevel })} /></Setting>

      <h2>You and your agents</h2>
      <Setting name="Your name" note="How agents address you.">
        <input className="field" aria-label="Your name" defaultValue={config.userName} maxLength={80} onBlur={event => { if (event.target.value !== config.userName) change({ userName: event.target.value }); }} onKeyDown={event => { if (event.key === 'Enter') event.currentTarget.blur(); }} />
      </Setting>
      <Setting name="A question waits" note="Then it is answered with a no, and the agent goes on another way. The time starts when you leave.">
        <Pick label="A question waits" className="pick boxed" choices={waits.map(ms => ({ value: ms, label: minutes(ms) }))} value={config.questionTimeoutMs} onChange={questionTimeoutMs => change({ questionTimeoutMs })} />
      </Setting>
      {hasCodex && (
        <Setting name="Questions at once" note="As many as Codex CLI may put on one card.">
          <Pick label="Questions at once" className="pick boxed" choices={[...new Set([...QUESTIONS, config.agentQuestionCap])].sort((a, b) => a - b).map(value => ({ value, label: String(value) }))} value={config.agentQuestionCap} onChange={agentQuestionCap => change({ agentQuestionCap })} />
        </Setting>
      )}
      <Tick checked={config.resumeWorkOnRestart} onChange={resumeWorkOnRestart => change({ resumeWorkOnRestart })} note="Threads that were at work when the app ended start again with it.">Go on after a restart</Tick>
      <Tick checked={config.autoRetryAfterReset} onChange={autoRetryAfterReset => change({ autoRetryAfterReset })} note="A thread that ran into a usage limit starts again when the limit ends.">Go on when a limit ends</Tick>
      <Tick checked={config.keepAwakeWhileWorking} onChange={keepAwakeWhileWorking => change({ keepAwakeWhileWorking })}>Keep this machine awake while agents work</Tick>

      <h2>The app</h2>
      <EditorChoice />
      <Setting name="When its window closes, it"><Segments label="When its window closes, it" choices={BACKGROUND} value={config.backgroundMode} onChange={backgroundMode => change({ backgroundMode })} /></Setting>
      <Tick checked={config.launchAtLogin} onChange={launchAtLogin => change({ launchAtLogin, launchAtLoginPrompted: true })}>Start when you sign in to this machine</Tick>
      <Tick checked={config.shareAnonymousUsage} onChange={shareAnonymousUsage => change({ shareAnonymousUsage })} note="That the app was used, never what for.">Share anonymous usage</Tick>
    </div>
  );
}

/** What opens projects and files outside the app; the system decides unless somebody chose. */
function EditorChoice() {
  const { api, notices } = useWorkspace();
  const [version, setVersion] = useState(0);
  const answer = useAnswer('editors', () => Promise.all([api.invoke('editors:detect'), api.invoke('editors:getPreferred')]), version);
  const [editors, preferred] = answer?.value ?? [[], null];
  const installed = editors.filter(editor => editor.available);
  if (!installed.length) return null;
  const choose = (id: string) => void notices.attempt(() => api.invoke('editors:setPreferred', id)).then(() => setVersion(now => now + 1));
  return <Setting name="Files and projects open in"><Pick label="Files and projects open in" className="pick boxed" value={preferred ?? SYSTEM_EDITOR} onChange={choose} choices={installed.map(editor => ({ value: editor.id, label: editor.name }))} /></Setting>;
}

function minutes(ms: number): string {
  const count = Math.round(ms / MINUTE);
  if (count >= 60 && count % 60 === 0) return count === 60 ? '1 hour' : `${count / 60} hours`;
  return count === 1 ? '1 minute' : `${count} minutes`;
}
