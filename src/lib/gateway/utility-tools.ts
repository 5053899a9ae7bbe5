/*
 * Describes, as plain data, the tools for finding and running utilities, for long-running
 * processes and for requests that the user answers on a card. A utility is used in steps: a search
 * yields its id, activation lists its operations, and an invocation names one of them; the
 * instructions can be read again later. Installing and suggesting take the same bundle schema,
 * which leaves its objects open and explains their shape in words. Size limits are exported
 * constants that the schemas refer to, so code elsewhere can apply the same numbers.
 */
import { APP_NAME } from '../brand.ts';
import { UTILITY_KIND_VALUES } from '../types/utility.ts';
import { choiceSchema, flagSchema, objectSchema, openObjectSchema, textSchema } from './tool-definition.ts';
import type { GatewayToolDefinition, JsonSchema } from './tool-definition.ts';

/**
 * The list below takes the search tool’s name from here, so code that needs to recognise this tool
 * can import the name and survive a rename.
 */
export const UTILITY_SEARCH_TOOL_NAME = 'tdl_util_find';
/**
 * Bounds the inputs list of tdl_util_init: eight entries fit, nine do not. The schema does not ask
 * for distinct ids, so a utility named twice takes up two places.
 */
export const MAX_ACTIVATION_BATCH = 8;
/**
 * Bounds one tdl_util_use call, whose inputs all go to the same operation of the same utility.
 * Forty inputs therefore need two calls, such as 32 and 8.
 */
export const MAX_INVOCATION_BATCH = 32;
/**
 * A bundle holds 1 to 20 entries, both when installing and when suggesting. The equal limit on the
 * secrets of tdl_ask_secret is a number of its own and does not follow this one.
 */
export const MAX_BUNDLE_ENTRIES = 20;
/**
 * Applies wherever a tool takes a utility id, including the optional one in tdl_ask_secret. It
 * bounds the length alone: whether the id names an existing utility is not something the schema
 * can tell.
 */
export const MAX_UTILITY_ID_LENGTH = 256;
/**
 * JSON Schema counts maxLength in Unicode characters, while length in JavaScript counts UTF-16
 * units. An emoji outside the basic plane is one in the first and two in the second, so a check by
 * length can refuse a command that fits the schema.
 */
export const MAX_PROCESS_COMMAND_LENGTH = 8_000;
/**
 * Concerns only the name displayed for a process. The label is optional, as command is the one
 * required field of tdl_process_start.
 */
export const MAX_PROCESS_LABEL_LENGTH = 120;

/**
 * Shared by the four tools that search, activate, invoke and look up. It is wording for the tool
 * inspector and decides nothing by itself.
 */
const WITH_UTILITIES = 'When the turn has utilities to offer or app tools to discover';
/**
 * The counterpart for both card tools. It is wider than the text above in one respect: it also
 * names turns that may manage utilities.
 */
const WITH_CARDS = 'When the turn has on-demand utilities or may manage utilities';
/**
 * One object placed in several schemas, at the top level and inside the batch entries of
 * tdl_util_init, so an edit reaches them all. tdl_ask_secret builds its own, because there the id
 * says which utility a credential belongs to.
 */
const UTILITY_ID = textSchema('The id from a search result or from the thread’s bank.', MAX_UTILITY_ID_LENGTH);
/**
 * Optional in both forms of activation. In a batch it belongs to the single entry: [{ utility_id:
 * "a", force: true }, { utility_id: "b" }] asks for a repeated description of the first alone.
 */
const FORCE = flagSchema('Describe the utility again although it is active already.');

/** Describes the shape without enforcing it: a near miss gets the parser's precise sentence, not a harness's refusal. */
const UTILITY_BUNDLE_INPUT_SCHEMA: JsonSchema = {
  ...openObjectSchema(
    'A name plus one entry per utility. Each entry is {"definition":{...}}; the definition carries "kind" plus the utility fields.',
  ),
  properties: {
    name: textSchema('Human-readable bundle name.'),
    utilities: {
      type: 'array',
      minItems: 1,
      maxItems: MAX_BUNDLE_ENTRIES,
      description: 'One entry per utility. Each entry wraps its utility in a "definition" object.',
      items: {
        ...openObjectSchema('A single entry: {"definition":{"kind":"skill"|"mcp",...}}.'),
        properties: {
          definition: {
            ...openObjectSchema(
              'The utility itself. "kind" must be "skill" or "mcp"; an MCP server also needs config.transport and config.url (or config.command for stdio).',
            ),
            required: ['kind', 'name'],
            properties: {
              kind: { type: 'string', enum: ['skill', 'mcp'] },
              name: textSchema('Utility name.'),
              description: { type: 'string' },
              enabled: { type: 'boolean' },
              activation: { type: 'string', enum: ['on_demand', 'always'] },
              scope: { type: 'object', additionalProperties: true },
              credentials: { type: 'array', maxItems: 0, items: { type: 'object' } },
              harnessBindings: { type: 'array', items: { type: 'object', additionalProperties: true } },
              config: { type: 'object', additionalProperties: true },
            },
          },
        },
      },
    },
  },
};

