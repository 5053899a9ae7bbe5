/*
 * Shows memory under three tabs and picks the one to open from the subject. The subject goes on to
 * the body of the tab as well, so that the id of an entry gets there too.
 */
import './memory.css';
import { useState, type FC } from 'react';
import type { SubjectProps } from '../feature.ts';
import { InHead } from '../ui/patterns/frame.tsx';
import { Tabs } from '../ui/tabs.tsx';
import { EntriesTab } from './entries-tab.tsx';
import { FilesTab } from './files-tab.tsx';
import { LearningTab } from './learning-tab.tsx';

const TABS: readonly { id: string; name: string; Body: FC<SubjectProps> }[] = [
  { id: 'entries', name: 'Remembered', Body: EntriesTab },
  { id: 'files', name: 'As text', Body: FilesTab },
  { id: 'learning', name: 'Learning', Body: LearningTab },
];
/** Opened at a tab, or at the id of an entry or a proposal. */
export function MemoryPage({ subject }: SubjectProps) {
  // The key starts the state afresh for another subject; without it the tab opened first would
  // stay.
  return <OpenedAt key={subject} subject={subject} />;
}

function OpenedAt({ subject = '' }: SubjectProps) {
  const [openId, open] = useState(subject.toLowerCase());
  // A subject that is no tab, such as the id of an entry, opens the first one.
  const { id, Body } = TABS.find((tab) => tab.id === openId) ?? TABS[0]!;
  return (
    <>
      <InHead tabs={<Tabs label="Memory" tabs={TABS} value={id} onChange={open} />} />
      <Body subject={subject} />
    </>
  );
}
