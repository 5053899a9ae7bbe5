import { VANTLE_AGENT_CODE_PREFIX, VANTLE_AGENT_KIND } from './agent-descriptor.ts';

// Both run under the Node.js of the machine, as modules on standard input.

/** Refuses a service that is not the one the app built. */
export const AGENT_VERIFY_PROGRAM = `
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
const service = readFileSync(process.env.TDL_AGENT_SERVICE_FILE);
if (createHash('sha256').update(service).digest('hex') !== process.env.TDL_AGENT_REVISION) {
  console.error('The embedded Vantle service failed its integrity check.');
  process.exit(1);
}
`.trim();

/** Prints the registration code, and leaves the same in a file. */
export const AGENT_DESCRIPTOR_PROGRAM = `
import { chmodSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir, hostname, networkInterfaces } from 'node:os';
import { join } from 'node:path';
const env = process.env;
const key = join(homedir(), '.ssh', '${VANTLE_AGENT_KIND}');
const identity = env.TDL_AGENT_IDENTITY === '1'
  ? { algorithm: 'ed25519', privateKey: readFileSync(key, 'utf8'), publicKey: readFileSync(key + '.pub', 'utf8').trim() }
  : undefined;
const near = [], far = [], six = [];
for (const { address: full, internal, family } of Object.values(networkInterfaces()).flat()) {
  const address = full.split('%')[0];
  if (internal || !address) continue;
  if (family === 'IPv4' || family === 4) {
    const [a, b] = address.split('.').map(Number);
    const isPrivate = a === 10 || (a === 172 && b >= 16 && b < 32) || (a === 192 && b === 168) || (a === 100 && b >= 64 && b < 128);
    (isPrivate ? near : far).push(address);
  } else {
    const first = Number.parseInt(address.split(':')[0], 16);
    if (first >= 0x2000 && first <= 0x3fff) six.push(address);
  }
}
const descriptor = {
  kind: '${VANTLE_AGENT_KIND}',
  version: 1,
  protocolVersion: Number(env.TDL_AGENT_PROTOCOL),
  serviceRevision: env.TDL_AGENT_REVISION,
  platform: process.platform,
  architecture: process.arch,
  hostname: hostname(),
  addresses: [...new Set([...near, ...far, ...six, hostname()])].slice(0, 16),
  user: env.TDL_AGENT_USER,
  port: Number(env.TDL_AGENT_PORT || 22),
  name: hostname().slice(0, 80),
  dataRoot: env.TDL_AGENT_DATA_ROOT,
  nodeVersion: process.versions.node,
  ...(identity && { identity }),
  createdAt: Date.now(),
};
writeFileSync(env.TDL_AGENT_DESCRIPTOR_FILE, JSON.stringify(descriptor, null, 2) + '\\n', { mode: 0o600 });
chmodSync(env.TDL_AGENT_DESCRIPTOR_FILE, 0o600);
console.log('${VANTLE_AGENT_CODE_PREFIX}' + Buffer.from(JSON.stringify(descriptor)).toString('base64url'));
`.trim();
