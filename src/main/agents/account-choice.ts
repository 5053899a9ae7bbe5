import type { HarnessAccount } from '../../lib/types/harness.ts';

/** The account that the app takes by itself, out of all that would do. It never takes a hidden one. */
export function chooseAccount(accounts: readonly HarnessAccount[]): HarnessAccount | undefined {
  const offered = accounts.filter(({ hidden }) => !hidden);
  const [hidden] = accounts;
  if (hidden && offered.length === 0) {
    const name = hidden.providerName || hidden.harnessId;
    throw new Error(
      `No account for ${name} is offered any more. Choose "Offer it again" for one on the Harnesses page.`,
    );
  }
  return offered.find(({ isDefault }) => isDefault) ?? offered[0];
}
