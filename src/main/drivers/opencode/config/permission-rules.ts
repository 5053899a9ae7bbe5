import type { TurnSendOptions } from '../../../../lib/types/driver.ts';
import { textOf } from '../../../../lib/wire-readers.ts';
import { recordsIn } from '../wire.ts';
import {
  LEAN_AGENTS,
  type LeanAgent,
  type PermissionAction,
  type PermissionMap,
  READ_ONLY_AGENT,
} from './lean-agents.ts';

// Left to itself OpenCode runs nearly every tool unasked. The app has it ask for each call instead, so that the
// permission policy judges them; what OpenCode's own rules deny stays denied.

/** Of several rules that match a call, the last holds. */
export interface PermissionRule {
  tool: string;
  pattern: string;
  action: PermissionAction;
}

/** Matches every tool as `*` does, without taking the place of what the user wrote under that key. */
export const EVERY_TOOL = '**';

/** It tells of browser tools that work only in OpenCode's own desktop app. */
export const BROWSER_SKILL = 'browser';

/** What a list of allowed tools can leave out, and the names by which it allows each. */
const LISTED_TOOLS: Readonly<Record<string, readonly string[]>> = {
  read: ['read'],
  edit: ['edit', 'write'],
  glob: ['glob'],
  grep: ['grep'],
  bash: ['bash'],
  task: ['task'],
  webfetch: ['webfetch'],
  websearch: ['websearch'],
  lsp: ['lsp'],
};
const V2_NAMES: Readonly<Record<string, string>> = { bash: 'shell', task: 'subagent' };

type TurnAccess = Pick<TurnSendOptions, 'agent' | 'readOnly' | 'allowedTools'>;

/** Undefined for OpenCode's own default. */
export function agentOf({ agent, readOnly }: TurnAccess): string | undefined {
  return agent ?? (readOnly ? READ_ONLY_AGENT : undefined);
}

/** What the turn goes without, whatever its agent may do. */
export function withheldTools({ readOnly, allowedTools }: TurnAccess): string[] {
  if (allowedTools?.length === 0) return ['*'];
  const unlisted = Object.entries(LISTED_TOOLS).flatMap(([tool, names]) =>
    !allowedTools || names.some((name) => allowedTools.includes(name)) ? [] : [tool],
  );
  return [...new Set([...unlisted, ...(readOnly ? ['edit', 'bash', 'task'] : [])])];
}

export function isWithheld(access: TurnAccess, permission: string): boolean {
  return withheldTools(access).some((tool) => tool === '*' || tool === permission || V2_NAMES[tool] === permission);
}

/** As a server of the app runs the agent: it asks where it would allow, and has the tool servers of the turn. */
export function askingPermissions({ permission }: LeanAgent, toolServers: readonly string[]): PermissionMap {
  const asking = (action: PermissionAction) => (action === 'allow' ? 'ask' : action);
  const entries = Object.entries(permission).map(([tool, value]) => {
    if (typeof value === 'string') return [tool, tool === 'question' ? value : asking(value)];
    return [tool, Object.fromEntries(Object.entries(value).map(([pattern, action]) => [pattern, asking(action)]))];
  });
  return Object.fromEntries([...entries, ...toolServers.map((server) => [`${server}_*`, 'ask'])]);
}

function rulesIn(permissions: PermissionMap): PermissionRule[] {
  return Object.entries(permissions).flatMap(([tool, value]) =>
    Object.entries(typeof value === 'string' ? { '*': value } : value).map(([pattern, action]) => ({
      tool,
      pattern,
      action,
    })),
  );
}

export function v2Rules(permissions: PermissionMap): { action: string; resource: string; effect: PermissionAction }[] {
  return rulesIn(permissions).map(({ tool, pattern, action }) => ({
    action: V2_NAMES[tool] ?? tool,
    resource: pattern,
    effect: action,
  }));
}

/**
 * What a command may use in the first generation, whose commands can name an agent with more rights than the turn's.
 * Tool servers follow the rules of the agent. Empty when nothing is withheld.
 */
export function commandRules(access: TurnAccess): { permission: string; pattern: string; action: PermissionAction }[] {
  const lean = LEAN_AGENTS.find(({ name }) => name === agentOf(access));
  const { '*': _others, ...named } = lean ? askingPermissions(lean, []) : {};
  const withheld = Object.fromEntries(withheldTools(access).map((tool) => [tool, 'deny' as const]));
  return rulesIn({ ...named, ...withheld }).map(({ tool, ...rule }) => ({ permission: tool, ...rule }));
}

/** The rules of a session beat those of its agent, so a lean agent's are said once more. */
export function buildOpenCodeV2PermissionRuleset(
  access: TurnAccess,
  toolServers: readonly string[],
): ReturnType<typeof v2Rules> {
  const lean = LEAN_AGENTS.find(({ name }) => name === agentOf(access));
  const ordinary: PermissionMap = {
    '*': 'ask',
    question: 'allow',
    browser: 'deny',
    skill: { [BROWSER_SKILL]: 'deny' },
  };
  return [
    ...v2Rules(lean ? askingPermissions(lean, toolServers) : ordinary),
    ...v2Rules(Object.fromEntries(withheldTools(access).map((tool) => [tool, 'deny']))),
  ];
}

/** As a server lists them, under the names that its generation gives the three fields. */
export function readRules(listed: unknown, ...keys: [tool: string, pattern: string, action: string]): PermissionRule[] {
  return recordsIn(listed).map((rule) => {
    const [tool = '', pattern = '*', action] = keys.map((key) => textOf(rule, key));
    return { tool, pattern, action: action === 'allow' || action === 'deny' ? action : 'ask' };
  });
}

export function isDenied(rules: readonly PermissionRule[], tool: string, patterns: readonly string[]): boolean {
  return patterns.some(
    (value) => rules.findLast((rule) => matches(rule.tool, tool) && matches(rule.pattern, value))?.action === 'deny',
  );
}

/** OpenCode's wildcards; `rm *` also stands for `rm` alone. */
function matches(pattern: string, value: string): boolean {
  const source = (text: string) =>
    Array.from(text.replaceAll('\\', '/'), (each) =>
      each === '*' ? '.*' : each === '?' ? '.' : RegExp.escape(each),
    ).join('');
  const whole = pattern.endsWith(' *') ? `${source(pattern.slice(0, -2))}(?: .*)?` : source(pattern);
  return new RegExp(`^${whole}$`, 's').test(value.replaceAll('\\', '/'));
}
