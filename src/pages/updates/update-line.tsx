/*
 * Shows the newer version and how far it has come in a button, and nothing while no such version
 * is known. Status and waiting list come from the shared `Updates`, so the line follows the
 * updater by itself.
 */
import type { UpdaterStatus } from '../../lib/types/updater.ts';
import { updateWords } from '../../lib/workspace/work-words.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { updatesOf } from './updates.ts';
import './updates.css';

/** Tells of a newer version where the reader is sure to see it, and leads to what can be done about it. */
export function UpdateLine() {
  const workspace = useWorkspace();
  const updates = updatesOf(workspace);
  const status = useStore(updates.status);
  const waiting = useStore(updates.waiting);
  if (!status?.availableVersion) return null;
  // `satisfies` makes a new updater state a type error until it has words here. A version is known
  // at this point, so `idle` means that it is being installed, and `checking` still says that it
  // is out.
  const fact = {
    available: 'is out',
    downloading: `${status.downloadProgress ?? 0}%`,
    downloaded: status.blockedReason === undefined ? 'is ready' : 'is downloaded',
    waiting: `waits for ${updateWords(waiting)}`,
    error: 'failed',
    idle: 'installs',
    checking: 'is out',
  } satisfies Record<UpdaterStatus['state'], string>;
  return (
    <button
      type="button"
      className="update-line"
      onClick={() => {
        // Raising `asks` brings up the install question; every other state is dealt with in
        // settings.
        if (status.state === 'waiting') updates.asks.set(true);
        else workspace.navigation.openSettings('about', 'Updates');
      }}
    >
      <b>Version {status.availableVersion}</b>
      <span className="cut">{fact[status.state]}</span>
    </button>
  );
}
