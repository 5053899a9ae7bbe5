/*
 * Draws one row for each storage folder, with its size in readable form. The path is the React
 * key, so paths must not repeat.
 */
import type { StorageFolder } from '../../lib/types/storage-area.ts';
import { size } from '../../lib/sizes.ts';
import { Setting } from './setting.tsx';

/** Where on this machine the app keeps anything. */
export function AppFolders({ folders }: { folders: readonly StorageFolder[] }) {
  return folders.map(({ path, detail, bytes }) => (
    <Setting key={path} name={path} note={detail}>
      <span className="figure">{size(bytes)}</span>
    </Setting>
  ));
}
