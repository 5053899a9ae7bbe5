import { join } from 'node:path';
import type { Utility } from '../../../lib/types/utility.ts';
import { Logger } from '../../base/logger.ts';
import type { StorageEngine } from '../../storage/storage-engine.ts';
import type { MarketRegistry } from '../market-registry.ts';
import type { SkillInstallRecordStore } from './skill-install-record-store.ts';
import type { SkillMarket } from './skill-market.ts';

/** Names the publisher inside a native copy, and what was installed. */
export const MARKET_MARKER_FILE = '.tdl-market.json';

export interface SkillProject {
  id: string;
  name: string;
  path: string;
}

/** What installing, updating and removing market skills work with. */
export interface SkillContext {
  storage: Pick<StorageEngine, 'resolve'>;
  home: string;
  /** Of the `skills` program; the app's own when absent. */
  environment?: NodeJS.ProcessEnv;
  market: Pick<SkillMarket, 'loadSkillMarketDetail' | 'fetchUpstreamSkillVersion'>;
  records: SkillInstallRecordStore;
  registry: MarketRegistry;
  /** Brings the folders of scoped utilities in line with the registry. */
  reconcile(): Promise<unknown>;
  /** The projects on this machine. */
  listProjects(): SkillProject[];
  /** Fails for a project that doesn't exist. */
  resolveProjectPath(projectId: string): Promise<string>;
  /** Null when nobody is signed in. Never rejects. */
  githubToken(): Promise<string | null>;
}

export function underHome({ home }: Pick<SkillContext, 'home'>, displayPath: string): string {
  return join(home, displayPath.replace(/^~\//, ''));
}

export async function reconcileFootprint(context: SkillContext, failure: string): Promise<void> {
  await context.reconcile().catch((error: unknown) => Logger.dev(failure, error));
}

/** The names under which harnesses know a skill of the registry. */
export function skillTransportNames({ kind, harnessBindings }: Utility): string[] {
  if (kind !== 'skill') return [];
  return harnessBindings.flatMap(({ strategy, transportName }) => (strategy === 'skill' && transportName) || []);
}

export function projectIdOf({ scope }: Utility): string | undefined {
  return scope.level === 'global' ? undefined : scope.projectId;
}
