import type { InstallMethod } from './harness.ts';
import type { PresentedVantleEntry, SshProtection, VantleSetupConfiguration } from './vantle.ts';
import type { VantleProbe } from '../vantles/service-protocol.ts';

export type SetupPlatform = 'linux' | 'darwin' | 'win32';
export type PackageManager =
  | 'brew'
  | 'winget'
  | 'apt'
  | 'dnf'
  | 'yum'
  | 'pacman'
  | 'zypper'
  | 'scoop'
  | 'choco'
  | 'unknown';
/** How far the login may change the system; `sudo` asks for its password. */
export type VantlePrivilege = 'root' | 'passwordless-sudo' | 'sudo' | 'none';
export type TimezoneMethod = 'timedatectl' | 'systemsetup' | 'zoneinfo' | 'powershell' | 'unsupported';

export interface ToolStatus {
  installed: boolean;
  version?: string;
}

export interface VantleTimezone {
  /** As the Vantle names it; Windows has names of its own. */
  current?: string;
  method: TimezoneMethod;
}

export interface HarnessObservation {
  harnessId: string;
  command: string;
  name: string;
  /** Whether its maker documents a way to install it there. */
  supported: boolean;
  unsupportedReason?: string;
  channels: InstallMethod[];
  executablePath?: string;
  installedVersion?: string;
  health: 'unknown' | 'healthy' | 'missing' | 'broken' | 'unsupported';
  issueCategory?: 'unsupported-platform' | 'broken-executable' | 'not-installed';
}

/** What a read-only look at a Vantle found. */
export interface PreflightReport {
  vantleId: string;
  checkedAt: number;
  /** One of `SetupPlatform`, or another system's name. */
  platform: string;
  architecture: string;
  osName: string;
  osVersion?: string;
  packageManager: PackageManager;
  privilege: VantlePrivilege;
  git: ToolStatus;
  curl: ToolStatus;
  node: ToolStatus;
  npm: ToolStatus;
  timezone: VantleTimezone;
  harnesses: HarnessObservation[];
  osUpdateRequired: boolean;
  osUpdateDetail?: string;
  rebootRequired: boolean;
  sshStartsAtBoot?: boolean;
  durationMs: number;
}

export interface PreflightIssue {
  code: string;
  message: string;
  /** Set-up does not begin. */
  blocking: boolean;
}

/** The verdict on a report. */
export interface PreflightAssessment extends Pick<
  PreflightReport,
  | 'vantleId'
  | 'checkedAt'
  | 'platform'
  | 'architecture'
  | 'osName'
  | 'packageManager'
  | 'privilege'
  | 'timezone'
  | 'harnesses'
  | 'osUpdateRequired'
  | 'osUpdateDetail'
  | 'rebootRequired'
  | 'sshStartsAtBoot'
> {
  supported: boolean;
  setupCapable: boolean;
  prerequisitesSatisfied: boolean;
  issues: PreflightIssue[];
  nodeVersion?: string;
}

export interface VantlePreflight {
  report: PreflightReport;
  assessment: PreflightAssessment;
}

export interface InstallProgress {
  stage: 'starting' | 'downloading' | 'verifying';
  /** 0 to 100. */
  percent?: number;
}

export type VantleSetupStepStatus =
  | 'pending'
  | 'running'
  | 'succeeded'
  | 'failed'
  | 'blocked'
  | 'skipped'
  | 'cancelled'
  | 'interrupted';

export interface VantleSetupStep {
  id: string;
  name: string;
  status: VantleSetupStepStatus;
  skippedReason?: string;
  detail?: string;
  requiresElevation?: true;
  startedAt?: number;
  finishedAt?: number;
  durationMs?: number;
  error?: string;
  retryCount?: number;
  installProgress?: InstallProgress;
  /** The end of what its commands printed, of a step that they did not carry out. */
  output?: string;
}

export type VantleSetupStatus =
  | 'preparing'
  | 'running'
  | 'succeeded'
  | 'failed'
  | 'blocked'
  | 'cancelled'
  | 'interrupted';

/** The newest set-up of a Vantle. It is stored, so it holds no secret. */
export interface VantleSetupOperation {
  id: string;
  vantleId: string;
  status: VantleSetupStatus;
  /** Some set-up of this Vantle has succeeded. */
  setupComplete: boolean;
  configuration: VantleSetupConfiguration;
  steps: VantleSetupStep[];
  startedAt: number;
  updatedAt: number;
  finishedAt?: number;
  error?: string;
}

export interface VantleSetupProgressEvent {
  sequence: number;
  operationId: string;
  vantleId: string;
  status: VantleSetupStatus;
  phase: string;
  steps: VantleSetupStep[];
  currentStepId?: string;
  startedAt: number;
  finishedAt?: number;
  error?: string;
  message?: string;
}

export interface VantleSetupProgress {
  events: VantleSetupProgressEvent[];
  /** The journal holds others, which the page has seen or which were left out. */
  hasMore: boolean;
}

/** A harness on a Vantle. */
export interface VantleHarnessInventoryItem {
  harnessId: string;
  command: string;
  executablePath: string | null;
  installedVersion: string | null;
  health: 'healthy' | 'broken' | 'missing' | 'unknown';
  issueCategory?: 'not-installed' | 'broken-executable';
  environment?: 'wsl';
  wslDistribution?: string;
  updateAvailable: boolean;
  /** Why the last try to install it failed. */
  updateFailure?: string;
  latestVersion?: string;
  checkedAt: number;
  cached?: true;
}

/** What is known of a Vantle: whether it answers, what it is, and what is installed there. */
export interface VantlePeek {
  vantleId: string;
  checkedAt: number;
  durationMs: number;
  sshProtection?: SshProtection;
  /** Null when it did not answer. */
  probe: VantleProbe | null;
  inventory: VantleHarnessInventoryItem[];
  /** Null until its packages are read, which takes longer. */
  preflight: VantlePreflight | null;
  /** Why they could not be read. */
  preflightError?: string;
  error?: string;
  stale: boolean;
}

export interface VantleClockOutcome {
  status: 'current' | 'updated' | 'unsupported';
  zone?: string;
  message: string;
}

export type VantleGitStatus =
  | 'git-missing'
  | 'key-missing'
  | 'host-key-changed'
  | 'host-key-untrusted'
  | 'unreachable'
  | 'passphrase-required'
  | 'key-rejected'
  | 'verified';

export interface VantleGitVerification {
  status: VantleGitStatus;
  message: string;
  /** Of a key that GitHub does not know yet. */
  publicKey?: string;
  expectedHostKeyFingerprints: readonly string[];
}

/** An installer that the user runs on the machine itself. */
export interface VantleAgentScript {
  filename: string;
  content: string;
  platform: SetupPlatform;
  serviceRevision: string;
  identity: boolean;
  bootstrapNode: boolean;
}

/** What a registration code would add. */
export interface VantleAgentPreview {
  host: string;
  addresses: string[];
  port: number;
  user: string;
  name: string;
  platform: string;
  architecture: string;
  hostname: string;
  nodeVersion: string;
  serviceRevision: string;
  protocolVersion: number;
  identityPresent: boolean;
  identityFingerprint?: string;
  serviceCurrent: boolean;
}

export interface VantleAgentRegistered {
  vantle: PresentedVantleEntry;
  preview: VantleAgentPreview;
  identityImported: boolean;
}
