/*
 * Turns the loosely worded delivery and priority of a plan into typed values, and holds the words
 * that the app shows for them. The two normalizers take unknown input and pass each word through
 * `resolve`, which brings it into the form of `comparable`, then looks among the known ids and
 * after that among the aliases. A word found in neither makes the whole result null, and
 * `patchOfRecap` then leaves that field out of its patch.
 */
import {
  type AssistantDelivery,
  type AssistantPriority,
  DELIVERY_CHANNELS,
  type DeliveryChannel,
  IMPACT_BRACKETS,
  type ImpactBracket,
  TIMELINESS_BRACKETS,
  type TimelinessBracket,
} from '../types/assistant.ts';
import { isRecord } from '../validation.ts';

export const DELIVERY_CHANNEL_LABELS: Record<DeliveryChannel, string> = {
  'in-app': 'In the app',
  email: 'Email',
  slack: 'Slack',
  teams: 'Microsoft Teams',
  discord: 'Discord',
  telegram: 'Telegram',
  whatsapp: 'WhatsApp',
  sms: 'Text message',
  webhook: 'Webhook',
};

export const TIMELINESS_LABELS: Record<TimelinessBracket, string> = {
  immediate: 'Right away',
  today: 'Today',
  'this-week': 'This week',
  whenever: 'Whenever there is time',
};

/**
 * In lower case because `assistantPriorityLabel` puts them after "for", while the timeliness
 * labels begin the phrase: "Right away, for one project".
 */
export const IMPACT_LABELS: Record<ImpactBracket, string> = {
  organization: 'the whole organization',
  team: 'the team',
  project: 'one project',
  personal: 'only me',
};

// What agents and people write for them, in the form that `comparable` gives it.

const CHANNEL_ALIASES: Record<string, DeliveryChannel> = {
  app: 'in-app',
  thread: 'in-app',
  conversation: 'in-app',
  chat: 'in-app',
  reroruv: 'in-app',
  'in-the-app': 'in-app',
  'in-thread': 'in-app',
  mail: 'email',
  'e-mail': 'email',
  gmail: 'email',
  outlook: 'email',
  'microsoft-teams': 'teams',
  'ms-teams': 'teams',
  text: 'sms',
  'text-message': 'sms',
  http: 'webhook',
  'web-hook': 'webhook',
};

/**
 * A key only matches in the form that `comparable` returns, so lower case with hyphens for spaces:
 * "No rush" is looked up as "no-rush".
 */
const TIMELINESS_ALIASES: Record<string, TimelinessBracket> = {
  now: 'immediate',
  immediately: 'immediate',
  urgent: 'immediate',
  asap: 'immediate',
  'right-away': 'immediate',
  'same-day': 'today',
  day: 'today',
  week: 'this-week',
  weekly: 'this-week',
  later: 'whenever',
  anytime: 'whenever',
  'any-time': 'whenever',
  low: 'whenever',
  'no-rush': 'whenever',
};

const IMPACT_ALIASES: Record<string, ImpactBracket> = {
  organisation: 'organization',
  company: 'organization',
  everyone: 'organization',
  'company-wide': 'organization',
  department: 'team',
  group: 'team',
  repo: 'project',
  repository: 'project',
  me: 'personal',
  self: 'personal',
  individual: 'personal',
  user: 'personal',
  'only-me': 'personal',
};

export function assistantDeliveryChannelLabel(channel: DeliveryChannel): string {
  return DELIVERY_CHANNEL_LABELS[channel];
}

/** Reached through a connection; otherwise the output is the run's own answer. */
export function isExternalDeliveryChannel(channel: DeliveryChannel): channel is Exclude<DeliveryChannel, 'in-app'> {
  return channel !== 'in-app';
}

/** "Today, for the team" */
export function assistantPriorityLabel({ timeliness, impact }: AssistantPriority): string {
  return `${TIMELINESS_LABELS[timeliness]}, for ${IMPACT_LABELS[impact]}`;
}

/** Null rather than a delivery that nobody asked for. */
export function normalizePlanDelivery(value: unknown): AssistantDelivery | null {
  if (!isRecord(value)) return null;
  const channel = resolve(value['channel'], DELIVERY_CHANNELS, CHANNEL_ALIASES);
  // The target and the note can't stand alone: without a known channel they are dropped with it.
  return channel ? deliveryOf(channel, value['target'], value['note']) : null;
}

/** Null rather than half a priority. */
export function normalizePlanPriority(value: unknown): AssistantPriority | null {
  if (!isRecord(value)) return null;
  const timeliness = resolve(value['timeliness'], TIMELINESS_BRACKETS, TIMELINESS_ALIASES);
  const impact = resolve(value['impact'], IMPACT_BRACKETS, IMPACT_ALIASES);
  return timeliness && impact ? { timeliness, impact } : null;
}

/**
 * A target is kept only for an external channel, and a blank or non-text value leaves its key out
 * instead of storing an empty string. So 'in-app' with the target "#general" and the note " "
 * gives just `{ channel: 'in-app' }`.
 */
export function deliveryOf(channel: DeliveryChannel, target: unknown, note: unknown): AssistantDelivery {
  const text = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
  return {
    channel,
    ...(isExternalDeliveryChannel(channel) && text(target) && { target: text(target) }),
    ...(text(note) && { note: text(note) }),
  };
}

function resolve<Id extends string>(
  value: unknown,
  ids: readonly Id[],
  aliases: Readonly<Record<string, Id>>,
): Id | undefined {
  if (typeof value !== 'string') return undefined;
  const written = comparable(value);
  // `Object.hasOwn` matters because the text is free: a plain lookup of "constructor" would find
  // the member that every object inherits and return it as an id.
  return ids.find((id) => id === written) ?? (Object.hasOwn(aliases, written) ? aliases[written] : undefined);
}

/**
 * Trimming comes first, or outer spaces would turn into hyphens. " This_Week " becomes
 * "this-week", which is an id already and needs no alias.
 */
function comparable(text: string): string {
  return text
    .trim()
    .toLowerCase()
    .replace(/[\s_]+/g, '-');
}
