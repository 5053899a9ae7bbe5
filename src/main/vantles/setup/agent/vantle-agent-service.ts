import { createHash } from 'node:crypto';
import type {
  VantleAgentPreview,
  VantleAgentRegistered,
  VantleAgentScript,
} from '../../../../lib/types/vantle-setup.ts';
import type {
  VantleAgentRegistration,
  VantleAgentScriptRequest,
  VantleConnectionStatus,
  VantleSettingsInput,
} from '../../../../lib/types/vantle.ts';
import { VANTLE_PROTOCOL_VERSION } from '../../../../lib/vantles/service-protocol.ts';
import { Logger } from '../../../base/logger.ts';
import type { VantleRegistry } from '../../registry/vantle-registry.ts';
import { serviceBundle } from '../../service-bundle.ts';
import type { HostTrust } from '../../ssh/vantle-ssh.ts';
import { testDraftConnection } from '../machine/connection.ts';
import { decodeVantleAgentDescriptor, type VantleAgentDescriptor } from './agent-descriptor.ts';
import { buildVantleAgentScript } from './agent-script.ts';

const AGENT_LOOK = { icon: 'radio-tower', color: '#0f9d8a' };

/** Machines whose user runs an installer there and brings back the code that it prints. */
export class VantleAgentService {
  readonly #registry: VantleRegistry;
  readonly #trust: HostTrust;

  constructor(registry: VantleRegistry, trust: HostTrust) {
    this.#registry = registry;
    this.#trust = trust;
  }

  async script(request: VantleAgentScriptRequest): Promise<VantleAgentScript> {
    const { text, revision } = await serviceBundle();
    return buildVantleAgentScript({
      ...request,
      service: text,
      serviceRevision: revision,
      protocolVersion: VANTLE_PROTOCOL_VERSION,
    });
  }

  async preview(code: string): Promise<VantleAgentPreview> {
    return previewOf(decodeVantleAgentDescriptor(code), (await serviceBundle()).revision);
  }

  /** Opens a real connection, and stores nothing. */
  async test(input: VantleAgentRegistration, signal?: AbortSignal): Promise<VantleConnectionStatus> {
    const settings = saveInputFor(decodeVantleAgentDescriptor(input.code), input);
    return testDraftConnection(this.#registry, this.#trust, settings, signal);
  }

  /** An older service there is replaced when the app next talks to it. */
  async register(input: VantleAgentRegistration): Promise<VantleAgentRegistered> {
    const descriptor = decodeVantleAgentDescriptor(input.code);
    const preview = previewOf(descriptor, (await serviceBundle()).revision);
    const vantle = await this.#registry.save(saveInputFor(descriptor, input));
    const identityImported = descriptor.identity !== undefined;
    Logger.info('Registered a Vantle from an agent descriptor', {
      vantleId: vantle.id,
      platform: descriptor.platform,
      serviceCurrent: preview.serviceCurrent,
      identityImported,
    });
    return { vantle, preview, identityImported };
  }
}

function previewOf(descriptor: VantleAgentDescriptor, revision: string): VantleAgentPreview {
  const { hostname, addresses = [hostname], identity, serviceRevision, protocolVersion } = descriptor;
  const { port, user, name, platform, architecture, nodeVersion } = descriptor;
  return {
    host: hostname,
    addresses,
    port,
    user,
    name,
    platform,
    architecture,
    hostname,
    nodeVersion,
    serviceRevision,
    protocolVersion,
    identityPresent: identity !== undefined,
    ...(identity && { identityFingerprint: fingerprintOf(identity.publicKey) }),
    serviceCurrent: protocolVersion === VANTLE_PROTOCOL_VERSION && serviceRevision === revision,
  };
}

function saveInputFor(descriptor: VantleAgentDescriptor, overrides: VantleAgentRegistration): VantleSettingsInput {
  const { identity, addresses, hostname } = descriptor;
  const chosen = (label: 'host' | 'user' | 'name', usual: string): string => {
    const text = overrides[label]?.trim() ?? usual;
    if (text === '') throw new TypeError(`Enter a ${label} for this Vantle.`);
    return text;
  };
  return {
    ...AGENT_LOOK,
    name: chosen('name', descriptor.name),
    connection: {
      host: chosen('host', addresses?.[0] ?? hostname),
      user: chosen('user', descriptor.user),
      port: overrides.port ?? descriptor.port,
      authentication: identity ? 'vault' : 'agent',
    },
    ...(identity && { privateKey: identity.privateKey, publicKey: identity.publicKey }),
  };
}

/** As OpenSSH shows it. */
function fingerprintOf(publicKey: string): string {
  const data = Buffer.from(publicKey.split(' ')[1] ?? '', 'base64');
  return `SHA256:${createHash('sha256').update(data).digest('base64').replace(/=+$/, '')}`;
}
