/*
 * Shows the page of one assistant, found in the shared list by the id in the subject. Without a
 * match it says whether the list is still being read, has failed, or holds no such assistant. With
 * one, OpenAssistant works out the tabs from how far the assistant is set up, and draws the body
 * of the chosen tab.
 */
import './assistants.css';
import { useState, type FC } from 'react';
import { assistantIsOrvo, assistantKnowledgeComplete } from '../../lib/assistants/assistant.ts';
import type { Assistant } from '../../lib/types/assistant.ts';
import type { SubjectProps } from '../feature.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Frame, Page } from '../ui/patterns/frame.tsx';
import { FailedLine, StateLine, WorkingLine } from '../ui/state-line.tsx';
import { Tabs, type Tab } from '../ui/tabs.tsx';
import { assistantsOf } from './assistants.ts';
import { ConnectionsTab } from './connections-tab.tsx';
import { KnowledgeTab } from './knowledge-tab.tsx';
import { OverviewTab } from './overview-tab.tsx';
import { ReportsTab } from './reports-tab.tsx';
import { SetupTab } from './setup-tab.tsx';

type TabId = 'overview' | 'reports' | 'knowledge' | 'connections';

/**
 * Typed as a Record over TabId, so a new tab id does not compile until it has a body here.
 */
const BODIES: Record<TabId, FC<{ assistant: Assistant }>> = {
  overview: OverviewTab,
  reports: ReportsTab,
  knowledge: KnowledgeTab,
  connections: ConnectionsTab,
};

/** Opened at an assistant, and at one of its tabs: `id`, or `id knowledge`. */
export function AssistantPage({ subject = '' }: SubjectProps) {
  const assistants = assistantsOf(useWorkspace());
  const answer = useStore(assistants.list);
  // "kim knowledge" gives the id "kim" and the tab "knowledge"; "kim" alone leaves the tab
  // undefined, which ends at the overview.
  const [id, tab] = subject.split(' ');
  const assistant = answer?.value?.find((each) => each.id === id);
  // The key makes a new component for each subject. Without it, useState would keep the tab chosen
  // before and ignore the one that the new subject names.
  if (assistant) return <OpenAssistant key={subject} assistant={assistant} first={tab} />;
  return (
    <Page title="Assistant">
      <Frame>
        {!answer && <WorkingLine>Reading the assistant</WorkingLine>}
        {answer?.failure !== undefined && (
          <FailedLine onRetry={() => void assistants.load()}>{answer.failure}</FailedLine>
        )}
        {answer?.value && <StateLine mark="stop">This assistant is archived or deleted.</StateLine>}
      </Frame>
    </Page>
  );
}

function OpenAssistant({ assistant, first }: { assistant: Assistant; first: string | undefined }) {
  const isReady = assistantKnowledgeComplete(assistant);
  const isOrvo = assistantIsOrvo(assistant);
  const { length } = assistant.connections;
  // Decides the fact on the Connections tab: of three connections with one required it reads "1
  // missing", with none required it reads 3, and with no connections there is no fact.
  const missing = assistant.connections.filter(({ required }) => required).length;
  const tabs: Tab<TabId>[] = [
    { id: 'overview', name: 'Overview' },
    ...(isReady && !isOrvo ? [{ id: 'reports' as const, name: 'Reports' }] : []),
    ...(isReady ? [{ id: 'knowledge' as const, name: 'Knowledge' }] : []),
    {
      id: 'connections',
      name: 'Connections',
      ...(length > 0 && { fact: missing ? `${missing} missing` : length }),
    },
  ];
  const [chosen, choose] = useState(first);
  // The chosen name may belong to no tab at the moment, such as "knowledge" before the setup is
  // complete. The overview is shown then, but the choice is kept and takes effect once that tab
  // appears.
  const open = tabs.find(({ id }) => id === chosen)?.id ?? 'overview';
  const Body = open === 'overview' && !isReady ? SetupTab : BODIES[open];
  return (
    <Page title={assistant.name} tabs={<Tabs label={assistant.name} tabs={tabs} value={open} onChange={choose} />}>
      <Body assistant={assistant} />
    </Page>
  );
}
