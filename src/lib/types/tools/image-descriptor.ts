import type { AgentProviderIssueKind } from '../../providers/provider-issue.ts';
import type { ThreadModelSelection } from '../thread.ts';

/** A description of a picture failed, and the user may choose how to go on. */
export interface ImageDescriptorCard {
  id: string;
  sessionId: string;
  projectId: string;
  threadId: string;
  /** Where the card is shown; a worker's card stands with its coordinator. */
  surfaceThreadId: string;
  /** The worker that asks. */
  workerTitle?: string;
  error: string;
  kind: AgentProviderIssueKind;
  /** The model to try next; absent when there is none. */
  selection?: ThreadModelSelection;
  /** The picture that failed. */
  imageId?: string;
  /** The model that is to read the description; a user who knows that it sees can say so. */
  requestingModel?: { harnessId: string; providerId: string; modelId: string };
  imageCount: number;
  createdAt: number;
  /** Absent while the countdown is held. */
  expiresAt?: number;
}

/** `false_positive` says that the model sees pictures itself. */
export const IMAGE_DESCRIPTOR_ACTIONS = ['retry', 'ignore', 'false_positive', 'pick_image'] as const;
export type ImageDescriptorAction = (typeof IMAGE_DESCRIPTOR_ACTIONS)[number];
