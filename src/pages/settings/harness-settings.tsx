/*
 * Lists the agents found on this machine with their accounts, and offers what can be done with
 * each. `HarnessSettings` reads rows and accounts from the `harnesses` stores and gives each
 * `Harness` its own share; rows with the "acp" transport get the menu for added agents, the others
 * the menu for signing in and uninstalling. Actions go to `harnesses`, and the lists change here
 * when its stores do. Steps that take something away first put a question into `asked`, whose
 * `run` does the work once confirmed, while renaming, changing and signing in to an added agent
 * open dialogs held in local state.
 */
import { Ellipsis } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { HarnessAccount, HarnessDetectionRow } from '../../lib/types/harness.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { Mark } from '../ui/mark.tsx';
import { Menu, type MenuEntry } from '../ui/menu.tsx';
import { WorkingLine } from '../ui/state-line.tsx';
import { AddedAgentDialog, AgentSignIn } from './added-agent.tsx';
import { HarnessAction } from './harness-action.tsx';
import { harnessFacts } from './harness-facts.ts';

export function HarnessSettings() {
  const { harnesses } = useWorkspace();
  const rows = useStore(harnesses.rows);
  const accounts = useStore(harnesses.accounts.list);
  // Details are requested once the list is mounted, separately from `rows`, which may be filled
  // already. Without rows a waiting line is shown, which is different from an empty array: that
  // draws the headings and no agents.
  useEffect(() => { void harnesses.loadDetails(); }, [harnesses]);
  if (!rows) return <WorkingLine>Looking for agents</WorkingLine>;
  return (
    <>
      <div className="heads"><span>Account</span><span>Provider</span></div>
      {rows.map(row => <Harness key={row.id} row={row} accounts={accounts.filter(account => account.harnessId === row.id && !account.hidden)} />)}
    </>
  );
}

/**
 * `accounts` holds only this agent's accounts that are not hidden, so an agent whose accounts are
 * all hidden counts as not signed in, both for the action button and for the menu.
 */
function Harness({ row, accounts }: { row: HarnessDetectionRow; accounts: readonly HarnessAccount[] }) {
  const facts = harnessFacts(row);
  const isAdded = row.transport === 'acp';
  return (
    <section className="harness" aria-label={row.name}>
      <header>
        <Mark name={facts.mark} label={facts.state} /><h3 className="cut">{row.name}</h3>
        <span className="version cut">{isAdded ? 'ACP' : facts.version}</span><code className="cut" title={row.resolvedPath}>{facts.path}</code>
        <span className="do"><HarnessAction row={row} isSignedIn={accounts.length > 0} /></span>
        {isAdded ? <AddedAgentMenu row={row} /> : <HarnessMenu row={row} isSignedIn={accounts.length > 0} />}
      </header>
      {accounts.length > 0 && <ul>{accounts.map(account => <Account key={account.id} account={account} isOnly={accounts.length === 1} />)}</ul>}
    </section>
  );
}

/**
 * Both entries depend on the row. An available agent with a path that is not bundled gets sign-in
 * and uninstall; an available bundled one gets sign-in alone; one that is neither available nor
 * has a path gets no entries, and an empty span takes the place of the button.
 */
function HarnessMenu({ row, isSignedIn }: { row: HarnessDetectionRow; isSignedIn: boolean }) {
  const { harnesses, terminals, asked } = useWorkspace();
  // Bound because `signIn` and `uninstall` receive it as a bare function, and a method passed that
  // way would lose its `this`.
  const run = terminals.run.bind(terminals);
  // A bundled agent is never offered for uninstalling, even when it has a resolved path.
  const isOwn = row.executionTarget?.kind === 'bundled';
  const entries: MenuEntry[] = [
    ...(row.status === 'available' ? [{ label: isSignedIn ? 'Sign in to another account' : 'Sign in', run: () => void harnesses.signIn(row.id, run) }] : []),
    ...(row.resolvedPath && !isOwn ? [{
      label: 'Uninstall…', apart: true,
      run: () => asked.set({ title: `Uninstall ${row.name}?`, text: 'Its threads stay and can go on with another agent.', confirm: 'Uninstall', run: () => void harnesses.uninstall(row.id, run) }),
    }] : []),
  ];
  return entries.length > 0 ? <More name={row.name} entries={entries} /> : <span className="no-more" />;
}

