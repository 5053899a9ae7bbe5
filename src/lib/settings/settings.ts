/*
 * Gathers the settings into one table in which each row carries its default, a strict check and a
 * lenient reader. The rows kept in `config.json` are folded into a single record setting, which
 * supplies the default config and reads a stored document field by field. Patches from a page take
 * the other path: each key is looked up in the wider table, which also holds the settings with
 * files of their own, and its value goes through that row's check. A bad value therefore stops a
 * patch with an error, while on disk it gives way to a default or is dropped.
 */
import { sanitizeCustomSearchEngines } from '../browser/search-engines.ts';
import { validateIdeLanguageServers } from '../language-servers.ts';
import { validateLlamaCppServers } from '../local-ai/server-entry.ts';
import { normalizeVoiceRecordingShortcut } from '../speech/voice-shortcut.ts';
import {
  type AppConfig,
  DEFAULT_BUNDLED_PI_FILE_PATTERNS,
  DEFAULT_IN_APP_NOTIFICATION_SOUND,
  type IdeLanguageServer,
  type MemorySettings,
  type SpeechCues,
  type SpeechRefinementFlags,
  type SpeechSettings,
  type StoredAppConfig,
  TDL_CLEANUP_CATEGORIES,
  type TdlCleanupCategory,
} from '../types/app-config.ts';
import { assertEnum, assertRecord, given, validateBoundedString, validateStringArray } from '../validation.ts';
import {
  validateAgentDefaults,
  validateAuxiliaryAgents,
  validateBrowserCustomSearchEngines,
  validateDesignConfig,
  validateKeybindings,
  validateMediaGenerationConfig,
  validateModelProfiles,
} from './checks.ts';
import { PLAIN_SETTINGS, UNLOAD_TIMES } from './plain-settings.ts';
import {
  readAgentDefaults,
  readAuxiliaryAgents,
  readDesignConfig,
  readKeybindings,
  readLanguageServers,
  readLocalServers,
  readMediaGenerationConfig,
  readModelProfiles,
  readTexts,
} from './readers.ts';
import { amount, choice, flag, record, setting, text } from './setting.ts';

/**
 * One row serves four fields of the speech settings, which works because a row holds no state. All
 * four share the label in their error messages. A stored value that fails the check reads as
 * undefined, and the record then leaves the field out.
 */
const modelId = setting<string | undefined>(undefined, (value) =>
  given(value, (id) => validateBoundedString(id, 'Speech model', 0, 512)),
);
/**
 * Shared by the three unload fields below, so a change to its default or its choices reaches all
 * of them.
 */
const unload = choice('30m', UNLOAD_TIMES, { name: 'Speech unload time' });

/** All that `config.json` keeps. */
export const STORED_SETTINGS = {
  ...PLAIN_SETTINGS,
  /** Shortcut id to key tokens; empty text for a shortcut the user unbound. */
  keybindings: setting({}, validateKeybindings, readKeybindings),
  inAppNotificationSound: record<{ success: boolean; issue: boolean }>('Notification sound', {
    success: flag(DEFAULT_IN_APP_NOTIFICATION_SOUND.success, { name: 'Success sound' }),
    issue: flag(DEFAULT_IN_APP_NOTIFICATION_SOUND.issue, { name: 'Issue sound' }),
  }),
  agentDefaults: setting({ syncFromThreadChanges: true }, validateAgentDefaults, readAgentDefaults),
  /** By the harness a thread runs on: who does its titles and other small work. */
  auxiliaryAgents: setting({}, validateAuxiliaryAgents, readAuxiliaryAgents),
  modelProfiles: setting([], validateModelProfiles, readModelProfiles),
  design: setting({ assignments: [] }, validateDesignConfig, readDesignConfig),
  /** Empty while the user has chosen no provider. */
  mediaGeneration: setting({ providerId: '' }, validateMediaGenerationConfig, readMediaGenerationConfig),
  memory: record<MemorySettings>('Memory settings', {
    enabled: flag(true, { name: 'Memory' }),
    chatEnabled: flag(true, { name: 'Memory in chats' }),
    entries: setting<unknown[]>([], (value = []) => {
      // The parameter's default turns undefined into an empty list, so a missing field passes the
      // check, while null is refused. Only the list itself is tested; its entries pass through as
      // they are.
      if (!Array.isArray(value)) throw new TypeError('Memory entries must be a list');
      return value;
    }),
  }),
  sound: record<SpeechSettings>('Speech settings', {
    preferredLanguages: setting<string[]>(
      [],
      (value) => validateStringArray(value, 'Preferred languages', 0, 64),
      readTexts,
    ),
    localCleanupEnabled: flag(true, { name: 'Local clean-up' }),
    refinementFlags: record<SpeechRefinementFlags>('Speech refinement', {
      smartCleanup: flag(true, { name: 'Smart clean-up' }),
      selfCorrection: flag(true, { name: 'Self-correction' }),
      preserveTechnical: flag(true, { name: 'Technical words' }),
    }),
    remoteCleanupEnabled: flag(false, { name: 'Remote clean-up' }),
    remoteCleanupSelection: setting<SpeechSettings['remoteCleanupSelection']>('conversation', (value) =>
      assertEnum(value, ['conversation', 'fixed'], 'Remote clean-up model'),
    ),
    remoteCleanupModelId: modelId,
    includeCodeBlocksInSpeech: flag(false, { name: 'Code blocks in speech' }),
    historyLimit: amount(
      30,
      { minimum: 1, maximum: 500, steps: [10, 30, 100, 500], unit: 'count' },
      { name: 'Dictation history limit' },
    ),
    cues: record<SpeechCues>('Speech cues', {
      listeningStarted: flag(true, { name: 'Listening cue' }),
      recordingStopped: flag(true, { name: 'Recording cue' }),
      transcriptReady: flag(true, { name: 'Transcript cue' }),
      volume: amount(0.7, { minimum: 0, maximum: 1, steps: [], unit: 'share' }, { name: 'Cue volume' }),
    }),
    voiceRecordingEnabled: flag(false, { name: 'Voice recording' }),
    voiceRecordingShortcut: setting(
      { code: 'AltLeft', ctrl: false, meta: false, alt: false, shift: false, doubleTap: true },
      (value) => {
        const shortcut = normalizeVoiceRecordingShortcut(value);
        // The throw serves both paths: a patch is refused with this sentence, while the reader
        // made by `setting` catches it and answers with the default, a double tap on the left Alt
        // key.
        if (!shortcut) throw new TypeError('Voice recording needs a modifier key, or a key held together with one');
        return shortcut;
      },
    ),
    asrModelId: modelId,
    cleanupModelId: modelId,
    ttsModelId: modelId,
    asrUnload: unload,
    cleanupUnload: unload,
    ttsUnload: unload,
  }),
  prototypeCdnAllowlist: setting<string[]>(
    [],
    (value) => validateStringArray(value, 'Prototype asset origins', 0, 2_048),
    readTexts,
  ),
  browserCustomSearchEngines: setting([], validateBrowserCustomSearchEngines, sanitizeCustomSearchEngines),
  /** Absent while the built-in definitions apply. */
  ideLanguageServers: setting<IdeLanguageServer[] | undefined>(
    undefined,
    validateIdeLanguageServers,
    readLanguageServers,
  ),
  llamaCppServers: setting([], validateLlamaCppServers, readLocalServers),
  tdlCleanupExcludedCategories: setting<TdlCleanupCategory[]>(
    TDL_CLEANUP_CATEGORIES.filter((category) => category !== 'scratch'),
    (value) =>
      validateStringArray(value, 'Excluded categories', 0, 50, TDL_CLEANUP_CATEGORIES.length).map((category) =>
        assertEnum(category, TDL_CLEANUP_CATEGORIES, 'Excluded category'),
      ),
    // One that this build does not know must not open the others to the clean-up.
    (stored) =>
      TDL_CLEANUP_CATEGORIES.filter((category) =>
        Array.isArray(stored) ? stored.includes(category) : category !== 'scratch',
      ),
  ),
};

