import { cutText } from '../text-bounds.ts';
import {
  bareToolName,
  isQuestionToolName,
  isTodoToolName,
  normalizeInteractionName,
  patternActionPhrase,
  toolNameSegments,
} from './tool-names.ts';
import { isRecord } from '../validation.ts';
import type { UnknownRecord } from '../validation.ts';

/** The longest label in a model's own words. */
const MODEL_LABEL_BOUND = 80;
const MODEL_LABEL_KEYS = [
  'description',
  'purpose',
  'explanation',
  'toolSummary',
  'tool_summary',
  'toolAction',
  'tool_action',
];

/** Some harnesses send every call of a server's tool through one tool of their own. */
const WRAPPER_TOOLS = new Set([
  'mcptool',
  'callmcptool',
  'usemcptool',
  'invokemcptool',
  'runmcptool',
  'executemcptool',
]);
const WRAPPER_TARGET_KEYS = ['ToolName', 'toolName', 'tool_name', 'tool', 'name'];
const WRAPPER_ARGUMENT_KEYS = ['Arguments', 'arguments', 'args', 'input', 'toolInput', 'tool_input', 'params'];

const SKILL_TOOLS = new Set(['skill', 'activateskill', 'loadskill', 'readskill', 'useskill']);
const SKILL_NAME_KEYS = ['skill', 'skill_name', 'skillName', 'name', 'command', 'id'];
const SKILL_HEADER_LENGTH = 2_000;
const BACKGROUND_TASK_TOOLS = new Set(['backgroundtask', 'managebackgroundtask', 'managetask', 'managetasks']);
const OPAQUE_ID = /^(?:[0-9a-f]{8,}|[0-9a-f]{8}-[0-9a-f-]{27}|\d+)$/i;

/** The app's own tools. */
const APP_TOOL_PHRASES: Readonly<Record<string, string>> = {
  tdl_util_find: 'looked for a utility',
  tdl_util_docs_lookup: "read a utility's documentation",
  tdl_util_manage: 'installed utilities',
  tdl_util_diagnose: 'checked the app',
  tdl_util_suggest: 'suggested a utility',
  tdl_ask_secret: 'asked for a secret',
  tdl_ask_user: 'asked a question',
  tdl_process_list: 'listed running processes',
  tdl_process_start: 'started a process',
  tdl_process_stop: 'stopped a process',
  tdl_orchestrate_targets: 'looked where work can run',
  tdl_orchestrate_dispatch: 'handed out work',
  tdl_orchestrate_status: 'checked on work in progress',
  tdl_orchestrate_continue: 'sent a follow-up',
  tdl_orchestrate_answer: 'answered a waiting thread',
  tdl_user_name: 'looked up your name',
  tdl_reply_in_chat: 'replied in the chat',
  tdl_create_assistant: 'created an assistant',
  tdl_answer_teammate: 'answered a teammate',
  tdl_app_catalog: 'looked up what the app can do',
  tdl_app_call: 'used the app',
  tdl_create_brainstorm: 'started a brainstorm',
  tdl_create_prd: 'started a product document',
  tdl_create_spec: 'started a specification',
  tdl_create_assignment: 'started an assignment',
  tdl_create_achievement: 'started an achievement',
  request_audit: 'asked for an audit',
  tdl_pawn_agent: 'gave work to a worker',
  tdl_spawn_agent: 'gave work to a sub-agent',
  tdl_agent_status: 'checked on a sub-agent',
  tdl_agent_output: "read a sub-agent's output",
  ext_simulation: 'opened a simulator',
};

const FIXED_PHRASES: Readonly<Record<string, string>> = {
  bash: 'Ran a command',
  writestdin: 'Typed into a command',
  applypatch: 'Edited files',
  multiedit: 'Edited a file',
  notebookedit: 'Edited a notebook',
  viewimage: 'Looked at an image',
  exitplanmode: 'Presented a plan',
  toolsearch: 'Looked for tools',
};

