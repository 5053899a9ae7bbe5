/*
 * Turns unknown values from pages into the input, patch and task flag that the assistant channels
 * work with. Creating and updating share the helpers for nested parts such as schedule, agents and
 * delivery, but treat plain fields differently: creating drops an optional text or flag of the
 * wrong type, while updating mostly throws. In a patch, a field that is left out differs from one
 * that is null, and the helpers keep the two apart. Long texts are either cut or refused,
 * depending on whether a shortened one would still be of use.
 */
import { canonicalTimes } from '../../lib/assistants/schedule.ts';
import { deliveryOf } from '../../lib/assistants/reporting.ts';
import { SCHEDULE_CADENCES } from '../../lib/types/assistant-schedule.ts';
import {
  type AssistantAgents,
  type AssistantConnection,
  type AssistantDelivery,
  type AssistantExecution,
  type AssistantModelSelection,
  type AssistantPatch,
  type AssistantPriority,
  type AssistantSchedule,
  type CreateAssistantInput,
  DELIVERY_CHANNELS,
  IMPACT_BRACKETS,
  TIMELINESS_BRACKETS,
} from '../../lib/types/assistant.ts';
import {
  isRecord,
  requireString,
  type UnknownRecord,
  validateBoundedString,
  validateEntityId,
} from '../../lib/validation.ts';
import { withoutAbsent } from '../../lib/without-absent.ts';
import { sanitizeCustomSvg } from '../../lib/workspace/custom-svg.ts';
import { clearable, optional } from '../ipc/validation/fields.ts';
import { validateModelRuntimeSettings } from '../../lib/settings/checks.ts';

const MAX_ASSISTANT_NAME = 120;
const MAX_ASSISTANT_DESCRIPTION = 2_000;
const MAX_ASSISTANT_SCHEDULE_NAME = 120;
const MAX_KNOWLEDGE = 500_000;
const MAX_CONNECTIONS = 50;
const MAX_CONNECTION_SETUP = 4_000;
const MAX_FALLBACKS = 8;
/**
 * Both delivery limits refuse longer text and do not cut it.
 */
const MAX_DELIVERY_TARGET = 500;
const MAX_DELIVERY_NOTE = 2_000;
/**
 * Pages may send this id for the computer itself; sanitizeExecution turns it into null.
 */
const LOCAL_VANTLE_ID = 'local';

/** Wrong values of optional fields are dropped. */
export function validateCreateInput(value: unknown): CreateAssistantInput {
  if (!isRecord(value)) throw new TypeError('Invalid assistant input');
  // Gives undefined for anything but a string, which marks the field as absent.
  const text = (field: string, length: number) => cutText(value[field], length);
  const flag = (field: string) => (typeof value[field] === 'boolean' ? value[field] : undefined);
  const { connections, agents, execution, delivery, priority } = value;
  // The nested helpers answer null for nothing, and `?? undefined` turns that into absent. The
  // schedule keeps its null, so input with only a name still yields `schedule: null`. These
  // helpers can also throw here, for instance on an unknown cadence.
  return withoutAbsent<CreateAssistantInput>({
    name: requireString(value['name'], 'Assistant name').slice(0, MAX_ASSISTANT_NAME),
    description: text('description', MAX_ASSISTANT_DESCRIPTION),
    scheduleName: text('scheduleName', MAX_ASSISTANT_SCHEDULE_NAME),
    knowledge: text('knowledge', MAX_KNOWLEDGE),
    color: text('color', 32),
    iconType: text('iconType', 64),
    scheduled: flag('scheduled'),
    paused: flag('paused'),
    schedule: sanitizeSchedule(value['schedule']),
    connections: connections === undefined ? undefined : sanitizeConnections(connections),
    agents: sanitizeAgents(agents) ?? undefined,
    execution: sanitizeExecution(execution) ?? undefined,
    delivery: sanitizeDelivery(delivery) ?? undefined,
    priority: sanitizePriority(priority) ?? undefined,
  });
}

/**
 * The thread id travels with the patch only as far as the channel handler, which takes it out
 * before saving.
 */
