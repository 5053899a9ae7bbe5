import type { ConflictHunk, ConflictWorkFile, ConflictWorkHunkState } from '../../lib/types/source-control/git.ts';

export type Settlement = { how: 'current' | 'incoming' | 'both' } | { how: 'written'; text: string };

/** Every text here is whole lines, each with its line feed. */
export interface Conflict {
  current: string;
  incoming: string;
  base: string | null;
  currentLabel: string;
  incomingLabel: string;
  settlement: Settlement | null;
  /** What the reader has typed for it and not taken yet. */
  writing?: string | undefined;
}

/** A conflicted file while it is being settled. */
export interface ConflictDocument {
  /** The file's text that it was made of. */
  source: string;
  /** What stands before each conflict, and behind the last. */
  between: string[];
  conflicts: Conflict[];
}

export function documentOf({ analysis, content, hunks: states }: ConflictWorkFile): ConflictDocument {
  const lines = analysis.content.replaceAll('\r\n', '\n').split(/(?<=\n)/);
  const between: string[] = [];
  let copied = 0;
  const conflicts = analysis.hunks.map((hunk, index) => {
    between.push(lines.slice(copied, hunk.startLine - 1).join(''));
    copied = hunk.endLine;
    return conflictOf(hunk, lines.slice(hunk.startLine, hunk.endLine - 1), settlementOf(states[index], content));
  });
  return { source: analysis.content, between: [...between, lines.slice(copied).join('')], conflicts };
}

/** From the lines themselves: a hunk's texts don't tell no line from one empty line. */
function conflictOf(hunk: ConflictHunk, block: readonly string[], settlement: Settlement | null): Conflict {
  const endOf = (text: string, start: number) =>
    start + (text === '' && block[start] !== '\n' ? 0 : text.split('\n').length);
  const currentEnd = endOf(hunk.ours, 0);
  const separator = hunk.base === null ? currentEnd : endOf(hunk.base, currentEnd + 1);
  return {
    current: block.slice(0, currentEnd).join(''),
    base: hunk.base === null ? null : block.slice(currentEnd + 1, separator).join(''),
    incoming: block.slice(separator + 1).join(''),
    currentLabel: hunk.oursLabel.trim(),
    incomingLabel: hunk.theirsLabel.trim(),
    settlement,
  };
}

function settlementOf(state: ConflictWorkHunkState | undefined, content: string): Settlement | null {
  if (state?.edited) return { how: 'written', text: content.slice(state.from, state.to) };
  if (state?.acceptedCurrent) return { how: state.acceptedIncoming ? 'both' : 'current' };
  return state?.acceptedIncoming ? { how: 'incoming' } : null;
}

/** The file has changed: each conflict that is still the same keeps what the reader did about it. */
export function carryOver(
  before: Pick<ConflictDocument, 'conflicts'> | undefined,
  document: ConflictDocument,
): ConflictDocument {
  const left = [...(before?.conflicts ?? [])];
  const conflicts = document.conflicts.map((conflict) => {
    const isSame = ({ current, incoming }: Conflict) => current === conflict.current && incoming === conflict.incoming;
    // Of twins, nobody knows which one has gone.
    const at =
      before?.conflicts.filter(isSame).length === document.conflicts.filter(isSame).length
        ? left.findIndex(isSame)
        : -1;
    const [same] = at < 0 ? [] : left.splice(at, 1);
    return same ? { ...conflict, settlement: same.settlement, writing: same.writing } : conflict;
  });
  return { ...document, conflicts };
}

/** An open conflict stands for its current side. */
export function textOf({ current, incoming, settlement }: Conflict): string {
  if (settlement?.how === 'written') return settlement.text;
  return { current, incoming, both: current + incoming }[settlement?.how ?? 'current'];
}

/** The whole text, and where each conflict lies in it. */
export function draftOf({ between, conflicts }: ConflictDocument): { content: string; hunks: ConflictWorkHunkState[] } {
  let content = between[0] ?? '';
  const hunks = conflicts.map((conflict, index) => {
    const [from, text, how] = [content.length, textOf(conflict), conflict.settlement?.how];
    content += text + (between[index + 1] ?? '');
    return {
      index,
      from,
      to: from + text.length,
      acceptedIncoming: how === 'incoming' || how === 'both',
      acceptedCurrent: how === 'current' || how === 'both',
      edited: how === 'written',
    };
  });
  return { content, hunks };
}

export const openConflicts = ({ conflicts }: ConflictDocument): number =>
  conflicts.filter(({ settlement }) => !settlement).length;
