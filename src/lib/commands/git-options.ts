/** They stand before git's command, with their value behind them. */
const VALUED = /^(?:-[cC]|--(?:git-dir|work-tree|namespace))$/;

/** Where the command's name stands among the words behind `git`: in front may be where it works, and with which settings. */
export function gitCommandIndex(args: readonly string[]): number {
  let at = 0;
  while (args[at]?.startsWith('-')) at += VALUED.test(args[at] ?? '') ? 2 : 1;
  return at;
}
