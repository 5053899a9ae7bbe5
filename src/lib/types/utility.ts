import type { McpCapabilitySource } from './tools/capability.ts';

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

export const MCP_TRANSPORTS = ['stdio', 'http', 'sse'] as const;

export interface McpUtilityConfig {
  transport: (typeof MCP_TRANSPORTS)[number];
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

export const WEB_PROVIDERS = ['exa', 'firecrawl', 'brave', 'custom'] as const;
export type WebProvider = (typeof WEB_PROVIDERS)[number];

/** Where a provider's key stands among the utility's credentials. */
export const WEB_PROVIDER_KEY_VARIABLES = {
  exa: 'EXA_API_KEY',
  firecrawl: 'FIRECRAWL_API_KEY',
  brave: 'BRAVE_API_KEY',
} as const;

export interface WebUtilityConfig {
  /** Absent means the endpoint of the user's own. */
  provider?: WebProvider;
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

export const BINDING_STRATEGIES = ['skill', 'mcp', 'native', 'environment', 'provider'] as const;

/** How one harness reaches a utility. */
export interface HarnessBinding {
  /** `*` stands for every harness. */
  harnessId: string;
  strategy: (typeof BINDING_STRATEGIES)[number];
  nativeCapability?: string;
  /** The name the harness knows the utility under. */
  transportName?: string;
  options?: Record<string, unknown>;
}

export type UtilityActivation = 'on_demand' | 'always';

/** A kind with the configuration that belongs to it. */
export type KindAndConfig =
  | { kind: 'mcp'; config: McpUtilityConfig }
  | { kind: 'skill'; config: SkillUtilityConfig }
  | { kind: 'web_search' | 'web_fetch'; config: WebUtilityConfig }
  | { kind: 'computer_use'; config: ComputerUseUtilityConfig }
  | { kind: 'provider'; config: ProviderUtilityConfig }
  | { kind: 'image_descriptor'; config: ImageDescriptorUtilityConfig };

interface UtilitySettings {
  name: string;
  description: string;
  enabled: boolean;
  activation: UtilityActivation;
  scope: UtilityScope;
  credentials: UtilityCredential[];
  harnessBindings: HarnessBinding[];
}

/** A utility before the registry holds it, with every default filled in. */
export type UtilityDefinition = UtilitySettings & KindAndConfig;

/** A definition as somebody writes it. */
export type UtilityInput = Pick<UtilitySettings, 'name' | 'description'> & Partial<UtilitySettings> & KindAndConfig;

export type UtilityPatch = Partial<UtilitySettings & { config: KindAndConfig['config'] }>;

/** A tool, skill or service that agents of every harness can use. */
export type Utility = UtilityDefinition & {
  id: string;
  /** Seeded by the app itself. */
  appOwned: boolean;
  createdAt: number;
  updatedAt: number;
};

export type McpUtility = Extract<Utility, { kind: 'mcp' }>;
export type WebUtility = Extract<Utility, { kind: 'web_search' | 'web_fetch' }>;

export interface UtilitySearchOptions {
  query?: string;
  enabled?: boolean;
  kinds?: readonly UtilityKind[];
  /** Matched exactly: a project's scope finds no global utility. */
  scope?: UtilityScope;
}

/** A credential on its way to the vault. */
export interface UtilityCredentialInput extends Omit<UtilityCredential, 'secretRef'> {
  value: string;
}

export interface UtilityBundle {
  name: string;
  utilities: { definition: UtilityInput; credentials?: UtilityCredentialInput[] }[];
}

export interface McpToolDescriptor {
  name: string;
  description?: string;
  inputSchema?: Record<string, unknown>;
  annotations?: { readOnlyHint?: boolean; destructiveHint?: boolean };
}

/** The server to test: an installed one, one of a harness's own file, or one that is being edited. */
export type McpProbeTarget =
  | { kind: 'registry'; utilityId: string }
  | { kind: 'native'; source: McpCapabilitySource }
  | {
      kind: 'draft';
      config: McpUtilityConfig;
      /** Its stored credentials stand in for those that are not given. */
      baseUtilityId?: string;
      credentials?: { environmentVariable: string; value: string }[];
    };

export type McpProbeResult =
  | { ok: true; serverName?: string; serverVersion?: string; tools: McpToolDescriptor[]; durationMs: number }
  | { ok: false; error: string; needsAuthorization: boolean };

/** For a server that registers no clients by itself. */
export interface McpOAuthAuthorizeRequest {
  clientId?: string;
  clientSecret?: string;
  scope?: string;
}

export interface McpOAuthStatus {
  utilityId: string;
  enabled: boolean;
  state: 'authorizing' | 'not_connected' | 'error' | 'connected' | 'expired';
  /** The server is known to want a sign-in. */
  required: boolean;
  issuer?: string;
  clientId?: string;
  confidentialClient: boolean;
  scope?: string;
  resource?: string;
  expiresAt?: number;
  /** Who signed in; unverified, for display only. */
  accountLabel?: string;
  authorizedAt?: number;
  error?: string;
  secureStorageAvailable: boolean;
}

export type McpOAuthEvent = { utilityId: string } & (
  | { kind: 'authorize'; authUrl: string }
  | { kind: 'progress'; message: string }
  | { kind: 'complete'; status: McpOAuthStatus }
  | { kind: 'failed'; error: string }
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
  /** For the commands that the agent runs, never for the harness itself, which would take a project's key for its own. */
  commandEnvironment?: Readonly<Record<string, string>>;
  /** Exports the secrets of the thread, also those that the user gives while the turn runs. Each command reads it anew. */
  secretsScript?: string;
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
