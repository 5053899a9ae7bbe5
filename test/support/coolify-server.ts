/*
 * Answers Coolify's API below /api/v1 from one table of paths, each with a status and a body. A
 * handler made for each entry checks the bearer token before it gives the entry away. The listed
 * deployments and the single one come from the same objects, so they agree with each other.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { WebSite } from './web-site.ts';

export const COOLIFY_TOKEN = '7|coolify-secret-token';
export const BUILD_STEPS = 1_500;

const entry = (output: string, command: string | null = null) => ({
  command,
  output,
  type: 'stdout',
  hidden: false,
  batch: 1,
});

/** Coolify 4.3 with a compose application and a stopped one. Its routes can be replaced. */
export async function serveCoolify(): Promise<WebSite> {
  // Two addresses share one string, and just the second ends in a slash, so a reader has to split
  // and tidy them.
  const api = {
    uuid: 'api',
    name: 'ledger-api',
    fqdn: 'https://a.acme.dev,https://b.acme.dev/',
    status: 'running:healthy',
    environment_id: 4,
  };
  // Environment 9 is in no listed project, while the 4 of the other application belongs to p1,
  // "Ledger".
  const docs = { uuid: 'docs', name: 'docs', fqdn: null, status: 'exited:unhealthy', environment_id: 9 };
  const steps = Array.from({ length: BUILD_STEPS }, (_, index) => entry(`Step ${index + 1} of the build`));
  // The logs are JSON inside a JSON string and need a second parse. The error of d2 is entry
  // 1,501, the last, and has "}]" in its text, so cutting at the first such pair breaks the list.
  const deployments = [
    {
      deployment_uuid: 'd2',
      status: 'failed',
      commit: 'b2c3d4e5f6',
      updated_at: new Date().toISOString(),
      logs: JSON.stringify([...steps, entry('npm ERR! missing "}]" in build', 'npm run build')]),
    },
    {
      deployment_uuid: 'd1',
      status: 'finished',
      commit: 'a1b2c3d4e5',
      updated_at: '2026-01-05T10:00:00.000000Z',
      logs: JSON.stringify([entry('Rolling update completed.')]),
    },
  ];
  const answers: Record<string, [number, unknown]> = {
    '/applications': [200, [api, docs]],
    '/applications/api': [
      200,
      { ...api, build_pack: 'dockercompose', docker_compose_raw: 'services:\n  web: {}\n  worker: {}\n' },
    ],
    '/applications/api/logs': [200, { logs: '[10:00] listening on 3000' }],
    '/applications/docs': [200, docs],
    '/applications/docs/logs': [400, { message: 'Application is not running.' }],
    '/deployments/applications/api': [200, { count: 2, deployments }],
    '/deployments/d2': [200, deployments[0]],
    '/projects': [200, [{ id: 1, uuid: 'p1', name: 'Ledger' }]],
    '/projects/p1/environments': [200, [{ id: 4 }]],
  };
  const route =
    ([status, body]: [number, unknown]) =>
    (request: IncomingMessage, response: ServerResponse) => {
      const isKnown = request.headers.authorization === `Bearer ${COOLIFY_TOKEN}`;
      // Without the right token even a path that would answer 400 gives 401.
      response.writeHead(isKnown ? status : 401).end(JSON.stringify(isKnown ? body : { message: 'Unauthenticated.' }));
    };
  return WebSite.serve(
    Object.fromEntries(Object.entries(answers).map(([path, answer]) => [`/api/v1${path}`, route(answer)])),
  );
}
