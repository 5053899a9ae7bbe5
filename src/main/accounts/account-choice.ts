import type { HarnessAccount } from '../../lib/types/harness.ts';
import { accountForNewThreads } from '../../lib/workspace/thread-account.ts';

/** The account that the app takes by itself, out of all that would do; nothing out of none. */
export function chooseAccount(accounts: readonly HarnessAccount[]): HarnessAccount | undefined {
  const chosen = accountForNewThreads(accounts);
  const [hidden] = accounts;
  if (chosen || !hidden) return chosen;
  const name = hidden.providerName || hidden.harnessId;
  throw new Error(`No account for ${name} is offered any more. Choose "Offer it again" for one on the Harnesses page.`);
}
