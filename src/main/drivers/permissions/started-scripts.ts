import { parseJson } from '../../../lib/formats/parse-json.ts';
import { posixWord } from '../../../lib/commands/shell-words.ts';
import { parentPath, resolvePath } from '../../../lib/path-text.ts';
import type { PolicyFiles } from '../../../lib/types/permission.ts';
import { isRecord } from '../../../lib/validation.ts';
import { recordOf } from '../../../lib/wire-readers.ts';
import { RUNS_LANGUAGE, SHELL } from './command-patterns.ts';
import { gitScripts } from './git-scripts.ts';
import { inputOf } from './command-words.ts';
import { makeScripts } from './make-scripts.ts';
import { withArguments } from './own-values.ts';
import { packageScripts } from './package-scripts.ts';
import { commandsIn, type Script, settingCommandsIn, withGivenWords } from './program-texts.ts';
import { filesNamed } from './touched-places.ts';

/** And no file of the project that has such a name. */
const RUNS_SHELL = new RegExp(`^(?:/(?:.*/)?)?(?:${SHELL})$`);
const SHELL_SCRIPT = new RegExp(String.raw`^#!.*\b(?:${SHELL})\b`);
/** Options of shells and languages whose value is the next word, as in `bash -euo pipefail a.sh` and `node -r dotenv/config a.js`. */
const VALUED_OF_SHELL = /^(?:[-+]\w*[oO]|--(?:rcfile|init-file))$/;
const VALUED =
  /^(?:-[WXdrICP]|--(?:require|import|loader|experimental-loader|env-file(?:-if-exists)?|conditions|tsconfig|project|config|import-map|cwd))$/;
/** It runs first. */
const LOADS_FIRST = /^(?:-r|--(?:require|import|loader|experimental-loader))$/;
/** What stands in their files runs only for some words, or inside of an image. */
const HAS_OWN_RULES = /^(?:git|make|just|docker|podman)$/;
const settingsOf = (programs: readonly string[], ...files: string[]): Record<string, string[]> =>
  Object.fromEntries(programs.map((program) => [program, files]));
