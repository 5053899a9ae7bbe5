/*
 * Turns the Hunspell dictionary of dictionary-en and a hand-kept list of developers' words into
 * one plain text file. nspell is loaded once, with the module, while the dictionary is expanded
 * anew on each call of writeWordList. The forms that the speller accepts are merged with the
 * hand-kept list, and the result replaces whatever the file held.
 */
import { createRequire } from 'node:module';
import { writeFileSync } from 'node:fs';
import dictionary from 'dictionary-en';

/**
 * Declares by hand just what is used here. The cast below is unchecked, so a change in nspell
 * shows up only at run time.
 */
interface Speller {
  /** Every form of every word, with the flags of the dictionary. */
  data: Record<string, unknown>;
  correct(word: string): boolean;
}

// The package has no types of its own.
const createSpeller = createRequire(import.meta.url)('nspell') as (dictionary: {
  /**
   * Hunspell's affix rules, which say how the flags of a word turn it into further forms.
   */
  aff: Uint8Array;
  dic: Uint8Array;
}) => Speller;
/** Everyday words of the people who use the app. */
const OF_DEVELOPERS = `
  admin admins api apis args async auth autocomplete backend backends backport boolean booleans branchless bugfix bugfixes bytecode callback callbacks changelog changelogs checkbox checkboxes
  checkout checkouts chroot cli codebase codebases codegen commit commits compiler config configs cron css csv customizable dataset datasets datetime debounce debounced dedupe deduplicate denylist
  deploy deployed deploys deserialize devtools diff diffs dirs docker docs dropdown dropdowns endpoint endpoints enum enums env eslint filename filenames filesystem formatter frontend frontends
  func getter getters git github gitignore gitlab globals goroutine graphql grep gzip hardcode hardcoded hostname hostnames hotfix hotfixes html http https idempotency idempotent impl inline inlined
  int iterable iterator iterators java javascript json jwt keyframe keyframes kubernetes lifecycle linter linters linux localhost lockfile lockfiles lookup lookups macOS markdown metadata
  microservice microservices middleware middlewares minified mixin monorepo monorepos multiline mutex mysql namespace namespaces naming navbar nginx node npm nullable num oauth online opcode
  params parser parsers passthrough pathname payload payloads pnpm polyfill polyfills postgres postgresql postprocess prefetch preload preprocess prettier prepend programmatically proto protobuf
  pseudocode pytest python rebase rebased refactor refactored refactoring refactorings refetch regex regexes regexp rollout rollouts rollback rollbacks readme readonly redis refs renderer repo repos runtime runtimes sandboxed
  schema schemas screenshot screenshots scrollbar scrollbars sdk serializer setter setters setup sidebar sidebars sql sqlite ssh stacktrace startup stderr stdin stdout stylesheet stylesheets subagent
  subagents subdirectory subfolder subfolders submodule submodules submenu subprocess subprocesses subtask subtasks symlink symlinks syntaxes sync synced syncing teardown template templated
  throttled timeout timeouts timestamp timestamps todo todos tokenizer toml tooltip tooltips toolbar toolbars traceback tsx tuple tuples typecheck typechecked typechecks typescript ui unhandled uninstall
  unmount unmounted unordered unparsed unset untyped uptime url urls uuid validator validators viewport vite vitest vue wasm webhook webhooks webpack webview websocket websockets whitespace wifi
  workflow workflows workspace workspaces worktree worktrees writable xml yaml yarn zod
`;

/** Writes every English word form, one a line and sorted: looking words up needs no more, and reading a dictionary would stop a window for a third of a second. */
export function writeWordList(path: string): void {
  const speller = createSpeller(dictionary);
  // Being a key is not enough: flags can mark a form as forbidden or as valid only inside
  // compounds.
  const words = Object.keys(speller.data).filter((word) => speller.correct(word));
  // Without the trim, the line breaks around the list would add an empty word. The set drops
  // repeats, such as a second "backends". The sort goes by UTF-16 code units, so capitals come
  // first and "macOS" stands before "machine"; a binary search must compare in the same way.
  writeFileSync(path, [...new Set([...words, ...OF_DEVELOPERS.trim().split(/\s+/)])].sort().join('\n'));
}
