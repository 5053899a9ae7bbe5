/*
 * Turns the notification requests in an extension's mailbox into calls on the app's notification
 * service, and sends clicks and closings back over the extension's bridge. Requests are first
 * sifted by sequence number; each new one is then merged with what is remembered for its id,
 * stored and shown. The last number is kept by jar and extension, so a restart has to be reported
 * before mail that counts from 1 again, or its requests would pass for old ones.
 */
import { partitionOf } from '../../../lib/browser/partitions.ts';
import type {
  BridgeCommand,
  ExtensionMailbox,
  ExtensionNotificationOptions,
  ExtensionNotificationRequest,
} from '../../../lib/extensions/wire.ts';
import type { BrowserJar } from '../../../lib/types/browser/browser.ts';
import type { BrowserExtensionService } from '../extension-service.ts';

/** The desktop notifications of extensions. */
export class ExtensionNotifications {
  readonly #extensions: BrowserExtensionService;
  /** By extension: what it shows, by id. */
  readonly #raised = new Map<string, Map<string, ExtensionNotificationOptions>>();
  /** By jar and extension: the last request that was acted on. */
  readonly #handled = new Map<string, number>();

  constructor(extensions: BrowserExtensionService) {
    this.#extensions = extensions;
  }

  /** A mailbox shows its requests again; each counts once. */
  handle(jar: BrowserJar, extensionId: string, { notifications }: ExtensionMailbox): void {
    const key = keyOf(jar, extensionId);
    const handled = this.#handled.get(key) ?? 0;
    // With 3 handled and requests 2, 3 and 4 in the mail, only 4 is applied, and 4 is stored next;
    // an empty list leaves the number as it was.
    for (const request of notifications) if (request.seq > handled) this.#apply(jar, extensionId, request);
    this.#handled.set(key, Math.max(handled, ...notifications.map(({ seq }) => seq)));
  }

  /** The extension counts from the start again. */
  restarted(jar: BrowserJar, extensionId: string): void {
    this.#handled.delete(keyOf(jar, extensionId));
  }

  dismissAll(extensionId: string): void {
    for (const id of this.#raised.get(extensionId)?.keys() ?? [])
      this.#extensions.environment.notifications?.dismissExternal(id);
    this.#raised.delete(extensionId);
  }

  #apply(
    jar: BrowserJar,
    extensionId: string,
    { kind, id: ownId, options: given }: ExtensionNotificationRequest,
  ): void {
    const { notifications } = this.#extensions.environment;
    const raised = this.#raised.getOrInsertComputed(extensionId, () => new Map());
    // The prefix keeps equal ids of two extensions apart. The bridge is told ownId, the one the
    // extension knows.
    const id = `${extensionId}:${ownId}`;
    if (kind === 'clear') {
      raised.delete(id);
      notifications?.dismissExternal(id);
      return;
    }
    const tell = (command: BridgeCommand): void =>
      void this.#extensions.bridge(jar.projectId, jar.boxId, extensionId)?.push(command);
    // What an update leaves out stays as it was.
    const options = { ...(kind === 'update' && raised.get(id)), ...given };
    // An update that gives only a message keeps the stored title and silent; a create starts from
    // nothing, because spreading false adds no keys.
    raised.set(id, options);
    notifications?.notifyExternal({
      id,
      title: options.title?.trim() || this.#extensions.registry.get(extensionId)?.name || 'Extension',
      message: options.message ?? '',
      silent: options.silent === true,
      onClick: () => tell({ kind: 'notification-click', id: ownId }),
      onClose: () => {
        raised.delete(id);
        tell({ kind: 'notification-close', id: ownId, byUser: true });
      },
    });
  }
}

const keyOf = (jar: BrowserJar, extensionId: string): string => `${partitionOf(jar)}\0${extensionId}`;
