import { isFreeTierId } from '../../lib/providers/free-tier.ts';
import type { MessageTokens, PricingProvenance, TokenRates } from '../../lib/types/usage.ts';
import type { CostEstimate } from '../drivers/cli-session.ts';
import {
  isPeakHour,
  PEAK_HOURS_REGISTRY,
  peakHoursScheduleFor,
  utcMinuteOf,
  type PeakHoursRule,
} from './peak-hours.ts';

/** Hours with a price of their own, as the source of the price published them. */
export interface PriceEntryWindow {
  label: string;
  multiplier: number;
  /** Minutes of the day in UTC, without the end. */
  startMinute: number;
  endMinute: number;
  /** UTC weekdays, 0 for Sunday. */
  days?: readonly number[];
}

export interface PriceEntry extends TokenRates {
  /** `lab/model`. */
  id: string;
  /** The maker's own price. */
  official?: boolean;
  windows?: readonly PriceEntryWindow[];
}

export interface PriceList {
  /** Begins with the day that the prices are of. */
  version: string | null;
  entries: readonly PriceEntry[];
  /**
   * The labs are the providers that ask these prices, not the makers of the models: what the same model costs elsewhere, if it
   * costs anything there, is not known.
   */
  ofProviders?: boolean;
}

type PriceWindow = NonNullable<PricingProvenance['priceWindow']>;

const TOKENS_PER_RATE = 1_000_000;
const COST_STEPS = 1_000_000;

/** What harnesses call the newest model of a family. */
const FAMILY_ALIASES: ReadonlyMap<string, RegExp> = new Map([
  ...['opus', 'opus[1m]', 'opusplan'].map((alias) => [alias, /^claude-opus-\d/] as const),
  ...['sonnet', 'sonnet[1m]'].map((alias) => [alias, /^claude-sonnet-\d/] as const),
  ['haiku', /^claude-haiku-\d/],
]);

/** Prices of models, found under the many names that harnesses give them. A model without a price gets none. */
export class ModelPrices {
  readonly #peakHours: readonly PeakHoursRule[];
  readonly #found = new Map<string, PriceEntry | null>();
  #entries: readonly PriceEntry[] = [];
  #version: string | null = null;
  #ofProviders = false;

  constructor(peakHours: readonly PeakHoursRule[] = PEAK_HOURS_REGISTRY) {
    this.#peakHours = peakHours;
  }

  /** Takes the place of what was known before. */
  register({ entries, version, ofProviders = false }: PriceList): void {
    this.#entries = entries.map((entry) => ({ ...entry, id: entry.id.toLowerCase() }));
    this.#version = version;
    this.#ofProviders = ofProviders;
    this.#found.clear();
  }

  /** The day that the prices are of; nothing without any. */
  get pricesOf(): string | undefined {
    return this.#entries.length > 0 ? this.#version?.slice(0, 'YYYY-MM-DD'.length) : undefined;
  }

  readonly estimateModelCost = (
    modelId: string | undefined,
    providerId: string | undefined,
    tokens: MessageTokens | undefined,
    at = Date.now(),
  ): CostEstimate | null => {
    const entry = tokens && modelId !== undefined ? this.resolvePrice(modelId, providerId) : null;
    if (!tokens || modelId === undefined || !entry) return null;
    const window = this.#resolveWindow(entry, modelId, providerId, new Date(at));
    const rates = scalePrice(entry, window?.multiplier ?? 1);
    return { costUsd: costOf(tokens, rates), entryId: entry.id, rates, window, priceVersion: this.#version };
  };

  resolvePrice(modelId: string, providerId = ''): PriceEntry | null {
    const [model, lab] = [modelId.trim().toLowerCase(), providerId.trim().toLowerCase()];
    const key = `${lab}\n${model}`;
    const known = this.#found.get(key);
    if (known !== undefined) return known;
    const entry = model === '' ? null : this.#findPrice(model, lab);
    this.#found.set(key, entry);
    return entry;
  }

  #findPrice(model: string, lab: string): PriceEntry | null {
    const entries = this.#ofProviders ? this.#entries.filter((entry) => partsOf(entry).lab === lab) : this.#entries;
    // The paid sibling of a free model is another product.
    if (isFreeTierId(model)) return this.#resolveFreeTierPrice(entries, model, lab);
    for (const form of lookupForms(model)) {
      const entry = this.#bestEntryForForm(entries, form, lab);
      if (entry) return entry;
    }
    return this.#resolveFamilyAlias(entries, model, lab);
  }

