import { isExtensionId } from '../../lib/browser/browser-webstore.ts';
import { browserPartitionFor } from '../../lib/browser/partitions.ts';
import { extensionJarIdFor, extensionRunsInJar } from '../../lib/extensions/jars.ts';
import { missingExtensionCapabilities } from '../../lib/extensions/permissions.ts';
import type { BridgeCommand, ExtensionMailbox, ExtensionMenuRecord } from '../../lib/extensions/wire.ts';
import type { BrowserJar } from '../../lib/types/browser/browser.ts';
import type { BrowserExtensionRecord, BrowserExtensionView } from '../../lib/types/extension.ts';
import type { WebSession } from '../../shell/index.ts';
import { Logger } from '../base/logger.ts';
import type { BrowserService } from '../browser/browser-service.ts';
import type { ExternalNotification } from '../notifications/notification-service.ts';
import type { JsonStoreStorage } from '../storage/json-store.ts';
import { ExtensionActivities } from './activity/extension-activities.ts';
import { ExtensionNotifications } from './activity/extension-notifications.ts';
import { DarkReaderTabs } from './activity/dark-reader-tabs.ts';
import { ExtensionInstallation } from './installation/extension-installation.ts';
import { ExtensionSettings } from './installation/extension-settings.ts';
import { ExtensionUpdates } from './installation/extension-updates.ts';
import type { NativeHostLookupOptions } from './native-messaging/host-manifests.ts';
import { BrowserExtensionNativeMessaging } from './native-messaging/native-messaging.ts';
import type { WebStore } from './packages/web-store.ts';
import { toExtensionView } from './registry/extension-record.ts';
import { BrowserExtensionRegistry } from './registry/extension-registry.ts';

/** The way into an extension that runs in a jar. */
export interface ExtensionBridge {
  /** Never fails: what cannot be delivered is dropped. */
  push(command: BridgeCommand): Promise<void>;
  /** Settles when the extension has carried it out. */
  request(command: BridgeCommand): Promise<unknown>;
  /** Evaluates in the extension's own hidden page. */
  ask(source: string): Promise<unknown>;
  /** The user is about to open something of the extension. */
  wake(): void;
}

/** What runs in one jar, by extension id. */
export interface LoadedExtensionJar extends BrowserJar {
  readonly session: WebSession;
  readonly ids: Set<string>;
  readonly bridges: Map<string, ExtensionBridge>;
  /** What each has last shown. */
  readonly mail: Map<string, ExtensionMailbox>;
}

export interface ExtensionMenuSection {
  extensionId: string;
  iconDataUrl: string | null;
  items: ExtensionMenuRecord[];
}

/** Brings extensions into the browser's jars and out of them. */
export interface ExtensionRuntime {
  /** Every jar with a page gets what belongs there, and loses the rest. */
  reconcileLiveJars(): Promise<void>;
  /** Settles once no jar is being filled. */
  settled(): Promise<void>;
  ensureJarLoaded(projectId: string, boxId: string | null): Promise<void>;
  /** Its stored data stays. */
  unloadEverywhere(extensionId: string): Promise<void>;
}

export interface ExtensionEnvironment {
  readonly configRoot: string;
  readonly storage: JsonStoreStorage;
  readonly browser: BrowserService;
  readonly store: WebStore;
  /** Undefined where the desktop shows none. */
  readonly notifications:
    | { notifyExternal(notification: ExternalNotification): void; dismissExternal(id: string): void }
    | undefined;
  readonly nativeHosts: NativeHostLookupOptions;
}

/** The browser's extensions. Each unit keeps its own state and reaches the others through here. */
export class BrowserExtensionService {
  readonly environment: ExtensionEnvironment;
  readonly registry: BrowserExtensionRegistry;
  /** Settles when the registry was read, whatever came of it. */
  readonly ready: Promise<void>;
  /** By partition: jars in which extensions run. */
  readonly loaded = new Map<string, LoadedExtensionJar>();
  readonly installation: ExtensionInstallation;
  readonly updates: ExtensionUpdates;
  readonly settings: ExtensionSettings;
  readonly activities: ExtensionActivities;
  readonly notifications: ExtensionNotifications;
  readonly darkReader: DarkReaderTabs;
  /** Undefined until extensions can run. */
  runtime: ExtensionRuntime | undefined;
  disposed = false;
  readonly #runtimeWarnings = new Map<string, Set<string>>();

  constructor(environment: ExtensionEnvironment) {
    this.environment = environment;
    this.registry = new BrowserExtensionRegistry(environment.storage);
    this.ready = this.registry
      .load()
      .catch((error: unknown) => Logger.error('Browser extension registry could not be read:', error));
    this.installation = new ExtensionInstallation(this);
    this.updates = new ExtensionUpdates(this);
    this.settings = new ExtensionSettings(this);
    this.activities = new ExtensionActivities(this);
    this.notifications = new ExtensionNotifications(this);
    this.darkReader = new DarkReaderTabs(this);
  }