export function validateUpdateInput(value: unknown): AssistantPatch & { authoringThreadId?: string } {
  if (!isRecord(value)) throw new TypeError('Invalid assistant patch');
  // Returns a function, so each field can hand its own label and length to `optional` or
  // `clearable`. With allowEmpty, an empty description passes as a value.
  const text =
    (label: string, length: number, allowEmpty = false) =>
    (given: unknown) =>
      requireString(given, label, allowEmpty).slice(0, length);
  // Null and undefined both end as null here, and the spread below then adds nothing. So `agents:
  // null` leaves the agents as they are, whereas a null priority or delivery stays in the patch.
  const agents = value['agents'] === undefined ? null : sanitizeAgents(value['agents']);
  // Spreading false or null adds no key. This is how `paused: 'yes'` is left out, while a
  // `scheduled` that is not a boolean throws.
  return {
    ...optional(value, 'name', text('Assistant name', MAX_ASSISTANT_NAME)),
    ...clearable(value, 'description', text('Assistant description', MAX_ASSISTANT_DESCRIPTION, true)),
    ...optional(value, 'scheduled', (scheduled) => requireFlag(scheduled, 'Assistant scheduled flag')),
    ...clearable(value, 'scheduleName', text('Schedule name', MAX_ASSISTANT_SCHEDULE_NAME, true)),
    ...clearable(value, 'color', text('Assistant colour', 32)),
    ...clearable(value, 'icon', validateIconName),
    ...clearable(value, 'iconType', text('Assistant icon type', 64)),
    ...clearable(value, 'customSvg', (svg) => sanitizeCustomSvg(requireString(svg, 'Assistant custom SVG'))),
    ...optional(value, 'schedule', sanitizeSchedule),
    ...optional(value, 'knowledge', validateKnowledge),
    ...optional(value, 'authoringThreadId', (id) =>
      validateEntityId(requireString(id, 'Authoring thread ID'), 'Authoring thread ID'),
    ),
    ...optional(value, 'connections', sanitizeConnections),
    ...(agents && { agents }),
    ...optional(value, 'delivery', sanitizeDelivery),
    ...optional(value, 'priority', sanitizePriority),
    ...optional(value, 'execution', sanitizeExecution),
    ...(typeof value['paused'] === 'boolean' && { paused: value['paused'] }),
  };
}

/** Null lets a task follow its assistant. */
export function validateTaskFlag(value: unknown): boolean | null {
  // Undefined throws as well, so leaving the flag out is not the same as sending null.
  if (value !== null && typeof value !== 'boolean')
    throw new TypeError('Task scheduled flag must be a boolean or null');
  return value;
}

function requireFlag(value: unknown, label: string): boolean {
  if (typeof value !== 'boolean') throw new TypeError(`${label} must be a boolean`);
  return value;
}

/** The file is deleted by this name later, so it must lie in the assistant's own folder. */
function validateIconName(value: unknown): string {
  const name = requireString(value, 'Assistant icon').slice(0, 200);
  // The first character must be a letter or digit and no slash may follow, so `../../x` fails at
  // its first dot and `a/b` at its slash.
  if (!/^[A-Za-z0-9][A-Za-z0-9._-]*$/.test(name)) throw new TypeError('Assistant icon must be a file name');
  return name;
}

function validateKnowledge(value: unknown): string {
  // An empty string passes.
  if (typeof value !== 'string') throw new TypeError('Assistant knowledge must be a string');
  // Without its end, an assistant would work by other instructions than were saved.
  if (value.length > MAX_KNOWLEDGE) throw new RangeError(`Instructions take at most ${MAX_KNOWLEDGE} characters`);
  return value;
}

function sanitizeSchedule(value: unknown): AssistantSchedule | null {
  // Undefined counts as null too: no clock.
  if (value == null) return null;
  if (!isRecord(value)) throw new TypeError('Schedule must be an object or null');
  // Takes the entry from the known list, which gives the result its narrow type without a cast.
  const cadence = SCHEDULE_CADENCES.find((known) => known === value['cadence']);
  if (!cadence) throw new TypeError('Schedule cadence is invalid');
  const { times, weekdays, onceAt } = value;
  // Days run from 0 to 6 and must be real numbers: [0, 7, '1'] becomes [0], since Number.isInteger
  // does not convert strings.
  const isWeekday = (day: unknown): day is number => Number.isInteger(day) && Number(day) >= 0 && Number(day) <= 6;
  // Only the cadence can refuse the whole schedule. Times are normalised, so ['8:05', '08:05',
  // '25:00'] becomes ['08:05'], and a `onceAt` that is not a finite number is left out.
  return {
    cadence,
    times: canonicalTimes(times),
    ...(Array.isArray(weekdays) && { weekdays: weekdays.filter(isWeekday) }),
    ...(typeof onceAt === 'number' && Number.isFinite(onceAt) && { onceAt }),
  };
}

function sanitizeConnections(value: unknown): AssistantConnection[] {
  if (!Array.isArray(value)) return [];
  // The limit counts entries as they were sent: of 60 whose first 10 are unusable, 40 remain.
  return value.slice(0, MAX_CONNECTIONS).flatMap((entry: unknown) => {
    if (!isRecord(entry)) return [];
    const [utilityId, label] = [cutText(entry['utilityId'], 200), cutText(entry['label'], 200)];
    // Both fields must be strings, though empty ones pass.
    if (utilityId === undefined || label === undefined) return [];
    // `required` is stored only if it is exactly true; false and 1 both leave it out.
    return withoutAbsent<AssistantConnection>({
      utilityId,
      label,
      kind: cutText(entry['kind'], 64),
      required: entry['required'] === true || undefined,
      setup: cutText(entry['setup'], MAX_CONNECTION_SETUP),
    });
  });
}

