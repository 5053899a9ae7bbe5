import type { ThreadStatus } from '../workspace/thread-status.ts';
import type { PermissionRequest } from './agent-event.ts';
import type { AgentDriver } from './driver.ts';
import type { PermissionDecision } from './permission.ts';
import type { SessionRecord } from './session.ts';

/** One guarded action parked on the user. */
export interface PendingPermission {
  /** As the pages see it, under the card's own id. */
  request: PermissionRequest;
  /** The id under which the harness waits for its answer. */
  harnessRequestId: string;
  /** As registered when the request came. */
  session: SessionRecord;
  driverId: string;
  /** Absent means the driver of the session's harness and account. */
  driver?: AgentDriver;
  policy: PermissionDecision;
  /** The turn that asked, if one ran. */
  turnId: string | undefined;
  /** The thread's status once the card is settled. */
  resumeStatus: ThreadStatus;
  /** An answer is on its way to the harness. */
  settling?: boolean;
  timer?: ReturnType<typeof setTimeout>;
  /** Absent while the user is active and after settlement. */
  expiresAt?: number;
  /** Only for cards that the app raises itself, such as those of its browser agent. */
  settleBrowserAction?(approved: boolean, alternativeInstruction?: string, always?: boolean): void;
}

/** What the files rule of a conversation is made of. */
export interface ChatPermissionScope {
  /** Always permitted for safe reads. */
  allowedPaths: string[];
  /** Non-destructive work inside these raises no card. */
  scratchPaths: string[];
  /** Further roots that count as the session's own workspace. */
  workspaceRoots: string[];
  /** Safe reads are limited to the allowed paths. */
  restrictToAllowed: boolean;
}