  list(): BrowserExtensionView[] {
    return this.registry.list().map((record) => this.toView(record));
  }

  toView(record: BrowserExtensionRecord): BrowserExtensionView {
    const warnings = [...(this.#runtimeWarnings.get(record.id) ?? [])];
    const { available, asks } = this.updates;
    return toExtensionView(record, warnings, available.get(record.id) ?? null, asks.get(record.id));
  }

  /** Tells the pages what is installed. */
  publish(): void {
    if (!this.disposed) this.environment.browser.send('browser:extensions', this.list());
  }

  /** Throws a sentence for one that is not installed. */
  installed(extensionId: string): BrowserExtensionRecord {
    if (!isExtensionId(extensionId)) throw new TypeError('Browser extension ID is invalid');
    const record = this.registry.get(extensionId);
    if (!record) throw new Error('That extension is not installed');
    return record;
  }

  /** What belongs in a jar, in the order of the list. */
  desiredForJar(projectId: string, boxId: string | null): BrowserExtensionRecord[] {
    const jar = extensionJarIdFor(projectId, boxId);
    return this.registry.list().filter((record) => record.enabled && extensionRunsInJar(record, jar));
  }

  /** Of any path: a settings page may lead to further ones. */
  isExtensionPageAllowed(url: string, { projectId, boxId }: BrowserJar): boolean {
    const { protocol, hostname } = URL.parse(url) ?? {};
    return (
      protocol === 'chrome-extension:' && this.desiredForJar(projectId, boxId).some((record) => record.id === hostname)
    );
  }

  bridge(projectId: string, boxId: string | null, extensionId: string): ExtensionBridge | undefined {
    return this.loaded.get(browserPartitionFor(projectId, boxId))?.bridges.get(extensionId);
  }

  bridgesOf(extensionId: string): ExtensionBridge[] {
    return [...this.loaded.values()].flatMap(({ bridges }) => bridges.get(extensionId) ?? []);
  }

  /** What the extensions of a jar add to the menus of its pages. From memory: a click must not wait. */
  menuSections({ projectId, boxId }: BrowserJar): ExtensionMenuSection[] {
    const mail = this.loaded.get(browserPartitionFor(projectId, boxId))?.mail;
    return this.desiredForJar(projectId, boxId).flatMap(({ id, iconDataUrl }) => {
      const items = mail?.get(id)?.menus ?? [];
      return items.length > 0 ? [{ extensionId: id, iconDataUrl, items }] : [];
    });
  }

  /** The programs that an extension talks to from a jar. */
  nativeMessagingFor({ projectId, boxId }: BrowserJar, extensionId: string): BrowserExtensionNativeMessaging {
    return new BrowserExtensionNativeMessaging(
      extensionId,
      this.environment.nativeHosts,
      (delivery) => void this.bridge(projectId, boxId, extensionId)?.push(delivery),
      (application, isSilent) =>
        this.#warnWhile(isSilent, extensionId, `Its companion program "${application}" does not answer.`),
    );
  }

  /** No longer than until the app ends. */
  #warnWhile(isTrue: boolean, extensionId: string, warning: string): void {
    const warnings = this.#runtimeWarnings.getOrInsertComputed(extensionId, () => new Set());
    if (warnings.has(warning) === isTrue) return;
    if (isTrue) warnings.add(warning);
    else warnings.delete(warning);
    this.publish();
  }

  /** An extension that was installed before the browser learned to give something lacks it no longer. */
  async refreshCapabilityReport(record: BrowserExtensionRecord): Promise<void> {
    const missing = missingExtensionCapabilities(record);
    if (missing.join('\0') !== record.missingCapabilities.join('\0'))
      await this.registry.patch(record.id, { missingCapabilities: missing });
  }

  /** A box or a project was deleted. What was installed for that project alone goes with it. */
  async forgetJar({ projectId, boxId }: BrowserJar): Promise<void> {
    await this.ready;
    const before = this.registry.list();
    const isForgotten =
      boxId === null
        ? await this.registry.forgetProjectJars([projectId])
        : await this.registry.forgetBox(extensionJarIdFor(projectId, boxId));
    if (!isForgotten) return;
    const gone = before.filter(({ id }) => !this.registry.get(id));
    await Promise.allSettled(gone.map(({ id }) => this.installation.removeFiles(id)));
    this.publish();
  }

  dispose(): void {
    this.disposed = true;
    this.updates.stop();
    this.installation.refuseWaiting();
  }
}
