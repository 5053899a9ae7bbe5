/*
 * Shows in settings how the app's update stands and what can be done next. `Progress` turns each
 * state of the updater into a note and, where there is something to do, a button. The buttons call
 * the shared `Updates`, whose stores then bring the new state back here. A build that cannot
 * update itself gets a link to the download page instead, without release notes.
 */
import type { ReactNode } from 'react';
import { APP_NAME, DOWNLOAD_URL } from '../../lib/brand.ts';
import type { UpdaterStatus } from '../../lib/types/updater.ts';
import { updateWords } from '../../lib/workspace/work-words.ts';
import { Markdown } from '../conversation/markdown/markdown.tsx';
import { SettingsAt } from '../settings/setting-field.tsx';
import { Setting } from '../settings/setting.tsx';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Scale } from '../ui/scale.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { type Updates, updatesOf } from './updates.ts';
import './updates.css';

export function UpdateSettings() {
  const updates = updatesOf(useWorkspace());
  const status = useStore(updates.status);
  return (
    <>
      <h2>Updates</h2>
      {status?.canAutoUpdate ? (
        <>
          <Progress updates={updates} status={status} />
          <SettingsAt place="about/updates" />
          <ReleaseNotes version={status.currentVersion} />
        </>
      ) : (
        <Setting
          name="Newer versions"
          note={`${APP_NAME} does not update itself in this build. Download the latest release from the website to update this copy.`}
        >
          <button
            type="button"
            className="plain"
            onClick={() => void window.open(DOWNLOAD_URL, '_blank', 'noreferrer')}
          >
            Open download page
          </button>
        </Setting>
      )}
    </>
  );
}

/**
 * Each state has its own case and returns from it. `availableVersion` may be missing, and the name
 * then speaks of newer versions in general.
 */
function Progress({ updates, status }: { updates: Updates; status: UpdaterStatus }) {
  const waiting = useStore(updates.waiting);
  const asked = useStore(updates.asked);
  const { state, currentVersion, availableVersion, downloadProgress = 0, blockedReason, errorMessage } = status;
  const name = availableVersion ? `Version ${availableVersion}` : 'Newer versions';
  // `run` is called bare, without its object. `download` and `install` are arrow fields and can be
  // passed as they are; `check` is a method and needs a function around it to keep its `this`.
  const act = (label: string, run: () => unknown, isBusy = false): ReactNode => (
    <button type="button" className="plain" disabled={isBusy} onClick={() => void run()}>
      {label}
    </button>
  );
  const check = act('Check for updates', () => updates.check());
  switch (state) {
    // The button stays in its place but disabled, so a second check cannot be started from here
    // meanwhile.
    case 'checking':
      return (
        <Setting name={name} note="Looking for them">
          {act('Check for updates', () => undefined, true)}
        </Setting>
      );
    case 'available':
      return (
        <Setting name={name} note={blockedReason ?? 'Is out.'}>
          {act('Download', updates.download)}
        </Setting>
      );
    // The scale takes a share and the text a percentage: 45 is drawn as 0.45 and written as `45%`.
    // Progress not yet reported counts as 0.
    case 'downloading':
      return (
        <Setting name={name} note="Is being downloaded.">
          <span className="limit">
            <Scale value={downloadProgress / 100} ticks={20} label={`${downloadProgress}% downloaded`} />
            <b>{downloadProgress}%</b>
          </span>
        </Setting>
      );
    case 'downloaded':
      return (
        <Setting
          name={name}
          note={blockedReason ?? 'Is ready. It is installed when you quit, or at once: then the app restarts.'}
        >
          {act('Install', updates.install)}
        </Setting>
      );
    // This only opens the question. Nothing is stopped until that is confirmed.
    case 'waiting':
      return (
        <Setting name={name} note={`Waits for ${updateWords(waiting)}.`}>
          {act('Install now…', () => updates.asks.set(true))}
        </Setting>
      );
    // An install that can be tried again is repeated directly; after any other failure the way
    // starts over with a check.
    case 'error':
      return (
        <Setting name={name} note={<span role="alert">{errorMessage}</span>}>
          {status.installRetryable ? act('Install', updates.install) : act('Try again', () => updates.check())}
        </Setting>
      );
    // Three cases share this state. With a version known the install is under way, and no check is
    // offered. Otherwise `asked` tells whether somebody's own check has just found nothing new, or
    // whether nobody has asked.
    case 'idle':
      return (
        <Setting
          name={name}
          note={
            availableVersion
              ? 'Is being installed. The app restarts in a moment.'
              : asked
                ? `Version ${currentVersion} is the newest.`
                : 'Looked for every few hours, and installed when you quit or are away.'
          }
        >
          {!availableVersion && check}
        </Setting>
      );
  }
}

/**
 * Shows what is new in the version that is running, not in the one to come. Nothing appears, not
 * even the heading, while the notes are awaited, missing or empty.
 */
function ReleaseNotes({ version }: { version: string }) {
  const { api } = useWorkspace();
  const notes = useAnswer(version, () => api.invoke('updater:getChangelog'))?.value?.notes;
  return (
    notes && (
      <>
        <h2>New in {version}</h2>
        <div className="release-notes">
          <Markdown text={notes} />
        </div>
      </>
    )
  );
}
