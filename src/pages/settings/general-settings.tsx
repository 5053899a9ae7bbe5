import { useState } from 'react';
import { APP_NAME } from '../../lib/brand.ts';
import type { AppConfig, BackgroundMode, ContrastLevel } from '../../lib/types/app-config.ts';
import { TEXT_SIZES } from '../state/appearance.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { percent } from '../ui/amounts.ts';
import { count } from '../ui/count.ts';
import { installedFonts } from './installed-fonts.ts';
import { Pick } from '../ui/pick.tsx';
import { Segments, type Choice } from '../ui/segments.tsx';
import { Tick } from '../ui/tick.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { ZOOMS } from '../window/zoom.ts';
import { PlannedWork } from './planned-work.tsx';
import { Setting } from './setting.tsx';

const THEMES: Choice<string>[] = [
  { value: 'system', label: 'Like the system' },
  { value: 'light', label: 'Light' },
  { value: 'dark', label: 'Dark' },
];
const CONTRASTS: Choice<ContrastLevel>[] = [
  { value: 'normal', label: 'Normal' },
  { value: 'more', label: 'More' },
  { value: 'intense', label: 'Intense' },
];
const BACKGROUND: (Choice<BackgroundMode> & { note: string })[] = [
  { value: 'off', label: 'Quit', note: 'Running turns stop, after a question.' },
  {
    value: 'scheduled',
    label: 'Finish the work first',
    note: `${APP_NAME} goes on without a window until nothing is left to do. The desktop must show its icon.`,
  },
  { value: 'always', label: 'Keep running', note: `${APP_NAME} stays until you quit it.` },
];
const MINUTE_MS = 60_000;
const WAKE_LEADS = [0, 1, 2, 5, 15, 30].map((minutes) => minutes * MINUTE_MS);
const WAKE_HOLDS = [1, 5, 10, 30, 60].map((minutes) => minutes * MINUTE_MS);
const OWN_FONT = '';
const SYSTEM_EDITOR = 'system';

export function GeneralSettings() {
  const { settings } = useWorkspace();
  const config = useStore(settings.config);
  const [fonts] = useState(installedFonts);
  if (!config) return null;
  const change = (patch: Partial<AppConfig>) => void settings.change(patch);
  const staysInBackground = config.backgroundMode !== 'off';

  return (
    <div className="sheet-of-settings">
      <h2>Look</h2>
      <Setting name="Theme">
        <Segments
          label="Theme"
          choices={THEMES}
          value={config.theme === 'light' || config.theme === 'dark' ? config.theme : 'system'}
          onChange={(theme) => change({ theme })}
        />
      </Setting>
      <Setting name="Font">
        <Pick
          label="Font"
          className="pick boxed"
          value={config.fontFamily}
          onChange={(fontFamily) => change({ fontFamily })}
          choices={[
            { value: OWN_FONT, label: 'IBM Plex Sans', note: `Comes with ${APP_NAME}` },
            ...[...new Set([...fonts, config.fontFamily])]
              .filter(Boolean)
              .map((family) => ({ value: family, label: family })),
          ]}
        />
      </Setting>
      <Setting name="Text size">
        <Pick
          label="Text size"
          className="pick boxed"
          choices={withOwn(TEXT_SIZES, config.appFontSize).map((size) => ({ value: size, label: `${size} px` }))}
          value={config.appFontSize}
          onChange={(appFontSize) => change({ appFontSize })}
        />
      </Setting>
      <Setting name="Zoom" note="Makes everything larger or smaller, not only text.">
        <Pick
          label="Zoom"
          className="pick boxed"
          choices={withOwn(ZOOMS, config.zoomLevel).map((factor) => ({ value: factor, label: percent(factor) }))}
          value={config.zoomLevel}
          onChange={(zoomLevel) => change({ zoomLevel })}
        />
      </Setting>
      <Setting name="Contrast">
        <Segments
          label="Contrast"
          choices={CONTRASTS}
          value={config.contrastLevel}
          onChange={(contrastLevel) => change({ contrastLevel })}
        />
      </Setting>

      <h2>On this machine</h2>
      <EditorChoice />
      <Setting
        name="When the window closes"
        note={BACKGROUND.find(({ value }) => value === config.backgroundMode)?.note}
      >
        <Pick
          label="When the window closes"
          className="pick boxed"
          choices={BACKGROUND.map(({ value, label }) => ({ value, label }))}
          value={config.backgroundMode}
          onChange={(backgroundMode) => change({ backgroundMode })}
        />
      </Setting>
      <Tick
        checked={staysInBackground && config.launchAtLogin}
        disabled={!staysInBackground}
        note={staysInBackground ? undefined : `Possible when ${APP_NAME} may go on without a window.`}
        onChange={(launchAtLogin) => change({ launchAtLogin, launchAtLoginPrompted: true })}
      >
        Start when you sign in to this machine
      </Tick>
      <Tick
        checked={config.keepAwakeWhileWorking}
        onChange={(keepAwakeWhileWorking) => change({ keepAwakeWhileWorking })}
      >
        Keep this machine awake while agents work
      </Tick>
      {staysInBackground && (
        <>
          <Setting name="Stay awake before planned work" note="So that assistants begin when they are due.">
            <Pick
              label="Stay awake before planned work"
              className="pick boxed"
              choices={durations(WAKE_LEADS, config.backgroundWakeLeadMs)}
              value={config.backgroundWakeLeadMs}
              onChange={(backgroundWakeLeadMs) => change({ backgroundWakeLeadMs })}
            />
          </Setting>
          <Setting name="Stay awake for planned work at most" note="Should it not begin, the machine may sleep again.">
            <Pick
              label="Stay awake for planned work at most"
              className="pick boxed"
              choices={durations(WAKE_HOLDS, config.maxBackgroundWakeHoldMs)}
              value={config.maxBackgroundWakeHoldMs}
              onChange={(maxBackgroundWakeHoldMs) => change({ maxBackgroundWakeHoldMs })}
            />
          </Setting>
        </>
      )}
      <PlannedWork />
      <BrowserProgram
        value={config.browserExecutablePath}
        onChange={(browserExecutablePath) => change({ browserExecutablePath })}
      />
    </div>
  );
}

