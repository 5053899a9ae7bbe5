/*
 * Shows the side panel of an assignment plan: either the choices for the whole plan and its
 * phases, or one chosen task with its facts, report and review. Both take their setters from one
 * hook, which changes the content of a draft as a whole and makes a separate API call for each
 * choice after that. Smaller parts read the workspace for what holds a task up, whether its
 * worker's changes were undone, and what its check printed. The scope choice is shared by the plan
 * and its tasks.
 */
import { isAssignmentUnderWay } from '../../lib/assignment/assignment-status.ts';
import { useEffect, useState } from 'react';
import { SIGNED_OFF_PLAN } from '../../lib/assignment/assignment-error.ts';
import { hasWorkerTrees } from '../../lib/assignment/worker-scope.ts';
import type { AgentModelSelection } from '../../lib/types/app-config.ts';
import type {
  AssignmentModel,
  AssignmentPhase,
  AssignmentPlan,
  AssignmentPlanContent,
  AssignmentTask,
  AssignmentWorkerScope,
} from '../../lib/types/planning/assignment.ts';
import { isManagedScopeRoot } from '../../lib/types/scope.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { parseThinkingLevel } from '../../lib/providers/thinking-levels.ts';
import { withoutAbsent } from '../../lib/without-absent.ts';
import { SETTLED_THREAD_STATUSES } from '../../lib/workspace/thread-status.ts';
import { isUndone } from '../changes/turn-parts.ts';
import { Markdown } from '../conversation/markdown/markdown.tsx';
import { ModelChoice } from '../settings/model-choice.tsx';
import { useSelected, useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Mark } from '../ui/mark.tsx';
import { Pick } from '../ui/pick.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { useWhen } from '../ui/use-now.ts';
import { useWorkersModel } from './crew.ts';
import type { PlanWork } from './plan-work.ts';
import { Reporting } from './reporting.tsx';
import { TaskDialog } from './task-dialog.tsx';
import { canChooseModels, hasBegun, heldUpBy, isStuck, modelOfTask, scopeInWords, whoDoes } from './tasks.ts';
import { useModelName } from './use-versions.ts';

interface SideProps {
  lead: Thread;
  plan: AssignmentPlan;
  work: PlanWork;
  /**
   * Fixes the model and scope choices and hides the actions for a running or stuck worker.
   */
  isOld: boolean;
}

/** A draft changes as a whole; once it is signed off, what has not begun changes piece by piece. */
function useChoices({ plan, work }: SideProps) {
  const { api, notices } = useWorkspace();
  // The leading arguments of each update call, in this order. `as const` makes it a tuple, so it
  // can be spread into fixed parameters.
  const ids = [plan.projectId, plan.coordinatorThreadId] as const;
  const isDraft = plan.status === 'draft';
  // The change is a function of the content it is handed, so lists are mapped from that content
  // and not from what was rendered. It returns only the fields that differ. Nothing awaits the
  // promise, so the handlers return at once.
  const save = (change: (content: AssignmentPlanContent) => Partial<AssignmentPlanContent>) =>
    void notices.attempt(() => work.changeDraft(plan, change));
  // An explicit `undefined` in the change overrides the old value in the spread, which is how a
  // task gives up a model of its own. Tasks with another id pass through as the same objects.
  const saveTask = (id: string, change: Partial<AssignmentTask>) =>
    save(({ tasks }) => ({
      tasks: tasks.map((task) => (task.id === id ? withoutAbsent<AssignmentTask>({ ...task, ...change }) : task)),
    }));
  return {
    // Only a draft can leave the choice to what stands above it again.
    phaseModel: ({ id }: AssignmentPhase, chosen: AgentModelSelection | undefined) => {
      // Undefined stays undefined here. A draft stores that as having no default model, but after
      // sign-off the `else if` sends nothing for it.
      const defaultModel = asAssignmentModel(chosen);
      if (isDraft)
        save(({ phases }) => ({
          phases: phases.map((phase) => (phase.id === id ? withoutAbsent({ ...phase, defaultModel }) : phase)),
        }));
      else if (defaultModel)
        void work.do(() => api.invoke('assignment:updateUnlinkedPhaseModel', ...ids, id, defaultModel));
    },
    taskModel: (task: AssignmentTask, chosen: AgentModelSelection | undefined) => {
      const model = asAssignmentModel(chosen);
      if (isDraft) saveTask(task.id, { model });
      else if (model) void work.do(() => api.invoke('assignment:updateUnlinkedWorkerModel', ...ids, task.id, model));
    },
    // Needs no case for undefined, unlike the models: a scope that is left to its phase is a value
    // of its own, with the mode `inherit`, so it can also be sent after sign-off.
    taskScope: ({ id }: AssignmentTask, workerScope: AssignmentWorkerScope) =>
      isDraft
        ? saveTask(id, { workerScope })
        : void work.do(() => api.invoke('assignment:updateUnlinkedWorkerScope', ...ids, id, workerScope)),
    scope: (workerScope: AssignmentWorkerScope) =>
      isDraft
        ? save(() => ({ workerScope }))
        : void work.do(() => api.invoke('assignment:updateWorkerScope', ...ids, workerScope)),
  };
}

