import { randomUUID } from 'node:crypto';
import { isAbsolute, resolve } from 'node:path';
import { permissionPatterns } from '../../../lib/conversation/agent-questions.ts';
import { APP_REFUSALS } from '../../../lib/conversation/app-refusals.ts';
import { GATEWAY_TRANSPORT_NAME } from '../../../lib/gateway/bridge.ts';
import type { PermissionRequest } from '../../../lib/types/agent-event.ts';
import type { RefusedCommand } from '../../../lib/types/permission.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { deletesByPatch } from '../../checkpoints/patch-paths.ts';
import { addressesGivenBy } from '../permissions/git-repository.ts';
import { PermissionPolicy } from '../permissions/permission-policy.ts';
import { clineCommands, clinePaths } from './cline-tool-input.ts';

export interface ClineDecision {
  approved: boolean;
  reason?: string;
}

/** What a turn may do. Nobody is asked: what would need the user's leave is refused. */
export interface ClineToolReview {
  /** Matches the names of the tools that the model is told of. */
  offered: RegExp;
  decide(tool: string, input: UnknownRecord): ClineDecision;
}

const READ_ONLY = `${APP_REFUSALS.readOnly.told}.`;
const WEB_ONLY = `${APP_REFUSALS.noFileSystem.told}, but it cannot access other local files or run local commands.`;

/** They ask the user by themselves. */
const GATEWAY_TOOLS = `${GATEWAY_TRANSPORT_NAME}__tdl_\\w+`;
const WEB_TOOLS = 'fetch_web_content|web_search|websearch|webfetch|ask_question|submit_and_exit';
/** The calls of a sub-agent run unasked whenever their review fails, so there are none. */
const SUB_AGENT_TOOLS = 'spawn_agent|ux_verifier|team_\\w+|subagent_\\w+';
/** Its own, and those of tool servers. Any other may be an agent that a file of the project describes. */
const KNOWN_TOOLS = new RegExp(
  `^(?:read_files|search_codebase|run_commands|editor|apply_patch|skills|${WEB_TOOLS}|.+__.+)$`,
);
const FILE_TOOLS = new Set(['read_files', 'editor', 'apply_patch']);
const PERMISSIONS: readonly (readonly [words: RegExp, permission: string])[] = [
  [/command|terminal|bash|shell/, 'bash'],
  [/delete/, 'delete'],
  [/write|edit|create|apply|rename|move|filesystem|file-change/, 'write'],
  [/read|list|search|grep|context/, 'read'],
  [/fetch|web|http|request/, 'network'],
  [/mcp|tool/, 'mcp'],
];

export function clineToolPermission(tool: string): string {
  const name = tool.toLowerCase();
  return PERMISSIONS.find(([words]) => words.test(name))?.[1] ?? (name.replace(/[^a-z0-9_-]+/g, '-') || 'tool');
}

/** The conversation's `judge` knows what the user has refused to its other agents. */
export function reviewByPolicy(
  projectPath: string,
  readOnly: boolean,
  judge?: (request: PermissionRequest) => boolean,
): ClineToolReview {
  // Nobody can say yes later to what was refused.
  const refused: RefusedCommand[] = [];
  const addresses = new Map<string, string>();
  const policy = new PermissionPolicy({ projectRoot: projectPath, mode: 'auto_review', refused, addresses });
  return {
    offered: new RegExp(`^(?!(?:${SUB_AGENT_TOOLS})$)`),
    decide(tool, input) {
      const deletes = tool === 'apply_patch' && deletesByPatch(String(input['input']));
      const permission = deletes ? 'delete' : clineToolPermission(tool);
      if (readOnly && permission !== 'read') return { approved: false, reason: READ_ONLY };
      if (new RegExp(`^${GATEWAY_TOOLS}$`).test(tool)) return { approved: true };
      const commands = clineCommands(input);
      const files = clinePaths(tool, input);
      const paths = [...permissionPatterns(input).filter((pattern) => !commands.includes(pattern)), ...files];
      // Cline takes more forms of input than are read here.
      const subjects = tool === 'run_commands' ? commands : FILE_TOOLS.has(tool) ? files : undefined;
      const isRead = KNOWN_TOOLS.test(tool) && subjects?.length !== 0;
      const verdict = policy.evaluate({
        permission,
        paths,
        commands,
        ...(!isRead && { unclassifiedTool: tool }),
      });
      const tells = { sessionId: '', permission: 'bash', patterns: commands, metadata: { tool: 'bash' } };
      const isRefused = verdict.approved && commands.length > 0 && judge?.({ id: randomUUID(), ...tells }) === false;
      const { approved, reason } = isRefused ? { approved: false, reason: 'The user has to allow this.' } : verdict;
      if (!approved) refused.push(...commands.map((command) => ({ command, by: 'app' as const })));
      for (const [name, address] of commands.flatMap(addressesGivenBy)) addresses.set(name, address);
      return { approved, reason: approved ? reason : `${APP_REFUSALS.noWayToAsk.told}. ${reason}` };
    },
  };
}

/** For a chat without the file system, and without `mayBrowse` for a small job. */
export function reviewWebOnly(attachedPaths: readonly string[], mayBrowse: boolean): ClineToolReview {
  const attached = new Set(attachedPaths.map((path) => resolve(path)));
  const names = [...(mayBrowse ? [WEB_TOOLS, GATEWAY_TOOLS] : []), ...(attached.size > 0 ? ['read_files'] : [])];
  const offered = new RegExp(`^(?:${names.join('|')})$`);
  return {
    offered,
    decide(tool, input) {
      const paths = clinePaths(tool, input);
      const isAttached = paths.length > 0 && paths.every((path) => isAbsolute(path) && attached.has(resolve(path)));
      return offered.test(tool) && (tool !== 'read_files' || isAttached)
        ? { approved: true }
        : { approved: false, reason: WEB_ONLY };
    },
  };
}
