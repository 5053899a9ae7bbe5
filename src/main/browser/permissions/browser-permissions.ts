import { randomUUID } from 'node:crypto';
import { withTimeout } from '../../../lib/async/timing.ts';
import { browserPartitionFor, partitionOf } from '../../../lib/browser/partitions.ts';
import { errorText } from '../../../lib/error-text.ts';
import {
  EXTERNAL_PROTOCOL_PERMISSION,
  type BrowserPageOwner,
  type BrowserPermissionDecision,
  type BrowserPermissionRequest,
  type SitePermissionState,
} from '../../../lib/types/browser/browser.ts';
import type { PermissionPolicy, PermissionRequest, View } from '../../../shell/index.ts';
import { Logger } from '../../base/logger.ts';
import type { BrowserService } from '../browser-service.ts';
import { externalProtocolTarget } from './external-addresses.ts';
import { permissionLabel } from './page-labels.ts';
import { permissionKey, permissionKeysForRequest, permissionOrigin } from './permission-keys.ts';
import { BrowserPermissionMemory } from './permission-memory.ts';

export const PERMISSION_TIMEOUT_MS = 60_000;
const ACTIVATION_PROBE_MS = 2_000;
/** A page that asks without end must not bury the app in cards. */
const MAX_PENDING_PER_TAB = 8;

interface PendingPermission {
  readonly request: BrowserPermissionRequest;
  readonly partition: string;
  readonly projectLabel: string | null;
  readonly answer: (granted: boolean) => void;
  readonly timer: NodeJS.Timeout;
}

type Wish = Pick<BrowserPermissionRequest, 'origin' | 'permission' | 'mediaTypes' | 'externalUrl'>;

/** Answers what sites ask for, from memory or by asking the user, and offers their links to other programs. */
export class BrowserPermissions {
  readonly memory: BrowserPermissionMemory;
  readonly #browser: BrowserService;
  readonly #pending = new Map<string, PendingPermission>();
  /** Whether a card is on the screen. */
  #isAsking = false;

  constructor(browser: BrowserService) {
    this.#browser = browser;
    this.memory = new BrowserPermissionMemory(browser.environment.storage);
  }

  policyFor(partition: string): PermissionPolicy {
    return {
      check: (origin, permission, mediaType) =>
        this.memory.stateOf(partition, [permissionKey(origin, permission, mediaType)]) === 'allow',
      request: (request) => this.#request(partition, request),
    };
  }