/** Who works on what is not yet begun, while no task is chosen. */
export function AssignmentSide(props: SideProps) {
  const { plan, isOld } = props;
  const { phases, tasks, workerScope } = plan.content;
  const choices = useChoices(props);
  const nameOf = useModelName();
  const forWorkers = useWorkersModel();
  // What a phase without a model falls back to, in the same order as `modelOfTask`: the workers'
  // model if there is one, otherwise the lead's.
  const leftOpen = forWorkers ? nameOf(forWorkers) : 'The Sr. Engineer’s model';
  // Stays undefined until the board is there and holds the plan's bucket. The note about merging
  // is left out until then.
  const root = useSelected(
    useWorkspace().scopes.boards,
    (boards) => boards.get(plan.projectId)?.buckets.find(({ id }) => id === plan.scopeBucketId)?.root,
  );
  return (
    <>
      <section>
        <h2>Who does it</h2>
        <p>
          A phase’s model holds for its workers, unless a task names its own. The Sr. Engineer leads them and reviews
          what they report.
        </p>
      </section>
      <SignedOff plan={plan} isOld={isOld} />
      <section>
        <h2 className="label">Workers run in</h2>
        <div className="side-choice">
          <ScopeChoice
            plan={plan}
            label="Workers run in"
            none="The Sr. Engineer’s scope"
            value={workerScope}
            isFixed={isOld || !(plan.status === 'draft' || isAssignmentUnderWay(plan))}
            onChange={choices.scope}
          />
        </div>
        {root && isManagedScopeRoot(root) && hasWorkerTrees(plan.content) && (
          <p>
            What passes is merged into <code>{root.branch}</code>, which is yours to merge or publish as any other.
          </p>
        )}
      </section>
      {phases.map((phase) => {
        // One begun task fixes the model of its whole phase. With three tasks of which one has a
        // thread, the other two can still be given models of their own, but the phase cannot.
        const begun = tasks.some((task) => task.phaseId === phase.id && hasBegun(task));
        // Past the draft, only the statuses listed in `canChooseModels` leave the choice open. A
        // `running` plan still offers it for a phase in which no task has begun.
        const isFixed = isOld || begun || !(plan.status === 'draft' || canChooseModels(plan));
        return (
          <section key={phase.id}>
            <h2 className="label">
              <span className="cut">{phase.title}</span>
              {begun && <span className="fact">begun</span>}
            </h2>
            {isFixed ? (
              <p>{phase.defaultModel ? nameOf(phase.defaultModel) : leftOpen}</p>
            ) : (
              <div className="side-choice">
                <ModelChoice
                  label={`Model of ${phase.title}`}
                  none={leftOpen}
                  value={phase.defaultModel}
                  onChange={(model) => choices.phaseModel(phase, model)}
                />
              </div>
            )}
          </section>
        );
      })}
    </>
  );
}

