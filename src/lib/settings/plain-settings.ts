/*
 * Builds one table of settings when the module loads, with a helper call per entry that fits the
 * kind of value: a choice, an amount, a switch, a text or a path. An entry brings together the
 * starting value, the limits or options where its kind has them, and the words shown for it.
 * Amounts are kept in the unit that the entry names, so times are in milliseconds and file sizes
 * in bytes, and the constants at the top convert the rounder figures. Several defaults and limits
 * come from app-config.ts and have to be changed there.
 */
import { APP_NAME } from '../brand.ts';
import { DEFAULT_BROWSER_SEARCH_ENGINE_ID } from '../browser/search-engines.ts';
import {
  DEFAULT_BACKGROUND_WAKE_LEAD_MS,
  DEFAULT_BROWSER_HISTORY_LIMIT,
  DEFAULT_CONTRAST_LEVEL,
  DEFAULT_MAX_BACKGROUND_WAKE_HOLD_MS,
  MAX_BACKGROUND_WAKE_LEAD_MS,
  MAX_BROWSER_HISTORY_LIMIT,
  MAX_MAX_BACKGROUND_WAKE_HOLD_MS,
  MIN_MAX_BACKGROUND_WAKE_HOLD_MS,
} from '../types/app-config.ts';
import { amount, choice, flag, path, text } from './setting.ts';

/**
 * In milliseconds, the unit of the entries marked 'ms'. questionTimeoutMs starts at 5 * MINUTE =
 * 300,000 and may go down to 15,000, a quarter of a minute. Its upper end, 2 ** 31 - 1 =
 * 2,147,483,647, is a little under 25 days. setTimeout keeps its delay in a signed 32-bit number,
 * so one millisecond more would fire almost at once and not wait. The value stays an ordinary
 * number, so it passes the maximum of its entry like any other amount.
 */
const MINUTE = 60_000;
/**
 * 1,024 * 1,024 bytes. For conflictFileMaxBytes the default of 1.5 gives 1,572,864 bytes, the
 * minimum of a sixteenth gives 65,536 and the maximum of 32 gives 33,554,432. Its steps are
 * written in megabytes and multiplied afterwards, so 0.5 becomes 524,288. The factors used are
 * whole numbers, halves or a sixteenth, which come out as whole bytes; a step of 0.3 would give
 * 314,572.8.
 */
const MEGABYTE = 1_048_576;
/** Stands for no end. No timer knows a longer time. */
export const UNTIL_ANSWERED_MS = 2 ** 31 - 1;
/**
 * Writes the steps of a time setting in minutes and keeps their order: minutes(0, 1, 5) gives 0,
 * 60,000 and 300,000. The results have to lie within the minimum and maximum of the entry, which
 * are in milliseconds. questionTimeoutMs adds UNTIL_ANSWERED_MS after these steps, as it is no
 * whole number of minutes. Its names table uses the same constant as the key, so the step and its
 * wording must change together, or the words no longer belong to a step.
 */
const minutes = (...amounts: number[]): number[] => amounts.map((each) => each * MINUTE);

/** When a model that nobody uses leaves the memory. */
export const UNLOAD_TIMES = [
  { value: '5m', label: 'After 5 minutes' },
  { value: '15m', label: 'After 15 minutes' },
  { value: '30m', label: 'After 30 minutes' },
  { value: '1h', label: 'After an hour' },
  { value: '4h', label: 'After 4 hours' },
  { value: 'keep', label: 'Never' },
] as const;

/**
 * Each is one row: its value while nobody chose, what else it may be, and its words. A row with a place is drawn there
 * and found by its words. Defaults are written to disk at the first start, so a new one does not reach existing users.
 */
