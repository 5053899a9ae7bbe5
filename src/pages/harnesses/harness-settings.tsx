/*
 * Draws the settings page of the agents: a section for each, with its state, next step and menu,
 * and below it the accounts with their limits. `HarnessSettings` loads the details and asks for
 * the quotas; the rows then read the shared stores, so a change made in a menu comes back through
 * those stores. Menus are lists of entries put together from conditions, and the risky ones put a
 * question into `asked`, whose `run` holds the action. Added agents get a menu of their own, since
 * their settings live in `harnesses.added`.
 */
import { Ellipsis } from 'lucide-react';
import { useEffect, useState, type ReactNode } from 'react';
import { findAgent } from '../../lib/agents.ts';
import { count } from '../../lib/count.ts';
import { isOpenCodeV2Version, OPENCODE_HARNESS_ID } from '../../lib/opencode-version.ts';
import type { RateLimitWindow } from '../../lib/types/providers/account-usage.ts';
import type { HarnessAccount, HarnessDetectionRow } from '../../lib/types/harness.ts';
import { VANTLE_ACCOUNTS_FOLDER } from '../../lib/vantles/layout.ts';
import { isTurn } from '../../lib/workspace/work-words.ts';
import { quotaKey } from '../state/quotas.ts';
import { useSelected, useStore } from '../state/store.ts';
import { useWorkspace, type Workspace } from '../state/workspace.ts';
import { money } from '../ui/amounts.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { IconButton } from '../ui/icon-button.tsx';
import { isLong, Limit, spanOf, usedShare } from '../ui/limits.tsx';
import { Mark } from '../ui/mark.tsx';
import { Menu, type MenuEntry } from '../ui/menu.tsx';
import { WorkingLine } from '../ui/state-line.tsx';
import { TextLine } from '../ui/text-line.tsx';
import { useNow } from '../ui/use-now.ts';
import { vantlesOf } from '../vantles/vantles.ts';
import { AddedAgentDialog, AgentSignIn } from './added-agent.tsx';
import { HarnessAction } from './harness-action.tsx';
import { harnessFacts, signsInHere } from './harness-facts.ts';
import { HiddenProvidersDialog } from './hidden-providers.tsx';
import { OpenCodeCatalogDialog } from './opencode-catalog.tsx';
import { useAgentsOfNow } from './use-agents-of-now.ts';
import './harnesses.css';

/** The limits that the columns are named after. */
const USUAL = new Set(['5 hours', 'week']);
/**
 * Used for the column heads and again as the `data-name` of the cells, so the two stay alike.
 */
const SHORT = '5-hour limit';
const LONG = 'Weekly limit';

export function HarnessSettings() {
  const { harnesses, quotas } = useWorkspace();
  const rows = useAgentsOfNow();
  const accounts = useStore(harnesses.accounts.list);
  useEffect(() => {
    void harnesses.loadDetails();
  }, [harnesses]);
  useEffect(() => {
    // Runs again whenever the list of accounts changes. Hidden accounts are passed over, and the
    // account's `id` is handed on under the name `accountId`.
    for (const account of accounts) if (!account.hidden) void quotas.refresh({ ...account, accountId: account.id });
  }, [quotas, accounts]);
  // Comes after the effects, so the details are already being loaded while the agents are still
  // looked for.
  if (!rows) return <WorkingLine>Looking for agents</WorkingLine>;
  return (
    <>
      {accounts.length > 0 && (
        <div className="heads">
          <span>Account</span>
          <span>Provider</span>
          <span>{SHORT}</span>
          <span>{LONG}</span>
        </div>
      )}
      {rows.map((row) => (
        <Harness key={row.id} row={row} accounts={accounts.filter((account) => account.harnessId === row.id)} />
      ))}
    </>
  );
}

