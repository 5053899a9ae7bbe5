import { existsSync } from 'node:fs';
import { resolve } from 'node:path';
import { APP_REFUSALS } from '../../../../lib/conversation/app-refusals.ts';
import { tempWorkspaceReferences, tempWorkspaceRefusal } from '../../../../lib/temp-workspace.ts';
import {
  isQuestionToolName,
  normalizedToolName,
  normalizeInteractionName,
} from '../../../../lib/conversation/tool-names.ts';
import type { PermissionRequest } from '../../../../lib/types/agent-event.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import { isRecord } from '../../../../lib/validation.ts';
import type { UnknownRecord } from '../../../../lib/validation.ts';
import { isInside } from '../../../base/contained-path.ts';
import { lostLettersReason } from '../../../drivers/lost-letters.ts';
import { HARMLESS_TOOLS, policyRequestOf } from '../../../drivers/permissions/policy-request.ts';
import { isSavedSinceRead } from '../changes/turn-watch.ts';

/**
 * What an agent hears that wants to work in the system's folder for temporary files. The conversation's own folders may lie
 * there too, and so may what the user named.
 */
export function tempFolderRefusal(request: PermissionRequest, ownFolders: readonly string[]): string | undefined {
  const { commands = [], paths = [] } = policyRequestOf(request);
  const references = tempWorkspaceReferences(
    [...commands, ...paths].map((text) => ownFolders.reduce((rest, folder) => rest.replaceAll(folder, '.'), text)),
  );
  return references.length === 0 ? undefined : tempWorkspaceRefusal(references, '.tdl/tmp');
}

/** What an agent hears that would make its project's folder anew, with one file in it, where that was before. */
export function missingFolderRefusal(request: PermissionRequest, projectPath: string): string | undefined {
  const { paths = [] } = policyRequestOf(request);
  if (!paths.some((path) => isInside(projectPath, resolve(projectPath, path))) || existsSync(projectPath))
    return undefined;
  return `${APP_REFUSALS.missingFolder.told} ${projectPath}. Write nothing there. End your turn and say what is left to do.`;
}

/** What an agent hears that would write a text anew with marks in place of the letters that it could not read. */
export async function lostLettersRefusal(request: PermissionRequest, projectPath: string): Promise<string | undefined> {
  if (!JSON.stringify(request.metadata).includes('\uFFFD')) return undefined;
  const { paths = [] } = policyRequestOf(request);
  const reasons = await Promise.all(paths.map((path) => lostLettersReason(resolve(projectPath, path))));
  return reasons.find(Boolean);
}

/** What an agent hears that would write a file whole, without what somebody has saved there since it was read. */
export function savedSinceRefusal(request: PermissionRequest, record: SessionRecord): string | undefined {
  const { input } = request.metadata;
  // A tool that changes a part of a file leaves the rest as it stands.
  if (!isRecord(input) || typeof input['content'] !== 'string') return undefined;
  const { paths = [] } = policyRequestOf(request);
  return paths.some((path) => isSavedSinceRead(record, path))
    ? `${APP_REFUSALS.savedSince.told}. Read it again, and keep what they wrote.`
    : undefined;
}

/** What the agent of a session hears that may write into its own folders alone. */
export function confinementRefusal(
  request: PermissionRequest,
  projectPath: string,
  folders: readonly string[],
): string | undefined {
  const { paths = [], commands = [], unclassifiedTool } = policyRequestOf(request);
  const { permission, metadata } = request;
  const tool = normalizedToolName(typeof metadata['tool'] === 'string' ? metadata['tool'] : permission);
  if (unclassifiedTool === undefined && (HARMLESS_TOOLS.test(tool) || isQuestionToolName(tool))) return undefined;
  const isOwn = (path: string) => folders.some((folder) => isInside(folder, resolve(projectPath, path)));
  if (unclassifiedTool === undefined && commands.length === 0 && paths.length > 0 && paths.every(isOwn))
    return undefined;
  return `${APP_REFUSALS.ownFolders.told} ${folders.join(' and ')}.`;
}

/** The app's own tool that a harness's general tool for servers would call. The agent writes this input. */
export function appGatewayToolCall({ input }: UnknownRecord): string | undefined {
  if (!isRecord(input)) return undefined;
  const { toolName, providerIdentifier } = input;
  const ownServer = providerIdentifier === undefined || providerIdentifier === 'utilities';
  return typeof toolName === 'string' && toolName.startsWith('tdl_') && ownServer ? toolName : undefined;
}

/** The general tools by which harnesses call the tools of any server. */
const SERVER_CALL_TOOLS = /^(?:call|use|run)?mcp(?:tool)?(?:call)?$/;

/** How harnesses name a tool of the gateway's server. */
const GATEWAY_TOOL = /^(?:(?:mcp_+)?utilities_+(\w+)|(\w+) \(utilities MCP Server\))$/;

/** Such a tool asks by itself. No other call passes by naming one in its input: not a command, and not another server's tool. */
export function isGatewayRequest(
  { permission, metadata }: PermissionRequest,
  gatewayTools: ReadonlySet<string>,
): boolean {
  // A category may be no more than the first word of a title, so the whole title must be the tool's name.
  const named = typeof metadata['title'] === 'string' ? metadata['title'] : permission;
  const own = GATEWAY_TOOL.exec(named)?.slice(1).find(Boolean);
  if (own !== undefined && named.startsWith(permission)) return gatewayTools.has(own);
  const tool = appGatewayToolCall(metadata);
  return tool !== undefined && gatewayTools.has(tool) && SERVER_CALL_TOOLS.test(normalizeInteractionName(permission));
}
