// Agents for turns that need few tools. OpenCode leaves the descriptions of denied tools out of each request.

export type PermissionAction = 'allow' | 'ask' | 'deny';
/** By tool, then by pattern; the last entry that matches holds. */
export type PermissionMap = Record<string, PermissionAction | Record<string, PermissionAction>>;

export interface LeanAgent {
  name: string;
  description: string;
  mode: 'primary';
  permission: PermissionMap;
}

const PERMISSION_KEYS = [
  '*',
  'read',
  'edit',
  'glob',
  'grep',
  'list',
  'bash',
  'task',
  'webfetch',
  'websearch',
  'lsp',
  'skill',
  'todowrite',
  'external_directory',
  'question',
];
const RESEARCH = ['read', 'glob', 'grep', 'list', 'webfetch', 'websearch', 'question'];
const CHAT = [...RESEARCH, 'edit', 'bash', 'skill'];

/** The agent of a turn that may only read and names none. */
export const READ_ONLY_AGENT = 'tdl-eph';

export const LEAN_AGENTS: readonly LeanAgent[] = [
  agent('tdl-chat', 'Talks, and works in the folder of the chat.', CHAT),
  agent('tdl-chat-fs', 'Reads, searches and researches; changes nothing.', RESEARCH),
  agent('tdl-assistant', 'Does a whole job inside its own folder.', [...CHAT, 'todowrite']),
  agent(READ_ONLY_AGENT, 'Answers a question on the side; changes nothing.', RESEARCH),
  agent('tdl-img-desc', 'Describes an image.', ['read']),
  agent('tdl-pr-compose', 'Writes a pull request from what it is given.', []),
  agent('tdl-utility-setup', 'Researches a utility and sets it up.', RESEARCH, {
    bash: { '*': 'deny', 'curl *': 'allow' },
  }),
  agent('tdl-brainstorm', "Researches an idea and writes its feature's versions and prototypes.", RESEARCH, {
    edit: { '*': 'deny', '.tdl/specs/*/versions/**': 'allow', '.tdl/specs/*/prototypes/**': 'allow' },
  }),
];

function agent(name: string, description: string, allowed: readonly string[], patterns: PermissionMap = {}): LeanAgent {
  const entries = PERMISSION_KEYS.map((key) => [key, patterns[key] ?? (allowed.includes(key) ? 'allow' : 'deny')]);
  return { name, description, mode: 'primary', permission: Object.fromEntries(entries) };
}