const UNNAMED_SETTINGS: ReadonlyMap<string, readonly string[]> = new Map(
  Object.entries({
    pytest: ['conftest.py', 'tests/conftest.py', 'test/conftest.py'],
    pip: ['setup.py'],
    cargo: ['build.rs'],
    cmake: ['CMakeLists.txt'],
    bundle: ['Gemfile'],
    nx: ['project.json'],
    fastlane: ['fastlane/Fastfile'],
    snakemake: ['Snakefile', 'workflow/Snakefile'],
    'drizzle-kit': ['drizzle.config.ts'],
    tailwindcss: ['tailwind.config.js', 'tailwind.config.ts'],
    mix: ['mix.exs'],
    meson: ['meson.build'],
    gradlew: ['build.gradle', 'build.gradle.kts', 'settings.gradle'],
    bun: ['bunfig.toml'],
    npm: ['.npmrc'],
    npx: ['.npmrc'],
    pnpm: ['.npmrc'],
    yarn: ['.yarnrc.yml'],
    devcontainer: ['.devcontainer/devcontainer.json', '.devcontainer.json'],
    ...settingsOf(['foreman', 'honcho', 'overmind', 'hivemind'], 'Procfile', 'Procfile.dev'),
    ...settingsOf(['poe', 'pdm', 'hatch', 'pixi'], 'pyproject.toml'),
    pipenv: ['Pipfile'],
    ...settingsOf(['uv', 'build'], 'setup.py'),
    ...settingsOf(['invoke', 'inv'], 'tasks.py'),
    doit: ['dodo.py'],
    scons: ['SConstruct'],
    flask: ['app.py', 'wsgi.py'],
    rackup: ['config.ru'],
    rspec: ['spec/spec_helper.rb'],
    'nix-shell': ['shell.nix', 'default.nix'],
    nix: ['flake.nix'],
  }),
);
/** Behind `--`; what they are asked about themselves is judged by their own names. */
const STARTS_OTHERS = /^(?:dotenvx?|doppler|infisical|op|aws-vault|onchange|gnome-terminal)$/;
const STARTS_SERVICES = /^(?:docker-compose|(?:docker|podman) compose) (?:.* )?(?:up|run|create|start|build)(?: |$)/;
/** Read where none is named; an override goes with each of the others. */
const SERVICES = /^(?:docker-)?compose(?:\.override)?\.ya?ml$/;
/** As named by `include` and `extends`. */
const OTHER_SERVICES = /(?<![\w\x80-\uffff./-])[\w\x80-\uffff./][\w\x80-\uffff./-]{0,200}\.ya?ml\b/g;
/** By links that lead back, two files could name each other in ever longer ways. */
const MAX_SERVICE_FILES = 500;
/** A folder or file from outside the project that a service gets, as in `- ~/a:/b`. */
const GIVEN_TO_SERVICE =
  /(?:^\s{0,40}-\s{1,9}["']?|[[,]\s{0,9}["']|\b(?:source|file|env_file|context|build):\s{0,9}["']?)((?:~|\$\{?HOME\}?|[\w\x80-\uffff./-]{0,99}\.\.|\/)[^\s"':,]{0,400})(?=:\/|["']?\s{0,9}$)/gm;
/** The services of one repository often have them in common, above the folder of each. */
const SHARED_SETTINGS = /^(?:\.\.\/)+\.env[\w.-]*$/;
/** Whether a script could run at all. */
const ONLY_CHECKS = /^(?:(?:\S*\/)?(?:ba|z|da|k|a)?sh -n|(?:node|ruby) -c|node --check|php -l)\s/;
/** A shell on another machine or in a container runs what they are given to read. */
const HANDS_ON = /^(?:ssh|docker|docker-compose|podman|kubectl|oc)$/;
const SCRIPT_LISTS = /^(?:npm-run-all2?|run-[sp]|concurrently)$/;
/** As far as the words of the command tell, and the files that they lead to can be read. */
export function scriptsOf(words: readonly string[], folder: string, files: PolicyFiles): Script[] {
  const [program = '', ...rest] = words;
  const isShell = RUNS_SHELL.test(program) || program === 'source' || program === '.';
  const isRunner = isShell || RUNS_LANGUAGE.test(program);
  const isValue = (word: string, at: number): boolean =>
    isRunner &&
    (isShell ? VALUED_OF_SHELL : VALUED).test(rest[at - 1] ?? '') &&
    (!/\.(?:py|pl|rb)$/.test(word) || LOADS_FIRST.test(rest[at - 1] ?? ''));
  const operands = rest
    .filter((word, at) => !word.startsWith('-') && !isValue(word, at))
    // As in `sh < a.sh`.
    .flatMap((word) => word.replace(/^<(?![<(])/, '') || []);
  const read = (path: string): Script[] => {
    const text = files.read(path);
    return text === undefined ? [] : [{ text, folder, file: path }];
  };
  if (program === 'git') return gitScripts(rest, folder, files);
  if (ONLY_CHECKS.test(words.join(' '))) return [];
  if (program === 'direnv') return read(resolvePath(folder, '.envrc'));
  const handed = HANDS_ON.test(program) ? inputOf(words) : undefined;
  // None of the project's files lies there.
  if (handed?.endsWith('sh')) return read(resolvePath(folder, handed)).map((script) => ({ ...script, folder: '/' }));
  if (STARTS_OTHERS.test(program) && rest.includes('--'))
    return [
      {
        text: rest
          .slice(rest.indexOf('--') + 1)
          .map(posixWord)
          .join(' '),
        folder,
      },
    ];
  if (SCRIPT_LISTS.test(program))
    return operands.flatMap((name) =>
      packageScripts(['npm', 'run', ...name.replace(/^(?:npm|pnpm|yarn|bun):/, '').split(/\s+/)], folder, files),
    );
  if (program === 'node' && rest[0] === '--run') return packageScripts(['npm', 'run', ...rest.slice(1)], folder, files);
  const named = [...packageScripts(words, folder, files), ...makeScripts(words, folder, files)];
  if (named.length > 0) return named;
  if (RUNS_SHELL.test(program) && rest.some((word) => /^-\w*c$/.test(word)))
    return operands[0] === undefined ? [] : [{ text: operands[0], folder }];
  const file = isRunner ? operands.find((word) => !/^(?:run|watch|inspect)$/.test(word)) : program;
  if (!file) return [];
  // As in `for f in *.sh; do sh $f; done`, whose variable has its value by then.
  const isPattern = isRunner && /[*?]/.test(file);
  const started = isPattern ? filesNamed(folder, file, { files, home: files.realPath('~') ?? '/' }) : [file];
  const loaded = isRunner ? rest.filter((_, at) => LOADS_FIRST.test(rest[at - 1] ?? '')) : [];
  return [
    ...loaded.flatMap((word) => read(resolvePath(folder, word))).map(ofProgram),
    ...started.flatMap((name) => {
      // Without a folder it may be one that the project brings along. Some runners take a file by its bare name.
      const written = resolvePath(folder, isRunner || /[/.]/.test(name) ? name : `node_modules/.bin/${name}`);
      const module = rest.includes('-m') ? resolvePath(folder, name.replaceAll('.', '/')) : written;
      const places = isRunner ? ['.js', '/index.js', '.py', '/__main__.py'].map((end) => module + end) : [];
      const path = [written, ...places].find((place) => files.read(place) !== undefined) ?? written;
      const [script] = read(path);
      const isOwnShell = !isRunner && path.endsWith('.sh') && !script?.text.startsWith('#!');
      const given = rest.slice(rest.indexOf(file) + 1);
      if (script !== undefined && (isShell || isOwnShell || SHELL_SCRIPT.test(script.text)))
        return { ...script, text: withArguments(script.text, given) };
      // A program does the same by the name of a link.
      const linked = !isRunner && files.isLink(path) ? files.realPath(path)?.split('/').at(-1) : undefined;
      return [
        ...(linked ? [{ text: [linked, ...rest].map(posixWord).join(' '), folder }] : []),
        ...(script ? [ofProgram({ ...script, text: withGivenWords(script.text, given) })] : []),
      ];
    }),
  ];
}

const ofProgram = (script: Script): Script => ({ ...script, text: commandsIn(script.text), isOfProgram: true });

/** What a tool is told to run by its settings, which mostly bear its name, as `vite.config.ts` and `.cargo/config.toml`. */
export function configuredScripts(words: readonly string[], folder: string, files: PolicyFiles): Script[] {
  const [first = '', option, module = ''] = words;
  const program = option === '-m' ? module : first.replace(/^\.\//, '');
  if (STARTS_SERVICES.test(words.join(' '))) return servicesIn(words, folder, files);
  if (!/^[a-z][a-z-]{0,40}$/.test(program) || HAS_OWN_RULES.test(program)) return [];
  const isItsOwn = new RegExp(
    `^(?:\\.?|build\\.)${program}(?:rc\\b|file\\b|[.-]conf|\\.(?:toml|ya?ml|ini|cfg|jsonc?)$|$)`,
    'i',
  );
  const names = files.list(folder).filter((name) => isItsOwn.test(name));
  const texts = [...new Set([...names, ...(UNNAMED_SETTINGS.get(program) ?? [])])]
    .flatMap((name) => [name, `${name}/config.toml`])
    .map((name) => files.read(resolvePath(folder, name)) ?? '');
  return [...texts, settingsInPackage(program, folder, files)]
    .flatMap(settingCommandsIn)
    .map((text) => ({ text, folder }));
}

/** As `lint-staged` and `prisma` have them. */
function settingsInPackage(program: string, folder: string, files: PolicyFiles): string {
  const manifest = parseJson(files.read(resolvePath(folder, 'package.json')) ?? '');
  return JSON.stringify((isRecord(manifest) && recordOf(manifest, program)) || '');
}

/** The containers of a project as the commands that would start them alone. */
function servicesIn(words: readonly string[], folder: string, files: PolicyFiles): Script[] {
  const named = words.flatMap((word, at) =>
    /^(?:-f|--file)$/.test(words[at - 1] ?? '') ? word : (/^--file=(.+)/.exec(word)?.[1] ?? []),
  );
  const set = /^COMPOSE_FILE=["']?([^"'\n]+)/m.exec(files.read(resolvePath(folder, '.env')) ?? '')?.[1]?.split(':');
  const first = named.length > 0 ? named : (set ?? files.list(folder).filter((name) => SERVICES.test(name)));
  const known = new Set(first.map((name) => resolvePath(folder, name)));
  // A set grows while it is gone through.
  return known
    .values()
    .flatMap((file) => {
      const text = files.read(file) ?? '';
      for (const [name] of text.matchAll(OTHER_SERVICES))
        if (known.size < MAX_SERVICE_FILES) known.add(resolvePath(parentPath(file), name));
      return Array.from(text.matchAll(GIVEN_TO_SERVICE), ([, path = '']) => path)
        .filter((path) => !path.endsWith('docker.sock') && !SHARED_SETTINGS.test(path))
        .map((path) => ({ text: `docker run -v "${path.replace(/^~/, '$HOME')}:/a" a`, folder: parentPath(file) }));
    })
    .toArray();
}
