import type { PermissionLevel } from '../permission-level.ts';

export type PermissionRisk = 'critical' | 'high' | 'medium' | 'low';

/** What a decision covers. */
export interface PermissionScope {
  projectRoot: string;
  /** Absolute paths. */
  paths: string[];
}

/** One request for the permission policy to judge. */
export interface PolicyRequest {
  /** The name the harness gives the guarded operation. */
  permission: string;
  path?: string;
  paths?: string[];
  commands?: string[];
  /** A tool whose effect cannot be verified as read-only. */
  unclassifiedTool?: string;
}

/** A command that did not run: the user said no, their time to answer ran out, or nobody could be asked. */
export interface RefusedCommand {
  command: string;
  by: 'user' | 'time' | 'app';
}

/** What the permission policy of one turn is built from. */
export interface PermissionPolicyOptions {
  /** Relative paths start here. */
  projectRoot: string;
  mode: PermissionLevel;
  /** Whether what passes runs at once on this machine: only then is nothing there where none is found. */
  runsHere?: boolean;
  /** How long an answer to a card counts. */
  approvalTtlMs?: number;
  /** Globs of protected files beside the default ones. */
  protectedPathPatterns?: readonly string[];
  /** Files and folders the user attached or supplied. */
  allowedPaths?: readonly string[];
  /** Folders for disposable work. */
  scratchPaths?: readonly string[];
  /** Exactly the files and folders this session made. */
  agentCreatedPaths?: Iterable<string>;
  /** Whether no undo of the running turn brings back what lies at this path of the project, should it change or a new file take its place. */
  isLostWithoutUndo?: (path: string, isReplaced: boolean) => boolean;
  /** Hears of each file whose place a new one would take by a command. */
  onReplaced?: (path: string) => void;
  /** Of this conversation. */
  refused?: readonly RefusedCommand[];
  /** The addresses that the agent has given the project's repository, by the names of the remotes. */
  addresses?: ReadonlyMap<string, string>;
  /** What commands of the running turn have moved into the project from where no undo reaches. The policy adds to it. */
  brought?: Set<string>;
  turnBegan?: number;
  /** Folders the session owns outright. */
  workspaceRoots?: readonly string[];
  /** Only attached files may be read without asking. */
  restrictToAllowed?: boolean;
  sensitiveFileProtectionEnabled?: boolean;
  /** The harness has already asked for the files that a command names, by its own shorter list. */
  guardsSecretFiles?: boolean;
  now?: () => number;
  /** The file system by default. */
  files?: PolicyFiles;
}

/** What the policy must know of files to tell what a command reaches. */
export interface PolicyFiles {
  /** The path behind links and a leading "~"; nothing when there is no such file. */
  realPath(path: string): string | undefined;
  /** The text of a small file; nothing when it can't be read. */
  read(path: string): string | undefined;
  /** What a file of any size begins with, unpacked if `gzip` has packed it; nothing when it can't be read. */
  beginning(path: string): string | undefined;
  /** The names in a folder, as far as they can be read. */
  list(folder: string): readonly string[];
  /** The names of the folders in it, without links. */
  folders(folder: string): readonly string[];
  /** The names of the links in it. */
  links(folder: string): readonly string[];
  /** A link's target could lie anywhere. */
  isLink(path: string): boolean;
  /** Whether something in it lay elsewhere before that time: it is older than the folder that it lies in. */
  holdsOlder(folder: string, since: number): boolean;
  /** Whether git, run in the folder, may work in another one. */
  isGitRedirected(folder: string): boolean;
}

export type PermissionVerdict = PermissionLevel | 'ask';

export interface PermissionDecision {
  /** `ask`, or the level that approved. */
  decision: PermissionVerdict;
  /** The request may proceed without the user. */
  approved: boolean;
  /** The user is asked, and it proceeds all the same once they are gone. */
  goesOn?: true;
  reason: string;
  risk: PermissionRisk;
  scope: PermissionScope;
  /** Only a decision that asks has an expiry. */
  approval: { required: false } | { required: true; expiresAt: number };
  /** The same facts for an audit line. */
  ledger: {
    permission: string;
    risk: PermissionRisk;
    decision: PermissionVerdict;
    reason: string;
    scope: PermissionScope;
    expiresAt?: number;
  };
}

/** Raised by the app before a turn whose harness would start what the project's own files name. */
export const PROJECT_PROGRAMS_PERMISSION = 'project-programs';
/** Raised by the app before a turn in a project whose files are all gone. */
export const EMPTY_FOLDER_PERMISSION = 'empty-folder';
/** Claude Code shows its plan and waits for the word to begin. */
export const PLAN_PERMISSION = 'ExitPlanMode';
export const PLAN_QUESTION = 'Go ahead with this plan?';
/** Raised by the app before it calls a tool of a tool server for an agent. */
export const SERVER_TOOL_PERMISSION = 'server_tool';

export interface ProjectProgram {
  /** The file that names it, from the folder where the harness runs. */
  file: string;
  command: string;
  /** Where the harness would read a secret file as instructions. */
  reads?: string;
  /** A rule of the project by which this was forbidden, and which its files hold no more. */
  forbade?: string;
}

/** What a permission card says of the decision that raised it. */
export interface PermissionPolicySummary {
  risk: PermissionRisk;
  reason: string;
  scope: PermissionScope;
  /** What "Allow always" holds for; absent where the action can only be allowed once. */
  always?: string;
  /** Without an answer it is allowed, and not rejected. */
  goesOn?: true;
  /** The card's deadline; absent while the user is active. */
  expiresAt?: number;
}

export const PERMISSION_REPLIES = ['once', 'always', 'reject'] as const;
export type PermissionReply = (typeof PERMISSION_REPLIES)[number];
/** What a harness hears of it. The app remembers what was allowed for good, so no harness does. */
export type PermissionAnswer = Exclude<PermissionReply, 'always'>;
