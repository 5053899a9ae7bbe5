/*
 * Finds the text of the scripts that a command such as `npm run build` would start, with the
 * folder each runs in. The command's words are first sorted into options, package and script name;
 * then the nearest manifest upwards is found, and from it the packages concerned. The wanted names
 * are looked up in each of their manifests. Where the command starts an installed program instead,
 * the result is that program's own command line. An unknown program gives an empty list.
 */
import { basename } from 'node:path';
import { globMatcher } from '../../../lib/glob-matcher.ts';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { posixWord } from '../../../lib/commands/shell-words.ts';
import { parentPath, resolvePath } from '../../../lib/path-text.ts';
import type { PolicyFiles } from '../../../lib/types/permission.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { recordOf, textOf } from '../../../lib/wire-readers.ts';
import type { Script } from './program-texts.ts';

interface Manifest {
  program: RegExp;
  file: string;
  /** Where in it the scripts stand. */
  key: string;
}

/**
 * Kept apart from the list because package lookups read package.json whichever program was called.
 */
const PACKAGE: Manifest = { program: /^(?:npm|pnpm|yarn|bun|turbo|lerna|nx)$/, file: 'package.json', key: 'scripts' };
const MANIFESTS: readonly Manifest[] = [
  PACKAGE,
  { program: /^composer$/, file: 'composer.json', key: 'scripts' },
  { program: /^deno$/, file: 'deno.json', key: 'tasks' },
];
/** They run the same scripts in every package that has them. */
const MONOREPO = /^(?:turbo|lerna|nx)$/;
/**
 * Found anywhere among the words before `--`, one of these makes the search cover the root and its
 * packages.
 */
const EVERYWHERE = /^(?:-r|--recursive|-ws|--workspaces|workspaces)$/;
/**
 * The word after one of these is a package or folder, so it must not be taken for the script's
 * name.
 */
const NAMES_PACKAGE = /^(?:-C|--prefix|--cwd|--dir|-w|--workspace|-F|--filter|workspace)$/;
const RUNS = /^(?:run|run-script|rum|urn|run-many|affected|task|workspaces|foreach)$/;
/**
 * Some of these, as `it` and `cit`, also run the tests, which are added separately.
 */
const INSTALLS = /^(?:i|install|ci|add|update|rebuild|rb|it|install-test|cit)$/;
/** Of an installed package; some need no word for it where no script has that name. */
const RUNS_PROGRAM = /^(?:exec|x|dlx)$/;
const RUNS_ANY_PROGRAM = /^(?:yarn|pnpm|bun)$/;
/**
 * Names of npm and of Composer can share one list, since a name that the manifest lacks adds
 * nothing.
 */
const INSTALL_SCRIPTS = [
  'preinstall',
  'install',
  'postinstall',
  'prepare',
  'pre-install-cmd',
  'post-install-cmd',
  'post-update-cmd',
  'post-autoload-dump',
];

const PUBLISH_SCRIPTS = ['prepublishOnly', 'prepack', 'prepare', 'postpack'];

/**
 * For `build` this gives `prebuild`, `build` and `postbuild`.
 */
const withOwnSteps = (name: string): string[] => [`pre${name}`, name, `post${name}`];

