import type { ReactNode } from 'react';
import type { Thread } from '../../../lib/types/thread.ts';
import { useSelected } from '../../state/store.ts';
import { markOfCard } from '../../state/waiting.ts';
import { useWorkspace } from '../../state/workspace.ts';
import { Mark } from '../../ui/mark.tsx';
import { claimsOf } from './claims.ts';

/** The thread whose agent last worked on the tab. */
export function useClaimant(tabId: string): Thread | undefined {
  const workspace = useWorkspace();
  const threadId = useSelected(claimsOf(workspace), (claims) => claims.find((each) => each.tabId === tabId)?.threadId);
  return useSelected(workspace.threads.all, (all) => all.get(threadId ?? ''));
}

/** The state of the thread that works on a tab, in place of the tab's own icon. */
export function AgentMark({ tabId, children }: { tabId: string; children?: ReactNode }) {
  const thread = useClaimant(tabId);
  const card = useSelected(useWorkspace().waiting.cards, (cards) => cards.get(thread?.id ?? '')?.[0]);
  if (thread?.status === 'awaiting_approval')
    return <Mark name={markOfCard(card)} label={`${thread.title} waits for you`} />;
  if (thread?.status === 'executing' || thread?.status === 'planning')
    return <Mark name="run" label={`${thread.title} works here`} />;
  return children;
}