/** Where somebody looks for a way to change the plan. */
function SignedOff({ plan, isOld }: Pick<SideProps, 'plan' | 'isOld'>) {
  // Gives false for a draft or an old version, which React renders as nothing.
  return (
    plan.status !== 'draft' &&
    !isOld && (
      <section>
        <h2 className="label">Signed off</h2>
        <p>{SIGNED_OFF_PLAN}</p>
      </section>
    )
  );
}

/** What a task asks for, who does it, and what became of it. */
export function TaskSide(props: SideProps & { task: AssignmentTask; isDraft: boolean }) {
  const { lead, plan, task, work, isOld, isDraft } = props;
  const when = useWhen();
  const workspace = useWorkspace();
  const { api, threads, navigation } = workspace;
  // The thread of the task whoever owns it, so a task of the Sr. Engineer can have one too. That
  // is why the worker's actions below also test `isWorkers`. Undefined before a thread is linked.
  const worker = useSelected(threads.all, (all) => (task.threadId ? all.get(task.threadId) : undefined));
  const choices = useChoices(props);
  const nameOf = useModelName();
  const forWorkers = useWorkersModel();
  const board = useSelected(workspace.scopes.boards, (boards) => boards.get(plan.projectId));
  const [editing, setEditing] = useState(false);
  const phase = plan.content.phases.find(({ id }) => id === task.phaseId);
  const isWorkers = task.owner === 'worker';
  // Covers only what the task itself decides. The plan's status is tested at each choice, because
  // models and scopes have separate conditions.
  const canChoose = !isOld && isWorkers && !hasBegun(task);
  const { report, review, expectedFiles, dependsOn } = task;
  // Once there is a thread, its own settings count. Before that this is a forecast: a task without
  // a model, in a phase that has one, shows the phase's.
  const model = worker?.settings ?? modelOfTask(task, phase, lead, forWorkers);
  // A thread without a bucket id counts as being in the `default` one. Before there is a thread,
  // the first scope with words wins, from task to phase to plan. The `||` matters, because
  // `scopeInWords` gives an empty string for `inherit`, which `??` would accept. A task that
  // inherits within a phase set to `dedicated` shows "own work trees".
  const place = worker
    ? board?.buckets.find(({ id }) => id === (worker.scopeBucketId ?? 'default'))?.name
    : scopeInWords(task.workerScope, board) ||
      scopeInWords(phase?.workerScope, board) ||
      scopeInWords(plan.content.workerScope, board);
  const stuck = !isOld && isStuck(task, worker);
  // Excludes a stuck task, as one can still have the status `running` while its worker's thread is
  // interrupted. So the buttons to stop and to resume do not appear together.
  const isAtIt = !isOld && !stuck && task.status === 'running';
  return (
    <>
      <section>
        <h2>{task.title}</h2>
        <div className="side-text">
          <Markdown text={task.description} />
        </div>
        <div className="answers">
          {worker && (
            <button type="button" className="plain" onClick={() => navigation.openThread(worker.id)}>
              Open its thread
            </button>
          )}
          {worker && isWorkers && isAtIt && (
            <button
              type="button"
              className="quiet"
              onClick={() =>
                void work.do((projectId) => api.invoke('agent:stopAssignmentThread', projectId, worker.id))
              }
            >
              Stop this worker
            </button>
          )}
          {stuck && (
            <button type="button" className="plain" onClick={() => void work.resumeAssignment(plan.status)}>
              Resume the Assignment
            </button>
          )}
          {stuck && worker && isWorkers && plan.status !== 'stopped' && (
            <button type="button" className="quiet" onClick={() => void work.handBack(worker)}>
              Have it report to the Sr. Engineer
            </button>
          )}
          {isDraft && (
            <button type="button" className="plain" onClick={() => setEditing(true)}>
              Edit this task
            </button>
          )}
        </div>
      </section>
      {task.leftOut !== undefined && (
        <section>
          <h2 className="label">Left out</h2>
          <p>You said: “{task.leftOut}”</p>
        </section>
      )}
      {!isOld && plan.status !== 'draft' && <HeldUp lead={lead} plan={plan} task={task} work={work} />}
      {!hasBegun(task) && <SignedOff plan={plan} isOld={isOld} />}
      {task.status === 'completed' && worker?.workingDirectory === lead.workingDirectory && (
        <Undone worker={worker} lead={lead} />
      )}
      <section>
        <dl className="facts">
          <dt>{isWorkers ? 'Worker' : 'Done by'}</dt>
          <dd>{whoDoes(task)}</dd>
          <dt>Model</dt>
          <dd className="side-choice">
            {canChoose && (plan.status === 'draft' || canChooseModels(plan)) ? (
              <ModelChoice
                label="Model of this task"
                none={phase?.defaultModel ? nameOf(phase.defaultModel) : 'As its phase'}
                value={task.model}
                onChange={(next) => choices.taskModel(task, next)}
              />
            ) : (
              [nameOf(model), model.thinkingLevel].filter(Boolean).join(', ')
            )}
          </dd>
          <dt>Works in</dt>
          <dd className="side-choice">
            {canChoose && (plan.status === 'draft' || isAssignmentUnderWay(plan)) ? (
              <ScopeChoice
                plan={plan}
                label="This task runs in"
                none="Where its phase runs"
                value={task.workerScope}
                onChange={(scope) => choices.taskScope(task, scope)}
              />
            ) : (
              place || 'The Sr. Engineer’s scope'
            )}
          </dd>
          {dependsOn.length > 0 && (
            <>
              <dt>After</dt>
              <dd>
                {dependsOn.map((id) => plan.content.tasks.find((each) => each.id === id)?.title ?? id).join(', ')}
              </dd>
            </>
          )}
          {expectedFiles.length > 0 && (
            <>
              <dt>Files</dt>
              <dd>
                <code>{expectedFiles.join('\n')}</code>
              </dd>
            </>
          )}
        </dl>
        {worker && isWorkers && <Reporting worker={worker} work={work} />}
      </section>
      {report && (
        <section>
          <h2 className="label">
            Report
            <span className="fact">
              {when(report.reportedAt)}
              {report.status !== 'ready_for_audit' && `, ${report.status}`}
            </span>
          </h2>
          <div className="side-text">
            <Markdown text={report.summary} />
            {report.evidence.map((text, index) => (
              <Markdown key={index} text={text} />
            ))}
            {report.commitHash && (
              <p>
                Commit <code>{report.commitHash.slice(0, 7)}</code>
              </p>
            )}
          </div>
        </section>
      )}
      {review ? (
        <section>
          <h2 className="label">
            Review by the Sr. Engineer<span className="fact">{REVIEWS[review.decision]}</span>
          </h2>
          {review.checklistResults.map(({ item, passed, evidence }, index) => (
            <CheckLine key={index} mark={passed ? 'done' : 'fail'} text={item} about={evidence} />
          ))}
          <div className="side-text">
            <Markdown text={review.notes} />
          </div>
        </section>
      ) : (
        task.auditChecklist.length > 0 && (
          <section>
            <h2 className="label">Checked for</h2>
            {task.auditChecklist.map((item, index) => (
              <CheckLine key={index} mark="todo" text={item} />
            ))}
          </section>
        )
      )}
      {report && !isOld && <CheckOutput plan={plan} task={task} />}
      {editing && (
        <TaskDialog
          task={task}
          plan={plan}
          onClose={() => setEditing(false)}
          onSave={(changed) =>
            work.changeDraft(plan, ({ tasks }) => ({
              tasks: tasks.map((each) => (each.id === changed.id ? changed : each)),
            }))
          }
        />
      )}
    </>
  );
}

