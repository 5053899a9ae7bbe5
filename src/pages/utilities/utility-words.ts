/*
 * Holds the words that people read about utilities and the conversions between stored config and
 * editable text. Command lines and variables each have a pair of functions, one to show the config
 * and one to read it back, and the two sides of a pair have to change together. Reading variables
 * can throw with a message meant for the person typing, so callers have to handle that.
 */
import { joinArguments, splitArguments } from '../../lib/commands/argument-list.ts';
import { APP_NAME } from '../../lib/brand.ts';
import type { McpUtilityConfig, Utility, UtilityKind, WebProvider } from '../../lib/types/utility.ts';
import {
  APP_ADB_UTILITY_ID,
  APP_ARTIFACT_UTILITY_ID,
  APP_BROWSER_UTILITY_ID,
  APP_CITE_UTILITY_ID,
  APP_CUA_DRIVER_UTILITY_ID,
  APP_DESIGN_UTILITY_ID,
  APP_FOLLOW_UP_UTILITY_ID,
  APP_IMAGE_DESCRIPTOR_UTILITY_ID,
  APP_SCOPE_UTILITY_ID,
  APP_VIDEO_UTILITY_ID,
} from '../../lib/utilities/app-utility-ids.ts';
import type { Choice } from '../ui/segments.tsx';

/**
 * Typed by UtilityKind, so a new kind does not compile until it has a name here.
 */
export const KIND_NAMES: Readonly<Record<UtilityKind, string>> = {
  mcp: 'MCP server',
  skill: 'Skill',
  web_search: 'Web search',
  web_fetch: 'Web fetch',
  computer_use: 'Computer use',
  provider: 'Model provider',
  image_descriptor: 'Image descriptor',
};

/** What the app's own ones do for the person; their descriptions are written for agents. */
const OWN_WORDS: Readonly<Record<string, string>> = {
  [APP_SCOPE_UTILITY_ID]: 'Agents can start a scope for you, merge it and open a pull request.',
  [APP_ADB_UTILITY_ID]: 'Agents can try your app on an Android phone or emulator.',
  [APP_VIDEO_UTILITY_ID]: 'Agents can make you a video, such as a recap of finished work.',
  [APP_DESIGN_UTILITY_ID]: 'Agents can design screens and pages, which you see while they grow.',
  [APP_ARTIFACT_UTILITY_ID]: 'Agents can show you pictures, sounds and drawings in the conversation.',
  [APP_CITE_UTILITY_ID]: 'Reports and documents that an agent has written open from a card in the conversation.',
  [APP_FOLLOW_UP_UTILITY_ID]: 'An agent that waits for somebody can go on later, at a time that you agree to.',
  [APP_BROWSER_UTILITY_ID]: 'Agents can read web pages for you, fill in forms and try your site.',
  [APP_CUA_DRIVER_UTILITY_ID]: 'Agents can work in the programs of this computer for you.',
  [APP_IMAGE_DESCRIPTOR_UTILITY_ID]: 'Models that cannot see get your pictures described by one that can.',
};

export function aboutUtility({ id, kind, description, appOwned }: Utility): string {
  // The descriptions are shown as plain text, where backticks would appear as themselves.
  const text = description.replaceAll('`', '');
  // An app-owned utility without words of its own falls back to its description. Others are led by
  // their kind, as in "Skill. Writes release notes."
  return appOwned ? `${OWN_WORDS[id] ?? text} Comes with ${APP_NAME}.` : `${KIND_NAMES[kind]}. ${text}`;
}

export const TRANSPORTS: readonly Choice<McpUtilityConfig['transport']>[] = [
  { value: 'stdio', label: 'Command' },
  { value: 'http', label: 'HTTP' },
  { value: 'sse', label: 'SSE' },
];

const WEB_PROVIDERS: readonly Choice<WebProvider>[] = [
  { value: 'exa', label: 'Exa' },
  { value: 'firecrawl', label: 'Firecrawl' },
  { value: 'brave', label: 'Brave' },
  { value: 'custom', label: 'My own endpoint' },
];

export function webProvidersFor(kind: UtilityKind): Choice<WebProvider>[] {
  // Brave is offered for search alone, so web_fetch gets three choices and web_search four.
  return WEB_PROVIDERS.filter(({ value }) => value !== 'brave' || kind === 'web_search');
}

/** A server's command line or its address. */
export function targetText({ transport, command, args = [], url = '' }: McpUtilityConfig): string {
  // Only stdio has a command line; a missing url becomes an empty string, ready for a text field.
  if (transport !== 'stdio') return url;
  // Arguments are left out when there is no command to put them after.
  return command ? joinArguments([command, ...args]) : '';
}

export function parseTarget(transport: McpUtilityConfig['transport'], text: string): McpUtilityConfig {
  // The result has only the fields of its transport, so a url and a command never come back
  // together.
  if (transport !== 'stdio') return { transport, url: text.trim() };
  // The first word is the command and the rest are its arguments. If splitting finds no word,
  // command is undefined.
  const [command, ...args] = splitArguments(text);
  return { transport, command, args };
}

/** One `NAME=value` a line. */
export function variableLines(variables: Readonly<Record<string, string>> = {}): string {
  return Object.entries(variables)
    .map(([name, value]) => `${name}=${value}`)
    .join('\n');
}

export function parseVariableLines(text: string): Record<string, string> {
  // Blank lines go first, so the number in the error counts only written lines: after one variable
  // and an empty line, the next is Variable 2.
  const lines = text.split('\n').filter((line) => line.trim() !== '');
  return Object.fromEntries(
    lines.map((line, index) => {
      // The name stops at the first equals sign, so " TOKEN = a=b" gives TOKEN with the value
      // "a=b", and "TOKEN=" gives an empty value. The trimEnd also takes off the carriage return
      // of a Windows line end, which the dot would not match.
      const [, name, value = ''] = /^\s*([^\s=]+)\s*=(.*)$/.exec(line.trimEnd()) ?? [];
      if (!name) throw new Error(`Variable ${index + 1} is not written as "NAME=value".`);
      // When a name is written twice, Object.fromEntries keeps the later value.
      return [name, value.trim()];
    }),
  );
}
