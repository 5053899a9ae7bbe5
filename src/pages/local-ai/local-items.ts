/*
 * Builds the list rows for the local servers and the engines, and keeps their state fresh while a
 * component that uses the hook is mounted. The rows come from the settings, their state from the
 * `standings` store, which `servers.look` refills on a timer.
 */
import { useEffect } from 'react';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import type { ListItem } from '../ui/patterns/list.tsx';
import { localServersOf, type ServerStanding } from './local-servers.ts';

const LOOK_INTERVAL_MS = 3_000;
export const ENGINES_ID = 'local:engines';
/**
 * The prefix keeps a server's item id apart from `ENGINES_ID`, whatever the row's id is.
 */
export const localItemId = (rowId: string): string => `local:server:${rowId}`;

const ITEMS: Readonly<Record<ServerStanding['state'], Pick<ListItem, 'mark' | 'markLabel' | 'fact'>>> = {
  off: { mark: 'stop', markLabel: 'Not running', fact: 'Off' },
  loading: { mark: 'run', markLabel: 'Loads its model', fact: 'Loads' },
  ready: { mark: 'done', markLabel: 'Running', fact: 'Runs' },
};

/** The engines and servers of this computer, in a list. They are asked how they are while it is shown. */
export function useLocalItems(): readonly ListItem[] {
  const workspace = useWorkspace();
  const servers = localServersOf(workspace);
  const config = useStore(workspace.settings.config);
  const standings = useStore(servers.standings);
  const engines = useStore(servers.engines);
  useEffect(() => {
    // `look` returns at once while an earlier one still runs, so slow probes don't pile up.
    const look = () => void workspace.notices.attempt(() => servers.look());
    void workspace.notices.attempt(() => servers.load());
    const timer = setInterval(look, LOOK_INTERVAL_MS);
    return () => clearInterval(timer);
  }, [servers, workspace]);
  // Undefined before the first detection and 0 when none is installed; both show as "None found".
  const found = engines?.filter(({ installed }) => installed).length;
  return [
    ...(config?.llamaCppServers ?? []).map((row): ListItem => ({
      id: localItemId(row.id),
      name: row.name,
      also: `local model server ${row.modelPath} ${row.modelReference}`,
      ...ITEMS[standings.get(row.id)?.state ?? 'off'],
    })),
    {
      id: ENGINES_ID,
      name: 'Engines',
      also: 'llama.cpp mlx local models',
      mark: found ? 'done' : 'todo',
      markLabel: found ? 'Found' : 'None found',
    },
  ];
}
