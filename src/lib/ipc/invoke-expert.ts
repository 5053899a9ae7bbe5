/*
 * Types the two calls on a thread's experts: reading their state, and a decision that answers with
 * the new state.
 */
import type { ExpertDecisionInput, ExpertState } from '../types/expert.ts';
import { channel } from './channel.ts';

export const invokeExpertContract = {
  'experts:state': channel<(projectId: string, threadId: string) => ExpertState>(),
  'experts:decide': channel<(projectId: string, threadId: string, decision: ExpertDecisionInput) => ExpertState>(),
};
