import type { BrainstormDocument, BrainstormInput } from '../../../lib/types/planning/brainstorm.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';

/** Names the agent that works with these settings as a document's author. */
export function agentOrigin({ harnessId = 'pi', providerId, modelId }: ThreadSettings) {
  return {
    source: 'agent',
    actor: 'Sr. Engineer',
    harnessId,
    ...(providerId && { providerId }),
    ...(modelId && { modelId }),
  } as const;
}

/** Names a finalized Brainstorm as what a specification was written from. */
export function brainstormInput(brainstorm: BrainstormDocument | null): BrainstormInput | undefined {
  if (brainstorm?.status !== 'finalized' || !brainstorm.finalizedInputHash) return undefined;
  return {
    brainstormId: brainstorm.id,
    brainstormVersion: brainstorm.version,
    brainstormInputHash: brainstorm.finalizedInputHash,
  };
}
