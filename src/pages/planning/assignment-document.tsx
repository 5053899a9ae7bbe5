/*
 * Lays out one version of an Assignment as a document of titled parts, with its notes and a list
 * of versions. partsOf turns the plan into parts whose ids double as the names of the sections
 * that notes belong to. A new note goes out through the API with the ids of exactly the version on
 * view.
 */
import type { AssignmentPlan, AssignmentSection } from '../../lib/types/planning/assignment.ts';
import { Markdown } from '../conversation/markdown/markdown.tsx';
import { useWorkspace } from '../state/workspace.ts';
import { Document, type DocumentPart } from '../ui/patterns/document.tsx';
import type { FrameProps } from '../ui/patterns/frame.tsx';
import { notesOf, notingWith } from './document-notes.ts';
import type { PlanWork } from './plan-work.ts';
import { whoDoes } from './tasks.ts';
import { useVersionLines } from './use-versions.ts';

/** The Assignment as a text, in which every phase and task takes notes. */
export function AssignmentDocument({
  plan,
  versions,
  isOpen,
  work,
  onVersion,
  ...frame
}: Pick<FrameProps, 'actions' | 'bar'> & {
  plan: AssignmentPlan;
  versions: readonly AssignmentPlan[];
  /**
   * When false, no noting is passed on, so notes already made are still handed over but none can
   * be added.
   */
  isOpen: boolean;
  work: PlanWork;
  onVersion: (version: number) => void;
}) {
  const { api } = useWorkspace();
  // A fixed tuple, so that it can be spread as the leading arguments of the call. The version in
  // it ties a note to the text it was written on.
  const ids = [plan.projectId, plan.coordinatorThreadId, plan.id, plan.version] as const;
  const parts = partsOf(plan);
  return (
    <Document
      {...frame}
      title={plan.content.title}
      parts={parts}
      notes={notesOf(plan.annotations, '')}
      noting={
        isOpen
          ? notingWith(work, {
              kind: 'assignment',
              document: plan,
              file: '',
              // A section is any id that partsOf produced for this plan, such as "phase:p1" or
              // "task:t3". The compiler takes this check on trust, so the ids built below must
              // keep the form of AssignmentSection.
              isSection: (part): part is AssignmentSection => parts.some(({ id }) => id === part),
              add: (input) => api.invoke('assignment:addAnnotation', ...ids, input),
            })
          : undefined
      }
      versions={useVersionLines(versions)}
      version={plan.version}
      onVersion={onVersion}
    />
  );
}

/**
 * Puts the summary first, then each phase followed by its own tasks in plan order. A task appears
 * only under a phase whose id equals its phaseId. Extra info becomes a quote below the
 * description, and blank pieces are filtered out before joining so that no stray gap is left.
 */
function partsOf({ content: { summary, phases, tasks } }: AssignmentPlan): DocumentPart[] {
  // Tasks name the ones they depend on by id. The map turns these into titles, and an id that is
  // not in the plan is shown as it is.
  const titles = new Map(tasks.map(({ id, title }) => [id, title]));
  return [
    { id: 'overview', title: 'Overview', body: <Markdown text={summary} /> },
    ...phases.flatMap((phase): DocumentPart[] => [
      {
        id: `phase:${phase.id}`,
        title: phase.title,
        body: <Markdown text={[phase.description, phase.info && `> ${phase.info}`].filter(Boolean).join('\n\n')} />,
      },
      ...tasks
        .filter(({ phaseId }) => phaseId === phase.id)
        .map((task) => ({
          id: `task:${task.id}`,
          title: task.title,
          isWithin: true,
          body: (
            <>
              <Markdown text={[task.description, task.info && `> ${task.info}`].filter(Boolean).join('\n\n')} />
              <dl className="facts">
                <dt>Done by</dt>
                <dd>{whoDoes(task)}</dd>
                {task.dependsOn.length > 0 && (
                  <>
                    <dt>After</dt>
                    <dd>{task.dependsOn.map((id) => titles.get(id) ?? id).join(', ')}</dd>
                  </>
                )}
                {task.expectedFiles.length > 0 && (
                  <>
                    <dt>Files</dt>
                    <dd>
                      <code>{task.expectedFiles.join('\n')}</code>
                    </dd>
                  </>
                )}
              </dl>
              {task.auditChecklist.length > 0 && (
                <Markdown text={`Checked for\n\n${task.auditChecklist.map((item) => `- ${item}`).join('\n')}`} />
              )}
            </>
          ),
        })),
    ]),
  ];
}
