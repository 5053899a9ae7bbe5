/*
 * Imports the `elsewhere` object of each agent marked for it while the module itself loads, so
 * that later lookups by id need no waiting.
 */
import { AGENTS } from '../../lib/agents.ts';
import type { Elsewhere } from './elsewhere.ts';

const RECORDS = new Map(
  await Promise.all(
    AGENTS.filter((agent) => agent.elsewhere).map(async ({ id }): Promise<[string, Elsewhere]> => {
      const { elsewhere } = (await import(`./${id}/elsewhere.ts`)) as { elsewhere: Elsewhere };
      return [id, elsewhere];
    }),
  ),
);

/** Undefined for an agent that only this computer knows. */
export function elsewhereOf(id: string): Elsewhere | undefined {
  return RECORDS.get(id);
}
