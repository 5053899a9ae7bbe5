import { vi } from 'vitest';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';

/** Hands a document in as the agent of the running turn does, with the tool that its kind of turn gets. */
export function handIn({ state }: ChatEngine): (document: object) => Promise<unknown> {
  const turns = state.documentTurnKinds.map((kind) => vi.spyOn(kind, 'begin'));
  return async (document) => {
    const begun = await Promise.all(turns.map(({ mock }) => mock.results.at(-1)?.value));
    const { executor, utility } = begun.find((turn) => turn !== undefined)!.utilities![0]!;
    const capability = await executor.capability!({} as never, utility);
    return executor.invoke({} as never, utility, capability.tools![0]!.name, { ...document });
  };
}
