export const UTILITY_KIND_VALUES = [
  'mcp',
  'skill',
  'web_search',
  'web_fetch',
  'computer_use',
  'provider',
  'image_descriptor',
] as const;
export type UtilityKind = (typeof UTILITY_KIND_VALUES)[number];

export type UtilityScope =
  | { level: 'global' }
  | { level: 'project'; projectId: string }
  | { level: 'thread'; projectId: string; threadId: string };

/** What is not secret about a grant; tokens live in the vault. */
export interface McpOAuthConfig {
  enabled: boolean;
  issuer?: string;
  clientId?: string;
  confidentialClient?: boolean;
  scope?: string;
  resource?: string;
  expiresAt?: number;
  authorizedAt?: number;
}

export interface McpUtilityConfig {
  transport: 'stdio' | 'http' | 'sse';
  command?: string;
  args?: string[];
  url?: string;
  environment?: Record<string, string>;
  headers?: Record<string, string>;
  oauth?: McpOAuthConfig;
}

export interface SkillUtilityConfig {
  instructions: string;
  /** Relative to the configuration root. */
  supportingFiles?: string[];
}

export interface WebUtilityConfig {
  /** Absent means the endpoint of the user's own. */
  provider?: string;
  endpoint?: string;
  headers?: Record<string, string>;
}

export interface ComputerUseUtilityConfig {
  backend: string;
  endpoint?: string;
}

export interface ProviderUtilityConfig {
  providerId: string;
  endpoint?: string;
  defaultModel?: string;
}

export interface ImageDescriptorUtilityConfig {
  harnessId: string;
  providerId: string;
  modelId: string;
}

export interface UtilityCredential {
  id: string;
  label: string;
  /** Names the value in the vault. */
  secretRef: string;
  required: boolean;
  environmentVariable?: string;
}

/** How one harness reaches a utility. */
export interface HarnessBinding {
  /** `*` stands for every harness. */
  harnessId: string;
  strategy: 'skill' | 'mcp' | 'native' | 'environment' | 'provider';
  nativeCapability?: string;
  /** The name the harness knows the utility under. */
  transportName?: string;
  options?: Record<string, unknown>;
}

interface UtilityRecord {
  name: string;
  description: string;
  enabled: boolean;
  activation: 'on_demand' | 'always';
  scope: UtilityScope;
  credentials: UtilityCredential[];
  harnessBindings: HarnessBinding[];
  id: string;
  /** Seeded by the app itself. */
  appOwned: boolean;
  createdAt: number;
  updatedAt: number;
}

/** A tool, skill or service that agents of every harness can use. */
export type Utility = UtilityRecord &
  (
    | { kind: 'mcp'; config: McpUtilityConfig }
    | { kind: 'skill'; config: SkillUtilityConfig }
    | { kind: 'web_search' | 'web_fetch'; config: WebUtilityConfig }
    | { kind: 'computer_use'; config: ComputerUseUtilityConfig }
    | { kind: 'provider'; config: ProviderUtilityConfig }
    | { kind: 'image_descriptor'; config: ImageDescriptorUtilityConfig }
  );

/** A utility with the binding chosen for the turn's harness. */
export interface ResolvedUtility {
  utility: Utility;
  binding: HarnessBinding;
}

/** What a driver is asked to make the turn's utilities reachable from. */
export interface UtilityRuntimeRequest {
  projectPath: string;
  sessionId: string;
  resolvedUtilities: ResolvedUtility[];
}

/**
 * What a driver adds to the launch of one turn. `{{runtime-directory}}` and `{{config:<id>}}` in arguments and
 * variables stand for the turn's folder and its files.
 */
export interface UtilityRuntimeOverlay {
  args?: string[];
  env?: Record<string, string>;
  configFiles?: { id: string; relativePath: string; content: string }[];
  allowedTools?: string[];
  instructions?: string;
}

/** An overlay whose files are written. */
export interface PreparedUtilityRuntime {
  id: string;
  directory: string;
  manifestPath: string;
  /** Placeholders are still in place, here and in `args`. */
  env: Record<string, string>;
  args: string[];
  /** Configuration file id to absolute path. */
  configPaths: Record<string, string>;
  allowedTools?: string[];
  /** Removes the folder; safe to call twice. */
  cleanup(): Promise<void>;
}

/** Where a turn's harness reaches the utility gateway. */
export interface UtilityGatewayEndpoint {
  url: string;
  token: string;
  toolNames?: string[];
  /** For the tools that wait on the user. */
  timeoutMs?: number;
}