/** What opens projects and files outside the app; the system decides unless somebody chose. */
function EditorChoice() {
  const { api, notices } = useWorkspace();
  const [version, setVersion] = useState(0);
  const answer = useAnswer(
    'editors',
    () => Promise.all([api.invoke('editors:detect'), api.invoke('editors:getPreferred')]),
    version,
  );
  const [editors, preferred] = answer?.value ?? [[], null];
  const installed = editors.filter((editor) => editor.available);
  const choose = (id: string) =>
    void notices.attempt(() => api.invoke('editors:setPreferred', id)).then(() => setVersion((now) => now + 1));
  return (
    <Setting name="Files and projects open in">
      {installed.length > 0 ? (
        <Pick
          label="Files and projects open in"
          className="pick boxed"
          value={preferred ?? SYSTEM_EDITOR}
          onChange={choose}
          choices={installed.map((editor) => ({ value: editor.id, label: editor.name }))}
        />
      ) : (
        <span className="fact">{answer ? 'No editor was found' : ''}</span>
      )}
    </Setting>
  );
}

function BrowserProgram({ value, onChange }: { value: string; onChange: (path: string) => void }) {
  const keep = (path: string) => {
    if (path !== value) onChange(path);
  };
  return (
    <Setting
      name="Browser that draws the windows"
      note="The path of a Chromium or Chrome, used from the next start on. Without one the app looks for it."
    >
      <input
        key={value}
        className="field code"
        aria-label="Browser that draws the windows"
        spellCheck={false}
        placeholder="Found by itself"
        defaultValue={value}
        onBlur={(event) => keep(event.target.value.trim())}
        onKeyDown={(event) => {
          if (event.key === 'Enter') event.currentTarget.blur();
        }}
      />
    </Setting>
  );
}

function durations(offered: readonly number[], own: number): { value: number; label: string }[] {
  return withOwn(offered, own).map((value) => ({
    value,
    label: value === 0 ? 'Not at all' : count(Math.round(value / MINUTE_MS) || 1, 'minute'),
  }));
}

/** The usual choices, and the one that holds now should it be another. */
export function withOwn(choices: readonly number[], own: number): number[] {
  return [...new Set([...choices, own])].sort((a, b) => a - b);
}