/** The scripts that a package manager or a runner of tasks starts by their names. */
export function packageScripts(command: readonly string[], folder: string, files: PolicyFiles): Script[] {
  const [program = '', ...written] = command;
  const manifest = MANIFESTS.find((each) => each.program.test(program));
  if (manifest === undefined) return [];
  const namesPackage = (word = ''): boolean =>
    // Here it means the root.
    NAMES_PACKAGE.test(word) && !(word === '-w' && program === 'pnpm');
  // In `npm --prefix web run build` this is 2: the option is skipped for its dash, and `web`
  // because it follows the option.
  const first = written.findIndex(
    (word, at) => !word.startsWith('-') && !namesPackage(word) && !namesPackage(written[at - 1]),
  );
  const isProgram = RUNS_PROGRAM.test(written[first] ?? '');
  // What follows is the program's or the script's own.
  const end = isProgram ? first : written.indexOf('--');
  // `--filter=web` becomes two words, so that both spellings of an option are read alike.
  const words = (end < 0 ? written : written.slice(0, end)).flatMap((word) =>
    word.startsWith('-') ? word.split('=') : word,
  );
  // Without such an option findIndex gives -1, the sum is 0, and the index falls past the end,
  // which leaves `named` undefined.
  const named = words[words.findIndex(namesPackage) + 1 || words.length];
  const rest = words.filter((word, at) => !word.startsWith('-') && !namesPackage(word) && !namesPackage(words[at - 1]));
  // A script may be called so itself.
  const [name = rest.at(-1) ?? (program === 'yarn' ? 'install' : ''), ...others] = rest.filter(
    (word) => !RUNS.test(word),
  );
  // `npm install` is a command of the manager, but `npm run install` starts a script that happens
  // to have that name.
  const isCommand = !RUNS.test(rest[0] ?? '');
  const isInstall = INSTALLS.test(name) && isCommand;
  // A target may stand behind its project: `nx run web:build` looks for both `web` and `build`.
  const scripts = MONOREPO.test(program) ? [name, ...others].flatMap((each) => each.split(':')) : [name];
  const wanted = [
    ...(isInstall ? INSTALL_SCRIPTS : scripts.flatMap(withOwnSteps)),
    ...(isCommand && /^(?:i?t|tst|install-test|cit)$/.test(name) ? withOwnSteps('test') : []),
    ...(isCommand && /^(?:publish|pack)$/.test(name) ? PUBLISH_SCRIPTS : []),
  ];
  // Only what follows `--` counts here, and it is later added to the named script alone, not to
  // its pre and post steps.
  const given =
    end < 0
      ? ''
      : written
          .slice(end + 1)
          .map((word) => ` ${posixWord(word)}`)
          .join('');
  const isForAll = words.some((word) => EVERYWHERE.test(word));

  let root = folder;
  // Climbs to the nearest folder with a manifest. It ends at the topmost folder, whose parent is
  // itself, so the loop can't run on.
  while (manifestIn(root, manifest, files) === undefined && parentPath(root) !== root) root = parentPath(root);
  const places =
    named !== undefined
      ? packagesNamed(named, root, files)
      : isForAll || isInstall || MONOREPO.test(program)
        ? [root, ...packagesOf(root, files)]
        : [root];
  // Runs in the packages only if the command named some or asked for all; a named package that
  // isn't found leaves the current folder.
  const startsProgram = (at: number): Script[] => {
    const text = written
      .slice(at)
      .filter((word) => word !== '--')
      .map(posixWord)
      .join(' ');
    return (places.length > 0 && (named !== undefined || isForAll) ? places : [folder]).map((place) => ({
      text,
      folder: place,
    }));
  };
  if (isProgram) return startsProgram(first + 1);
  const found = places.flatMap((place) => {
    const known: UnknownRecord = recordOf(manifestIn(place, manifest, files) ?? {}, manifest.key) ?? {};
    // Some runners take a pattern, as `run-s build:*`.
    const names = wanted.flatMap((each) => (each.includes('*') ? Object.keys(known).filter(globMatcher(each)) : each));
    return names.flatMap((each) => {
      // A script may be a list of commands, which become lines of one text; entries that aren't
      // strings are dropped.
      const lines = Array.isArray(known[each]) ? known[each] : [textOf(known, each)];
      const text = lines
        .filter((line) => typeof line === 'string')
        .map(program === 'composer' ? composerLine : String)
        .join('\n');
      return text ? [{ text: each === name ? text + given : text, folder: place }] : [];
    });
  });
  // The fallback for `yarn tsc -p .` when no script is called `tsc`: the text starts at the first
  // word that is no run word.
  const own = written.findIndex((word, at) => at >= first && !RUNS.test(word));
  return found.length > 0 || !RUNS_ANY_PROGRAM.test(program) || first < 0 || own < 0 ? found : startsProgram(own);
}

/** As `@php artisan migrate` and `@build`, which is another script. */
const composerLine = (line: string): string =>
  line.replace(/^@(?=(?:php|composer)\s)/, '').replace(/^@(?!putenv\s)/, 'composer ');

/**
 * A file that can't be read or holds no object counts as no manifest, which lets the search above
 * climb on.
 */
function manifestIn(folder: string, { file }: Manifest, files: PolicyFiles): UnknownRecord | undefined {
  const parsed = parseJson(files.read(resolvePath(folder, file)) ?? '');
  return isRecord(parsed) ? parsed : undefined;
}

/** By folder or by name, also without its scope; a pattern may mean any of them. */
function packagesNamed(name: string, root: string, files: PolicyFiles): string[] {
  // A folder wins over a package's name, and then no other package is looked at.
  const direct = resolvePath(root, name);
  if (manifestIn(direct, PACKAGE, files) !== undefined) return [direct];
  const all = packagesOf(root, files);
  if (/[*.{[]/.test(name)) return [root, ...all];
  return all.filter((folder) =>
    `/${textOf(manifestIn(folder, PACKAGE, files) ?? {}, 'name') ?? basename(folder)}`.endsWith(`/${name}`),
  );
}

/** The folders of a monorepo's packages, which its root lists as in `apps/*`. */
function packagesOf(root: string, files: PolicyFiles): string[] {
  const { workspaces } = manifestIn(root, PACKAGE, files) ?? {};
  const listed = JSON.stringify(workspaces ?? '') + (files.read(resolvePath(root, 'pnpm-workspace.yaml')) ?? '');
  const folders = Array.from(
    listed.matchAll(/(?<![\w\x80-\uffff!./-])((?:[\w\x80-\uffff@.-]+\/)*)([\w\x80-\uffff@.-]+|\*\*?)(?=["'\s]|$)/g),
  ).flatMap(([, parent = '', name = '']) => {
    const folder = resolvePath(root, parent);
    return name.startsWith('*')
      ? files.list(folder).map((each) => resolvePath(folder, each))
      : resolvePath(folder, name);
  });
  // A folder listed in both files is kept once.
  return [...new Set(folders)];
}
