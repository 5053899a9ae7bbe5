/*
 * Shows the general page: look, editor, start at login, background work and the program's own
 * settings. Most rows come from `SettingsAt`, which is given a place and, under `own`, controls
 * that are drawn here because they need more than a plain field. Values are read from the
 * `settings.config` store and written with `settings.change`, so a change comes back through the
 * store. The editor is the exception: it is asked for and set through `api`, and has to be asked
 * for again after a change.
 */
import { useState } from 'react';
import { APP_NAME } from '../../lib/brand.ts';
import { PLAIN_SETTINGS } from '../../lib/settings/plain-settings.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { installedFonts } from './installed-fonts.ts';
import { Pick } from '../ui/pick.tsx';
import { Tick } from '../ui/tick.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { PlannedWork } from './planned-work.tsx';
import { SettingField, SettingsAt } from './setting-field.tsx';
import { Setting } from './setting.tsx';

const OWN_FONT = '';
/**
 * Stands in for a missing preference in the editor pick. It matches a choice only when detection
 * lists an available editor with this id.
 */
const SYSTEM_EDITOR = 'system';

export function GeneralSettings() {
  const { api, settings } = useWorkspace();
  const config = useStore(settings.config);
  // Has to stay below the hooks, which must run in the same order on every render, also while the
  // configuration is not there yet.
  if (!config) return null;
  const staysInBackground = config.backgroundMode !== 'off';
  const isInstalled = api.windowInfo.buildEnvironment === 'production';
  // Starting at login needs both an installed program and background work. With `launchAtLogin`
  // saved as true and `backgroundMode` at "off", the tick is shown empty and disabled, but the
  // saved true is kept and shows again once background work is allowed.
  const isStartable = staysInBackground && isInstalled;
  return (
    <div className="sheet-of-settings">
      <h2>Look</h2>
      <SettingsAt place="general/look" own={{ fontFamily: <FontChoice value={config.fontFamily} /> }} />

      <h2>On this machine</h2>
      <EditorChoice />
      <SettingsAt
        place="general/machine"
        own={{
          launchAtLogin: (
            <Tick
              checked={isStartable && config.launchAtLogin}
              disabled={!isStartable}
              note={
                !isInstalled
                  ? `Possible with the installed program, not with ${APP_NAME} started from its source.`
                  : staysInBackground
                    ? undefined
                    : `Possible when ${APP_NAME} may go on without a window.`
              }
              onChange={(launchAtLogin) => void settings.change({ launchAtLogin, launchAtLoginPrompted: true })}
            >
              {PLAIN_SETTINGS.launchAtLogin.name}
            </Tick>
          ),
        }}
      />
      {staysInBackground && (
        <>
          <SettingField of="backgroundWakeLeadMs" />
          <SettingField of="maxBackgroundWakeHoldMs" />
        </>
      )}
      <PlannedWork />
      <SettingsAt place="general/program" />
    </div>
  );
}

/**
 * The saved family joins the detected ones in a `Set`: it stays in the list when this machine does
 * not have it, and appears once when it does.
 */
function FontChoice({ value }: { value: string }) {
  const { settings } = useWorkspace();
  // Passing the function itself makes React call it for the first render only, so the fonts are
  // not measured again each time a choice redraws the field.
  const [fonts] = useState(installedFonts);
  const { name } = PLAIN_SETTINGS.fontFamily;
  return (
    <Setting name={name}>
      <Pick
        label={name}
        className="pick boxed"
        value={value}
        onChange={(fontFamily) => void settings.change({ fontFamily })}
        choices={[
          { value: OWN_FONT, label: 'IBM Plex Sans', note: `Comes with ${APP_NAME}` },
          ...[...new Set([...fonts, value])].filter(Boolean).map((family) => ({ value: family, label: family })),
        ]}
      />
    </Setting>
  );
}

/** What opens projects and files outside the app; the system decides unless somebody chose. */
function EditorChoice() {
  const { name } = PLAIN_SETTINGS.preferredEditor;
  const { api, notices } = useWorkspace();
  // Counts the choices made. `useAnswer` gets it as its last argument, so raising it asks for the
  // editors and the preference again.
  const [version, setVersion] = useState(0);
  // Both questions travel in one `Promise.all`, so the list and the preference arrive together,
  // and if either fails there is no value from the other.
  const answer = useAnswer(
    'editors',
    () => Promise.all([api.invoke('editors:detect'), api.invoke('editors:getPreferred')]),
    version,
  );
  // The fallback gives an empty list until there is a value. The text below looks at `answer`
  // itself, so "No editor was found" is not claimed while the question is still open.
  const [editors, preferred] = answer?.value ?? [[], null];
  const installed = editors.filter((editor) => editor.available);
  // The pick shows `preferred` from the last answer, not the clicked id, so without raising
  // `version` after the call it would go on showing the former editor.
  const choose = (id: string) =>
    void notices.attempt(() => api.invoke('editors:setPreferred', id)).then(() => setVersion((now) => now + 1));
  return (
    <Setting name={name}>
      {installed.length > 0 ? (
        <Pick
          label={name}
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
