import { globMatcher } from '../../lib/glob-matcher.ts';

/** How the folders of a project are looked at. All paths are absolute. */
export interface FolderFiles {
  /** The names in a folder, as far as they can be read. */
  list(folder: string): readonly string[];
  /** The text of a small file; nothing when it can't be read. */
  read(path: string): string | undefined;
  /** What a file begins with, by a sign for each byte. */
  start?(path: string): string;
}

/** Programs alone give files such endings and names, and make them again. */
const MADE_FILE = /\.(?:py[co]|class|l?o|tsbuildinfo|gc(?:da|no))$|^(?:\.DS_Store|Thumbs\.db|\.eslintcache)$/;
const OBJECT = /\.l?o$/;
/** What compilers link objects to, by its name and its first bytes. */
const MAYBE_LINKED = /^[^.]+$|\.(?:a|so(?:\.[\d.]+)?|dylib|dll|exe)$/;
const LINKED = /^(?:\x7fELF|!<arch>|MZ|[\xce\xcf]\xfa\xed\xfe|\xca\xfe\xba\xbe)/;
/** The same of folders, in which nothing but copies lies. */
const CACHE_FOLDER =
  /^(?:__pycache__|\.(?:pytest|mypy|ruff)_cache|\.tox|\.nox|\.deps|\.libs|CMakeFiles|autom4te\.cache|.+\.egg-info)$/;
/** Folders that packages are installed into, or a web tool writes to, where the description of the packages lies beside them. */
const PACKAGE_FOLDER =
  /^(?:node_modules|bower_components|\.(?:next|nuxt|output|svelte-kit|turbo|parcel-cache|vite|astro|angular|docusaurus|expo))$/;
const PACKAGE_DESCRIPTION = /^(?:package|bower|deno)\.jsonc?$/;
/** People use such names, too: only what git ignores where something is built counts. */
const OUTPUT =
  /^(?:dist|build|_build|out|target|bin|obj|vendor|deps|Pods|DerivedData|\.dart_tool|\.cache|tmp|logs?|htmlcov|coverage(?:\.\w+)?|\.coverage|\.gradle|storybook-static|.+\.log)$/;
const BUILD_DESCRIPTION =
  /^(?:package\.json|deno\.jsonc?|tsconfig\.json|(?:GNU)?[Mm]akefile|CMakeLists\.txt|meson\.build|configure(?:\.ac)?|Cargo\.toml|go\.mod|pom\.xml|build\.(?:gradle(?:\.kts)?|sbt|xml|zig)|pyproject\.toml|setup\.(?:py|cfg)|Gemfile|Rakefile|composer\.json|Podfile|mix\.exs|pubspec\.yaml|Package\.swift|MODULE\.bazel|WORKSPACE|justfile|.+\.(?:sln|csproj|fsproj|cabal|gemspec))$/;

/** No path is longer, and a text of a clone can be anything. */
const MAX_RULE_LENGTH = 4_096;

/** What the program that made a folder leaves in it, unless such names say that sources lie there as well. */
const MARKS: readonly [mark: string, besideSources?: RegExp][] = [
  ['CACHEDIR.TAG'],
  ['CMakeCache.txt', /^CMakeLists\.txt$/],
  ['meson-info', /^meson\.build$/],
  // Some make the environment of a program right in its folder.
  ['pyvenv.cfg', /^(?!(?:bin|include|lib|lib64|share|Scripts|Include|Lib|pyvenv\.cfg|\.gitignore|\.lock)$)/],
  ['.package-lock.json'],
  ['.yarn-integrity'],
  ['.modules.yaml'],
];

/** By the names in a folder: whether a build, an installation or a test has made it, and would do so again. */
export function hasMakersMark(names: readonly string[]): boolean {
  // Most folders have none.
  return MARKS.some(
    ([mark, besideSources]) => names.includes(mark) && !names.some((name) => besideSources?.test(name)),
  );
}

/**
 * Tells what of a project builds, installations and tests have made, and would make again, from what people did: by what only
 * programs write, and by what it was made from or left by its maker. In doubt it is somebody's work. Paths are relative to the root.
 */
