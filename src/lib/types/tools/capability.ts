/** Pi, Claude Code, Cline and Antigravity all keep a map `mcpServers`, each with words of its own. */
export const MCP_FILE_FORMATS = ['mcpServers', 'claude', 'cline', 'antigravity', 'opencode', 'codex-toml'] as const;
export type McpFileFormat = (typeof MCP_FILE_FORMATS)[number];

export interface SkillCapabilitySource {
  kind: 'skill';
  /** The skill's folder. */
  path: string;
}

export interface McpCapabilitySource {
  kind: 'mcp';
  configPath: string;
  format: McpFileFormat;
  serverName: string;
}

/** Where an entry lives: the only handle that a page gives back to edit, move or delete it. */
export type CapabilitySource = SkillCapabilitySource | McpCapabilitySource | { kind: 'registry'; utilityId: string };

/** One skill or MCP server of a harness, of the shared skill folders (`global`) or of the registry (`application`). */
export interface CapabilityEntry {
  id: string;
  name: string;
  kind: 'skill' | 'mcp';
  origin: 'harness' | 'global' | 'application';
  enabled: boolean;
  description?: string;
  searchKeywords?: string;
  /** A skill's folder; a server's transport and target. */
  detail?: string;
  source: CapabilitySource;
  harnessId?: string;
  projectId?: string;
}

export interface CapabilityLists {
  mcp: CapabilityEntry[];
  skill: CapabilityEntry[];
}

export interface AllCapabilities extends CapabilityLists {
  /** Configuration files that are no valid JSON: no list has the servers in them. */
  brokenFiles: string[];
}

export interface SkillDocument {
  name: string;
  description: string;
  /** The whole `SKILL.md`. */
  instructions: string;
  path: string;
}

export interface SkillRelocation {
  /** `*` stands for the shared folder. */
  harnessIds: string[];
  instructions: string;
  projectId?: string;
}

/** How a harness reaches a server of its own configuration file. */
export interface McpServerContent {
  transport: 'stdio' | 'http' | 'sse';
  command?: string;
  args?: string[];
  url?: string;
  environment?: Record<string, string>;
  headers?: Record<string, string>;
  /** Always true in a file of Claude Code, which starts whatever stands there. */
  enabled: boolean;
}

export interface McpServerEntry extends McpServerContent {
  name: string;
}

export interface McpServerDocument extends McpServerEntry {
  configPath: string;
}

/** What one thread's harness has: its own entries, then the registry's that apply to the thread. */
export interface ContextCapabilities extends CapabilityLists {
  harnessId: string;
  harnessName: string;
  /** False when a turn is launched with the app's servers alone, so that the harness's own are listed but not loaded. */
  loadsOwnServers: boolean;
}

export interface ToolCatalogContext {
  projectId?: string;
  harnessId?: string;
  providerId?: string;
  modelId?: string;
}

export interface ToolCatalogEntry {
  name: string;
  /** Of a contract that the harness delivers as the result of a turn. */
  transportName?: 'StructuredOutput';
  description: string;
  inputSchema: Readonly<Record<string, unknown>>;
  source: 'application' | 'harness';
  /** When a model is sent the tool. */
  sentWhen: string;
  harnessId: string;
}

export type ToolCatalogHarness = { id: string; name: string; toolCount: number } & (
  | { status: 'available'; providerId: string; modelId: string }
  | { status: 'unavailable' | 'unsupported'; detail: string }
);

/** Every tool that a model may be sent, once for each harness. */
export interface ToolCatalog {
  context: ToolCatalogContext;
  tools: ToolCatalogEntry[];
  harnesses: ToolCatalogHarness[];
  notices: string[];
}
