import type { PromptAttachment } from './driver.ts';
import type { AssignmentTaskReference, ProjectPromptReference, PromptReference } from './prompt-reference.ts';

/** The message that is answered. */
export interface ReplyTarget {
  projectId: string;
  threadId: string;
  title: string;
  speakerName: string;
  messageId: string;
  excerpt: string;
}

export interface DirectReply {
  /** The conversation that the user reads. */
  fromProjectId: string;
  fromThreadId: string;
  target: ReplyTarget;
  text: string;
  attachments: PromptAttachment[];
  /** What the page calls the reply already; only in the thread that is answered. */
  userMessageId?: string;
  /** What the words point at. */
  selections?: PromptReference[];
  paths?: ProjectPromptReference[];
  tasks?: AssignmentTaskReference[];
  /** Leaves the running turn of that conversation alone. */
  isNext?: boolean;
  /** An earlier message where the user reads, which goes with everything after it unless the reply is refused. */
  replaces?: string;
}
