/*
 * Maps raw Coolify payloads to containers, deployments and log sources, without requests or state
 * of its own. The exported functions take an unknown payload and answer with null or an empty list
 * when it lacks what they need, so callers have to expect both. Status words go through two
 * tables, one for deployments and one for applications, and a word that isn't listed becomes
 * `unknown`.
 */
import { parse } from 'yaml';
import type {
  CloudDeploymentContainer,
  CloudDeploymentDeployment,
  CloudDeploymentLogSource,
  CloudDeploymentStatus,
} from '../../lib/types/source-control/cloud-deployment.ts';
import { isRecord } from '../../lib/validation.ts';
import { readList, readRecord, readString, readText } from '../../lib/formats/payload.ts';

/**
 * A longer text is not parsed at all and yields no log sources.
 */
const MAX_COMPOSE_PARSE_CHARACTERS = 256_000;
const DOCKER_COMPOSE_BUILD_PACK = 'dockercompose';
/**
 * At least one of these must be present besides the status, so a bare `status` is not taken for a
 * deployment.
 */
const DEPLOYMENT_FIELDS = ['deployment_uuid', 'application_name', 'logs', 'commit', 'commit_message'];

const DEPLOYMENT_STATUSES = new Map<string, CloudDeploymentStatus>([
  ['queued', 'building'],
  ['in_progress', 'building'],
  ['finished', 'success'],
  ['cancelled-by-user', 'cancelled'],
  ['failed', 'failed'],
]);
const APPLICATION_STATUSES = new Map<string, CloudDeploymentStatus>([
  ['running', 'running'],
  ['starting', 'starting'],
  ['restarting', 'starting'],
  ['degraded', 'degraded'],
  ['paused', 'paused'],
  ['exited', 'stopped'],
]);

/** The text is a state, often with the health behind a colon. */
function mapApplicationStatus(raw: string): CloudDeploymentStatus {
  // `running:unhealthy` gives `degraded`. `exited:unhealthy` gives `stopped`, because the health
  // counts only for a running application.
  const [state = '', health] = raw.toLowerCase().split(':');
  return state === 'running' && health === 'unhealthy' ? 'degraded' : (APPLICATION_STATUSES.get(state) ?? 'unknown');
}

/** `projectName` is for an application that doesn't name its project itself. */
export function toApplicationContainer(payload: unknown, projectName?: string): CloudDeploymentContainer | null {
  const id = readString(payload, 'uuid');
  if (!id) return null;
  const url = readString(payload, 'fqdn');
  const urls = readDomains(payload);
  const project = readString(payload, 'project_name') ?? projectName;
  const [createdAt, updatedAt] = [readTime(payload, 'created_at'), readTime(payload, 'updated_at')];
  // The payload's status tells how the application runs and so goes into `runtimeStatus`;
  // `status`, which `toDeployment` reads from a deployment, stays `unknown`.
  return {
    id,
    label: readString(payload, 'name') ?? url ?? id,
    providerKind: 'coolify',
    status: 'unknown',
    runtimeStatus: mapApplicationStatus(readText(payload, 'status')),
    ...(url !== null && { url }),
    ...(urls.length > 0 && { urls }),
    ...(project && { project }),
    ...(createdAt !== null && { createdAt }),
    ...(updatedAt !== null && { updatedAt }),
  };
}

export function toDeployment(payload: unknown): CloudDeploymentDeployment | null {
  const status = readString(payload, 'status');
  if (!status || DEPLOYMENT_FIELDS.every((field) => readString(payload, field) === null)) return null;
  const [log, commit] = [readString(payload, 'logs'), readString(payload, 'commit')];
  const updatedAt = readTime(payload, 'updated_at');
  // Without a `deployment_uuid` the raw status serves as the id: `finished` with only a commit
  // gives the id `finished` and the status `success`.
  return {
    id: readString(payload, 'deployment_uuid') ?? status,
    status: DEPLOYMENT_STATUSES.get(status.toLowerCase()) ?? 'unknown',
    ...(log && { log }),
    ...(updatedAt !== null && { updatedAt }),
    ...(commit && { commit }),
  };
}

export function readComposeLogSources(payload: unknown): CloudDeploymentLogSource[] {
  const text = readString(payload, 'docker_compose') ?? readText(payload, 'docker_compose_raw');
  // A payload that names no build pack is treated as a compose one. With any other pack the list
  // is empty, even if a compose text is there.
  const buildPack = readString(payload, 'build_pack') ?? DOCKER_COMPOSE_BUILD_PACK;
  if (text.length > MAX_COMPOSE_PARSE_CHARACTERS || buildPack !== DOCKER_COMPOSE_BUILD_PACK) return [];
  try {
    // `maxAliasCount` limits how far YAML aliases may expand, so a short text can't grow into a
    // huge structure. Going over the limit throws, as broken YAML does, and ends in the empty
    // list.
    const services = readRecord(parse(text, { maxAliasCount: 100, logLevel: 'error' }), 'services');
    return Object.keys(services ?? {})
      .filter((name) => name.trim() !== '')
      .map((name) => ({ id: name, label: name }));
  } catch {
    return [];
  }
}

function readDomains(payload: unknown): string[] {
  const listed = isRecord(payload) ? readList(payload['fqdns'] ?? payload['domains']) : [];
  // An entry may hold several domains with commas between them. A listed `a/,b` and an `fqdn` of
  // `a` give `a` and `b`: the slash is cut before the `Set` compares, so both spellings of `a`
  // become one.
  const domains = [...listed, readText(payload, 'fqdn')]
    .flatMap((entry) => readText(entry).split(','))
    .map((domain) => domain.trim().replace(/\/+$/, ''));
  return [...new Set(domains.filter(Boolean))];
}

function readTime(payload: unknown, field: string): number | null {
  // Missing or unreadable text parses to NaN and is returned as null. Callers compare with null,
  // so the valid time 0 is kept.
  const time = Date.parse(readText(payload, field));
  return Number.isNaN(time) ? null : time;
}
