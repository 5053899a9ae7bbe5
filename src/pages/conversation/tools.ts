/*
 * Sorts tool calls into a few kinds by the name of the tool, and words each call for display.
 * `lineOf` takes the kind from `kindOf`, the verb forms from `VERBS`, and the target from
 * whichever input field that kind is known to use; kinds without a branch of their own get their
 * words from `toolActionLabel`. The input of a call is untyped, so fields are checked to be texts
 * or lists before they are used.
 */
import { toolActionLabel } from '../../lib/tool-call-labels.ts';
import type { ToolPart } from '../../lib/types/agent-message.ts';
import { isRecord } from '../../lib/validation.ts';

type ToolKind = 'read' | 'search' | 'edit' | 'write' | 'run' | 'fetch' | 'tasks' | 'question' | 'other';

/** What the harnesses call their tools, without case, hyphens and underscores. */
const KINDS: Record<string, ToolKind> = {
  read: 'read', readfile: 'read', view: 'read', viewimage: 'read', notebookread: 'read', readmanyfiles: 'read',
  grep: 'search', glob: 'search', ls: 'search', list: 'search', find: 'search', search: 'search', codesearch: 'search', listdir: 'search', searchfiles: 'search', listfiles: 'search', toolsearch: 'search',
  edit: 'edit', multiedit: 'edit', notebookedit: 'edit', patch: 'edit', applypatch: 'edit', strreplace: 'edit', replaceinfile: 'edit', filechange: 'edit',
  write: 'write', writefile: 'write', createfile: 'write', writetofile: 'write',
  bash: 'run', shell: 'run', exec: 'run', execcommand: 'run', runcommand: 'run', executecommand: 'run', localshell: 'run', commandexecution: 'run', powershell: 'run', codemode: 'run', executecode: 'run', runcode: 'run',
  webfetch: 'fetch', fetch: 'fetch', websearch: 'fetch',
  todowrite: 'tasks', todoread: 'tasks', updateplan: 'tasks', todo: 'tasks',
  askuserquestion: 'question', question: 'question', tdlaskuser: 'question', tdlasksecret: 'question',
};

/**
 * Keeps what stands behind the last separator: `mcp__tracker__close_ticket` becomes
 * `close_ticket`, then `closeticket`. A single underscore does not split, so `read_file` becomes
 * `readfile`. Keys of `KINDS` must be written in this reduced form to be found.
 */
const bareName = (tool: string): string => (tool.split(/__|[./:]/).at(-1) ?? tool).toLowerCase().replace(/[-_\s]/g, '');

export const kindOf = (tool: string): ToolKind => KINDS[bareName(tool)] ?? 'other';
export const isLooking = (tool: string): boolean => ['read', 'search'].includes(kindOf(tool));
export const isTaskListTool = (tool: string): boolean => kindOf(tool) === 'tasks';
export const isQuestionTool = (tool: string): boolean => kindOf(tool) === 'question';

export interface Task {
  text: string;
  state: 'done' | 'now' | 'todo';
}

export function readTasks(part: ToolPart): Task[] {
  // The first field that is neither null nor undefined decides; when it holds no list, there are
  // no tasks.
  const list = part.state.input.todos ?? part.state.input.plan ?? part.state.input.items;
  if (!Array.isArray(list)) return [];
  return list.filter(isRecord).flatMap(entry => {
    const text = [entry.content, entry.step, entry.text, entry.title].find(each => typeof each === 'string');
    if (!text) return [];
    // A status that is missing or unknown counts as still to do.
    const state = entry.status === 'completed' || entry.status === 'done' ? 'done' : entry.status === 'in_progress' ? 'now' : 'todo';
    return [{ text, state }];
  });
}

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
  read: ['Read', 'Read', 'Reading'], search: ['Looked', 'Look', 'Searching'], edit: ['Edited', 'Edit', 'Editing'], write: ['Wrote', 'Write', 'Writing'], run: ['Ran', 'Run', 'Running'],
  fetch: ['Fetched', 'Fetch', 'Fetching'], tasks: ['Planned', 'Plan', 'Planning'], question: ['Asked', 'Ask', 'Asking'], other: ['Used', 'Use', 'Using'],
};

/** How a call reads: verb, target and what the agent says of it. */
export function lineOf(part: ToolPart, folder: string): ToolLine {
  const { input, title } = part.state;
  const kind = kindOf(part.tool);
  const [done, now, doing] = VERBS[kind];
  // Whatever is neither pending nor running takes the past form, so a failed command also reads
  // `Ran`.
  const verb = part.state.status === 'pending' || part.state.status === 'running' ? now : done;
  const path = firstText(input, 'file_path', 'filePath', 'path', 'notebook_path', 'filename', 'target_file');
  const words = firstText(input, 'description', 'action_summary', 'actionSummary');
  switch (kind) {
    case 'run': return { verb, doing, code: commandOf(input) || title || '', note: words };
    // What was searched for goes before where: the path is told when there is no pattern, query or
    // glob.
    case 'search': return { verb, doing, code: firstText(input, 'pattern', 'query', 'glob') || within(path, folder), note: '' };
    case 'fetch': return { verb, doing, code: firstText(input, 'url', 'query'), note: '' };
    case 'read': case 'edit': case 'write': return { verb, doing, code: within(path, folder) || title || '', note: '' };
    default: {
      // Labels begin with their verb, and most of them say that something was used.
      const [first = '', ...rest] = (toolActionLabel({ ...part, ...part.state }) ?? `Used ${title || humanName(part.tool)}`).split(' ');
      const isUse = first === 'Used';
      return { verb: isUse ? verb : first, doing: isUse ? doing : first, code: '', note: rest.join(' ') };
    }
  }
}

/** A command is a text with most harnesses and a list of words with some. */
export function commandOf(input: Record<string, unknown>): string {
  const command = input.command ?? input.cmd ?? input.script ?? input.code;
  // `['/bin/bash', '-lc', 'ls src']` is joined and loses its shell prefix, which leaves `ls src`.
  if (Array.isArray(command)) return command.filter(word => typeof word === 'string').join(' ').replace(/^(?:\/bin\/)?(?:ba|z)?sh -l?c /, '');
  return typeof command === 'string' ? command : '';
}

/**
 * The order of the keys is their precedence. Blank texts are passed over, and the result is
 * trimmed.
 */
export function firstText(record: Record<string, unknown>, ...keys: string[]): string {
  for (const key of keys) {
    const value = record[key];
    if (typeof value === 'string' && value.trim()) return value.trim();
  }
  return '';
}

/** A path below the thread's folder is told from there. */
export function within(path: string, folder: string): string {
  // The slash keeps a sibling out: with the folder `/a/b`, `/a/b/x` becomes `x`, while `/a/bc/x`
  // stays whole.
  return folder && path.startsWith(`${folder}/`) ? path.slice(folder.length + 1) : path;
}

function humanName(tool: string): string {
  // Lower case comes last, since the capitals mark where words are parted.
  return tool.replace(/([a-z])([A-Z])/g, '$1 $2').replace(/[-_]+/g, ' ').trim().toLowerCase();
}