function Harness({ row, accounts }: { row: HarnessDetectionRow; accounts: readonly HarnessAccount[] }) {
  const facts = harnessFacts(row, useWorkspace().api.windowInfo.home);
  const isAdded = row.transport === 'acp';
  // Hidden accounts do not count: one on offer beside two hidden ones is still the only one. It
  // then shows no "default" and has no entries for choosing or hiding.
  const isOnly = accounts.filter((account) => !account.hidden).length < 2;
  return (
    <section className="harness" aria-label={row.name}>
      <header>
        <Mark name={facts.mark} label={facts.state} />
        <h2 className="cut">{row.name}</h2>
        <span className="version cut">{isAdded ? 'ACP' : facts.version}</span>
        <code className="cut" title={row.resolvedPath}>
          {facts.path}
        </code>
        <span className="do">
          <HarnessAction row={row} isSignedIn={accounts.length > 0} />
        </span>
        {isAdded ? <AddedAgentMenu row={row} /> : <HarnessMenu row={row} accounts={accounts} />}
      </header>
      {accounts.length > 0 && (
        <ul>
          {accounts.map((account) => (
            // Its id changes when another provider joins it, and its menu may be open.
            <Account key={account.createdAt} account={account} isOnly={isOnly} />
          ))}
        </ul>
      )}
    </section>
  );
}

/**
 * The order of the spreads is the order in the menu, and a condition that fails adds an empty
 * list. An agent that is not available and has no path may end up with no entries at all.
 */
function HarnessMenu({ row, accounts }: { row: HarnessDetectionRow; accounts: readonly HarnessAccount[] }) {
  const isSignedIn = accounts.length > 0;
  const isHomeTaken = accounts.some(({ containerKind }) => containerKind === 'legacy-default');
  // Said only where the agent keeps accounts apart and an account already holds its own store, as
  // the next one then begins in another place.
  const note = row.keepsAccountsApart && isHomeTaken ? 'Begins without your own settings and tool servers' : undefined;
  const { harnesses, terminals, asked } = useWorkspace();
  const restart = useRestart(row);
  const run = terminals.run.bind(terminals);
  // A second way to sign in, offered only if the agent is available and `findAgent` knows one.
  const other = row.status === 'available' ? findAgent(row.id)?.otherSignIn : undefined;
  const hasCatalog =
    row.id === OPENCODE_HARNESS_ID && row.status === 'available' && isOpenCodeV2Version(row.version ?? '');
  const [showsCatalog, setShowsCatalog] = useState(false);
  const [showsHidden, setShowsHidden] = useState(false);
  // Tests for the key alone, so an update counts as running whatever is stored under it.
  const isUpdating = useSelected(harnesses.updating, (all) => row.id in all);
  const isOutdated = useSelected(harnesses.updates, (updates) =>
    updates.some(({ harnessId, state }) => harnessId === row.id && state === 'update_available'),
  );
  // An agent that comes with the app gets no sign-in by terminal, no updating at start and no
  // uninstalling.
  const isOwn = row.executionTarget?.kind === 'bundled';
  const keptCurrent = useSelected(harnesses.keptCurrent, (kept) => kept[row.id] === true);
  const entries: MenuEntry[] = [
    ...(row.status === 'available'
      ? [
          {
            label: signsInHere(row.id) ? 'Connect a provider…' : isSignedIn ? 'Sign in to another account' : 'Sign in',
            note: signsInHere(row.id) ? undefined : note,
            // The same call serves all three labels; which one is shown depends on where the agent
            // signs in and whether an account is listed.
            run: () => void harnesses.signIn(row.id, run),
          },
        ]
      : []),
    ...(row.status === 'available' && signsInHere(row.id) && !isOwn
      ? [
          {
            label: 'Sign in to another account in a terminal',
            note,
            run: () => void harnesses.signInByTerminal(row.id, run),
          },
        ]
      : []),
    ...(other
      ? [{ label: other.label, note, run: () => void harnesses.signIn(row.id, run, { mode: other.mode }) }]
      : []),
    ...(hasCatalog ? [{ label: 'What it offers…', run: () => setShowsCatalog(true) }] : []),
    ...(row.id === OPENCODE_HARNESS_ID && row.status === 'available'
      ? [{ label: 'Hide providers…', run: () => setShowsHidden(true) }]
      : []),
    ...restart,
    // The row's own button asks for a sign-in first, which an added provider does not need.
    ...(isOutdated && !isUpdating ? [{ label: 'Update now', run: () => void harnesses.update(row.id, run) }] : []),
    ...(row.resolvedPath && !isOwn
      ? [
          {
            label: 'Update whenever the app starts',
            checked: keptCurrent,
            // Sends the opposite of the value on view; the tick changes once the `keptCurrent`
            // store does.
            run: () => void harnesses.keepCurrent(row.id, !keptCurrent),
          },
          {
            label: 'Uninstall…',
            apart: true,
            // Only puts the question; nothing is uninstalled until its own `run` is called.
            run: () =>
              asked.set({
                title: `Uninstall ${row.name}?`,
                text: 'Its threads stay and can go on with another agent.',
                confirm: 'Uninstall',
                run: () => void harnesses.uninstall(row.id, run),
              }),
          },
        ]
      : []),
  ];
  return (
    <>
      {entries.length > 0 ? <More name={row.name} entries={entries} /> : <span className="no-more" />}
      {showsHidden && <HiddenProvidersDialog harnessId={row.id} onClose={() => setShowsHidden(false)} />}
      {showsCatalog && <OpenCodeCatalogDialog onClose={() => setShowsCatalog(false)} />}
    </>
  );
}

