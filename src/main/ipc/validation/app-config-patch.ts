/*
 * Turns an unknown value from a page into a partial settings object in which each entry has passed
 * the check listed for its key. One table maps settings to checks; the exported function walks the
 * incoming entries, refuses a key that the table lacks and copies what the check returns. Simple
 * settings get their check from small factories that fix a label and limits when the module loads,
 * while larger ones have functions of their own. A failure anywhere throws out of the loop, so a
 * half-checked patch is not returned.
 */
import { normalizeVoiceRecordingShortcut } from '../../../lib/speech/voice-shortcut.ts';
import { isAbsolute } from 'node:path';
import {
  BACKGROUND_MODES,
  CONTRAST_LEVELS,
  MAX_BACKGROUND_WAKE_LEAD_MS,
  MAX_BROWSER_HISTORY_LIMIT,
  MAX_MAX_BACKGROUND_WAKE_HOLD_MS,
  MIN_MAX_BACKGROUND_WAKE_HOLD_MS,
  TDL_CLEANUP_CATEGORIES,
  UNLOAD_OPTIONS,
  type AppConfig,
  type MemorySettings,
  type SpeechSettings,
} from '../../../lib/types/app-config.ts';
import { validateIdeLanguageServers } from '../../../lib/language-servers.ts';
import { validateLlamaCppServers } from '../../../lib/local-ai/server-entry.ts';
import {
  assertEnum,
  assertRecord,
  requireString,
  validateBoolean,
  validateBoundedInteger,
  validateBoundedString,
  validateStringArray,
} from '../../../lib/validation.ts';
import {
  validateAgentDefaults,
  validateAuxiliaryAgents,
  validateBrowserCustomSearchEngines,
  validateDesignConfig,
  validateKeybindings,
  validateMediaGenerationConfig,
  validateModelProfiles,
} from './settings.ts';

/**
 * Returns the value that goes into the patch, which may differ from the one received, or throws.
 */
type Check<Value> = (value: unknown) => Value;

/** Every setting a page may change. */
const CHECKS: { readonly [Key in keyof AppConfig]?: Check<AppConfig[Key]> } = {
  keybindings: validateKeybindings,
  agentDefaults: validateAgentDefaults,
  auxiliaryAgents: validateAuxiliaryAgents,
  modelProfiles: validateModelProfiles,
  design: validateDesignConfig,
  mediaGeneration: validateMediaGenerationConfig,
  browserCustomSearchEngines: validateBrowserCustomSearchEngines,

  fontFamily: text('Font', 200),
  appFontSize: number('Font size', 11, 20),
  theme: (value) => assertEnum(value, ['dark', 'light', 'system'], 'Theme'),
  contrastLevel: (value) => assertEnum(value, CONTRAST_LEVELS, 'Contrast level'),
  zoomLevel: number('Zoom', 0.5, 2),
  userName: text('User name', 80),

  shareAnonymousUsage: flag('Anonymous usage'),
  switcherTerminalTabs: flag('Terminals in the switcher'),
  switcherFileTabs: flag('Files in the switcher'),
  switcherThreadBrowserTabs: flag('Browser tabs in the switcher'),
  // Builds a new object from the two named fields, so other keys that a page sends along do not
  // reach the patch.
  inAppNotificationSound(value) {
    const sound = assertRecord(value, 'Notification sound');
    return {
      success: validateBoolean(sound['success'], 'Success sound'),
      issue: validateBoolean(sound['issue'], 'Issue sound'),
    };
  },
  memory: validateMemory,
  sound: validateSound,

  allowPrototypeExternalCdn: flag('External prototype assets'),
  prototypeCdnAllowlist: (value) => validateStringArray(value, 'Prototype asset origins', 0, 2_048),
  browserSearchEngine: text('Search engine', 128),
  browserHistoryLimit: integer('Browser history limit', 1, MAX_BROWSER_HISTORY_LIMIT),
  allowSiteKeymapOverride: flag('Site shortcuts'),
  browserExecutablePath: optionalPath('Browser program'),
  updateChannel: (value) => assertEnum(value, ['latest', 'nightly'], 'Update channel'),
  preferredEditor: text('Preferred editor', 128),
  ideLanguageServers: validateIdeLanguageServers,
  lastFolderDialogPath: optionalPath('Last folder'),
  lastAttachmentDialogPath: optionalPath('Last attachment folder'),

  backgroundMode: (value) => assertEnum(value, BACKGROUND_MODES, 'Background mode'),
  launchAtLogin: flag('Launch at login'),
  launchAtLoginPrompted: flag('Launch at login question'),
  autoRunMissedAssistantRuns: flag('Missed assistant runs'),
  backgroundWakeLeadMs: integer('Wake lead time', 0, MAX_BACKGROUND_WAKE_LEAD_MS),
  maxBackgroundWakeHoldMs: integer(
    'Longest wake time',
    MIN_MAX_BACKGROUND_WAKE_HOLD_MS,
    MAX_MAX_BACKGROUND_WAKE_HOLD_MS,
  ),
  keepAwakeWhileWorking: flag('Keep awake'),
  autoRetryAfterReset: flag('Automatic retry'),
  resumeWorkOnRestart: flag('Resume on restart'),
  questionTimeoutMs: integer('Question timeout', 15_000, 86_400_000),
  agentQuestionCap: integer('Questions at once', 1, 10),
  capacityProbes: flag('Capacity probes'),

  llamaCppServers: validateLlamaCppServers,
  llamaCppUnload: (value) => assertEnum(value, UNLOAD_OPTIONS, 'Unload time'),
  conflictFileMaxBytes: integer('Conflict file size', 65_536, 33_554_432),
  tdlCleanupRetentionDays: integer('Retention days', 1, 365),
  tdlCleanupExcludedCategories(value) {
    // Two passes: the first makes sure of a list of texts, the second narrows each text to a known
    // category. One unknown category refuses the whole list.
    const categories = validateStringArray(value, 'Excluded categories', 0, 50, TDL_CLEANUP_CATEGORIES.length);
    return categories.map((category) => assertEnum(category, TDL_CLEANUP_CATEGORIES, 'Excluded category'));
  },

  agentBehaviorPrompt: text('Work ethics prompt', 200_000),
  bundledPiSensitiveFileProtectionEnabled: flag('Sensitive file protection'),
  bundledPiSensitiveFilePatterns(value) {
    const patterns = validateStringArray(value, 'Sensitive file patterns', 0, 256, 128);
    // One bad pattern refuses the whole list. The empty text needs its own test because a search
    // for control characters finds nothing in it; \p{Cc} covers line breaks, tabs and NUL, and
    // works only with the u flag.
    if (patterns.some((pattern) => pattern === '' || /\p{Cc}/u.test(pattern))) {
      throw new TypeError('Sensitive file patterns must be texts without control characters');
    }
    return patterns;
  },
};

