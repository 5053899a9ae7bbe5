import type { ChildProcess } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { SourceMap } from 'node:module';
import { tmpdir } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { CDPSession, Page } from 'playwright-core';

/**
 * Which of the app's code the tests of this file ran, so that `npm test -- --changed` knows whom a change touches. Where
 * all tests run each time, nobody asks, and a benchmark would measure the recording.
 */
const isRecorded = process.env['VITEST'] !== undefined && !process.env['CI'];
const BUILT = join(import.meta.dirname, '../../out');
const ANSWER_MS = 2_000;

/** By source: the line on which each function begins that ran, and an empty one for a source that was loaded. */
export type RanCode = Map<string, Set<string>>;

interface Script {
  url: string;
  functions: { ranges: { startOffset: number; count: number }[] }[];
}

const ran: RanCode = new Map();
const sessions = new Map<Page, CDPSession>();
/** Made by the first process that writes into it. */
const folder = join(tmpdir(), `reroruv-ran-${randomUUID()}`);
const written = () => (existsSync(folder) ? readdirSync(folder).filter((name) => name.endsWith('.json')) : []);

/** What the app's process is started with. */
export const recordingFlags = isRecorded
  ? ['--import', `${new URL('record-code.js', import.meta.url).href}?to=${folder}`]
  : [];

export async function recordPage(page: Page): Promise<void> {
  if (!isRecorded) return;
  const session = await page.context().newCDPSession(page);
  await session.send('Profiler.enable');
  await session.send('Profiler.startPreciseCoverage', { callCount: false, detailed: false });
  sessions.set(page, session);
}

/** To be asked before the page is gone. */
export async function notePage(page: Page): Promise<void> {
  // A page that stands still, as before a question of its own, never answers.
  const asked = sessions.get(page)?.send('Profiler.takePreciseCoverage');
  const taken = asked && (await Promise.race([asked, pause(ANSWER_MS, undefined)]).catch(() => undefined));
  for (const script of taken?.result ?? [])
    if (/^https?:/.test(script.url)) note(script, join(BUILT, 'renderer', new URL(script.url).pathname));
}

/** To be asked before the process is killed. */
export async function noteProcess({ pid = 0, exitCode, signalCode }: ChildProcess): Promise<void> {
  if (!isRecorded || exitCode !== null || signalCode !== null) return;
  const own = () => written().filter((name) => name.startsWith(`${pid}-0-`)).length;
  const before = own();
  process.kill(pid, 'SIGUSR2');
  for (const end = Date.now() + ANSWER_MS; own() === before && Date.now() < end;) await pause(20);
}

export function noteSource(path: string): void {
  ran.getOrInsertComputed(path, () => new Set()).add('');
}

/** All that was noted. Asked once, when the last test has ended. */
export function ranCode(): RanCode {
  for (const name of written())
    for (const script of JSON.parse(readFileSync(join(folder, name), 'utf8')) as Script[])
      note(script, join(BUILT, 'main', basename(script.url)));
  rmSync(folder, { recursive: true, force: true });
  return ran;
}

interface BuiltFile {
  map: SourceMap;
  /** Where each line begins. */
  lines: number[];
  sources: Map<string, { path: string; lines: string[] }>;
}

const builtFiles = new Map<string, BuiltFile | undefined>();

function note({ functions }: Script, file: string): void {
  const built = builtFiles.getOrInsertComputed(file, readBuiltFile);
  if (!built) return;
  for (const { path } of built.sources.values()) noteSource(path);
  for (const { ranges } of functions) {
    const [range] = ranges;
    // The whole file is a function, too.
    if (!range?.count || range.startOffset === 0) continue;
    const line = lineAt(built.lines, range.startOffset);
    const origin = built.map.findEntry(line, range.startOffset - (built.lines[line] ?? 0));
    const source = 'originalSource' in origin ? built.sources.get(origin.originalSource) : undefined;
    if (source && 'originalLine' in origin) ran.get(source.path)?.add(source.lines[origin.originalLine]?.trim() ?? '');
  }
}

function readBuiltFile(file: string): BuiltFile | undefined {
  if (!existsSync(`${file}.map`)) return undefined;
  const payload = JSON.parse(readFileSync(`${file}.map`, 'utf8'));
  const lines = [0];
  const code = readFileSync(file, 'utf8');
  for (let at = code.indexOf('\n'); at !== -1; at = code.indexOf('\n', at + 1)) lines.push(at + 1);
  const sources = new Map<string, { path: string; lines: string[] }>();
  payload.sources.forEach((source: string, index: number) => {
    const path = resolve(dirname(file), source);
    if (existsSync(path) && !path.includes('node_modules'))
      sources.set(source, { path, lines: payload.sourcesContent[index]?.split('\n') ?? [] });
  });
  return { map: new SourceMap(payload), lines, sources };
}

function lineAt(lines: readonly number[], offset: number): number {
  let [low, high] = [0, lines.length - 1];
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if ((lines[middle] ?? 0) <= offset) low = middle;
    else high = middle - 1;
  }
  return low;
}
