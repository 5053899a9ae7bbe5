import { createHash } from 'node:crypto';
import { isReroruvCustomProviderId } from '../../lib/providers/custom-provider-id.ts';
import type { HarnessAccount, HarnessAuthEntry } from '../../lib/types/harness.ts';
import { legacyHarnessAccountId } from '../../lib/workspace/thread-account.ts';
import { freeLabel, isGeneratedLabel, labelKey } from './account-labels.ts';

/** The harness with whatever its own home holds. */
export function harnessHomeAccount(harnessId: string, providerId = ''): HarnessAccount {
  return {
    id: legacyHarnessAccountId(harnessId),
    harnessId,
    providerId,
    providerName: providerId || harnessId,
    label: 'Default',
    containerKind: 'legacy-default',
    createdAt: 0,
    updatedAt: 0,
  };
}

export interface LegacyReconciliation {
  harnessId: string;
  /** What the harness says is signed in at its own home. */
  entries: readonly HarnessAuthEntry[];
  managed: readonly HarnessAccount[];
  previous: readonly HarnessAccount[];
}

/** One row for each credential in the harness's own home. What the user set on a row survives as long as its credential does. */
export function reconciledLegacyAccounts({
  harnessId,
  entries,
  managed,
  previous,
}: LegacyReconciliation): HarnessAccount[] {
  const signedIn = entries
    .filter(({ active, providerId }) => active !== false && !isReroruvCustomProviderId(providerId))
    .toSorted((a, b) => a.providerId.localeCompare(b.providerId));
  const pool = [...previous];
  const present = new Set(signedIn.map(({ id }) => id));
  const ids = new Set(managed.map(({ id }) => id));
  const labels = new Set(managed.map(({ label }) => labelKey(label)));
  const now = Date.now();
  return signedIn.map((entry, index) => {
    const match = takeMatch(pool, entry, present);
    const id = chooseId(harnessId, entry, match, signedIn.length === 1, ids);
    ids.add(id);
    const providerName = entry.label || entry.providerId;
    const label = match && isChosenLabel(match) ? match.label : freeLabel(providerName.trim() || 'Account', labels);
    labels.add(labelKey(label));
    const siblings = signedIn.filter(({ providerId }) => providerId === entry.providerId);
    const isAlone = siblings.length === 1;
    const isInUse = !isAlone && entry === siblings.find(({ active }) => active);
    // The user may have switched to another in the harness itself.
    const isDefault = match?.isDefault && (isAlone || isInUse);
    return {
      id,
      harnessId,
      providerId: entry.providerId,
      providerName,
      label,
      containerKind: 'legacy-default',
      ...(entry.id && { sourceId: entry.id }),
      ...(isDefault && { isDefault }),
      ...(isInUse && { isInUse }),
      ...(match?.hidden && { hidden: true }),
      createdAt: match?.createdAt ?? now + index,
      updatedAt: match?.updatedAt ?? now,
    };
  });
}

/** A credential that is still there keeps its row, whatever else of its provider comes before it. */
function takeMatch(
  pool: HarnessAccount[],
  entry: HarnessAuthEntry,
  present: ReadonlySet<string>,
): HarnessAccount | undefined {
  const bySource = entry.id ? pool.findIndex(({ sourceId }) => sourceId === entry.id) : -1;
  const index =
    bySource !== -1
      ? bySource
      : pool.findIndex(
          ({ providerId, providerName, sourceId }) =>
            // Its id may have been made of its name once.
            (providerId === entry.providerId || providerName === entry.label) && !(sourceId && present.has(sourceId)),
        );
  return index === -1 ? undefined : pool.splice(index, 1)[0];
}

function isChosenLabel({ label, providerName, providerId, harnessId }: HarnessAccount): boolean {
  return label !== '' && label !== 'Default' && !isGeneratedLabel(label, providerName, providerId, harnessId);
}

/** The plain id means "whatever the home holds", so it stands only for a home with one credential. */
function chooseId(
  harnessId: string,
  entry: HarnessAuthEntry,
  match: HarnessAccount | undefined,
  alone: boolean,
  taken: ReadonlySet<string>,
): string {
  const plain = legacyHarnessAccountId(harnessId);
  if (match && (alone || match.id !== plain)) return match.id;
  if (alone && !taken.has(plain)) return plain;
  for (let salt = 0; ; salt++) {
    const id = additionalId(plain, entry.providerId, salt === 0 ? entry.id : `${entry.id}\0${salt}`);
    if (!taken.has(id)) return id;
  }
}

function additionalId(plain: string, providerId: string, sourceId: string): string {
  return `${plain}-${createHash('sha256').update([plain, providerId, sourceId].join('\0')).digest('hex').slice(0, 16)}`;
}
