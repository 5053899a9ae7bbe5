import { differences, type Entries, type Folder, type Line, undoOf } from './folder.ts';

/** One that has ended. */
export interface EndedTurn {
  name: string;
  threadId: string;
  id: string;
  /** On its card. */
  paths: readonly string[];
  /** The files as it found them, and how much had happened to them before. */
  found: Entries;
  since: number;
  /** The files around its undo, and the lines that came back with that. */
  undone?: { from: Entries; to: Entries; back: ReadonlySet<string> } | undefined;
}

/** An undo or a redo that has just been done. */
export interface Move {
  turn: EndedTurn;
  /** Only that was to go back. */
  file?: string | undefined;
  /** The lines as they were before. */
  lines: readonly (Line & { text: string })[];
  folder: Folder;
  /** Of these files the window said that they stay or are lost, or that somebody else may have written there. */
  told: ReadonlySet<string>;
  asked: ReadonlySet<string>;
}

type Truths = Record<string, (move: Move) => Iterable<string>>;

const isUsers = ({ text, isDoubtful }: Move['lines'][number]): boolean => text.startsWith('user ') && !isDoubtful;

/** Each tells what is wrong. */
export const UNDO_TRUTHS: Truths = {
  *'an undo takes no words of the user without asking'({ turn, file, lines, folder, asked }) {
    // The rest of a file that was moved and then changed still stands on the card.
    const said = asked.union(new Set(file ? turn.paths.filter((path) => path !== file) : []));
    for (const line of lines)
      if (isUsers(line) && !line.takenBy && line.by !== turn.name && !folder.has(line.text))
        if (!said.has(line.path)) yield `${line.text} is gone from ${line.path}`;
  },

  *'an undo brings back what the turn has taken from the user'({ turn, file, lines, folder, told, asked }) {
    for (const line of lines) {
      const { text, by, takenBy, path, places } = line;
      // What it had only fetched back itself, it did not find.
      if (!isUsers(line) || by === turn.name || takenBy !== turn.name || folder.has(text) || (file && file !== path))
        continue;
      const isSaid = !told.union(asked).isDisjointFrom(places);
      // Where the turn has moved it from, something else may have come back meanwhile.
      const isOthers = [...places].some((place) => folder.isOthers(turn, place, 'user'));
      if (!isSaid && !isOthers) yield `${text} is not back in ${path}`;
    }
  },

  *'an undo takes the words of its turn away'({ turn, file, lines, folder, told }) {
    for (const { text, by } of lines) {
      const path = folder.lines.get(text)?.path ?? '';
      if (by !== turn.name || !folder.has(text) || told.has(path) || (file && file !== path)) continue;
      if (!folder.isOthers(turn, path)) yield `${text} still stands in ${path}`;
    }
  },

  *'the undo of a turn that was alone leads to what it had found'({ turn, file, folder, told }) {
    if (file || folder.isOthers(turn)) return;
    for (const path of differences(turn.found, folder.entries)) if (!told.has(path)) yield `not in ${path}`;
  },
};

export const REDO_TRUTHS: Truths = {
  *'a redo brings back what the undo has taken away'({ turn, lines, folder, told }) {
    for (const { text, takenBy, path, isDoubtful } of lines)
      if (takenBy === undoOf(turn.name) && !isDoubtful && !told.has(path) && !folder.has(text))
        yield `${text} is not back in ${path}`;
  },

  *'a redo leads to what stood there before the undo'({ turn, lines, folder, told }) {
    const { from, to, back } = turn.undone ?? { from: folder.entries, to: folder.entries, back: new Set() };
    // It also does again what somebody else had taken back before the undo.
    const moved = new Set(differences(from, to));
    for (const { text, takenBy, path, isDoubtful } of lines)
      if (!takenBy && !isDoubtful && moved.has(path) && !back.has(text) && !folder.has(text))
        yield `${text} is gone from ${path}`;
    if (folder.before !== to) return;
    for (const path of differences(from, folder.entries)) {
      // A folder goes with the last file in it, whoever has made it.
      const isOthers = path.endsWith('/') && folder.isOthers(turn);
      if (moved.has(path) && !told.has(path) && !isOthers) yield `not in ${path}`;
    }
  },
};