/** What the task waits for may not go on by itself. One that the Sr. Engineer was told to leave out stays ready. */
function HeldUp({ lead, plan, task, work }: Omit<SideProps, 'isOld'> & { task: AssignmentTask }) {
  const threads = useStore(useWorkspace().threads.all);
  // Only the ends of the chain, not the tasks that wait themselves. If this task waits for a
  // blocked B, and B for a failed A, the list holds A alone.
  const before = heldUpBy(task, plan.content.tasks);
  // A task that is `running` counts here only if its thread is interrupted, which is why the
  // thread is looked up. For the other statuses the task alone decides.
  const stuck = before.filter((each) => isStuck(each, threads.get(each.threadId ?? '')));
  // A ready task is reported only once the lead's thread has settled. Until then the lead is still
  // at work, and a task that has not been started yet is no sign of trouble.
  const left = SETTLED_THREAD_STATUSES.includes(lead.status) ? before.filter(({ status }) => status === 'ready') : [];
  // Waiting for tasks that are simply under way is normal, so it shows nothing.
  if (stuck.length + left.length === 0) return null;
  return (
    <section>
      <h2 className="label">Held up</h2>
      {stuck.map(({ id, title }) => (
        <p key={id}>“{title}” comes first, and does not go on by itself.</p>
      ))}
      {left.map(({ id, title }) => (
        <p key={id}>“{title}” comes first, and nobody is at it. Tell the Sr. Engineer if it is to be done.</p>
      ))}
      {stuck.length > 0 && (
        <div className="answers">
          <button type="button" className="plain" onClick={() => void work.resumeAssignment(plan.status)}>
            Resume the Assignment
          </button>
        </div>
      )}
    </section>
  );
}