/**
 * One line in the list of accounts: its name, provider and plan, its limits and its menu. An
 * expired sign-in takes the place of both limit columns.
 */
function Account({ account, isOnly }: { account: HarnessAccount; isOnly: boolean }) {
  const workspace = useWorkspace();
  const { harnesses, terminals, asked, quotas } = workspace;
  // True from the second entry on; a registry that is not loaded counts as empty.
  const hasVantles = useSelected(vantlesOf(workspace).registry, (registry) => (registry?.vantles.length ?? 0) > 1);
  // The selector ignores its argument because `isForNewThreads` reads the same list itself.
  // Selecting from the list is what makes the answer follow its changes.
  const isDefault = useSelected(harnesses.accounts.list, () => harnesses.accounts.isForNewThreads(account));
  const quota = useSelected(quotas.known, (known) => known.get(quotaKey({ ...account, accountId: account.id })));
  // One time for the "Used up" mark and both columns, so that they judge the windows alike.
  const now = useNow(60_000);
  // Splits the windows in two, first those that are not long, then the long ones. Without a quota
  // both are undefined and fall back to empty lists.
  const [short = [], long = []] = [false, true].map((wanted) =>
    quota?.rateLimits.filter((window) => isLong(window) === wanted),
  );
  // A share of 1 or more in any general window marks the account, while 0.99 does not. Windows for
  // one model are left out, as the other models can still be used, and an unknown share counts as
  // 0.
  const isUsedUp = quota?.rateLimits.some((window) => !window.model && (usedShare(window, now) ?? 0) >= 1);
  const [renaming, setRenaming] = useState(false);
  // A hidden account can only be offered again. The default one cannot be hidden here, nor can the
  // only one, so these entries never take away the last account on offer.
  const entries: MenuEntry[] = [
    ...(account.hidden
      ? [{ label: 'Offer it again', run: () => void harnesses.accounts.setHidden(account, false) }]
      : isOnly || isDefault
        ? []
        : [
            { label: 'Use for new threads', run: () => void harnesses.accounts.makeDefault(account) },
            { label: 'Offer it no longer', run: () => void harnesses.accounts.setHidden(account, true) },
          ]),
    { label: 'Rename…', run: () => setRenaming(true) },
    {
      label: 'Sign in again',
      // The id says that this account is meant. `HarnessAccounts.signIn` keeps a sign-in as a new
      // account only if the id it gets back differs from the one passed.
      run: () => void harnesses.signIn(account.harnessId, terminals.run.bind(terminals), { accountId: account.id }),
    },
    {
      label: 'Sign out…',
      apart: true,
      // The running work is looked up before the question is put, since its text names how many
      // agents will stop. Parts that do not apply are an empty string or false, and are filtered
      // out before joining.
      run: () =>
        void workUnder(workspace, account).then((ending) =>
          asked.set({
            title: `Sign out of ${account.label}?`,
            confirm: 'Sign out',
            run: () => void harnesses.signOut(account),
            text: [
              ending,
              account.containerKind !== 'managed'
                ? 'You are signed out in your terminal, too.'
                : harnesses.accounts.of(account.harnessId, account.providerId).some(({ id }) => id !== account.id)
                  ? 'Threads that use this account go on with another one.'
                  : 'Threads that use this account need another one to go on.',
              hasVantles && `Where agents on your Vantles used it, a copy stays in ~/${VANTLE_ACCOUNTS_FOLDER}.`,
            ]
              .filter(Boolean)
              .join(' '),
          }),
        ),
    },
  ];
  // A credit balance is shown in the first limit column only if the quota has no rate limits at
  // all.
  return (
    <li>
      {isUsedUp && <Mark name="pause" label="Used up" />}
      <span className="who cut">
        <b>{account.label}</b>{' '}
        {account.hidden ? (
          <span className="fact">not offered</span>
        ) : (
          isDefault && !isOnly && <span className="fact">default</span>
        )}
      </span>
      <span className="fact cut">{[account.providerName, quota?.credits?.planType].filter(Boolean).join(', ')}</span>
      {quota?.reauthenticationRequired ? (
        <span className="expired fact">The sign-in has expired</span>
      ) : (
        <>
          <Limits name={SHORT} windows={short} now={now}>
            {!quota?.rateLimits.length && quota?.credits?.balance !== undefined && (
              <span className="limit">
                <b>{money(quota.credits.balance)}</b>
                <span className="fact">left</span>
              </span>
            )}
          </Limits>
          <Limits name={LONG} windows={long} now={now} />
        </>
      )}
      <More name={account.label} entries={entries} />
      {renaming && <RenameAccount account={account} onClose={() => setRenaming(false)} />}
    </li>
  );
}

