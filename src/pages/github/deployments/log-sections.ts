/** Lines that belong together; with a title they are folded. */
export interface LogSection {
  title?: string;
  text: string;
  isError?: boolean;
}

export function withoutColours(log: string): string {
  // oxlint-disable-next-line no-control-regex
  return log.replace(/\x1b\[[\d;]*[A-Za-z]|\r$/gm, '').trimEnd();
}

/** Without the time before each line and without a terminal's colours. */
export function plainLog(log: string): string {
  return withoutColours(log.replace(/^\uFEFF?\d{4}-\d\d-\d\dT\S+Z ?/gm, ''));
}

/** A job's log by its groups. An error ends its group, so that it is never folded away. */
export function logSections(log: string): LogSection[] {
  const sections: LogSection[] = [];
  let open: LogSection | undefined;
  for (const line of plainLog(log).split('\n')) {
    const [, command, rest = ''] = /^##\[(group|endgroup|error)\](.*)/.exec(line) ?? [];
    if (command) open = undefined;
    if (command === 'error') sections.push({ text: `${rest}\n`, isError: true });
    else if (command === 'group') sections.push((open = { title: rest, text: '' }));
    else if (!command && open) open.text += `${line}\n`;
    else if (!command) sections.push((open = { text: `${line}\n` }));
  }
  return sections;
}
