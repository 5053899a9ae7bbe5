/*
 * Turns one reading of an account into lines: its limits first, then plan and balance if there is
 * anything to say of them.
 */
import type { AccountUsageReading } from '../../lib/types/providers/account-usage.ts';
import { money, tokens } from '../ui/amounts.ts';
import { Limit, usedShare } from '../ui/limits.tsx';
import { useNow } from '../ui/use-now.ts';

/** A line for each limit of an account, and one for its plan and balance. */
export function QuotaLines({ quota, className }: { quota: AccountUsageReading; className: string }) {
  const now = useNow(60_000);
  const { rateLimits, credits } = quota;
  // A balance of zero is still told; only a missing one is left out.
  const balance = credits?.balance === undefined ? undefined : `${money(credits.balance)} left`;
  // No limit takes the place of a balance. With neither plan nor balance the text is empty, which
  // drops the Account line below.
  const plan = [credits?.planType, credits?.unlimited ? 'no limit' : balance].filter(Boolean).join(', ');
  return (
    <>
      {rateLimits.map((window) => (
        <div key={window.id} className={className}>
          <span className="cut">{window.label}</span>
          {usedShare(window, now) === undefined && window.remaining !== undefined && (
            <span>{tokens(window.remaining)} left</span>
          )}
          <Limit window={window} now={now} />
        </div>
      ))}
      {plan && (
        <div className={className}>
          <span className="cut">Account</span>
          <span>{plan}</span>
        </div>
      )}
    </>
  );
}