/**
 * tdl_util_init requires no field, because utility_id and inputs replace each other and requiring
 * either would rule out the other form; an empty object thus fits the schema too. tdl_util_use
 * needs utility_id and operation in both forms, so only input and inputs are alternatives. The
 * default of 8 in the search is an annotation, which plain JSON Schema validation does not fill
 * in. In a bundle, credentials may hold zero items, so only an empty list fits. The diagnose tool
 * puts the fields of all its actions in one flat object, and the descriptions say which action
 * reads which.
 */
export const UTILITY_TOOLS: readonly GatewayToolDefinition[] = [
  {
    name: UTILITY_SEARCH_TOOL_NAME,
    description: `Search the MCP servers, skills, web tools and app capabilities that ${APP_NAME} holds for this thread.`,
    inputSchema: objectSchema({
      query: textSchema('A few words for the capability or the task. Omit it to list what fits the project.', 500),
      kinds: { type: 'array', items: { type: 'string', enum: UTILITY_KIND_VALUES }, description: 'Only these kinds.' },
      limit: { type: 'number', minimum: 1, maximum: 20, default: 8, description: 'How many results to return.' },
    }),
    route: '/search',
    sentWhen: WITH_UTILITIES,
  },
  {
    name: 'tdl_util_init',
    description: 'Activate a utility for this turn and read its instructions and operations.',
    inputSchema: objectSchema({
      utility_id: UTILITY_ID,
      force: FORCE,
      inputs: {
        type: 'array',
        minItems: 1,
        maxItems: MAX_ACTIVATION_BATCH,
        items: objectSchema({ utility_id: UTILITY_ID, force: FORCE }, ['utility_id']),
        description: 'Several utilities at once, in place of utility_id.',
      },
    }),
    route: '/activate',
    sentWhen: WITH_UTILITIES,
  },
  {
    name: 'tdl_util_use',
    description: 'Run an operation of an activated utility, once or over a list of inputs.',
    inputSchema: objectSchema(
      {
        utility_id: UTILITY_ID,
        operation: textSchema('An operation that the activation listed.'),
        input: openObjectSchema('The arguments of the operation.'),
        inputs: {
          type: 'array',
          minItems: 1,
          maxItems: MAX_INVOCATION_BATCH,
          items: { type: 'object', additionalProperties: true },
          description: 'The arguments of several calls of the operation, in place of input.',
        },
      },
      ['utility_id', 'operation'],
    ),
    route: '/invoke',
    sentWhen: WITH_UTILITIES,
  },
  {
    name: 'tdl_util_docs_lookup',
    description: 'Read the instructions and operations of a utility again, for example after a compaction.',
    inputSchema: objectSchema({ utility_id: UTILITY_ID }, ['utility_id']),
    route: '/docs-lookup',
    sentWhen: WITH_UTILITIES,
  },
  {
    name: 'tdl_util_manage',
    description: `Install or update skills and MCP servers in ${APP_NAME}'s Utilities. A bundle never holds a secret.`,
    inputSchema: objectSchema(
      { action: choiceSchema(['install_bundle'], 'What to do.'), bundle: UTILITY_BUNDLE_INPUT_SCHEMA },
      ['action', 'bundle'],
    ),
    route: '/manage',
    sentWhen: 'In an assistant’s conversation, or after @tdl-utility was written in the thread',
  },
  {
    name: 'tdl_util_diagnose',
    description: `Look into ${APP_NAME} itself, read-only: its threads, their messages, its logs and its database.`,
    inputSchema: objectSchema(
      {
        action: choiceSchema(
          ['lookup_thread', 'search_threads', 'list_groups', 'read_messages', 'read_log', 'list_schema', 'query_sql'],
          'What to read.',
        ),
        query: textSchema('lookup_thread: a thread id or exact title. search_threads: words to search for.', 300),
        project_id: textSchema('search_threads, list_groups: only this project.', 128),
        scope_id: textSchema('search_threads: only this scope.', 128),
        assistant_id: textSchema('search_threads: only this assistant.', 128),
        family: choiceSchema(['projects', 'chats', 'assistant'], 'search_threads: only this kind of thread.'),
        thread_id: textSchema('read_messages: the thread.', 128),
        file: textSchema('read_log: the log file.', 120),
        level: textSchema('read_log: only entries of this level.'),
        limit: { type: 'number', description: 'read_messages, read_log: how many of the newest entries.' },
        table: textSchema('list_schema: only this table.'),
        sql: textSchema('query_sql: one SELECT, WITH, EXPLAIN or schema PRAGMA statement.', 4_000),
        params: {
          type: 'array',
          items: { anyOf: [{ type: 'string' }, { type: 'number' }, { type: 'boolean' }, { type: 'null' }] },
          description: 'query_sql: the values of its ? marks.',
        },
      },
      ['action'],
    ),
    route: '/diagnose',
    sentWhen: 'On every turn',
  },
];

