import { randomUUID } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import { isRecord } from '../../../lib/validation.ts';
import type { PageContents, UtilityProcess, UtilityProcesses } from '../../../shell/index.ts';
import { entryUrl } from '../../entry-url.ts';
import { type EventTarget, hasLoaded, sendToRenderer } from '../../ipc/renderer-delivery.ts';
import type { TrustedIpcMain } from '../../ipc/trusted-ipc-main.ts';
import { ANSWER_VARIABLE } from '../ssh/credential-folder.ts';
import type { SshLaunch } from '../ssh/ssh-launch.ts';
import type { HostTrust } from '../ssh/vantle-ssh.ts';
import type { HostTrustOrder } from './host-trust-messages.ts';

const TIMEOUT_MS = 60_000;
const CANCEL_GRACE_MS = 300;

/** The client connects and asks about the key, but offers nothing of the user's. It keeps to the first value it reads. */
const ASK_ONLY = [
  'StrictHostKeyChecking=ask',
  'BatchMode=no',
  'PreferredAuthentications=none',
  'NumberOfPasswordPrompts=0',
  'PubkeyAuthentication=no',
  'PasswordAuthentication=no',
  'KbdInteractiveAuthentication=no',
  'ControlMaster=no',
  'ControlPath=none',
  'ForwardAgent=no',
  'FingerprintHash=sha256',
].flatMap((option) => ['-o', option]);

type AskedPage = EventTarget & Pick<PageContents, 'id' | 'onDocumentEnded' | 'onLoaded'>;

interface VantleHostTrustOptions {
  processes: UtilityProcesses;
  /** The main window's page; null without a window. */
  mainPage: () => AskedPage | null;
  timeoutMs?: number;
}

interface OpenPrompt {
  pageId: number;
  settle(approved: boolean): void;
}

/** Lets the user decide about host keys that the SSH client does not know. The client keeps them, the app does not. */
export class VantleHostTrust implements HostTrust {
  readonly #options: VantleHostTrustOptions;
  /** One question at a time, whatever the Vantle. */
  readonly #verifications = new KeyedQueue();
  readonly #prompts = new Map<string, OpenPrompt>();

  constructor(options: VantleHostTrustOptions) {
    this.#options = options;
  }

  registerVantleHostTrustIpc(ipc: TrustedIpcMain): void {
    ipc.handle('vantle:hostTrust:respond', ({ sender }, requestId, approved) => {
      if (typeof requestId !== 'string' || typeof approved !== 'boolean')
        throw new TypeError('Invalid SSH host verification response.');
      const prompt = this.#prompts.get(requestId);
      if (prompt?.pageId === sender.id) prompt.settle(approved);
    });
  }

  /** Fails with a sentence for the user when a key is refused. A host out of reach is no failure here. */
  async verifyVantleHost(launch: SshLaunch, cwd: string, signal?: AbortSignal): Promise<void> {
    const { timeoutMs = TIMEOUT_MS } = this.#options;
    const deadline = new AbortController();
    const timer = setTimeout(
      () => deadline.abort(new Error(`Connection timed out after ${timeoutMs / 1000} seconds.`)),
      timeoutMs,
    );
    const lifetime = AbortSignal.any([deadline.signal, ...(signal ? [signal] : [])]);
    try {
      await this.#verifications.run('', async () => {
        if (lifetime.aborted) throw reasonOf(lifetime);
        await mkdir(cwd, { recursive: true, mode: 0o700 });
        await this.#verify(launch, cwd, lifetime);
      });
    } finally {
      clearTimeout(timer);
    }
  }

  async #verify(launch: SshLaunch, cwd: string, lifetime: AbortSignal): Promise<void> {
    const end = launch.args.indexOf('--');
    if (end < 0) throw new Error('Invalid OpenSSH host verification launch.');
    const { [ANSWER_VARIABLE]: _answer, SSH_ASKPASS: _program, ...inherited } = launch.env;
    const env = { ...inherited, SSH_ASKPASS_REQUIRE: 'never', LC_ALL: 'C', LANG: 'C' };
    const script = fileURLToPath(entryUrl('./vantles/host-trust/host-trust-worker.ts'));
    const host = this.#options.processes.fork(script, [], { serviceName: 'Vantle host verification', env });
    const send = (order: HostTrustOrder): void => host.postMessage(order);
    const settled = new AbortController();
    let ended = false;
    try {
      await new Promise<void>((resolve, reject) => {
        host.onMessage((report) => {
          if (!isRecord(report)) return;
          ended ||= report.type === 'done' || report.type === 'error';
          if (report.type === 'done') resolve();
          else if (report.type === 'error')
            reject(new Error(typeof report.message === 'string' ? report.message : 'Host verification failed.'));
          else if (report.type === 'prompt' && typeof report.prompt === 'string')
            this.#confirmHost(report.prompt, AbortSignal.any([lifetime, settled.signal])).then(
              (approved) => send({ type: 'answer', approved }),
              () => reject(new Error('Host verification cancelled.')),
            );
        });
        host.onExit(() => {
          ended = true;
          reject(
            new Error(
              host.pid === undefined
                ? 'OpenSSH host verification could not start.'
                : 'OpenSSH host verification ended unexpectedly.',
            ),
          );
        });
        lifetime.addEventListener('abort', () => reject(reasonOf(lifetime)), { once: true });
        if (lifetime.aborted) reject(reasonOf(lifetime));
        const args = [...ASK_ONLY, ...launch.args.slice(0, end + 2), 'exit'];
        send({ type: 'start', executable: launch.executable, cwd, env, args });
      });
    } finally {
      settled.abort();
      // The process ends the client, which would otherwise wait for its answer.
      if (!ended) await cancel(host);
      host.kill();
    }
  }

  /** Asks in the main window. False also when it is closed or loads anew; fails when it was cancelled before. */
  async #confirmHost(prompt: string, signal: AbortSignal): Promise<boolean> {
    signal.throwIfAborted();
    const page = this.#options.mainPage();
    if (!page) return false;
    await hasLoaded(page);
    signal.throwIfAborted();
    const requestId = randomUUID();
    return new Promise((resolve) => {
      const settle = (approved: boolean): void => {
        if (!this.#prompts.delete(requestId)) return;
        stopListening();
        signal.removeEventListener('abort', refuse);
        sendToRenderer(page, 'vantle:hostTrust:closed', requestId);
        resolve(approved);
      };
      const refuse = (): void => settle(false);
      const stopListening = page.onDocumentEnded(refuse);
      signal.addEventListener('abort', refuse, { once: true });
      this.#prompts.set(requestId, { pageId: page.id, settle });
      if (!sendToRenderer(page, 'vantle:hostTrust:request', { requestId, prompt })) refuse();
    });
  }
}

async function cancel(host: UtilityProcess): Promise<void> {
  const heard = new Promise<void>((resolve) => {
    host.onMessage(() => resolve());
    host.onExit(() => resolve());
  });
  host.postMessage({ type: 'cancel' } satisfies HostTrustOrder);
  await Promise.race([heard, sleep(CANCEL_GRACE_MS)]);
}

function reasonOf({ reason }: AbortSignal): Error {
  return reason instanceof Error && reason.name !== 'AbortError' ? reason : new Error('Connection cancelled.');
}
