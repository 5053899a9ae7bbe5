/*
 * Shows the log of a container, a service or a deployment, and fetches earlier pages on request.
 * At first the newest page is read again and again; once the reader asks for earlier lines, the
 * pages are held as they are until a refresh of the cloud state. After each render the scroll
 * position is restored by its distance from the end, so that new text neither hides the end nor
 * shifts what is being read.
 */
import { memo, useLayoutEffect, useRef, useState } from 'react';
import { parseJson } from '../../lib/formats/parse-json.ts';
import { readList, readRecord, readText } from '../../lib/formats/payload.ts';
import type {
  CloudDeploymentContainer,
  CloudDeploymentLogPage,
  CloudDeploymentStatus,
} from '../../lib/types/source-control/cloud-deployment.ts';
import { withoutColours } from '../github/deployments/log-sections.ts';
import { FailureLine } from '../github/reading-lines.tsx';
import { AT_REST_MS, UNDER_WAY_MS, useReading } from '../github/use-reading.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { WorkingLine } from '../ui/state-line.tsx';
import { KIND, useCloud } from './cloud-state.ts';

export interface ContainerProps {
  projectId: string;
  container: CloudDeploymentContainer;
}

/**
 * Without a deployment and a service, the log asked for is the container's own. The status is not
 * sent: it only sets the pace of reading and, when it changes, the version of the reading.
 */
export interface LogSource {
  deploymentId?: string;
  status?: CloudDeploymentStatus;
  serviceName?: string;
}

/** The newest page of a log, kept fresh until the reader asks for earlier ones. */
export function ContainerLog({
  projectId,
  container: { id, accountId },
  source,
}: ContainerProps & { source: LogSource }) {
  const { notices } = useWorkspace();
  const { api, changes, refresh } = useCloud();
  const round = useStore(changes);
  const [held, setHeld] = useState<{ round: number; pages: CloudDeploymentLogPage[] }>();
  // Pages held in round 3 no longer count once a refresh makes it 4, and the newest page is read
  // afresh.
  const heldPages = held?.round === round ? held.pages : undefined;
  const read = (before?: string) =>
    api.invoke(
      'cloudDeploy:containerLog',
      projectId,
      KIND,
      id,
      source.deploymentId,
      accountId,
      source.serviceName,
      before,
      !before,
    );
  // A fresh copy would no longer fit the cursor of the pages that are held.
  const { value: newest, failure } = useReading('', async () => heldPages?.at(-1) ?? read(), {
    changes,
    version: source.status,
    // The log of a deployment that is no longer building is read at the slow pace; a running build
    // and the output of a container or service keep growing and get the quick one.
    againMs: () => (source.deploymentId && source.status !== 'building' ? AT_REST_MS : UNDER_WAY_MS),
  });
  const pages = heldPages ?? (newest ? [newest] : []);
  // Pages are ordered from oldest to newest, so the first one's cursor leads further back. Without
  // it there is no button for earlier lines.
  const cursor = pages[0]?.cursor;

  const box = useRef<HTMLPreElement>(null);
  /** Kept while the reader is at the end, and while text is put before. */
  const fromEnd = useRef<number | null>(0);
  // Runs after every render and before the browser paints, so no jump is seen. With a height of
  // 1000, a view of 200 and a position of 300, the distance from the end is 500; after 300 are put
  // before, the position becomes 1300 - 200 - 500 = 600, at the same line. Null leaves the
  // position to the reader.
  useLayoutEffect(() => {
    if (box.current && fromEnd.current !== null)
      box.current.scrollTop = box.current.scrollHeight - box.current.clientHeight - fromEnd.current;
  });
  const showEarlier = async (before: string) => {
    const earlier = await notices.attempt(() => read(before));
    // The attempt may have failed, or the log may have gone from the page while it was read.
    if (!earlier || !box.current) return;
    // Measured after the answer and before the pages change, so scrolling during the wait is
    // respected.
    fromEnd.current = distanceFromEnd(box.current);
    // The round is that of the click: if a refresh came during the wait, these pages are already
    // out of date and are not shown.
    setHeld({ round, pages: [earlier, ...pages] });
  };
  return (
    <>
      {failure && <FailureLine failure={failure} onRetry={refresh} />}
      {!newest && !failure && <WorkingLine>Reading the log</WorkingLine>}
      {newest && (
        <pre
          ref={box}
          className="log container-log"
          role="group"
          aria-label="Log"
          tabIndex={0}
          onScroll={({ currentTarget }) => (fromEnd.current = distanceFromEnd(currentTarget) < 8 ? 0 : null)}
        >
          {cursor && (
            <button type="button" className="plain small" onClick={() => void showEarlier(cursor)}>
              Show earlier lines
            </button>
          )}
          {pages.map((page) => (
            <LogPage key={page.cursor} log={page.log} />
          ))}
        </pre>
      )}
    </>
  );
}

const distanceFromEnd = ({ scrollHeight, scrollTop, clientHeight }: Element): number =>
  scrollHeight - scrollTop - clientHeight;

/** A build's log is a JSON array of entries; any other is plain. */
const LogPage = memo(function LogPage({ log }: { log: string }) {
  // A plain log yields no entries here, and its text is then used unchanged.
  const entries = readList(parseJson(log)).filter((entry) => readRecord(entry));
  // The command 'ls' becomes '$ ls'. An empty one gets no prompt, since the pattern needs a first
  // character, and is filtered out below.
  const lines = entries.flatMap((entry) => [
    readText(entry, 'command').replace(/^./, '$ $&'),
    readText(entry, 'output'),
  ]);
  const text = entries.length > 0 ? lines.filter(Boolean).join('\n') : log;
  return <div>{withoutColours(text) || 'The log is empty.'}</div>;
});
