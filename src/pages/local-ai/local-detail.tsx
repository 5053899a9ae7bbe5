import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Engines } from './engines.tsx';
import { ENGINES_ID, localItemId } from './local-items.ts';
import { ServerDetail } from './server-detail.tsx';

/** What the list of `useLocalItems` has chosen. `onUse` offers a server's models to an agent. */
export function LocalDetail({
  id,
  onUse,
}: {
  id: string;
  onUse: (provider: { name: string; address: string }) => void;
}) {
  const rows = useStore(useWorkspace().settings.config)?.llamaCppServers ?? [];
  const row = rows.find((each) => localItemId(each.id) === id);
  if (row) return <ServerDetail row={row} onUse={onUse} />;
  return id === ENGINES_ID && <Engines />;
}
