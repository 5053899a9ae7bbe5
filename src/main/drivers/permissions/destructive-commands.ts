import { basename } from 'node:path';
import { allSegments, type ShellSegment } from '../../../lib/commands/shell-segments.ts';
import { stepEffect } from '../../../lib/commands/shell-steps.ts';
import { commandName } from '../../../lib/commands/shell-targets.ts';
import { DATABASE_PORTS, DECODER, DOWNLOAD, LANGUAGE } from './command-patterns.ts';
import { commandWordsOf, startedFile } from './command-words.ts';
import { DESTRUCTIVE_PATTERNS } from './destructive-patterns.ts';
import { withoutLiterals } from './here-documents.ts';
import { losesData } from './lost-data.ts';
import { withOwnValues } from './own-values.ts';
import { runningPart, withoutMessages } from './shown-text.ts';

const LOADS = new RegExp(`^(?:${DOWNLOAD}|${DECODER})`, 'i');
const NAMES_LANGUAGE = new RegExp(String.raw`\b(?:${LANGUAGE})\b`);
/** Too common as words to count outside a program's text. */
const REMOVING_CALL =
  /(?<![\w/-])unlink(?![\w./-])|(?<!\w)(?:rm|rmdir)\([^()\n]{0,200}\brecursive\b|\.rm\s*\(|\bDeno\.remove|\.deleteDir\(|\(delete-(?:file|directory)\b|\bFile\.rm|\bempty\s+(?:the\s+)?trash\b|\bfrom\s+os\s+import\s+[\w, ]{0,200}\bremove\b|["']os["']\)\.remove\b/;
const REMOVING_REQUEST = new RegExp(
  String.raw`\b(?:requests|httpx|axios)\.delete\((?!f?["'\x60]https?://(?:localhost|127\.)(?![^/"'\x60]{0,20}:(?:${DATABASE_PORTS})\b))`,
);

const DESTROYING_WORD =
  /^(?:(?:[a-z][\w-]*[-_:])?delete|del|destroy|purge|wipe|drop|erase|terminate|forget|obliterate|expunge|unregister|revoke|nuke|sanitize|abandon)(?:[_-][\w-]+)?$/i;
/** What takes away in one program only tidies up in another. */
const REMOVING_WORD = /^(?:rm|remove|uninstall|revert|rollback|prune|flush|poweroff|power-off|rebuild)$/i;
/** What these take away, they fetch or make again. */
const TIDIES =
  /^(?:docker|docker-compose|podman|composer|dotnet|conda|mamba|pixi|pip[\dx.]*|pdm|rye|hatch|asdf|mise|nvm|fnm|volta|pyenv|rbenv|rustup|deno|flutter|pod|swift|mix|helm|tmux|pre-commit|husky|nx|lerna|turbo|expo|eas|cordova|colima|minikube|supabase|ccache|apt|apt-get|brew|xcrun|adb|meson|ng|store|cache|.*\/.*)$/;
const DESTROYING_OPTION =
  /^--?(?:delete|purge|wipe|zap|erase|destroy|obliterate|unregister|security-erase|remove(?!-.*(?:unused|orphan|dup|redundant)))(?!-(?:after|output))(?:[_-][\w-]+)?(?:=(?!false|no|0).*)?$/i;
/** Behind these it may be the name of a test, a script or a branch; git and GitHub have patterns of their own. */
const TAKES_NAMES =
  /^(?:git|gh|curl|which|man|code|make|just|task|rg|ag|fd|go|cargo|dotnet|mvn|gradle|bundle|npm|npx|pnpm|yarn|bunx?|uvx?|poetry|jest|vitest|mocha|ava|playwright|cypress|pytest|phpunit|rspec|coverage)$/;
/** So it is behind these, and what a cache held is made again. */
const BEFORE_NAME = /^(?:run|exec|test|generate|g|create|new|add|cache)$|^\W/;
const THIS_MACHINE = /^(?:https?:\/\/)?(?:localhost|127\.|:\d)/;

/** It only tells where a program lies. */
const LOOKUP =
  /^\s*(?:which|command\s+-v|type\s+-[pP]|(?:npm|pnpm|yarn)\s+(?:bin|root|prefix)|(?:pyenv|rbenv|asdf|mise)\s+which|xcrun\s+-f)\s/;
const SUBSTITUTION = /\$\(([^()]{0,1000})\)|`([^`]{0,1000})`/g;
/** Stands for a substitution that may give any name. */
const UNKNOWN_NAME = '\u0001';

/** Whether a command deletes, discards or overwrites more than an edit would, or runs what nobody has read. */
export function isDestructiveCommand(written: string): boolean {
  const command = withOwnValues(withoutLiterals(withoutMessages(written)), [['IFS', ' ']]);
  const steps = allSegments(command);
  const kinds = steps.map(({ tokens }) => stepEffect(tokens.filter((token) => !/[<>]/.test(token)))?.kind);
  // Quotes and escapes inside a name hide it from the patterns.
  const isRemoval = ({ tokens }: ShellSegment, at: number): boolean =>
    kinds[at] === 'cleans' || (kinds[at] === 'removes' && commandName(tokens) !== 'rmdir');
  if (steps.some(isRemoval) || hasUnknownName(command) || startsLoadedFile(steps) || steps.some(saysThatItDestroys))
    return true;
  const { text, steps: run } = runningPart(command, steps, kinds);
  if ((NAMES_LANGUAGE.test(text) && (REMOVING_CALL.test(text) || REMOVING_REQUEST.test(text))) || losesData(text, run))
    return true;
  // Behind a wrapper, too, quotes may hide a name.
  const unquoted = run
    .filter((step) => /["'\\]/.test(step.text))
    .map(({ tokens }) => tokens.map((token) => token.replace(/[^\w./=-]/g, '_')).join(' '))
    .join('\n');
  // As programs give the words of a command.
  const listed = NAMES_LANGUAGE.test(text) ? text.replace(/["']\s*,\s*\[?\s*["']/g, ' ') : '';
  return DESTRUCTIVE_PATTERNS.some((pattern) => pattern.test(text) || pattern.test(unquoted) || pattern.test(listed));
}

/** Whatever the program is, as in `zfs destroy pool/data`. */
export function saysThatItDestroys(step: Pick<ShellSegment, 'tokens'>): boolean {
  const words = commandWordsOf(step);
  const tidies = TIDIES.test(words[0] ?? '');
  const at = words.findIndex(
    (word, index) => index > 0 && (DESTROYING_WORD.test(word) || (!tidies && REMOVING_WORD.test(word))),
  );
  return (
    // What it destroys stands behind it, unless it has only one, as in `cdk destroy`.
    ((at > 0 && at < Math.min(4, words.length - 1)) ||
      (at === 1 && /^[a-z]/.test(words[1] ?? '')) ||
      // A plan only says what it would do.
      (at < 0 && !tidies && !words.includes('plan') && words.some((word) => DESTROYING_OPTION.test(word)))) &&
    !TAKES_NAMES.test(words[0] ?? '') &&
    !words.slice(1, Math.max(at, 1)).some((word) => BEFORE_NAME.test(word)) &&
    !words.some((word) => THIS_MACHINE.test(word)) &&
    stepEffect(words.filter((word) => !/[<>]/.test(word)))?.kind === 'runs'
  );
}

/** What one step fetches from the network or decodes and a later one starts runs as unread as through a pipe. */
export function startsLoadedFile(steps: readonly ShellSegment[]): boolean {
  const loaded = new Set<string>();
  return steps.some((step) => {
    const [written = '', ...rest] = commandWordsOf(step);
    // Alone, it stands in a list of addresses.
    const isPackage = step.tokens.some((token) => /^(?:npx|bunx|pnpx|dlx)$/.test(token));
    if (isPackage && /^https?:\/\/./.test((rest[0] === 'dlx' ? rest[1] : written) ?? '')) return true;
    if (LOADS.test([basename(written), ...rest].join(' ')))
      for (const token of rest) loaded.add(basename(token.replace(/^(?:-\w*[oO]|--output(?:-document)?=|\d?>+)/, '')));
    const started = startedFile(step);
    return started !== undefined && loaded.has(started);
  });
}

/** The whole name of a command comes out of another one, or out of a variable or a pattern that is used like `rm`. */
function hasUnknownName(command: string): boolean {
  if (!/[$`*?[]/.test(command)) return false;
  const masked = command.replace(SUBSTITUTION, (_, inner?: string, ticked = '') =>
    LOOKUP.test(inner ?? ticked) && !/\b(?:rm|unlink|shred)\b/.test(inner ?? ticked) ? 'program' : UNKNOWN_NAME,
  );
  return allSegments(masked).some((step) => {
    const [name = '', ...options] = commandWordsOf(step);
    if (name === UNKNOWN_NAME) return true;
    return (
      /^\$(?:\w+|\{\w+\})$|[*?]|\[[^[\]]+\]/.test(name) &&
      options.some((option) => /^-(?=\w*r)(?=\w*f)\w+$/i.test(option))
    );
  });
}
