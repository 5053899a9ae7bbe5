// Cuts the routes that the app uses out of GitHub's description of its REST interface, for the tests' stand-in:
//   node scripts/extract-github-routes.ts FOLDER/node_modules/@octokit/openapi/generated/api.github.com.json
// The package is too large to be a dependency.
import { readFileSync, writeFileSync } from 'node:fs';
import { isRecord, type UnknownRecord } from '../src/lib/validation.ts';

/**
 * The methods are written in lower case because they serve as keys in the description.
 */
const IN_REPOSITORY = {
  '/pulls': 'get post',
  '/pulls/{pull_number}': 'get patch',
  '/pulls/{pull_number}/merge': 'put',
  '/pulls/{pull_number}/commits': 'get',
  '/pulls/{pull_number}/files': 'get',
  '/pulls/{pull_number}/reviews': 'get post',
  '/pulls/{pull_number}/comments': 'get',
  '/pulls/{pull_number}/comments/{comment_id}/replies': 'post',
  '/pulls/comments/{comment_id}': 'patch delete',
  '/compare/{basehead}': 'get',
  '/commits/{ref}': 'get',
  '/branches/{branch}': 'get',
  '/git/refs/{ref}': 'delete',
  '/assignees': 'get',
  '/labels': 'get',
  '/milestones': 'get',
  '/issues': 'get post',
  '/issues/{issue_number}': 'get patch',
  '/issues/{issue_number}/comments': 'get post',
  '/issues/{issue_number}/labels': 'put',
  '/issues/{issue_number}/timeline': 'get',
  '/issues/{issue_number}/parent': 'get',
  '/issues/{issue_number}/sub_issues': 'get',
  '/issues/{issue_number}/dependencies/blocked_by': 'get',
  '/issues/{issue_number}/dependencies/blocking': 'get',
  '/issues/comments/{comment_id}': 'patch delete',
  '/actions/runs': 'get',
  '/actions/runs/{run_id}': 'get',
  '/actions/runs/{run_id}/jobs': 'get',
  '/actions/runs/{run_id}/rerun': 'post',
  '/actions/runs/{run_id}/rerun-failed-jobs': 'post',
  '/actions/runs/{run_id}/cancel': 'post',
  '/actions/jobs/{job_id}/logs': 'get',
  '/deployments': 'get',
  '/deployments/{deployment_id}': 'get',
  '/deployments/{deployment_id}/statuses': 'get',
};
const ROUTES: Record<string, string> = {
  ...Object.fromEntries(
    Object.entries(IN_REPOSITORY).map(([path, methods]) => [`/repos/{owner}/{repo}${path}`, methods]),
  ),
  '/user': 'get',
  '/notifications': 'get put',
  '/notifications/threads/{thread_id}': 'get patch delete',
  '/notifications/threads/{thread_id}/subscription': 'put delete',
};
/**
 * Matches whole keywords that say nothing about which values are valid. `plain` leaves them out.
 */
const PROSE = /^(description|title|examples?|default|deprecated|discriminator|readOnly|x-.*)$/;

const description: unknown = JSON.parse(readFileSync(process.argv[2] ?? '', 'utf8'));
/**
 * `plain` fills this while the routes are built, so it may be written out only after them.
 */
const schemas: UnknownRecord = {};

/**
 * Walks down the path and gives undefined where a step is missing. A reference found at the end is
 * followed: `#/components/parameters/owner` is looked up as `components`, `parameters`, `owner`.
 * One to a schema is returned as it is, since `plain` keeps those by name. References on the way
 * are not followed, which is why callers nest their calls; without a path it only resolves the
 * value itself.
 */
function at(value: unknown, ...path: string[]): unknown {
  const found = path.reduce((parent, key) => (isRecord(parent) ? parent[key] : undefined), value);
  return isRecord(found) && typeof found['$ref'] === 'string' && !found['$ref'].includes('/schemas/')
    ? at(description, ...found['$ref'].split('/').slice(1))
    : found;
}

