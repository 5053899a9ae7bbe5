/*
 * Holds the rules for agents that users add: how ids and names are recognized, how a submission
 * becomes a record, and how stored records are read back. readAcpAgentInput reduces a page's value
 * to fields of the right type, which gives the input normalizeAcpAgent merges with the existing
 * record, throwing on what breaks a limit. Stored entries take a more lenient way through
 * readStoredAgents, which skips unusable ones. Nothing here keeps state or saves anything; the
 * caller passes in the time and stores the result.
 */
import { slugOf } from '../../lib/slug.ts';
import type { AcpAgentInput, KnownAcpAgent } from '../../lib/types/providers/acp-agent.ts';
import type { AcpAgent } from '../../lib/types/harness.ts';
import { isRecord, type UnknownRecord } from '../../lib/validation.ts';
import { textsIn } from '../../lib/wire-readers.ts';

const MAX_NAME_LENGTH = 80;
const MAX_COMMAND_LENGTH = 1_024;
const MAX_ARG_COUNT = 64;
const MAX_ARG_LENGTH = 4_096;
const MAX_ENV_ENTRIES = 64;
const MAX_UPDATE_COMMAND_LENGTH = 2_048;
/** 256 KiB as a data URL. */
const MAX_ICON_BYTES = 367_001;
/**
 * Tests only the head, up to the first comma: "data:image/svg+xml;base64," fits and
 * "data:text/html," does not. The image data itself is not decoded.
 */
const DATA_URL = /^data:image\/[a-z0-9.+-]+(?:;[^,]*)?,/i;
/**
 * "API_KEY2" fits; "2KEY" and "MY-KEY" do not.
 */
const ENV_NAME = /^[A-Za-z_][A-Za-z0-9_]*$/;
/**
 * At most 205 characters: the prefix, one letter or digit, then up to 200 more with hyphens
 * allowed. "acp-my-agent" fits, "acp--x" does not.
 */
const AGENT_ID = /^acp-[a-z0-9][a-z0-9-]{0,200}$/;

/** Agents known to speak the protocol, as starting points for the editor. */
export const KNOWN_ACP_AGENTS: readonly KnownAcpAgent[] = [
  { name: 'Gemini CLI', command: 'gemini', args: ['--acp'], updateCommand: 'npm install -g @google/gemini-cli@latest' },
  { name: 'OpenCode', command: 'opencode', args: ['acp'], updateCommand: 'opencode upgrade' },
  { name: 'Cline', command: 'cline', args: ['--acp'], updateCommand: 'npm install -g cline@latest' },
  {
    name: 'Claude Agent',
    command: 'claude-agent-acp',
    args: [],
    updateCommand: 'npm install -g @agentclientprotocol/claude-agent-acp@latest',
  },
];

/** Such an id names a harness, a driver and a provider alike. */
export function isAcpAgentId(id: unknown): id is string {
  return typeof id === 'string' && AGENT_ID.test(id);
}

/** The program a command starts, whatever folder and ending it is given with. */
export function acpCommandName(command: string): string {
  // "C:\Tools\Gemini.CMD" becomes "Gemini.CMD", then "Gemini", then "gemini". Both kinds of slash
  // count on every platform.
  return (command.trim().split(/[\\/]/).at(-1) ?? '').replace(/\.(?:exe|cmd|bat|ps1)$/i, '').toLowerCase();
}

/** The line that brings the agent up to date, its own or the one that is known for its program. */
export function acpUpdateCommandFor({
  command,
  updateCommand,
}: Pick<AcpAgent, 'command' | 'updateCommand'>): string | undefined {
  // An empty command of its own counts as none. "/opt/bin/opencode" without one gives "opencode
  // upgrade", and a program that is not in the list gives undefined.
  return updateCommand || KNOWN_ACP_AGENTS.find((known) => known.command === acpCommandName(command))?.updateCommand;
}

/** Two agents whose names give one key are the same agent. */
export function nameKey(name: string): string {
  // NFKC comes first, so that full-width letters and no-break spaces turn into plain ones before
  // spaces are merged. "  Gemini   CLI " and "gemini cli" give the same key.
  return name.normalize('NFKC').trim().replace(/\s+/g, ' ').toLowerCase();
}

