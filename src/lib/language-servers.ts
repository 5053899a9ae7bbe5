/*
 * Holds the language servers offered by default, maps their commands to packages that can be
 * installed, and checks a list that a user supplies. The defaults and the checked list share one
 * entry shape, so a consumer can treat them alike. Validation takes unknown input, bounds its
 * overall size first, then walks the entries in order through small field readers that return a
 * typed value or throw. Nothing is repaired by dropping it: one bad field rejects the entire list.
 */
import type { IdeLanguageServer } from './types/app-config.ts';
import { isRecord, type UnknownRecord } from './validation.ts';

/**
 * The refusal in validateIdeLanguageServers spells this limit and the next one out as text, so a
 * change here needs a change there.
 */
const MAX_LANGUAGE_SERVERS = 32;
/**
 * Counted in UTF-8 bytes of the serialized list: 128 × 1024 = 131,072.
 */
const MAX_LIST_BYTES = 131_072;
const MAX_TEXT = 4_096;

/**
 * Extension to language ID. As object keys, the extensions of one default server cannot repeat.
 */
type Languages = Record<string, string>;

/**
 * Expands the short form used in the table below: the map { '.go': 'go' } becomes the list [{
 * extension: '.go', languageId: 'go' }].
 */
function builtIn(
  id: string,
  name: string,
  command: string,
  args: string[],
  languages: Languages,
  rootMarkers: string[] = [],
  given: Partial<IdeLanguageServer> = {},
): IdeLanguageServer {
  // The spread of given comes last, so it wins over the defaults above it. It replaces a whole
  // field and merges nothing: a given settings object takes the place of the empty one.
  return {
    id,
    name,
    enabled: true,
    command,
    args,
    languages: Object.entries(languages).map(([extension, languageId]) => ({ extension, languageId })),
    env: {},
    rootMarkers,
    initializationOptions: {},
    settings: {},
    ...given,
  };
}

/**
 * One array shared by the default entries that use it. builtIn stores the reference, so changing
 * the args of one entry in place would change the others too.
 */
const STDIO = ['--stdio'];

/** They apply while the user has saved no list. */
export const DEFAULT_IDE_LANGUAGE_SERVERS: readonly IdeLanguageServer[] = [
  builtIn(
    'typescript',
    'JavaScript / TypeScript',
    'typescript-language-server',
    STDIO,
    {
      '.ts': 'typescript',
      '.mts': 'typescript',
      '.cts': 'typescript',
      '.tsx': 'typescriptreact',
      '.js': 'javascript',
      '.mjs': 'javascript',
      '.cjs': 'javascript',
      '.jsx': 'javascriptreact',
    },
    ['tsconfig.json', 'jsconfig.json', 'package.json'],
    {
      initializationOptions: {
        tsserver: { useSyntaxServer: 'never' },
        disableAutomaticTypingAcquisition: true,
        // In megabytes: with less, its server dies in a project of some size.
        maxTsServerMemory: 3072,
      },
    },
  ),
  builtIn('svelte', 'Svelte', 'svelteserver', STDIO, { '.svelte': 'svelte' }, [
    'svelte.config.js',
    'svelte.config.ts',
    'package.json',
  ]),
  builtIn('python', 'Python / Pyright', 'pyright-langserver', STDIO, { '.py': 'python', '.pyi': 'python' }, [
    'pyproject.toml',
    'pyrightconfig.json',
    'setup.py',
  ]),
  builtIn('go', 'Go', 'gopls', [], { '.go': 'go' }, ['go.work', 'go.mod']),
  builtIn('php', 'PHP / Intelephense', 'intelephense', STDIO, { '.php': 'php', '.phtml': 'php' }, ['composer.json']),
  builtIn('rust', 'Rust', 'rust-analyzer', [], { '.rs': 'rust' }, ['Cargo.toml']),
  builtIn('clang', 'C / C++', 'clangd', [], { '.c': 'c', '.h': 'c', '.cpp': 'cpp', '.cc': 'cpp', '.hpp': 'cpp' }, [
    'compile_commands.json',
    '.clangd',
  ]),
  // The next three fail, or keep silent, while a section they ask for is missing.
  builtIn('css', 'CSS', 'vscode-css-language-server', STDIO, { '.css': 'css', '.scss': 'scss', '.less': 'less' }, [], {
    settings: { css: {}, scss: {}, less: {} },
  }),
  builtIn('html', 'HTML', 'vscode-html-language-server', STDIO, { '.html': 'html', '.htm': 'html' }, [], {
    settings: { html: {}, css: {}, javascript: {} },
  }),
  builtIn('json', 'JSON', 'vscode-json-language-server', STDIO, { '.json': 'json', '.jsonc': 'jsonc' }, [], {
    settings: { json: { validate: { enable: true } } },
  }),
  builtIn(
    'tailwindcss',
    'Tailwind CSS',
    'tailwindcss-language-server',
    STDIO,
    {
      '.css': 'css',
      '.scss': 'scss',
      '.html': 'html',
      '.svelte': 'svelte',
      '.vue': 'vue',
      '.astro': 'astro',
      '.jsx': 'javascriptreact',
      '.tsx': 'typescriptreact',
    },
    ['tailwind.config.js', 'tailwind.config.ts', 'tailwind.config.cjs', 'tailwind.config.mjs', 'package.json'],
    {
      settings: {
        tailwindCSS: {
          classAttributes: ['class', 'className', 'class:list'],
          classFunctions: ['clsx', 'cva', 'cn', 'twMerge', 'classNames'],
          emmetCompletions: false,
          showPixelEquivalents: true,
          rootFontSize: 16,
        },
      },
    },
  ),
];

