import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { APP_ID, APP_NAME } from '../../lib/brand.ts';
import { errorText } from '../../lib/error-text.ts';
import { systemFailuresInWords } from '../../lib/failure-words.ts';
import type { AppConfig, BackgroundRole } from '../../lib/types/app-config.ts';
import type { Windows } from '../../shell/index.ts';
import type { MenuItem } from '../../shell/menu-item.ts';
import type { Notifications } from '../../shell/notifications.ts';
import type { Tray, TrayOptions } from '../../shell/tray.ts';
import { ensureDir, pathIsAccessible } from '../base/stored-files.ts';
import { sendToRenderer } from '../ipc/renderer-delivery.ts';
import { Logger } from '../base/logger.ts';
import { ActivationRequests } from './activation-requests.ts';
import type { ResidencyReason } from './background-work.ts';
import type { BootstrapState } from './boot-state.ts';
import { TRAY, TrayIcon } from './tray-icon.ts';
import { type BackgroundUpdater, UpdateItem } from './tray-update-item.ts';

/** In this time the page sends what it has not saved yet. */
const PARK_GRACE_MS = 250;
const RESIDENCY_DRAIN_GRACE_MS = 60_000;
const BACKSTOP_POLL_MS = 30_000;
const REFRESH_DELAY_MS = 250;

type BackgroundSettings = Pick<AppConfig, 'backgroundMode' | 'backgroundWakeLeadMs' | 'launchAtLogin'>;

/** The other instances on the same configuration root. */
interface BackgroundInstances {
  isIncumbentInstance(): boolean;
  incumbentPid(): number | null;
  onLiveInstanceSetChanged(listener: () => void): () => void;
  onOwnershipChanged(listener: () => void): () => void;
}

export interface BackgroundCollaborators {
  root: string;
  state: BootstrapState;
  storage: { getConfig(): Promise<BackgroundSettings> };
  windows: Pick<Windows, 'all'>;
  createTray(options: TrayOptions): Tray;
  /** The folder of the icon's pictures. */
  trayArt: string;
  /** This launch never shows an icon. */
  optedOut?: boolean;
  /** Whoever starts the app again gets to another instance. */
  isExtra?: boolean;
  notifications: Notifications;
  instances: BackgroundInstances;
  openWindow(): void;
  openSettings(): void;
  /** Absent where the desktop lets no program see the screen. */
  captureRegion?(): void;
  newInstance(): void;
  /** The lines by which a window, or the whole app, is started anew. */
  restartItems: readonly MenuItem[];
  quitApp(): void;
  computeAttention(): Promise<boolean>;
  countWorkingThreads(): Promise<number>;
  hasUpcomingWork(): boolean;
  residencyReason(): ResidencyReason | null;
  persistWindowState(): Promise<void>;
  /** Lets go of the in-app browser, previews and terminals of the window. */
  releaseWindowServices(): void;
  /** Absent for a launch that leaves the user's sign-in alone. `isNews` tells that the user has just changed it. */
  setLoginItem?(enabled: boolean, isNews: boolean): Promise<void>;
  /** Shorter waits, for tests. */
  drainGraceMs?: number;
}

/** The app's life without a window: when it goes on, how one gets back to it, and when there is nothing left to stay for. */
export class BackgroundLifecycleService {
  readonly residencyReason: () => ResidencyReason | null;
  readonly #with: BackgroundCollaborators;
  readonly #activation: ActivationRequests;
  readonly #icon: TrayIcon;
  readonly #updateItem: UpdateItem;
  #config: BackgroundSettings = { backgroundMode: 'off', backgroundWakeLeadMs: 0, launchAtLogin: false };
  #tray: Tray | null = null;
  #attention = false;
  #workingCount = 0;
  #attentionRequest = 0;
  #countRequest = 0;
  #windowlessSince: number | null = null;
  #refreshTimer: NodeJS.Timeout | undefined;
  #backstop: NodeJS.Timeout | undefined;
  #drainTimer: NodeJS.Timeout | undefined;
  #unsubscribers: (() => void)[] = [];
  #stopped = false;