  /**
   * True when the address is another program's; it opens only once the user has agreed, and they are always asked.
   * The card names the first of `askers` that is a site, or else the tab's page.
   */
  offerExternalNavigation(owner: BrowserPageOwner, url: string, ...askers: string[]): boolean {
    const externalUrl = externalProtocolTarget(url);
    const tab = this.#browser.tabs.get(owner.tabId);
    const origin = tab && [...askers, tab.view.navigation.url].map(permissionOrigin).find(Boolean);
    if (!externalUrl || !origin || !this.#browser.window) return false;
    const wish = { origin, permission: EXTERNAL_PROTOCOL_PERMISSION, mediaTypes: [], externalUrl };
    void this.#ask(owner, partitionOf(owner), wish)
      .then((granted) => granted && this.#browser.environment.openWithSystem(externalUrl))
      .catch((error: unknown) => this.#browser.send('app:toast', { message: errorText(error), type: 'error' }));
    return true;
  }

  /** Ignores a request that no longer waits. */
  resolvePermission(id: string, decision: BrowserPermissionDecision): void {
    const pending = this.#pending.get(id);
    if (!pending) return;
    const { request, partition } = pending;
    this.#settle(pending, decision === 'allow');
    if (decision !== 'dismiss' && !request.externalUrl)
      void this.applySitePermission(partition, permissionKeysForRequest(request), decision);
    this.showNextPermissionPrompt();
  }

  dismissWhere(matches: (request: BrowserPermissionRequest, partition: string) => boolean): void {
    for (const { request, partition } of this.#pending.values())
      if (matches(request, partition)) this.resolvePermission(request.id, 'dismiss');
  }

  dismissProjectPermissions(projectId: string): void {
    this.dismissWhere((request) => request.projectId === projectId);
  }

  /** Never rejects. `ask` forgets the keys. What waits for this very decision is answered with it. */
  async applySitePermission(partition: string, keys: readonly string[], state: SitePermissionState): Promise<void> {
    const saved = this.memory.decide(partition, keys, state).catch(reportUnsaved);
    for (const pending of this.#pending.values()) {
      const known = this.memory.stateOf(pending.partition, permissionKeysForRequest(pending.request));
      if (known !== 'ask') this.#settle(pending, known === 'allow');
    }
    this.showNextPermissionPrompt();
    await Promise.all([saved, this.#tellPages(partition)]);
  }

  /** A page that has settled on a refusal asks again only after a load. */
  reloadOriginTabs(partition: string, origin: string): void {
    this.#browser.tabs.reloadIn(partition, (url) => permissionOrigin(url) === origin);
  }

  async forget(partition: string): Promise<void> {
    await Promise.all([this.memory.forget(partition), this.#tellPages(partition)]);
  }

  /** Never rejects, and never reaches a box. */
  clearProjectPermissionMemory(projectId: string): Promise<void> {
    return this.forget(browserPartitionFor(projectId)).catch(reportUnsaved);
  }

  /** The oldest that waits in the tab on the screen, or none. */
  showNextPermissionPrompt(): void {
    const { activeTabId, activeTabBounds: bounds } = this.#browser.views;
    const waiting = [...this.#pending.values()].filter(({ request }) => request.tabId === activeTabId);
    const [oldest] = waiting;
    if (!oldest && !this.#isAsking) return;
    this.#isAsking = oldest !== undefined;
    this.#browser.send(
      'browser:permissionRequest',
      oldest
        ? {
            request: oldest.request,
            queueSize: waiting.length,
            projectLabel: oldest.projectLabel,
            anchor: bounds && { x: bounds.x, y: bounds.y, width: bounds.width },
          }
        : null,
    );
  }

  async #request(partition: string, { view, origin: asking, permission, mediaTypes }: PermissionRequest) {
    const tab = this.#browser.tabs.tabForView(view);
    const origin = permissionOrigin(asking);
    if (!tab || !origin || !this.#browser.window) return false;
    if (permission === 'media' && (mediaTypes.length === 0 || !(await pageHasUserActivation(view)))) return false;
    const wish = { origin, permission, mediaTypes: [...mediaTypes] };
    const remembered = (): SitePermissionState => this.memory.stateOf(partition, permissionKeysForRequest(wish));
    if (remembered() === 'ask')
      await this.memory
        .refresh()
        .catch((error: unknown) => Logger.error('Browser permission memory could not be refreshed:', error));
    return remembered() === 'ask' ? this.#ask(tab, partition, wish) : remembered() === 'allow';
  }

  async #ask(owner: BrowserPageOwner, partition: string, wish: Wish): Promise<boolean> {
    const { tabId, projectId } = owner;
    const page = this.#browser.tabs.get(tabId)?.navigationGeneration;
    const projectLabel = await permissionLabel(this.#browser.environment, owner);
    const isGone = page === undefined || this.#browser.tabs.get(tabId)?.navigationGeneration !== page;
    const waiting = [...this.#pending.values()].filter(({ request }) => request.tabId === tabId);
    if (isGone || waiting.length >= MAX_PENDING_PER_TAB) return false;
    const request = { id: randomUUID(), tabId, projectId, ...wish };
    const timer = setTimeout(() => this.resolvePermission(request.id, 'dismiss'), PERMISSION_TIMEOUT_MS).unref();
    return new Promise((answer) => {
      this.#pending.set(request.id, { request, partition, projectLabel, answer, timer });
      // The card on the screen stays: another in its place could take a click that was meant for it.
      this.showNextPermissionPrompt();
    });
  }

  #settle({ request, timer, answer }: PendingPermission, granted: boolean): void {
    clearTimeout(timer);
    this.#pending.delete(request.id);
    answer(granted);
  }

  async #tellPages(partition: string): Promise<void> {
    await this.#browser.sessions
      .find(partition)
      ?.refreshPermissions()
      .catch((error: unknown) => Logger.dev('Browser permissions could not be applied:', error));
  }
}

const reportUnsaved = (error: unknown): void => Logger.error('Browser permission memory could not be saved:', error);

/** Asked in a world of its own, where the page can't answer for itself. */
async function pageHasUserActivation(view: View): Promise<boolean> {
  try {
    const probe = view.mainFrame.evaluate('navigator.userActivation.hasBeenActive', { world: 'probe' });
    return (await withTimeout(probe, ACTIVATION_PROBE_MS, 'The page did not answer')) === true;
  } catch (error) {
    Logger.dev('Browser user-activation probe failed:', error);
    return false;
  }
}
