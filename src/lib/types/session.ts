import type { PermissionLevel } from '../permission-level.ts';
import type { ProviderIssue } from '../providers/provider-issue.ts';
import type { ToolPart } from './agent-message.ts';
import type { ToolSource } from './checkpoint.ts';

/** One piece of preparing a remote Vantle for a turn. */
export interface VantlePrepareStep {
  id: 'harness' | 'git' | 'checkout';
  label: string;
  status: 'waiting' | 'running' | 'done' | 'failed';
  startedAt?: number;
  endedAt?: number;
  detail?: string;
}

/** A background activity shown in place of the working trace. */
export interface SessionActivity {
  kind: 'spec_generation';
  label: string;
  attempt: number;
  maxAttempts: number;
  updatedAt: number;
}

interface SessionStatusDetails {
  /** One line about work done before the harness runs. */
  note?: string;
  /** When the working state began. */
  startedAt?: number;
  /** When the working harness last reported anything; only told to whoever asks. */
  heardAt?: number;
  steps?: VantlePrepareStep[];
  activity?: SessionActivity;
}

/** What a session is doing right now. A driver's `waiting` may come without an issue. */
export type SessionStatus = SessionStatusDetails &
  ({ state: 'idle' | 'working' | 'waiting'; issue?: ProviderIssue } | { state: 'error'; issue: ProviderIssue });

/** File stamps of a project, to tell which paths moved between two moments. */
export interface ProjectFingerprint {
  projectRoot: string;
  capturedAt: number;
  files: ReadonlyMap<string, string>;
  /** Its place among the scans of its folder. `files` then holds only what changed since the one before. */
  version?: number;
}

/** A stretch in which a tool of a turn was at work. */
export interface ToolRun {
  from: number;
  /** Absent while it goes on. */
  to?: number;
  /** All that it may write; absent for a command, which may write anything. */
  paths?: readonly string[];
  /** The command names a switch to another branch. */
  switches?: boolean;
  /** It did not get the user's leave, or has failed and left its files as they were. */
  wroteNothing?: true;
  /** Most often as somebody else had just saved the file. */
  hasFailed?: true;
}

/** A file as it stood at one moment. Of a link, the content is where it leads. */
export interface SavedFile {
  /** When it was read. */
  at: number;
  content: Uint8Array;
  mode: number;
  link?: true;
  /** Than the turn, which most likely found it there. */
  isOlder?: true;
  /** It was among the files of which turns keep what they find. */
  isFollowed?: true;
  /** With what the turn had written there. */
  isShared?: true;
}

/** Who may have changed the files of a turn's folder. Paths are relative to it. */
export interface TurnWatch {
  /** Nobody looked before. */
  since: number;
  /** By call. */
  runs: Map<string, ToolRun>;
  /** Seen to change while a tool ran that may have done it, with the time. */
  own: Map<string, number>;
  /** Seen to change while none did. */
  others: Set<string>;
  /** When others changed these, as far as that was seen. */
  othersAt: Map<string, number[]>;
  /** Where the turn has moved what others had written over its own. */
  carried: Set<string>;
  /** Saved by the user in the app, with the time that the file has since. */
  userTouchedPaths: Map<string, number>;
  /** When a tool of the turn began to read these, or its agent was told to. */
  readAt?: Map<string, number>;
  /** Changed first while a command ran that doesn't name them: no later tool of the turn proves who did that. */
  unnamed: Set<string>;
  /** By tools that name their files. */
  written: Set<string>;
  /** What others had saved where a tool was about to write. */
  saved: Map<string, SavedFile>;
  /** Where that is not kept, and whether the tool did write. */
  unsaved: Map<string, boolean>;
  /** Written elsewhere by threads that work for this one; the app brings it here. */
  brought: Set<string>;
  /** Something may write for the turn of which the app hears nothing, so nothing is known to be somebody else's. */
  isBlind: boolean;
  /** Something that was started during the turn, or not long before, is still at work. */
  leavesWork?: boolean;
  /** The last look at the files. */
  look: Promise<ProjectFingerprint | undefined>;
}

/** What the running turn is believed to have changed. */
export interface TurnChanges {
  changedPaths?: Set<string>;
  /** Path to the time a bounded tool claimed it. */
  preciseChangedPaths?: Map<string, number>;
  changeSources?: Map<string, ToolSource[]>;
  /** Path to the tool parts ruled out for it. */
  rejectedChangeSources?: Map<string, Set<string>>;
  /** Running tools that can write anywhere. */
  openUnboundedTools?: Set<string>;
  unboundedWindowToolIds?: Set<string>;
  /** The tools of the window that have ended. */
  unboundedWindowCalls?: ToolPart[];
  unboundedWindowOpenedAt?: number;
  unboundedToolObserved?: boolean;
  /** Resolves to nothing when the scan failed. */
  unboundedWindowStart?: Promise<ProjectFingerprint | undefined>;
  pendingWindowScans?: Set<Promise<void>>;
  watch?: TurnWatch;
  /** Files and folders that the turn's tools named as written. */
  namedPaths?: Set<string>;
}

/** One harness session the engine drives. Its fields are written in place; only a registration replaces it. */
export interface SessionRecord extends TurnChanges {
  sessionId: string;
  projectId: string;
  threadId: string;
  /** Where the turn works; on a remote Vantle the checkout there, empty until it is known. */
  projectPath: string;
  permissionLevel: PermissionLevel;
  driverId: string;
  accountId?: string;
  /** The running turn, which is also its checkpoint's id. */
  activeTurnId?: string;
  /** Keeps naming the last turn once it has ended. */
  lastTurnId?: string;
  activeTurnUserMessageId?: string;
  activeTurnOrigin?: 'user' | 'internal';
  /** The app reads the answer of the running turn. */
  hasAnswerContract?: boolean;
  activeTurnVantleId?: string;
  lastWorkEventAt?: number;
  /** A disposable session of the app's own. */
  ephemeral?: boolean;
  /** The session may change nothing outside of these folders, whatever the policy says. Absolute. */
  writableFolders?: readonly string[];
  pendingReopen?: Promise<void>;
}
