/*
 * Defines the tools by which an agent asks for engineering artifacts, requests an audit or hands
 * work to a pawn. The artifact tools are generated from a small table, and the audit tool joins
 * them in one list. The pawn tool stays outside that list because it is granted by another rule.
 * The name tests at the end let the gateway tell the two groups apart when it decides what a turn
 * may use.
 */
import { APP_NAME } from '../brand.ts';
import { FEATURE_AUDIT_SCHEMA } from '../planning/audit-schemas.ts';
import { FEATURE_AUDIT_TOOL_NAME } from '../planning/document-contracts.ts';
import { ASSIGNMENT_PLAN_SCHEMA } from '../assignment/assignment-plan-schema.ts';
import { THINKING_LEVEL_ORDER } from '../providers/thinking-levels.ts';
import { choiceSchema, GATEWAY_OPERATION_RESULT_SCHEMA, objectSchema, textSchema } from './tool-definition.ts';
import type { GatewayToolDefinition } from './tool-definition.ts';

const ENGINEERING_RESULT_SCHEMA = GATEWAY_OPERATION_RESULT_SCHEMA;

const INSTRUCTIONS_INPUT_SCHEMA = objectSchema({
  instructions: textSchema(
    "What this artifact should cover, in the user's own words, plus any constraint they named. Optional: when omitted the artifact is built from the thread conversation.",
  ),
});

/**
 * Takes a plan as well as instructions, so the graph can be authored by the agent or generated by
 * the app.
 */
const ASSIGNMENT_INPUT_SCHEMA = objectSchema({
  instructions: textSchema(
    "What the Assignment should cover, in the user's own words, plus any constraint they named. Carries your document when you want the app to build the graph from it. Optional: when omitted the graph comes from the approved specification, otherwise from the thread conversation.",
  ),
  plan: {
    ...ASSIGNMENT_PLAN_SCHEMA,
    description:
      'The task graph you authored yourself. Supply it when you already know the phases, tasks, dependencies and expected files: the app then never generates one and stores this as the draft for sign-off. Omit it to have the app generate the draft from instructions and the conversation.',
  },
  mode: choiceSchema(
    ['replace', 'append'],
    'How a supplied plan applies to an existing unsigned draft. append adds phases and tasks by id, so a graph can be written in parts across several calls; replace makes the supplied plan the whole draft. Ignored when no plan is supplied.',
  ),
});

/**
 * Each key becomes part of a tool's name and of its route, so renaming one changes both. The value
 * is the description that the tool carries.
 */
const ARTIFACTS = {
  brainstorm: 'Create the Brainstorm of this thread for the user to review.',
  prd: 'Create the product requirements document of this thread for the user to review.',
  spec: 'Create the engineering specification of this thread for the user to review.',
  assignment: 'Create the Assignment task graph of this thread for the user to sign off.',
  achievement: 'Turn on Achievement: implement, audit and rework until the goal is verified.',
};

/**
 * Written out by itself because its name and input schema come from the planning modules and don't
 * follow the pattern of the artifact tools.
 */
export const AUDIT_REQUEST_TOOL: GatewayToolDefinition = {
  name: FEATURE_AUDIT_TOOL_NAME,
  description: `Signal that you, the primary agent, have finished a feature, and ask ${APP_NAME} to offer the configured independent audit.`,
  inputSchema: FEATURE_AUDIT_SCHEMA,
  outputSchema: ENGINEERING_RESULT_SCHEMA,
  route: '/engineering/audit',
  sentWhen: 'After the primary implementation agent finishes the feature and reports its evidence',
};

/**
 * The key `prd` gives the tool `tdl_create_prd` with the route `/engineering/prd`. Only
 * `assignment` gets the schema with a plan and a mode.
 */
export const ENGINEERING_TOOLS: readonly GatewayToolDefinition[] = [
  ...Object.entries(ARTIFACTS).map(([artifact, description]) => ({
    name: `tdl_create_${artifact}`,
    description,
    inputSchema: artifact === 'assignment' ? ASSIGNMENT_INPUT_SCHEMA : INSTRUCTIONS_INPUT_SCHEMA,
    outputSchema: ENGINEERING_RESULT_SCHEMA,
    route: `/engineering/${artifact}`,
    sentWhen: 'When the thread may create engineering artifacts',
  })),
  AUDIT_REQUEST_TOOL,
];

/**
 * Includes the audit tool, which is therefore granted under the same `artifactTools` flag as the
 * artifact tools.
 */
const ENGINEERING_TOOL_NAMES = ENGINEERING_TOOLS.map(({ name }) => name);

/**
 * Granted on every turn whatever the artifact setting, and listed among the core tools. Only
 * `task` is required, and it has to carry all the context, since the worker doesn't see the
 * conversation.
 */
export const PAWN_TOOL: GatewayToolDefinition = {
  name: 'tdl_pawn_agent',
  description:
    'Hand a self-contained task to a pawn, a worker on a thread of its own. Its report comes back here, and you commit its work.',
  inputSchema: objectSchema(
    {
      task: textSchema('The whole task, for a worker that has not seen this conversation.'),
      purpose: textSchema('A few words that name the pawn for the user.'),
      pawn_id: textSchema('Continues a pawn that this thread spawned.'),
      model: textSchema('Another model than the user’s default for pawns.'),
      thinking_level: choiceSchema(THINKING_LEVEL_ORDER, 'Another reasoning effort than the default.'),
    },
    ['task'],
  ),
  route: '/pawn',
  sentWhen: 'On every turn',
};

export const isEngineeringTool = (name: string): boolean => ENGINEERING_TOOL_NAMES.includes(name);
export const isPawnTool = (name: string): boolean => name === PAWN_TOOL.name;
