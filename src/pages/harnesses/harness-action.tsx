/*
 * Chooses the one step to offer in an agent's row. The checks run from the most pressing down and
 * the first that holds wins: an update under way, installing, getting it from its page, trying
 * again after an error, signing in, then updating. If none holds, a plain remark takes the place
 * of the button. `Step` draws the fact and the button; the work itself is done by `harnesses`.
 */
import type { HarnessDetectionRow } from '../../lib/types/harness.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { useAnswer } from '../ui/use-answer.ts';
import { harnessFacts, signsInHere } from './harness-facts.ts';
import { useLacksProvider } from './use-lacks-provider.ts';

/** The next step with an agent, and why it is due. */
export function HarnessAction({ row, isSignedIn }: { row: HarnessDetectionRow; isSignedIn: boolean }) {
  const { api, harnesses, terminals } = useWorkspace();
  const update = useSelected(harnesses.updates, (updates) =>
    updates.find((each) => each.harnessId === row.id && each.state === 'update_available'),
  );
  // Holds a function while an update runs, which then serves as the click handler of "Watch".
  const watch = useSelected(harnesses.updating, (all) => all[row.id]);
  const isKeptCurrent = useSelected(harnesses.keptCurrent, (kept) => kept[row.id] === true);
  const readsRules = useSelected(harnesses.behaviors, (behaviors) => behaviors[row.id]?.loadsAgentsMd === true);
  const lacksProvider = useLacksProvider(row);
  // Bound because it is handed on as a bare function and would lose `terminals` as its `this`.
  const run = terminals.run.bind(terminals);
  // Some makers offer no way to install their agent from here, or none at all.
  const info = useAnswer(
    row.id,
    async () => (row.status === 'not_found' ? api.invoke('harnessInstall:getInfo', row.id) : null),
    row.status,
  );
  const install = info?.value;
  // A failed answer counts only for a missing agent with the `native` transport; another one keeps
  // its usual remark.
  const hasNoInstaller = row.status === 'not_found' && row.transport === 'native' && info?.failure !== undefined;
  const remark = hasNoInstaller ? 'No installer is known' : harnessFacts(row, api.windowInfo.home).remark;
  if (watch) return <Step fact="It is being updated" label="Watch" name={row.name} onClick={watch} />;
  if (row.status === 'not_found' && install?.methods.length)
    return <Step fact={remark} label="Install" name={row.name} onClick={() => void harnesses.install(row.id, run)} />;
  // Reached when the install methods are an empty list, so the maker's page is what is left to
  // offer.
  if (row.status === 'not_found' && install)
    return (
      <Step
        fact={remark}
        label="Get it"
        name={row.name}
        onClick={() => void window.open(install.pageUrl, '_blank', 'noreferrer')}
      />
    );
  if (row.status === 'error')
    return <Step fact={remark} label="Try again" name={row.name} onClick={() => void harnesses.check(row.id)} />;
  // Stands before the update, so an agent without a provider asks for that first even if a new
  // version is out.
  if (lacksProvider && !isSignedIn) {
    const [fact, label] = signsInHere(row.id)
      ? ['No provider is connected', 'Connect']
      : ['Nobody is signed in', 'Sign in'];
    return <Step fact={fact} label={label} name={row.name} onClick={() => void harnesses.signIn(row.id, run)} />;
  }
  if (update)
    return (
      <Step
        fact={update.latestVersion ? `${update.latestVersion} is out` : 'A new version is out'}
        label="Update"
        name={row.name}
        onClick={() => void harnesses.update(row.id, run)}
      />
    );
  // Names the accounts that detection found, if none are listed under the agent. One without an
  // `active` flag counts as active.
  const signedInTo = isSignedIn
    ? []
    : (row.signIn?.accounts.filter(({ active }) => active !== false).map(({ label }) => label) ?? []);
  return (
    <>
      <span className="fact cut">
        {remark || signedInTo.join(', ') || (isKeptCurrent ? 'Updates by itself' : readsRules ? 'Reads AGENTS.md' : '')}
      </span>
      <span />
    </>
  );
}

/**
 * The label alone repeats from row to row, so the accessible name adds the agent's, as in "Update:
 * Codex".
 */
function Step({ fact, label, name, onClick }: { fact: string; label: string; name: string; onClick: () => void }) {
  return (
    <>
      <span className="fact cut" title={fact}>
        {fact}
      </span>
      <button type="button" className="plain" aria-label={`${label}: ${name}`} onClick={onClick}>
        {label}
      </button>
    </>
  );
}
