import type { Thread } from '../../lib/types/thread.ts';
import { quotaKey } from '../state/quotas.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';

/** Some accounts save up resets of their limits: one of them lets a paused turn go on now. */
export function SavedReset({ thread }: { thread: Thread }) {
  const { id, projectId, settings } = thread;
  const { api, asked, harnesses, notices, quotas } = useWorkspace();
  const { harnessId = '', providerId = '' } = settings ?? {};
  const accountId = settings && harnesses.accounts.takenBy(settings, thread)?.id;
  const owner = { harnessId, providerId, ...(accountId && { accountId }) };
  const saved = useSelected(quotas.known, (known) => known.get(quotaKey(owner))?.bankedResets?.availableCount ?? 0);
  if (saved === 0) return null;
  const reset = async () => {
    await api.invoke('agent:activateBankedReset', projectId, id);
    void quotas.refresh(owner, true);
    await api.invoke('agent:retry', projectId, id);
  };
  return (
    <button
      type="button"
      className="quiet"
      onClick={() =>
        asked.set({
          title: 'Reset the limits of this account?',
          text: `They start anew at once. This uses up one of ${count(saved, 'saved reset')} and cannot be taken back.`,
          confirm: 'Reset',
          run: () => void notices.attempt(reset),
        })
      }
    >
      Reset the limit…
    </button>
  );
}
