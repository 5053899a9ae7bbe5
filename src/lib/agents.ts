import { OPENCODE_COMMAND, OPENCODE_COMMAND_ALIASES, OPENCODE_HARNESS_ID } from './opencode-version.ts';
import type { HarnessBehavior } from './types/harness.ts';
import type { ApiStyle } from './types/providers/base-url-provider.ts';
import type { LoginMode } from './types/providers/provider-account.ts';

/** What every side knows of a coding agent. What only the main process needs lies in its folder, `src/main/drivers/<id>`. */
export interface Agent {
  /** Accounts and threads are stored under it. */
  id: string;
  name: string;
  command: string;
  commandAliases?: readonly string[];
  behaviors?: readonly HarnessBehavior[];
  /** The user can give it providers by their address. */
  supportsCustomProviders?: true;
  /** The only form of API that it speaks; otherwise it speaks all. */
  apiStyle?: ApiStyle;
  /** It keeps the user's providers in a file of its own. */
  hasProviderFile?: true;
  /** The app runs its sign-ins itself; the others have a command for it. */
  signsInHere?: true;
  /** A second way in. */
  otherSignIn?: { label: string; mode: LoginMode };
  /** The user's own skills that it reads by itself. `~/` stands for the home folder. */
  skills?: string;
  /** It remembers what it had written of an answer when it is stopped, though not when it fails or is killed. */
  keepsUnfinishedAnswers?: true;
  /** It finds a skill that a message names by itself. */
  findsSkills?: true;
  /**
   * It starts programs that a project's files name, which its folder lists in `program-files.ts`; its driver asks
   * `ProjectPrograms.mayLoad` before every process in a project. `always` when it has no way to leave them out.
   */
  projectPrograms?: 'when allowed' | 'always';
  /** The user sets how many questions it may put at once. */
  capsQuestions?: true;
  /** Small jobs, such as titles, go to a free model of the thread's provider unless the user has chosen another. */
  usesFreeModels?: true;
  /** It asks by itself before a command of its uses a protected file, and the user can switch that off. */
  guardsSecretFiles?: true;
  /** What its tools edit becomes a new file in the place of the old one. */
  replacesFiles?: true;
  /** It has no way to ask for the user's permission: what would need it is refused, or left to its own sandbox. */
  asksNoPermission?: 'refused' | 'sandboxed';
  /** It keeps what it writes inside the folders that it is given. */
  confinesWrites?: true;
  /** What it does on the user's other machines. `usual` is set up there unless the user says otherwise. */
  elsewhere?: 'usual' | 'works' | 'installed';
  /** It asks for the user's permission there, too. */
  asksElsewhere?: true;
}

/** Every agent but Claude Code reads it. */
export const SHARED_GLOBAL_SKILL_PATH = '~/.agents/skills';

/** For what concerns this agent alone: the app ships it, and drives it also where it works on another machine. */
export const PI_AGENT_ID = 'pi';

/** The agents that the app knows by itself, in the order people see them: a line and a folder each. */
export const AGENTS: readonly Agent[] = [
  {
    id: PI_AGENT_ID,
    name: 'TDL Pi',
    command: 'pi',
    behaviors: ['loadsAgentsMd', 'manualCompaction'],
    usesFreeModels: true,
    supportsCustomProviders: true,
    hasProviderFile: true,
    signsInHere: true,
    skills: '~/.pi/agent/skills',
    guardsSecretFiles: true,
    projectPrograms: 'when allowed',
    elsewhere: 'usual',
    asksElsewhere: true,
  },
  {
    id: OPENCODE_HARNESS_ID,
    name: 'OpenCode',
    command: OPENCODE_COMMAND,
    commandAliases: OPENCODE_COMMAND_ALIASES,
    behaviors: ['loadsAgentsMd', 'manualCompaction', 'multipleAccounts'],
    usesFreeModels: true,
    supportsCustomProviders: true,
    hasProviderFile: true,
    skills: '~/.config/opencode/skills',
    keepsUnfinishedAnswers: true,
    findsSkills: true,
    confinesWrites: true,
    projectPrograms: 'when allowed',
    elsewhere: 'usual',
  },
  {
    id: 'codex',
    name: 'Codex CLI',
    command: 'codex',
    behaviors: ['loadsAgentsMd', 'manualCompaction'],
    supportsCustomProviders: true,
    apiStyle: 'responses',
    otherSignIn: { label: 'Sign in with a code on another device', mode: 'device' },
    skills: '~/.codex/skills',
    capsQuestions: true,
    projectPrograms: 'when allowed',
    elsewhere: 'usual',
  },
  {
    id: 'claude-code',
    name: 'Claude Code',
    command: 'claude',
    behaviors: ['loadsAgentsMd', 'manualCompaction'],
    supportsCustomProviders: true,
    apiStyle: 'anthropic',
    otherSignIn: { label: 'Sign in with an API account', mode: 'console' },
    skills: '~/.claude/skills',
    findsSkills: true,
    replacesFiles: true,
    projectPrograms: 'when allowed',
    elsewhere: 'usual',
    asksElsewhere: true,
  },
  {
    id: 'cline',
    name: 'Cline',
    command: 'cline',
    asksNoPermission: 'refused',
    usesFreeModels: true,
    behaviors: ['loadsAgentsMd'],
    supportsCustomProviders: true,
    apiStyle: 'chat',
    skills: SHARED_GLOBAL_SKILL_PATH,
    projectPrograms: 'always',
    elsewhere: 'works',
  },
  {
    id: 'antigravity',
    name: 'Antigravity',
    command: 'agy',
    asksNoPermission: 'sandboxed',
    behaviors: ['loadsAgentsMd'],
    skills: '~/.gemini/antigravity/skills',
    elsewhere: 'installed',
  },
  {
    id: 'muse',
    name: 'Zado Code',
    command: 'muse',
    behaviors: ['loadsAgentsMd', 'manualCompaction'],
    elsewhere: 'works',
  },
];

/** The agent of a thread that names none. */
export const DEFAULT_AGENT_ID = PI_AGENT_ID;

/** The known agent that an added one runs or wraps: `opencode acp`, `npx claude-agent-acp`. It takes programs from the same files. */
export function agentBehind(command: readonly string[]): Agent | undefined {
  const names = new Set(command.flatMap((word) => (word.split(/[\\/]/).at(-1) ?? '').split(/[^a-z0-9]+/i)));
  return AGENTS.find(({ command: name, projectPrograms }) => projectPrograms && names.has(name));
}

/** Undefined for an agent that the user added. */
export function findAgent(id: string): Agent | undefined {
  return AGENTS.find((agent) => agent.id === id);
}