function sanitizeAgents(value: unknown): AssistantAgents | null {
  const agents = recordOrNull(value, 'Assistant agents');
  if (!agents) return null;
  const { primary, fallbacks } = agents;
  const usable = sanitizeModelSelection(primary);
  // An unusable primary is left out without losing the fallbacks, which are always a list.
  // Unusable fallbacks vanish through the empty array, after the limit was applied.
  return {
    ...(usable && { primary: usable }),
    fallbacks: (Array.isArray(fallbacks) ? fallbacks.slice(0, MAX_FALLBACKS) : []).flatMap(
      (selection: unknown) => sanitizeModelSelection(selection) ?? [],
    ),
  };
}

function sanitizeModelSelection(value: unknown): AssistantModelSelection | undefined {
  if (!isRecord(value)) return undefined;
  const { harnessId, providerId, modelId } = value;
  // All three ids are needed; one that is missing makes the whole selection unusable.
  if (typeof harnessId !== 'string' || typeof providerId !== 'string' || typeof modelId !== 'string') return undefined;
  // The runtime settings are spread first, so the shortened fields below win over any key of the
  // same name.
  return withoutAbsent<AssistantModelSelection>({
    ...validateModelRuntimeSettings(value),
    harnessId: harnessId.slice(0, 64),
    providerId: providerId.slice(0, 128),
    modelId: modelId.slice(0, 200),
    accountId: cutText(value['accountId'], 200),
    thinkingLevel: cutText(value['thinkingLevel'], 16),
  });
}

function sanitizeDelivery(value: unknown): AssistantDelivery | null {
  const delivery = recordOrNull(value, 'Assistant delivery');
  if (!delivery) return null;
  const channel = oneOf(delivery['channel'], DELIVERY_CHANNELS, 'Assistant delivery channel');
  // Half an address leads nowhere.
  const whole = (label: string, text: unknown, length: number) =>
    typeof text === 'string' ? validateBoundedString(text, label, 0, length) : undefined;
  // deliveryOf settles which texts belong to the channel: for `in-app`, a target of 'x' is
  // dropped.
  return deliveryOf(
    channel,
    whole('Delivery address', delivery['target'], MAX_DELIVERY_TARGET),
    whole('Delivery note', delivery['note'], MAX_DELIVERY_NOTE),
  );
}

function sanitizePriority(value: unknown): AssistantPriority | null {
  const priority = recordOrNull(value, 'Assistant priority');
  // Null passes through `&&`. Otherwise both brackets are required, and one that is missing
  // throws.
  return (
    priority && {
      timeliness: oneOf(priority['timeliness'], TIMELINESS_BRACKETS, 'Assistant timeliness bracket'),
      impact: oneOf(priority['impact'], IMPACT_BRACKETS, 'Assistant impact bracket'),
    }
  );
}

/** Null is this computer. */
function sanitizeExecution(value: unknown): AssistantExecution | null {
  const execution = recordOrNull(value, 'Assistant execution');
  if (!execution) return null;
  // A field that is not a string becomes empty, so a missing id and a blank one fail the same
  // check.
  const text = (field: unknown) => (typeof field === 'string' ? field.trim() : '');
  const [vantleId, vantlePath] = [text(execution['vantleId']), text(execution['vantlePath'])];
  if (vantleId === '') throw new TypeError('Assistant execution must name a Vantle');
  // Compared after trimming, so ' local ' matches too. A path sent along with it is dropped.
  if (vantleId === LOCAL_VANTLE_ID) return null;
  return { vantleId: vantleId.slice(0, 200), ...(vantlePath && { vantlePath }) };
}

/**
 * Separates nothing given, which is null, from a wrong type, which throws.
 */
function recordOrNull(value: unknown, label: string): UnknownRecord | null {
  if (value == null) return null;
  if (!isRecord(value)) throw new TypeError(`${label} must be an object or null`);
  return value;
}

function oneOf<Id extends string>(value: unknown, ids: readonly Id[], label: string): Id {
  // Surrounding spaces are allowed: ' in-app ' finds 'in-app', and the listed spelling is
  // returned.
  const id = typeof value === 'string' ? ids.find((known) => known === value.trim()) : undefined;
  if (!id) throw new TypeError(`${label} is invalid`);
  return id;
}

function cutText(value: unknown, length: number): string | undefined {
  // Cuts without trimming. An empty string stays an empty string, which callers can tell from
  // undefined.
  return typeof value === 'string' ? value.slice(0, length) : undefined;
}