/**
 * Three commands come from this one package, so their table entries share the list.
 */
const LANGUAGE_PAGES = ['vscode-langservers-extracted@latest'];

/** What the app installs for a server's command; the first package brings the command. */
const IDE_SERVER_PACKAGES: Readonly<Record<string, readonly string[]>> = {
  'typescript-language-server': ['typescript-language-server@latest', 'typescript@^6.0.3'],
  svelteserver: ['svelte-language-server@latest', 'typescript@^6.0.3', 'svelte@latest'],
  'pyright-langserver': ['pyright@latest'],
  intelephense: ['intelephense@latest'],
  'vscode-css-language-server': LANGUAGE_PAGES,
  'vscode-html-language-server': LANGUAGE_PAGES,
  'vscode-json-language-server': LANGUAGE_PAGES,
  'tailwindcss-language-server': ['@tailwindcss/language-server@latest'],
};

/** Undefined for a server that the user installs. */
export const packagesForCommand = (command: string): readonly string[] | undefined =>
  Object.hasOwn(IDE_SERVER_PACKAGES, command) ? IDE_SERVER_PACKAGES[command] : undefined;

/** The name of the package that brings a server's command. */
export const packageOfCommand = (command: string): string | undefined =>
  packagesForCommand(command)?.[0]?.replace(/(?<=.)@.*$/, '');

/** A user's list of servers; throws the first problem in it as a sentence. */
export function validateIdeLanguageServers(input: unknown): IdeLanguageServer[] {
  // The order matters: the cheap type and count checks run before the list is serialized to
  // measure it.
  if (!Array.isArray(input) || input.length > MAX_LANGUAGE_SERVERS || bytesOf(input) > MAX_LIST_BYTES)
    throw new TypeError('Provide up to 32 language servers, within 128 KiB of JSON');
  // Lives across the entries of one call, which is how a second use of an ID is noticed.
  const ids = new Set<string>();
  return input.map((entry: unknown) => {
    if (!isRecord(entry)) throw new TypeError('Each language server must be an object');
    // The ID arrives trimmed, so " go " and "go" count as the same one. Case still matters: "Go"
    // and "go" may stand side by side.
    const id = text(entry['id'], 'Server ID', 80);
    if (!/^[\w-]+$/.test(id) || ids.has(id))
      throw new TypeError('Server IDs must be unique and contain only letters, numbers, hyphens or underscores');
    ids.add(id);
    const { enabled } = entry;
    if (typeof enabled !== 'boolean') throw new TypeError('Server enabled must be a boolean');
    // These fields are read before the name, the command and the two option objects, which are
    // checked inside the returned literal. An entry with both a bad language list and a blank name
    // therefore reports the languages.
    const args = argumentsOf(entry['args']);
    const languages = languagesOf(entry['languages']);
    const env = environmentOf(entry['env']);
    const rootMarkers = markersOf(entry['rootMarkers']);
    // Built from the known fields alone, so extra keys in the input are left behind.
    return {
      id,
      name: text(entry['name'], 'Server name', 120),
      enabled,
      command: text(entry['command'], 'Executable'),
      args,
      languages,
      env,
      rootMarkers,
      initializationOptions: jsonObject(entry['initializationOptions'], 'Initialization options'),
      settings: jsonObject(entry['settings'], 'Server settings'),
    };
  });
}

