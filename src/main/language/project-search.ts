import { compareText } from '../../lib/compare-text.ts';
import { parseJson } from '../../lib/formats/parse-json.ts';
import { toPosixPath } from '../../lib/path-text.ts';
import { patternOf, patternOverLines } from '../../lib/search/quotation-marks.ts';
import { anySpelling } from '../../lib/search/spellings.ts';
import { plainText } from '../../lib/search/words.ts';
import { cutText, lastText } from '../../lib/text-bounds.ts';
import type { IdeAnswer, IdeLocation, IdeRequest } from '../../lib/types/ide.ts';
import { isRecord } from '../../lib/validation.ts';
import { runProgram } from '../base/run-program.ts';
import { BUILT_FOLDERS } from '../git/ignored-work.ts';
import { MAX_BYTES } from './limits.ts';

const TIMEOUT_MS = 5_000;
const MAX_HITS = 200;
const MAX_HITS_OF_FILE = 20;
const MAX_PREVIEW = 240;
const SMALL_MEGABYTES = 2;
/** Longer ones are pasted, with their accents, and would outgrow what a program takes once each letter has all of its own. */
const LONGEST_TYPED = 200;
/** So much of a long line is shown before what was found in it, which a narrow list has to show, too. */
const BEFORE_MATCH = 12;
/** As names stand in a list of files. */
const { compare } = new Intl.Collator(undefined, { numeric: true });

export const NO_RIPGREP = 'Project grep requires ripgrep (rg) on PATH.';

/** Finds a text in the files of a project. */
export async function grep(
  root: string,
  { query = '', caseSensitive }: Pick<IdeRequest, 'query' | 'caseSensitive'>,
  env: NodeJS.ProcessEnv,
  signal?: AbortSignal,
): Promise<IdeAnswer> {
  if (query.trim() === '') return { locations: [] };
  const args = [
    // The user's own settings may look for words, or in some files alone.
    '--no-config',
    '--json',
    ...(caseSensitive ? [] : ['--ignore-case']),
    // One more says that there are more.
    `--max-count=${MAX_HITS_OF_FILE + 1}`,
    // Workflows and settings begin with a dot. So does what tools fetch, whose thousands of lines would come before them.
    '--hidden',
    ...[...BUILT_FOLDERS].flatMap((name) => (name.startsWith('.') ? `--glob=!${name}` : [])),
    '--glob=!.tdl/**',
  ];
  // Who looks for words with these very capitals means these very accents, too. Of an accent alone no plain text is left.
  const plain = caseSensitive || query.length > LONGEST_TYPED ? '' : plainText(query);
  const wanted = [plain || query, plain ? anySpelling : undefined] as const;
  const search = (pattern: string, ...limits: string[]) =>
    runProgram('rg', [...limits, ...args, `--regexp=${pattern}`, '--', '.'], {
      cwd: root,
      env,
      timeoutMs: TIMEOUT_MS,
      maxBytes: 4 * MAX_BYTES,
      ...(signal && { signal }),
    });
  const small = `--max-filesize=${SMALL_MEGABYTES}M`;
  const [whole, overLines] = await Promise.all([
    search(patternOf(...wanted)),
    // Paragraphs have their lines broken anywhere. Such a file has to be held as a whole.
    /\S\s+\S/.test(query) ? search(patternOverLines(...wanted), '--multiline', small) : undefined,
  ]);
  // Large files may take all the time, and long lines all the room, before the small ones have their turn.
  const isCut = whole.end === 'timeout' || whole.end === 'limit';
  const { end, code, stdout } = isCut ? await search(patternOf(...wanted), small) : whole;
  if (end === 'failed') throw new Error(NO_RIPGREP);
  const hits = `${stdout.toString()}\n${overLines?.stdout.toString() ?? ''}`
    .split('\n')
    .flatMap(hitsOf)
    // The program looks into many files at once, and answers as it finds. “page1” and “page01” stand in one place of a list.
    .toSorted((a, b) => compare(a.path, b.path) || compareText(a.path, b.path) || a.line - b.line)
    // Most are found both ways.
    .filter(({ path, line }, index, all) => all[index - 1]?.path !== path || all[index - 1]?.line !== line);
  // One folder that cannot be read spoils nothing that was found elsewhere.
  if (end === 'exit' && (code ?? 0) > 1 && hits.length === 0) throw new Error('Project grep failed');
  const locations = hits.filter(({ path }, index) => hits[index - MAX_HITS_OF_FILE]?.path !== path).slice(0, MAX_HITS);
  return {
    locations,
    truncated: end !== 'exit' || (overLines?.end ?? 'exit') !== 'exit' || hits.length > locations.length,
    ...(isCut && { upToMegabytes: SMALL_MEGABYTES }),
  };
}

/** One for each line of a file on which something begins. What is found on lines that follow each other comes in one answer. */
function hitsOf(answer: string): IdeLocation[] {
  const record = parseJson(answer);
  if (!isRecord(record) || record['type'] !== 'match' || !isRecord(record['data'])) return [];
  const { path, lines, line_number: firstLine, submatches } = record['data'];
  if (!isRecord(path) || typeof path['text'] !== 'string' || typeof firstLine !== 'number') return [];
  const file = toPosixPath(path['text']).replace(/^\.\//, '');
  const text = isRecord(lines) && typeof lines['text'] === 'string' ? lines['text'].trimEnd() : '';
  const bytes = Buffer.from(text);
  const hits: IdeLocation[] = [];
  let [at, atByte] = [0, 0];
  let [line, lineStart, lineEnd] = [firstLine, 0, endOfLine(text, 0)];
  for (const match of Array.isArray(submatches) ? submatches : []) {
    const [start, end] = isRecord(match) ? [match['start'], match['end']] : [];
    if (typeof start !== 'number' || typeof end !== 'number') continue;
    at += bytes.toString('utf8', atByte, start).length;
    atByte = start;
    for (; at > lineEnd; line += 1) [lineStart, lineEnd] = [lineEnd + 1, endOfLine(text, lineEnd + 1)];
    if (hits.at(-1)?.line === line) continue;
    const character = at - lineStart;
    const shown = text.slice(lineStart, endOfLine(text, at + bytes.toString('utf8', start, end).length));
    hits.push({ path: file, line, character, preview: previewOf(shown, character) });
  }
  return hits;
}

function endOfLine(text: string, at: number): number {
  const end = text.indexOf('\n', at);
  return end === -1 ? text.length : end;
}

function previewOf(text: string, character: number): string {
  const shown = text.trim();
  const fromMatch = text.trimEnd().length - character + BEFORE_MATCH;
  const preview = fromMatch < shown.length ? `…${lastText(shown, fromMatch)}` : shown;
  return cutText(preview.replace(/\s*\n\s*/g, ' '), MAX_PREVIEW);
}
