export const SKILL_MARKET_LISTINGS = ['popular', 'trending', 'hot'] as const;
export type SkillMarketListing = (typeof SKILL_MARKET_LISTINGS)[number];

export interface SkillMarketEntry {
  /** The source, `/` and the skill id. */
  id: string;
  source: string;
  skillId: string;
  name: string;
  installs: number;
  weeklyInstalls?: number[];
  installsYesterday?: number;
  change?: number;
  isOfficial?: true;
}

export interface SkillAudit {
  name: string;
  status: 'pass' | 'warn' | 'fail';
}

export interface SkillMarketDetail extends SkillMarketEntry {
  description: string;
  repositoryUrl: string | null;
  githubStars: number | null;
  firstSeen: string | null;
  audits: SkillAudit[];
  /** Empty when the source shows none. */
  skillMarkdown: string;
  /** Why the source could not be read, where that failed. */
  unread?: string;
}

/** `tdl` keeps a skill in the registry; `native` lays its folder where harnesses read it. */
export const SKILL_MANAGERS = ['tdl', 'native'] as const;
export type SkillManager = (typeof SKILL_MANAGERS)[number];

export const SKILL_INSTALL_SCOPES = ['global', 'projects', 'harnesses'] as const;

export interface SkillInstallRequest {
  source: string;
  skillId: string;
  manager: SkillManager;
  scope: (typeof SKILL_INSTALL_SCOPES)[number];
  projectIds: string[];
  harnessIds: string[];
}

export interface SkillInstallOutcome {
  /** For the reader. */
  summary: string;
  /** The folders with what the person had changed and the install replaced. */
  kept: string[];
}

export const SKILL_PLACEMENTS = ['global', 'project', 'harness'] as const;
export type SkillPlacement = (typeof SKILL_PLACEMENTS)[number];

/** What a request names the place of a copy. */
export const INSTALL_SCOPES = {
  global: 'global',
  project: 'projects',
  harness: 'harnesses',
} as const satisfies Record<SkillPlacement, SkillInstallRequest['scope']>;

export interface SkillLocation {
  skillId: string;
  manager: SkillManager;
  scope: SkillPlacement;
  projectId?: string;
  harnessId?: string;
  label: string;
  /** The folder that holds a native copy's folder; empty for the registry. */
  path: string;
  folderName?: string;
  /** The publisher, where that is known. */
  source?: string;
}

export interface SkillUninstallOutcome {
  registryEntries: number;
  nativeScopes: number;
}

export interface SkillUpdateResult {
  id: string;
  skillId: string;
  source: string;
  manager: SkillManager;
  scope: SkillPlacement;
  projectId?: string;
  /** `changed`: by the person, so it was left alone. */
  outcome: 'updated' | 'current' | 'changed' | 'untracked' | 'failed';
  detail?: string;
}

export interface SkillUpdateStatus {
  running: boolean;
  /** The number of copies that are kept current. */
  tracked: number;
  lastCheckedAt: number | null;
  lastFinishedAt: number | null;
  updated: number;
  results: SkillUpdateResult[];
  error?: string;
}
