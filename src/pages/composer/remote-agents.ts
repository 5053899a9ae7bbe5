import { useEffect } from 'react';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import { takesTurnsOnVantles } from '../../lib/vantles/harness-commands.ts';
import { isRemoteVantleId } from '../../lib/vantles/vantle.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store, useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';

const NONE: readonly string[] = [];

/** Which agents the user's other machines have. */
class RemoteAgents {
  readonly byMachine = new Store<ReadonlyMap<string, readonly string[]>>(new Map());
  readonly #api: PageApi;
  readonly #asked = new Set<string>();

  constructor(api: PageApi) {
    this.#api = api;
  }

  async load(vantleId: string): Promise<void> {
    if (this.#asked.has(vantleId)) return;
    this.#asked.add(vantleId);
    try {
      const rows = await this.#api.invoke('vantle:harness:inventory', vantleId);
      const there = rows.filter(({ health, harnessId }) => health !== 'missing' && takesTurnsOnVantles(harnessId));
      this.byMachine.update((known) => new Map(known).set(vantleId, [...new Set(there.map((row) => row.harnessId))]));
    } catch {
      // Out of reach for now. The agents of this computer are still offered.
    } finally {
      this.#asked.delete(vantleId);
    }
  }
}

const remoteAgentsOf = perWorkspace(({ api }) => new RemoteAgents(api));

/** The agents of the machine that a thread works on; none for this computer. */
export function useRemoteAgents(vantleId: string | undefined): readonly string[] {
  const agents = remoteAgentsOf(useWorkspace());
  useEffect(() => {
    if (isRemoteVantleId(vantleId)) void agents.load(vantleId);
  }, [agents, vantleId]);
  return useSelected(agents.byMachine, (known) => known.get(vantleId ?? '') ?? NONE);
}