const mapValues = (record: UnknownRecord, map: (value: unknown, key: string) => unknown): UnknownRecord =>
  Object.fromEntries(Object.entries(record).map(([key, value]) => [key, map(value, key)]));

/** As plain JSON Schema, without prose. What it refers to joins `schemas`. */
function plain(schema: unknown): unknown {
  if (Array.isArray(schema)) return schema.map(plain);
  if (!isRecord(schema)) return schema;
  if (typeof schema['$ref'] === 'string') {
    const name = schema['$ref'].split('/').at(-1) ?? '';
    if (!(name in schemas)) {
      // Holds the name before going down. A schema that refers to itself, directly or through
      // others, would otherwise recurse without end.
      schemas[name] = {};
      schemas[name] = plain(at(description, 'components', 'schemas', name));
    }
    // Points into the `schemas` part of the written file, under the name `github`.
    return { $ref: `github#/schemas/${name}` };
  }
  const { nullable, ...rest } = Object.fromEntries(Object.entries(schema).filter(([key]) => !PROSE.test(key)));
  // Below `properties` the keys are names of fields and not keywords. They skip the filter for
  // prose, so a field called `title` or `description` survives.
  const bare = mapValues(rest, (value, key) =>
    key === 'properties' && isRecord(value) ? mapValues(value, plain) : plain(value),
  );
  // `nullable` belongs to OpenAPI and means nothing in JSON Schema. A nullable `{ type: 'string'
  // }` becomes `{ anyOf: [{ type: 'null' }, { type: 'string' }] }`.
  return nullable ? { anyOf: [{ type: 'null' }, bare] } : bare;
}

/**
 * Reduces one operation to its query parameters, its body and its successful answers.
 */
function routeOf(operation: unknown): object {
  const parameters = at(operation, 'parameters');
  const responses = at(operation, 'responses');
  // A path or method that is gone arrives here as undefined, so the script stops before it writes
  // anything.
  if (!isRecord(responses)) throw new Error('GitHub no longer describes one of the routes');
  // Parameters are often references to shared ones, so each is resolved before its place is looked
  // at. Those in the path or the headers are dropped.
  const query = (Array.isArray(parameters) ? parameters : [])
    .map((each) => at(each))
    .filter((each) => at(each, 'in') === 'query');
  const json = ['content', 'application/json', 'schema'];
  // Without a body the key is undefined, and `JSON.stringify` leaves it out. An answer without
  // JSON, such as a 204, becomes null instead, so that its status stays listed. A status that is
  // no number, like `default`, fails the comparison and is dropped.
  return {
    query: Object.fromEntries(query.map((each) => [at(each, 'name'), plain(at(each, 'schema'))])),
    body: plain(at(at(operation, 'requestBody'), ...json)),
    answers: Object.fromEntries(
      Object.keys(responses)
        .filter((status) => Number(status) < 400)
        .map((status) => [status, plain(at(at(responses, status), ...json)) ?? null]),
    ),
  };
}

/**
 * Gives one entry for each method: `get post` at `/pulls` becomes `GET
 * /repos/{owner}/{repo}/pulls` and `POST /repos/{owner}/{repo}/pulls`.
 */
const routes = Object.entries(ROUTES).flatMap(([path, methods]) =>
  methods
    .split(' ')
    .map((method) => [`${method.toUpperCase()} ${path}`, routeOf(at(description, 'paths', path, method))]),
);
/**
 * Puts each entry on a line of its own, so a changed route or schema changes one line of the file.
 */
const lines = (entries: unknown[][]) =>
  entries.map(([key, value]) => `${JSON.stringify(key)}:${JSON.stringify(value)}`).join(',\n');
writeFileSync(
  'test/support/github/rest-description.json',
  `{"routes":{\n${lines(routes)}\n},"schemas":{\n${lines(Object.entries(schemas))}\n}}\n`,
);
