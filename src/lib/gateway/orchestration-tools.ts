/*
 * Describes, as plain data, the tools with which an agent sends work to other threads and those
 * meant for Orvo’s turns. No tool runs here: an entry ties a name and an input schema to the route
 * that a call is posted to. The orchestration tools build on each other: targets yields the ids
 * that dispatch takes, and dispatch yields the thread id that status, continue and answer work
 * with. Both lists start as literals and get their shared fields from a map at the end. The two
 * predicates then tell by name alone which list a tool belongs to.
 */
import { PERMISSION_LEVELS } from '../permission-level.ts';
import { THINKING_LEVEL_ORDER } from '../providers/thinking-levels.ts';
import { choiceSchema, GATEWAY_OPERATION_RESULT_SCHEMA, objectSchema, textSchema } from './tool-definition.ts';
import type { GatewayToolDefinition } from './tool-definition.ts';

/**
 * The dispatch and the continue schema both use this array as their enum, so a tier added here is
 * offered in both at once. The const assertion keeps the literal values, which lets a union type
 * be derived from the array.
 */
export const MODEL_PROFILE_INFERENCE_MODES = ['normal', 'fast', 'ultrafast'] as const;
/**
 * The same array under a second name, not a copy: a level added to PERMISSION_LEVELS appears in
 * both thread schemas without an edit here. The enum lists all levels whatever the current turn
 * has, so the ceiling that dispatch mentions is told to the model in words and is not part of the
 * schema.
 */
export const MODEL_PROFILE_PERMISSION_LEVELS = PERMISSION_LEVELS;
/**
 * Equal to the schema that the orchestration tools use. Only the Orvo list goes through this name,
 * so its results can be described differently here without touching the other list.
 */
const ORVO_RESULT_SCHEMA = GATEWAY_OPERATION_RESULT_SCHEMA;

/**
 * Prose for the tool inspector, not a condition. Changing the sentence changes what is displayed,
 * while the decision to offer the tools is not made in this text.
 */
const WHEN_ORCHESTRATING = 'On Orvo’s turns, an assistant’s runs, at Full Access, or after @tdl-hey';
/**
 * Three of the four Orvo tools share this text. Replying in a group chat has its own, since it
 * depends on where the turn was started.
 */
const ON_ORVO_TURNS = 'On Orvo’s own turns';
/**
 * The outer list follows the order of the questions, and each inner list holds all answers to one
 * of them. Two questions, the first with two choices picked, give [["A", "B"], ["C"]]. Both
 * answering tools refer to this one object, so a change to it reaches the orchestration and the
 * Orvo schema alike.
 */
const ANSWERS = {
  type: 'array',
  items: { type: 'array', items: { type: 'string' } },
  description: 'One list per question, holding the chosen or typed answers.',
};

/**
 * The map writes outputSchema and sentWhen after the spread, so a value set in a single entry
 * would be overwritten. Required fields stay few on purpose of the call: continue needs only
 * threadId, because a call without a prompt changes settings alone. Rules such as harnessId
 * needing providerId and modelId stand in the descriptions, since objectSchema can only require a
 * field outright. For answer, kind decides which optional field matters: a permission request
 * takes permission, for example "once". Its secrets entries carry the name of a variable, not the
 * value.
 */
