/*
 * Draws the menu in which the stages of a thread are ticked. The ticks come from the stored
 * lifecycle, overlaid by a local choice until that has been stored through PlanWork. While a stage
 * is active or waits at a gate, the choice is locked and the menu offers to end the stages
 * instead.
 */
import { Menu } from '@base-ui/react/menu';
import { ChevronDown } from 'lucide-react';
import { useRef, useState } from 'react';
import {
  ENGINEERING_LIFECYCLE_STAGE_VALUES,
  normalizeLifecycleStages,
  STAGES_ARE_LOCAL,
  type EngineeringLifecycleStage,
} from '../../lib/types/planning/lifecycle.ts';
import { HIDDEN_CONTAINER_PROJECT_IDS, type Thread } from '../../lib/types/thread.ts';
import { isRemoteVantleId } from '../../lib/vantles/vantle.ts';
import { isOrchestrationChildThread } from '../../lib/workspace/thread-roles.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Mark } from '../ui/mark.tsx';
import { useFocusAfterList } from '../ui/use-returning-focus.ts';
import { usePlanned } from './planned.ts';
import { PlanWork } from './plan-work.ts';
import { STAGES } from './stages.ts';

/** A thread that others lead has no stages of its own, and a chat builds nothing. */
export const canHaveStages = (thread: Thread): boolean =>
  !HIDDEN_CONTAINER_PROJECT_IDS.includes(thread.projectId) &&
  !isOrchestrationChildThread(thread) &&
  !thread.userInputLocked;

/** What lies between the next message and finished work. */
export function StagesPick({ thread }: { thread: Thread }) {
  // The hooks stand above the early return for threads without stages, because React needs the
  // same hooks in the same order on each render.
  const workspace = useWorkspace();
  const from = useFocusAfterList();
  const planned = usePlanned(thread)?.value;
  const lifecycle = planned?.lifecycle;
  /** What was ticked and is not stored yet: the next tick builds on it. */
  const [ticked, setTicked] = useState<readonly EngineeringLifecycleStage[] | null>(null);
  // The tail of a queue: each tick is stored after the one before it, so that an earlier choice
  // cannot land last. A ref keeps it across renders without causing one.
  const storing = useRef(Promise.resolve());
  if (!canHaveStages(thread)) return null;
  const work = new PlanWork(workspace, thread);
  // An empty local choice is not null and so still wins over the stored one; otherwise unticking
  // the last stage would make it reappear until the store has caught up.
  const chosen = ticked ?? (lifecycle && lifecycle.selection !== 'none' ? lifecycle.selectedStages : []);
  const isUnderWay = Boolean(lifecycle?.activeStage ?? lifecycle?.humanGate);
  const toggle = (stage: EngineeringLifecycleStage, isOn: boolean) => {
    const stages = normalizeLifecycleStages(isOn ? [...chosen, stage] : chosen.filter((each) => each !== stage));
    setTicked(stages);
    // The local choice is dropped only if it is still the one just stored. Tick PRD and then
    // Specification quickly: when the first store ends, ticked already holds the second list and
    // stays; when the second ends, it becomes null and the stored lifecycle shows again.
    storing.current = storing.current
      .then(() => work.select(stages))
      .then(() => setTicked((now) => (now === stages ? null : now)));
  };
  // This blocks only new ticks. A stage that is already chosen can still be unticked, as can one
  // listed in final, but once unticked it cannot be ticked again.
  const isElsewhere = isRemoteVantleId(thread.settings?.vantleId);
  // The first reason that applies is told, and the first two lock all the entries. Why a single
  // stage is final stands in its own entry instead.
  const why = thread.independentAudit
    ? 'A thread that was audited has no stages. Copy it to use them.'
    : isUnderWay
      ? 'Under way. End them to choose others.'
      : isElsewhere
        ? STAGES_ARE_LOCAL
        : 'Each ends in something that you review.';
  /** What cannot be written again here. */
  const final: Partial<Record<EngineeringLifecycleStage, string>> = {
    ...(planned?.brainstorm?.status === 'finalized' && { brainstorm: 'Final. Its page can begin a new one' }),
    ...(planned?.prd?.status === 'finalized' && { prd: 'Final. Copy the thread to write another' }),
    ...(planned?.assignment &&
      planned.assignment.status !== 'draft' && { assignment: 'Signed off. Plan another in a new thread' }),
  };
  return (
    <Menu.Root modal={false} onOpenChange={from.onOpenChange}>
      <Menu.Trigger ref={from.trigger} className="pick" aria-label="Stages" title="Stages" role="combobox">
        <b className="cut">{nameOf(chosen)}</b>
        <ChevronDown className="i" />
      </Menu.Trigger>
      <Menu.Portal>
        <Menu.Positioner className="floating" sideOffset={4} align="start">
          <Menu.Popup className="menu" finalFocus={from.finalFocus}>
            {ENGINEERING_LIFECYCLE_STAGE_VALUES.map((stage) => (
              <Menu.CheckboxItem
                key={stage}
                className="entry"
                closeOnClick={false}
                disabled={
                  isUnderWay || thread.independentAudit || ((isElsewhere || stage in final) && !chosen.includes(stage))
                }
                checked={chosen.includes(stage)}
                onCheckedChange={(isOn) => toggle(stage, isOn)}
              >
                <span className="ticked">
                  <Menu.CheckboxItemIndicator>
                    <Mark name="done" label="Chosen" />
                  </Menu.CheckboxItemIndicator>
                </span>
                <span>
                  {STAGES[stage].name}
                  <span className="note">{final[stage] ?? STAGES[stage].about}</span>
                </span>
              </Menu.CheckboxItem>
            ))}
            <p className="apart about">{why}</p>
            {isUnderWay && (
              <Menu.Item className="entry" onClick={() => work.cancel()}>
                <span className="ticked" />
                End the stages…
              </Menu.Item>
            )}
          </Menu.Popup>
        </Menu.Positioner>
      </Menu.Portal>
    </Menu.Root>
  );
}

/**
 * Gives the trigger a short label: no stages read 'Stages', PRD alone reads 'PRD', and PRD,
 * Specification and Assignment read 'PRD +2'. The first entry gives the name, so the order of the
 * list shows.
 */
function nameOf(chosen: readonly EngineeringLifecycleStage[]): string {
  const [first, ...others] = chosen;
  if (!first) return 'Stages';
  return others.length ? `${STAGES[first].name} +${others.length}` : STAGES[first].name;
}
