import { resolvePath } from '../../../lib/path-text.ts';
import type { PolicyFiles } from '../../../lib/types/permission.ts';
import { repositoryAround } from './git-repository.ts';
import type { Script } from './program-texts.ts';

/** Settings that name a program. */
const PROGRAM =
  /^(?:fsmonitor|clean|smudge|process|textconv|external|pager|editor|command|cmd|driver|program|askPass|sshCommand)$/i;
/** They name a program, in the same word or the next one. */
const OPTION = /^(?:-[Ox]|--(?:exec|extcmd|upload-pack|receive-pack|open-files-in-pager))=?(.*)$/s;
/** With `config`, they are set for what follows. */
const RUNS_HOOKS = /^(?:config|commit|merge|pull|push|rebase|checkout|switch|cherry-pick|am)$/;
const HOOKS = [
  'pre-commit',
  'prepare-commit-msg',
  'commit-msg',
  'post-commit',
  'post-checkout',
  'post-merge',
  'post-rewrite',
  'pre-rebase',
  'pre-push',
];

/** What git runs itself: hooks, and programs that its words or the repository's own settings name. */
export function gitScripts(words: readonly string[], folder: string, files: PolicyFiles): Script[] {
  const { root, common: repository } = repositoryAround(folder, files);
  const own = settingsIn(files.read(resolvePath(repository, 'config')) ?? '');
  const included = valuesOf(own, /^path$/i).map((path) => files.read(resolvePath(repository, path)) ?? '');
  const set = words.includes('config') ? words.map((word, at) => `${word}=${words[at + 1] ?? ''}`) : words;
  const settings = [...own, ...settingsIn([...set, ...included].join('\n'))];
  // As in `st = !git status -sb`.
  const aliases = settings.flatMap(([name, value]) => (value.startsWith('!') && words.includes(name) ? value : []));
  const programs = [...valuesOf(settings, PROGRAM), ...aliases].map((program) => program.replace(/^!/, ''));
  const places = [`${repository}/hooks`, '.husky', ...valuesOf(settings, /^hooksPath$/i)];
  const hooks = words.some((word) => RUNS_HOOKS.test(word))
    ? places.flatMap((place) => HOOKS.map((name) => files.read(resolvePath(root, `${place}/${name}`))))
    : [];
  return [
    ...programsIn(words).map((text) => ({ text, folder })),
    ...[programs.join('\n'), ...hooks].map((text) => ({ text: text?.trim() ?? '', folder: root })),
  ].filter(({ text }) => text !== '');
}

/** As in `bisect run ./a.sh` and `rebase -x ./a.sh`. */
function programsIn(words: readonly string[]): string[] {
  const start = words.findIndex((word) => /^(?:run|foreach)$/.test(word)) + 1;
  return words.flatMap((word, at) => {
    if (start > 0 && at >= start) return at === start ? words.slice(start).join(' ') : [];
    const [option, value] = OPTION.exec(word) ?? [];
    return option === undefined ? [] : value || (words[at + 1] ?? '');
  });
}

/** Without their sections. */
function settingsIn(text: string): [name: string, value: string][] {
  return text.split('\n').flatMap((line) => {
    const at = line.indexOf('=');
    const name = line.slice(0, at).trim();
    const value = line.slice(at + 1).trim();
    return at < 0
      ? []
      : [[name.slice(name.lastIndexOf('.') + 1), value.replace(/^"|"$/g, '').replace(/\\(["\\])/g, '$1')]];
  });
}

const valuesOf = (settings: readonly [string, string][], names: RegExp): string[] =>
  settings.flatMap(([name, value]) => (names.test(name) ? value : []));
