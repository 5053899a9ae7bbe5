import { compareText } from '../../lib/compare-text.ts';
import { parseJson } from '../../lib/formats/parse-json.ts';
import { toPosixPath } from '../../lib/path-text.ts';
import { patternOf } from '../../lib/search/quotation-marks.ts';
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
    `--regexp=${patternOf(query)}`,
    '--',
    '.',
  ];
  const search = (...limits: string[]) =>
    runProgram('rg', [...limits, ...args], {
      cwd: root,
      env,
      timeoutMs: TIMEOUT_MS,
      maxBytes: 4 * MAX_BYTES,
      ...(signal && { signal }),
    });
  const whole = await search();
  // Large files may take all the time, and long lines all the room, before the small ones have their turn.
  const isCut = whole.end === 'timeout' || whole.end === 'limit';
  const { end, code, stdout } = isCut ? await search(`--max-filesize=${SMALL_MEGABYTES}M`) : whole;
  if (end === 'failed') throw new Error(NO_RIPGREP);
  const hits = stdout
    .toString()
    .split('\n')
    .flatMap((line) => hitOf(line) ?? [])
    // The program looks into many files at once, and answers as it finds. “page1” and “page01” stand in one place of a list.
    .toSorted((a, b) => compare(a.path, b.path) || compareText(a.path, b.path) || a.line - b.line);
  // One folder that cannot be read spoils nothing that was found elsewhere.
  if (end === 'exit' && (code ?? 0) > 1 && hits.length === 0) throw new Error('Project grep failed');
  const locations = hits.filter(({ path }, index) => hits[index - MAX_HITS_OF_FILE]?.path !== path).slice(0, MAX_HITS);
  return {
    locations,
    truncated: end !== 'exit' || hits.length > locations.length,
    ...(isCut && { upToMegabytes: SMALL_MEGABYTES }),
  };
}

function hitOf(line: string): IdeLocation | undefined {
  const record = parseJson(line);
  if (!isRecord(record) || record['type'] !== 'match' || !isRecord(record['data'])) return undefined;
  const { path, lines, line_number: lineNumber, submatches } = record['data'];
  if (!isRecord(path) || typeof path['text'] !== 'string' || typeof lineNumber !== 'number') return undefined;
  const text = isRecord(lines) && typeof lines['text'] === 'string' ? lines['text'].trimEnd() : '';
  const [match] = Array.isArray(submatches) ? submatches : [];
  const bytes = isRecord(match) && typeof match['start'] === 'number' ? match['start'] : 0;
  const character = Buffer.from(text).toString('utf8', 0, bytes).length;
  const shown = text.trimStart();
  const fromMatch = text.length - character + BEFORE_MATCH;
  return {
    path: toPosixPath(path['text']).replace(/^\.\//, ''),
    line: lineNumber,
    character,
    preview: cutText(fromMatch < shown.length ? `…${lastText(shown, fromMatch)}` : shown, MAX_PREVIEW),
  };
}
