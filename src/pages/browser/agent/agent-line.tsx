/*
 * Tells below a page which agent may work on it and lets the user give the page to the open thread
 * or take it back. Two sources are joined: the tabs that the user handed over, and the claim of
 * the agent that last worked on the tab. The wording and the button follow from both.
 */
import { isUnrestrictedLevel } from '../../../lib/permission-level.ts';
import type { Thread } from '../../../lib/types/thread.ts';
import { useStore } from '../../state/store.ts';
import { useWorkspace } from '../../state/workspace.ts';
import { PageExit } from '../../views/page-exit.tsx';
import type { TabRow } from '../tab-row.ts';
import { useClaimant } from './agent-mark.tsx';
import { handedTabsOf } from './handed-tabs.ts';

/** Below a page: whose agent may work on it, and the way to give it to the open thread. */
export function AgentLine({ row: { tabId }, thread }: { row: TabRow; thread: Thread }) {
  const workspace = useWorkspace();
  const handed = handedTabsOf(workspace);
  const byThread = useStore(handed.byThread);
  const claimant = useClaimant(tabId);
  const isGiven = byThread.get(thread.id) === tabId;
  // The prefix matters: a claim alone does not make the page the thread's own, since an agent also
  // works on tabs that were given to it.
  const isOwn = claimant?.id === thread.id && tabId.startsWith('browser:agent:');
  const holderId = byThread.entries().find(([, id]) => id === tabId)?.[0];
  // A claim by another thread goes before a handover. If the claim is this thread's or there is
  // none, the thread that holds the tab is named. That can be this thread itself, so tell must
  // test isGiven first.
  const other = claimant && claimant.id !== thread.id ? claimant : workspace.threads.get(holderId ?? '');
  // A thread without a level is treated as “auto_review”.
  const asks = !isUnrestrictedLevel(thread.settings?.permissionLevel ?? 'auto_review');

  const tell = (): string => {
    if (isGiven)
      return `You gave this page to the thread. Its agent ${asks ? 'asks before a step that may do harm' : 'works here without asking'}.`;
    if (isOwn)
      return asks
        ? 'This thread’s agent opened this page. It asks before a step that may do harm where the site knows you.'
        : 'This thread’s agent opened this page, and works on it without asking.';
    if (other) return `The agent of “${other.title}” may work on this page.`;
    return 'No agent works on this page.';
  };
  const words = tell();
  return (
    <>
      <span className="cut fact" title={words}>
        {words}
      </span>
      <span className="push" />
      <PageExit />
      {isGiven ? (
        <button type="button" className="quiet" onClick={() => handed.takeBack(thread.id)}>
          Take it back
        </button>
      ) : (
        !isOwn && (
          <button type="button" className="quiet" onClick={() => handed.give(thread.id, tabId)}>
            Give it to this thread
          </button>
        )
      )}
    </>
  );
}
