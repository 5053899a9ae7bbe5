import { findAgent } from '../../lib/agents.ts';
import { parseJsonc } from '../../lib/formats/jsonc.ts';
import { isRecord } from '../../lib/validation.ts';

/** Files of a project from which a harness takes programs to start, or what it tells the model. */
export interface ProgramFiles {
  /** A path or a glob, from the folder where the harness runs and from each one above it in the repository. */
  pattern: string;
  /** What one file would have run, a line each. Absent for scripts that only the others call: their changes count too. */
  commands?(text: string): string[];
  /** For a file whose text goes to the model unasked: the files that it has read along, as seen from its folder. */
  includes?(text: string): Included[];
  /** Names that also count in every folder below, from where the harness reads them with the first file it opens there. */
  below?: readonly string[];
}

export type Included = string | { glob: string };

interface ProjectFilesOfHarness {
  PROGRAM_FILES: readonly ProgramFiles[];
  forbiddenBy?(projectPath: string, read?: (path: string) => Promise<string>): Promise<string[]>;
}

async function ofHarness(harnessId: string): Promise<ProjectFilesOfHarness | undefined> {
  if (!findAgent(harnessId)?.projectPrograms) return undefined;
  return (await import(`./${harnessId}/program-files.ts`)) as ProjectFilesOfHarness;
}

/** Undefined for a harness that takes no programs from a project. */
export async function programFilesOf(harnessId: string): Promise<readonly ProgramFiles[] | undefined> {
  return (await ofHarness(harnessId))?.PROGRAM_FILES;
}

/** The rules by which a project's files forbid the harness something. `read` answers '' for a file that is missing. */
export async function forbiddenBy(
  harnessId: string,
  ...place: Parameters<NonNullable<ProjectFilesOfHarness['forbiddenBy']>>
): Promise<string[]> {
  return (await (await ofHarness(harnessId))?.forbiddenBy?.(...place)) ?? [];
}

/** For an agent that can't leave them out. */
export const unallowedPrograms = (agentName: string): string =>
  `${agentName} was not started: it can't leave out what this project's own files tell it to do, which was not allowed. Allow it, change these files, or pick a different agent.`;

export const UNREADABLE = '(This file could not be read.)';

/** For instructions that are read as they stand. */
export function nothingMore(): Included[] {
  return [];
}

/** For a file that is a program itself, such as a plugin. */
export function wholeFile(): string[] {
  return ['(This file is a program.)'];
}

/** For JSON, with or without comments: what stands under the top-level keys that match. */
export function inSettings(keys: RegExp): (text: string) => string[] {
  return (text) => {
    const parsed = parseJsonc(text);
    // The harness may make more of it than we can.
    if (!parsed) return [UNREADABLE];
    const entries = isRecord(parsed.value) ? Object.entries(parsed.value) : [];
    return entries.flatMap(([key, value]) => (keys.test(key) ? commandsIn(key, value) : []));
  };
}

/** As `"h\u006foks":`, `*hooks :` and `? hooks`, each of which could be any name. */
const HIDES_NAME = /(?:^|[{,])\s*(?:\*[\w-]+\s*:|"[^"\n]*\\[^\n]*"\s*:)|^\?\s/m;

/** For Markdown: the fields of its front matter that match, as they are written. */
export function inFrontMatter(keys: RegExp): (text: string) => string[] {
  return (text) => {
    const [, head = ''] = /^\s*---[^\n]*\n([^]*?)---\s*$/m.exec(text) ?? [];
    const names = (field: string) =>
      HIDES_NAME.test(field) || [...field.matchAll(/(\w+)["']?\s*:/g)].some(([, name = '']) => keys.test(name));
    return head
      .split(/\n(?=[^\s-])/)
      .filter(names)
      .map((field) => field.trim());
  };
}

/** For Markdown: the shell commands that run as soon as its text is sent, `!` and a piece or a block of code. */
export function inText(text: string): string[] {
  return [...text.matchAll(/!`[^`\n]+`|^[ \t]*```![^]*?(?:```|$(?![^]))/gm)].map(([command]) => command.trim());
}

/** A record with a command or an address is one line; nothing else that it sets is left out. */
export function commandsIn(name: string, value: unknown): string[] {
  if (Array.isArray(value)) return value.flatMap((each) => commandsIn(name, each));
  if (!isRecord(value)) return value ? [`${name}=${typeof value === 'string' ? value : JSON.stringify(value)}`] : [];
  const { command, args, url, type: _type, matcher: _matcher, timeout: _timeout, ...rest } = value;
  const words = [command, args, url].flat().filter((word) => word !== undefined);
  const line = words.map((word) => (typeof word === 'string' ? word : JSON.stringify(word))).join(' ');
  // A server or a variable may be called like one of the fields above.
  const isEntry = [command, url].flat().some((word) => typeof word === 'string') || Array.isArray(rest['hooks']);
  const others = Object.entries(isEntry ? rest : value).flatMap(([key, each]) =>
    // In a rule such as `"bash": {"*": "allow"}` the pattern alone doesn't say what is allowed.
    commandsIn(each === 'allow' ? `${name} ${key}`.trim() : key, each),
  );
  return isEntry && line ? [line, ...others] : others;
}
