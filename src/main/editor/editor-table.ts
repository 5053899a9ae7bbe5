/**
 * Holds the fixed list of programs in which a project can be opened, together with lookups drawn
 * from it. A row pairs an id with a display name and with the ways to reach the program:
 * application names for macOS, a command for the search path, or neither, as for the system
 * default. A row without `macApps`, such as Kate, offers nothing to look for on macOS, and one
 * without `cli`, such as iTerm2, has no command. The id set follows from the table, whereas the
 * terminal ids and the system's terminal commands are kept by hand beside it.
 */
export interface EditorDefinition {
  id: string;
  name: string;
  /** Application names on macOS; the first is the one that is launched. */
  macApps?: readonly string[];
  /** Its program on the search path. */
  cli?: string;
}

/**
 * The display name doubles as the first macOS application name and the editions follow it: Rider
 * gets `macApps` of 'Rider' and then 'JetBrains Rider'. With no editions, as for GoLand, the list
 * holds the name alone.
 */
const jetbrains = (id: string, name: string, cli: string, ...editions: string[]): EditorDefinition => ({
  id,
  name,
  cli,
  macApps: [name, ...editions],
});

/** In the order people see them. */
export const EDITOR_DEFINITIONS: readonly EditorDefinition[] = [
  { id: 'system', name: 'System Default' },
  { id: 'vscode', name: 'Visual Studio Code', macApps: ['Visual Studio Code'], cli: 'code' },
  {
    id: 'vscode-insiders',
    name: 'Visual Studio Code Insiders',
    macApps: ['Visual Studio Code - Insiders'],
    cli: 'code-insiders',
  },
  { id: 'vscodium', name: 'VSCodium', macApps: ['VSCodium'], cli: 'codium' },
  { id: 'cursor', name: 'Cursor', macApps: ['Cursor'], cli: 'cursor' },
  { id: 'windsurf', name: 'Windsurf', macApps: ['Windsurf'], cli: 'windsurf' },
  { id: 'zed', name: 'Zed', macApps: ['Zed', 'Zed Preview'], cli: 'zed' },
  { id: 'sublime', name: 'Sublime Text', macApps: ['Sublime Text'], cli: 'subl' },
  jetbrains('intellij', 'IntelliJ IDEA', 'idea', 'IntelliJ IDEA CE', 'IntelliJ IDEA Ultimate'),
  jetbrains('webstorm', 'WebStorm', 'webstorm'),
  jetbrains('pycharm', 'PyCharm', 'pycharm', 'PyCharm CE', 'PyCharm Professional Edition'),
  jetbrains('phpstorm', 'PhpStorm', 'phpstorm'),
  jetbrains('goland', 'GoLand', 'goland'),
  jetbrains('rubymine', 'RubyMine', 'rubymine'),
  jetbrains('clion', 'CLion', 'clion'),
  jetbrains('rider', 'Rider', 'rider', 'JetBrains Rider'),
  jetbrains('rustrover', 'RustRover', 'rustrover'),
  { id: 'android-studio', name: 'Android Studio', macApps: ['Android Studio'], cli: 'studio' },
  { id: 'xcode', name: 'Xcode', macApps: ['Xcode'], cli: 'xed' },
  { id: 'emacs', name: 'Emacs', macApps: ['Emacs'], cli: 'emacs' },
  { id: 'kate', name: 'Kate', cli: 'kate' },
  { id: 'gnome-text-editor', name: 'Text Editor', cli: 'gnome-text-editor' },
  { id: 'terminal', name: 'Terminal', macApps: ['Terminal'] },
  { id: 'iterm2', name: 'iTerm2', macApps: ['iTerm'] },
  { id: 'warp', name: 'Warp', macApps: ['Warp'], cli: 'warp-terminal' },
  { id: 'cmux', name: 'cmux', macApps: ['cmux'], cli: 'cmux' },
  { id: 'ghostty', name: 'Ghostty', macApps: ['Ghostty'], cli: 'ghostty' },
  { id: 'kitty', name: 'kitty', macApps: ['kitty'], cli: 'kitty' },
  { id: 'alacritty', name: 'Alacritty', macApps: ['Alacritty'], cli: 'alacritty' },
];

/**
 * Built from the table, so a new row is known here without a second edit. Two rows with one id
 * would fall together silently.
 */
export const EDITOR_IDS: ReadonlySet<string> = new Set(EDITOR_DEFINITIONS.map(({ id }) => id));
/**
 * These repeat ids of the table as plain strings, so the compiler does not notice when a row is
 * renamed and its entry here is not.
 */
export const TERMINAL_EDITOR_IDS: ReadonlySet<string> = new Set([
  'terminal',
  'iterm2',
  'warp',
  'cmux',
  'ghostty',
  'kitty',
  'alacritty',
]);

/** The first that is installed is the system's own terminal. */
export const SYSTEM_TERMINAL_CANDIDATES: Readonly<Partial<Record<NodeJS.Platform, readonly string[]>>> = {
  win32: ['wt.exe', 'powershell.exe', 'cmd.exe'],
  linux: ['x-terminal-emulator', 'gnome-terminal', 'konsole', 'xfce4-terminal', 'mate-terminal', 'tilix', 'xterm'],
};