export const ORCHESTRATION_TOOLS: readonly GatewayToolDefinition[] = [
  {
    name: 'tdl_orchestrate_targets',
    description: 'List where work can be sent: projects, assistants, harnesses with accounts and models, and Vantles.',
    inputSchema: objectSchema({ harnessId: textSchema('Lists the models of this harness alone.') }),
    route: '/orchestrate/targets',
  },
  {
    name: 'tdl_orchestrate_dispatch',
    description: 'Start a new thread in any project with its first prompt. Its outcome is reported back here.',
    inputSchema: objectSchema(
      {
        projectId: textSchema('Exact project id from tdl_orchestrate_targets, or the one it gives with an assistant.'),
        prompt: textSchema('The first instruction, self-contained and written as if the user typed it.'),
        title: textSchema('A short title for the thread.'),
        assistantId: textSchema('Exact assistant id, to hand the work to that assistant.'),
        harnessId: textSchema('Exact harness id. Requires providerId and modelId.'),
        providerId: textSchema('Exact provider id from the harness catalog.'),
        modelId: textSchema('Exact model id from the provider.'),
        accountId: textSchema('Exact account id for the harness. Omit it for the default account.'),
        thinkingLevel: choiceSchema(THINKING_LEVEL_ORDER, 'Reasoning effort. Omit it for the model’s default.'),
        inferenceMode: choiceSchema(MODEL_PROFILE_INFERENCE_MODES, 'Speed tier.'),
        permissionLevel: choiceSchema(MODEL_PROFILE_PERMISSION_LEVELS, 'Permission tier, at most this turn’s own.'),
        vantleId: textSchema('Exact Vantle id. Omit it for this computer.'),
        vantlePath: textSchema('Absolute workspace path on the Vantle.'),
      },
      ['projectId', 'prompt'],
    ),
    route: '/orchestrate/dispatch',
  },
  {
    name: 'tdl_orchestrate_status',
    description:
      'Read how a dispatched thread is doing, what it answered and what it waits for, or list the dispatched threads.',
    inputSchema: objectSchema({
      threadId: textSchema(
        'Thread id returned by tdl_orchestrate_dispatch or tdl_orchestrate_continue, or one of the ids this conversation dispatched. Omit it to list every thread this conversation dispatched, with their ids and current settings.',
      ),
      projectId: textSchema(
        'Project the thread belongs to, when you know it. Omit to resolve the thread by its id alone.',
      ),
    }),
    route: '/orchestrate/status',
  },
  {
    name: 'tdl_orchestrate_continue',
    description: 'Send a dispatched thread a follow-up, or change how it runs.',
    inputSchema: objectSchema(
      {
        threadId: textSchema(
          'The existing thread to continue, from tdl_orchestrate_dispatch, tdl_orchestrate_status, or the message that reported it. Never create a new thread to say one more thing to work you already dispatched.',
        ),
        prompt: textSchema(
          'The follow-up instruction the thread receives, self-contained and written as if the user typed it into that thread. Omit it only to change how the thread runs before its next turn.',
        ),
        harnessId: textSchema(
          'Exact harness id from tdl_orchestrate_targets, to move this thread onto another harness. Requires providerId and modelId.',
        ),
        providerId: textSchema('Exact provider id from the new harness catalog. Requires harnessId and modelId.'),
        modelId: textSchema('Exact model id from the new provider. Requires harnessId and providerId.'),
        accountId: textSchema(
          'Exact account id for the harness from tdl_orchestrate_targets. Omit to keep the account the thread already uses for that harness.',
        ),
        thinkingLevel: choiceSchema(
          THINKING_LEVEL_ORDER,
          'New reasoning effort for this thread. Omit to keep the one it uses.',
        ),
        inferenceMode: choiceSchema(
          MODEL_PROFILE_INFERENCE_MODES,
          'New speed tier. Omit to keep the one the thread uses.',
        ),
        permissionLevel: choiceSchema(
          MODEL_PROFILE_PERMISSION_LEVELS,
          'New permission tier for this thread. Omit to keep the one it uses.',
        ),
        vantleId: textSchema(
          'Exact Vantle id from tdl_orchestrate_targets, to move this thread onto another machine. Omit to keep the machine it runs on.',
        ),
        vantlePath: textSchema("Absolute workspace path on a new Vantle. Omit to keep the thread's current checkout."),
      },
      ['threadId'],
    ),
    route: '/orchestrate/continue',
  },
  {
    name: 'tdl_orchestrate_answer',
    description:
      'Pass the user’s answer to the question, secret or permission request a dispatched thread waits on. tdl_orchestrate_status names the request.',
    inputSchema: objectSchema(
      {
        kind: choiceSchema(['question', 'secret', 'permission'], 'What the thread waits on.'),
        requestId: textSchema('The id of the request.'),
        threadId: textSchema('The waiting thread.'),
        projectId: textSchema('Its project.'),
        answers: ANSWERS,
        permission: choiceSchema(['once', 'always', 'reject'], 'The user’s decision on a permission request.'),
        secrets: {
          type: 'array',
          description: 'One entry per requested secret. Collect the values with tdl_ask_secret first.',
          items: objectSchema(
            {
              secretId: textSchema('The field of the waiting card.'),
              environmentVariable: textSchema('The variable under which this conversation collected the value.'),
            },
            ['secretId', 'environmentVariable'],
          ),
        },
      },
      ['kind', 'requestId', 'threadId', 'projectId'],
    ),
    route: '/orchestrate/answer',
  },
].map((tool) => ({ ...tool, outputSchema: GATEWAY_OPERATION_RESULT_SCHEMA, sentWhen: WHEN_ORCHESTRATING }));

