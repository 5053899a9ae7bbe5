/*
 * Takes an agent's operation, finds the page it is meant for, has it approved where that is
 * needed, and carries it out. `open` goes its own way; the rest pass through `#execute`, which
 * resolves and readies the tab, asks for approval, performs the work and adds facts about the tab
 * to the answer. A `run` enters `#execute` again for its steps and hands on the tab for which it
 * was approved. Approval is asked for outside the page's queue, so what was approved is checked
 * again just before acting.
 */
import { samePageUrl, validateBrowserUrl, webOrigin } from '../../../lib/browser/addresses.ts';
import type { PermissionLevel } from '../../../lib/permission-level.ts';
import type { BrowserActionDecision, BrowserActionRequest } from '../../../lib/types/browser/browser-agent.ts';
import { assertEnum, isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import type { BrowserService } from '../browser-service.ts';
import type { BrowserTab } from '../tabs/browser-tab.ts';
import { reviewBrowserAction } from './action-policy.ts';
import { describeAgentAction, describeAgentSteps, type DescribedStep } from './action-sentence.ts';
import { agentTargetChange, reviewedActionTarget } from './action-target.ts';
import type { CursorSettings } from './agent-cursor.ts';
import { dialogSentence } from './agent-document.ts';
import type { ChooseFiles } from './agent-files.ts';
import { AgentPage, handsRest } from './agent-page.ts';
import { ConversationPages, keyOf, PAGE_REQUESTS, type Conversation, type ResolvedPage } from './conversation-pages.ts';
import { loadOutcome } from './page-loading.ts';
import { isUnrestricted, PAGE_OPERATIONS } from './page-operations.ts';
import { runSteps, stepsOf } from './step-runner.ts';
import { isGiven, optionalText } from './tool-input.ts';
import { UserSites } from './user-sites.ts';

/**
 * These neither wait for the user's hands to rest nor take a turn in the page's queue, and on a
 * page that the user handed over they need no approval.
 */
const READ_OPERATIONS = ['snapshot', 'screenshot', 'wait', 'console'];
/** An agent may open any address, so it may also go on to one on a page of its own. */
const OWN_PAGE_OPERATIONS = [...READ_OPERATIONS, 'navigate'];
/** They need no answer from the page, so a dialog of its is not in their way. */
const PAST_A_DIALOG = ['press', 'console', 'navigate', 'reload', 'viewport', 'run'];
const ENDED = 'The turn has ended';
const STALE_TABS = { budget: 6, idleMs: 600_000, maxClose: 2 };

export interface BrowserUtilityContext extends Conversation {
  /** Needed only where an action must be approved. */
  readonly sessionId?: string;
  readonly permissionLevel?: PermissionLevel;
  /** Aborted when the calling turn ends. */
  readonly ended?: AbortSignal;
}

export interface BrowserAgentServices {
  /** Settles when the action is approved or refused; one that its review approves needs no card. */
  readonly approve: (request: BrowserActionRequest) => Promise<BrowserActionDecision>;
  readonly chooseFiles: ChooseFiles;
  readonly settings: () => Promise<CursorSettings>;
}

const tabContext = ({ tab: { tabId, projectId, threadId }, attached }: ResolvedPage) => ({
  tabId,
  projectId,
  threadId,
  page: attached ? 'user' : 'agent',
});

/**
 * With no dialog open this gives nothing that spreading would add to an answer.
 */
const dialogHint = ({ view: { dialogs } }: BrowserTab) => dialogs.open && { dialog: dialogSentence(dialogs.open) };

/** Carries out an agent's operations: after a review on a page that the user handed over, or whose site knows the user. */
export class BrowserAgent {
  readonly pages: ConversationPages;
  readonly #browser: BrowserService;
  readonly #services: BrowserAgentServices;
  readonly #userSites: UserSites;
  /**
   * Cursor, mouse, queue and digests must outlast a single call, so they are kept by tab; the weak
   * keys let them go together with it.
   */
  readonly #agentPages = new WeakMap<BrowserTab, AgentPage>();

  constructor(browser: BrowserService, services: BrowserAgentServices) {
    this.#browser = browser;
    this.#services = services;
    this.pages = new ConversationPages(browser);
    this.#userSites = new UserSites(browser);
    browser.hooks.tabClosing.add(() => this.pages.publishAgentClaims());
  }

  /** What it throws is the sentence that the agent reads. */
  executeUtility(operation: string, input: UnknownRecord, context: BrowserUtilityContext): Promise<UnknownRecord> {
    // `approvedTab` is left out, so a call from outside starts without the approval of any run.
    return this.#execute(operation, input, context);
  }

  /** `approvedTab` is the one on which the run that this is a step of was approved as a whole. */
  async #execute(
    operation: string,
    input: UnknownRecord,
    context: BrowserUtilityContext,
    approvedTab?: BrowserTab,
  ): Promise<UnknownRecord> {
    if (context.ended?.aborted) throw new Error(ENDED);
    if (operation === 'open') return this.#open(input, context);
    const perform = PAGE_OPERATIONS.get(operation);
    // The result is dropped here: if the steps cannot be read, this throws before a page is
    // resolved or anyone is asked.
    if (operation === 'run') stepsOf(input);
    else if (!perform)
      throw new TypeError(
        `The browser has no operation "${operation}". It has: ${['open', ...PAGE_OPERATIONS.keys(), 'run'].join(', ')}`,
      );
    const resolved = this.#resolve(input, context);
    const { tab, attached } = resolved;
    const moved = this.pages.recordCall(context, resolved, isGiven(input['page']));
    const page = await this.#readyPage(tab, context);
    // Looked at only after the page is ready, since a first load that was waited for may itself
    // have opened a dialog.
    const { dialogs } = tab.view;
    if (dialogs.open && !PAST_A_DIALOG.includes(operation)) throw new Error(dialogSentence(dialogs.open));

    const { permissionLevel } = context;
    const isRead = READ_OPERATIONS.includes(operation);
    // The approval of a run counts for its tab alone. A step that resolves to another tab is
    // judged on its own.
    const isFree = tab === approvedTab || isUnrestricted(permissionLevel);
    // On a page handed over by the user, a snapshot passes and a click is reviewed. On the agent's
    // own page, `navigate` passes, and a click is reviewed only if the site knows the user.
    const isReviewed = !isFree && (attached ? !isRead : await this.#concernsUser(operation, tab));
    // Asked before the queue is entered, so other calls can use the page while the user decides.
    // That is why `confirm` has to look again later.
    const confirm = isReviewed ? await this.#approve(operation, input, page, context) : undefined;
    if (!attached && operation === 'navigate') await this.#userSites.agentSetsOut(tab.projectId);
    const { chooseFiles } = this.#services;
    const call = { browser: this.#browser, page, input, contextKey: keyOf(context), permissionLevel, chooseFiles };
    const act = async (): Promise<UnknownRecord | undefined> => {
      // The order counts: the page may change while the hands come to rest, so the check of the
      // approval follows that wait and stands directly before the act.
      if (!isRead) await handsRest(tab.view, context.ended);
      await confirm?.();
      // Replaced at each call, so it speaks for the latest one. On a page handed over it turns
      // false as soon as the conversation's user page is another tab or none.
      page.isWanted = () =>
        !context.ended?.aborted && (!attached || this.pages.resolveTarget(context, 'user')?.tab === tab);
      // A run that was not reviewed hands on only what it was given, so its steps are still judged
      // one by one.
      return perform
        ? tab.view.surface.whilePainting(async () => perform(call))
        : runSteps(input, (op, step) => this.#execute(op, step, context, isReviewed ? tab : approvedTab));
    };
    // A run stays out of the queue because its steps enter it themselves. The queue takes one at a
    // time, so a run holding it would wait for its own steps without end.
    const answer = await (isRead || !perform ? act() : page.inTurn(act));
    this.pages.stampUse(tab);
    // Later parts win over earlier ones. The dialog is read after the act, so one that the act
    // itself opened is told to the agent.
    return {
      ...tabContext(resolved),
      ...answer,
      ...dialogHint(tab),
      ...moved,
      ...this.pages.threadBrowserHint(context, tab),
    };
  }

  /** Whether an operation on the agent's own page may do something in the user's name. */
  async #concernsUser(operation: string, tab: BrowserTab): Promise<boolean> {
    return !OWN_PAGE_OPERATIONS.includes(operation) && this.#userSites.knowUser(tab);
  }

  #resolve({ page }: UnknownRecord, conversation: Conversation): ResolvedPage {
    const request = isGiven(page) ? assertEnum(page, PAGE_REQUESTS, 'page') : undefined;
    const resolved = this.pages.resolveTarget(conversation, request);
    if (resolved) return resolved;
    throw new Error(
      request === 'user' || request === 'strip'
        ? 'The user has given this conversation no page. Ask them to give it one in Browser, or open one of your own with "open".'
        : 'This conversation has no browser page yet. Open one with "open", or ask the user to give it one of their tabs in Browser.',
    );
  }

  async #readyPage(tab: BrowserTab, { ended }: BrowserUtilityContext): Promise<AgentPage> {
    const { views, navigation } = this.#browser;
    const page = this.#agentPages.getOrInsertComputed(tab, () => new AgentPage(tab, this.#services.settings));
    if (ended) page.cursor.lastsUntil(ended);
    if (tab.view.surface.state === 'nowhere') views.parkTab(tab.tabId, { keepActive: true });
    const starting = navigation.pendingStart(tab);
    // Waits only while the tab's generation is still 0; a start that is pending later does not
    // hold the call up here.
    if (starting && tab.navigationGeneration === 0) await loadOutcome(tab, starting);
    return page;
  }

  /** An approval covers one control of one document. Answers what checks, at the last moment, that both are still those. */
  async #approve(operation: string, input: UnknownRecord, page: AgentPage, context: BrowserUtilityContext) {
    const { view, tab } = page;
    const { projectId, threadId, sessionId } = context;
    // Remembered before the control is read, so a navigation during the reading counts as a change
    // as well.
    const isSamePage = page.remember();
    // Notes in which role the tab was used. After the approval the same role must still lead to
    // the same tab, so a page that was taken back or exchanged meanwhile is refused.
    const request = this.pages.ownPage(context) === tab ? 'agent' : 'user';
    const pageUrl = view.navigation.url;
    const target = await reviewedActionTarget(view, operation, input);
    const steps = operation === 'run' ? await this.#describedSteps(input, page, context) : undefined;
    const review = reviewBrowserAction(operation, input, target);
    // While a dialog is open, it is shown as the control in place of the element, because its
    // entry is spread last.
    const { approved, alternative } = await this.#services.approve({
      projectId,
      threadId,
      sessionId,
      operation,
      action: steps ? describeAgentSteps(steps) : describeAgentAction(operation, input, target),
      origin: webOrigin(pageUrl) ?? '',
      pageUrl,
      review,
      ...(target && { control: { kind: target.role || target.tag, label: target.label || target.name } }),
      ...(view.dialogs.open && { control: { kind: 'dialog', label: view.dialogs.open.message } }),
    });
    // Tested before `approved`, so the agent reads the user's own instruction and not just the
    // plain refusal.
    if (alternative) throw new Error(`Browser action rejected. User instruction: ${alternative}`);
    if (!approved) throw new Error('The user rejected this action.');
    return async (): Promise<void> => {
      if (!isSamePage() || this.pages.resolveTarget(context, request)?.tab !== tab)
        throw new Error('The page changed while the browser action was being approved; retry on the current page');
      // For a run this compares all described steps once, before the first of them acts. Changes
      // that one step then makes for the next are not held against the approval here.
      for (const step of steps ?? [{ operation, input, target }]) {
        // A step without a target has nothing to compare and is passed over. A target that can no
        // longer be read gives null, which counts as a change.
        const now = step.target && (await reviewedActionTarget(view, step.operation, step.input));
        const change = step.target && agentTargetChange(step.target, now);
        if (change) throw new Error(change);
      }
    };
  }

  /** With the controls that the page has now. */
  #describedSteps(input: UnknownRecord, { view, tab }: AgentPage, context: BrowserUtilityContext) {
    // The controls are read side by side, yet the result keeps the order of the steps, which the
    // sentence and the later check rely on.
    return Promise.all(
      stepsOf(input).map(async (record): Promise<DescribedStep> => {
        // A step that is no record becomes an empty one with a blank operation. `op` is split off
        // so that the rest can serve as the step's input.
        const { op, ...step } = isRecord(record) ? record : {};
        const operation = optionalText(op) ?? '';
        // A `page` on the run itself takes precedence, and the steps' own are then not looked at.
        // Otherwise a step may name another page; if that is a different tab, its control is not
        // read from this one.
        const other = isGiven(input['page']) ? undefined : PAGE_REQUESTS.find((name) => name === step['page']);
        const isElsewhere = other !== undefined && this.pages.resolveTarget(context, other)?.tab !== tab;
        // A read that fails also gives null, so one unreadable step does not stop the description
        // of the others.
        const target = isElsewhere ? null : await reviewedActionTarget(view, operation, step).catch(() => null);
        return { operation, input: step, target };
      }),
    );
  }

  async #open(input: UnknownRecord, context: BrowserUtilityContext): Promise<UnknownRecord> {
    const { tabs, views, navigation, agentTabs } = this.#browser;
    const wantsFocus = assertEnum(input['attention'] ?? 'background', ['focus', 'background'], 'attention') === 'focus';
    // Checked before any wait or tab, so a bad address leaves nothing behind.
    const url = validateBrowserUrl(input['url']);
    const { projectId, threadId, ended } = context;
    await this.#userSites.agentSetsOut(projectId);
    // Only an opening that asks for focus can replace the tab in which the user is typing, so one
    // in the background does not wait.
    if (wantsFocus && views.activeTab) await handsRest(views.activeTab.view, ended);
    // The turn may have ended during the waits above; stopping here keeps it from creating a tab
    // that no one asked for any more.
    if (ended?.aborted) throw new Error(ENDED);
    const own = this.pages.ownPage(context);
    // The agent's own page comes first: a page from the user is considered only where the
    // conversation has none of its own.
    const handed = own ? undefined : this.pages.resolveTarget(context, 'user');
    // Readied before the addresses are compared, so that a first load still under way has settled
    // and the address is the one it led to.
    if (handed) await this.#readyPage(handed.tab, context);
    if (handed && samePageUrl(handed.tab.view.navigation.url, url))
      return {
        ...this.#present(handed, url, wantsFocus, context),
        reuse: 'already-open',
        detail:
          'This conversation is already on that page, so no second tab was opened: this is the page shown here, and it stays the target of every later operation. Operations that change it are reviewed. Open a different address, or navigate, to move it elsewhere.',
      };

    // Looked up again instead of using `own`, because another `open` of this conversation may have
    // made a page during the wait.
    const tab =
      this.pages.ownPage(context) ??
      tabs.ensureTab({ tabId: agentTabs.freeTabId(context), projectId, threadId, boxId: null });
    agentTabs.agentTabIds.set(keyOf(context), tab.tabId);
    // Started here but awaited only for the answer below, so the tab is already presented in the
    // window while it loads.
    const loading = navigation.navigateTo(tab, url);
    if (tab.view.surface.state === 'nowhere') views.parkTab(tab.tabId, { keepActive: true });
    const answer = this.#present({ tab, attached: false }, url, wantsFocus, context);
    agentTabs.closeUnreferencedAgentTabs(keyOf(context));
    agentTabs.releaseStaleAgentTabs({ ...STALE_TABS, projectId, keepTabId: tab.tabId });
    return {
      ...answer,
      ...(await loadOutcome(tab, loading)),
      ...dialogHint(tab),
      ...this.pages.threadBrowserHint(context, tab),
    };
  }

  /** Gives the tab its row in the window, and brings it to the front unless the user keeps turning away. */
  #present(resolved: ResolvedPage, url: string, wantsFocus: boolean, conversation: Conversation): UnknownRecord {
    const { reveals } = this.#browser;
    const { tabId, projectId, threadId, boxId } = resolved.tab;
    // Can be true only where focus was asked for. The answer then says `background` with `relaxed`
    // true, which tells the agent that its wish was not followed.
    const relaxed = wantsFocus && reveals.isRelaxed(keyOf(conversation));
    const reveal = wantsFocus && !relaxed;
    if (reveal) reveals.rememberReveal(tabId, keyOf(conversation));
    this.#browser.send('browser:openRequested', url, { projectId, threadId, requestedTabId: tabId, reveal, boxId });
    this.pages.recordCall(conversation, resolved);
    const attention = reveal ? 'focus' : 'background';
    return { ...tabContext(resolved), url, attached: resolved.attached, attention, relaxed };
  }
}
