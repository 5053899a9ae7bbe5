const PACKS = /^(?:-\w*c\w*|--create)$/;
/** As most programs call it, */
const OUTPUT = /^(?:-o|--output(?:=(.+))?)$/;
/** and these mean something else by it. */
const HAS_NO_OUTPUT = /^(?:[ef]?grep|rg|ls|find|git|ps|ssh|scp|sftp|kubectl|oc|unzip|rsync)$/;
/** Then a download goes into another folder. */
const ELSEWHERE = /^(?:-\w*P|--directory-prefix|--output-dir)/;

/** The files that a program is told to put its output into: what it fetches, packs or makes of others. */
export function outputFiles(program: string, args: readonly string[]): string[] {
  const operands = args.filter((arg) => !arg.startsWith('-'));
  const isHere = !args.some((arg) => ELSEWHERE.test(arg));
  const addresses = operands.filter((operand) => isHere && operand.includes('://'));
  switch (program) {
    case 'tar': {
      // The first word may be an option without its sign.
      const words = args.map((arg, at) => (at === 0 ? arg.replace(/^(?!-)/, '-') : arg));
      return words.some((word) => PACKS.test(word)) ? behind(words, /^-\w*f$|^--file(?:=(.+))?$/) : [];
    }
    case 'zip':
      return operands.slice(0, 1);
    case 'curl':
      return args.some((arg) => /^(?:-\w*O|--remote-name)$/.test(arg))
        ? addresses.map(nameIn)
        : behind(args, /^-\w*o$|^--output$/);
    case 'wget': {
      const given = behind(args, /^-\w*O$|^--output-document(?:=(.+))?$/);
      return given.length > 0 ? given : addresses.map(nameIn);
    }
    default:
      return HAS_NO_OUTPUT.test(program) ? [] : behind(args, OUTPUT);
  }
}

const nameIn = (address: string): string =>
  address
    .replace(/[?#].*/s, '')
    .split('/')
    .at(-1) ?? '';

/** The value of an option, in the next word or the same one. */
const behind = (args: readonly string[], option: RegExp): string[] =>
  args.flatMap((arg, at) => {
    const found = option.exec(arg);
    return found ? (found[1] ?? args[at + 1] ?? []) : [];
  });
