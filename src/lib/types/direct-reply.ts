import type { PromptAttachment } from './driver.ts';
import type { MessageDetails } from './prompt-reference.ts';

/** The message that is answered. */
export interface ReplyTarget {
  projectId: string;
  threadId: string;
  title: string;
  speakerName: string;
  messageId: string;
  excerpt: string;
}

export interface DirectReply extends MessageDetails {
  /** The conversation that the user reads. */
  fromProjectId: string;
  fromThreadId: string;
  target: ReplyTarget;
  text: string;
  attachments: PromptAttachment[];
  /** Leaves the running turn of that conversation alone. */
  isNext?: boolean;
  /** An earlier message where the user reads, which goes with everything after it unless the reply is refused. */
  replaces?: string;
}