/**
 * The pid links these tools: start answers it, list shows it again, and stop requires it as a
 * whole number. The list tool’s empty schema still forbids additional properties, so it takes no
 * arguments at all. A command must stay in the foreground because a trailing & makes the shell
 * stop waiting for it, and the shell’s own end would then say nothing about the program.
 */
export const PROCESS_TOOLS: readonly GatewayToolDefinition[] = [
  {
    name: 'tdl_process_list',
    description: 'List the running processes of this thread.',
    inputSchema: objectSchema({}),
    route: '/process/list',
    sentWhen: 'On every turn',
  },
  {
    name: 'tdl_process_start',
    description:
      'Start a long-running command, such as a development server or a watcher, that outlives the turn. Answers its pid and the path of its log.',
    inputSchema: objectSchema(
      {
        command: textSchema('The shell command, in the foreground: no trailing &.', MAX_PROCESS_COMMAND_LENGTH),
        cwd: textSchema('A folder inside the project. Omit it for the project’s own.', 1_024),
        label: textSchema('A short name that the user sees.', MAX_PROCESS_LABEL_LENGTH),
      },
      ['command'],
    ),
    route: '/process/start',
    sentWhen: 'On every turn',
  },
  {
    name: 'tdl_process_stop',
    description: 'Stop a process of this thread, with its children.',
    inputSchema: objectSchema(
      {
        pid: { type: 'integer', description: 'From tdl_process_start or tdl_process_list.' },
        force: flagSchema('Kill it at once.'),
      },
      ['pid'],
    ),
    route: '/process/stop',
    sentWhen: 'On every turn',
  },
];

/** Their answers wait on a card that the user fills in. */
export const CARD_TOOLS: readonly GatewayToolDefinition[] = [
  {
    name: 'tdl_ask_secret',
    description:
      'Ask the user for keys, tokens or passwords, never in the conversation. The values go to the vault; the answer names an owner-only file to read in commands, and a variable that only some harnesses can set.',
    inputSchema: objectSchema(
      {
        secrets: {
          type: 'array',
          minItems: 1,
          maxItems: 20,
          description: 'Every secret that the task needs, in one call.',
          items: objectSchema(
            {
              title: textSchema('What the secret is, in a few words.', 120),
              description: textSchema('Why it is needed and where the user gets it.', 2_000),
              environment_variable: textSchema('The variable that the program reads it from.', 160),
              utility_id: textSchema('Makes it a credential of this installed utility.', MAX_UTILITY_ID_LENGTH),
            },
            ['title'],
          ),
        },
      },
      ['secrets'],
    ),
    route: '/ask-secret',
    sentWhen: WITH_CARDS,
  },
  {
    name: 'tdl_util_suggest',
    description:
      'Propose skills or MCP servers that the task needs and a search did not find; never install one into a harness yourself. They are installed only if the user accepts, and work in the same turn.',
    inputSchema: objectSchema(
      { reason: textSchema('Why the task needs it, for the user.', 1_000), bundle: UTILITY_BUNDLE_INPUT_SCHEMA },
      ['reason', 'bundle'],
    ),
    route: '/suggest',
    sentWhen: WITH_CARDS,
  },
];