/** The settings that a page wants to change, each checked as a whole. Absent ones are left out. */
export function validateAppConfigPatch(value: unknown): Partial<AppConfig> {
  const patch: Partial<AppConfig> = {};
  // An unknown key throws even if its value is undefined, because the key is tested first. A known
  // key with undefined is skipped, whereas null goes to the check like any other value. For
  // example, { zoomLevel: 1, theme: undefined } gives { zoomLevel: 1 }.
  for (const [key, setting] of Object.entries(assertRecord(value, 'Settings'))) {
    if (!isSettingKey(key)) throw new TypeError(`Unsupported setting: ${key}`);
    if (setting !== undefined) Object.assign(patch, { [key]: CHECKS[key]?.(setting) });
  }
  return patch;
}

/**
 * Looks at the table's own keys. With the in operator, names such as "constructor" would be found
 * on the prototype and pass as settings. A new setting therefore stays refused until it has an
 * entry in CHECKS.
 */
function isSettingKey(key: string): key is keyof AppConfig {
  return Object.hasOwn(CHECKS, key);
}

/**
 * Rebuilds the settings from three named fields, so that further keys are left behind.
 */
function validateMemory(value: unknown): MemorySettings {
  const memory = assertRecord(value, 'Memory settings');
  // Missing and null both become an empty list; any other value that is not an array is refused
  // below.
  const entries = memory['entries'] ?? [];
  if (!Array.isArray(entries)) throw new TypeError('Memory entries must be a list');
  return {
    enabled: validateBoolean(memory['enabled'], 'Memory'),
    chatEnabled: validateBoolean(memory['chatEnabled'], 'Memory in chats'),
    entries,
  };
}

/**
 * Checks the speech settings as one complete object and builds a new one from the named fields.
 * The nested flags and cues must be records before their fields are read. The model ids may be
 * absent; the other fields go through their check even when the page left them out.
 */