function Account({ account, isOnly }: { account: HarnessAccount; isOnly: boolean }) {
  const { harnesses, terminals, asked } = useWorkspace();
  const [renaming, setRenaming] = useState(false);
  // With a single account there is nothing to choose between, so neither "Use for new threads" nor
  // the "default" mark appears. With two, the default one carries the mark and the other one the
  // entry. The sign-out question depends on `containerKind`: only a "managed" account leaves the
  // sign-in of the person's terminal alone.
  const entries: MenuEntry[] = [
    ...(isOnly || account.isDefault ? [] : [{ label: 'Use for new threads', run: () => void harnesses.accounts.makeDefault(account) }]),
    { label: 'Rename…', run: () => setRenaming(true) },
    { label: 'Sign in again', run: () => void harnesses.signIn(account.harnessId, terminals.run.bind(terminals), account.id) },
    { label: 'Sign out…', apart: true, run: () => asked.set({
      title: `Sign out of ${account.label}?`, confirm: 'Sign out', run: () => void harnesses.accounts.signOut(account),
      text: account.containerKind === 'managed' ? 'Threads that use this account go on with another one.' : 'You are signed out in your terminal, too.',
    }) },
  ];
  return (
    <li>
      <span className="who cut"><b>{account.label}</b>{account.isDefault && !isOnly && <span className="fact">default</span>}</span>
      <span className="cut">{account.providerName}</span>
      <More name={account.label} entries={entries} />
      {renaming && <RenameAccount account={account} onClose={() => setRenaming(false)} />}
    </li>
  );
}

function RenameAccount({ account, onClose }: { account: HarnessAccount; onClose: () => void }) {
  const { harnesses } = useWorkspace();
  // A draft that starts from the present label. It is mounted only while the dialog is open, so
  // reopening starts afresh. A label of spaces keeps the dialog from being ready, and outer spaces
  // are trimmed before saving.
  const [label, setLabel] = useState(account.label);
  return (
    <FormDialog title="Rename the account" confirm="Rename" ready={label.trim() !== ''} onSubmit={() => harnesses.accounts.rename(account, label.trim())} onClose={onClose}>
      <label className="line">Name<input className="field" autoFocus maxLength={80} value={label} onChange={event => setLabel(event.target.value)} /></label>
    </FormDialog>
  );
}

function AddedAgentMenu({ row }: { row: HarnessDetectionRow }) {
  const { harnesses, asked } = useWorkspace();
  // The row comes from detection, the agent from the saved settings, and the two are joined by id.
  // A row without a saved agent gets the empty span, since there is nothing to change or remove.
  const agent = useStore(harnesses.added.settings).agents.find(each => each.id === row.id);
  // One state for both dialogs, so at most one of them is open.
  const [open, setOpen] = useState<'change' | 'sign-in' | null>(null);
  if (!agent) return <span className="no-more" />;
  // Switching sends the agent's id, name and command along with the reversed `enabled`. The
  // follow-up waits for the write: `check` looks at this agent after a save, `reload` at the whole
  // list after a removal. If the write rejects, the follow-up does not run.
  const entries: MenuEntry[] = [
    { label: 'Change…', run: () => setOpen('change') },
    ...(row.status === 'available' ? [{ label: 'Sign in…', run: () => setOpen('sign-in') }] : []),
    { label: agent.enabled ? 'Switch off' : 'Switch on', run: () => void harnesses.added.save({ id: agent.id, name: agent.name, command: agent.command, enabled: !agent.enabled }).then(() => harnesses.check(agent.id)) },
    { label: 'Remove…', apart: true, run: () => asked.set({
      title: `Remove ${agent.name}?`, text: 'Its threads stay and can go on with another agent. The program itself is not touched.', confirm: 'Remove',
      run: () => void harnesses.added.remove(agent.id).then(() => harnesses.reload()),
    }) },
  ];
  return (
    <>
      <More name={agent.name} entries={entries} />
      {open === 'change' && <AddedAgentDialog agent={agent} onClose={() => setOpen(null)} />}
      {open === 'sign-in' && <AgentSignIn agent={agent} onClose={() => setOpen(null)} />}
    </>
  );
}

function More({ name, entries }: { name: string; entries: readonly MenuEntry[] }) {
  return <Menu trigger={<button type="button" className="icon" aria-label={`More for ${name}`}><Ellipsis className="i" /></button>} entries={entries} />;
}
