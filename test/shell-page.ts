import type { PageTransport } from '../src/preload/transport.ts';

/** What a page does beside speaking to the main process. */
export interface PageWorld {
  go(url: string): void;
  openWindow(url: string): void;
  readFile(url: string): Promise<string>;
  /** The keys that the page's own listeners saw. */
  readonly keys?: readonly string[];
  /** Where the files lie that the page's own listener was given. */
  readonly paths?: readonly string[];
  /** What stands in the page's text field. */
  text?(): string;
}

/** Does what the test says, and tells what it saw: the same page runs in a browser and in memory. */
export function runTestPage(line: PageTransport, world: PageWorld): void {
  const notes: unknown[][] = [];
  const commands: Readonly<Record<string, (...args: unknown[]) => unknown>> = {
    invoke: (channel, ...args) => line.invoke(String(channel), ...args),
    noteReply: async (channel) => notes.push([await line.invoke(String(channel))]),
    notes: () => notes.splice(0),
    arguments: () => [...line.arguments],
    readFile: (url) => world.readFile(String(url)),
    paths: () => world.paths,
    keys: () => world.keys,
    text: () => world.text?.(),
    go: (url) => world.go(String(url)),
    openWindow: (url) => world.openWindow(String(url)),
  };
  line.on('note', (...args) => notes.push(args));
  line.on('do', (id, command, ...args) => {
    const run = async (): Promise<unknown> => await commands[String(command)]?.(...args);
    run().then(
      (value) => line.send('done', id, value),
      (error: unknown) => line.send('done', id, undefined, error),
    );
  });
  line.send('listening');
}
