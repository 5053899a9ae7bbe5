/*
 * Shows how many notifications the inbox counts, with a plus when there are further pages, and
 * nothing while the count is zero, unknown or without an account.
 */
import { useWorkspace } from '../../state/workspace.ts';
import { useReading } from '../use-reading.ts';
import { inboxOf, useActiveAccountId } from './inbox.ts';

export function UnreadCount() {
  const inbox = inboxOf(useWorkspace());
  const accountId = useActiveAccountId();
  const { value } = useReading(String(accountId), async () => (accountId ? inbox.readPage('inbox') : undefined), {
    changes: inbox.changes,
  });
  if (!value?.counts.inbox) return null;
  return (
    <span className="fact">
      {value.counts.inbox}
      {value.hasMore && '+'}
    </span>
  );
}
