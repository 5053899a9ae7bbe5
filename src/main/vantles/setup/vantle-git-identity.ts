import { powershellLiteral } from '../../../lib/commands/shell-words.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { PreflightReport, VantleGitStatus, VantleGitVerification } from '../../../lib/types/vantle-setup.ts';
import type { VantleGitConfiguration } from '../../../lib/types/vantle.ts';
import { VANTLE_GIT_IDENTITY } from '../../../lib/vantles/layout.ts';
import { Logger } from '../../base/logger.ts';
import type { SecretsService } from '../../secrets/secrets-service.ts';
import { isPrivateKeyText } from '../registry/vantle-validation.ts';
import { keyFileText } from '../ssh/credential-folder.ts';
import { windowsEncodedCommand } from '../ssh/vantle-remote-shell.ts';
import type { VantleSsh } from '../ssh/vantle-ssh.ts';

const READ_TIMEOUT_MS = 20_000;
const PROBE_TIMEOUT_MS = 45_000;
const GITHUB = 'github.com';
const GITHUB_SSH = `git@${GITHUB}`;
/** As GitHub publishes them, for the user to compare. The app accepts no host key by itself. */
const GITHUB_HOST_KEY_FINGERPRINTS = [
  'SHA256:+DiY3wvvV6TuJJhbpZisF/zLDA0zPMSvHdkr4UvCOqU',
  'SHA256:p2QAMXNIC1TJYWeIOttrVc98/R1BUFWu3/LiyKgUfQM',
  'SHA256:uNiVztksCsDhcc0u9e8BujQXVUpKZIDTMczCvj3tD2s',
] as const;
const FINGERPRINTS = GITHUB_HOST_KEY_FINGERPRINTS.join('\n');

const MESSAGES: Readonly<Record<VantleGitStatus, string>> = {
  'git-missing': 'Git is not installed on the Vantle, so its SSH identity cannot be verified.',
  'key-missing': 'The dedicated Git identity is not on this Vantle yet.',
  'host-key-changed': `The host key for ${GITHUB} changed on this Vantle. Verify the new key against GitHub’s published fingerprints before trusting it:\n${FINGERPRINTS}`,
  'host-key-untrusted': `This Vantle does not trust ${GITHUB} yet. Compare its key with GitHub’s published fingerprints, then add ${GITHUB} to its known_hosts. Expected fingerprints:\n${FINGERPRINTS}`,
  unreachable: 'GitHub did not answer the SSH verification on this Vantle.',
  'passphrase-required':
    'The dedicated key is passphrase-protected and the Vantle has no agent holding it unlocked. Load it into the Vantle’s ssh-agent or use an unprotected dedicated key.',
  'key-rejected':
    'GitHub did not accept this key. Add its public half to the GitHub account as a new SSH key, then verify again.',
  verified: 'GitHub accepted the dedicated SSH key on this Vantle.',
};
const NO_NETWORK = `The Vantle cannot reach ${GITHUB} over SSH. Check its network and any firewall.`;

/** What the SSH client says to GitHub's answer; the first that matches decides. */
const ANSWERS: readonly [RegExp, VantleGitStatus, string?][] = [
  // Of a changed key it says both.
  [/REMOTE HOST IDENTIFICATION HAS CHANGED/, 'host-key-changed'],
  [/Host key verification failed|not known to hosts/, 'host-key-untrusted'],
  [/Could not resolve hostname|Connection refused|timed out|No route to host/, 'unreachable', NO_NETWORK],
  [/passphrase|Unlock/i, 'passphrase-required'],
  [/Permission denied/, 'key-rejected'],
  [/successfully authenticated/i, 'verified'],
];

type Machine = Pick<PreflightReport, 'platform' | 'git'>;

/** A key of the Vantle's own for GitHub, so that taking one away never costs the user the other. */
export class VantleGitIdentityService {
  readonly #ssh: Pick<VantleSsh, 'execute' | 'putHomeSecretFile'>;
  readonly #vault: Pick<SecretsService, 'resolve'>;

  constructor(ssh: Pick<VantleSsh, 'execute' | 'putHomeSecretFile'>, vault: Pick<SecretsService, 'resolve'>) {
    this.#ssh = ssh;
    this.#vault = vault;
  }

