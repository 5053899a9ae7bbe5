import { DEFAULT_AGENT_ID } from '../../../lib/agents.ts';
import type { BrainstormDocument, BrainstormInput } from '../../../lib/types/planning/brainstorm.ts';

export interface AgentModel {
  harnessId?: string | undefined;
  providerId?: string | undefined;
  modelId?: string | undefined;
}

/** Names the agent that works with these settings as a document's author. */
export function agentAuthor(
  { harnessId = DEFAULT_AGENT_ID, providerId, modelId }: AgentModel,
  actor: 'Sr. Engineer' | 'Agent' = 'Sr. Engineer',
) {
  return {
    source: 'agent',
    actor,
    harnessId,
    ...(providerId && { providerId }),
    ...(modelId && { modelId }),
  } as const;
}

/** Names a finalized Brainstorm as what a later document was written from. */
export function brainstormInput(brainstorm: BrainstormDocument | null): BrainstormInput | undefined {
  if (brainstorm?.status !== 'finalized' || !brainstorm.finalizedInputHash) return undefined;
  return {
    brainstormId: brainstorm.id,
    brainstormVersion: brainstorm.version,
    brainstormInputHash: brainstorm.finalizedInputHash,
  };
}
