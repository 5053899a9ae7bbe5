import { hasNativeProviderCatalog } from '../../lib/providers/base-url-provider-rules.ts';
import type { HarnessDetectionRow } from '../../lib/types/harness.ts';
import { useWorkspace } from '../state/workspace.ts';
import { useAnswer } from '../ui/use-answer.ts';
import { signsInHere } from './harness-facts.ts';

/** Whether nobody is signed in to an agent. One that takes all its providers alike may have some by address. */
export function useLacksProvider(row: HarnessDetectionRow | undefined): boolean {
  const { api } = useWorkspace();
  const id = row?.status === 'available' && isSignedOut(row) ? row.id : '';
  const hasOne = useAnswer(
    id,
    async () =>
      hasNativeProviderCatalog(id) &&
      (await api.invoke('baseUrlProviders:list')).some((each) => each.harnessId === id && each.enabled),
  );
  return id !== '' && hasOne?.value === false;
}

/** Before its first start, an agent that comes with the app has no files that could tell. */
function isSignedOut({ id, signIn }: HarnessDetectionRow): boolean {
  return signsInHere(id) ? signIn?.accounts.length === 0 : signIn?.state === 'unauthenticated';
}