  /** Answers what is still in the way. */
  async configure(vantleId: string, configuration: VantleGitConfiguration, report: Machine): Promise<string[]> {
    if (configuration.privateKeyRef !== undefined) {
      const stored = await this.#vault.resolve(configuration.privateKeyRef);
      if (!isPrivateKeyText(stored)) throw new Error('The stored Git identity is not a readable private key.');
      const key = keyFileText(stored);
      const windows = report.platform === 'win32';
      await this.#ssh.putHomeSecretFile(vantleId, VANTLE_GIT_IDENTITY, key, { windows });
      Logger.dev('Wrote the dedicated Git identity to the vantle', {
        vantleId,
        windows,
        keyBytes: Buffer.byteLength(key),
      });
    }
    const publicKey = configuration.publicKey ?? (await this.#derivePublicKey(vantleId, report));
    const { status, message } = await this.verify(vantleId, report);
    return [
      ...(publicKey === undefined
        ? ['The Vantle could not read the public half of the dedicated key. Add the public key to GitHub manually.']
        : []),
      ...(status === 'verified' ? [] : [message]),
    ];
  }

  /** From then on the Vantle reaches GitHub as this computer does. */
  async remove(vantleId: string, { platform }: Pick<Machine, 'platform'>): Promise<void> {
    const command =
      platform === 'win32'
        ? windowsEncodedCommand(`Remove-Item -LiteralPath ${WINDOWS_PATH} -Force -ErrorAction SilentlyContinue; exit 0`)
        : `rm -f ~/${VANTLE_GIT_IDENTITY}`;
    await this.#ssh.execute(vantleId, command, '', { timeoutMs: READ_TIMEOUT_MS });
  }

  /** Asks GitHub whether it accepts the key. Never fails. */
  async verify(vantleId: string, report: Machine): Promise<VantleGitVerification> {
    const result = (status: VantleGitStatus, message = MESSAGES[status]): VantleGitVerification => ({
      status,
      message,
      expectedHostKeyFingerprints: GITHUB_HOST_KEY_FINGERPRINTS,
    });
    if (!report.git.installed) return result('git-missing');
    const windows = report.platform === 'win32';
    let answer: string;
    try {
      const presence = await this.#ssh.execute(vantleId, windows ? WINDOWS_PRESENCE : POSIX_PRESENCE, '', {
        timeoutMs: READ_TIMEOUT_MS,
      });
      if (!presence.includes('present')) return result('key-missing');
      answer = await this.#ssh.execute(vantleId, windows ? WINDOWS_PROBE : POSIX_PROBE, '', {
        timeoutMs: PROBE_TIMEOUT_MS,
      });
    } catch (error) {
      return result('unreachable', errorText(error) || `The Vantle could not reach ${GITHUB} over SSH.`);
    }
    const [, status, message] = ANSWERS.find(([pattern]) => pattern.test(answer)) ?? [
      undefined,
      'unreachable' as const,
    ];
    if (status !== 'key-rejected') return result(status, message);
    const publicKey = await this.#derivePublicKey(vantleId, report);
    return { ...result(status), ...(publicKey !== undefined && { publicKey }) };
  }

  /** Undefined when the Vantle cannot read it from the key. */
  async #derivePublicKey(vantleId: string, { platform }: Pick<Machine, 'platform'>): Promise<string | undefined> {
    const command =
      platform === 'win32'
        ? windowsEncodedCommand(`& ssh-keygen -y -f ${WINDOWS_PATH} 2>$null`)
        : `ssh-keygen -y -f ~/${VANTLE_GIT_IDENTITY} 2>/dev/null`;
    const output = await this.#ssh.execute(vantleId, command, '', { timeoutMs: READ_TIMEOUT_MS }).catch(() => '');
    return output
      .split('\n')
      .find((line) => /^(?:ssh|ecdsa)-/.test(line))
      ?.trim();
  }
}

const WINDOWS_PATH = `(Join-Path $env:USERPROFILE ${powershellLiteral(VANTLE_GIT_IDENTITY.replaceAll('/', '\\'))})`;
const PROBE_OPTIONS = [
  'BatchMode=yes',
  'IdentitiesOnly=yes',
  'StrictHostKeyChecking=yes',
  'ForwardAgent=no',
  'ConnectTimeout=15',
]
  .map((option) => `-o ${option}`)
  .join(' ');
const POSIX_PRESENCE = `test -f ~/${VANTLE_GIT_IDENTITY} && printf present || printf absent`;
const WINDOWS_PRESENCE = windowsEncodedCommand(
  `if (Test-Path -LiteralPath ${WINDOWS_PATH}) { 'present' } else { 'absent' }`,
);
/** GitHub lets nobody stay, so the client's exit status says nothing. */
const POSIX_PROBE = `ssh -T -i ~/${VANTLE_GIT_IDENTITY} ${PROBE_OPTIONS} ${GITHUB_SSH} 2>&1; printf '\\nexit=%s\\n' "$?"`;
const WINDOWS_PROBE = windowsEncodedCommand(
  `$ErrorActionPreference = 'Continue'; & ssh -T -i ${WINDOWS_PATH} ${PROBE_OPTIONS} ${GITHUB_SSH} 2>&1 | Out-String; exit 0`,
);
