/*
 * Draws what surrounds a reading from GitHub: its failure, its waiting, its empty or continued
 * end, a refresh button and a link outwards. ListingEnd turns the result of useListing into one of
 * these and leaves failures to FailureLine. isWebAddress decides for this and other files which
 * addresses may become links.
 */
import { ExternalLink, RefreshCw } from 'lucide-react';
import type { ReactNode } from 'react';
import { useWorkspace } from '../state/workspace.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { StateLine, WorkingLine } from '../ui/state-line.tsx';
import { nextStep } from './github-repository.ts';
import type { Listing } from './use-reading.ts';

export function FailureLine({ failure, onRetry }: { failure: string; onRetry?: () => void }) {
  // A step that fits this very failure goes before a plain retry. With neither, the line has no
  // button.
  const step = nextStep(useWorkspace(), failure) ?? (onRetry && { label: 'Try again', run: onRetry });
  return (
    <StateLine
      mark="fail"
      action={
        step && (
          <button type="button" className="plain" onClick={step.run}>
            {step.label}
          </button>
        )
      }
    >
      {failure}
    </StateLine>
  );
}

/** Behind a list's last item. Its children say that it is empty. */
export function ListingEnd({
  listing: { items, failure, more },
  onRetry,
  children,
}: {
  listing: Listing<unknown>;
  onRetry: () => void;
  children: ReactNode;
}) {
  // The order matters. A failure can stand beside items from an earlier reading, so it is tested
  // first and also takes the place of "Show more". Missing items mean that the first page is still
  // awaited, which is not the same as an empty list.
  if (failure) return <FailureLine failure={failure} onRetry={onRetry} />;
  if (!items) return <WorkingLine>Asking GitHub</WorkingLine>;
  // At the end of a list with items this is false, which React draws as nothing.
  if (!more) return items.length === 0 && <StateLine mark="todo">{children}</StateLine>;
  return (
    <button type="button" className="quiet" onClick={more}>
      Show more
    </button>
  );
}

export function RefreshButton({ onClick }: { onClick: () => void }) {
  return <IconButton label="Refresh" icon={RefreshCw} onClick={onClick} />;
}

/** Whoever reports a check or a deployment chooses its address. */
export const isWebAddress = (url: string | null | undefined): url is string => /^https?:\/\//i.test(url ?? '');

export function OpenOnGitHub({ url }: { url: string }) {
  // A relative address or another scheme gives no icon at all, rather than a dead one.
  if (!isWebAddress(url)) return null;
  return (
    <a className="icon" href={url} target="_blank" rel="noreferrer" aria-label="Open on GitHub" title="Open on GitHub">
      <ExternalLink className="i" />
    </a>
  );
}
