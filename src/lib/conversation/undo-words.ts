import type { NotKept } from '../types/checkpoint.ts';
import { size as sizeOf } from '../sizes.ts';
import { CHANGED_SINCE, type LeftFile, type UndoPlan } from '../types/turn-undo.ts';

// What people and agents read of the files of a turn that goes back, or comes again.

const WHY: Record<NotKept['reason'], string> = {
  large: 'too large to keep',
  ignored: 'ignored by git',
  made: 'made by a build',
  link: 'behind a link',
  repository: 'a repository of its own',
  unreadable: 'not readable',
  limit: 'one too many to keep',
  contested: 'another thread was at work, too',
  gone: 'its changes show once it is found',
};

export const whyNotKept = (reason: NotKept['reason']): string => WHY[reason];

/** What goes back, or comes again, with one file that was named. */
export function alongInWords(paths: readonly string[], isUndo: boolean): string | false {
  const [goes, go] = isUndo ? ['that goes back', 'those go back'] : ['that comes again', 'those come again'];
  return (
    paths.length > 0 && `Text was moved between it and ${named(paths)}, so ${paths.length === 1 ? goes : go}, too.`
  );
}

/** What stays as it is: `since` names what it changed after. */
export function leftInWords(left: readonly LeftFile[], since: string): string {
  const stay = (files: readonly LeftFile[]): string => (files.length === 1 ? 'stays as it is' : 'stay as they are');
  const all = left.map(pathOf);
  const changed = left.filter(({ reason }) => reason.startsWith(CHANGED_SINCE));
  const refused = [
    ...Map.groupBy(
      left.filter((file) => !changed.includes(file)),
      ({ reason }) => reason,
    ),
  ];
  // Two reasons tell enough of where to look.
  const others = refused.slice(MOST_NAMED).flatMap(([, files]) => files);
  return [
    changed.length > 0 && `${named(changed.map(pathOf), all)} changed after ${since} and ${stay(changed)}.`,
    ...refused
      .slice(0, MOST_NAMED)
      .map(([reason, files]) => `${named(files.map(pathOf), all)} ${stay(files)}: ${reason}.`),
    others.length > 0 && `${named(others.map(pathOf), all)} ${stay(others)}, too.`,
  ]
    .filter(Boolean)
    .join(' ');
}

/** What an old version that is wanted all the same comes over. A program may go on writing there: then nothing holds both. */
export function overwrittenInWords(left: readonly LeftFile[], isUndo: boolean): string | false {
  const paths = left.filter(({ reason }) => reason === CHANGED_SINCE).map(pathOf);
  const back = isUndo ? 'a redo' : 'an undo';
  return (
    paths.length > 0 &&
    `Doing it anyway takes away what was written in ${atRisk(paths)} since; ${back} brings that back.`
  );
}

const pathOf = ({ path }: LeftFile): string => path;

/** What somebody should know before they undo a turn. */
export function warningsOf({
  missing,
  shared,
  others,
  unnamed,
  lostVersions,
  committedTo,
  leftBehind,
  movedSubmodules,
  notKept,
}: Omit<UndoPlan, 'paths' | 'left'>): string {
  const who = others.length > 0 ? others.map((title) => `“${title}”`).join(' and ') : 'Other threads';
  const they = others.length === 1 ? 'it' : 'they';
  return [
    missing.length > 0 &&
      `${named(missing)} ${missing.length === 1 ? 'is' : 'are'} no longer in place. What was moved stays where it is now.`,
    shared.length > 0 &&
      `${who} worked on ${atRisk(shared)}, too: what ${they} wrote there since the turn began goes with it.`,
    notKept.length > 0 && `${notKeptInWords(notKept)} can’t be brought back.`,
    unnamed.length > 0 && `You or another program may have written ${atRisk(unnamed)}, too.`,
    lostVersions.length > 0 &&
      `If so, what was saved in ${atRisk(lostVersions)} before the agent wrote there can’t be brought back.`,
    committedTo.length > 0 &&
      `What was committed of it stays in ${listed(committedTo, committedTo.length, 'branches')}.`,
    leftBehind !== '' &&
      `Only files go back: no branch holds the commit ${leftBehind} any more, on which the turn began. “git branch before ${leftBehind}” makes one that does.`,
    movedSubmodules.length > 0 &&
      `Git keeps ${listed(movedSubmodules, movedSubmodules.length, 'submodules')} at the new commit, and commits that. To take an update back, check out the old commit there instead.`,
  ]
    .filter(Boolean)
    .join(' ');
}

const MOST_NAMED = 2;
const MOST_AT_RISK = 6;
const LIST = new Intl.ListFormat('en');

/** Files that somebody else may have written: a number would not tell whether one of them is missed. */
const atRisk = (paths: readonly string[]): string => named(paths, paths, MOST_AT_RISK);

/** A name that others of `all` have, too, tells too little. */
function named(paths: readonly string[], all = paths, most = MOST_NAMED): string {
  const isAlone = (name: string) => all.filter((path) => nameOf(path) === name).length === 1;
  const names = paths.slice(0, most).map((path) => (isAlone(nameOf(path)) ? nameOf(path) : path));
  return listed(names, paths.length, 'files', most);
}

function notKeptInWords(lost: readonly NotKept[]): string {
  const names = lost
    .slice(0, MOST_NAMED)
    .map(
      ({ path, reason, size }) => `${nameOf(path)} (${[size && sizeOf(size), WHY[reason]].filter(Boolean).join(', ')})`,
    );
  return listed(names, lost.length, 'files and folders');
}

function listed(names: readonly string[], number: number, many: string, most = MOST_NAMED): string {
  return number <= most ? LIST.format(names) : `${number.toLocaleString('en')} ${many}`;
}

/** The last part of a path; a folder keeps its stroke. */
const nameOf = (path: string): string => path.slice(path.lastIndexOf('/', path.length - 2) + 1);