/**
 * Unlike the fields read by text, arguments may be empty and keep their outer spaces, since both
 * can carry meaning on a command line.
 */
function argumentsOf(value: unknown): string[] {
  if (!Array.isArray(value) || value.length > 64 || !value.every(isPlainText))
    throw new TypeError('Arguments must be an array of at most 64 strings');
  // The caller's own array, not a copy.
  return value;
}

function languagesOf(value: unknown): IdeLanguageServer['languages'] {
  // An empty list is refused too.
  if (!Array.isArray(value) || value.length === 0 || value.length > 64)
    throw new TypeError('Provide at least one language mapping, up to 64');
  // Uniqueness holds within one server only. Two servers may claim the same extension, as the
  // default CSS and Tailwind CSS entries both do with .css.
  const extensions = new Set<string>();
  return value.map((mapping: unknown) => {
    if (!isRecord(mapping)) throw new TypeError('Language mappings must be objects');
    // Lower case comes before the duplicate check, so ".TS" after ".ts" is refused as a repeat.
    const extension = text(mapping['extension'], 'Extension', 40).toLowerCase();
    // After the dot a letter or digit must follow: ".d.ts" and ".c++" pass, while "ts", "." and
    // "..ts" fail.
    if (!/^\.[a-z0-9][\w.+-]*$/.test(extension) || extensions.has(extension))
      throw new TypeError('Extensions must be unique and begin with a dot, for example .ts');
    extensions.add(extension);
    return { extension, languageId: text(mapping['languageId'], 'LSP language ID', 80) };
  });
}

function environmentOf(value: unknown): Record<string, string> {
  // A missing environment reads as an empty one.
  const entries = Object.entries(jsonObject(value, 'Environment'));
  // The filter narrows the pair type and also serves as the check: with { PATH: '/bin', '1X': 'a'
  // } there are two entries but one valid pair, so the comparison below throws instead of losing
  // 1X silently.
  const valid = entries.filter(
    (entry): entry is [string, string] => /^[A-Za-z_]\w*$/.test(entry[0]) && isPlainText(entry[1]),
  );
  if (entries.length > 64 || valid.length < entries.length)
    throw new TypeError('Environment must contain up to 64 named string values');
  return Object.fromEntries(valid);
}

/**
 * The default covers undefined only; null reaches the array check and is refused.
 */
function markersOf(value: unknown = []): string[] {
  const isMarker = (marker: unknown): marker is string =>
    typeof marker === 'string' &&
    marker.trim() !== '' &&
    marker.trim() !== '..' &&
    marker.length <= 120 &&
    !/[/\\\0]/.test(marker);
  // Length is measured before trimming, and a marker with a slash, a backslash or a NUL fails, so
  // each one stays a single name and not a path.
  if (!Array.isArray(value) || value.length > 16 || !value.every(isMarker))
    throw new TypeError('Root markers must be up to 16 file or directory names');
  return value.map((marker) => marker.trim());
}

/**
 * The limit applies to the raw value and the result is trimmed: an ID of 80 characters plus one
 * trailing space is 81 long and fails. The label starts the message that the user reads.
 */
function text(value: unknown, label: string, limit = MAX_TEXT): string {
  if (typeof value !== 'string' || value.trim() === '' || value.length > limit || value.includes('\0'))
    throw new TypeError(`${label} must be a non-empty string, at most ${limit} characters`);
  return value.trim();
}

function isPlainText(value: unknown): value is string {
  return typeof value === 'string' && value.length <= MAX_TEXT && !value.includes('\0');
}

/**
 * Gives back the same object it was handed; only its outer type is checked here, not what lies
 * inside.
 */
function jsonObject(value: unknown, label: string): UnknownRecord {
  if (value === undefined) return {};
  if (!isRecord(value)) throw new TypeError(`${label} must be a JSON object`);
  return value;
}

/**
 * JSON.stringify throws on a cycle or a BigInt. Infinity then exceeds the limit, so such input
 * gets the ordinary refusal.
 */
function bytesOf(value: unknown): number {
  try {
    return new TextEncoder().encode(JSON.stringify(value)).length;
  } catch {
    return Number.POSITIVE_INFINITY;
  }
}
