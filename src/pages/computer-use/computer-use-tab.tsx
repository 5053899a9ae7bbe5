/*
 * Shows the state of the computer-use driver and lets the user switch it, look for it again and
 * update it. All parts read the stores of one object per workspace, so an answer or a progress
 * event that arrives there redraws whichever part uses it. Opening the tab starts a look; until
 * the first status comes there is a waiting line, and afterwards Driver shows what was found.
 * NextStep and Updates offer whatever action fits that status.
 */
import { RefreshCw } from 'lucide-react';
import { useEffect } from 'react';
import type { CuaBridgeStatus } from '../../lib/types/computer-use.ts';
import { Setting } from '../settings/setting.tsx';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Detail, DetailHeading, Frame, UnderWay } from '../ui/patterns/frame.tsx';
import { StateLine, WorkingLine } from '../ui/state-line.tsx';
import { Tick } from '../ui/tick.tsx';
import { computerUseOf } from './computer-use.ts';

/** Switches computer use, and says what its driver lacks. */
export function ComputerUseTab() {
  const computerUse = computerUseOf(useWorkspace());
  const status = useStore(computerUse.status);
  // Also true while a switch waits for its answer. Refresh button and switch are disabled then, so
  // neither starts a second question. A driver that isn't ready can still be switched off, but not
  // on.
  const isLooking = useStore(computerUse.isLooking);
  const progress = useStore(computerUse.progress);
  // Looks each time the tab is opened, even when a status is there already, since the driver may
  // have been installed or removed meanwhile. The old status stays visible during that.
  useEffect(() => void computerUse.look(), [computerUse]);
  return (
    <Frame
      actions={
        <button type="button" className="quiet" disabled={isLooking} onClick={() => void computerUse.look()}>
          <RefreshCw className="i" />
          Look again
        </button>
      }
      bar={progress?.state === 'updating' && <UnderWay what={`Updating the driver: ${progress.detail}`} />}
    >
      <Detail
        title="Computer use"
        lead="Agents read and operate other programs on your desktop, while you watch in a small picture."
        actions={
          status && (
            <span className="utility-switch">
              <Tick
                checked={status.enabled}
                disabled={isLooking || (!status.enabled && !status.ready)}
                onChange={(on) => void computerUse.switch(on)}
              >
                Switched on
              </Tick>
            </span>
          )
        }
      >
        {status ? <Driver status={status} /> : isLooking && <WorkingLine>Looking for the driver</WorkingLine>}
      </Detail>
    </Frame>
  );
}

/**
 * A ready driver gets a plain line. Otherwise the detail of the status says why not, marked as
 * failed if the driver is installed and as still to do if it isn't.
 */
function Driver({ status }: { status: CuaBridgeStatus }) {
  const { installed, compatible, ready, detail, version, binaryPath, installations } = status;
  // The selected installation is shown as the program already, so only the remaining ones are
  // listed as also installed.
  const others = installations.filter(({ selected }) => !selected);
  return (
    <div className="utility">
      <DetailHeading title="Cua Driver" fact={version} />
      {ready ? (
        <StateLine mark="done">The driver is ready.</StateLine>
      ) : (
        <StateLine mark={installed ? 'fail' : 'todo'} action={<NextStep status={status} />}>
          {detail}
        </StateLine>
      )}
      {!installed && (
        <Setting
          name="Where it belongs"
          note={
            <>
              Unpack the download and put <code>cua-driver</code> into <code>~/.local/bin</code> or another folder of
              your search path. Then look again.
            </>
          }
        />
      )}
      {binaryPath && <Setting name="Program" note={<code>{binaryPath}</code>} />}
      {others.map(({ realPath, path, version: other }) => (
        <Setting
          key={realPath}
          name="Also installed"
          note={
            <>
              <code>{path}</code> {other}
            </>
          }
        />
      ))}
      {installed && <Updates isOld={!compatible} />}
      <Setting name="Guide" note="How the driver is installed, and what it may do.">
        <a className="plain" href={status.documentationUrl} target="_blank" rel="noreferrer">
          Open
        </a>
      </Setting>
    </div>
  );
}

function NextStep({ status }: { status: CuaBridgeStatus }) {
  const { installed, permissionStatus, installUrl, downloadLabel, permissionsUrl } = status;
  // There is a link for two cases: no driver leads to the download, missing permission to the
  // guide for it. An installed driver with another problem gets none here; if it is incompatible,
  // the Updates row offers the update.
  if (installed && permissionStatus !== 'missing') return null;
  return (
    <a className="plain" href={installed ? permissionsUrl : installUrl} target="_blank" rel="noreferrer">
      {installed ? 'How to allow it' : downloadLabel}
    </a>
  );
}

/**
 * Shown only for an installed driver, with one button at most: Update when there is reason for it,
 * Check otherwise.
 */
function Updates({ isOld }: { isOld: boolean }) {
  const computerUse = computerUseOf(useWorkspace());
  const check = useStore(computerUse.check);
  const progress = useStore(computerUse.progress);
  // Takes the Update button away and disables Check, so that neither can be pressed during an
  // update.
  const isUpdating = progress?.state === 'updating';
  // An incompatible driver can be updated at once, without a check before it.
  const canUpdate = isOld || check?.updateAvailable;
  // Stays null until a check has answered, so the row has no note at first.
  const found =
    check && (check.updateAvailable ? `Version ${check.latestVersion} is out.` : 'This is the newest version.');
  // A finished update outranks the result of a check. Asking for a new check clears the progress,
  // and so lets its result show again.
  const note = progress?.state === 'installed' ? `Version ${progress.version ?? ''} is installed.` : found;
  return (
    <>
      <Setting name="Updates" note={note}>
        {canUpdate && !isUpdating && (
          <button type="button" className="plain" onClick={() => void computerUse.update()}>
            Update
          </button>
        )}
        {!canUpdate && (
          <button type="button" className="plain" disabled={isUpdating} onClick={() => void computerUse.askForUpdate()}>
            Check
          </button>
        )}
      </Setting>
      {progress?.state === 'failed' && <StateLine mark="fail">{progress.error}</StateLine>}
    </>
  );
}
