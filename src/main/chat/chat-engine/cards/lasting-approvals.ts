import { resolve } from 'node:path';
import { BROWSER_ACTION_PERMISSION } from '../../../../lib/types/browser/browser-agent.ts';
import type { PermissionRequest } from '../../../../lib/types/agent-event.ts';
import type { PendingPermission } from '../../../../lib/types/pending-permission.ts';
import {
  type PermissionDecision,
  type PermissionPolicySummary,
  type PermissionRisk,
  EMPTY_FOLDER_PERMISSION,
  PROJECT_PROGRAMS_PERMISSION,
  SERVER_TOOL_PERMISSION,
} from '../../../../lib/types/permission.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import { isRecord } from '../../../../lib/validation.ts';
import { canonicalPath } from '../../../base/contained-path.ts';
import { policyRequestOf } from '../../../drivers/permissions/policy-request.ts';
import { JsonStore, type JsonStoreStorage } from '../../../storage/json-store.ts';

/** What a harness may ask for beside the command or the files, by the names that harnesses give it. */
const FURTHER_RIGHTS = [
  'cwd',
  'workdir',
  'additionalPermissions',
  'networkApprovalContext',
  'permissions',
  'grantRoot',
  'dangerouslyDisableSandbox',
];
/** What an agent says beside a command, and what changes from call to call without changing what it does. */
const REMARKS = new Set(['description', 'justification', 'reason', 'timeout', 'title']);

/** Who asks, and for what. */
type Asked = Pick<PendingPermission, 'request'> & { session: Pick<SessionRecord, 'projectPath'> };

/** What "Allow always" covers, as the end of a sentence; nothing where an action can only be allowed once. */
function lastingCover(request: PermissionRequest, risk: PermissionRisk): string | undefined {
  if (risk === 'critical') return undefined;
  switch (request.permission) {
    case PROJECT_PROGRAMS_PERMISSION:
      return request.metadata['areOfGit'] === true ? 'for this project' : 'until the files change';
    case SERVER_TOOL_PERMISSION:
      return 'for this tool, in this conversation';
    case BROWSER_ACTION_PERMISSION:
    case EMPTY_FOLDER_PERMISSION:
      return undefined;
    default:
      return policyRequestOf(request).unclassifiedTool === undefined
        ? 'for exactly this, in this conversation'
        : undefined;
  }
}

/** What a card says of the decision that raised it. */
export function policySummary(
  request: PermissionRequest,
  { risk, reason, scope, goesOn }: Pick<PermissionDecision, 'risk' | 'reason' | 'scope' | 'goesOn'>,
): PermissionPolicySummary {
  const always = lastingCover(request, risk);
  return { risk, reason, scope, ...(always && { always }), ...(goesOn && { goesOn }) };
}

/** What the user allowed for good, by conversation. No harness keeps such a rule itself, so it means the same for all. */
export class LastingApprovals {
  readonly #store: JsonStore<Record<string, unknown>>;

  constructor(storage: JsonStoreStorage) {
    this.#store = new JsonStore(storage, {
      path: 'lasting-approvals.json',
      parse: (value) => (isRecord(value) ? value : {}),
      empty: () => ({}),
      damaged: 'aside',
    });
  }

  async covers(conversationId: string, asked: Asked): Promise<boolean> {
    const key = await approvalKey(asked);
    return key !== undefined && keysIn(await this.#store.read(), conversationId).includes(key);
  }

  async add(conversationId: string, asked: Asked): Promise<void> {
    const key = await approvalKey(asked);
    if (key === undefined) return;
    await this.#store.update((all) => {
      const keys = keysIn(all, conversationId);
      return keys.includes(key) ? undefined : { ...all, [conversationId]: [...keys, key] };
    });
  }

  async forget(conversationId: string): Promise<void> {
    await this.#store.update(({ [conversationId]: gone, ...others }) => (gone === undefined ? undefined : others));
  }
}

/**
 * Equal for requests whose cards name the same, in the same folder. None for what a project's own files name: a record of the
 * project holds that. None for a file that can't be told for certain either.
 */
async function approvalKey({ request, session: { projectPath } }: Asked): Promise<string | undefined> {
  const { permission, metadata } = request;
  if (permission === PROJECT_PROGRAMS_PERMISSION) return undefined;
  const { tool, kind, serverId } = metadata;
  if (permission === SERVER_TOOL_PERMISSION) return JSON.stringify([permission, serverId, tool]);
  const { commands = [], paths = [] } = policyRequestOf(request);
  // A folder on the way may have become a link to another place.
  const files = await Promise.all(paths.map((path) => canonicalPath(resolve(projectPath, path)))).catch(
    () => undefined,
  );
  if (!files) return undefined;
  const namesFilesAlone = commands.length === 0 && paths.length > 0;
  const input = isRecord(metadata['input']) ? metadata['input'] : commands.length + paths.length > 0 ? {} : metadata;
  const details = Object.entries(input).filter(([name]) =>
    namesFilesAlone ? FURTHER_RIGHTS.includes(name) : !REMARKS.has(name),
  );
  const rights = FURTHER_RIGHTS.map((name) => metadata[name]);
  return JSON.stringify([permission, tool, kind, projectPath, commands, files, rights, details]);
}

function keysIn(all: Readonly<Record<string, unknown>>, conversationId: string): unknown[] {
  const keys = all[conversationId];
  return Array.isArray(keys) ? keys : [];
}