/** Every setting, those in files of their own included. */
export const SETTINGS = {
  ...STORED_SETTINGS,
  /** Kept in `prompts/work-ethics.md`. */
  agentBehaviorPrompt: text('', 200_000, { name: 'Work ethics prompt' }),
  /** Kept in `bundled-pi-file-policy.json`, as is the next. */
  bundledPiSensitiveFilePatterns: setting<string[]>([...DEFAULT_BUNDLED_PI_FILE_PATTERNS], (value) => {
    const patterns = validateStringArray(value, 'Sensitive file patterns', 0, 256, 128);
    // `\p{Cc}` covers line breaks, tabs and NUL among others. One bad pattern refuses the whole
    // list, so a patch never gets through with some patterns silently missing.
    if (patterns.some((pattern) => pattern === '' || /\p{Cc}/u.test(pattern)))
      throw new TypeError('Sensitive file patterns must be texts without control characters');
    return patterns;
  }),
  bundledPiSensitiveFileProtectionEnabled: flag(true, { name: 'Sensitive file protection' }),
};

/**
 * Built from the stored rows alone, so the prompt and the file policy never enter the default
 * config.
 */
const stored = record('Settings', STORED_SETTINGS);

/**
 * A default of undefined is left out, so `ideLanguageServers` is no key here. The lists and
 * records inside are the same objects that the rows hold as their defaults, so changing one in
 * place would change the row as well; copy before editing.
 */
export const DEFAULT_CONFIG: StoredAppConfig = stored.default;

/** The settings of a stored document: each is as it was kept, or as nobody chose it. Keys it does not know are kept. */
export const readStoredConfig = (document: unknown): StoredAppConfig => stored.read(document);

/** The settings that a page wants to change, each checked as a whole. Absent ones are left out. */
export function validateAppConfigPatch(value: unknown): Partial<AppConfig> {
  const patch: Partial<AppConfig> = {};
  // The first failure throws, so a caller gets either the whole checked patch or nothing.
  for (const [key, wanted] of Object.entries(assertRecord(value, 'Settings'))) {
    // Comes before the test for undefined, so an unknown key is refused even without a value.
    if (!isSettingKey(key)) throw new TypeError(`Unsupported setting: ${key}`);
    // Undefined means no change: `{ zoomLevel: 1.25, theme: undefined }` gives `{ zoomLevel: 1.25
    // }`. What is stored is the result of the check, which may differ from what was sent, such as
    // a trimmed name. For a record like `memory`, the check visits each field and sees undefined
    // for a missing one; it does not merge in what was saved before.
    if (wanted !== undefined) Object.assign(patch, { [key]: SETTINGS[key].check(wanted) });
  }
  return patch;
}

/**
 * Looks at own keys only, since `in` would also accept inherited names such as `toString`. The
 * narrowed type is what lets the caller index `SETTINGS` with the key.
 */
function isSettingKey(key: string): key is keyof AppConfig {
  return Object.hasOwn(SETTINGS, key);
}
