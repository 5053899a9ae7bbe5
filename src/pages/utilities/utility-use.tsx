/*
 * Lets a person set how a utility reaches agents, in which projects or thread, and for which
 * agents. The pickers hold no state: each shows the value it was given and reports a new one,
 * which the top component sends on as a patch to the workspace's utilities. Lists of projects and
 * agents come from workspace stores and may not be there yet, so the pickers have to work without
 * them.
 */
import { ChevronDown } from 'lucide-react';
import { useEffect } from 'react';
import type { Utility, UtilityScope } from '../../lib/types/utility.ts';
import { agentName } from '../harnesses/harness-facts.ts';
import { Setting } from '../settings/setting.tsx';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { DetailHeading } from '../ui/patterns/frame.tsx';
import { Menu } from '../ui/menu.tsx';
import { Pick } from '../ui/pick.tsx';
import { Segments } from '../ui/segments.tsx';
import { type EditablePatch, utilitiesOf } from './utilities.ts';

/** When, where and by whom a utility is used. */
export function UtilityUse({ utility }: { utility: Utility }) {
  const workspace = useWorkspace();
  // Each control passes a patch with its one field, so a change to the scope says nothing of
  // activation or bindings.
  const change = (patch: EditablePatch) =>
    void workspace.notices.attempt(() => utilitiesOf(workspace).change(utility.id, patch));
  return (
    <>
      <DetailHeading title="Use" />
      {(utility.kind === 'mcp' || utility.kind === 'skill') && (
        <Setting name="Agents get it" note="On demand, it takes no room in the context until an agent looks for it.">
          <Segments
            label="Agents get it"
            value={utility.activation}
            onChange={(activation) => change({ activation })}
            choices={[
              { value: 'on_demand', label: 'On demand' },
              { value: 'always', label: 'Always' },
            ]}
          />
        </Setting>
      )}
      <Setting name="Offered in">
        <ScopePick value={utility.scope} onChange={(scope) => change({ scope })} />
      </Setting>
      <Setting
        name="Offered to"
        note={utility.kind.startsWith('web_') && 'An agent that can do this by itself keeps its own way.'}
      >
        <HarnessMenu utility={utility} onChange={change} />
      </Setting>
    </>
  );
}

/** Every project, one of them, or the thread that was open last. */
export function ScopePick({ value, onChange }: { value: UtilityScope; onChange: (scope: UtilityScope) => void }) {
  const workspace = useWorkspace();
  const projects = useStore(workspace.projects.list) ?? [];
  const thread = workspace.currentThread();
  // The present value goes in last so that it is always on offer, even if the projects have not
  // loaded or it belongs to a thread that is not the current one.
  const scopes: UtilityScope[] = [
    { level: 'global' },
    ...projects.map(({ id }): UtilityScope => ({ level: 'project', projectId: id })),
    ...(thread ? [{ level: 'thread', projectId: thread.projectId, threadId: thread.id } as const] : []),
    value,
  ];
  // Scopes with equal keys fold into one. A Map keeps the first position and the last value, so a
  // present value that is also a listed project stays in that project's place and is not shown
  // twice.
  const byKey = new Map(scopes.map((scope) => [keyOf(scope), scope]));
  const labelOf = (scope: UtilityScope): string => {
    if (scope.level === 'global') return 'All projects';
    // The project may be gone or not loaded, so the label has to do without its name.
    if (scope.level === 'project') return workspace.projects.get(scope.projectId)?.name ?? 'Another project';
    return `The thread ${workspace.threads.get(scope.threadId)?.title ?? 'it was added for'}`;
  };
  return (
    <Pick
      label="Offered in"
      value={keyOf(value)}
      choices={Array.from(byKey, ([key, scope]) => ({ value: key, label: labelOf(scope) }))}
      onChange={(key) => onChange(byKey.get(key) ?? value)}
    />
  );
}

/**
 * Picks compare strings, not objects, so each scope needs a stable key, such as "project p1". The
 * level in front keeps a project and a thread with the same id apart.
 */
function keyOf(scope: UtilityScope): string {
  if (scope.level === 'global') return scope.level;
  return `${scope.level} ${scope.level === 'thread' ? scope.threadId : scope.projectId}`;
}

function HarnessMenu({ utility, onChange }: { utility: Utility; onChange: (patch: EditablePatch) => void }) {
  const { harnesses } = useWorkspace();
  const rows = useStore(harnesses.rows) ?? [];
  // The void makes the effect return undefined; React would otherwise take the returned value for
  // a cleanup function.
  useEffect(() => void harnesses.load(), [harnesses]);
  const bindings = utility.harnessBindings;
  const [model] = bindings;
  // The first binding is the pattern for new ones, so without any there is nothing to copy and no
  // menu is offered.
  if (!model) return <span className="fact">No agent</span>;
  const bound = (id: string) => bindings.some(({ harnessId }) => harnessId === id);
  // The bindings are never left empty, and '*' never stands beside a named agent. From ['*'],
  // choosing a gives ['a']; choosing b gives ['a', 'b']; choosing both again removes them, and the
  // empty list turns back into ['*']. Choosing '*' drops the named ones at once.
  const toggle = (harnessId: string) => {
    const others = bindings.filter((binding) => binding.harnessId !== harnessId && binding.harnessId !== '*');
    // A new binding takes over the other fields of the first one and changes only harnessId.
    const next = bound(harnessId) ? others : [...others, { ...model, harnessId }];
    onChange({ harnessBindings: harnessId === '*' || next.length === 0 ? [{ ...model, harnessId: '*' }] : next });
  };
  const names = bindings.map(({ harnessId }) => agentName(rows, harnessId));
  const trigger = (
    <button type="button" className="pick" aria-label="Offered to">
      <b>{bound('*') ? 'Every agent' : names.join(', ')}</b>
      <ChevronDown className="i" />
    </button>
  );
  // Every agent is put first under the id '*', so it runs through the same bound and toggle as the
  // others. Index 1 is the first named agent, which is set apart from it.
  return (
    <Menu
      trigger={trigger}
      entries={[{ id: '*', name: 'Every agent' }, ...rows].map(({ id, name }, index) => ({
        label: name,
        checked: bound(id),
        apart: index === 1,
        run: () => toggle(id),
      }))}
    />
  );
}
