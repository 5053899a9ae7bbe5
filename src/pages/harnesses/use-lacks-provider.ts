import type { HarnessDetectionRow } from '../../lib/types/harness.ts';
import { useWorkspace } from '../state/workspace.ts';
import { useAnswer } from '../ui/use-answer.ts';
import { signsInHere } from './harness-facts.ts';

/** Whether an agent that nobody signed in has no provider by address either. */
export function useLacksProvider(row: HarnessDetectionRow | undefined): boolean {
  const { api } = useWorkspace();
  const id = row?.status === 'available' && signsInHere(row.id) && row.signIn?.accounts.length === 0 ? row.id : '';
  const hasOne = useAnswer(
    id,
    async () =>
      id !== '' && (await api.invoke('baseUrlProviders:list')).some((each) => each.harnessId === id && each.enabled),
  );
  return id !== '' && hasOne !== null && hasOne.value !== true;
}
