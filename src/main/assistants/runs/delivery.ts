import { resolve } from 'node:path';
import { assistantDeliveryChannelLabel } from '../../../lib/assistants/reporting.ts';
import { bareToolName, isQuestionToolName, isTodoToolName, toolKindOf } from '../../../lib/conversation/tool-names.ts';
import { GATEWAY_CAPABILITY_ID } from '../../../lib/gateway/gateway-tools.ts';
import type { AgentMessage, ToolPart } from '../../../lib/types/agent-message.ts';
import type { DeliveryChannel } from '../../../lib/types/assistant.ts';
import { APP_BROWSER_UTILITY_ID, APP_CUA_DRIVER_UTILITY_ID } from '../../../lib/utilities/app-utility-ids.ts';
import { NOT_DELIVERED } from '../../../lib/workspace/thread-needs.ts';
import { readPlainText } from '../../base/read-plain-file.ts';

type OutsideChannel = Exclude<DeliveryChannel, 'in-app'>;
type Said = readonly Pick<AgentMessage, 'parts'>[];

interface Place {
  channel: OutsideChannel;
  target?: string | undefined;
}

/** By which a call to a place is known, whichever tool made it. */
const SIGNS: Record<OutsideChannel, RegExp> = {
  email: /mail|outlook|smtp|sendgrid|postmark/i,
  slack: /slack/i,
  teams: /teams|office\.com|graph\.microsoft/i,
  discord: /discord/i,
  telegram: /telegram/i,
  whatsapp: /whatsapp|twilio/i,
  sms: /sms|twilio|text.?message/i,
  webhook: /webhook|https?:/i,
};
const SCRIPT = /[^\s'"`\\;|&()<>=]+\.(?:sh|bash|py|[cm]?[jt]s|rb|pl|php|ps1)\b/g;
const LOOKS = ['read', 'search', 'edit', 'write', 'fetch', 'web-search'];
const OUTWARD_UTILITIES = [APP_BROWSER_UTILITY_ID, APP_CUA_DRIVER_UTILITY_ID];

/**
 * Says so when the result of a run was to go somewhere and no successful call went there. Agents deliver in many ways, so
 * whatever may have reached the place counts.
 */
export function undelivered(
  place: Place,
  messages: Said,
  /** By utility, since a call names only its id, also in a batch or a command. */
  utilityNames: ReadonlyMap<string, string>,
): string | undefined {
  const reaches = ({ tool, state: { input } }: ToolPart): boolean => {
    const given = JSON.stringify(input);
    const named = [...utilityNames].filter(([id]) => given.includes(id)).map(([, name]) => name);
    return names(place, [tool, ...named, given].join(' '));
  };
  if (outwardCalls(messages).some(reaches)) return undefined;
  const { channel } = place;
  const label = assistantDeliveryChannelLabel(channel);
  return ['email', 'sms', 'webhook'].includes(channel)
    ? `${NOT_DELIVERED} by ${label.toLowerCase()}`
    : `${NOT_DELIVERED} to ${label}`;
}

/** Many agents write a script that delivers, and only call it from then on. */
export async function isDeliveredByScript(place: Place, messages: Said, folder: string): Promise<boolean> {
  const called = outwardCalls(messages)
    // A line that begins with the script.
    .map(({ state }) => JSON.stringify(state.input).replaceAll('\\n', ' '))
    .flatMap((given) => given.match(SCRIPT) ?? []);
  const scripts = await Promise.all(
    [...new Set(called)].map((script) => readPlainText(resolve(folder, script)).catch(() => undefined)),
  );
  // One that its agent has removed since, or that lies on another machine, may have delivered.
  return scripts.some((text) => text === undefined || names(place, text));
}

const outwardCalls = (messages: Said): ToolPart[] =>
  messages.flatMap(({ parts }) =>
    parts.flatMap((part) => (part.type === 'tool' && succeeded(part) && goesOut(part) ? part : [])),
  );

const names = ({ channel, target = '' }: Place, text: string): boolean =>
  SIGNS[channel].test(text) || (target !== '' && text.includes(target));

/** Services and batches also answer that nothing was done. */
function succeeded({ state: { status, output = '' } }: ToolPart): boolean {
  return status === 'completed' && (!/"ok\\?": ?false/.test(output) || /"ok\\?": ?true/.test(output));
}

/** Not what an agent only looks up, writes down, prepares or asks about. */
function goesOut({ tool, state: { input } }: ToolPart): boolean {
  if (isQuestionToolName(tool) || isTodoToolName(tool) || LOOKS.includes(toolKindOf(tool))) return false;
  const name = bareToolName(tool);
  if (!name.startsWith('tdl_')) return true;
  const utility = String(input['utility_id']);
  if (utility === GATEWAY_CAPABILITY_ID) return input['operation'] === 'batch';
  return name === 'tdl_util_use' && (!utility.startsWith('tdl:') || OUTWARD_UTILITIES.includes(utility));
}
