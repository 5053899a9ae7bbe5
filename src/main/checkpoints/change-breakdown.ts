/*
 * Turns a list of changed files into totals, counts per kind and a short list of areas. Each file
 * is added to a tree of folders, where every folder sums all that lies beneath it and, apart from
 * that, what lies directly in it. The areas come from a walk down from the root that skips folders
 * holding nothing but one other folder, splits large ones and folds small parts together. The kind
 * is judged by the path alone, never by content.
 */
import { compareText } from '../../lib/compare-text.ts';
import { CHANGE_KINDS } from '../../lib/types/checkpoint.ts';
import type {
  ChangeArea,
  ChangeBreakdown,
  ChangeKind,
  CheckpointChange,
  FileLineStats,
} from '../../lib/types/checkpoint.ts';

/** Beyond these a turn has no breakdown. */
const MAX_FILES = 65_536;
/**
 * Limits the lengths of all distinct paths together, not of a single one.
 */
const MAX_PATH_CHARACTERS = 8 * 1024 * 1024;
/** A folder with more changes is shown by its parts. */
const AREA_MAX_FILES = 12;
/** A smaller part stays with its folder. */
const MIN_SPLIT_FILES = 3;

/**
 * Extensions are looked up as written, so they match in lower case only: README.MD is of kind
 * other.
 */
const EXTENSIONS: readonly (readonly [kind: ChangeKind, extensions: string])[] = [
  ['components', 'svelte vue jsx tsx'],
  ['styles', 'css scss sass less styl'],
  ['docs', 'md mdx rst txt adoc'],
  ['config', 'json jsonc yaml yml toml ini conf lock plist'],
  ['video', 'mp4 mov webm mkv avi m4v'],
  ['images', 'png jpg jpeg gif webp svg ico avif bmp tiff'],
  ['audio', 'mp3 wav ogg flac m4a aac'],
  ['code', 'ts js mjs cjs mts cts py go rs c cpp h hpp java kt swift rb php sh sql html ex exs cs dart'],
];
const KIND_BY_EXTENSION = new Map(
  EXTENSIONS.flatMap(([kind, extensions]) => extensions.split(' ').map((extension) => [extension, kind] as const)),
);
/**
 * Only the beginning has to match, so .env.local and dockerfile.dev count as well.
 */
const CONFIG_NAME = /^(?:\.env|\.gitignore|\.gitattributes|dockerfile|makefile|bun\.lockb|procfile)/;
/**
 * Matches a test folder at any depth, a Python file that begins with test_, or a name such as
 * a.test.ts or a_spec.rb.
 */
const TEST_PATH = /(?:^|\/)(?:tests?|__tests__|specs?|e2e)\/|(?:^|\/)test_[^/]*\.py$|[._-](?:test|spec)\.[^/.]+$/;

export interface ChangedFile {
  path: string;
  additions?: number;
  deletions?: number;
}

interface Totals {
  files: number;
  additions: number;
  deletions: number;
  tests: number;
}

interface Folder {
  path: string;
  name: string;
  all: Totals;
  own: Totals;
  /**
   * Keyed by the full path of the child, not by its name.
   */
  children: Map<string, Folder>;
}

/** Groups changed files by folder and by kind; nothing for more than a card can tell of. */
export function buildChangeBreakdown(changes: readonly ChangedFile[]): ChangeBreakdown | undefined {
  // A path given twice counts once, with the numbers of its last entry.
  const files = new Map(changes.map((change) => [change.path, change]));
  const characters = files.keys().reduce((sum, path) => sum + path.length, 0);
  if (files.size > MAX_FILES || characters > MAX_PATH_CHARACTERS) return undefined;
  const root = newFolder('');
  const kinds = new Map<ChangeKind, number>();
  for (const file of files.values()) {
    const kind = kindOf(file.path);
    kinds.set(kind, (kinds.get(kind) ?? 0) + 1);
    addFile(root, file, kind === 'tests');
  }
  return {
    totalFiles: files.size,
    additions: root.all.additions,
    deletions: root.all.deletions,
    areas: files.size === 0 ? [] : collectAreas(root),
    kinds: CHANGE_KINDS.flatMap((kind) => {
      const count = kinds.get(kind);
      return count ? [{ kind, files: count }] : [];
    }),
  };
}

