/*
 * Builds three layers, each on the one before: the keyring, the vault that encrypts with it, and
 * the agents' secret service that uses the vault. The last two are also put on the chat engine's
 * state. Secret files left behind are purged during startup, provided no other instance is alive.
 */
import { APP_NAME, APP_SLUG } from '../../../lib/brand.ts';
import { createKeyring, type Keyring } from '../../../shell/keyring.ts';
import type { SessionBus } from '../../../shell/session-bus.ts';
import { isUnpackagedLaunch } from '../../base/config-root.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { SecretsService } from '../../secrets/secrets-service.ts';
import type { AppToasts } from '../../system/app-toasts.ts';
import { AgentSecretService } from '../../utilities/agent-secret-service.ts';
import type { PostPaintBoot } from '../post-paint-boot.ts';

interface SecretServiceOptions {
  sessionBus: SessionBus;
  chatEngine: Pick<ChatEngine, 'storage' | 'state'>;
  version: string;
  /**
   * Asked once, while the services are created, to decide whether the purge may run.
   */
  instances: { hasOtherLiveInstance(): boolean };
  boot: PostPaintBoot;
  toasts: Pick<AppToasts, 'broadcastAppToast' | 'dismissAppToast'>;
}

/** What agents and users keep secret, encrypted with a key that the desktop's keyring holds. */
export function createSecretServices({
  sessionBus,
  chatEngine: { storage, state },
  version,
  instances,
  boot,
  toasts,
}: SecretServiceOptions): { vault: SecretsService; agentSecrets: AgentSecretService; keyring: Keyring } {
  const keyring = createKeyring(sessionBus, {
    application: APP_SLUG,
    label: APP_NAME,
    // Called with true when the desktop begins to ask and with false when it is done. The fixed id
    // lets the second call dismiss the toast that the first one showed.
    onAsks(isAsking) {
      const id = 'keyring';
      const message = `Your desktop asks for the keyring, in which ${APP_NAME} keeps the key to your secrets and sign-ins.`;
      if (isAsking) toasts.broadcastAppToast({ id, type: 'runs', message });
      else toasts.dismissAppToast(id);
    },
  });
  const vault = new SecretsService(storage, {
    safeStorage: keyring,
    writer: { app: APP_NAME, version, build: isUnpackagedLaunch() ? 'dev' : 'production', platform: process.platform },
  });
  const agentSecrets = new AgentSecretService(storage, vault);
  // The engine exists before these services do, so it gets them through its state and not through
  // its constructor.
  state.secretVault = vault;
  state.agentSecrets = agentSecrets;
  // At once, while no turn of this instance can begin. Those of another one may still read theirs.
  if (!instances.hasOtherLiveInstance()) void boot.attempt('secrets', () => agentSecrets.purgeAllSecretFiles());
  return { vault, agentSecrets, keyring };
}
