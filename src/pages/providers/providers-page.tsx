/*
 * Shows added providers and local servers in one list, with the chosen one beside it. Providers
 * and agents are loaded on mount and read from their stores, so a change made in the detail comes
 * back through the list. The choice is kept as a key, and what is shown is looked up from it on
 * each render. The add dialog is shared: it opens empty from the buttons, or filled in from a
 * local server.
 */
import './providers.css';
import { Plus } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { BaseUrlProvider } from '../../lib/types/providers/base-url-provider.ts';
import { agentName } from '../harnesses/harness-facts.ts';
import { AddLocalServer } from '../local-ai/add-local-server.tsx';
import type { SubjectProps } from '../feature.ts';
import { LocalDetail } from '../local-ai/local-detail.tsx';
import { useLocalItems } from '../local-ai/local-items.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { List, type ListItem } from '../ui/patterns/list.tsx';
import { FailedLine, StateLine, WorkingLine } from '../ui/state-line.tsx';
import { AddProviderDialog } from './add-provider-dialog.tsx';
import { ProviderDetail } from './provider-detail.tsx';
import { providerKey, providersOf } from './providers.ts';

export function ProvidersPage({ subject }: SubjectProps) {
  const workspace = useWorkspace();
  const providers = providersOf(workspace);
  const answer = useStore(providers.list);
  const rows = useStore(workspace.harnesses.rows) ?? [];
  // The subject only sets the first choice; later ones are made here.
  const [chosenKey, choose] = useState(subject);
  // Undefined means closed. An empty object opens a blank dialog, and one with known fills in name
  // and address.
  const [adding, setAdding] = useState<{ known?: { name: string; address: string } }>();
  const local = useLocalItems();
  useEffect(() => {
    void providers.load();
    void workspace.harnesses.load();
  }, [providers, workspace]);

  // Empty both before the answer and when none is added; the lines further down tell the two apart
  // by answer.
  const all = answer?.value ?? [];
  const chosenLocal = local.find(({ id }) => id === chosenKey);
  // A local server with that key wins. Otherwise a key that matches nothing, as after a deletion,
  // falls to the first provider, so this is undefined beside no local choice only when the list is
  // empty.
  const chosen = chosenLocal ? undefined : (all.find((provider) => providerKey(provider) === chosenKey) ?? all[0]);
  const nameOf = (harnessId: string) => agentName(rows, harnessId);
  // One group for each agent, in the order in which agents first occur among the providers, so an
  // agent without any gets no heading.
  const groups = [...Map.groupBy(all, ({ harnessId }) => harnessId)].map(([harnessId, own]) => ({
    name: nameOf(harnessId),
    items: own.map(itemOf),
  }));
  return (
    <List
      label="Providers"
      search
      groups={[...groups, { name: 'On this computer', items: local, action: <AddLocalServer onAdded={choose} /> }]}
      chosen={chosenLocal?.id ?? (chosen && providerKey(chosen))}
      onChoose={choose}
      actions={
        <button type="button" className="quiet" onClick={() => setAdding({})}>
          <Plus className="i" />
          Add a provider
        </button>
      }
    >
      {!answer && !chosenLocal && <WorkingLine>Reading the providers</WorkingLine>}
      {answer?.failure !== undefined && (
        <FailedLine onRetry={() => void providers.load()}>
          The providers could not be read from providers.json, which is left as it is. {answer.failure}
        </FailedLine>
      )}
      {answer?.value && !chosen && !chosenLocal && (
        <StateLine
          mark="todo"
          action={
            <button type="button" className="plain" onClick={() => setAdding({})}>
              Add one
            </button>
          }
        >
          No provider is added yet. Known ones are connected at their agent, in Harnesses; any other by address and key.
        </StateLine>
      )}
      {chosen && <ProviderDetail key={providerKey(chosen)} provider={chosen} harnessName={nameOf(chosen.harnessId)} />}
      {chosenLocal && <LocalDetail key={chosenLocal.id} id={chosenLocal.id} onUse={(known) => setAdding({ known })} />}
      {adding && (
        <AddProviderDialog
          known={adding.known}
          harnesses={rows.filter((row) => row.supportsCustomProviders)}
          onAdded={(provider) => choose(providerKey(provider))}
          onClose={() => setAdding(undefined)}
        />
      )}
    </List>
  );
}

/**
 * The id has to come from providerKey, because the page finds the chosen provider by comparing
 * with that same key.
 */
function itemOf(provider: BaseUrlProvider): ListItem {
  const { name, enabled, models, baseURL } = provider;
  return {
    id: providerKey(provider),
    name,
    also: baseURL,
    ...(enabled
      ? { mark: 'done', markLabel: 'Switched on', fact: count(models.length, 'model') }
      : { mark: 'stop', markLabel: 'Switched off', fact: 'Off', tone: 'past' }),
  };
}