/** The tick stays: nobody else knows whether the work is still wanted. In a work tree of its own it was merged before. */
function Undone({ worker, lead }: Record<'worker' | 'lead', Thread>) {
  const { api } = useWorkspace();
  // Worker first and lead second, the order in which the answer is taken apart below. The last
  // argument joins both update times, so it changes when either thread does, since an undo in
  // either can matter.
  const listed = useAnswer(
    worker.id,
    () => Promise.all([worker, lead].map(({ projectId, id }) => api.invoke('checkpoint:list', projectId, id))),
    `${worker.updatedAt} ${lead.updatedAt}`,
  )?.value;
  // Both lists are empty until the answer is there, so nothing is claimed in the meantime.
  const [turns = [], leads = []] = listed ?? [];
  // An undo of what its lead did meanwhile takes the worker's files back, too.
  const files = turns.flatMap((turn) => {
    // The lead's turns that began before this turn of the worker and ended after it. For a
    // worker's turn created at 200, a lead's turn from 100 to 500 counts and one from 100 to 150
    // does not. A turn without an end is taken as ending at 0 and so never counts.
    const around = leads.filter(
      ({ createdAt, completedAt = 0 }) => createdAt < turn.createdAt && completedAt > turn.createdAt,
    );
    // One answer for each path of each turn. A file changed in two turns gives two entries, and
    // both have to be undone.
    return turn.changes.map(({ path }) => [turn, ...around].some((each) => isUndone(each, path)));
  });
  // The length is tested too, because an empty list contains no false either: a worker that
  // changed nothing would otherwise be shown as undone.
  return (
    files.length > 0 &&
    !files.includes(false) && (
      <section>
        <h2 className="label">Undone</h2>
        <p>All that its worker changed was undone. Tell the Sr. Engineer if it is to be done again.</p>
      </section>
    )
  );
}

/** The marks are what somebody made of it. */
function CheckOutput({ plan, task }: { plan: AssignmentPlan; task: AssignmentTask }) {
  const { api } = useWorkspace();
  // The key stays the same for a task, while the time of its report, passed last, changes with a
  // new report after rework.
  const output = useAnswer(
    `${plan.id} ${task.id}`,
    () => api.invoke('assignment:readCheck', plan.projectId, plan.coordinatorThreadId, task.id),
    task.report?.reportedAt,
  )?.value;
  // Renders nothing while there is no answer, or when the output is empty.
  return (
    output && (
      <section>
        <h2 className="label">What its tests printed</h2>
        <pre className="log side-output" role="group" aria-label="What its tests printed" tabIndex={0}>
          <code>{output.trimEnd()}</code>
        </pre>
      </section>
    )
  );
}

const REVIEWS = { pass: 'passed', rework: 'rework', fail: 'failed' } as const;

/**
 * The evidence becomes the tooltip of the whole line, and a line without any has none.
 */
