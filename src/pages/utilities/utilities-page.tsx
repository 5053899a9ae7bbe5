/*
 * Draws the utilities page as a row of tabs with the body of the open one below. The subject it
 * was opened with serves two purposes: it picks the tab when it is a tab's id, and it is handed on
 * to the body, where it may name an installed item. The registry is loaded again when the page is
 * mounted.
 */
import './utilities.css';
import { useEffect, useState, type FC } from 'react';
import type { SubjectProps } from '../feature.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { InHead } from '../ui/patterns/frame.tsx';
import { later } from '../ui/later.tsx';
import { Tabs } from '../ui/tabs.tsx';
import { InstalledTab } from './installed-tab.tsx';
import { utilitiesOf } from './utilities.ts';

interface UtilitiesTab {
  id: string;
  name: string;
  /** Draws a pattern. */
  Body: FC<SubjectProps>;
  /** A figure behind the name, of the class `fact`. */
  Fact?: FC;
}

/**
 * Kept apart from the list because it is also the fallback for a subject that is no tab's id.
 */
const INSTALLED: UtilitiesTab = { id: 'installed', name: 'Installed', Body: InstalledTab, Fact: InstalledCount };

const TABS: readonly UtilitiesTab[] = [
  INSTALLED,
  {
    id: 'market',
    name: 'Skill market',
    Body: later(async () => (await import('../market/skill-market-tab.tsx')).SkillMarketTab),
  },
  { id: 'plugins', name: 'Plugins', Body: later(async () => (await import('../market/plugins-tab.tsx')).PluginsTab) },
  {
    id: 'computer-use',
    name: 'Computer use',
    Body: later(async () => (await import('../computer-use/computer-use-tab.tsx')).ComputerUseTab),
  },
  { id: 'tools', name: 'Tools', Body: later(async () => (await import('./tools-tab.tsx')).ToolsTab) },
];

/** Opened at a tab's id, or at the id or name of something installed. */
export function UtilitiesPage({ subject }: SubjectProps) {
  const utilities = utilitiesOf(useWorkspace());
  // Another instance may have changed them.
  useEffect(() => void utilities.load(), [utilities]);
  // The key remounts the tabs for a new subject. Without it `openId` would keep its first value,
  // and a command for another tab would change nothing on an open page.
  return <OpenedAt key={subject} subject={subject} />;
}

function OpenedAt({ subject }: SubjectProps) {
  const [openId, open] = useState(subject);
  // 'market' finds its tab. A utility's name such as 'Docs' finds none, so the installed tab opens
  // and looks for 'Docs' itself.
  const { id, Body } = TABS.find((tab) => tab.id === openId) ?? INSTALLED;
  const tabs = TABS.map(({ id, name, Fact }) => ({ id, name, fact: Fact && <Fact /> }));
  return (
    <>
      <InHead tabs={<Tabs label="Utilities" tabs={tabs} value={id} onChange={open} />} />
      <Body subject={subject} />
    </>
  );
}

/**
 * Draws nothing until the list has been read, or if reading failed; an empty registry shows 0.
 */
function InstalledCount() {
  const installed = useStore(utilitiesOf(useWorkspace()).list)?.value;
  return installed && <span className="fact">{installed.length}</span>;
}