/** The record of a submission; refuses, before anything is stored, what could not be started. */
export function normalizeAcpAgent(
  input: AcpAgentInput & { env?: Record<string, string> },
  existing: AcpAgent | undefined,
  now: number,
): AcpAgent {
  const name = input.name.trim();
  if (name === '') throw new Error('An agent name is required');
  if (name.length > MAX_NAME_LENGTH) throw new Error('The agent name is too long');

  const command = input.command.trim();
  if (command === '') throw new Error('The command that starts the agent is required');
  checkText(command, MAX_COMMAND_LENGTH, 'The agent command');

  // A missing list keeps the stored arguments, while an empty one clears them.
  const given = input.args ?? existing?.args ?? [];
  // Counts blank arguments too, as they are dropped only afterwards.
  if (given.length > MAX_ARG_COUNT) throw new Error('Too many agent arguments');
  const args = given.map((arg) => arg.trim()).filter(Boolean);
  for (const arg of args) checkText(arg, MAX_ARG_LENGTH, 'An agent argument');

  // A copy, so the record shares no object with the input or the stored agent. readAcpAgentInput
  // never passes variables on, so input read by it keeps the stored ones.
  const env = { ...(input.env ?? existing?.env) };
  const variables = Object.keys(env);
  if (variables.length > MAX_ENV_ENTRIES) throw new Error('Too many agent environment variables');
  const unfit = variables.find((variable) => !ENV_NAME.test(variable));
  if (unfit !== undefined) throw new Error(`"${unfit}" is not a valid environment variable name`);

  // Undefined keeps the stored command. Null or blank text clears it, because the record below
  // leaves out a falsy one.
  const updateCommand = (input.updateCommand === undefined ? existing?.updateCommand : input.updateCommand)?.trim();
  if (updateCommand) checkText(updateCommand, MAX_UPDATE_COMMAND_LENGTH, 'The update command');

  // Follows the same rule as the update command. A stored icon that is kept is not checked again.
  const icon = input.icon === undefined ? existing?.icon : validateIcon(input.icon, 'The icon');
  const iconDark = input.iconDark === undefined ? existing?.iconDark : validateIcon(input.iconDark, 'The dark icon');
  // The existing id wins, so a renamed agent keeps it. A new agent takes the submitted id or one
  // made from its name, with "acp-agent" where the name gives no slug. updatedAt moves on every
  // time, which readStoredAgents relies on to find the latest record.
  return {
    id: existing?.id ?? input.id ?? `acp-${slugOf(name) || 'agent'}`,
    name,
    command,
    args,
    env,
    ...(updateCommand && { updateCommand }),
    ...(icon && { icon }),
    ...(iconDark && { iconDark }),
    enabled: input.enabled ?? existing?.enabled ?? true,
    createdAt: existing?.createdAt ?? now,
    updatedAt: now,
  };
}

/** A page may send anything. What it leaves out stays as it is stored. */
export function readAcpAgentInput(value: unknown): AcpAgentInput {
  if (!isRecord(value)) throw new TypeError('An ACP agent is required');
  // Null has to survive, as it is the wish to clear the field. A value of any other type is left
  // out and so changes nothing.
  const clearable = (field: 'updateCommand' | 'icon' | 'iconDark'): UnknownRecord => {
    const given = value[field];
    return typeof given === 'string' || given === null ? { [field]: given } : {};
  };
  // A missing name or command becomes empty text, which normalizeAcpAgent then refuses. An unfit
  // id is dropped without an error.
  return {
    name: textOr(value['name'], ''),
    command: textOr(value['command'], ''),
    ...(Array.isArray(value['args']) && { args: textsIn(value['args']) }),
    ...(isAcpAgentId(value['id']) && { id: value['id'] }),
    ...clearable('updateCommand'),
    ...clearable('icon'),
    ...clearable('iconDark'),
    ...(typeof value['enabled'] === 'boolean' && { enabled: value['enabled'] }),
  };
}

/** The agents of a stored document: of those with one name, the one saved last, or else the first. */
export function readStoredAgents(entries: readonly unknown[]): AcpAgent[] {
  const agents = entries.flatMap((entry) => storedAgent(entry) ?? []);
  const latest = new Map<string, AcpAgent>();
  // The last set for a key wins, so the sort puts the newest at the end. Sorting is stable, and
  // the reversal settles ties: if A and B were both saved at 5, the order becomes B, A, and A,
  // stored first, wins.
  for (const agent of agents.toReversed().toSorted((a, b) => a.updatedAt - b.updatedAt))
    latest.set(nameKey(agent.name), agent);
  // Compares the objects themselves, which keeps the order of the document and drops a double even
  // if its fields are equal.
  return agents.filter((agent) => latest.get(nameKey(agent.name)) === agent);
}

function storedAgent(value: unknown): AcpAgent | undefined {
  if (!isRecord(value)) return undefined;
  const { id, name, command, args, env, updateCommand, icon, iconDark, enabled, createdAt, updatedAt } = value;
  if (typeof id !== 'string' || typeof name !== 'string' || typeof command !== 'string') return undefined;
  // Everything but id, name and command has a default. Only an explicit false disables an agent,
  // and a missing time counts as 0, so that such a record loses to a dated one of the same name.
  return {
    id,
    name,
    command,
    args: textsIn(args),
    env: isRecord(env)
      ? Object.fromEntries(
          Object.entries(env).flatMap(([key, each]) => (typeof each === 'string' ? [[key, each]] : [])),
        )
      : {},
    ...(typeof updateCommand === 'string' && { updateCommand }),
    ...(typeof icon === 'string' && { icon }),
    ...(typeof iconDark === 'string' && { iconDark }),
    enabled: enabled !== false,
    createdAt: typeof createdAt === 'number' ? createdAt : 0,
    updatedAt: typeof updatedAt === 'number' ? updatedAt : 0,
  };
}

function validateIcon(value: string | null, label: string): string | undefined {
  const icon = value?.trim();
  // Null and blank text both mean no icon.
  if (!icon) return undefined;
  if (!DATA_URL.test(icon)) throw new Error(`${label} must be an image file`);
  // Measures the whole data URL. Base64 turns 262,144 bytes into 349,528 characters, which leaves
  // room for the head.
  if (Buffer.byteLength(icon) > MAX_ICON_BYTES) throw new Error(`${label} is larger than 256 KiB`);
  return icon;
}

function checkText(text: string, maxLength: number, label: string): void {
  if (text.length > maxLength) throw new Error(`${label} is too long`);
  // A NUL character cannot be passed to a process in its command line.
  if (text.includes('\0')) throw new Error(`${label} contains an invalid character`);
}

function textOr(value: unknown, fallback: string): string {
  return typeof value === 'string' ? value : fallback;
}
