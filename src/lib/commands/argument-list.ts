/** The arguments in a line of text. Quotes keep spaces together; nothing else has a meaning. */
export function splitArguments(line: string): string[] {
  return [...line.matchAll(/(?:"[^"]*"|'[^']*'|[^\s"']+|["'])+/g)].map(([word]) =>
    word.replace(/"([^"]*)"|'([^']*)'/g, (_, double?: string, single?: string) => double ?? single ?? ''),
  );
}

/** A line that splits into these arguments again. */
export function joinArguments(args: readonly string[]): string {
  return args.map(quoted).join(' ');
}

function quoted(argument: string): string {
  if (argument !== '' && !/[\s"']/.test(argument)) return argument;
  // An argument with both kinds of quotes changes between them.
  return argument.includes('"')
    ? (argument.match(/[^"]+|"+/g) ?? []).map((part) => (part.startsWith('"') ? `'${part}'` : `"${part}"`)).join('')
    : `"${argument}"`;
}
