import type {
  CheckpointGitState,
  CheckpointSnapshot,
  CheckpointStopReason,
  ToolSource,
  TurnCheckpoint,
} from '../../lib/types/checkpoint.ts';
import type { ProjectFingerprint, SavedFile } from '../../lib/types/session.ts';
import type { Authors } from './file-authors.ts';
import type { ProjectStock } from '../git/change-tracking-service.ts';

/** The files that went back, or came again, and those that stayed as they were changed for words that have gone. */
export interface UndoNews {
  undone: readonly string[];
  redone: readonly string[];
  kept: readonly string[];
  /** It is no news any more. */
  heard(): Promise<void>;
}

export interface ThreadCopy {
  threadId: string;
  /** Their ids there, by those that they were copied from. */
  messages: ReadonlyMap<string, string>;
}

/** What other running turns are believed to have written. Paths are relative to the project. */
export interface LiveForeignClaims {
  claimed: ReadonlyMap<string, number>;
  window: ReadonlyMap<string, number>;
}

/** Tells the changes of one turn from those of others. */
export interface CompleteTurnOptions {
  /** Sub-agents of the turn go on in the background, and what they change is still the turn's. */
  goesOn?: boolean;
  /** So does what its commands have left running. */
  leavesWork?: boolean;
  changeSources?: ReadonlyMap<string, readonly ToolSource[]>;
  /** Proven by the stored conversation. */
  evidencedPaths?: ReadonlySet<string>;
  /** Written by tools that name their targets. */
  precisePaths?: ReadonlySet<string>;
  /** Path to the earliest claim of another running turn. */
  foreignPrecisePaths?: ReadonlyMap<string, number>;
  /** Other running turns only saw these move. */
  foreignWindowPaths?: ReadonlyMap<string, number>;
  /** Another thread works in the folder. */
  contestedDiff?: boolean;
  /** The thread and those that work for it. */
  ownThreadIds?: ReadonlySet<string>;
  /** The user changed these. */
  excludedPaths?: ReadonlySet<string>;
  /** Somebody else changed these, too: the user in the app, or anybody after a turn that ended with the app. */
  laterPaths?: ReadonlySet<string>;
  /** The tools of threads that worked for this one named these. */
  helpersPaths?: ReadonlySet<string>;
  /** Absent where nobody can tell who changed what: then all is the turn's that nobody else claims. */
  authors?: Authors;
  /** What others had saved where a tool of the turn then wrote: an undo goes back to that. */
  saved?: ReadonlyMap<string, SavedFile>;
  /** Where that was not kept. */
  unsaved?: readonly string[];
}

export interface TurnPlace {
  projectId: string;
  projectPath: string;
  includeGitMetadata: boolean;
}

export interface TurnStart extends TurnPlace {
  threadId: string;
  label: string;
  sourceMessageId?: string | undefined;
}

export interface TurnEnd {
  projectId: string;
  threadId: string;
  turnId: string;
  projectPath: string;
  status: 'completed' | 'failed' | 'interrupted';
  failure?: string | undefined;
  options?: CompleteTurnOptions | undefined;
  stopReason?: CheckpointStopReason | undefined;
}

