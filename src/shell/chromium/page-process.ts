import type { DevToolsSession } from './devtools-connection.ts';

/** The browser names the process of a page nowhere else than at the beginning of a trace. */
const TRACE_OF_FRAMES = {
  traceConfig: {
    includedCategories: ['disabled-by-default-devtools.timeline', 'devtools.timeline'],
    excludedCategories: ['*'],
  },
  transferMode: 'ReportEvents',
} as const;

/** The answer goes to the listener of `followProcessId`. A browser traces one page at a time and refuses the others. */
export function askForProcessId(session: DevToolsSession): void {
  session.send('Tracing.start', TRACE_OF_FRAMES).then(
    () => session.tell('Tracing.end', {}),
    () => {},
  );
}

export function followProcessId(session: DevToolsSession, targetId: string, listener: (pid: number) => void): void {
  session.on('Tracing.dataCollected', ({ value }) => {
    const pid = value.flatMap(({ args }) => args.data?.frames ?? []).find(({ frame }) => frame === targetId)?.processId;
    if (pid !== undefined) listener(pid);
  });
}
