/** Hours of the day at which a provider's service is busiest, in UTC. */
export interface PeakHoursSchedule {
  label: string;
  /** Without the end hour; a window past midnight is written as two. */
  windows: readonly { startHour: number; endHour: number }[];
  /** UTC weekdays, 0 for Sunday; every day when absent. */
  days?: readonly number[];
  /** What the rates are multiplied with; absent when the hours are only named. */
  peakMultiplier?: number;
}

export type PeakHoursMatch =
  | { kind: 'model'; modelId: string }
  | { kind: 'family'; pattern: RegExp }
  | { kind: 'provider'; providerId: string };

export interface PeakHoursRule {
  match: PeakHoursMatch;
  schedule: PeakHoursSchedule;
}

export interface PeakHoursModel {
  id: string;
  name?: string;
}

const MATCH_ORDER = ['model', 'family', 'provider'] as const;
const FREE_MODEL_PATTERN = /(^|[-:(])free\)?$/;

/** From 14:00 to 18:00 in China a request takes more of such a plan's quota; its price stays the same. */
export const PEAK_HOURS_REGISTRY: readonly PeakHoursRule[] = [
  {
    match: { kind: 'provider', providerId: 'zai-coding-plan' },
    schedule: { label: 'Peak hours', windows: [{ startHour: 6, endHour: 10 }] },
  },
];

/** The most exact rule wins. Free models have no peak hours. */
export function peakHoursScheduleFor(
  { id, name }: PeakHoursModel,
  providerId?: string,
  registry: readonly PeakHoursRule[] = PEAK_HOURS_REGISTRY,
): PeakHoursSchedule | undefined {
  if (id.trim() === '') return undefined;
  const forms = [id, id.slice(id.lastIndexOf('/') + 1), name ?? '']
    .map(peakHoursIdentityForm)
    .filter((form) => form !== '');
  if (forms.some((form) => FREE_MODEL_PATTERN.test(form))) return undefined;
  const provider = providerId?.trim().toLowerCase();
  const matches = (match: PeakHoursMatch): boolean => {
    switch (match.kind) {
      case 'model':
        return forms.includes(peakHoursIdentityForm(match.modelId));
      case 'family':
        return forms.some((form) => match.pattern.test(form));
      case 'provider':
        return provider !== undefined && provider !== '' && provider === match.providerId.trim().toLowerCase();
    }
  };
  return MATCH_ORDER.flatMap((kind) => registry.filter(({ match }) => match.kind === kind)).find(({ match }) =>
    matches(match),
  )?.schedule;
}

export function isPeakHour({ days, windows }: PeakHoursSchedule, now: Date): boolean {
  const minute = utcMinuteOf(now);
  return (
    (days?.includes(now.getUTCDay()) ?? true) &&
    windows.some(({ startHour, endHour }) => minute >= startHour * 60 && minute < endHour * 60)
  );
}

export function utcMinuteOf(at: Date): number {
  return at.getUTCHours() * 60 + at.getUTCMinutes();
}

/** "GLM 4.6" and "glm-4-6" are one model. */
function peakHoursIdentityForm(text: string): string {
  return text
    .trim()
    .toLowerCase()
    .replace(/\[[^\]]*\]/g, '')
    .trim()
    .replace(/[\s.]+/g, '-');
}