export function breakdownOf(
  changes: readonly CheckpointChange[],
  lineStats: Record<string, FileLineStats>,
): ChangeBreakdown | undefined {
  return buildChangeBreakdown(
    changes.map(({ path }) => {
      // An own property is required, or a file named constructor would find what every object
      // inherits. Truncated stats are left out, and the file then adds zero lines.
      const stats = Object.hasOwn(lineStats, path) ? lineStats[path] : undefined;
      return { path, ...(stats && !('truncated' in stats) && stats) };
    }),
  );
}

export function kindOf(path: string): ChangeKind {
  if (TEST_PATH.test(path)) return 'tests';
  const name = path.slice(path.lastIndexOf('/') + 1);
  const dot = name.lastIndexOf('.');
  // A leading dot begins no extension: .gitignore has none and is judged by its name.
  const byExtension = dot > 0 ? KIND_BY_EXTENSION.get(name.slice(dot + 1)) : undefined;
  // A name tells of configuration before an extension tells of anything later in the list.
  const isEarlier = byExtension === 'components' || byExtension === 'styles' || byExtension === 'docs';
  return CONFIG_NAME.test(name) && !isEarlier ? 'config' : (byExtension ?? 'other');
}

function newFolder(path: string): Folder {
  const none = { files: 0, additions: 0, deletions: 0, tests: 0 };
  // Each sum needs its own copy, because add changes its first argument in place.
  return { path, name: path.slice(path.lastIndexOf('/') + 1), all: { ...none }, own: { ...none }, children: new Map() };
}

function addFile(root: Folder, { path, additions = 0, deletions = 0 }: ChangedFile, isTest: boolean): void {
  const file = { files: 1, additions, deletions, tests: isTest ? 1 : 0 };
  let folder = root;
  add(folder.all, file);
  // Every slash ends one folder: app/src/a.ts counts in the root, app and app/src, and is an own
  // file of app/src only.
  for (let end = path.indexOf('/'); end !== -1; end = path.indexOf('/', end + 1)) {
    const key = path.slice(0, end);
    const child = folder.children.get(key) ?? newFolder(key);
    folder.children.set(key, child);
    folder = child;
    add(folder.all, file);
  }
  add(folder.own, file);
}

function add(sum: Totals, other: Totals): void {
  sum.files += other.files;
  sum.additions += other.additions;
  sum.deletions += other.deletions;
  sum.tests += other.tests;
}

function collectAreas(folder: Folder): ChangeArea[] {
  const { path, name, all, own, children } = folder;
  const parts = [...children.values()].toSorted(
    (left, right) => right.all.files - left.all.files || compareText(left.name, right.name),
  );
  const [only] = parts;
  // A folder that merely leads to another is passed over: app with nothing but src in it is shown
  // as app/src.
  if (own.files === 0 && only && parts.length === 1) return collectAreas(only);
  if (all.files <= AREA_MAX_FILES) return [{ path, name, ...all }];
  const isSmall = (part: Folder) => part.all.files < MIN_SPLIT_FILES;
  // Below the root small parts are always folded. At the root this happens only if all parts are
  // small, so a small docs stays visible beside a large app.
  const folds = path !== '' || parts.every(isSmall);
  const folded = folds ? parts.filter(isSmall) : [];
  // A copy, so that folding does not change the sums of the tree.
  const rest = { ...own };
  for (const part of folded) add(rest, part.all);
  const [lone] = folded;
  // A single folded part keeps its own name if the folder has no files of its own. Two parts of 2
  // files each would appear as 4 files under the folder.
  const named = own.files === 0 && lone && folded.length === 1 ? lone : folder;
  return [
    ...parts.filter((part) => !folded.includes(part)).flatMap(collectAreas),
    ...(rest.files > 0 ? [{ path: named.path, name: named.name, ...rest }] : []),
  ];
}