function CheckLine({ mark, text, about }: { mark: 'done' | 'fail' | 'todo'; text: string; about?: string }) {
  return (
    <div className={mark === 'fail' ? 'side-check ended' : 'side-check'} title={about}>
      <Mark name={mark} {...(mark === 'done' && { label: 'Passed' })} />
      <span>{text}</span>
    </div>
  );
}

/**
 * This and `DEDICATED` have to equal the modes of `AssignmentWorkerScope`, because `value.mode` is
 * used as the key directly and a picked key is handed back as the mode.
 */
const INHERIT = 'inherit';
const DEDICATED = 'dedicated';
/**
 * Marks a key that carries a bucket id. The choices are plain strings, so a scope with the bucket
 * `abc` becomes `scope:abc`, which also keeps a bucket's id from being mistaken for one of the two
 * modes.
 */
const SCOPE = 'scope:';

/**
 * Translates between a worker scope and the flat keys of a pick list. An undefined value is
 * treated as `inherit`, and a fixed choice is shown as plain text.
 */
function ScopeChoice({
  plan: { projectId, scopeBucketId },
  label,
  none,
  value = { mode: 'inherit' },
  isFixed = false,
  onChange,
}: {
  plan: AssignmentPlan;
  label: string;
  none: string;
  value: AssignmentWorkerScope | undefined;
  isFixed?: boolean;
  onChange: (scope: AssignmentWorkerScope) => void;
}) {
  const { scopes } = useWorkspace();
  const board = useSelected(scopes.boards, (boards) => boards.get(projectId));
  const source = useSelected(scopes.sources, (sources) => sources.get(projectId));
  // Asks the stores directly instead of depending on the subscribed values, so it runs again only
  // for another project. The two tests differ: an entry in the boards is enough to skip loading,
  // but a source stored as null is read again whenever this runs.
  useEffect(() => {
    if (!scopes.boards.get().has(projectId)) void scopes.load(projectId);
    if (!scopes.sources.get().get(projectId)) void scopes.readSource(projectId);
  }, [scopes, projectId]);
  const key = value.mode === 'scope' ? `${SCOPE}${value.bucketId}` : value.mode;
  // Undefined while the board is not there or lacks the bucket. That does not rule out work trees,
  // and neither does a source that is still undefined: only a null source or a known root that is
  // not managed does.
  const planRoot = board?.buckets.find(({ id }) => id === scopeBucketId)?.root;
  // What was begun in the project's folder is not committed for them, and without a repository there are none.
  const canHaveTrees = source !== null && (planRoot === undefined || isManagedScopeRoot(planRoot));
  // A dedicated tree stays in the list when it is the current value, even where it could not be
  // newly chosen, so that the value still has a label. Archived scopes are not offered.
  const choices = [
    { value: INHERIT, label: none },
    ...(canHaveTrees || key === DEDICATED
      ? [{ value: DEDICATED, label: 'Its own work tree', note: 'Nobody else changes files there' }]
      : []),
    ...(board?.buckets ?? [])
      .filter(({ archivedAt }) => archivedAt === undefined)
      .map(({ id, name }) => ({ value: `${SCOPE}${id}`, label: name, fact: 'Scope' })),
  ];
  // Comes after the choices are built because the label of the fixed value is looked up among
  // them.
  if (isFixed) return <span className="dim">{choices.find((choice) => choice.value === key)?.label ?? none}</span>;
  // A picked key is turned back into a scope: `dedicated` becomes the mode itself, while
  // `scope:abc` loses its first six characters and gives the bucket id `abc`.
  return (
    <Pick
      label={label}
      className="pick boxed"
      choices={choices}
      value={key}
      onChange={(next) =>
        onChange(
          next === INHERIT || next === DEDICATED
            ? { mode: next }
            : { mode: 'scope', bucketId: next.slice(SCOPE.length) },
        )
      }
    />
  );
}

/**
 * Undefined passes through, so that "no model chosen" stays distinct from a model. A chosen model
 * always leaves with a thinking level: one that is absent or cannot be parsed becomes `medium`.
 */
function asAssignmentModel(model: AgentModelSelection | undefined): AssignmentModel | undefined {
  return model && { ...model, thinkingLevel: parseThinkingLevel(model.thinkingLevel) ?? 'medium' };
}