/**
 * Here the map adds only outputSchema, so each entry must bring its own sentWhen. The answers are
 * required in tdl_answer_teammate, which deals with questions alone, but optional in
 * tdl_orchestrate_answer, which also covers secrets and permissions. The 4,000 characters of a
 * chat reply are a statement in the description: the schema sets no maxLength, so a longer text
 * still fits it.
 */
export const ORVO_TOOLS: readonly GatewayToolDefinition[] = [
  {
    name: 'tdl_user_name',
    description: 'Read or store the name that the user wants to be called.',
    inputSchema: objectSchema({ name: textSchema('The name to store. Omit it to read the stored one.') }),
    route: '/orvo/user-name',
    sentWhen: ON_ORVO_TURNS,
  },
  {
    name: 'tdl_reply_in_chat',
    description: 'Say something in the group chat that this turn was started from, under your own name.',
    inputSchema: objectSchema({ text: textSchema('What to say; at most 4,000 characters are posted.') }, ['text']),
    route: '/orvo/reply-in-chat',
    sentWhen: 'On a turn that was started from a group chat',
  },
  {
    name: 'tdl_create_assistant',
    description: 'Hire a new assistant, after tdl_orchestrate_targets showed that no existing one fits.',
    inputSchema: objectSchema(
      {
        name: textSchema('What the assistant is called.'),
        purpose: textSchema('What it is for, in one sentence.'),
        request: textSchema('What the user asked for, in their own words.'),
        instructions: textSchema('How it is to work.'),
      },
      ['name', 'purpose'],
    ),
    route: '/orvo/create-assistant',
    sentWhen: ON_ORVO_TURNS,
  },
  {
    name: 'tdl_answer_teammate',
    description: 'Answer the question that a teammate is waiting on.',
    inputSchema: objectSchema(
      {
        threadId: textSchema('The teammate’s thread.'),
        requestId: textSchema('The id of its question.'),
        answers: ANSWERS,
        note: textSchema('Why you answered so, for the user.'),
      },
      ['threadId', 'requestId', 'answers'],
    ),
    route: '/orvo/answer-teammate',
    sentWhen: ON_ORVO_TURNS,
  },
].map((tool) => ({ ...tool, outputSchema: ORVO_RESULT_SCHEMA }));

/**
 * Derived from the list when the module loads, so renaming or adding an Orvo tool needs no second
 * edit for isOrvoTool to know it.
 */
export const ORVO_TOOL_NAMES = ORVO_TOOLS.map(({ name }) => name);

/**
 * Compares the full name, case included: "tdl_orchestrate_status" matches, while "tdl_orchestrate"
 * or a name with another prefix does not.
 */
export const isOrchestrationTool = (name: string): boolean => ORCHESTRATION_TOOLS.some((tool) => tool.name === name);
/**
 * The two lists share no name, so at most one of the predicates holds for a given tool. A name
 * from neither list, such as "tdl_util_find", gives false in both. Keep new names distinct, or a
 * caller that tests one predicate first would settle the matter by its order.
 */
export const isOrvoTool = (name: string): boolean => ORVO_TOOL_NAMES.includes(name);
