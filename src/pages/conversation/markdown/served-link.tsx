import type { MouseEvent, ReactNode } from 'react';
import { isRemoteVantleId } from '../../../lib/vantles/vantle.ts';
import { useWorkspace } from '../../state/workspace.ts';
import { openPort } from '../../vantles/open-port.ts';
import { useCurrentThread } from '../use-current-thread.ts';

const HTTP_PORT = 80;

export const isServedThere = (href: string): boolean =>
  /^http:\/\/(localhost|127\.0\.0\.1|0\.0\.0\.0|\[::1?\])([:/?#]|$)/i.test(href) && URL.canParse(href);

/** What an agent serves on another machine is shown from there: this computer has something else at that address. */
export function ServedLink({ href, children }: { href: string; children: ReactNode }) {
  const workspace = useWorkspace();
  const thread = useCurrentThread();
  const vantleId = thread?.settings?.vantleId;
  const open = (event: MouseEvent) => {
    if (!thread || !isRemoteVantleId(vantleId)) return;
    event.preventDefault();
    const { port, pathname, search, hash } = new URL(href);
    const path = pathname.slice(1) + search + hash;
    void workspace.notices.attempt(() => openPort(workspace, thread, vantleId, Number(port) || HTTP_PORT, path));
  };
  return (
    <a href={href} target="_blank" rel="noreferrer" title={href} onClick={open}>
      {children}
    </a>
  );
}
