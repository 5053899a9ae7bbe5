/*
 * Turns what is typed in the form for adding a utility into the config to store and the secrets to
 * keep apart from it. One flat form serves each kind that can be added, so fields of a kind chosen
 * earlier may still be filled; the functions look at kind, transport and provider first and read
 * only the fields that count. They are pure and share one question, whether the utility is reached
 * at an address, which decides between headers and variables. Config and secrets are worked out
 * separately from the same form and have to agree on the variable's name.
 */
import { skillFrontmatter } from '../../lib/skills/skill-frontmatter.ts';
import {
  type KindAndConfig,
  type McpUtilityConfig,
  WEB_PROVIDER_KEY_VARIABLES,
  type WebProvider,
} from '../../lib/types/utility.ts';
import { setSecretsApart, type VariableSecret } from '../../lib/utilities/utility-secrets.ts';
import { parseHeaderLines } from '../settings/header-lines.ts';
import { KIND_NAMES, parseTarget, parseVariableLines, webProvidersFor } from './utility-words.ts';

export const ADDED_KINDS = ['mcp', 'skill', 'web_search', 'web_fetch'] as const;

/** What is typed to add a utility; each kind reads its own fields. */
export interface UtilityForm {
  kind: (typeof ADDED_KINDS)[number];
  transport: McpUtilityConfig['transport'];
  provider: WebProvider;
  name: string;
  description: string;
  command: string;
  address: string;
  variables: string;
  headers: string;
  instructions: string;
  variable: string;
  secret: string;
}

/**
 * Spread or replace this object rather than changing it, since it is one shared constant.
 */
export const EMPTY_FORM: UtilityForm = {
  kind: 'mcp',
  transport: 'stdio',
  provider: 'exa',
  name: '',
  description: '',
  command: '',
  address: '',
  variables: '',
  headers: '',
  instructions: '',
  variable: '',
  secret: '',
};

/** Where the secret goes when nobody names a variable. */
export const DEFAULT_VARIABLE = 'API_KEY';

export function isWeb({ kind }: UtilityForm): boolean {
  return kind === 'web_search' || kind === 'web_fetch';
}

/**
 * For web kinds the provider decides and transport is ignored; for an MCP server it is the other
 * way round. A skill never has an address.
 */
export function hasAddress(form: UtilityForm): boolean {
  return isWeb(form) ? form.provider === 'custom' : form.kind === 'mcp' && form.transport !== 'stdio';
}

/** The name that stands when none is typed; empty where one is needed. */
export function defaultName(form: UtilityForm): string {
  if (form.kind === 'skill') return skillFrontmatter(form.instructions.trimStart(), 'name') ?? '';
  // URL.parse gives null for text that is no URL instead of throwing, so a half-typed address
  // simply yields no name. The host keeps an unusual port but drops the path.
  if (hasAddress(form)) return URL.parse(form.address)?.host ?? '';
  if (form.kind === 'mcp') return '';
  const service = webProvidersFor(form.kind).find(({ value }) => value === form.provider)?.label;
  // With web_search and exa this gives "Web search with Exa".
  return `${KIND_NAMES[form.kind]} with ${service}`;
}

/** Agents find a skill by what it says of itself, where nothing else is typed. */
export function defaultDescription({ kind, instructions }: UtilityForm): string {
  return (kind === 'skill' && skillFrontmatter(instructions.trimStart(), 'description')) || '';
}

export function isComplete(form: UtilityForm): boolean {
  const { kind, instructions, address, command, secret } = form;
  // The order matters: a web utility with its own endpoint must be caught by hasAddress, or it
  // would be asked for a secret it may not need. Only the named services come down to the secret.
  const needed = kind === 'skill' ? instructions : hasAddress(form) ? address : kind === 'mcp' ? command : secret;
  return needed.trim() !== '';
}

export function secretVariable(form: UtilityForm): string {
  // A named service has a fixed variable, so whatever stands in form.variable is ignored.
  if (isWeb(form) && form.provider !== 'custom') return WEB_PROVIDER_KEY_VARIABLES[form.provider];
  return form.variable.trim() || DEFAULT_VARIABLE;
}

/** The variables or headers; the secrets among them stand apart. */
const typedValues = (form: UtilityForm) =>
  setSecretsApart(hasAddress(form) ? parseHeaderLines(form.headers) : parseVariableLines(form.variables));

/** What goes to the vault. */
export function secretsOf(form: UtilityForm): VariableSecret[] {
  if (form.kind === 'skill') return [];
  const own = { variable: secretVariable(form), value: form.secret };
  // A named web service reads neither headers nor variables, so leftovers in those fields must not
  // reach the vault.
  const typed = form.kind === 'mcp' || hasAddress(form) ? typedValues(form).secrets : [];
  // The separate secret wins over a typed one with the same variable. If API_KEY is among the
  // typed secrets and the variable field is blank, only the value of the secret field is kept.
  return form.secret ? [...typed.filter(({ variable }) => variable !== own.variable), own] : typed;
}

/**
 * Expects a form of kind mcp, because typedValues picks headers or variables by kind as well as
 * transport. It throws when a variable line is malformed.
 */
export function serverConfig(form: UtilityForm): McpUtilityConfig {
  const { transport, command, address } = form;
  const { values } = typedValues(form);
  return transport === 'stdio'
    ? { ...parseTarget(transport, command), environment: values }
    : { ...parseTarget(transport, address), headers: values };
}

export function kindAndConfig(form: UtilityForm): KindAndConfig {
  const { kind, provider } = form;
  if (kind === 'mcp') return { kind, config: serverConfig(form) };
  if (kind === 'skill') return { kind, config: { instructions: form.instructions } };
  // The key is left out of the config and travels through secretsOf alone.
  if (provider !== 'custom') return { kind, config: { provider } };
  const typed = typedValues(form).values;
  // An endpoint gets a secret only through a header.
  const bearer = form.secret && !form.headers.includes('{env:');
  // The header holds a reference, not the secret: with no variable named it reads "Bearer
  // {env:API_KEY}". Spread last, it replaces a typed Authorization header. Typed headers that
  // already contain a reference are left as they are.
  const headers = bearer ? { ...typed, Authorization: `Bearer {env:${secretVariable(form)}}` } : typed;
  return { kind, config: { provider, endpoint: form.address, headers } };
}
