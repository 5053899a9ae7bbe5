import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { Ajv, type SchemaObject } from 'ajv';
import formats from 'ajv-formats';
import { buildClientSchema, type GraphQLSchema } from 'graphql';
import { isRecord } from '../../../src/lib/validation.ts';

export interface Route {
  query: Record<string, SchemaObject>;
  body?: SchemaObject;
  /** By status; null for an answer without a body. */
  answers: Record<string, SchemaObject | null>;
}

/** Made by `scripts/extract-github-routes.ts` from GitHub's own description, which is under the MIT licence. */
const description: { routes: Record<string, Route>; schemas: Record<string, SchemaObject> } = JSON.parse(
  readFileSync(join(import.meta.dirname, 'rest-description.json'), 'utf8'),
);
// Code made for each schema by itself and as it comes is made many times as fast, and each is used only a few times.
const quick = { inlineRefs: false, code: { optimize: false } };
const ajv = new Ajv({ strict: false, validateSchema: false, logger: false, ...quick }).addSchema(
  { schemas: description.schemas },
  'github',
);
formats.default(ajv);

export const ROUTES = description.routes;

let graphqlSchema: GraphQLSchema | undefined;

export function githubGraphqlSchema(): GraphQLSchema {
  const file = join(import.meta.dirname, '../../../node_modules/@octokit/graphql-schema/schema.json');
  return (graphqlSchema ??= buildClientSchema(JSON.parse(readFileSync(file, 'utf8')), { assumeValid: true }));
}

/** Why the value doesn't fit; undefined when it does. */
export function misfit(schema: SchemaObject, value: unknown): string | undefined {
  const validate = ajv.compile(schema);
  return validate(value) ? undefined : ajv.errorsText(validate.errors?.slice(0, 4));
}

const BLANKS: Record<string, unknown> = {
  uri: 'https://github.com/',
  'date-time': '2026-01-01T00:00:00Z',
  email: 'nobody@example.invalid',
  string: '',
  integer: 0,
  number: 0,
  boolean: false,
};

/**
 * The value as GitHub would send it: fields that the schema doesn't know are left out, so that no code comes to rely on
 * them, and required ones that the value lacks are blank.
 */
export function shaped(schema: SchemaObject, value: unknown): unknown {
  const { $ref, anyOf, oneOf, allOf, properties, required = [], items, type, format } = schema;
  if ($ref) return shaped(description.schemas[$ref.split('/').at(-1)] ?? {}, value);
  if (allOf) return Object.assign({}, ...allOf.map((part: SchemaObject) => shaped(part, value)));
  if (anyOf ?? oneOf) return shapedAsOneOf(anyOf ?? oneOf, value);
  if (value === null) return null;
  if (type === 'array') return Array.isArray(value) ? value.map((entry) => shaped(items ?? {}, entry)) : (value ?? []);
  if (!properties) return value ?? schema['enum']?.[0] ?? BLANKS[format] ?? BLANKS[type] ?? {};
  const given = value ?? {};
  if (!isRecord(given)) return given;
  const fields: string[] = [...Object.keys(properties).filter((name) => given[name] !== undefined), ...required];
  return Object.fromEntries(fields.map((name) => [name, shaped(properties[name] ?? {}, given[name])]));
}

/** The form that fits and keeps most of the value. */
function shapedAsOneOf(forms: SchemaObject[], value: unknown): unknown {
  const others = forms.filter(({ type }) => type !== 'null');
  if (others.length < forms.length && (value ?? null) === null) return null;
  if (others.length === 1) return shaped(others[0] ?? {}, value);
  const kept = (candidate: unknown) =>
    isRecord(candidate) && isRecord(value) ? Object.keys(value).filter((name) => name in candidate).length : 0;
  const fitting = others
    .map((form) => [form, shaped(form, value)] as const)
    .filter(([form, candidate]) => !misfit(form, candidate));
  return fitting.map(([, candidate]) => candidate).toSorted((a, b) => kept(b) - kept(a))[0] ?? value;
}
