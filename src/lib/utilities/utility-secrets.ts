/** How the configuration of a utility refers to secrets, which it never holds. */

import { holdsKnownKey } from '../secrets/redaction.ts';

/**
 * Names that mark their value as a secret; `MAX_TOKENS` and `TOKEN_FILE` do not. Stored utilities are checked against
 * it on every read, so a wider pattern makes registries unreadable.
 */
export const SENSITIVE_CONFIG_KEY =
  /(?:(?:api|access|private|secret)[_-]?key|secret|token|password|passwd|passphrase|authorization|cookie)$/i;

const REFERENCE = /\{env:([A-Za-z_][A-Za-z0-9_]*)\}/g;

/** The NAME of every `{env:NAME}` in a text. */
export function environmentReferences(text: string): string[] {
  return Array.from(text.matchAll(REFERENCE), ([, name = '']) => name);
}

/** What somebody types may also be a secret by its own form, or be called a key as `OPENAI_KEY`. */
const isSecret = (name: string, value: string): boolean =>
  SENSITIVE_CONFIG_KEY.test(name) || (value !== '' && (/[_-]key$/i.test(name) || holdsKnownKey(value)));

export interface VariableSecret {
  variable: string;
  value: string;
}

/** Variables or headers as a configuration may hold them: each secret among them is named apart, and only referred to. */
export function setSecretsApart(values: Readonly<Record<string, string>>): {
  values: Record<string, string>;
  secrets: VariableSecret[];
} {
  const secrets: VariableSecret[] = [];
  const referring = Object.entries(values).map(([name, value]) => {
    if (!isSecret(name, value) || environmentReferences(value).length > 0) return [name, value];
    const variable = name.toUpperCase().replace(/\W/g, '_');
    if (value !== '') secrets.push({ variable, value });
    return [name, `{env:${variable}}`];
  });
  return { values: Object.fromEntries(referring), secrets };
}

export function resolveEnvironmentReferences(
  values: Readonly<Record<string, string>>,
  environment: Readonly<Record<string, string>>,
): Record<string, string> {
  const valueOf = (_: string, name: string): string => {
    const value = Object.hasOwn(environment, name) ? environment[name] : undefined;
    if (value === undefined) throw new Error(`Credential environment is unavailable: ${name}`);
    return value;
  };
  return Object.fromEntries(Object.entries(values).map(([key, text]) => [key, text.replace(REFERENCE, valueOf)]));
}
