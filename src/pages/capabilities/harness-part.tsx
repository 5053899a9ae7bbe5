/*
 * Gathers the servers, skills and unreadable configuration files of all harnesses into a list, and
 * gives the detail view for a chosen id. Everything comes from one `capabilities:listAll` answer;
 * the detail views call `onChanged` after an edit, which raises `version` and has the list asked
 * for anew. Ids tie the halves together: a broken file goes by its path, anything else by its
 * entry's id, and `detailOf` has to recognize both.
 */
import './capabilities.css';
import { useState } from 'react';
import type { CapabilityEntry } from '../../lib/types/tools/capability.ts';
import { agentName } from '../harnesses/harness-facts.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Detail } from '../ui/patterns/frame.tsx';
import type { ListItem } from '../ui/patterns/list.tsx';
import { FailedLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import type { InstalledPart } from '../utilities/installed-tab.tsx';
import { HarnessServer } from './harness-server.tsx';
import { HarnessSkill } from './harness-skill.tsx';

/**
 * Splits at both kinds of slash, so `C:\work\mcp.json` and `/work/mcp.json` both give `mcp.json`.
 */
const fileName = (path: string) => path.split(/[/\\]/).at(-1) ?? path;

const brokenItem = (path: string): ListItem => ({
  id: path,
  name: fileName(path),
  also: path,
  fact: 'Can’t be read',
  mark: 'fail',
  markLabel: 'Can’t be read',
  tone: 'ended',
});

/** What the harnesses keep by themselves; with a project, what its threads may get. */
export function useHarnessPart(projectId: string | undefined, choose: (id: string) => void): InstalledPart {
  const workspace = useWorkspace();
  const { api, projects } = workspace;
  const rows = useStore(workspace.harnesses.rows);
  const [version, setVersion] = useState(0);
  const {
    mcp = [],
    skill = [],
    brokenFiles = [],
  } = useAnswer('', () => api.invoke('capabilities:listAll'), version)?.value ?? {};
  // With a project, entries that belong to no project stay in beside its own; without one, nothing
  // is left out.
  const entries = [...mcp, ...skill].filter((entry) => !projectId || !entry.projectId || entry.projectId === projectId);
  const others = (useStore(projects.list) ?? []).filter(({ id }) => projectId && id !== projectId);
  // Leaves out files that lie in another project's folder. The slash after the path keeps a
  // project in `/work/app` from claiming `/work/app-two/mcp.json`. Without a `projectId`, `others`
  // is empty and all broken files stay.
  const broken = brokenFiles.filter((file) => !others.some(({ path }) => path && file.startsWith(`${path}/`)));
  const onChanged = () => setVersion((before) => before + 1);

  const ownerOf = ({ harnessId }: CapabilityEntry) => (harnessId ? agentName(rows, harnessId) : 'All agents');
  const projectOf = (entry: CapabilityEntry) => entry.projectId && projects.get(entry.projectId)?.name;
  // The project's name goes before the agent's; an entry without a project, or with one that isn't
  // known here, shows its owner instead.
  const itemOf = (entry: CapabilityEntry): ListItem => ({
    id: entry.id,
    name: entry.name,
    fact: projectOf(entry) ?? ownerOf(entry),
    also: `${entry.kind} ${ownerOf(entry)} ${entry.description ?? ''} ${entry.searchKeywords ?? ''}`,
    ...(entry.enabled
      ? { mark: 'done', markLabel: 'Switched on' }
      : { mark: 'stop', markLabel: entry.kind === 'skill' ? 'Not read' : 'Switched off', tone: 'past' }),
  });
  return {
    groups: [{ name: 'From your agents', items: [...broken.map(brokenItem), ...entries.map(itemOf)] }],
    // Null is the answer for an id that isn't in the list, as before the first answer has come or
    // after a deletion.
    detailOf(id) {
      if (brokenFiles.includes(id))
        return (
          <Detail title={fileName(id)} lead={<code>{id}</code>}>
            <FailedLine onRetry={onChanged}>
              This file is no valid JSON, so the MCP servers in it are missing here. Correct it in an editor.
            </FailedLine>
          </Detail>
        );
      const entry = entries.find((each) => each.id === id);
      if (!entry) return null;
      const { source } = entry;
      const owner = [ownerOf(entry), projectOf(entry)].filter(Boolean).join(' in ');
      // The key gives each entry a component of its own. Without it, choosing another server would
      // carry over the revealed connection and the unsaved transport of the one before.
      if (source.kind === 'mcp') return <HarnessServer key={id} source={source} owner={owner} onChanged={onChanged} />;
      return (
        <HarnessSkill
          key={id}
          entry={entry}
          owner={owner}
          onChanged={onChanged}
          onMoved={(path) => {
            // Builds the id of the entry at its new place, so that the skill stays chosen after
            // the move: a path with `.agents` in it gives `global:skill:` and the path, any other
            // `harness:skill:` and the path.
            choose(`${path.includes('.agents') ? 'global' : 'harness'}:skill:${path}`);
            onChanged();
          }}
        />
      );
    },
  };
}
