import type { MessageReference, UserPresentation } from './agent-message.ts';

/** The longest text that a message may be. */
export const MOST_PROMPT_CHARACTERS = 200_000;

/** A selection the user attached to a prompt. */
export interface PromptReference extends MessageReference {
  id: string;
  /** `thread` names a whole conversation. */
  kind?: string;
  threadId?: string;
  projectId?: string;
}

/** A file or folder of the project that the user named in a prompt. */
export interface ProjectPromptReference {
  id: string;
  name: string;
  path: string;
  kind: 'file' | 'directory';
}

/** A task of the thread's Assignment that the user tagged. In the text its tag reads `@task:` and the task's id. */
export interface AssignmentTaskReference {
  assignmentId: string;
  taskId: string;
}

/** What goes with a message besides its words and files, from where it is written to the conversation that keeps it. */
export interface MessageDetails {
  /** What the sender calls the message already. */
  userMessageId?: string;
  /** Since when somebody was writing it. A question that came later is not what it answers. */
  begunAt?: number;
  /** A step of the planning that it begins. */
  specAction?: 'implement';
  /** Words for the agent alone. */
  promptContext?: string;
  promptReferences?: readonly PromptReference[];
  projectReferences?: readonly ProjectPromptReference[];
  taskReferences?: readonly AssignmentTaskReference[];
  presentation?: UserPresentation;
}