export const ACTION_SUMMARY_FIELD = 'action_summary';
const ACTION_SUMMARY_DESCRIPTION =
  'A few words on what this call accomplishes, in the past tense, as the user will read them.';

export interface ToolCall {
  tool: string;
  input: UnknownRecord;
}

/** What the label of a tool row is made from. */
export interface ToolLabelSource {
  /** As the harness names it. */
  tool: string;
  input?: UnknownRecord;
  /** The harness's own title. */
  title?: string;
  /** The title names what the call is about and not what it does. */
  titleIsSubject?: boolean;
  /** The call is a script that calls tools. */
  codeMode?: boolean;
  output?: string;
}

/** The tool and arguments a call really reached. */
export function resolveToolCall(tool: string, input: UnknownRecord = {}): ToolCall {
  if (!WRAPPER_TOOLS.has(normalizeInteractionName(bareToolName(tool)))) return { tool, input };
  const target = firstText(input, WRAPPER_TARGET_KEYS);
  if (target === undefined) return { tool, input };
  return { tool: target, input: WRAPPER_ARGUMENT_KEYS.map((key) => input[key]).find(isRecord) ?? {} };
}

/** What a call does, in sentence case; nothing when its own title says it or when only its raw name is known. */
export function toolActionLabel(source: ToolLabelSource): string | undefined {
  const { tool, input } = resolveToolCall(source.tool, source.input);
  if (
    source.title &&
    !source.titleIsSubject &&
    !toolTitleRestatesInput(source.title, input) &&
    !repeatsName(source.title, tool) &&
    !repeatsName(source.title, source.tool)
  )
    return undefined;
  const bare = bareToolName(tool);
  return (
    actionSummaryLabel(input) ??
    appToolLabel(bare, input) ??
    (source.codeMode ? undefined : (ownLabel(tool, bare, input, source.output) ?? serverToolLabel(tool, source.tool)))
  );
}

/** A tool's name for a reader: `mcp__photo_booth__takePortrait` is “take portrait” of photo booth. */
export function toolInWords(name: string): string {
  const [tool = name, server] = toolNameSegments(name).toReversed().map(humanise);
  return server ? `“${tool}” of ${server}` : `“${tool}”`;
}

/** A shell call's title is often the command itself, which the row shows already. */
export function toolTitleRestatesInput(title: string, input: UnknownRecord): boolean {
  const said = comparable(title);
  if (said.length < 3) return false;
  return Object.values(input).some((value) => {
    const given = comparable(typeof value === 'string' ? value : (JSON.stringify(value) ?? ''));
    return given.length >= 3 && (given.startsWith(said) || said.startsWith(given));
  });
}

/** What the agent says the call accomplishes. */
function actionSummaryLabel(input: UnknownRecord): string | undefined {
  const summary = collapse(input[ACTION_SUMMARY_FIELD]) || collapse(input['actionSummary']);
  return summary ? sentenceCase(cutText(summary, MODEL_LABEL_BOUND)) : undefined;
}

/** The one line a model wrote about its call. */
function modelLabel(input: UnknownRecord): string | undefined {
  const label = MODEL_LABEL_KEYS.map((key) => collapse(input[key])).find(
    (text) => text !== '' && text.length <= MODEL_LABEL_BOUND && /\p{L}/u.test(text),
  );
  return label && sentenceCase(label);
}

function backgroundTaskLabel(input: UnknownRecord): string {
  const action = (collapse(input['Action']) || collapse(input['action'])).toLowerCase();
  if (/kill|stop|cancel|terminate/.test(action)) return 'Stopped a background task';
  return action.includes('list') ? 'Listed background tasks' : 'Checked a background task';
}

