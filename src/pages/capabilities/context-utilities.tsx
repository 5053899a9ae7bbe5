/*
 * Shows which servers and skills a thread can use, and why one of them is missing. The list is
 * asked for with a key made of the thread's status and the registry's `updatedAt` times, and
 * `lookOf` joins its entries with the current registry and grants to choose their marks and words.
 * Servers that the harness has but doesn't load here are split off into a group with one fixed
 * look. A click on a line opens that utility in the settings.
 */
import './capabilities.css';
import { Plus } from 'lucide-react';
import type { CapabilityEntry } from '../../lib/types/tools/capability.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Mark, type MarkName } from '../ui/mark.tsx';
import { FailedAnswer, WorkingLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { utilitiesOf } from '../utilities/utilities.ts';
import { utilityName } from '../utilities/utility-names.ts';

/**
 * How one entry is drawn: `label` names the mark, while `fact` is the short text at the end of the
 * line.
 */
interface Look {
  mark: MarkName;
  label: string;
  fact: string;
}

/** The servers and skills that the thread's next turn has, and those of its harness that it doesn't. */
export function ContextUtilities({ thread }: { thread: Thread }) {
  const workspace = useWorkspace();
  const { api, navigation } = workspace;
  const utilities = utilitiesOf(workspace);
  const registry = useStore(utilities.list);
  const grants = useStore(utilities.grants);
  const { id, projectId, settings, status } = thread;
  // A turn may have written a skill.
  const answer = useAnswer(
    `${id} ${settings?.harnessId}`,
    () => api.invoke('capabilities:listContext', projectId, id, settings?.harnessId),
    `${status} ${registry?.value?.map(({ updatedAt }) => updatedAt).join()}`,
  );
  // The defaults let everything below run with empty lists while there is no answer, or a failed
  // one.
  const { harnessName = '', loadsOwnServers, mcp = [], skill = [] } = answer?.value ?? {};
  // Every server stays in exactly one of the two lists. With `loadsOwnServers` false, two servers
  // of origin `harness` and one of another origin give two in `notLoaded` and one in `loaded`;
  // with it true, all three are loaded.
  const notLoaded = loadsOwnServers ? [] : mcp.filter(({ origin }) => origin === 'harness');
  const loaded = mcp.filter((entry) => !notLoaded.includes(entry));

  const lookOf = ({ source, kind, enabled, origin }: CapabilityEntry): Look => {
    // The order of these checks matters, as the first that fits wins. Being disabled comes before
    // everything else, and a disabled skill from outside the registry gets its own words, because
    // there it is the harness that doesn't read it.
    if (!enabled && kind === 'skill' && source.kind !== 'registry')
      return { mark: 'stop', label: 'Not loaded', fact: `Not read by ${harnessName}` };
    if (!enabled) return { mark: 'stop', label: 'Switched off', fact: 'Off' };
    if (source.kind !== 'registry')
      return { mark: 'done', label: 'Loaded', fact: origin === 'global' ? 'Shared' : harnessName };
    const grant = grants.get(source.utilityId);
    // Comes before the activation, so that a utility offered in every turn still shows that it
    // waits for authorization. Without a grant, or with one that isn't required, the activation
    // decides.
    if (grant?.required && grant.state !== 'connected')
      return { mark: 'fail', label: 'Not authorized', fact: 'Authorize' };
    // While the registry's list hasn't come, or when it lacks this utility, the result is "On
    // demand".
    return registry?.value?.find((each) => each.id === source.utilityId)?.activation === 'always'
      ? { mark: 'done', label: 'Offered in every turn', fact: 'Always' }
      : { mark: 'todo', label: 'Loaded when the agent looks for it', fact: 'On demand' };
  };
  // Registry entries are opened by their `utilityId`, others by the entry's own id. The mark
  // `stop` also dims the line through the class `past`.
  const line = (entry: CapabilityEntry, { mark, label, fact }: Look) => (
    <button
      key={entry.id}
      type="button"
      className={mark === 'stop' ? 'item past' : 'item'}
      title={entry.description ?? entry.detail}
      onClick={() =>
        navigation.openSettings('utilities', entry.source.kind === 'registry' ? entry.source.utilityId : entry.id)
      }
    >
      <Mark name={mark} label={label} />
      <span className="name">
        {entry.source.kind === 'registry' ? utilityName(entry.source.utilityId, entry.name) : entry.name}
      </span>
      <span className="fact">{fact}</span>
    </button>
  );
  // An empty group gives `false`, for which React draws nothing, heading included. The look is
  // passed in because `lookOf` knows nothing of `notLoaded` and would call an enabled server there
  // loaded.
  const group = (name: string, entries: readonly CapabilityEntry[], look: (entry: CapabilityEntry) => Look) =>
    entries.length > 0 && (
      <>
        <div className="label">
          <h2>{name}</h2>
          <span className="fact">{entries.length}</span>
        </div>
        {entries.map((entry) => line(entry, look(entry)))}
      </>
    );
  return (
    <section className="context-utilities" aria-label="Utilities">
      {mcp.length + skill.length === 0 && (
        <div className="label">
          <h2>Utilities</h2>
          {answer?.value && <span className="fact">0</span>}
          <span className="push" />
          <button
            type="button"
            className="quiet small"
            onClick={() => navigation.openSettings('utilities', 'Add a utility')}
          >
            <Plus className="i" />
            Add
          </button>
        </div>
      )}
      {!answer && <WorkingLine>Looking for servers and skills</WorkingLine>}
      {answer?.failure !== undefined && <FailedAnswer of={answer} />}
      {answer?.value && mcp.length + skill.length === 0 && (
        <p>Nothing yet. The tools and skills that this thread’s agent can use stand here.</p>
      )}
      {group('MCP servers', loaded, lookOf)}
      {group('Not loaded here', notLoaded, () => ({ mark: 'stop', label: 'Not loaded', fact: harnessName }))}
      {notLoaded.length > 0 && (
        <p>In this app {harnessName} gets only the servers of Utilities. Add one there to use it in a turn.</p>
      )}
      {group('Skills', skill, lookOf)}
    </section>
  );
}