/** Agents with an account of the app's own stop as it goes; others keep the sign-in that they began with. */
async function workUnder({ api, threads }: Workspace, { id, containerKind }: HarnessAccount): Promise<string> {
  // Signing out of an account that is not the app's own stops nothing, so the work is not even
  // asked for.
  if (containerKind !== 'managed') return '';
  // A failed lookup counts as no work, so the person can still sign out, only without the warning.
  const work = await api.invoke('app:listWork').catch(() => []);
  // Work is matched by the account of its thread's session. A turn without a thread id, or whose
  // thread is not known, is not counted.
  const stopping = work.filter(
    (each) => isTurn(each) && threads.all.get().get(each.threadId ?? '')?.sessionAccountId === id,
  );
  return stopping.length > 0 ? `${count(stopping.length, 'agent')} at work with it will stop.` : '';
}

/** A limit for one model alone names it. */
function Limits({
  name,
  windows,
  now,
  children,
}: {
  name: string;
  windows: readonly RateLimitWindow[];
  now: number;
  children?: ReactNode;
}) {
  // Spans other than the two that the columns stand for are marked to be named, as the head would
  // not explain them.
  return (
    <span className="limits-of" data-name={name}>
      {windows.map((window) => (
        <Limit key={window.id} window={window} now={now} isNamed={!USUAL.has(spanOf(window))} />
      ))}
      {children}
    </span>
  );
}