/** The skill a call loaded. Some harnesses clear the input in the end and keep only the skill's text. */
export function skillName(input: UnknownRecord, output = ''): string | undefined {
  const chosen = SKILL_NAME_KEYS.map((key) => collapse(input[key])).find(
    (name) => name !== '' && !OPAQUE_ID.test(name),
  );
  if (chosen) return chosen;
  const header = output.slice(0, SKILL_HEADER_LENGTH);
  const found = /^name:[ \t]*["']?([^"'\n]+)/m.exec(header) ?? /^#{1,6}[ \t]+(.+)$/m.exec(header);
  return found?.[1]?.trim() || undefined;
}

/** Lets agents say what a call accomplishes; only for tools whose schema is the app's own. */
export function withActionSummarySchema(schema: UnknownRecord): UnknownRecord {
  const properties = schema['properties'];
  if (!isRecord(properties) || ACTION_SUMMARY_FIELD in properties) return schema;
  return {
    ...schema,
    properties: { ...properties, [ACTION_SUMMARY_FIELD]: { type: 'string', description: ACTION_SUMMARY_DESCRIPTION } },
  };
}

function appToolLabel(bare: string, input: UnknownRecord): string | undefined {
  if (bare === 'tdl_util_init') {
    const name = utilityName(input);
    return name ? `Activated the ${name} utility` : 'Activated a utility';
  }
  if (bare === 'tdl_util_use') {
    const name = utilityName(input);
    const operation = collapse(input['operation']);
    if (name) return `Used the ${name} utility`;
    return operation ? `Used ${humanise(operation)}` : 'Used a utility';
  }
  const phrase = APP_TOOL_PHRASES[bare];
  return phrase && sentenceCase(phrase);
}

/** The name the agent knows the utility by; most ids say nothing to a person. */
function utilityName(input: UnknownRecord): string | undefined {
  const named = firstText(input, ['utility_name', 'utilityName', 'name']);
  if (named) return named;
  const id = collapse(input['utility_id']).replace(/^tdl:/, '');
  return id && !OPAQUE_ID.test(id) ? humanise(id) : undefined;
}

function ownLabel(tool: string, bare: string, input: UnknownRecord, output: string | undefined): string | undefined {
  const normalized = normalizeInteractionName(bare);
  if (SKILL_TOOLS.has(normalized)) {
    const skill = skillName(input, output);
    return skill ? `Used the ${humanise(skill)} skill` : 'Used a skill';
  }
  if (isQuestionToolName(tool)) return 'Asked a question';
  if (isTodoToolName(tool)) return 'Updated the task list';
  if (BACKGROUND_TASK_TOOLS.has(normalized)) return backgroundTaskLabel(input);
  const phrase = patternActionPhrase(tool);
  return modelLabel(input) ?? FIXED_PHRASES[normalized] ?? (phrase && sentenceCase(phrase));
}

function serverToolLabel(tool: string, reported: string): string | undefined {
  const segments = toolNameSegments(tool);
  if (segments.length > 1) return `Used the ${humanise(segments.at(-1) ?? tool)} MCP tool`;
  return tool === reported ? undefined : `Used the ${humanise(tool)} MCP tool`;
}

function repeatsName(title: string, tool: string): boolean {
  const said = comparable(title);
  return said === comparable(tool) || said === comparable(bareToolName(tool));
}

function comparable(text: string): string {
  return text.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '');
}

function firstText(record: UnknownRecord, keys: readonly string[]): string | undefined {
  return keys.map((key) => collapse(record[key])).find((text) => text !== '');
}

function collapse(value: unknown): string {
  return typeof value === 'string' ? value.replace(/\s+/g, ' ').trim() : '';
}

function humanise(name: string): string {
  return name
    .replace(/([a-z\d])([A-Z])/g, '$1 $2')
    .replace(/[_\-:.\s]+/g, ' ')
    .trim()
    .toLowerCase();
}

function sentenceCase(text: string): string {
  const [first = ''] = text;
  return first.toUpperCase() + text.slice(first.length);
}

/** The error of an aborted call that was running when the user stopped the turn. */
export const STOPPED_BY_USER = 'You stopped it.';
