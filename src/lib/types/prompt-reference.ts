import type { MessageReference } from './agent-message.ts';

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
