export type HarnessBehavior = 'loadsAgentsMd' | 'manualCompaction' | 'multipleAccounts';

export type HarnessBehaviors = Record<HarnessBehavior, boolean>;

export interface HarnessManifest {
  schemaVersion: 1;
  behaviors: HarnessBehaviors;
}

/** `planned` marks a row for an id that the catalog does not hold. */
export type HarnessIntegration = 'ready' | 'planned';
export type HarnessTransport = 'native' | 'acp';

/** One coding agent the system knows how to drive. */
export interface HarnessDescriptor {
  readonly id: string;
  readonly name: string;
  readonly command: string;
  readonly commandAliases?: readonly string[];
  readonly versionArgs: readonly string[];
  readonly integration: HarnessIntegration;
  readonly supportsCustomProviders: boolean;
  /** Absent means `native`. */
  readonly transport?: HarnessTransport;
  readonly manifest: HarnessManifest;
}

/** Where a harness runs; `bundled` is the app's own build, run by the app's runtime. */
export type HarnessExecutionTarget = { kind: 'native' } | { kind: 'wsl'; distribution: string } | { kind: 'bundled' };

export type HarnessDetectionStatus = 'idle' | 'checking' | 'available' | 'not_found' | 'error';

/** What is known of one harness or user-added agent on this machine. */
export interface HarnessDetectionRow {
  id: string;
  name: string;
  command: string;
  integration: HarnessIntegration;
  supportsCustomProviders: boolean;
  supportsManualCompaction: boolean;
  /** Each further account has a folder of its own, where the user's settings and tool servers are not. */
  keepsAccountsApart?: boolean;
  transport: HarnessTransport;
  status: HarnessDetectionStatus;
  /** Why the row is `not_found` or `error`. */
  detail?: string;
  resolvedPath?: string;
  executionTarget?: HarnessExecutionTarget;
  /** First line of the version probe's answer, as printed. */
  version?: string;
  /** The alias that won, when it is not the canonical command. */
  activeCommand?: string;
  /** Only on rows of user-added agents. */
  enabled?: boolean;
  /** Present where the harness tells it quickly. */
  signIn?: HarnessAuthStatus;
}

/** A user-added agent that speaks the Agent Client Protocol. */
export interface AcpAgent {
  id: string;
  name: string;
  command: string;
  args: string[];
  env: Record<string, string>;
  updateCommand?: string;
  icon?: string;
  iconDark?: string;
  enabled: boolean;
  createdAt: number;
  updatedAt: number;
}

export type InstallMethod = 'npm' | 'brew' | 'winget' | 'native' | 'bundled';

/** A command that the page runs in a terminal, where the user can answer its prompts. */
export interface TerminalHandoff {
  kind: 'terminal';
  command: string;
  args: string[];
  title: string;
  method?: InstallMethod;
  accountId?: string;
  environment?: Record<string, string>;
  mutatesGlobalCredentials?: boolean;
}

export interface HarnessAccount {
  id: string;
  harnessId: string;
  providerId: string;
  providerName: string;
  label: string;
  containerKind: 'managed' | 'legacy-default';
  sourceId?: string;
  /** The user chose it for new threads of its provider. */
  isDefault?: true;
  /** Of several credentials of its provider in the harness's own store, the one that the harness takes. */
  isInUse?: true;
  hidden?: true;
  createdAt: number;
  updatedAt: number;
}

export interface HarnessAuthEntry {
  id: string;
  providerId: string;
  label: string;
  method?: string;
  /** Signed in unless this is false. */
  active?: boolean;
}

export interface HarnessAuthStatus {
  state: 'authenticated' | 'unauthenticated' | 'unknown' | 'error';
  accounts: HarnessAuthEntry[];
  detail?: string;
}