export class BuildOutput {
  readonly #root: string;
  readonly #files: FolderFiles;
  readonly #names = new Map<string, readonly string[]>();
  readonly #ignored = new Map<string, (path: string, name: string) => boolean | undefined>();

  constructor(root: string, files: FolderFiles) {
    this.#root = root;
    this.#files = files;
  }

  /** A path that isn't there yet counts, too. */
  isMade(path: string): boolean {
    const names = path.split('/').filter(Boolean);
    return names.some((name, index) => {
      const place = names.slice(0, index + 1).join('/');
      const isLast = index === names.length - 1;
      return this.isMadeByName(place) || (isLast && this.isMadeFile(place, name)) || hasMakersMark(this.#list(place));
    });
  }

  /** What was read already. */
  noteNames(folder: string, names: readonly string[]): void {
    this.#names.set(folder, names);
  }

  isMadeFile(path: string, name: string): boolean {
    if (MADE_FILE.test(name)) return true;
    if (name.endsWith('.log')) return this.isMadeByName(path);
    return (
      MAYBE_LINKED.test(name) &&
      this.#list(split(path)[0]).some((each) => OBJECT.test(each)) &&
      LINKED.test(this.#files.start?.(`${this.#root}/${path}`) ?? '')
    );
  }

  isCache(name: string): boolean {
    return CACHE_FOLDER.test(name);
  }

  /** Without a look into it. */
  isMadeByName(path: string): boolean {
    const [folder, name] = split(path);
    if (CACHE_FOLDER.test(name)) return true;
    if (PACKAGE_FOLDER.test(name)) return this.#list(folder).some((each) => PACKAGE_DESCRIPTION.test(each));
    return OUTPUT.test(name) && this.#isIgnored(path, name) && this.#isBuiltAround(folder);
  }

  /** Whether git keeps no version of it, or of a folder around it. */
  isIgnored(path: string): boolean {
    const [folder, name] = split(path);
    return name !== '' && (this.#isIgnored(path, name) || this.isIgnored(folder));
  }

  #list(folder: string): readonly string[] {
    const known = this.#names.get(folder) ?? this.#files.list(`${this.#root}/${folder}`);
    this.#names.set(folder, known);
    return known;
  }

  #isBuiltAround(folder: string): boolean {
    return (
      this.#list(folder).some((name) => BUILD_DESCRIPTION.test(name)) ||
      (folder !== '' && this.#isBuiltAround(split(folder)[0]))
    );
  }

  /** The nearest file with a rule for it decides, in it the last one. */
  #isIgnored(path: string, name: string): boolean {
    for (let [folder] = split(path); ; [folder] = split(folder)) {
      const answer = this.#rulesOf(folder)(folder === '' ? path : path.slice(folder.length + 1), name);
      if (answer !== undefined || folder === '') return answer === true;
    }
  }

  #rulesOf(folder: string): (path: string, name: string) => boolean | undefined {
    const known = this.#ignored.get(folder);
    if (known) return known;
    const text = this.#files.read(`${this.#root}/${folder === '' ? '' : `${folder}/`}.gitignore`) ?? '';
    const rules = text.split('\n').flatMap((line) => {
      const rule = line
        .trim()
        .replace(/^!/, '')
        .replace(/\/(?:\*{1,2})?$/, '');
      if (rule === '' || rule.startsWith('#') || rule.length > MAX_RULE_LENGTH) return [];
      return {
        matches: globMatcher(rule.replace(/^\//, '')),
        isWhole: rule.includes('/'),
        ignores: !line.startsWith('!'),
      };
    });
    const answer = (path: string, name: string) =>
      rules.findLast(({ matches, isWhole }) => matches(isWhole ? path : name))?.ignores;
    this.#ignored.set(folder, answer);
    return answer;
  }
}

function split(path: string): [folder: string, name: string] {
  const end = path.lastIndexOf('/');
  return [path.slice(0, Math.max(end, 0)), path.slice(end + 1)];
}
