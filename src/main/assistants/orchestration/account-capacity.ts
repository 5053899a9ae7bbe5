/*
 * Reads how much each account has left and condenses the provider's telemetry into a few plain
 * fields. The accounts are queried in parallel, and each contributes either one pair of id and
 * capacity or nothing, so one failing provider does not spoil the rest.
 */
import type { HarnessAccount } from '../../../lib/types/harness.ts';
import type {
  AccountCredits,
  AccountUsageQuery,
  AccountUsageReading,
  AccountUsageTelemetry,
} from '../../../lib/types/providers/account-usage.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';

/** What an account has left, as far as its provider tells. */
export interface AccountCapacity {
  /**
   * Empty when the provider told only of credits or of a needed sign-in.
   */
  windows: { label: string; usedPercent?: number; resetsAt?: number }[];
  /**
   * Text rather than a number, as it may also be "unlimited", "some" or "none".
   */
  creditsRemaining?: string;
  needsSignIn?: true;
}

/** By account id. One that is missing could not be read, and may have everything left. */
export async function readAccountCapacity(
  accounts: readonly HarnessAccount[],
  accountUsage: (query: AccountUsageQuery) => Promise<AccountUsageTelemetry[]>,
): Promise<Record<string, AccountCapacity>> {
  const readings = await Promise.all(
    accounts.map(async ({ id: accountId, harnessId, providerId }) => {
      // A failed query becomes an empty list, so `reading` is undefined, just as when the provider
      // returns nothing. Only the first reading counts.
      const [reading] = await accountUsage({ harnessId, providerId, accountId }).catch(() => []);
      const capacity = reading && describeAccountCapacity(reading);
      // Wrapped in a list so that `flat()` drops the accounts without a capacity: `[[a, x]]` and
      // `[]` flatten to the single pair `[a, x]`.
      return capacity ? [[accountId, capacity] as const] : [];
    }),
  );
  return Object.fromEntries(readings.flat());
}

export function describeAccountCapacity({
  rateLimits,
  credits,
  reauthenticationRequired,
}: AccountUsageReading): AccountCapacity | undefined {
  // A window with neither a usage nor a reset time says nothing and is dropped. A usage of 0 is a
  // reading and stays, hence the comparison with undefined.
  const windows = rateLimits
    .filter(({ usedPercent, resetsAt }) => usedPercent !== undefined || resetsAt !== undefined)
    .map(({ id, label, usedPercent, resetsAt }) => withoutAbsent({ label: label || id, usedPercent, resetsAt }));
  const creditsRemaining = credits && describeCredits(credits);
  // With nothing to tell, the account is left out altogether instead of appearing with an empty
  // entry.
  if (windows.length === 0 && !creditsRemaining && !reauthenticationRequired) return undefined;
  return {
    windows,
    ...(creditsRemaining && { creditsRemaining }),
    ...(reauthenticationRequired && { needsSignIn: true }),
  };
}

function describeCredits({ unlimited, hasCredits, balance }: AccountCredits): string | undefined {
  if (unlimited) return 'unlimited';
  // Checked before `hasCredits`, since an amount says more than a yes or no. A balance of 0
  // becomes "0", a non-empty string that passes the truthiness checks in
  // `describeAccountCapacity`.
  if (balance !== undefined) return String(balance);
  return hasCredits === undefined ? undefined : hasCredits ? 'some' : 'none';
}
