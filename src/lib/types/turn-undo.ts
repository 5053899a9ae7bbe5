import type { NotKept } from './checkpoint.ts';

/** Which files of a turn go back, or come again. */
export interface UndoRequest {
  /** All of the turn otherwise. */
  paths?: readonly string[] | undefined;
  /** Also what somebody changed since. What stands there now is kept, and comes back with the way back. */
  anyway?: boolean | undefined;
}

/** A file that an undo or a redo leaves as it is. */
export interface LeftFile {
  path: string;
  reason: string;
}

/** The reason of a file that somebody changed since. */
export const CHANGED_SINCE = 'changed since';

/** The reason of one that has gone from its place: its old version would stand beside the file that was moved. */
export const GONE_SINCE = 'moved or deleted since';

/** The reason of one that another file has the name of: chapters that were numbered anew. */
export const RENAMED_SINCE = 'renamed since, and another file has the old name now';

/**
 * The reason of a file that stood as before its turn, or was gone, when that was undone: a redo leaves it so. Somebody did that by
 * hand, or by an undo in another thread.
 */
export const NOT_UNDONE = 'the undo of this turn did not take it back';

/** Others can't go back or come again, whoever wants it. */
export const canGoAnyway = ({ reason }: LeftFile): boolean =>
  [CHANGED_SINCE, GONE_SINCE, RENAMED_SINCE, NOT_UNDONE].includes(reason);

/** A log or a database that a program may go on writing: an old version comes over it only where somebody names the file. */
export const WRITTEN_ON = `${CHANGED_SINCE}, perhaps not by the agent`;

/** The reason of a file that would be lost, as on a full disk. */
export const NOT_KEPT = 'what is there now could not be kept';

/** What undoing or redoing a turn did to its files. */
export interface UndoOutcome {
  paths: string[];
  left: LeftFile[];
}

/** What undoing or redoing a turn would do to its files, and what speaks against it. */
export interface UndoPlan extends UndoOutcome {
  /** Of `paths`, those that are the turn's own and hold no text of the others: they may go back alone. */
  sure: string[];
  /** Of `paths`, those that the turn made and that are not there any more: somebody has deleted or moved them. */
  missing: string[];
  /** Of `paths`, those in which other threads were at work, too. */
  shared: string[];
  /** Those threads, by their titles. */
  others: string[];
  /** Of `paths`, those that somebody else may have written. */
  unnamed: string[];
  /** Those of them where somebody else's version from during the turn is not kept. */
  lostVersions: string[];
  /** The branches that hold a commit of `paths` since the turn began, which stays. */
  committedTo: string[];
  /** The commit on which the turn began, where no branch holds it any more: an undo brings back files alone. */
  leftBehind: string;
  /** The submodules around `paths` that stay on a commit to which they went since the turn began. */
  movedSubmodules: string[];
  /** What the turn changed besides, and no undo brings back. */
  notKept: NotKept[];
}