  constructor(collaborators: BackgroundCollaborators) {
    this.#with = collaborators;
    this.residencyReason = collaborators.residencyReason;
    this.#icon = new TrayIcon(collaborators.trayArt);
    this.#activation = new ActivationRequests(collaborators.root, () => this.#with.openWindow());
    this.#updateItem = new UpdateItem(collaborators.notifications, () => this.#redrawMenu());
  }

  get backgroundEnabled(): boolean {
    return this.#config.backgroundMode !== 'off';
  }

  get hasTray(): boolean {
    return this.#tray?.isShown() ?? false;
  }

  get wakeLeadMs(): number {
    return this.#config.backgroundWakeLeadMs;
  }

  async start(): Promise<void> {
    this.#config = await this.#with.storage.getConfig();
    void this.#applyLoginItem();
    this.#syncTray();
    const { instances } = this.#with;
    const evaluateRole = (): void => {
      this.#syncTray();
      this.#publishRole();
    };
    this.#unsubscribers.push(
      instances.onLiveInstanceSetChanged(evaluateRole),
      instances.onOwnershipChanged(evaluateRole),
    );
    await this.#activation.watch(() => void this.#drainActivationRequests());
    await this.#drainActivationRequests();
    this.#publishRole();
    this.requestTrayRefresh();
  }

  stop(): void {
    this.#stopped = true;
    clearTimeout(this.#refreshTimer);
    clearInterval(this.#backstop);
    clearTimeout(this.#drainTimer);
    for (const unsubscribe of this.#unsubscribers.splice(0)) unsubscribe();
    this.#updateItem.stop();
    this.#activation.stop();
    this.#destroyTray();
  }

  applyConfig(config: BackgroundSettings): void {
    const before = this.#startsAtLogin;
    this.#config = config;
    if (this.#startsAtLogin !== before) void this.#applyLoginItem(true);
    this.#syncTray();
    this.#refreshBackstop();
    this.evaluateResidency();
  }

  /**
   * Whether closing the window lets the app go on. It must have a way back: an icon in the panel, or a user who wants the
   * app to stay in any case and finds it by starting it again.
   */
  shouldPark(): boolean {
    if (this.#stopped || !this.backgroundEnabled) return false;
    return (this.#config.backgroundMode === 'always' && !this.#with.isExtra) || this.hasTray;
  }

  /** Takes the window away and lets the work go on. */
  async park(): Promise<void> {
    const { state, persistWindowState, releaseWindowServices } = this.#with;
    if (this.#stopped || state.quitCleanupStarted) return;
    const window = state.mainWindow;
    if (!window || window.isDestroyed()) {
      this.#syncTray();
      return;
    }
    state.parkingForBackground = true;
    try {
      Logger.info('Parking in the background', { reason: this.residencyReason() });
      if (sendToRenderer(window.contents, 'window:beforePark')) await pause(PARK_GRACE_MS);
      await persistWindowState().catch((error: unknown) =>
        Logger.error('Window state flush failed while parking', error),
      );
      // A desktop may take long to answer.
      await Promise.race([this.#showBackgroundNotice(), pause(PARK_GRACE_MS)]);
      releaseWindowServices();
      window.destroy();
    } finally {
      state.parkingForBackground = false;
    }
    this.#syncTray();
  }

  windowOpened(): void {
    this.#windowlessSince = null;
    this.#refreshBackstop();
    this.evaluateResidency();
  }

  windowClosed(): void {
    this.#windowlessSince = Date.now();
    this.#refreshBackstop();
    this.evaluateResidency();
  }

  setUpdater(updater: BackgroundUpdater): void {
    this.#updateItem.follow(updater);
  }

  /** Asks the instance that owns the background to bring its window forward. False when that is this one, or nobody. */
  async requestOwnerActivation(): Promise<boolean> {
    const owner = this.#with.instances.incumbentPid();
    if (!owner || owner === process.pid) return false;
    return await this.#activation.send(owner);
  }

  /** Called for every change of a thread. */
  requestTrayRefresh(): void {
    if (this.#stopped) return;
    this.#refreshTimer ??= setTimeout(() => {
      this.#refreshTimer = undefined;
      void this.refreshAttention();
      void this.refreshWorkingCount();
      this.evaluateResidency();
    }, REFRESH_DELAY_MS).unref();
  }

  /** Reads may overtake each other: only the newest counts. */
  async refreshAttention(): Promise<void> {
    const request = ++this.#attentionRequest;
    const attention = await this.#with.computeAttention();
    if (this.#stopped || request !== this.#attentionRequest || attention === this.#attention) return;
    this.#attention = attention;
    this.#redraw();
  }

  async refreshWorkingCount(): Promise<void> {
    const request = ++this.#countRequest;
    const count = await this.#with.countWorkingThreads();
    if (this.#stopped || request !== this.#countRequest || count === this.#workingCount) return;
    this.#workingCount = count;
    this.#redraw();
  }

  /** The icon is there exactly when the app may live in the background and this instance is the one that does. */
  #syncTray(): void {
    const wanted = !this.#stopped && !this.#with.optedOut && this.backgroundEnabled && this.role() === 'owner';
    if (!wanted) this.#destroyTray();
    else if (this.#tray) this.#redraw();
    else this.#createTray();
  }

  /** Otherwise the app soon ends once it has no window. */
  staysWithoutWindow(): boolean {
    return this.#config.backgroundMode === 'always' || this.residencyReason() !== null;
  }

  /** A process without a window stays only for work: that running out is noticed here. */
  evaluateResidency(): void {
    if (this.#stopped || !this.#isWindowless() || this.staysWithoutWindow()) {
      clearTimeout(this.#drainTimer);
      this.#drainTimer = undefined;
      return;
    }
    this.#drainTimer ??= setTimeout(
      () => this.#quitWhenDrained(),
      this.#with.drainGraceMs ?? RESIDENCY_DRAIN_GRACE_MS,
    ).unref();
  }

  get #startsAtLogin(): boolean {
    return this.backgroundEnabled && this.#config.launchAtLogin;
  }

  /** Whoever has just changed it hears when that fails. */
  async #applyLoginItem(isNews = false): Promise<void> {
    const enabled = this.#startsAtLogin;
    try {
      await this.#with.setLoginItem?.(enabled, isNews);
    } catch (error) {
      Logger.error('Could not apply the login item setting', error);
      if (!isNews) return;
      await this.#with.notifications.show({
        title: `${APP_NAME} ${enabled ? 'will not start' : 'still starts'} when you sign in`,
        body: systemFailuresInWords(errorText(error)),
      });
    }
  }

  #quitWhenDrained(): void {
    this.#drainTimer = undefined;
    if (this.#stopped || !this.#isWindowless() || this.residencyReason() !== null) return;
    Logger.info('Nothing left to preserve: quitting instead of parking', {
      windowlessForMs: Date.now() - (this.#windowlessSince ?? Date.now()),
    });
    this.#with.quitApp();
  }

  #isWindowless(): boolean {
    return this.#windowlessSince !== null && !this.#with.windows.all().some((window) => window.isVisible());
  }

  role(): BackgroundRole {
    return this.#with.instances.isIncumbentInstance() ? 'owner' : 'secondary';
  }

  #publishRole(): void {
    for (const { contents } of this.#with.windows.all()) sendToRenderer(contents, 'app:backgroundRole', this.role());
  }

  #createTray(): void {
    try {
      this.#tray = this.#with.createTray({
        id: APP_ID,
        title: APP_NAME,
        icon: this.#icon.draw(this.#workingCount, this.#attention),
        tooltip: this.#tooltip(),
        menu: this.#menu(),
        onClick: () => this.#with.openWindow(),
      });
    } catch (error) {
      Logger.error(`Could not create the ${TRAY} icon`, error);
    }
  }

  #destroyTray(): void {
    const tray = this.#tray;
    this.#tray = null;
    tray?.destroy();
  }

  #redraw(): void {
    this.#tray?.update({ icon: this.#icon.draw(this.#workingCount, this.#attention), tooltip: this.#tooltip() });
  }

  #redrawMenu(): void {
    this.#tray?.update({ menu: this.#menu() });
  }

  #tooltip(): string {
    const count = this.#workingCount;
    if (count > 0) {
      return `${APP_NAME} is working ${count} ${count === 1 ? 'thread' : 'threads'}${this.#attention ? ', and one needs your attention' : ''}`;
    }
    if (this.#attention) return `${APP_NAME} has a thread that needs your attention`;
    return this.#with.hasUpcomingWork() ? `${APP_NAME} has planned work` : `${APP_NAME} is running in the ${TRAY}`;
  }

  #menu(): MenuItem[] {
    const { openSettings, captureRegion, newInstance, restartItems, quitApp } = this.#with;
    return [
      { label: `Open ${APP_NAME}`, click: () => this.#with.openWindow() },
      { label: 'Settings…', click: openSettings },
      ...(captureRegion ? [{ label: 'Capture Region for Agent', click: captureRegion }] : []),
      'separator',
      this.#updateItem.describe(),
      'separator',
      { label: 'New Instance', click: newInstance },
      ...restartItems,
      { label: `Quit ${APP_NAME}`, click: quitApp },
    ];
  }

  async #drainActivationRequests(): Promise<void> {
    if (this.#stopped) return;
    if (!this.#tray) this.#syncTray();
    // The panel with the icon has gone, and with it the way back.
    if (this.#isWindowless() && !this.shouldPark()) this.#with.openWindow();
    this.evaluateResidency();
    await this.#activation.drain();
  }

  /** Covers a request whose news never came, and a panel that failed to show the icon; neither matters beside an open window. */
  #refreshBackstop(): void {
    clearInterval(this.#backstop);
    if (this.#stopped || !this.backgroundEnabled || !this.#isWindowless()) return;
    this.#backstop = setInterval(() => void this.#drainActivationRequests(), BACKSTOP_POLL_MS).unref();
  }

  /** Most people meet the background without having chosen it, so the first time is told, once ever. */
  async #showBackgroundNotice(): Promise<void> {
    if (!this.hasTray) {
      await this.#with.notifications.show({
        title: `${APP_NAME} is still running`,
        body: `Start ${APP_NAME} again to get back to its window.`,
        actions: [{ id: 'quit', label: 'Quit' }],
        onAction: (id) => (id === 'quit' ? this.#with.quitApp() : this.#with.openWindow()),
      });
      return;
    }
    // It ends in a moment.
    if (!this.staysWithoutWindow()) return;
    const folder = join(this.#with.root, 'background');
    const marker = join(folder, 'notice-shown');
    if (await pathIsAccessible(marker)) return;
    try {
      await ensureDir(folder);
      await writeFile(marker, String(Date.now()), { mode: 0o600 });
    } catch (error) {
      Logger.dev('Could not write the background notice marker (non-fatal):', error);
      return;
    }
    const shown = await this.#with.notifications.show({
      title: `${APP_NAME} is still running`,
      body: `It stays in the ${TRAY} ${this.#stayWords()}. Quit it from the ${TRAY} icon.`,
      onAction: () => this.#with.openWindow(),
    });
    if (!shown) Logger.dev('Background notice could not be shown (non-fatal):');
  }

  #stayWords(): string {
    if (this.#config.backgroundMode === 'always') return 'until you quit it';
    const reason = this.residencyReason();
    const isForSchedules = reason === 'run-due' || reason === 'schedule-armed' || reason === 'heartbeat-armed';
    return isForSchedules ? 'so your schedules keep firing' : 'until its work is done';
  }
}
