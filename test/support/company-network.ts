import { createSign, generateKeyPairSync, type KeyObject, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer as createWebServer, type IncomingMessage, request, type ServerResponse } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import { type AddressInfo, connect } from 'node:net';

/** A network whose one way out is a proxy that looks into all traffic, and signs what comes back with an authority of its own. */
export class CompanyNetwork implements AsyncDisposable {
  /** The authority's certificate, as its people would add it to those of the system. */
  readonly certificate: string;
  /** What the proxy was asked to connect to. */
  readonly asked: string[] = [];
  /** Each so-many-th answer breaks off, while this is set. */
  breaksOffEach: number | undefined;
  #answers = 0;
  readonly #proxy = createWebServer((_request, response) => response.writeHead(403).end());
  readonly #inside;

  private constructor(outside: Readonly<Record<string, string>>) {
    const authority = new Authority();
    this.certificate = authority.certificate;
    this.#inside = createSecureServer(authority.sign(Object.keys(outside)), (asked, response) => {
      this.#answers += 1;
      const breaksOff = this.#answers % (this.breaksOffEach ?? Infinity) === 0;
      passOn(outside[asked.headers.host ?? ''] ?? '', asked, response, breaksOff);
    });
    this.#proxy.on('connect', ({ url = '' }: IncomingMessage, client) => {
      this.asked.push(url);
      client.on('error', () => client.destroy());
      if (!Object.hasOwn(outside, url.replace(/:443$/, ''))) {
        client.end('HTTP/1.1 502 Bad Gateway\r\n\r\n');
        return;
      }
      const server = connect(portOf(this.#inside), '127.0.0.1', () => client.write('HTTP/1.1 200 OK\r\n\r\n'));
      client.pipe(server).pipe(client);
      client.on('close', () => server.destroy());
      server.on('error', () => client.destroy());
    });
  }

  /** The sites that can be reached, by name, with the address that plays each. */
  static async start(outside: Readonly<Record<string, string>>): Promise<CompanyNetwork> {
    const network = new CompanyNetwork(outside);
    for (const server of [network.#inside, network.#proxy]) await once(server.listen(0, '127.0.0.1'), 'listening');
    return network;
  }

  /** As people write it, without a scheme. */
  get proxy(): string {
    return `127.0.0.1:${portOf(this.#proxy)}`;
  }

  async [Symbol.asyncDispose](): Promise<void> {
    for (const server of [this.#proxy, this.#inside]) {
      server.closeAllConnections();
      server.close();
    }
  }
}

function passOn(origin: string, asked: IncomingMessage, response: ServerResponse, breaksOff: boolean): void {
  const { method, headers, url = '' } = asked;
  const sent = request(origin + url, { method, headers }, (answer) => {
    response.writeHead(answer.statusCode ?? 502, answer.headers);
    if (!breaksOff) answer.pipe(response);
    // Its first words arrive.
    else answer.once('data', (words) => response.write(words, () => response.destroy()));
  });
  sent.on('error', () => response.destroy());
  asked.pipe(sent);
}

const portOf = (server: { address(): unknown }): number => (server.address() as AddressInfo).port;

// Certificates, in the notation that they are written in

const der = (tag: number, ...parts: Uint8Array[]): Buffer => {
  const content = Buffer.concat(parts);
  const { length } = content;
  // Some readers refuse a length that is written longer than it has to be.
  const size = length < 128 ? [length] : length < 256 ? [0x81, length] : [0x82, length >> 8, length & 255];
  return Buffer.concat([Buffer.from([tag, ...size]), content]);
};
const sequence = (...parts: Uint8Array[]): Buffer => der(0x30, ...parts);
const id = (hex: string): Buffer => der(0x06, Buffer.from(hex, 'hex'));
const nameOf = (text: string): Buffer => sequence(der(0x31, sequence(id('550403'), der(0x0c, Buffer.from(text)))));
const SHA256_WITH_ECDSA = sequence(id('2a8648ce3d040302'));
const VALIDITY = sequence(der(0x17, Buffer.from('200101000000Z')), der(0x17, Buffer.from('491231235959Z')));

class Authority {
  readonly certificate: string;
  readonly #name = 'Company Authority';
  readonly #key: KeyObject;

  constructor() {
    const { publicKey, privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
    this.#key = privateKey;
    const isAuthority = sequence(
      id('551d13'),
      der(0x01, Buffer.from([255])),
      der(0x04, sequence(der(0x01, Buffer.from([255])))),
    );
    this.certificate = this.#certify(this.#name, publicKey, isAuthority);
  }

  /** A certificate for all of these hosts, with its key. */
  sign(hosts: readonly string[]): { cert: string; key: string } {
    const { publicKey, privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
    const names = sequence(id('551d11'), der(0x04, sequence(...hosts.map((host) => der(0x82, Buffer.from(host))))));
    return {
      cert: this.#certify('Sites', publicKey, names),
      key: privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
    };
  }

  #certify(subject: string, key: KeyObject, extension: Buffer): string {
    const content = sequence(
      der(0xa0, der(0x02, Buffer.from([2]))),
      der(0x02, Buffer.from([1]), randomBytes(8)),
      SHA256_WITH_ECDSA,
      nameOf(this.#name),
      VALIDITY,
      nameOf(subject),
      key.export({ type: 'spki', format: 'der' }),
      der(0xa3, sequence(extension)),
    );
    const signature = createSign('sha256').update(content).sign(this.#key);
    const whole = sequence(content, SHA256_WITH_ECDSA, der(0x03, Buffer.from([0]), signature));
    return `-----BEGIN CERTIFICATE-----\n${whole.toString('base64').replace(/.{64}(?=.)/g, '$&\n')}\n-----END CERTIFICATE-----\n`;
  }
}
