import { toolActionLabel, toolInWords, toolTitleRestatesInput } from '../../../lib/conversation/tool-call-labels.ts';
import {
  bareToolName,
  isQuestionToolName,
  isTodoToolName,
  toolKindOf,
  type ToolKind,
} from '../../../lib/conversation/tool-names.ts';
import type { ToolPart } from '../../../lib/types/agent-message.ts';
import { wasRefused, wasSkipped } from '../../../lib/conversation/unmade-calls.ts';
import { isRecord } from '../../../lib/validation.ts';
import { appToolLine, type NamedUtilities } from './app-tool-line.ts';

export const isLooking = (tool: string): boolean => ['read', 'search'].includes(toolKindOf(tool));

// A tool server may call any of its tools a question or a task list.

/** The card that the question stood on shows it, and the answer. */
export const isQuestionTool = (tool: string): boolean =>
  isQuestionToolName(tool) || ['tdl_ask_user', 'tdl_ask_secret'].includes(bareToolName(tool));
export const isTaskListTool = (tool: string): boolean => isTodoToolName(tool) && !tool.includes('__');

export interface ToolLine {
  verb: string;
  /** What it happens while it runs. */
  doing: string;
  /** A path or a command. */
  code: string;
  note: string;
}

/** Done, under way, and as the running line says it. */
const VERBS: Record<ToolKind, [string, string, string]> = {
  read: ['Read', 'Read', 'Reading'],
  search: ['Looked', 'Look', 'Searching'],
  edit: ['Edited', 'Edit', 'Editing'],
  write: ['Wrote', 'Write', 'Writing'],
  run: ['Ran', 'Run', 'Running'],
  fetch: ['Fetched', 'Fetch', 'Fetching'],
  'web-search': ['Searched', 'Search', 'Searching the web for'],
  other: ['Used', 'Use', 'Using'],
};

/** How a call reads: verb, target and what the agent says of it. */
export function lineOf(part: ToolPart, folder: string, utilities: NamedUtilities = []): ToolLine {
  const { input, status } = part.state;
  const kind = toolKindOf(part.tool);
  const own = appToolLine(part, utilities);
  const [done, now, doing] = own?.verbs ?? VERBS[kind];
  const wasTried = status === 'error' && !own && !wasRefused(part.state) && !wasSkipped(part.state);
  const verb = status === 'completed' || wasTried ? done : now;
  if (own) return { verb, doing, code: shortCommand(own.code ?? '', folder), note: own.note ?? '' };
  const code = targetOf(part, kind, folder);
  if (code) return { verb, doing, code, note: kind === 'run' ? purposeOf(input) : '' };
  // Labels begin with their verb, and most of them say that something was used.
  const [first = '', ...rest] = (toolActionLabel({ ...part, ...part.state }) ?? `Used ${nameOf(part)}`).split(' ');
  const isUse = first === 'Used';
  return { verb: isUse ? verb : first, doing: isUse ? doing : first, code: '', note: rest.join(' ') };
}

function targetOf({ state: { input, title = '' } }: ToolPart, kind: ToolKind, folder: string): string {
  const path = within(firstText(input, ...PATH_FIELDS), folder);
  switch (kind) {
    case 'run':
      return shortCommand(commandOf(input) || title, folder);
    case 'search':
      return firstText(input, 'pattern', 'query', 'glob') || path;
    case 'fetch':
      return firstText(input, 'url', 'query');
    case 'web-search':
      return firstText(input, 'query', 'url');
    case 'read':
    case 'edit':
    case 'write':
      return path || changedPaths(input, folder) || title;
    case 'other':
      return '';
  }
}

const PATH_FIELDS = ['file_path', 'filePath', 'path', 'notebook_path', 'filename', 'target_file'];

/** Some agents change several files in one call. */
function changedPaths({ changes }: Record<string, unknown>, folder: string): string {
  return Array.isArray(changes)
    ? changes
        .filter(isRecord)
        .map((change) => within(firstText(change, 'path'), folder))
        .join(', ')
    : '';
}

/** The file that a call is about, as the agent names it. */
export const pathOf = (part: ToolPart): string => firstText(part.state.input, ...PATH_FIELDS);

const ONLY_A_VERB =
  /^(?:run(?:s|ning)?|ran|execut(?:e[sd]?|ing))\b(?: (?:an?|the|this|shell|bash|terminal|following))* (?:command|script)s?\.?$/i;

/** What the agent says of its command, unless the row says it already. */
function purposeOf(input: Record<string, unknown>): string {
  const words = firstText(input, 'description', 'action_summary', 'actionSummary');
  return ONLY_A_VERB.test(words) || toolTitleRestatesInput(words, { command: commandOf(input) }) ? '' : words;
}

/** Of a name, in any script. */
const LETTER = String.raw`\w\x80-\uffff`;

/** Commands run in the thread's folder, so its name in them says nothing. */
function shortCommand(command: string, folder: string): string {
  if (!folder) return command;
  const name = `(["']?)${folder.replace(/[^\w/]/g, '\\$&')}`;
  return command
    .replace(new RegExp(`^cd ${name}/?\\1 *(?:&&|;) *`), '')
    .replace(new RegExp(`(?<![${LETTER}./-])${name}/(?=[${LETTER}.@*{$-])`, 'g'), '$1')
    .replace(new RegExp(`(?<![${LETTER}./-])${name}(?![${LETTER}.-])`, 'g'), '$1.');
}

/** A command is a text with most harnesses and a list of words with some. */
export function commandOf(input: Record<string, unknown>): string {
  const command = input.command ?? input.cmd ?? input.script ?? input.code;
  if (Array.isArray(command))
    return command
      .filter((word) => typeof word === 'string')
      .join(' ')
      .replace(/^(?:\/bin\/)?(?:ba|z)?sh -l?c /, '');
  return typeof command === 'string' ? command : '';
}

export function firstText(record: Record<string, unknown>, ...keys: string[]): string {
  for (const key of keys) {
    const value = record[key];
    if (typeof value === 'string' && value.trim()) return value.trim();
  }
  return '';
}

/** A path below the thread's folder is told from there. */
export function within(path: string, folder: string): string {
  return folder && path.startsWith(`${folder}/`) ? path.slice(folder.length + 1) : path;
}

/** Some agents give a call its tool's name for a title. */
function nameOf({ tool, state: { title } }: ToolPart): string {
  if (!title) return toolInWords(tool);
  return title === tool || /^[\w-]+_[\w-]+$/.test(title) ? toolInWords(title) : title;
}

/** What a tool was called with, a line for each thing. */
export function argumentLines(input: Record<string, unknown>): string[] {
  return Object.entries(input).map(
    ([name, value]) => `${name}: ${typeof value === 'string' ? value : JSON.stringify(value)}`,
  );
}