function RenameAccount({ account, onClose }: { account: HarnessAccount; onClose: () => void }) {
  const { harnesses } = useWorkspace();
  // Begins with the present label and is a copy from then on, so a refresh of the accounts does
  // not overwrite what is being typed.
  const [label, setLabel] = useState(account.label);
  return (
    <FormDialog
      title="Rename the account"
      confirm="Rename"
      ready={label.trim() !== ''}
      onSubmit={() => harnesses.accounts.rename(account, label.trim())}
      onClose={onClose}
    >
      <TextLine label="Name" autoFocus maxLength={80} value={label} onChange={setLabel} />
    </FormDialog>
  );
}

/**
 * The row tells the agent's status, while its command and whether it is switched on come from the
 * added settings, matched by id.
 */
function AddedAgentMenu({ row }: { row: HarnessDetectionRow }) {
  const { harnesses, asked, notices } = useWorkspace();
  const agent = useStore(harnesses.added.settings).agents.find((each) => each.id === row.id);
  const keptCurrent = useSelected(harnesses.keptCurrent, (kept) => kept[row.id] === true);
  const restart = useRestart(row);
  const [open, setOpen] = useState<'change' | 'sign-in' | null>(null);
  // Holds until the settings are loaded, and once the agent is removed. It must stay below the
  // hooks, whose order may not change between renders.
  if (!agent) return <span className="no-more" />;
  const entries: MenuEntry[] = [
    { label: 'Change…', run: () => setOpen('change') },
    ...(row.status === 'available' ? [{ label: 'Sign in…', run: () => setOpen('sign-in') }] : []),
    ...restart,
    ...(agent.updateCommand
      ? [
          {
            label: 'Update whenever the app starts',
            checked: keptCurrent,
            run: () => void harnesses.keepCurrent(agent.id, !keptCurrent),
          },
        ]
      : []),
    {
      label: agent.enabled ? 'Switch off' : 'Switch on',
      // Sends the agent back with `enabled` turned round, then looks for it again so that its row
      // fits the new setting. If saving fails, `save` rejects, the check is skipped and the
      // failure goes to `notices.attempt`.
      run: () =>
        void notices.attempt(async () => {
          const { id, name, command, enabled } = agent;
          await harnesses.added.save({ id, name, command, enabled: !enabled });
          await harnesses.check(id);
        }),
    },
    {
      label: 'Remove…',
      apart: true,
      run: () =>
        asked.set({
          title: `Remove ${agent.name}?`,
          text: 'Its threads stay and can go on with another agent. The program itself is not touched.',
          confirm: 'Remove',
          // `remove` answers a boolean that is not looked at here, so the rows are loaded again
          // even when it is false.
          run: () => void harnesses.added.remove(agent.id).then(() => harnesses.reload()),
        }),
    },
  ];
  return (
    <>
      <More name={agent.name} entries={entries} />
      {open === 'change' && <AddedAgentDialog agent={agent} onClose={() => setOpen(null)} />}
      {open === 'sign-in' && <AgentSignIn agent={agent} onClose={() => setOpen(null)} />}
    </>
  );
}

/** For an agent that hangs, or still runs what was on the disk before. */
function useRestart(row: HarnessDetectionRow): MenuEntry[] {
  const { harnesses, asked } = useWorkspace();
  // An empty list rather than nothing, because both menus spread the result into their entries.
  // `useWorkspace` is called before it, so that the hook runs on every render.
  if (row.status !== 'available') return [];
  return [
    {
      label: 'Restart…',
      run: () =>
        asked.set({
          title: `Restart ${row.name}?`,
          text: 'Turns that it is working on may be cut off.',
          confirm: 'Restart',
          run: () => void harnesses.restart(row),
        }),
    },
  ];
}

/**
 * The button is an icon alone, so its label names the agent or account that it belongs to.
 */
function More({ name, entries }: { name: string; entries: readonly MenuEntry[] }) {
  return <Menu trigger={<IconButton label={`More for ${name}`} icon={Ellipsis} />} entries={entries} />;
}
