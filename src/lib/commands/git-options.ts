/** They stand before git's command, with their value behind them. */
export const VALUED_GIT_OPTION = '-(?:[cC]|-(?:git-dir|work-tree|namespace|super-prefix|config-env|attr-source))';
const VALUED = new RegExp(`^${VALUED_GIT_OPTION}$`);

/** Where the command's name stands among the words behind `git`: in front may be where it works, and with which settings. */
export function gitCommandIndex(args: readonly string[]): number {
  let at = 0;
  while (args[at]?.startsWith('-')) at += VALUED.test(args[at] ?? '') ? 2 : 1;
  return at;
}
