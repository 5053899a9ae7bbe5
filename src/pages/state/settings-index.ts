/*
 * Holds the table by which a setting can be found from its name or from related words, and turns a
 * page's id into its title. Each entry ties a label to the page that shows it, and pageName
 * supplies the readable title for that page. The labels are plain strings, so nothing here notices
 * when a page words its setting differently; whoever renames, moves or removes a setting has to
 * change its entry too.
 */
import { SETTINGS_PAGES, type SettingsPage } from './navigation.ts';

/**
 * Several entries may share a word in also: "larger" belongs to both Text size and Zoom, so one
 * word can lead to more than one setting.
 */
export interface SettingEntry {
  /** As it stands on its page. */
  name: string;
  /**
   * The page's id, not its title; pageName compares it with the ids in SETTINGS_PAGES.
   */
  page: SettingsPage;
  /** Other words that people look for. */
  also?: string;
}

/** Every setting that can be looked for by name. */
export const SETTINGS_INDEX: readonly SettingEntry[] = [
  { page: 'general', name: 'Theme', also: 'dark light mode colours appearance' },
  { page: 'general', name: 'Font', also: 'typeface letters' },
  { page: 'general', name: 'Text size', also: 'font larger smaller' },
  { page: 'general', name: 'Zoom', also: 'larger smaller scale' },
  { page: 'general', name: 'Contrast', also: 'accessibility' },
  { page: 'general', name: 'Files and projects open in', also: 'editor default' },
  { page: 'general', name: 'When the window closes', also: 'background tray quit exit' },
  { page: 'general', name: 'Start when you sign in to this machine', also: 'login autostart boot' },
  { page: 'general', name: 'Keep this machine awake while agents work', also: 'sleep power' },
  { page: 'general', name: 'Browser that draws the windows', also: 'chromium chrome program path' },
  { page: 'models', name: 'Begin with', also: 'default model new threads' },
  { page: 'models', name: 'Profiles', also: 'preset model permission' },
  { page: 'models', name: 'Describes pictures', also: 'image vision' },
  { page: 'models', name: 'Thread titles and summaries', also: 'names auxiliary small model' },
  { page: 'rules', name: 'A question waits', also: 'timeout approval permission card' },
  { page: 'rules', name: 'Go on after a restart', also: 'resume' },
  { page: 'rules', name: 'Go on when a limit ends', also: 'retry quota rate' },
  { page: 'rules', name: 'What every agent is told', also: 'system prompt instructions behaviour' },
  { page: 'notifications', name: 'Sounds', also: 'alert audio' },
  { page: 'notifications', name: 'Desktop notifications', also: 'notices alerts' },
  { page: 'usage', name: 'Used on this machine', also: 'cost tokens money spent' },
  { page: 'storage', name: 'Clean up once a day', also: 'delete old files disk' },
  { page: 'storage', name: 'Delete untouched files after', also: 'retention days clean' },
  { page: 'about', name: 'Version', also: 'release' },
  { page: 'about', name: 'Online account', also: 'sign in login' },
  { page: 'about', name: 'Your data', also: 'folder configuration' },
  { page: 'about', name: 'Diagnostic report', also: 'bug log support' },
  { page: 'about', name: 'Report a problem', also: 'bug issue support' },
];

/**
 * An id that SETTINGS_PAGES does not list comes back unchanged, so there is a string to show in
 * either case.
 */
export const pageName = (page: SettingsPage): string => SETTINGS_PAGES.find(({ id }) => id === page)?.name ?? page;