function validateSound(value: unknown): SpeechSettings {
  const sound = assertRecord(value, 'Speech settings');
  const flags = assertRecord(sound['refinementFlags'], 'Speech refinement');
  const cues = assertRecord(sound['cues'], 'Speech cues');
  // The normalized form is what gets stored, not the text the page sent. An empty result means
  // that no usable shortcut was given.
  const shortcut = normalizeVoiceRecordingShortcut(sound['voiceRecordingShortcut']);
  if (!shortcut) throw new TypeError('Voice recording needs a modifier key, or a key held together with one');
  // Yields false for an absent model, and spreading false adds no key. The result thus lacks the
  // key instead of holding it with undefined; with asrModelId "m" the spread adds { asrModelId:
  // "m" }.
  const modelId = (stage: 'asrModelId' | 'cleanupModelId' | 'ttsModelId') =>
    sound[stage] !== undefined && { [stage]: validateBoundedString(sound[stage], 'Speech model', 0, 512) };
  const unload = (stage: string) => assertEnum(sound[stage], UNLOAD_OPTIONS, 'Speech unload time');
  return {
    preferredLanguages: validateStringArray(sound['preferredLanguages'], 'Preferred languages', 0, 64),
    localCleanupEnabled: validateBoolean(sound['localCleanupEnabled'], 'Local clean-up'),
    refinementFlags: {
      smartCleanup: validateBoolean(flags['smartCleanup'], 'Smart clean-up'),
      selfCorrection: validateBoolean(flags['selfCorrection'], 'Self-correction'),
      preserveTechnical: validateBoolean(flags['preserveTechnical'], 'Technical words'),
    },
    remoteCleanupEnabled: validateBoolean(sound['remoteCleanupEnabled'], 'Remote clean-up'),
    remoteCleanupSelection: assertEnum(
      sound['remoteCleanupSelection'],
      ['conversation', 'fixed'],
      'Remote clean-up model',
    ),
    ...(sound['remoteCleanupModelId'] !== undefined && {
      remoteCleanupModelId: validateBoundedString(sound['remoteCleanupModelId'], 'Remote clean-up model', 0, 512),
    }),
    includeCodeBlocksInSpeech: validateBoolean(sound['includeCodeBlocksInSpeech'], 'Code blocks in speech'),
    historyLimit: validateBoundedInteger(sound['historyLimit'], 'Dictation history limit', 1, 500),
    cues: {
      listeningStarted: validateBoolean(cues['listeningStarted'], 'Listening cue'),
      recordingStopped: validateBoolean(cues['recordingStopped'], 'Recording cue'),
      transcriptReady: validateBoolean(cues['transcriptReady'], 'Transcript cue'),
      volume: number('Cue volume', 0, 1)(cues['volume']),
    },
    voiceRecordingEnabled: validateBoolean(sound['voiceRecordingEnabled'], 'Voice recording'),
    voiceRecordingShortcut: shortcut,
    ...modelId('asrModelId'),
    ...modelId('cleanupModelId'),
    ...modelId('ttsModelId'),
    asrUnload: unload('asrUnload'),
    cleanupUnload: unload('cleanupUnload'),
    ttsUnload: unload('ttsUnload'),
  };
}

/**
 * Like the three factories below, a function declaration on purpose of order: CHECKS calls it
 * while the module loads, above this place, where a const would not be initialized yet.
 */
function flag(label: string): Check<boolean> {
  return (value) => validateBoolean(value, label);
}

/**
 * The minimum length is 0, so an empty text is accepted for the settings that use this.
 */
function text(label: string, maximum: number): Check<string> {
  return (value) => validateBoundedString(value, label, 0, maximum);
}

/**
 * Limits are in the unit of the setting: the question timeout runs from 15,000 to 86,400,000
 * milliseconds, which is 15 seconds to 24 hours.
 */
function integer(label: string, minimum: number, maximum: number): Check<number> {
  return (value) => validateBoundedInteger(value, label, minimum, maximum);
}

/**
 * For settings that may have fractions. Both limits are included: a zoom of 0.5 or 2 passes and
 * 2.01 is refused.
 */
function number(label: string, minimum: number, maximum: number): Check<number> {
  return (value) => {
    // The range is tested positively and then negated because of NaN: each comparison with NaN is
    // false, so it is refused here, while "below minimum or above maximum" would let it through.
    if (typeof value !== 'number' || !(value >= minimum && value <= maximum)) {
      throw new TypeError(`${label} must be a number between ${minimum} and ${maximum}`);
    }
    return value;
  };
}

/**
 * Accepts the empty text as "no path"; anything else must be absolute by the rules of the platform
 * the app runs on. On Linux "/work" passes and "work" is refused.
 */
function optionalPath(label: string): Check<string> {
  return (value) => {
    const path = requireString(value, label, true);
    // Node's file functions reject a path with a NUL character, so it is refused here under the
    // name of the setting.
    if (path !== '' && (!isAbsolute(path) || path.includes('\0')))
      throw new TypeError(`${label} must be an absolute path`);
    return path;
  };
}
