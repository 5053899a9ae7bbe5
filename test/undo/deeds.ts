/*
 * Plans the steps of an undo test: deeds drawn by weight from a seed. A kind of change takes the
 * folder and a pick and plans a `Change`, which pairs the text of a shell command with a `run`
 * that does the work through Node. Planning itself touches no file, so the player can still choose
 * who runs the change and in which way. A deed is named after who does it and what; the player
 * splits that name and looks the change up by the rest, so the names are keys, too.
 */
import { chmodSync, copyFileSync, lstatSync, mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { another, one, planSteps } from '../support/plays.ts';
import type { Folder } from './folder.ts';

/** What the user or an agent does to the files, and what of it a tool or the app could do the same way. */
export interface Change {
  command: string;
  run(): void;
  writes?: string;
  takes?: string;
  place?: string | undefined;
}
interface Kind {
  weight: number;
  plan(folder: Folder, pick: number, line: string): Change | undefined;
}

const NAMES = ['a.md', 'b.md', 'data/a.md', 'data/b.md', 'data/c.md', 'old/a.md', 'new/a.md'];

/** Shells take too long to start. */
const PROGRAMS = {
  // Goes into a folder that already exists, as in a shell: `old` moved to an existing `data`
  // becomes `data/old`. A bare rename would fail on a folder that holds something.
  mv: (from: string, to: string) => renameSync(from, isFolder(to) ? join(to, basename(from)) : to),
  cp: copyFileSync,
  // The caller hands over a second path here, too, which `rmSync` would take for its options.
  rm: (path: string) => rmSync(path),
  'rm -r': (path: string) => rmSync(path, { recursive: true }),
  'chmod +x': (path: string) => chmodSync(path, 0o755),
  'ln -s': (path: string, link: string) => symlinkSync(basename(path), link),
};
const isFolder = (path: string): boolean => lstatSync(path, { throwIfNoEntry: false })?.isDirectory() === true;

const writes = (weight: number, sign: '>' | '>>', choose: (folder: Folder) => readonly string[]): Kind => ({
  weight,
  plan(folder, pick, line) {
    const path = one(choose(folder), pick);
    if (!path) return undefined;
    const run = () => {
      mkdirSync(dirname(folder.at(path)), { recursive: true });
      writeFileSync(folder.at(path), `${line}\n`, { flag: sign === '>' ? 'w' : 'a' });
    };
    return { command: `mkdir -p ${dirname(path)}; echo ${line} ${sign} ${path}`, run, writes: path };
  },
});
const takes = (
  weight: number,
  program: keyof typeof PROGRAMS,
  of: 'files' | 'folders',
  places: readonly string[] = [],
): Kind => ({
  weight,
  plan(folder, pick) {
    const path = one(folder[of], pick);
    // Drawn from the pick a second time, so that the place doesn't simply follow from which file
    // was picked.
    const place = one(places, another(pick));
    if (!path || place === path) return undefined;
    const run = () => {
      if (place) mkdirSync(dirname(folder.at(place)), { recursive: true });
      // Without a place, the second argument is the project folder itself, so a program that uses
      // it must be given places.
      PROGRAMS[program](folder.at(path), folder.at(place ?? ''));
    };
    const command = place ? `mkdir -p ${dirname(place)}; ${program} ${path} ${place}` : `${program} ${path}`;
    return { command, run, takes: path, place };
  },
});
const makesFolder = (weight: number, path: string): Kind => ({
  weight,
  plan: (folder) => ({ command: `mkdir -p ${path}`, run: () => mkdirSync(folder.at(path), { recursive: true }) }),
});
const git = (weight: number, ...commands: string[]): Kind => ({
  weight,
  plan: (folder) => ({
    command: commands.map((each) => `git ${each}`).join(' && '),
    // A command that fails throws and so keeps the next from running, as `&&` does. `Folder.git`
    // splits at spaces, so no argument may hold one.
    run: () => commands.forEach((each) => folder.git(each)),
  }),
});

export const CHANGES = {
  'writes a file': writes(4, '>', () => NAMES),
  'writes on in a file': writes(7, '>>', ({ files }) => files),
  'writes a file anew': writes(4, '>', ({ files }) => files),
  'moves a file': takes(4, 'mv', 'files', NAMES),
  'copies a file': takes(2, 'cp', 'files', NAMES),
  'deletes a file': takes(2, 'rm', 'files'),
  'moves a folder': takes(2, 'mv', 'folders', ['old', 'data', 'deep/data']),
  'deletes a folder': takes(1, 'rm -r', 'folders'),
  'makes a folder': makesFolder(1, 'empty/deep'),
  'lets a file run': takes(1, 'chmod +x', 'files'),
  'links to a file': takes(1, 'ln -s', 'files', ['link']),
  'keeps the project in git': git(0, 'init -q', 'add -A', 'commit -qm Begin'),
  'commits all': git(1, 'add -A', 'commit -qm All'),
  'discards changes': git(1, 'checkout -q -- .'),
  'stashes all': git(1, 'stash -qu'),
  'takes the stash back': git(1, 'stash pop -q'),
};

/**
 * Multiplies the weights: writing a new file weighs 4, so 8 for the agent and 4 for another agent.
 */
const changesOf = <Who extends string>(who: Who, times: number) =>
  Object.fromEntries(
    Object.entries(CHANGES).map(([what, { weight }]) => [`${who} ${what}`, { weight: weight * times }]),
  ) as Record<`${Who} ${keyof typeof CHANGES}`, { weight: number }>;

export const DEEDS = {
  ...changesOf('the agent', 2),
  ...changesOf('another agent', 1),
  ...changesOf('the user', 2),
  'the agent rests': { weight: 20 },
  'another agent rests': { weight: 8 },
  'the user undoes a turn': { weight: 20 },
  'the user undoes a file': { weight: 8 },
  'the user does a turn again': { weight: 14 },
};

export type Step = [deed: keyof typeof DEEDS, pick: number, pauseMs: number];

/** In half of the plays with git, in a third with two agents at once. */
export const planPlay = (seed: number, length: number): Step[] => [
  ...(seed % 2 ? [['the user keeps the project in git', 0, 0] satisfies Step] : []),
  ...planSteps(DEEDS, seed, length, 3_000).map(([deed, ...rest]): Step => {
    // Renamed only after the draw, so a lone agent gets the deeds of both. Seed 3 has git and two
    // agents, seed 4 neither, seed 6 two agents without git.
    const alone = deed.replace('another agent', 'the agent') as typeof deed;
    return [seed % 3 ? alone : deed, ...rest];
  }),
];
