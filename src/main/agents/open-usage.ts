/*
 * Asks the OpenUsage program for a provider's quotas and turns its JSON into an
 * AccountUsageReading. openUsageProviderCandidates gives the ids to try, readOpenUsageCli runs the
 * program with one of them, and parseOpenUsageAnswer takes the answer together with the id. Two
 * parsers stand behind it, one for each form of answer, and both build rate limit windows through
 * the same number helpers. Input that does not fit gives undefined or is skipped, so a reading
 * holds at least one window or credits.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { epochMs } from '../../lib/formats/epoch-time.ts';
import { parseJson } from '../../lib/formats/parse-json.ts';
import type { AccountUsageReading, RateLimitWindow } from '../../lib/types/providers/account-usage.ts';
import { isRecord } from '../../lib/validation.ts';
import type { UnknownRecord } from '../../lib/validation.ts';
import { withoutAbsent } from '../../lib/without-absent.ts';
import { resolveExecutablePathAsync } from '../base/executable-path.ts';
import { buildProcessEnvironmentAsync } from '../base/process-environment.ts';
import { agentRecord } from '../drivers/agent-records.ts';
import { runProgram } from '../base/run-program.ts';

/** OpenUsage is a program that some users have installed. It reads their quotas with providers, under ids of its own. */

const PROVIDER_ALIASES: Readonly<Record<string, string>> = {
  anthropic: 'claude',
  openai: 'codex',
  'github-copilot': 'copilot',
};
const RESOURCE_LABELS: Readonly<Record<string, string>> = { session: 'Session', weekly: 'Weekly', monthly: 'Monthly' };

/**
 * Relative on purpose: findProgram joins it to the root and to the home folder.
 */
const APP_PROGRAM = 'Applications/OpenUsage.app/Contents/Helpers/openusage';
const PROGRAM_TIMEOUT_MS = 15_000;
const MAX_OUTPUT_BYTES = 2_000_000;

/** The ids to try, most specific first. */
export function openUsageProviderCandidates(harnessId: string | undefined, providerId: string): string[] {
  const own = harnessId === undefined ? undefined : agentRecord(harnessId)?.openUsage;
  // Without a harness, `openai` gives `openai`, then `codex`. An id that comes up twice keeps its
  // earlier place.
  return distinctIds([own?.plan, own?.providers?.[providerId], providerId, PROVIDER_ALIASES[providerId]]);
}

export function distinctIds(ids: readonly (string | undefined)[]): string[] {
  return [...new Set(ids.filter((id): id is string => typeof id === 'string' && id !== ''))];
}

/** An answer in either of the two forms that versions of OpenUsage give. */
export function parseOpenUsageAnswer(answer: unknown, providerId: string): AccountUsageReading | undefined {
  // The older form is tried only when the newer one yields no reading.
  return parseLimitsTelemetry(answer, providerId) ?? parseLegacyUsageTelemetry(answer, providerId);
}

/** The program's answer for one provider. The environment holds the account's credentials. Never rejects. */
export async function readOpenUsageCli(providerId: string, environment: Record<string, string> = {}): Promise<unknown> {
  // The id is the only argument: it must not read as an option.
  if (providerId.startsWith('-')) return undefined;
  // The account's values are spread last, so they win over variables of the same name in the app's
  // own environment.
  const env = await buildProcessEnvironmentAsync({ base: { ...process.env, ...environment } });
  const program = await findProgram(env);
  if (program === undefined) return undefined;
  const result = await runProgram(program, [providerId], {
    env,
    timeoutMs: PROGRAM_TIMEOUT_MS,
    maxBytes: MAX_OUTPUT_BYTES,
  });
  // Output counts only after a normal exit with code 0; what a stopped or failed run printed is
  // dropped.
  return result.end === 'exit' && result.code === 0 ? parseJson(result.stdout.toString('utf8')) : undefined;
}

async function findProgram(env: Record<string, string>): Promise<string | undefined> {
  // The search path comes first, then the app for all users, then the one in the user's home.
  for (const command of ['openusage', join('/', APP_PROGRAM), join(homedir(), APP_PROGRAM)]) {
    const path = await resolveExecutablePathAsync(command, env);
    if (path !== undefined) return path;
  }
  return undefined;
}

/** `{ schema, providers: { [id]: { plan, resources: { [id]: { kind, … } } } } }` */
function parseLimitsTelemetry(answer: unknown, providerId: string): AccountUsageReading | undefined {
  // The `schema` string and the `providers` record mark this form; an answer without them is left
  // to the other parser.
  if (!isRecord(answer) || typeof answer['schema'] !== 'string' || !isRecord(answer['providers'])) return undefined;
  const provider = answer['providers'][providerId];
  if (!isRecord(provider) || !isRecord(provider['resources'])) return undefined;
  const rateLimits: RateLimitWindow[] = [];
  let credits: AccountUsageReading['credits'];
  for (const [id, resource] of Object.entries(provider['resources'])) {
    if (!isRecord(resource)) continue;
    if (resource['kind'] === 'consumption') {
      const window = consumptionWindow(resource);
      // For `claude`, the resource `weekly` becomes `openusage:claude:0:weekly` with the label
      // "Weekly". Ids without a fixed label go through titleCase.
      if (window)
        rateLimits.push({
          id: `openusage:${providerId}:0:${id}`,
          label: RESOURCE_LABELS[id] ?? titleCase(id),
          ...window,
        });
    }
    // The last readable balance wins; an unreadable one keeps what was found before.
    if (resource['kind'] === 'balance') credits = balanceCredits(resource, provider['plan']) ?? credits;
  }
  return rateLimits.length > 0 || credits ? withoutAbsent({ rateLimits, credits }) : undefined;
}

