/*
 * Lets the user pick the account for the next turn and shows how much of its tightest limit is
 * used. Accounts and quotas come from workspace stores: the account list is loaded if empty, and
 * the quota of the account in use is refreshed after a delay. A choice is first activated and only
 * then reported through `onChange`. With fewer than two accounts there is no picker, only a note
 * when the limit is near.
 */
import { useEffect, useEffectEvent } from 'react';
import type { Thread, ThreadSettings } from '../../lib/types/thread.ts';
import { LOCAL_VANTLE_ID } from '../../lib/vantles/vantle.ts';
import { quotaKey } from '../state/quotas.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { percent } from '../ui/amounts.ts';
import { isTight, limitSentence, spanOf, tightest, usedShare } from '../ui/limits.tsx';
import { Pick } from '../ui/pick.tsx';
import { useNow } from '../ui/use-now.ts';

/** The app has enough to do when a thread opens. */
const ASK_AFTER_MS = 3_000;

/** Whose account does the next turn, where the agent has several, and how near its limit is. */
export function AccountPick({
  thread,
  settings,
  onChange,
}: {
  thread: Thread | undefined;
  settings: ThreadSettings;
  onChange: (accountId: string) => void;
}) {
  const {
    harnesses: { accounts },
    quotas,
  } = useWorkspace();
  const now = useNow(60_000);
  // The value is not needed; the subscription renders this anew when the list changes, so that
  // `takenBy` and `of` are read again.
  useStore(accounts.list);
  const known = useStore(quotas.known);
  const { harnessId, providerId, modelId, vantleId = LOCAL_VANTLE_ID } = settings;
  const taken = accounts.takenBy(settings, thread);
  const accountId = taken?.id;
  const own = accounts.of(harnessId, providerId, accountId);
  // The agent takes a second or two to switch, and something else may have been chosen since.
  const take = useEffectEvent((id: string) => {
    // `own` is that of the latest render: if the agent or provider changed meanwhile and the id is
    // not among its accounts, the choice is dropped.
    if (own.some((account) => account.id === id)) onChange(id);
  });
  useEffect(() => {
    if (!accounts.list.get().length) void accounts.load();
  }, [accounts]);
  useEffect(() => {
    if (!harnessId || !providerId) return;
    // A change of agent, provider, account or vantle within the delay clears the timer and starts
    // it again, so only the last combination is asked for.
    const timer = setTimeout(
      () => void quotas.refresh({ harnessId, providerId, vantleId, ...(accountId && { accountId }) }),
      ASK_AFTER_MS,
    );
    return () => clearTimeout(timer);
  }, [quotas, harnessId, providerId, accountId, vantleId]);

  // Stands below the hooks, which must run in the same order on every render.
  if (!harnessId || !providerId) return null;
  const limitOf = (id: string | undefined) =>
    tightest(known.get(quotaKey({ harnessId, providerId, ...(id && { accountId: id }) })), now, modelId);
  const limit = limitOf(accountId);
  const isNear = limit && isTight(limit, now);
  const used = limit && percent(usedShare(limit, now) ?? 0);
  // Nothing to choose between, so the used share appears only once the limit is tight.
  if (!taken || own.length < 2)
    return isNear ? (
      <span className="fact none" title={limitSentence(limit, now)}>
        {spanOf(limit)} {used}
      </span>
    ) : null;
  // Accounts without a known limit are listed without a note; opening the picker refreshes the
  // quotas of them all.
  const choices = own.map(({ id, label }) => {
    const near = limitOf(id);
    return { value: id, label, ...(near && { note: limitSentence(near, now) }) };
  });
  return (
    <Pick
      label="Account"
      value={taken.id}
      onChange={(id) => void accounts.activate(id).then((isInUse) => isInUse && take(id))}
      onOpen={() => own.forEach((account) => void quotas.refresh({ ...account, accountId: account.id, vantleId }))}
      choices={choices}
    >
      <span>{taken.label}</span>
      {limit && (
        <span className={isNear ? undefined : 'roomy'} title={limitSentence(limit, now)}>
          {used}
        </span>
      )}
    </Pick>
  );
}
