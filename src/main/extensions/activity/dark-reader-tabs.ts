/*
 * Keeps a policy for each browser partition that says in which tabs Dark Reader acts, and sends it
 * to the extension's background over a bridge. A change is worked out and remembered first, then
 * pushed; `state` answers from the registry and the remembered policy without asking the
 * extension. The policies live in memory only, so a background that starts anew gets its policy
 * through `replay`. Switching the whole extension is separate and goes to all its bridges.
 */
import { withTimeout } from '../../../lib/async/timing.ts';
import { browserPartitionFor, partitionOf } from '../../../lib/browser/partitions.ts';
import { extensionJarIdFor, extensionRunsInJar } from '../../../lib/extensions/jars.ts';
import type { BridgeCommand } from '../../../lib/extensions/wire.ts';
import type { BrowserJar } from '../../../lib/types/browser/browser.ts';
import type { DarkReaderTabAction, DarkReaderTabState } from '../../../lib/types/extension.ts';
import { Logger } from '../../base/logger.ts';
import type { BrowserExtensionService } from '../extension-service.ts';

export const DARK_READER_EXTENSION_ID = 'eimadpbcbfnmbkopoojfekhnkhdbieeh';

const POWER_LIMIT_MS = 5_000;

/** Tabs as extensions number them. */
interface TabPolicy {
  /** Unless null, it acts there alone. */
  readonly onlyTabId: number | null;
  /**
   * These stay off even if `onlyTabId` names one of them.
   */
  readonly disabledTabIds: readonly number[];
}

const NO_POLICY: TabPolicy = { onlyTabId: null, disabledTabIds: [] };

/** Dark Reader can be switched for single tabs, which it has no setting for itself. */
export class DarkReaderTabs {
  readonly #extensions: BrowserExtensionService;
  readonly #policies = new Map<string, TabPolicy>();

  constructor(extensions: BrowserExtensionService) {
    this.#extensions = extensions;
  }

  async setScope(jar: BrowserJar, tabId: number, action: DarkReaderTabAction): Promise<DarkReaderTabState> {
    const { registry, settings, runtime } = this.#extensions;
    const { projectId, boxId } = jar;
    const record = registry.get(DARK_READER_EXTENSION_ID);
    if (!record || !extensionRunsInJar(record, extensionJarIdFor(projectId, boxId)))
      throw new Error('Dark Reader is not installed in this box');
    const partition = partitionOf(jar);
    const policy = nextPolicy(this.#policies.get(partition) ?? NO_POLICY, tabId, action, record.enabled);
    // Remembered before the extension is enabled or loaded below, so that `replay` already answers
    // with the new policy if a background starts on the way.
    if (policy) this.#policies.set(partition, policy);
    else this.#policies.delete(partition);
    const switchesOn = action === 'only-tab' || action === 'enable-tab';
    if (!record.enabled) {
      // While the extension is off there is no one to tell; the policy is kept for when it is
      // switched on.
      if (!switchesOn) return this.state(jar, tabId);
      await settings.update(DARK_READER_EXTENSION_ID, { enabled: true });
    }
    // The bridge is looked up only after this, since the jar may not have been loaded yet.
    await runtime?.ensureJarLoaded(projectId, boxId);
    const bridge = this.#extensions.bridge(projectId, boxId, DARK_READER_EXTENSION_ID);
    if (!bridge) throw new Error('Dark Reader background is unavailable');
    // After a reset there is no policy, so the neutral one is sent to lift the limits that the
    // background still holds.
    await bridge.push(policyCommand(policy ?? NO_POLICY, { enable: switchesOn, refresh: action === 'reset-tabs' }));
    return this.state(jar, tabId);
  }

  /**
   * With no only tab and `disabledTabIds` of [4], tab 4 counts as off and tab 5 as on. A disabled
   * extension is off in every tab, whatever the policy says.
   */
  state(jar: BrowserJar, tabId: number): DarkReaderTabState {
    const record = this.#extensions.registry.get(DARK_READER_EXTENSION_ID);
    const policy = this.#policies.get(partitionOf(jar));
    const { onlyTabId, disabledTabIds } = policy ?? NO_POLICY;
    return {
      supported: record !== null,
      enabled:
        record?.enabled === true && (onlyTabId === null || onlyTabId === tabId) && !disabledTabIds.includes(tabId),
      scoped: policy !== undefined,
    };
  }

  /** What it must be told when it starts in a jar. */
  replay(jar: BrowserJar): BridgeCommand[] {
    const policy = this.#policies.get(partitionOf(jar));
    return policy ? [policyCommand(policy, {})] : [];
  }

  /** With the only tab that it acted in, the limit goes as well. */
  tabClosed(jar: BrowserJar, tabId: number): void {
    const partition = browserPartitionFor(jar.projectId, jar.boxId);
    const policy = this.#policies.get(partition);
    if (!policy) return;
    // Another tab's closing only takes its number off the disabled list; the limit to the only tab
    // stays.
    if (policy.onlyTabId !== tabId) {
      this.#policies.set(partition, without(policy, tabId));
      return;
    }
    this.#policies.delete(partition);
    const bridge = this.#extensions.bridge(jar.projectId, jar.boxId, DARK_READER_EXTENSION_ID);
    void bridge?.push(policyCommand(NO_POLICY, { refresh: true }));
  }

  /** It cleans its pages up before it is unloaded, and colours them again after it was loaded. One that hangs can still be switched off. */
  async power(enabled: boolean): Promise<void> {
    // All requests start together, so several silent backgrounds take about five seconds in all,
    // not five each.
    const asked = this.#extensions
      .bridgesOf(DARK_READER_EXTENSION_ID)
      .map((bridge) =>
        withTimeout(bridge.request({ kind: 'dark-reader-power', enabled }), POWER_LIMIT_MS, 'no answer'),
      );
    // Waits for every answer and merely logs the failures, so one background that rejects or runs
    // out of time neither hides the others nor makes this method reject.
    for (const answer of await Promise.allSettled(asked))
      if (answer.status === 'rejected') Logger.dev('Dark Reader could not be switched:', answer.reason);
  }
}

/** Undefined for none. */
function nextPolicy(
  policy: TabPolicy,
  tabId: number,
  action: DarkReaderTabAction,
  isEnabled: boolean,
): TabPolicy | undefined {
  if (action === 'reset-tabs') return undefined;
  if (action === 'only-tab') return { onlyTabId: tabId, disabledTabIds: [] };
  const others = without(policy, tabId);
  if (action === 'disable-tab') return { ...others, disabledTabIds: [...others.disabledTabIds, tabId] };
  // Enabling tab 7 while the extension is off limits it to tab 7, as switching it on would
  // otherwise colour all the others too. If it was limited to tab 3, the limit moves to 7.
  // Otherwise 7 just leaves the disabled list.
  return isEnabled && policy.onlyTabId === null ? others : { ...others, onlyTabId: tabId };
}

/**
 * Returns a new policy and leaves the given one untouched, which matters because `NO_POLICY` is
 * shared by all partitions.
 */
const without = ({ onlyTabId, disabledTabIds }: TabPolicy, tabId: number): TabPolicy => ({
  onlyTabId,
  disabledTabIds: disabledTabIds.filter((id) => id !== tabId),
});

const policyCommand = (
  { onlyTabId, disabledTabIds }: TabPolicy,
  change: { enable?: boolean; refresh?: boolean },
): BridgeCommand => ({ kind: 'dark-reader-tab-policy', onlyTabId, disabledTabIds: [...disabledTabIds], ...change });
