/*
 * Imports the agent module of each listed agent at once while this module is evaluated, so one
 * failed import fails whatever imports this.
 */
import { AGENTS } from '../../lib/agents.ts';
import type { AgentRecord } from './agent-record.ts';

const RECORDS = new Map(
  await Promise.all(
    AGENTS.map(async ({ id }): Promise<[string, AgentRecord]> => {
      const { agent } = (await import(`./${id}/agent.ts`)) as { agent: AgentRecord };
      return [id, agent];
    }),
  ),
);

/** Undefined for an agent that the user added. */
export function agentRecord(id: string): AgentRecord | undefined {
  return RECORDS.get(id);
}
