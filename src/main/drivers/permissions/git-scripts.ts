import { gitCommandIndex } from '../../../lib/commands/git-options.ts';
import { posixWord } from '../../../lib/commands/shell-words.ts';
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
const RUNS_HOOKS = /^(?:config|commit|merge|pull|push|rebase|checkout|switch|cherry-pick|revert|am|worktree)$/;

/** What git runs itself: hooks, and programs that its words or the repository's own settings name. */
export function gitScripts(words: readonly string[], from: string, files: PolicyFiles): Script[] {
  const at = gitCommandIndex(words);
  const [verb = '', ...given] = words.slice(at);
  const folder = words
    .slice(0, at)
    .reduce((place, word, index) => (words[index - 1] === '-C' ? resolvePath(place, word) : place), from);
  const { root, common: repository } = repositoryAround(folder, files);
  const own = settingsIn(files.read(resolvePath(repository, 'config')) ?? '');
  const included = valuesOf(own, /^path$/i).map((path) => files.read(resolvePath(repository, path)) ?? '');
  const set = words.includes('config') ? words.map((word, at) => `${word}=${words[at + 1] ?? ''}`) : words;
  const settings = [...own, ...settingsIn([...set, ...included].join('\n'))];
  const users = ['~/.config/git/config', '~/.gitconfig'].map((file) => files.read(files.realPath(file) ?? '') ?? '');
  const alias = [...settingsIn(users.join('\n')), ...settings].findLast(
    ([name, , isAlias]) => isAlias && name === verb,
  )?.[1];
  // As in `st = !git status -sb` and `co = checkout`.
  const aliased = alias && [alias.replace(/^(?!!)/, 'git ').replace(/^!/, ''), ...given.map(posixWord)].join(' ');
  const programs = valuesOf(settings, PROGRAM).map((program) => program.replace(/^!/, ''));
  const places = [`${repository}/hooks`, '.husky', ...valuesOf(settings, /^hooksPath$/i).filter(Boolean)];
  const hooks = words.some((word) => RUNS_HOOKS.test(word))
    ? places.flatMap((place) => {
        const path = resolvePath(root, place);
        // With an ending, it is an example or belongs to one of them.
        return files.list(path).flatMap((name) => (name.includes('.') ? [] : files.read(resolvePath(path, name))));
      })
    : [];
  return [
    ...programsIn(words).map((text) => ({ text, folder })),
    ...[programs.join('\n'), aliased, ...hooks].map((text) => ({ text: text?.trim() ?? '', folder: root })),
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

type Setting = [name: string, value: string, isAlias: boolean];

/** By their last names alone. */
function settingsIn(text: string): Setting[] {
  let section = '';
  return text.split('\n').flatMap((line): Setting[] => {
    section = /^\s*\[([^\]]*)\]/.exec(line)?.[1] ?? section;
    const at = line.indexOf('=');
    const name = line.slice(0, at).trim();
    const value = line.slice(at + 1).trim();
    return at < 0
      ? []
      : [
          [
            name.slice(name.lastIndexOf('.') + 1),
            value.replace(/^"|"$/g, '').replace(/\\(["\\])/g, '$1'),
            /^alias$/i.test(section) || /^(?:-c)?alias\./i.test(name),
          ],
        ];
  });
}

const valuesOf = (settings: readonly Setting[], names: RegExp): string[] =>
  settings.flatMap(([name, value]) => (names.test(name) ? value : []));
