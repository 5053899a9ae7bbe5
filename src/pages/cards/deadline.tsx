import { UNTIL_ANSWERED_MS } from '../../lib/settings/plain-settings.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { clock, wait } from '../ui/times.ts';
import { useNow } from '../ui/use-now.ts';

/** How a card ends that nobody answers. Its time only runs while nobody is here. */
export function Deadline({ expiresAt, end }: { expiresAt: number | undefined; end: string }) {
  const { settings } = useWorkspace();
  const timeout = useSelected(settings.config, (config) => config?.questionTimeoutMs) ?? 0;
  const now = useNow(expiresAt ? 1_000 : null);
  // A card whose time is over and that still stands is held for the reader.
  if (expiresAt && expiresAt > now)
    return (
      <span className="fact">
        {end} in {clock(expiresAt - now)}
      </span>
    );
  if (timeout >= UNTIL_ANSWERED_MS) return null;
  return (
    timeout > 0 && (
      <span className="fact">
        {end} {wait(timeout)} after you leave
      </span>
    )
  );
}