/** The file state around each turn. A checkpoint's id is its turn's. */
export interface TurnCheckpoints {
  /** For the next turn: the files of a large project take a while to read and keep. */
  prepareTurn(place: TurnPlace): Promise<void>;
  /** What git says of a project's files now. */
  repositoryState(projectId: string, projectPath: string): Promise<CheckpointGitState | undefined>;
  /** The files that a turn that begins waits for, as far as they are found. */
  takingStock(projectId: string): Promise<ProjectStock>;
  beginTurn(turn: TurnStart): Promise<TurnCheckpoint>;
  /** While its files are read, the thread's turn need not begin any more. */
  stopBeginning(threadId: string): Promise<void>;
  /** For a turn that works on another machine: it belongs to this process, and none of its files are followed. Answers its id. */
  holdTurn(projectId: string, threadId: string): Promise<string>;
  /** While a turn is prepared, no other process begins one. Answers nothing where the thread has a turn already. */
  claimTurn(projectId: string, threadId: string): Promise<string | undefined>;
  releaseTurn(projectId: string, threadId: string, turnId: string): Promise<void>;
  completeTurn(turn: TurnEnd): Promise<TurnCheckpoint>;
  markFailed(projectId: string, threadId: string, turnId: string, failure: string): Promise<TurnCheckpoint | null>;
  markActiveUserStopped(
    projectId: string,
    threadId: string,
    options?: CompleteTurnOptions,
  ): Promise<TurnCheckpoint | null>;
  markActiveInterrupted(projectId: string, threadId: string): Promise<TurnCheckpoint | null>;
  markActiveCompleted(projectId: string, threadId: string): Promise<TurnCheckpoint | null>;
  reopenTurn(
    projectId: string,
    threadId: string,
    maxAgeMs: number,
    told?: readonly string[],
    followedTurnId?: string,
  ): Promise<TurnCheckpoint | null>;
  rebindActiveSource(projectId: string, threadId: string, sourceMessageId: string): Promise<void>;
  /** The paths that the stored conversation proves the running turn wrote. */
  transcriptWriteEvidence(
    projectId: string,
    threadId: string,
    projectPath: string,
  ): Promise<ReadonlyMap<string, readonly ToolSource[]>>;
  /** With the files of the given paths only, when there are any. */
  getActive(projectId: string, threadId: string, paths?: readonly string[]): Promise<TurnCheckpoint | null>;
  /** Which paths others hold while a turn runs: written by their tools, or only seen to move. */
  foreignClaimedPathsForLive(
    checkpoint: TurnCheckpoint,
    live: LiveForeignClaims,
    ownThreadIds?: ReadonlySet<string>,
  ): Promise<LiveForeignClaims>;
  /** Until the turn ends, whatever becomes of those who made them. */
  keepForeignClaims(turnId: string, claimed: ReadonlyMap<string, number>): Promise<void>;
  getLatestCompleted(projectId: string, threadId: string): Promise<TurnCheckpoint | null>;
  /** What was undone of a thread's work, or came again, until its agent has heard of it. */
  undoNews(threadId: string): Promise<UndoNews | undefined>;
  /**
   * The agent is to hear again of all that is undone now, or came again, when the message that told it is gone, and of the
   * changes that stay when their own words are. So is that of a copy of the thread, which has none of those messages.
   */
  tellUndoneAgain(projectId: string, threadId: string, copy?: ThreadCopy): Promise<void>;
  /** Turns of the thread that have one of these names go without. */
  forgetNames(threadId: string, names: readonly string[]): Promise<void>;
  /** The changes of turns that were under way before a time, and belong to messages that are gone, now belong to this one. */
  passChanges(threadId: string, messageId: string, gone: readonly string[], since: number): Promise<void>;
  list(projectId: string, threadId: string): Promise<TurnCheckpoint[]>;
  activeTurnOwnerPid(projectId: string, threadId: string): Promise<number | null>;
  /** Those that work in a folder, whichever project they belong to, or anywhere in the project. */
  activeTurnThreadIds(projectId: string, folder?: string): Promise<ReadonlySet<string>>;
  fingerprint(projectId: string, projectPath: string, options?: { reuseRecent?: boolean }): Promise<ProjectFingerprint>;
  diffFingerprints(projectId: string, before: ProjectFingerprint, after: ProjectFingerprint): string[];
  movesBetween(before: ProjectFingerprint, after: ProjectFingerprint): Map<string, string>;
  noteMoves(
    projectId: string,
    projectPath: string,
    threadId: string,
    moves: ReadonlyMap<string, string>,
    since: number,
  ): Promise<string[]>;
  changedPathsSince(projectId: string, projectPath: string, before: CheckpointSnapshot): Promise<string[]>;
}
