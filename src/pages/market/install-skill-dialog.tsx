/*
 * Asks how and where a skill is to be installed and hands the answers to its caller as one
 * request; it installs nothing itself. The manager decides which scopes are offered, and the scope
 * decides which ticks are shown and whether the form is ready. Ticks are kept apart for projects
 * and agents, so changing the scope loses none of them.
 */
import { useState } from 'react';
import { APP_NAME } from '../../lib/brand.ts';
import { harnessGlobalSkillPath } from '../../lib/skills/native-skill-paths.ts';
import type { SkillInstallRequest, SkillManager } from '../../lib/types/tools/skill-market.ts';
import { hasFolderHere } from '../../lib/workspace/project-folder.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Choices } from '../ui/choices.tsx';
import { FormDialog } from '../ui/form-dialog.tsx';
import { Segments } from '../ui/segments.tsx';
import { Ticks } from '../ui/ticks.tsx';

type Scope = SkillInstallRequest['scope'];

const MANAGERS: readonly { value: SkillManager; label: string; note: string }[] = [
  {
    value: 'tdl',
    label: `Managed by ${APP_NAME}`,
    note: 'Its instructions alone. Every agent here finds them when it needs them.',
  },
  {
    value: 'native',
    label: 'As a folder that agents read',
    note: 'With its scripts and other files. It is also there in your terminal.',
  },
];
const SCOPES: readonly { value: Scope; label: string }[] = [
  { value: 'global', label: 'Everywhere' },
  { value: 'projects', label: 'Projects' },
  { value: 'harnesses', label: 'Agents' },
];

interface Props {
  skill: Pick<SkillInstallRequest, 'source' | 'skillId'>;
  /** Its source shows its instructions. */
  canBeManaged: boolean;
  /** Why its source could not be read, where that failed. */
  unread?: string | undefined;
  /**
   * The request carries both lists of ids whatever the scope is. A project that was ticked before
   * changing to Everywhere is still in it, so the receiver has to go by `scope`.
   */
  onInstall: (request: SkillInstallRequest) => void;
  onClose: () => void;
}

/**
 * Everywhere needs no ticks; the two other scopes are ready once their own list holds at least one
 * id.
 */
export function InstallSkillDialog({ skill, canBeManaged, unread, onInstall, onClose }: Props) {
  const workspace = useWorkspace();
  // A list that is not there yet counts as empty. Projects without a folder here are left out.
  const projects = (useStore(workspace.projects.list) ?? []).filter(hasFolderHere);
  // Agents without a known global skill path cannot be offered.
  const harnesses = (useStore(workspace.harnesses.rows) ?? []).filter(({ id }) => harnessGlobalSkillPath(id));
  // Read once, when the dialog opens: a later change of `canBeManaged` does not move the choice.
  const [manager, setManager] = useState<SkillManager>(canBeManaged ? 'tdl' : 'native');
  const [wanted, setScope] = useState<Scope>('global');
  const [projectIds, setProjectIds] = useState<string[]>([]);
  const [harnessIds, setHarnessIds] = useState<string[]>([]);
  const scopes = SCOPES.filter(({ value }) => manager === 'native' || value !== 'harnesses');
  // The wish is kept and the scope in force is derived from it. With Agents chosen under `native`,
  // a change to `tdl` drops that scope and gives `global`; going back to `native` gives Agents
  // again.
  const scope = scopes.some(({ value }) => value === wanted) ? wanted : 'global';
  return (
    <FormDialog
      title={`Install ${skill.skillId}`}
      confirm="Install"
      ready={scope === 'global' || (scope === 'projects' ? projectIds : harnessIds).length > 0}
      onSubmit={() => Promise.resolve(onInstall({ ...skill, manager, scope, projectIds, harnessIds }))}
      onClose={onClose}
    >
      <Choices
        label="How it is kept"
        choices={MANAGERS.filter(({ value }) => canBeManaged || value === 'native')}
        value={manager}
        onChange={setManager}
      />
      {unread !== undefined && (
        <p className="fact">{`${APP_NAME} can’t manage it yet, since its source could not be read. ${unread}`}</p>
      )}
      <div className="line">
        Offered in
        <Segments label="Offered in" choices={scopes} value={scope} onChange={setScope} />
      </div>
      {manager === 'native' && scope !== 'harnesses' && (
        <p className="fact">Claude Code reads only its own folder: choose it under Agents.</p>
      )}
      {scope === 'projects' && <Ticks label="Projects" all={projects} ticked={projectIds} onChange={setProjectIds} />}
      {scope === 'harnesses' && <Ticks label="Agents" all={harnesses} ticked={harnessIds} onChange={setHarnessIds} />}
    </FormDialog>
  );
}
