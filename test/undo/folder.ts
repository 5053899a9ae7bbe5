import { execFileSync } from 'node:child_process';
import { lstatSync, readdirSync, readFileSync, readlinkSync } from 'node:fs';
import { join } from 'node:path';

/** Each file with its rights and its text, each link, and each folder with nothing in it. */
export type Entries = Map<string, string>;

/** Where they are not the same. */
export const differences = (one: Entries, other: Entries): string[] =>
  [...new Set([...one.keys(), ...other.keys()])].filter((path) => one.get(path) !== other.get(path));

export const undoOf = (turn: string): string => `undo of ${turn}`;

const linesOf = (entry = ''): string[] => entry.replace(/^\d+ /, '').split('\n').filter(Boolean);

/** A line of a file. No two of them are the same unless somebody copies one. */
export interface Line {
  /** Where it stands, or has stood. */
  path: string;
  /** Who has put it there. */
  by: string;
  /** All its places until now. */
  places: Set<string>;
  /** Copied, or written beside a command that ran: nobody can tell whose it is. */
  isDoubtful: boolean;
  takenBy?: string | undefined;
}

/** A project of which is known who has written each line, and who has taken it away. */
export class Folder {
  readonly path: string;
  entries: Entries = new Map();
  /** As they were before the last deed. */
  before = this.entries;
  readonly lines = new Map<string, Line>();
  /** All that has ever happened to its files. */
  readonly changes: { path: string; by: string }[] = [];

  constructor(path: string) {
    this.path = path;
  }

  get files(): string[] {
    return [...this.entries.keys()].filter((path) => !path.endsWith('/'));
  }

  get folders(): string[] {
    return [...new Set([...this.entries.keys()].flatMap((path) => /^.*?(?=\/)/.exec(path) ?? []))];
  }

  at = (path: string): string => join(this.path, path);

  git(command: string): void {
    const date = new Date().toISOString();
    const env = { ...process.env, GIT_AUTHOR_DATE: date, GIT_COMMITTER_DATE: date };
    execFileSync('git', command.split(' '), { cwd: this.path, env, stdio: 'ignore' });
  }

  has = (line: string): boolean => this.lines.get(line)?.takenBy === undefined;

  /** Whether somebody else than the turn, or than those two, has changed something since that began, in one place or anywhere. */
  isOthers({ name, since }: { name: string; since: number }, place?: string, beside = name): boolean {
    return this.changes
      .slice(since)
      .some(({ path, by }) => ![name, undoOf(name), beside].includes(by) && (!place || path === place));
  }

  /** Notes what somebody has done, perhaps beside a command that still runs. */
  look(by: string, isBeside = false): void {
    const { entries } = this;
    this.before = entries;
    const now: Entries = new Map();
    const places = new Map<string, string[]>();
    this.#read('', now, places);
    const changed = differences(entries, now);
    if (changed.length === 0) return;
    this.entries = now;
    this.changes.push(...changed.map((path) => ({ path, by })));
    for (const [text, [path = '', ...copies]] of places) {
      const line = this.lines.get(text) ?? { path, by, places: new Set(), isDoubtful: isBeside };
      this.lines.set(text, line);
      // Whoever takes something back does not own it.
      if (line.takenBy && ![line.takenBy, undoOf(line.takenBy)].includes(by) && line.takenBy !== undoOf(by))
        line.by = by;
      Object.assign(line, { path, takenBy: undefined, isDoubtful: line.isDoubtful || copies.length > 0 });
      line.places.add(path);
    }
    for (const [text, line] of this.lines) if (!places.has(text)) line.takenBy ??= by;
    if (by !== 'user') return;
    // Who throws away all that a file holds wants nothing of what it has held before, either.
    for (const place of changed)
      if (linesOf(entries.get(place)).every((text) => !places.has(text)))
        for (const line of this.lines.values()) if (line.takenBy && line.places.has(place)) line.takenBy = by;
  }

  #read(folder: string, entries: Entries, lines: Map<string, string[]>): void {
    const names = readdirSync(this.at(folder)).filter((name) => !name.startsWith('.'));
    if (names.length === 0 && folder) entries.set(folder, 'empty');
    for (const path of names.map((name) => folder + name)) {
      const status = lstatSync(this.at(path));
      if (status.isDirectory()) this.#read(`${path}/`, entries, lines);
      else if (status.isSymbolicLink()) entries.set(path, `to ${readlinkSync(this.at(path))}`);
      else {
        const text = readFileSync(this.at(path), 'utf8');
        entries.set(path, `${(status.mode & 0o777).toString(8)} ${text}`);
        for (const line of linesOf(entries.get(path))) lines.set(line, [...(lines.get(line) ?? []), path]);
      }
    }
  }
}
