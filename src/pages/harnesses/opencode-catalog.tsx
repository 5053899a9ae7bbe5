import { Dialog } from '@base-ui/react/dialog';
import { useState } from 'react';
import type { OpenCodeCatalog } from '../../lib/types/providers/opencode-catalog.ts';
import { useWorkspace } from '../state/workspace.ts';
import { tokens } from '../ui/amounts.ts';
import { StateLine, WorkingLine } from '../ui/state-line.tsx';
import { Tabs } from '../ui/tabs.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import './opencode-catalog.css';

type Kind = 'providers' | 'models' | 'agents';

interface Row {
  id: string;
  name: string;
  facts: (string | false | undefined)[];
}

const NAMES: Record<Kind, string> = { providers: 'Providers', models: 'Models', agents: 'Agents' };
const KINDS = ['providers', 'models', 'agents'] as const;
const ROLES = { primary: 'leads a thread', subagent: 'sub-agent', all: 'leads or helps' };

/** What the second generation of OpenCode says that it offers. */
export function OpenCodeCatalogDialog({ onClose }: { onClose: () => void }) {
  const { api } = useWorkspace();
  const [reads, setReads] = useState(0);
  const answer = useAnswer(`${reads}`, () => api.invoke('opencode:discoverCatalog', reads > 0));
  return (
    <Dialog.Root open onOpenChange={(open) => open || onClose()}>
      <Dialog.Portal>
        <Dialog.Backdrop className="backdrop" />
        <Dialog.Popup className="dialog opencode-catalog">
          <Dialog.Title>What OpenCode offers</Dialog.Title>
          <div className="offers">
            {!answer ? (
              <WorkingLine>Asking OpenCode</WorkingLine>
            ) : answer.value?.ok ? (
              <Offers catalog={answer.value.catalog} />
            ) : (
              <StateLine mark="fail">{answer.value?.detail ?? answer.failure}</StateLine>
            )}
          </div>
          <div className="answers">
            <Dialog.Close className="primary">Close</Dialog.Close>
            <button type="button" className="plain" disabled={!answer} onClick={() => setReads(reads + 1)}>
              Ask again
            </button>
          </div>
        </Dialog.Popup>
      </Dialog.Portal>
    </Dialog.Root>
  );
}

function Offers({ catalog }: { catalog: OpenCodeCatalog }) {
  const [kind, setKind] = useState<Kind>('models');
  const all = rowsOf(catalog);
  const tabs = KINDS.map((id) => ({ id, name: NAMES[id], fact: all[id].length }));
  return (
    <>
      <Tabs label="Catalog" tabs={tabs} value={kind} onChange={setKind} />
      {all[kind].length === 0 ? (
        <StateLine mark="todo">None yet. Sign in to a provider, or add one under Providers.</StateLine>
      ) : (
        <ul aria-label={NAMES[kind]} tabIndex={0}>
          {all[kind].map(({ id, name, facts }) => {
            const about = facts.filter(Boolean).join(', ');
            return (
              <li key={id}>
                <b className="cut" title={id}>
                  {name}
                </b>
                <span className="fact cut" title={about}>
                  {about}
                </span>
              </li>
            );
          })}
        </ul>
      )}
    </>
  );
}

function rowsOf({ providers, models, agents }: OpenCodeCatalog): Record<Kind, Row[]> {
  return {
    providers: providers.map(({ id, name, activation }) => {
      const count = models.filter(({ providerId }) => providerId === id).length;
      return {
        id,
        name,
        facts: [count === 1 ? '1 model' : `${count} models`, activation === 'disabled' && 'switched off'],
      };
    }),
    models: models.map((model) => ({
      id: `${model.providerId}/${model.id}`,
      name: model.name,
      facts: [
        providers.find(({ id }) => id === model.providerId)?.name ?? model.providerId,
        model.contextLimit > 0 && `${tokens(model.contextLimit)} of context`,
        model.tools && 'uses tools',
        model.inputs.includes('image') && 'sees images',
        model.status !== 'active' && model.status,
        !model.enabled && 'switched off',
      ],
    })),
    agents: agents
      .filter(({ hidden }) => !hidden)
      .map(({ id, name, mode, description }) => ({
        id,
        name,
        facts: [[ROLES[mode], description].filter(Boolean).join(': ')],
      })),
  };
}
