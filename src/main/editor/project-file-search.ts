import { plainText } from '../../lib/search/words.ts';
import type { ProjectFileEntry } from '../../lib/types/project-file.ts';

export const MAX_SEARCH_RESULTS = 60;
/** Large projects have hundreds of folders of one name, which come before the files that begin with it. */
const MAX_FOLDERS = 30;

/** An entry with what a search reads of it. */
export interface IndexedEntry {
  path: string;
  /** The path in small letters without accents. */
  plainPath: string;
  kind: 'file' | 'directory';
  ignored: boolean;
  ruleScore: number;
  /** Nobody may read the folder. */
  closed?: true;
}

interface QueryWord {
  raw: string;
  /** Without the pattern characters at its end, which ask for a folder. */
  base: string;
  requireDirectory: boolean;
}

interface RankedEntry {
  entry: IndexedEntry;
  score: number;
}

const MOST_NAMED = 3;

const { compare: comparePaths } = new Intl.Collator();

export function indexedEntry(path: string, kind: 'file' | 'directory', ignored = false): IndexedEntry {
  const plainPath = plainText(path);
  return { path, plainPath, kind, ignored, ruleScore: kind === 'file' ? rulePathScore(plainPath) : 0 };
}

/**
 * The best matches: every word of the query must be found in the entry, or in the project's name. Where there are none, it fails
 * with the folders that could not be looked into.
 */
export function searchEntries(
  entries: Iterable<IndexedEntry>,
  query: string,
  category: 'all' | 'rules',
  projectName?: string,
): ProjectFileEntry[] {
  const words = plainText(query.trim()).split(/\s+/).filter(Boolean).map(queryWord);
  const project = plainText(projectName ?? '');
  const [files, folders]: [RankedEntry[], RankedEntry[]] = [[], []];
  const closed: string[] = [];
  for (const entry of entries) {
    if (entry.closed) closed.push(entry.path);
    if (category === 'rules' && entry.ruleScore === 0) continue;
    let score = entry.ruleScore + (entry.kind === 'directory' && words.length > 0 ? 2 : 0);
    const matches = words.every((word) => {
      const points =
        scoreWordMatch(word, entry) || (entry.plainPath.includes(word.raw) || project.includes(word.raw) ? 1 : 0);
      score += points;
      return points > 0;
    });
    if (matches && entry.kind === 'file') insertRankedResult(files, { entry, score }, MAX_SEARCH_RESULTS);
    else if (matches) insertRankedResult(folders, { entry, score }, MAX_FOLDERS);
  }
  const results = [...files, ...folders].toSorted(compareRanked).slice(0, MAX_SEARCH_RESULTS);
  if (results.length === 0 && words.length > 0 && closed.length > 0) {
    const more = closed.length > MOST_NAMED ? ` and ${closed.length - MOST_NAMED} more` : '';
    throw new Error(`Folders that can't be read were left out: ${closed.slice(0, MOST_NAMED).join(', ')}${more}.`);
  }
  return results.map(({ entry: { path, kind, ignored } }) => ({
    name: nameOf(path),
    path,
    kind,
    ...(ignored && { ignored }),
  }));
}

function queryWord(raw: string): QueryWord {
  const base = raw.replace(/\/+\*?$/, '').replace(/\*+$/, '');
  return { raw, base, requireDirectory: base !== raw };
}

function scoreWordMatch({ base, requireDirectory }: QueryWord, { plainPath, kind }: IndexedEntry): number {
  // Most entries end here.
  if (base === '' || !plainPath.includes(base)) return 0;
  const nameStart = plainPath.lastIndexOf('/') + 1;
  if (!requireDirectory) {
    if (plainPath.startsWith(base, nameStart)) return plainPath.length === nameStart + base.length ? 12 : 8;
    if (plainPath.includes(base, nameStart)) return 4;
  }
  return scoreFolders(base, kind === 'directory' ? plainPath : plainPath.slice(0, Math.max(0, nameStart - 1)));
}

function scoreFolders(base: string, folderPath: string): number {
  let best = 0;
  for (const folder of folderPath.split('/')) {
    if (folder === base) return 6;
    if (best < 3 && folder.startsWith(base)) best = 3;
    else if (best < 1 && folder.includes(base)) best = 1;
  }
  return best;
}

/** Files that tell agents how to work come first. */
function rulePathScore(plainPath: string): number {
  const name = nameOf(plainPath);
  if (name === 'agents.md' || name === 'claude.md' || name === 'skill.md') return 40;
  if (name === 'copilot-instructions.md') return 36;
  if (plainPath.startsWith('skills/') || plainPath.includes('/skills/')) return 28;
  if (plainPath.startsWith('rules/') || plainPath.includes('/rules/')) return 24;
  return name.endsWith('.mdc') || name.includes('instructions') || name.includes('rules') ? 16 : 0;
}

function insertRankedResult(results: RankedEntry[], candidate: RankedEntry, most: number): void {
  const last = results[most - 1];
  if (last && compareRanked(last, candidate) <= 0) return;
  let [from, to] = [0, results.length];
  while (from < to) {
    const middle = (from + to) >> 1;
    const other = results[middle];
    if (other && compareRanked(other, candidate) <= 0) from = middle + 1;
    else to = middle;
  }
  results.splice(from, 0, candidate);
  if (results.length > most) results.pop();
}

function compareRanked(left: RankedEntry, right: RankedEntry): number {
  return right.score - left.score || comparePaths(left.entry.path, right.entry.path);
}

function nameOf(path: string): string {
  return path.slice(path.lastIndexOf('/') + 1);
}
