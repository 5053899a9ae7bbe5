/*
 * Draws the list of installed utilities with the details of the chosen one beside it. Two parts
 * feed it, the registry and the harnesses, and each supplies groups of items and a function that
 * turns an item's id into its detail. The tab joins the groups, settles which item is chosen and
 * asks the parts in turn until one has a detail for it. The project filter is passed to both
 * parts, so it narrows the items before the choice is made.
 */
import { Plus } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import type { McpOAuthStatus, Utility } from '../../lib/types/utility.ts';
import { useHarnessPart } from '../capabilities/harness-part.tsx';
import type { SubjectProps } from '../feature.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { List, type ListGroup, type ListItem } from '../ui/patterns/list.tsx';
import { Pick } from '../ui/pick.tsx';
import { FailedLine, WorkingLine } from '../ui/state-line.tsx';
import { APP_NAME } from '../../lib/brand.ts';
import { AddUtilityDialog } from './add-utility-dialog.tsx';
import { utilitiesOf } from './utilities.ts';
import { UtilityDetail } from './utility-detail.tsx';
import { KIND_NAMES } from './utility-words.ts';

/** Groups of the list that come from one place, and the sheet for each of their items. */
export interface InstalledPart {
  groups: ListGroup[];
  /** Nothing for an item of another part. */
  detailOf(id: string): ReactNode;
}

const EVERY_PROJECT = '';

export function InstalledTab({ subject }: SubjectProps) {
  const workspace = useWorkspace();
  const utilities = utilitiesOf(workspace);
  const answer = useStore(utilities.list);
  const projects = useStore(workspace.projects.list) ?? [];
  const [projectId, setProjectId] = useState(EVERY_PROJECT);
  // Starts as the subject, which may be an id or a name; after a click it holds an id.
  const [wanted, choose] = useState(subject);
  const [adding, setAdding] = useState(false);

  // Both are hooks, so they must run on each render and in this order. The order also places the
  // registry's groups above those of the harnesses.
  const parts = [useRegistryPart(projectId || undefined), useHarnessPart(projectId || undefined, choose)];
  const groups = parts.flatMap((part) => part.groups);
  const items = groups.flatMap((group) => group.items);
  // An id wins over a name, and the first item stands in when neither matches. If the filter hides
  // the wanted item, the first one left is shown, but `wanted` is kept, so lifting the filter
  // brings it back. An empty list gives undefined and no detail.
  const chosen = (items.find(({ id }) => id === wanted) ?? items.find(({ name }) => name === wanted) ?? items[0])?.id;
  return (
    <List
      label="Utilities"
      search
      groups={groups}
      chosen={chosen}
      onChoose={choose}
      filter={
        <Pick
          label="Project"
          value={projectId}
          onChange={setProjectId}
          choices={[
            { value: EVERY_PROJECT, label: 'All projects' },
            ...projects.map(({ id, name }) => ({ value: id, label: name })),
          ]}
        />
      }
      end={answer?.value && <p className="dim">Utilities are tools and skills that all your agents can use.</p>}
      actions={
        <button type="button" className="quiet" onClick={() => setAdding(true)}>
          <Plus className="i" />
          Add a utility
        </button>
      }
    >
      {!answer && <WorkingLine>Reading the utilities</WorkingLine>}
      {answer?.failure !== undefined && (
        <FailedLine onRetry={() => void utilities.load()}>
          The utilities could not be read from utilities/registry.json, which is left as it is. {answer.failure}
        </FailedLine>
      )}
      {chosen !== undefined && parts.map((part) => part.detailOf(chosen)).find(Boolean)}
      {adding && (
        <AddUtilityDialog projectId={projectId || undefined} onAdded={choose} onClose={() => setAdding(false)} />
      )}
    </List>
  );
}

/**
 * These names are both headings and keys: `groupOf` has to return one of them exactly, or the
 * utility appears in no group. The app's own group must stay last, because `groupOf` takes it by
 * position.
 */
const GROUP_ORDER = ['MCP servers', 'Skills', 'Web', 'Other services', `Come with ${APP_NAME}`];

/**
 * Ownership is tested before kind, so a skill that the app owns is listed with the app's own
 * utilities and not under 'Skills'.
 */
function groupOf({ appOwned, kind }: Utility): string | undefined {
  if (appOwned) return GROUP_ORDER.at(-1);
  if (kind === 'mcp') return 'MCP servers';
  if (kind === 'skill') return 'Skills';
  return kind === 'web_search' || kind === 'web_fetch' ? 'Web' : 'Other services';
}

/** With a project, what its threads may get. */
function useRegistryPart(projectId: string | undefined): InstalledPart {
  const workspace = useWorkspace();
  const utilities = utilitiesOf(workspace);
  const all = useStore(utilities.list)?.value ?? [];
  const grants = useStore(utilities.grants);
  // For project A this keeps what is global and what is scoped to A, including A's single threads,
  // and drops what is scoped to project B.
  const shown = all.filter(({ scope }) => !projectId || scope.level === 'global' || scope.projectId === projectId);
  // Undefined for a global utility, which leaves the fact to `itemOf`. A project that cannot be
  // found by its id still gets a general wording.
  const placeOf = ({ scope }: Utility): string | undefined => {
    if (scope.level === 'global') return undefined;
    return scope.level === 'thread' ? 'One thread' : (workspace.projects.get(scope.projectId)?.name ?? 'One project');
  };
  return {
    groups: GROUP_ORDER.map((name) => ({
      name,
      items: shown
        .filter((utility) => groupOf(utility) === name)
        .map((utility) => itemOf(utility, placeOf(utility), grants.get(utility.id))),
    })),
    // Searches all utilities, not just the shown ones, and gives undefined for an id of the other
    // part so that the tab asks on. The key remounts the detail for another utility, so no
    // half-typed state carries over.
    detailOf(id) {
      const utility = all.find((each) => each.id === id);
      return utility && <UtilityDetail key={id} utility={utility} />;
    },
  };
}

/**
 * The order of the checks is the order of importance: a utility that is off says 'Off' even if its
 * authorization is missing too.
 */
function itemOf(utility: Utility, place: string | undefined, grant: McpOAuthStatus | undefined): ListItem {
  const { id, name, kind, description, enabled, activation } = utility;
  const item = { id, name, also: `${KIND_NAMES[kind]} ${description}` };
  if (!enabled) return { ...item, mark: 'stop', markLabel: 'Switched off', fact: 'Off', tone: 'past' };
  // A grant that has not been loaded yet is undefined and counts as no obstacle, and neither does
  // a sign-in that is still under way.
  if (grant?.required && grant.state !== 'connected' && grant.state !== 'authorizing') {
    const fact = grant.authorizedAt ? 'Authorize again' : 'Authorize';
    return { ...item, mark: 'fail', markLabel: 'Not authorized', fact, tone: 'ended' };
  }
  // The place outranks the activation: an always active utility of one project shows the project's
  // name, not 'Always'.
  const fact = place ?? (activation === 'always' ? 'Always' : undefined);
  return { ...item, mark: 'done', markLabel: 'Switched on', fact };
}
