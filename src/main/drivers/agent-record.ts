import type { McpFileFormat } from '../../lib/types/tools/capability.ts';
import type { DriverClass } from './driver-table.ts';
import type { Command, Installation, UpdateSource } from './installation.ts';
import type { SignIn } from './sign-in.ts';

/** What the main process knows of an agent beyond its line in `src/lib/agents.ts`. */
export interface AgentRecord {
  /** Its code is loaded when somebody wants it. */
  driver(): Promise<DriverClass>;
  readonly signIn?: SignIn;
  installation?: Installation;
  update?: AgentUpdate;
  accounts?: AccountFolders;
  capabilities?: Partial<CapabilityFiles>;
  /** It starts with a configuration of the app's own in place of the user's servers. */
  loadsAppServersOnly?: true;
  openUsage?: OpenUsageIds;
  /** A session stays loaded in the instance that ran it last, which must let go of it first. */
  holdsSessions?: true;
  /** The provider whose models change their windows while the app runs. */
  changesWindowsOf?: string;
  /** What it tells of its commands leaves its skills out. */
  commandsLackSkills?: true;
  /** Its sandbox opens the whole project, and it asks before no write within. */
  writesUnasked?: true;
  /** Its own agent that writes the report of a Brainstorm. */
  brainstormAgent?: string;
}

/** How it is brought up to date. */
export interface AgentUpdate {
  /** By which it does so itself. */
  args: readonly string[];
  /** Its package at npm unless this says otherwise. */
  source?: UpdateSource;
  /** Where npm installed it, npm updates it; the others' own commands do so in npm's common folder. */
  byNpm?: true;
  /** Older generations never come to this one by their own command. */
  reinstall?: { below: number; command: Command };
}

/** How it is run with the credentials of an account that the app keeps. */
export interface AccountFolders {
  /** The variables that point it at them. */
  environment(folder: string): Record<string, string>;
  /** What its driver does with these. */
  driver?: 'turns' | 'turns and models';
  prepare?(folder: string, platform: NodeJS.Platform): Promise<void>;
}

/** Where a harness keeps its own servers and skills; `global…` is relative to the home folder, `project…` to a project. */
export interface CapabilityFiles {
  globalConfigPaths: readonly string[];
  projectConfigPaths: readonly string[];
  mcpFormat: McpFileFormat;
  /** Never the shared folder: the harness would claim every shared skill. */
  globalSkillDirs: readonly string[];
  /** Two levels deep: the project is found by going up from a skill. */
  projectSkillDirs: readonly string[];
  /** It reads a shared skill only where one of its own folders links to it. */
  ignoresSharedLayer?: true;
  /** It passes over a skill whose front matter lacks this. */
  skillsNeed?: 'name' | 'description';
}

/** What OpenUsage calls the quotas behind it. */
export interface OpenUsageIds {
  /** The plan that it runs on. */
  plan?: string;
  /** Where the two call a provider differently. */
  providers?: Readonly<Record<string, string>>;
}
