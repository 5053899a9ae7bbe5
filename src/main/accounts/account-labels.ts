/*
 * Keeps account labels unique within a harness, whatever their case: the check and the generator
 * both compare labels by the key from labelKey.
 */
import type { HarnessAccount } from '../../lib/types/harness.ts';

type Labelled = Pick<HarnessAccount, 'id' | 'harnessId' | 'label'>;

export const labelKey = (label: string): string => label.toLocaleLowerCase('en-US');

/**
 * An account being renamed passes its own id as exceptId, so that "work" can become "Work".
 */
export function assertUniqueLabel(
  rows: readonly Labelled[],
  harnessId: string,
  label: string,
  exceptId?: string,
): void {
  const key = labelKey(label);
  if (rows.some((row) => row.harnessId === harnessId && row.id !== exceptId && labelKey(row.label) === key)) {
    throw new Error(`An account named "${label}" already exists for this harness.`);
  }
}

export function nextGeneratedLabel(rows: readonly Labelled[], harnessId: string, providerName: string): string {
  const used = new Set(rows.filter((row) => row.harnessId === harnessId).map(({ label }) => labelKey(label)));
  return freeLabel(providerName.trim() || 'Account', used);
}

export function freeLabel(base: string, used: ReadonlySet<string>): string {
  // Ends because used is finite: with base "OpenAI" and "openai-1" used, it returns "OpenAI-2".
  for (let number = 1; ; number++) {
    const label = `${base}-${number}`;
    if (!used.has(labelKey(label))) return label;
  }
}

/** Whether the app made the label up from one of the names. */
export function isGeneratedLabel(label: string, ...names: readonly string[]): boolean {
  // Greedy, so "my-2-3" gives the base "my-2".
  const [, base] = /^(.*)-\d+$/s.exec(label) ?? [];
  return base !== undefined && names.some((name) => labelKey(name) === labelKey(base));
}
