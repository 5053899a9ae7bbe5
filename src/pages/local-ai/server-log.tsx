/*
 * Shows the output of one server in one of two views, and changes between them as the row's id
 * enters or leaves the shared `inTerminal` set. The terminal attaches through the servers object
 * and reports its end there. The plain text joins the lines that were read with what arrives later
 * on the pty channel of the same id.
 */
import { lazy, Suspense, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { localAiPtyId } from '../../lib/local-ai/server-entry.ts';
import { lastText } from '../../lib/text-bounds.ts';
import type { LocalAiServerEntry } from '../../lib/types/app-config.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { useAnswer } from '../ui/use-answer.ts';
import { localServersOf } from './local-servers.ts';

/**
 * Loaded when it is first drawn; the empty fallback leaves the place blank until then.
 */
const TerminalView = lazy(() => import('../terminal/terminal-view.tsx'));
/**
 * Bounds the live text alone, not the lines that were read.
 */
const MAX_CHARS = 200_000;

/** The terminal of a server that was started here; of any other, its log file. */
export function ServerLog({ row }: { row: LocalAiServerEntry }) {
  const servers = localServersOf(useWorkspace());
  const inTerminal = useStore(servers.inTerminal).has(row.id);
  // The key gives another server a fresh view, so text that was added for one does not show under
  // the next.
  if (!inTerminal) return <LogFile key={row.id} id={row.id} />;
  return (
    <div className="server-terminal">
      <Suspense fallback={null}>
        <TerminalView
          key={row.id}
          id={localAiPtyId(row.id)}
          start={(size) => servers.attach(row, size)}
          onEnd={() => servers.ended(row.id)}
          takesFocus={false}
        />
      </Suspense>
    </div>
  );
}

function LogFile({ id }: { id: string }) {
  const { api } = useWorkspace();
  const [added, setAdded] = useState('');
  const place = useRef<HTMLPreElement>(null);
  const lines = useAnswer(id, () => api.invoke('localAi:readLog', id, true))?.value?.lines;
  // The effect hands back what `api.on` returns, which React calls as the cleanup when the id
  // changes or the view goes.
  useEffect(
    () => api.on(`pty:data:${localAiPtyId(id)}`, (text) => setAdded((before) => lastText(before + text, MAX_CHARS))),
    [api, id],
  );
  // Runs before the browser paints, so new text appears with the end already in view.
  useLayoutEffect(() => {
    if (place.current) place.current.scrollTop = place.current.scrollHeight;
  }, [lines, added]);
  // Without lines nothing is known yet; the sentence below is for a log that was read and is
  // empty.
  if (!lines) return null;
  if (lines.length === 0 && added === '') return <p className="fact">It has not run yet.</p>;
  return (
    <pre ref={place} className="log" role="group" aria-label="Log" tabIndex={0}>
      {[...lines, added].join('\n')}
    </pre>
  );
}
