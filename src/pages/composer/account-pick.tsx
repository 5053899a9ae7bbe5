import { useEffect } from 'react';
import type { ThreadSettings } from '../../lib/types/thread.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Pick } from '../ui/pick.tsx';

/** Whose account does the next turn, where the agent has several. */
export function AccountPick({ settings, onChange }: { settings: ThreadSettings; onChange: (accountId: string) => void }) {
  const { accounts } = useWorkspace().harnesses;
  const own = useStore(accounts.list).filter(account => account.harnessId === settings.harnessId && account.providerId === settings.providerId && !account.hidden);
  useEffect(() => { if (!accounts.list.get().length) void accounts.load(); }, [accounts]);
  const taken = own.find(({ id }) => id === settings.accountId) ?? own.find(({ isDefault }) => isDefault) ?? own[0];
  if (!taken || own.length < 2) return null;
  return <Pick label="Account" value={taken.id} onChange={onChange} choices={own.map(({ id, label }) => ({ value: id, label }))}><span>{taken.label}</span></Pick>;
}
