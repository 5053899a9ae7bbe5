import type { MouseEvent, ReactNode } from 'react';
import { useWorkspace } from '../../state/workspace.ts';
import { openServed } from '../../vantles/open-port.ts';
import { useCurrentThread } from '../use-current-thread.ts';

/** What an agent serves where it works. */
export function ServedLink({ href, children }: { href: string; children: ReactNode }) {
  const workspace = useWorkspace();
  const thread = useCurrentThread();
  const open = (event: MouseEvent) => {
    if (thread && openServed(workspace, thread, thread.settings?.vantleId, href)) event.preventDefault();
  };
  return (
    <a href={href} target="_blank" rel="noreferrer" title={href} onClick={open}>
      {children}
    </a>
  );
}