function consumptionWindow(resource: UnknownRecord): Partial<RateLimitWindow> | undefined {
  const [used, limit, remaining, utilization, seconds] = [
    'used',
    'limit',
    'remaining',
    'utilization',
    'windowSeconds',
  ].map((key) => finite(resource[key]));
  const resetsAt = epochMs(resource['resetsAt']);
  // A limit or a window length alone says nothing about use, so it makes no window.
  if ([used, remaining, utilization, resetsAt].every((value) => value === undefined)) return undefined;
  // `utilization` is a share of 1 and goes before used and limit: 0.42 gives 42 percent. A window
  // of 18000 seconds becomes 300 minutes.
  return withoutAbsent({
    usedPercent: utilization === undefined ? percent(used, limit) : percent(utilization, 1),
    remaining,
    limit,
    resetsAt,
    windowMinutes: seconds === undefined ? undefined : seconds / 60,
  });
}

function balanceCredits(resource: UnknownRecord, plan: unknown): AccountUsageReading['credits'] {
  const available = finite(resource['available']);
  if (available === undefined) return undefined;
  // The amount is passed on only in dollars; with another unit the reading just says that credits
  // exist.
  const isDollars = typeof resource['unit'] === 'string' && resource['unit'].toLowerCase() === 'usd';
  return {
    hasCredits: true,
    ...(isDollars && { balance: available }),
    planType: typeof plan === 'string' ? plan : 'openusage',
  };
}

/** `{ providerId, lines: [{ type: 'progress', … }] }`, or a list of them. */
function parseLegacyUsageTelemetry(answer: unknown, providerId: string): AccountUsageReading | undefined {
  // A single snapshot is treated as a list of one. Both positions go into the id, which keeps
  // windows apart when several snapshots match the provider.
  const rateLimits = (Array.isArray(answer) ? (answer as unknown[]) : [answer]).flatMap((snapshot, place) => {
    if (!isRecord(snapshot) || snapshot['providerId'] !== providerId || !Array.isArray(snapshot['lines'])) return [];
    return snapshot['lines'].flatMap((line: unknown, index) => {
      // The index counts lines of other types too, so a progress line in third place is "Limit 3".
      // A label of the line's own replaces that, since the window is spread last.
      const window = isRecord(line) && line['type'] === 'progress' ? progressWindow(line) : undefined;
      return window
        ? [{ id: `openusage:${providerId}:legacy:${place}:${index}`, label: `Limit ${index + 1}`, ...window }]
        : [];
    });
  });
  return rateLimits.length > 0 ? { rateLimits } : undefined;
}

function progressWindow(line: UnknownRecord): Partial<RateLimitWindow> | undefined {
  const [used, limit, duration] = ['used', 'limit', 'periodDurationMs'].map((key) => finite(line[key]));
  if (used === undefined && limit === undefined) return undefined;
  // With 30 used of 120, the window says 25 percent and 90 remaining; with 130 used, 100 percent
  // and 0. If either number is missing or the limit is not above zero, these fields stay out but
  // the label and reset time can remain.
  const isMeasured = used !== undefined && limit !== undefined && limit > 0;
  return withoutAbsent({
    label: typeof line['label'] === 'string' ? line['label'] : undefined,
    ...(isMeasured && { usedPercent: percent(used, limit), remaining: Math.max(0, limit - used), limit }),
    resetsAt: epochMs(line['resetsAt']),
    windowMinutes: duration === undefined ? undefined : duration / 60_000,
  });
}

/**
 * A limit of zero or less gives undefined instead of a division by zero, and the result stays
 * within 0 to 100.
 */
function percent(used: number | undefined, limit: number | undefined): number | undefined {
  return used === undefined || limit === undefined || limit <= 0
    ? undefined
    : Math.min(100, Math.max(0, (used / limit) * 100));
}

/**
 * Numbers written as strings are refused as well, so arithmetic further on never meets NaN or
 * Infinity.
 */
function finite(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined;
}

/**
 * `five_hour` becomes "Five Hour". Empty parts from leading or doubled separators are dropped, and
 * letters after the first keep their case.
 */
function titleCase(id: string): string {
  return id
    .split(/[\s_-]+/)
    .filter(Boolean)
    .map((word) => word.charAt(0).toUpperCase() + word.slice(1))
    .join(' ');
}