export const PLAIN_SETTINGS = {
  theme: choice(
    'system',
    [
      { value: 'system', label: 'Like the system' },
      { value: 'light', label: 'Light' },
      { value: 'dark', label: 'Dark' },
    ],
    { name: 'Theme', also: 'dark light mode colours appearance', at: 'general/look' },
  ),
  /** Empty for the app's own font. */
  fontFamily: text('', 200, { name: 'Font', also: 'typeface letters', at: 'general/look' }),
  appFontSize: amount(
    13,
    { minimum: 11, maximum: 20, steps: [11, 12, 13, 14, 15, 16, 18, 20], unit: 'px' },
    { name: 'Text size', also: 'font larger smaller', at: 'general/look' },
  ),
  /** A factor; 1 is the natural size. */
  zoomLevel: amount(
    1,
    { minimum: 0.5, maximum: 2, steps: [0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2], unit: 'share' },
    {
      name: 'Zoom',
      note: 'Makes everything larger or smaller, not only text.',
      also: 'larger smaller scale',
      at: 'general/look',
    },
  ),
  contrastLevel: choice(
    DEFAULT_CONTRAST_LEVEL,
    [
      { value: 'normal', label: 'Normal' },
      { value: 'more', label: 'More' },
      { value: 'intense', label: 'Intense' },
    ],
    { name: 'Contrast', also: 'accessibility', at: 'general/look' },
  ),

  backgroundMode: choice(
    'scheduled',
    [
      { value: 'off', label: 'Quit', note: 'Running turns stop, after a question.' },
      {
        value: 'scheduled',
        label: 'Finish the work first',
        note: `${APP_NAME} goes on without a window until nothing is left to do. The desktop must show its icon.`,
      },
      { value: 'always', label: 'Keep running', note: `${APP_NAME} stays until you quit it.` },
    ],
    { name: 'When the window closes', also: 'background tray quit exit', at: 'general/machine' },
  ),
  launchAtLogin: flag(false, {
    name: 'Start when you sign in to this machine',
    also: 'login autostart boot',
    at: 'general/machine',
  }),
  launchAtLoginPrompted: flag(false, { name: 'Asked whether to start at sign-in' }),
  keepAwakeWhileWorking: flag(true, {
    name: 'Keep this machine awake while agents work',
    also: 'sleep power',
    at: 'general/machine',
  }),
  backgroundWakeLeadMs: amount(
    DEFAULT_BACKGROUND_WAKE_LEAD_MS,
    {
      minimum: 0,
      maximum: MAX_BACKGROUND_WAKE_LEAD_MS,
      isClamped: true,
      steps: minutes(0, 1, 2, 5, 15, 30),
      unit: 'ms',
    },
    { name: 'Stay awake before planned work', note: 'So that assistants begin when they are due.' },
  ),
  maxBackgroundWakeHoldMs: amount(
    DEFAULT_MAX_BACKGROUND_WAKE_HOLD_MS,
    {
      minimum: MIN_MAX_BACKGROUND_WAKE_HOLD_MS,
      maximum: MAX_MAX_BACKGROUND_WAKE_HOLD_MS,
      isClamped: true,
      steps: minutes(1, 5, 10, 30, 60),
      unit: 'ms',
    },
    { name: 'Stay awake for planned work at most', note: 'Should it not begin, the machine may sleep again.' },
  ),
  browserExecutablePath: path({
    name: 'Browser that draws the windows',
    note: 'The path of a Chromium or Chrome, used from the next start on. Without one the app looks for it.',
    placeholder: 'Found by itself',
    also: 'chromium chrome program path',
    at: 'general/program',
  }),
  preferredEditor: text('', 128, { name: 'Files and projects open in' }),
  lastFolderDialogPath: path({ name: 'Last folder' }),
  lastAttachmentDialogPath: path({ name: 'Last attachment folder' }),

  switcherTerminalTabs: flag(true, {
    name: 'Terminals in the switcher',
    also: 'ctrl tab recent',
    at: 'keyboard/switcher',
  }),
  switcherFileTabs: flag(true, { name: 'Files in the switcher', also: 'ctrl tab recent', at: 'keyboard/switcher' }),
  switcherThreadBrowserTabs: flag(true, {
    name: 'Browser tabs in the switcher',
    also: 'ctrl tab recent',
    at: 'keyboard/switcher',
  }),

  browserSearchEngine: text(DEFAULT_BROWSER_SEARCH_ENGINE_ID, 128, { name: 'Search engine' }),
  browserHistoryLimit: amount(
    DEFAULT_BROWSER_HISTORY_LIMIT,
    {
      minimum: 1,
      maximum: MAX_BROWSER_HISTORY_LIMIT,
      steps: [100, 500, 1_000, 5_000, MAX_BROWSER_HISTORY_LIMIT],
      unit: 'count',
    },
    {
      name: 'Pages in the history',
      note: 'For each box. The oldest go first.',
      also: 'browser limit clear',
      at: 'general/browser',
    },
  ),
  allowSiteKeymapOverride: flag(false, {
    name: 'Site shortcuts',
    note: 'A site that has keys of its own gets them first. The keys for tabs and the address stay yours.',
    also: 'browser keys override',
    at: 'keyboard/browser',
  }),
  conflictFileMaxBytes: amount(
    1.5 * MEGABYTE,
    {
      minimum: MEGABYTE / 16,
      maximum: 32 * MEGABYTE,
      steps: [0.5, 1.5, 4, 16, 32].map((megabytes) => megabytes * MEGABYTE),
      unit: 'bytes',
    },
    {
      name: 'Largest conflicted file',
      note: 'Of a larger one you take a whole side, or resolve it in another editor.',
      also: 'git merge size',
      at: 'general/git',
    },
  ),

  questionTimeoutMs: amount(
    5 * MINUTE,
    {
      minimum: 15_000,
      maximum: UNTIL_ANSWERED_MS,
      steps: [...minutes(1, 5, 15, 30, 60, 240), UNTIL_ANSWERED_MS],
      unit: 'ms',
      names: { [UNTIL_ANSWERED_MS]: 'Until I answer' },
    },
    {
      name: 'A question waits',
      note: 'Then a question gets the answer that the agent recommends, if it does, and a permission is refused. The time starts when you leave.',
      also: 'timeout approval permission card never for ever',
      at: 'rules/questions',
    },
  ),
  agentQuestionCap: amount(
    4,
    { minimum: 1, maximum: 10, steps: [1, 2, 3, 4, 5, 6, 8, 10], unit: 'count' },
    { name: 'Questions at once', note: 'As many as Codex CLI may put on one card.' },
  ),
  resumeWorkOnRestart: flag(true, {
    name: 'Go on after a restart',
    note: 'Threads that were at work when the app ended start again with it.',
    also: 'resume',
    at: 'rules/alone',
  }),
  autoRetryAfterReset: flag(true, {
    name: 'Go on when a limit ends',
    note: 'A thread that ran into a usage limit starts again when the limit ends.',
    also: 'retry quota rate',
    at: 'rules/alone',
  }),
  // Missed runs cost money, so they wait for a word from the user.
  autoRunMissedAssistantRuns: flag(false, {
    name: 'Make up for the missed runs of assistants',
    note: 'After an absence the oldest start first, five at a time. Otherwise they wait for you.',
    also: 'schedule catch up',
    at: 'rules/alone',
  }),
  capacityProbes: flag(false, {
    name: 'Tell them what each account has left',
    note: 'Each time they look for a place for the work, every provider is asked for its limits.',
    also: 'orchestrate capacity limits',
    at: 'rules/others',
  }),
  /** How agents address the user. */
  userName: text('', 80, {
    name: 'What Orvo calls you',
    placeholder: 'Nothing yet',
    also: 'my name',
    at: 'rules/others',
  }),
  allowPrototypeExternalCdn: flag(true, {
    name: 'Prototypes may load from outside',
    note: 'Fonts, styles and packages of well-known hosts, and of those below. Otherwise a prototype has only its own files.',
    also: 'cdn hosts',
    at: 'rules/prototypes',
  }),
  llamaCppUnload: choice('30m', UNLOAD_TIMES, {
    name: 'Unload a model that nobody uses',
    note: 'Of those that the app runs itself, for search and dictation.',
  }),

  tdlCleanupRetentionDays: amount(
    14,
    { minimum: 1, maximum: 365, isClamped: true, steps: [3, 7, 14, 30, 90, 365], unit: 'days' },
    {
      name: 'Delete untouched files after',
      note: 'Only the kinds that are ticked below.',
      also: 'retention days clean',
      at: 'storage/clean-up',
    },
  ),
  updateChannel: choice(
    'latest',
    [
      { value: 'latest', label: 'Stable' },
      { value: 'nightly', label: 'Nightly' },
    ],
    {
      name: 'Update channel',
      note: 'Nightly versions bring news early, and faults with them.',
      also: 'nightly stable prerelease',
      at: 'about/updates',
    },
  ),
  shareAnonymousUsage: flag(true, {
    name: 'Share anonymous usage',
    note: 'Once a day: that the app is in use, its version and the kind of system. A build that names no address for it sends nothing.',
    also: 'telemetry privacy analytics',
    at: 'about/reports',
  }),
};
