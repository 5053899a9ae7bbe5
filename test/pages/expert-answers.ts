import { expertSignature, expertSummaries } from '../../src/lib/design/experts.ts';
import { isMediaProviderId, MEDIA_PROVIDERS, type MediaGenerationState } from '../../src/lib/providers/media-models.ts';
import type { ExpertDecision, ExpertState } from '../../src/lib/types/expert.ts';
import type { Handlers, StandIn } from './stand-in.ts';

/** The models that the user put on the crafts of designs. */
export function expertAnswers(standIn: StandIn): Handlers {
  let hasToken = false;
  const decisions = new Map<string, ExpertDecision>();
  const generation = (): MediaGenerationState => {
    const { providerId } = standIn.config.mediaGeneration;
    // Taking `endpoint` out by name keeps it off the provider that is answered.
    const { endpoint: _, ...provider } = MEDIA_PROVIDERS.replicate;
    return {
      providerId: isMediaProviderId(providerId) ? providerId : null,
      providerLabel: providerId ? provider.label : null,
      hasToken,
      secureStorageAvailable: true,
      providers: [provider],
    };
  };
  const stateOf = (threadId: string): ExpertState => {
    const { assignments } = standIn.config.design;
    return {
      threadId,
      decision: decisions.get(threadId) ?? null,
      signature: expertSignature(assignments),
      experts: expertSummaries(assignments),
      session: null,
    };
  };
  return {
    'mediaGeneration:getState': generation,
    'mediaGeneration:setToken': () => {
      hasToken = true;
      return generation();
    },
    'mediaGeneration:clearToken': () => {
      hasToken = false;
      return generation();
    },
    'experts:state': (_projectId, threadId) => stateOf(threadId),
    'experts:decide': (_projectId, threadId, { choice, silent = false }) => {
      const { signature } = stateOf(threadId);
      // Keeps the signature of this moment with the choice; `stateOf` works out a new one each
      // time, so the two can be compared after the assignments change.
      decisions.set(threadId, { choice, silent, signature, decidedAt: Date.now() });
      return stateOf(threadId);
    },
  };
}
