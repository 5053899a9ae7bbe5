/*
 * Builds the part of a turn's system prompt that tells the model about the gateway's tools.
 * `gatewayInstructions` collects the names of the granted tools and chooses paragraphs by which of
 * them are present. Two helpers add what depends on the turn's eligible utilities: short hints for
 * the app's own, and the text of those that are active in every turn. A paragraph that does not
 * apply comes out as false or empty and is dropped before the rest are joined by blank lines.
 */
import { gatewayBatchingInstruction } from '../../../lib/agent-behavior.ts';
import {
  APP_ADB_UTILITY_ID,
  APP_ARTIFACT_UTILITY_ID,
  APP_SCOPE_UTILITY_ID,
} from '../../../lib/utilities/app-utility-ids.ts';
import { APP_NAME } from '../../../lib/brand.ts';
import { GATEWAY_TRANSPORT_NAME } from '../../../lib/gateway/bridge.ts';
import { isAppControlTool } from '../../../lib/gateway/app-control-tools.ts';
import { CORE_GATEWAY_TOOL_NAMES, GATEWAY_CAPABILITY_ID } from '../../../lib/gateway/gateway-tools.ts';
import { isOrchestrationTool } from '../../../lib/gateway/orchestration-tools.ts';
import type { UtilityTurnState } from './turn-state.ts';
import { BUNDLE_SHAPE, DEFINITION_EXAMPLE } from './utility-bundle.ts';

/** For the app's own utilities that an agent would not think of searching for. */
const POINTERS = new Map([
  [APP_SCOPE_UTILITY_ID, 'manages scopes and Git worktrees when the user asks for one; never add a worktree yourself'],
  [
    APP_ARTIFACT_UTILITY_ID,
    'shows a picture, a sound, a film, an SVG or an HTML page that you made in the conversation',
  ],
  [APP_ADB_UTILITY_ID, 'tells how to drive an Android device; an Android skill of your own wins where they differ'],
]);

/**
 * What a turn's system prompt says of the gateway beside the descriptions of its tools. Providers cache the prompt, so it is
 * the same at each permission level.
 */
export function gatewayInstructions(turn: UtilityTurnState, transport: 'server' | 'direct'): string {
  const granted = turn.grantedTools.map(({ name }) => name);
  // Without a granted tool the whole block is left out, standing utilities included.
  if (granted.length === 0) return '';
  const has = (tool: string): boolean => granted.includes(tool);
  // App control and orchestration tools are left out of this list, and the prompt names them only
  // in general words. Listing them would make the text differ with what the user allows, and the
  // provider's cached prompt would no longer match.
  const further = granted.filter(
    (name) => !CORE_GATEWAY_TOOL_NAMES.has(name) && !isAppControlTool(name) && !isOrchestrationTool(name),
  );
  const codeMode = turn.request.nativeCapabilities.includes('codeMode');
  const whose = transport === 'server' ? `come from the MCP server "${GATEWAY_TRANSPORT_NAME}"` : 'are among your own';
  return [
    `${APP_NAME} utilities\nThe tools whose names begin with \`tdl_\` ${whose}. Call them as tools, never through the shell.`,
    has('tdl_util_use') && pointers(turn),
    has('tdl_util_use') &&
      `Through the utility \`${GATEWAY_CAPABILITY_ID}\` you reach further tools: ${further.join(', ')}, and where the user allows it those that steer ${APP_NAME} and its other threads.`,
    has('tdl_util_manage') &&
      `The user lets you set utilities up in this thread: \`tdl_util_manage\` installs a bundle shaped ${BUNDLE_SHAPE}, with definitions such as ${DEFINITION_EXAMPLE}, or a skill's Markdown in config.instructions. Refer to a secret as {env:NAME} and collect it afterwards with \`tdl_ask_secret\`, giving the installed id.`,
    has('tdl_util_use') && gatewayBatchingInstruction(codeMode),
    ...standingUtilities(turn),
  ]
    .filter(Boolean)
    .join('\n\n');
}

/**
 * Follows the order of POINTERS, not that of the eligible utilities, so the text is stable. With
 * none eligible it is empty and its paragraph disappears.
 */
function pointers({ eligible }: UtilityTurnState): string {
  return [...POINTERS].flatMap(([id, what]) => (eligible.has(id) ? `- \`${id}\` ${what}.` : [])).join('\n');
}

/** What the user wants in every turn. */
function standingUtilities({ eligible }: UtilityTurnState): string[] {
  // `flatMap` takes a bare string as one paragraph and an empty array as none.
  return [...eligible.values()].flatMap(({ utility }) => {
    if (utility.activation !== 'always') return [];
    // A skill's instructions stand here in full, whereas an MCP server gets only a pointer to
    // `tdl_util_init`.
    if (utility.kind === 'skill') return `Skill "${utility.name}":\n${utility.config.instructions}`;
    if (utility.kind !== 'mcp') return [];
    return `The server "${utility.name}" is ready as utility \`${utility.id}\`; \`tdl_util_init\` lists its operations. ${utility.description}`.trim();
  });
}
