/*
 * Registers the settings area with the app: its pages, its commands and a listener that opens it
 * when the window asks. The pages are described as plain data, and each hands `later` a function
 * that imports its component, so no page module is imported statically here. Commands come in two
 * kinds: a fixed list with the theme commands, and a list worked out on demand from the pages and
 * single settings found in `features`. Apart from the theme commands, which change the
 * configuration directly, everything here ends in `navigation.openSettings`, with a page id and a
 * setting name where there is one.
 */
import { Archive, Boxes, HardDrive, Info, Keyboard, ScrollText, SlidersHorizontal } from 'lucide-react';
import type { Command, Feature } from '../feature.ts';
import { later } from '../ui/later.tsx';

/**
 * One command for each theme. `as const` keeps the three literal types, so `theme` fits what
 * `settings.change` takes instead of widening to a string.
 */
const THEMES = (['light', 'dark', 'system'] as const).map((theme): Command => ({
  title: theme === 'system' ? 'Use the system’s theme' : `Use the ${theme} theme`,
  where: 'Settings',
  // Hides the command for the theme already in use. Before the configuration is loaded the left
  // side is undefined, so all three commands are offered.
  when: (workspace) => workspace.settings.config.get()?.theme !== theme,
  run: (workspace) => void workspace.settings.change({ theme }),
}));

/**
 * Archive is the one entry that gives a `Page` where the others give a `Body`. The `also` texts
 * hold further words for a setting, such as "image vision" for "Describes pictures", and
 * `commandsNow` passes them on with the command.
 */
export const settings: Feature = {
  // `void` drops what `api.on` returns, so `start` hands nothing back and the listener is not
  // ended from here.
  start: ({ api, navigation }) => void api.on('window:openSettings', () => navigation.openSettings()),
  settingsPages: [
    {
      id: 'general',
      name: 'General',
      about: 'How the app looks and behaves',
      icon: SlidersHorizontal,
      Body: later(async () => (await import('./general-settings.tsx')).GeneralSettings, { ahead: true }),
      settings: [{ name: 'Files and projects open in', also: 'editor default' }],
    },
    {
      id: 'keyboard',
      name: 'Keyboard',
      about: 'Press a button, then the new keys',
      icon: Keyboard,
      Body: later(async () => (await import('./keyboard-settings.tsx')).KeyboardSettings),
    },
    {
      id: 'models',
      name: 'Models and profiles',
      about: 'What new threads begin with, and who does small jobs',
      icon: Boxes,
      Body: later(async () => (await import('./models-settings.tsx')).ModelsSettings),
      settings: [
        { name: 'Begin with', also: 'default model new threads' },
        { name: 'Profiles', also: 'preset model permission' },
        { name: 'Describes pictures', also: 'image vision' },
        { name: 'Thread titles and summaries', also: 'names auxiliary small model' },
      ],
    },
    {
      id: 'rules',
      name: 'Rules for agents',
      about: 'When they ask, when they go on, and what they are told',
      icon: ScrollText,
      Body: later(async () => (await import('./rules-settings.tsx')).RulesSettings),
      settings: [{ name: 'What every agent is told', also: 'system prompt instructions behaviour' }],
    },
    {
      id: 'archive',
      name: 'Archive',
      about: 'What you archived, to bring back',
      icon: Archive,
      Page: later(async () => (await import('./archive-settings.tsx')).ArchiveSettings),
    },
    {
      id: 'storage',
      name: 'Storage',
      about: 'What takes room on this machine, and when it goes',
      icon: HardDrive,
      Body: later(async () => (await import('./storage-settings.tsx')).StorageSettings),
      settings: [{ name: 'Clean up once a day', also: 'delete old files disk backup' }],
    },
    {
      id: 'about',
      name: 'About',
      about: 'The version, your data and reports',
      icon: Info,
      Body: later(async () => (await import('./about-settings.tsx')).AboutSettings),
      settings: [
        { name: 'Version', also: 'release' },
        { name: 'Online account', also: 'sign in login' },
        { name: 'Your data', also: 'folder configuration' },
        { name: 'Diagnostic report', also: 'bug log support' },
        { name: 'Report a problem', also: 'bug issue support' },
      ],
    },
  ],
  commands: [
    { id: 'settings', title: 'Settings', keys: 'Mod ,', run: ({ navigation }) => navigation.openSettings() },
    ...THEMES,
  ],
  // Reads the joined lists in `features`, not the literals above, so whatever pages and settings
  // they hold become commands too. `about` and `also` are optional, hence the defaults.
  commandsNow: ({ features, navigation }) => [
    ...features.settingsPages.map(({ id, name, about = '' }) => ({
      title: name,
      where: 'Settings',
      also: about,
      isSetting: true,
      run: () => navigation.openSettings(id),
    })),
    ...features.settings.map(({ name, also = '', page, pageName }) => ({
      title: name,
      where: `Settings, ${pageName}`,
      also,
      isSetting: true,
      // The name goes along as the second argument to point at one setting within the page,
      // whereas the page commands above pass the id alone.
      run: () => navigation.openSettings(page, name),
    })),
  ],
};
