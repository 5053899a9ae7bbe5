/*
 * Describes the tools that an agent's session gets from the app. Contracts, whose input is the
 * result of a turn, are built once at load by `contract`; gateway tools are reshaped by `toolCall`
 * whenever a list is asked for. `applicationAgentTools` joins both kinds in a fixed order. Nothing
 * here carries out a tool or checks its input.
 */
import { APP_NAME } from '../brand.ts';
import { ASSIGNMENT_PLAN_SCHEMA } from '../assignment/assignment-plan-schema.ts';
import { AUDIT_REQUEST_TOOL } from '../gateway/engineering-tools.ts';
import type { GatewayToolDefinition, JsonSchema } from '../gateway/tool-definition.ts';
import { PROPOSE_MEMORY_SCHEMA } from '../memory/memory-decision.ts';
import { AUDIT_REPORT_SCHEMA } from './audit-schemas.ts';
import { BRAINSTORM_DOCUMENT_JSON_SCHEMA } from './brainstorm-schema.ts';
import {
  ASSIGNMENT_PLAN_TOOL_NAME,
  AUDIT_REPORT_TOOL_NAME,
  BRAINSTORM_DOCUMENT_TOOL_NAME,
  ENGINEERING_SPEC_TOOL_NAME,
  PRODUCT_REQUIREMENTS_DOCUMENT_TOOL_NAME,
  PROPOSE_MEMORY_TOOL_NAME,
  SPEC_GENERATION_SCHEMA,
} from './document-contracts.ts';
import { PRD_DOCUMENT_JSON_SCHEMA } from './prd-content.ts';

/** What the app adds to an agent's session, beside the harness's own tools. */
export interface ApplicationTool {
  name: string;
  /** Of a contract: the harness delivers it as the result of the turn. */
  transportName?: 'StructuredOutput';
  description: string;
  inputSchema: JsonSchema;
  /** When it is offered, as the tool inspector says it. */
  sentWhen: string;
}

/**
 * Sets `transportName`, which tells a contract from a gateway tool in the final list. The parts of
 * the description are joined by one space, so each must end with its own punctuation.
 */
const contract = (
  name: string,
  inputSchema: JsonSchema,
  sentWhen: string,
  ...description: string[]
): ApplicationTool => ({
  name,
  transportName: 'StructuredOutput',
  description: description.join(' '),
  inputSchema,
  sentWhen,
});

/**
 * The wording leans towards silence: an agent in doubt is told to propose nothing. Loosening it
 * changes how often the user is asked to approve a memory.
 */
const MEMORY_PROPOSAL = contract(
  PROPOSE_MEMORY_TOOL_NAME,
  PROPOSE_MEMORY_SCHEMA,
  'An isolated agent decision after each completed user-and-assistant turn',
  "Decide whether the user's message states lasting information that is worth proposing as a memory. Weigh the user's wording: words such as remember, from now on, always or never count only when they point at a rule that outlives the current task.",
  'Propose only recurring standing preferences, reusable rules or stable facts. Never propose a one-off request, a continuation of the conversation, a confirmation, a question, a request the user repeated in this task because earlier attempts missed it, or frustration. When unsure, propose nothing.',
  `Never mention this workflow in the answer to the user: ${APP_NAME} validates a positive proposal and asks for the user's approval before anything is stored.`,
);

/**
 * Their order here is their order in the final list. Each name must stay with the schema of its
 * own document, or the agent is asked for the wrong shape.
 */
const DOCUMENTS = [
  contract(
    BRAINSTORM_DOCUMENT_TOOL_NAME,
    BRAINSTORM_DOCUMENT_JSON_SCHEMA,
    'Initial Brainstorm generation and every Brainstorm review turn before finalization',
    `Submit the concise, human-facing Brainstorm session report to ${APP_NAME}. Every revision replaces the whole report.`,
    'The Additional Notes section is optional: use it only for important context that fits no core section.',
  ),
  contract(
    PRODUCT_REQUIREMENTS_DOCUMENT_TOOL_NAME,
    PRD_DOCUMENT_JSON_SCHEMA,
    'Initial PRD generation and every PRD review turn before finalization',
    `Submit a complete product requirements document, which ${APP_NAME} keeps in versions.`,
    'Every canonical section must be present; Open Questions may be empty after alignment.',
  ),
  contract(
    ENGINEERING_SPEC_TOOL_NAME,
    SPEC_GENERATION_SCHEMA,
    'Initial specification generation and every later engineering discussion or review',
    `Submit a complete engineering specification for ${APP_NAME} to validate and persist. The first submission creates the review draft, later ones create new versions of the active specification.`,
    `Refer to this tool by the name \`${ENGINEERING_SPEC_TOOL_NAME}\`.`,
  ),
  contract(
    ASSIGNMENT_PLAN_TOOL_NAME,
    ASSIGNMENT_PLAN_SCHEMA,
    'Assignment generation and every Assignment discussion turn before sign-off',
    `Submit the complete Assignment task graph for ${APP_NAME} to validate and persist as the thread's unsigned draft. It decomposes the approved specification or the thread's conversation, and the user signs it off before any worker starts.`,
    'An Assignment gives each worker a thread that the user can watch and prompt, so it suits work the user wants to steer; leave work that the user need not steer to inline sub-agents.',
  ),
];

const AUDIT_REPORT = contract(
  AUDIT_REPORT_TOOL_NAME,
  AUDIT_REPORT_SCHEMA,
  'When the isolated audit agent completes its read-only verification run',
  `Submit the independent audit report to ${APP_NAME}, with an executive summary, findings and evidence, resolution recommendations and a conclusion.`,
);

/** All of them, around the gateway tools that can be carried out here. */
export function applicationAgentTools(gatewayTools: readonly GatewayToolDefinition[]): ApplicationTool[] {
  // The audit request is filtered out and then added by hand, so that it appears once whether or
  // not the caller passed it. Without any gateway tools the list still has seven entries: the
  // memory proposal, four documents, the audit request and the audit report. The array is new on
  // each call but its contract objects are shared, so a caller must not change them.
  return [
    MEMORY_PROPOSAL,
    // The request of an audit stands beside the audit's report.
    ...gatewayTools.filter(({ name }) => name !== AUDIT_REQUEST_TOOL.name).map(toolCall),
    ...DOCUMENTS,
    toolCall(AUDIT_REQUEST_TOOL),
    AUDIT_REPORT,
  ];
}

/**
 * Copies four fields by name, so whatever else a gateway definition holds stays out of the list.
 * `transportName` is left unset.
 */
function toolCall({ name, description, inputSchema, sentWhen }: GatewayToolDefinition): ApplicationTool {
  return { name, description, inputSchema, sentWhen };
}
