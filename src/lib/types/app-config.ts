import type { PLAIN_SETTINGS, UNLOAD_TIMES } from '../settings/plain-settings.ts';
import type { ValueOf } from '../settings/setting.ts';
import type { SETTINGS, STORED_SETTINGS } from '../settings/settings.ts';
import type { InferenceMode, ThreadModelSelection, ThreadPermissionLevel } from './thread.ts';

export const CONTRAST_LEVELS = ['normal', 'more', 'intense'] as const;
export type ContrastLevel = (typeof CONTRAST_LEVELS)[number];
export const DEFAULT_CONTRAST_LEVEL: ContrastLevel = 'normal';

export const DEFAULT_IN_APP_NOTIFICATION_SOUND = { success: true, issue: true } as const;

export const MAX_BROWSER_HISTORY_LIMIT = 10_000;
export const DEFAULT_BROWSER_HISTORY_LIMIT = 1_000;

export const MAX_BACKGROUND_WAKE_LEAD_MS = 1_800_000;
export const DEFAULT_BACKGROUND_WAKE_LEAD_MS = 120_000;
export const MIN_MAX_BACKGROUND_WAKE_HOLD_MS = 60_000;
export const MAX_MAX_BACKGROUND_WAKE_HOLD_MS = 3_600_000;
export const DEFAULT_MAX_BACKGROUND_WAKE_HOLD_MS = 600_000;

export type BackgroundMode = ValueOf<typeof PLAIN_SETTINGS.backgroundMode>;
/** Of the instances on one configuration root, the owner does the work that goes on without windows. */
export type BackgroundRole = 'owner' | 'secondary';

/** Files that agents touch only after asking, until the user changes the list. */
export const DEFAULT_BUNDLED_PI_FILE_PATTERNS: readonly string[] = [
  '.env',
  '.env.*',
  '*.pem',
  '*.key',
  '*.p12',
  'id_rsa*',
  'id_ed25519*',
  '.ssh/**',
  '.aws/**',
  '.gnupg/**',
  '.netrc',
  '.npmrc',
  '.pypirc',
];

/** The folders below a project's `.tdl` that the daily clean-up knows. */
export const TDL_CLEANUP_CATEGORIES = ['scratch', 'work', 'specs', 'git', 'utilities', 'designs', 'videos'] as const;
export type TdlCleanupCategory = (typeof TDL_CLEANUP_CATEGORIES)[number];

/** How long an idle model runtime stays loaded. */
export type UnloadOption = (typeof UNLOAD_TIMES)[number]['value'];

export type AgentModelSelection = ThreadModelSelection;

export const AGENT_ROLES = [
  'seniorEngineer',
  'worker',
  'auditor',
  'pawn',
  'imageDescriptor',
  'imageDescriptorFallback',
] as const;
export type AgentRole = (typeof AGENT_ROLES)[number];

export type AgentDefaults = { syncFromThreadChanges: boolean } & Partial<Record<AgentRole, AgentModelSelection>>;

export const MODEL_PROFILE_INFERENCE_MODES: readonly InferenceMode[] = ['normal', 'fast', 'ultrafast'];
/** A profile never carries the level that hands a whole machine over. */
export const MODEL_PROFILE_PERMISSION_LEVELS = [
  'auto_review',
  'full_access',
] as const satisfies readonly ThreadPermissionLevel[];

/** Model, thinking, speed and permission, applied to a thread in one step. */
export interface ModelProfile {
  id: string;
  name: string;
  harnessId: string;
  providerId: string;
  modelId: string;
  thinkingLevel: string;
  inferenceMode: InferenceMode;
  permissionLevel: ThreadPermissionLevel;
  accountId?: string;
  contextWindow?: number | null;
}

export const DESIGN_ASSIGNMENT_OUTPUTS = ['text', 'image', 'video', 'audio'] as const;
export type DesignAssignmentOutput = (typeof DESIGN_ASSIGNMENT_OUTPUTS)[number];

/** The model the user put on one craft of a design or video session. */
export interface DesignAssignment {
  id: string;
  label: string;
  instructions?: string;
  /** Absent means `text`. */
  produces?: DesignAssignmentOutput;
  /** Only for text. */
  selection?: AgentModelSelection;
  /** Only for media: an `owner/name` model reference. */
  mediaModel?: string;
}

export interface BrowserSearchEngine {
  id: string;
  name: string;
  /** `%s` stands for the query; without it the query is appended as the parameter `q`. */
  searchUrlTemplate: string;
}

export interface VoiceRecordingShortcut {
  /** A keyboard key code as pages name it. */
  code: string;
  ctrl: boolean;
  meta: boolean;
  alt: boolean;
  shift: boolean;
  doubleTap: boolean;
}

export interface SpeechRefinementFlags {
  smartCleanup: boolean;
  selfCorrection: boolean;
  preserveTechnical: boolean;
}

export interface SpeechCues {
  listeningStarted: boolean;
  recordingStopped: boolean;
  transcriptReady: boolean;
  /** 0 to 1. */
  volume: number;
}

export interface SpeechSettings {
  preferredLanguages: string[];
  localCleanupEnabled: boolean;
  refinementFlags: SpeechRefinementFlags;
  remoteCleanupEnabled: boolean;
  remoteCleanupSelection: 'conversation' | 'fixed';
  /** The model of a `fixed` selection. */
  remoteCleanupModelId?: string;
  includeCodeBlocksInSpeech: boolean;
  historyLimit: number;
  cues: SpeechCues;
  voiceRecordingEnabled: boolean;
  voiceRecordingShortcut: VoiceRecordingShortcut;
  /** The models that the user chose; the first that fits otherwise. */
  asrModelId?: string;
  cleanupModelId?: string;
  ttsModelId?: string;
  asrUnload: UnloadOption;
  cleanupUnload: UnloadOption;
  ttsUnload: UnloadOption;
}

/** A local inference server of the user's own list. */
export interface LocalAiServerEntry {
  id: string;
  runtime: 'llama.cpp' | 'mlx';
  name: string;
  /** Empty when the row names a hub reference. */
  modelPath: string;
  /** Empty when the row names a local model. */
  modelReference: string;
  host: string;
  port: number;
  extraFlags: string;
}

export interface IdeLanguageMapping {
  extension: string;
  languageId: string;
}

export interface IdeLanguageServer {
  id: string;
  name: string;
  enabled: boolean;
  command: string;
  args: string[];
  languages: IdeLanguageMapping[];
  env: Record<string, string>;
  rootMarkers: string[];
  initializationOptions: Record<string, unknown>;
  settings: Record<string, unknown>;
}

export interface MemorySettings {
  enabled: boolean;
  chatEnabled: boolean;
  /** Entries of older versions, read once by the memory store. */
  entries: unknown[];
}

/** What `config.json` keeps. */
export type StoredAppConfig = { [Key in keyof typeof STORED_SETTINGS]: ValueOf<(typeof STORED_SETTINGS)[Key]> };
/** The user's settings, merged with their defaults. */
export type AppConfig = { [Key in keyof typeof SETTINGS]: ValueOf<(typeof SETTINGS)[Key]> };
/** Settings that live in files of their own instead of `config.json`. */
export type DerivedConfigKey = Exclude<keyof AppConfig, keyof StoredAppConfig>;
