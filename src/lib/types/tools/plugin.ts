export const PLUGIN_PLATFORMS = ['codex', 'claude'] as const;
export type PluginPlatform = (typeof PLUGIN_PLATFORMS)[number];

export const PLUGIN_VIEWS = ['discover', 'bookmarks', 'installed'] as const;
export type PluginView = (typeof PLUGIN_VIEWS)[number];

export const MAX_PLUGIN_PAGE = 60;

export interface PluginMarketplace {
  id: string;
  name: string;
  /** `owner/repo@ref` */
  url: string;
  platform: PluginPlatform;
  pluginCount: number;
  refreshedAt: number;
}

/** Where a package lies on GitHub. */
export interface PluginSource {
  repository: string;
  ref: string;
  path: string;
}

export type PluginComponent = 'skills' | 'mcp' | 'hooks' | 'agents' | 'commands' | 'apps' | 'lspServers';

/** What a marketplace says of one package. */
export interface PluginCandidate {
  id: string;
  name: string;
  displayName: string;
  description: string;
  version: string | null;
  publisher: string | null;
  iconUrl: string | null;
  homepage: string | null;
  source: PluginSource;
  components: PluginComponent[];
  unsupportedReason?: string;
}

export interface PluginEntry extends PluginCandidate {
  platform: PluginPlatform;
  marketplaceId: string;
  installed: boolean;
  updateAvailable: boolean;
  bookmarked: boolean;
  supported: boolean;
}

export interface PluginDetail {
  entry: PluginEntry;
  readme: string | null;
  skills: string[];
  mcpServers: string[];
  /** Why the package could not be read, which does not mean that it brings nothing. */
  unread?: string;
}

export interface InstalledPlugin {
  id: string;
  name: string;
  marketplaceId: string;
  version: string | null;
  availableVersion?: string;
  source: PluginSource;
  installPath: string;
  /** The utilities that come and go with it. */
  utilityIds: string[];
  /** What each of them was as it came, as a hash by its id. */
  installedHashes?: Record<string, string>;
  installedAt: number;
  updatedAt: number;
}

export interface UpdatedPlugin extends InstalledPlugin {
  /** Where that lies which the person had changed in the last version. */
  kept: string[];
}