  /** The model's own maker first, then the closest name, then the longer one, then the official price. */
  #bestEntryForForm(entries: readonly PriceEntry[], form: string, lab: string): PriceEntry | null {
    let best: { entry: PriceEntry; rank: readonly number[] } | undefined;
    for (const entry of entries) {
      const { lab: maker, model } = partsOf(entry);
      const relation = model === form ? 3 : form.startsWith(model) ? 2 : model.startsWith(form) ? 1 : 0;
      // A provider names all that it offers, so a name alone that is like another says nothing.
      if (relation < (this.#ofProviders ? 3 : 1) || isFreeTierId(model)) continue;
      const rank = [Number(lab !== '' && lab === maker), relation, entry.id.length];
      const order = best ? compareVersion(rank, best.rank) : 1;
      if (order > 0 || (order === 0 && entry.official)) best = { entry, rank };
    }
    return best?.entry ?? null;
  }

  #resolveFamilyAlias(entries: readonly PriceEntry[], model: string, lab: string): PriceEntry | null {
    const pattern = FAMILY_ALIASES.get(model);
    if (!pattern) return null;
    let best: { entry: PriceEntry; sameLab: number; version: number[] } | undefined;
    for (const entry of entries) {
      const parts = partsOf(entry);
      if (!pattern.test(parts.model)) continue;
      const candidate = { entry, sameLab: Number(lab !== '' && lab === parts.lab), version: versionScore(parts.model) };
      const order = best ? candidate.sameLab - best.sameLab || compareVersion(candidate.version, best.version) : 1;
      if (order > 0 || (order === 0 && entry.official && !best?.entry.official)) best = candidate;
    }
    return best?.entry ?? null;
  }

  #resolveFreeTierPrice(entries: readonly PriceEntry[], model: string, lab: string): PriceEntry | null {
    const named = entries.filter((entry) => partsOf(entry).model === model);
    return (
      entries.find(({ id }) => id === model) ?? named.find((entry) => partsOf(entry).lab === lab) ?? named[0] ?? null
    );
  }

  /** The hours a price was published with say all there is to say about it; only without any do the known busy hours count. */
  #resolveWindow(entry: PriceEntry, modelId: string, providerId: string | undefined, at: Date): PriceWindow | null {
    if (entry.windows?.length) {
      const minute = utcMinuteOf(at);
      const window = entry.windows.find(
        ({ days, startMinute, endMinute }) =>
          (days?.includes(at.getUTCDay()) ?? true) && minute >= startMinute && minute < endMinute,
      );
      return window ? { label: window.label, multiplier: window.multiplier, rated: true } : null;
    }
    const schedule =
      peakHoursScheduleFor({ id: modelId }, providerId, this.#peakHours) ??
      peakHoursScheduleFor({ id: entry.id }, providerId, this.#peakHours);
    if (!schedule || !isPeakHour(schedule, at)) return null;
    return {
      label: schedule.label,
      multiplier: schedule.peakMultiplier ?? 1,
      rated: schedule.peakMultiplier !== undefined,
    };
  }
}

export function scalePrice(price: TokenRates, multiplier: number): TokenRates {
  return {
    inputUsdPer1M: price.inputUsdPer1M * multiplier,
    outputUsdPer1M: price.outputUsdPer1M * multiplier,
    cacheReadUsdPer1M: price.cacheReadUsdPer1M * multiplier,
    cacheWriteUsdPer1M: price.cacheWriteUsdPer1M * multiplier,
    reasoningUsdPer1M: price.reasoningUsdPer1M * multiplier,
  };
}

/** Input counts what came from a cache, and output counts reasoning, which both have rates of their own. */
function costOf({ input, output, reasoning, cacheRead, cacheWrite }: MessageTokens, rates: TokenRates): number {
  const terms = [
    [input - cacheRead, rates.inputUsdPer1M],
    [cacheRead, rates.cacheReadUsdPer1M],
    [cacheWrite, rates.cacheWriteUsdPer1M],
    [output - reasoning, rates.outputUsdPer1M],
    [reasoning, rates.reasoningUsdPer1M],
  ] as const;
  const cost = terms.reduce((sum, [count, rate]) => sum + (Math.max(0, count) / TOKENS_PER_RATE) * rate, 0);
  return Math.round(cost * COST_STEPS) / COST_STEPS;
}

/** The names a price may stand under, the most exact one first. */
function lookupForms(id: string): Set<string> {
  const bare = id.slice(id.lastIndexOf('/') + 1);
  const dashed = (value: string) => value.replaceAll('.', '-');
  const undated = (value: string) => value.replace(/-(\d{8}|\d{4}-\d{2}-\d{2})$/, '');
  const forms = [id, bare].flatMap((value) => [
    value,
    value.replace(/\[[^\]]*\]/g, ''),
    dashed(value),
    undated(value),
    undated(dashed(value)),
  ]);
  return new Set(forms.map((form) => form.trim()).filter((form) => form !== ''));
}

function partsOf({ id }: PriceEntry): { lab: string; model: string } {
  const slash = id.indexOf('/');
  return { lab: id.slice(0, slash), model: id.slice(slash + 1) };
}

/** The numbers of a name, without the date of a release. */
function versionScore(model: string): number[] {
  return (model.match(/\d+/g) ?? []).filter((digits) => digits.length < 6).map(Number);
}

function compareVersion(left: readonly number[], right: readonly number[]): number {
  for (let index = 0; index < Math.max(left.length, right.length); index += 1) {
    const difference = (left[index] ?? 0) - (right[index] ?? 0);
    if (difference !== 0) return difference;
  }
  return 0;
}
