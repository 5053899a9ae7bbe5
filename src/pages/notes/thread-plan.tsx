/*
 * Shows the plan of a thread as an editable text, and the checklist that can be made from it.
 * `ThreadPlan` reads both together and hands them to `PlanAndChecklist`, which holds them as state
 * from then on and replaces them with what the calls return. Approving and generating work on the
 * stored plan, so both first wait for the save held in `kept`. Single points are changed in
 * `ChecklistLine`, which gives a whole checklist back.
 */
import { useEffect, useRef, useState } from 'react';
import type { Checklist, ThreadPlan as Plan } from '../../lib/types/plan.ts';
import { HIDDEN_CONTAINER_PROJECT_IDS, type Thread } from '../../lib/types/thread.ts';
import { useWorkspace } from '../state/workspace.ts';
import { KeptText } from '../ui/kept-text.tsx';
import { moment } from '../ui/times.ts';
import { useAnswer } from '../ui/use-answer.ts';
import { useNow } from '../ui/use-now.ts';
import { ChecklistLine } from './checklist-line.tsx';

/** The plan of a thread and its checklist. Both also lie as files in the project, where agents find them. */
export function ThreadPlan({ thread }: { thread: Thread }) {
  const { api } = useWorkspace();
  // The two are read as one answer: if either call fails, neither part is shown.
  const answer = useAnswer(thread.id, () =>
    Promise.all([
      api.invoke('plan:get', thread.projectId, thread.id),
      api.invoke('checklist:get', thread.projectId, thread.id),
    ]),
  );
  // Nothing is drawn while reading, after a failed read, or for a hidden container project. The
  // check stands below `useAnswer` because a hook may not be skipped.
  if (!answer?.value || HIDDEN_CONTAINER_PROJECT_IDS.includes(thread.projectId)) return null;
  const [plan, checklist] = answer.value;
  return <PlanAndChecklist thread={thread} first={{ plan, checklist }} />;
}

function PlanAndChecklist({
  thread,
  first,
}: {
  thread: Thread;
  first: { plan: Plan | null; checklist: Checklist | null };
}) {
  const { api, notices, asked } = useWorkspace();
  const { projectId, id } = thread;
  // `first` counts for the first render alone; later plans arrive through `save`, `read` and
  // `approve`.
  const [plan, setPlan] = useState(first.plan);
  const [checklist, setChecklist] = useState(first.checklist);
  // An agent may have ticked points in its turn.
  useEffect(() => {
    // Reads the checklist again on mount and whenever the thread's status changes. A failure is
    // passed over in silence and leaves the points shown so far.
    api.invoke('checklist:get', projectId, id).then(setChecklist, () => undefined);
  }, [api, projectId, id, thread.status]);
  /** The plan as it was written last. Whoever presses a button has just left the text. */
  const kept = useRef(Promise.resolve(first.plan));
  const save = async (text: string) => {
    // The promise goes into the ref before anything is awaited. Clicking Approve takes the
    // keyboard from the text, and `approve` can then find the save that this has started.
    kept.current = api.invoke('plan:save', projectId, id, text);
    setPlan(await kept.current);
  };
  const read = async () => {
    const now = await api.invoke('plan:get', projectId, id);
    // Approval and the buttons depend on `plan`, so a fresh read updates it as well as handing the
    // text to `KeptText`.
    setPlan(now);
    return now?.content ?? '';
  };
  const approve = () =>
    void notices.attempt(async () => {
      // If the last save failed, this throws inside `attempt`, and the plan is not approved with
      // words missing.
      await kept.current;
      setPlan(await api.invoke('plan:approve', projectId, id));
    });
  const make = () =>
    void notices.attempt(async () => {
      await kept.current;
      // Another window may have written on in it.
      const written = await api.invoke('plan:get', projectId, id);
      // The list is made from the text just read back, not from `plan`, which may be older.
      // Without a stored plan the text is empty.
      setChecklist(await api.invoke('checklist:generate', projectId, id, written?.content ?? ''));
    });
  // The question comes only when something would be lost: a point that is no longer pending, or
  // one with evidence. A list of untouched points, or none yet, goes straight to `make`.
  const makeAnew = () =>
    checklist?.items.some(({ status, evidence }) => status !== 'pending' || evidence)
      ? asked.set({
          title: 'Make the checklist anew?',
          text: 'What its points say of how they stand goes for good.',
          confirm: 'Make it anew',
          run: make,
        })
      : make();
  const now = useNow(60_000);
  // Tests each line for a dash and a space, with or without an indent: "- Paint" and "  - Paint"
  // count, "-Paint" and "red - blue" do not. It looks at the plan as last saved or read, so the
  // button does not appear while a first point is still being typed.
  const hasPoints = /^\s*- /m.test(plan?.content ?? '');
  // Two completed points among five show as "2 of 5".
  const done = checklist?.items.filter(({ status }) => status === 'complete').length ?? 0;
  return (
    <>
      <section aria-label="Plan">
        <h2>
          Your plan
          {plan?.approved && <span className="fact">approved {moment(plan.approvedAt ?? plan.createdAt, now)}</span>}
          <span className="push" />
          {plan?.content.trim() && !plan.approved && (
            <button type="button" className="quiet" onClick={approve}>
              Approve
            </button>
          )}
        </h2>
        <KeptText
          id={`plan ${thread.id}`}
          label="The plan of this thread"
          placeholder={'What is to be done.\n- Lines like this one make a checklist.'}
          text={plan?.content ?? ''}
          read={read}
          save={save}
        />
        {plan && (
          <p className="fact">
            Agents find it as plan.md in the project’s <code>.tdl/specs</code>.
          </p>
        )}
      </section>
      {(checklist || hasPoints) && (
        <section aria-label="Checklist">
          <h2>
            Checklist
            {checklist && (
              <span className="fact">
                {done} of {checklist.items.length}
              </span>
            )}
            <span className="push" />
            {hasPoints && (
              <button type="button" className="quiet" onClick={makeAnew}>
                {checklist ? 'Make it anew' : 'Make it from the plan'}
              </button>
            )}
          </h2>
          {checklist?.items.map((item) => (
            <ChecklistLine key={item.id} item={item} projectId={projectId} onChange={setChecklist} />
          ))}
        </section>
      )}
    </>
  );
}
