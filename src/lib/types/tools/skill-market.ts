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

export const SKILL_PLACEMENTS = ['global', 'project', 'harness'] as const;
export type SkillPlacement = (typeof SKILL_PLACEMENTS)[number];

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
  outcome: 'updated' | 'current' | 'untracked' | 'failed';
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
