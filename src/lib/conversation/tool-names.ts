import type { AgentPart, ToolPart } from '../types/agent-message.ts';

/** Harnesses name the same tools differently. Everything that asks what a tool is asks here. */

const QUESTION_TOOLS = new Set([
  'askquestion',
  'askquestions',
  'askuser',
  'askuserquestion',
  'askfollowupquestion',
  'question',
  'requestuserinput',
  'tdlaskuser',
]);
const PERMISSION_TOOLS = new Set([
  'askpermission',
  'permissionrequest',
  'requestapproval',
  'requestpermission',
  'requestpermissions',
]);
const TODO_TOOLS =
  /(?:todo|todos|todolist|todowrite|todoread|updateplan|taskcreate|taskupdate|tasklist|taskget|taskprogress)$/;
const CODE_MODE_TOOLS = new Set(['codemode', 'executecode', 'runcode']);

/** The shared names of the tools that only look. */
const SHARED_NAMES: Readonly<Record<string, string>> = {
  readfile: 'read',
  readfiles: 'read',
  readmanyfiles: 'read',
  viewfile: 'read',
  grepsearch: 'grep',
  ripgrep: 'grep',
  searchfiles: 'grep',
  searchfilecontent: 'grep',
  searchtext: 'grep',
  filesearch: 'glob',
  findfiles: 'glob',
  findbyname: 'glob',
  globfiles: 'glob',
  ls: 'list',
  listdir: 'list',
  listdirectory: 'list',
  listfiles: 'list',
};

/** What a tool is for; anything without a place of its own in a conversation is `other`. */
export type ToolKind = 'read' | 'search' | 'edit' | 'write' | 'run' | 'fetch' | 'web-search' | 'other';

/** A tool server may list, read or edit anything, so a name counts only when it is a bare verb or says what the verb is about. */
const ACTIONS: readonly (readonly [pattern: RegExp, kind: ToolKind, phrase: string])[] = [
  [/web_?search|search_?web/, 'web-search', 'searched the web'],
  [/^fetch$|web_?fetch|(?:fetch|read|open)_?(?:url|web_?page)/, 'fetch', 'read a web page'],
  [/browser|navigate/, 'other', 'used the browser'],
  [/screenshot/, 'other', 'took a screenshot'],
  [/todo|update_?plan|^task_?(?:create|update|list)$/, 'other', 'updated the task list'],
  [/^question$|ask_?(?:user|question|followup)|user_?input/, 'other', 'asked a question'],
  [/^(?:task|agent)$|sub_?agent|spawn_?agent/, 'other', 'gave work to a sub-agent'],
  [/bash_?output/, 'other', 'checked a background command'],
  [/kill_?(?:bash|shell)/, 'other', 'stopped a background command'],
  [/^exec(?:ute)?$|bash|shell|terminal|command/, 'run', 'ran a command'],
  [/^delete$|(?:delete|remove|unlink)_?(?:file|dir|path)/, 'other', 'deleted a file'],
  [/^move$|(?:move|rename)_?(?:file|path)/, 'other', 'moved a file'],
  [
    /^(?:edit|editor|patch|replace)$|apply_?patch|str_?replace|(?:multi|notebook)_?edit|(?:edit|replace)_?(?:in_?)?file|file_?change/,
    'edit',
    'edited a file',
  ],
  [/^write$|(?:write|create|new)_?(?:to_?)?file/, 'write', 'wrote a file'],
  [/^search$|grep|search_?(?:files?|text|code)|(?:file|code|codebase)_?search/, 'search', 'searched the files'],
  [/^(?:find|list|ls)$|glob|(?:find|list)_?(?:files?|dir|folder|by_?name)/, 'search', 'listed files'],
  [/^(?:read|view|cat)$|notebook_?read|(?:read|view|open)_?(?:many_?)?(?:files?|image)/, 'read', 'read a file'],
  [/diagnostic|lint|type_?check/, 'other', 'checked the code'],
];

/** Lower case without separators, so that `TaskCreate` and `task_create` are one. */
export function normalizeInteractionName(name: string): string {
  return name.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '');
}

/** A tool or input field in the shared vocabulary: every harness's way to read, grep, glob and list has one name. */
export function normalizedToolName(name: string): string {
  const normalized = normalizeInteractionName(bareToolName(name));
  return SHARED_NAMES[normalized] ?? normalized;
}

/** The parts of a namespaced name, such as a server and its tool; one part for a harness's own tool. */
export function toolNameSegments(name: string): string[] {
  const segments = name.split(/__|[./:]|_(?=tdl_)/).filter((segment) => segment !== '' && segment !== 'mcp');
  return segments.length > 0 ? segments : [name];
}

/** The name without the harness's namespace. */
export function bareToolName(name: string): string {
  return toolNameSegments(name).at(-1) ?? name;
}

// A server's tool may have any name, so only a harness's own tools are told by theirs.

export function isQuestionToolName(name: string): boolean {
  return QUESTION_TOOLS.has(normalizeInteractionName(name));
}

/** The tool by which a harness asks for approval. */
export function isPermissionToolName(name: string): boolean {
  return PERMISSION_TOOLS.has(normalizeInteractionName(name));
}

export function isTodoToolName(name: string): boolean {
  return TODO_TOOLS.test(normalizeInteractionName(name));
}

export function isTodoToolPart(part: AgentPart): part is ToolPart {
  return part.type === 'tool' && isTodoToolName(part.tool);
}

/** A tool that runs a script which calls tools. */
export function isCodeModeToolName(name: string): boolean {
  return CODE_MODE_TOOLS.has(normalizeInteractionName(name));
}

/** What a tool of such a name does, in words of no harness; nothing when the name does not tell. */
export function patternActionPhrase(name: string): string | undefined {
  return actionOf(name)?.[2];
}

export function toolKindOf(name: string): ToolKind {
  return isCodeModeToolName(name) ? 'run' : (actionOf(name)?.[1] ?? 'other');
}

function actionOf(name: string): (typeof ACTIONS)[number] | undefined {
  const words = bareToolName(name)
    .replace(/([a-z\d])([A-Z])/g, '$1_$2')
    .replace(/[\s-]+/g, '_')
    .toLowerCase();
  return ACTIONS.find(([pattern]) => pattern.test(words));
}

/** Tools that run commands: only the command tells what they write, and not all of it. */
export const UNBOUNDED_MUTATING_TOOLS: ReadonlySet<string> = new Set([
  'bash',
  'sh',
  'zsh',
  'shell',
  'localshell',
  'shellcommand',
  'shellexec',
  'exec',
  'execcommand',
  'execute',
  'executecommand',
  'executebash',
  'runcommand',
  'runcommands',
  'runshellcommand',
  'runterminalcmd',
  'runterminalcommand',
  'runinterminal',
  'commandexecution',
  'terminal',
  'unifiedexec',
  'powershell',
]);
