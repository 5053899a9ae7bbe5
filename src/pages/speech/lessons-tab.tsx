/*
 * Lists the lessons drawn from corrected dictations and lets the reader switch each on or off, or
 * delete it. The list is read through useAnswer under a version number, and a change that succeeds
 * raises that number, so the list is read again instead of being edited here. Whether a model
 * cleans up dictations at present does not hide the lessons, but it decides which explanation
 * stands below them.
 */
import { useState } from 'react';
import type { SpeechLesson, SpeechScope } from '../../lib/types/speech.ts';
import { Setting } from '../settings/setting.tsx';
import { useStore } from '../state/store.ts';
import { useWorkspace, type Workspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { FailedAnswer, StateLine, WorkingLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { speechModelsOf } from './speech-models.ts';
import { valueOf } from './value-of.ts';
import { dropSecondClick } from '../ui/second-click.ts';

/** What corrections have taught. */
export function LessonsTab() {
  const workspace = useWorkspace();
  const { api, notices } = workspace;
  const models = speechModelsOf(workspace);
  // The values of these two stores are not used here. Reading them redraws the tab when the
  // settings or the models change, so that cleansUp() below is asked again.
  useStore(workspace.settings.config);
  useStore(models.state);
  const [version, setVersion] = useState(0);
  const answer = useAnswer('lessons', () => valueOf(api.invoke('speech:getLessons')), version);
  if (!answer) return <WorkingLine>Reading the lessons</WorkingLine>;
  // Compared with undefined, so that a failure with an empty message still counts as one.
  if (answer.failure !== undefined) return <FailedAnswer of={answer} />;
  const cleansUp = models.cleansUp();
  // Runs a change under notices.attempt. If the work rejects, the version stays as it is and the
  // list is not read again.
  const act = (work: () => Promise<unknown>) =>
    void notices.attempt(async () => {
      await work();
      setVersion((now) => now + 1);
    });
  const remove = async ({ id }: SpeechLesson) => {
    // Deleting takes two calls: the token is asked for this very lesson first, then handed over
    // together with the same id.
    const token = await valueOf(api.invoke('speech:requestConfirmation', 'lesson', id));
    await valueOf(api.invoke('speech:deleteLesson', id, token));
  };
  return (
    <>
      <h2>Learned from your corrections</h2>
      {answer.value.map((lesson) => (
        <Setting key={lesson.id} name={lesson.instruction} note={aboutLesson(lesson, workspace)}>
          <span className="do" onClickCapture={dropSecondClick}>
            <button
              type="button"
              className="quiet"
              aria-label={`Delete: ${lesson.instruction}`}
              onClick={() => act(() => remove(lesson))}
            >
              Delete
            </button>
            <button
              type="button"
              className="plain"
              aria-label={`${lesson.enabled ? 'Switch off' : 'Switch on'}: ${lesson.instruction}`}
              onClick={() => act(() => valueOf(api.invoke('speech:setLessonEnabled', lesson.id, !lesson.enabled)))}
            >
              {lesson.enabled ? 'Switch off' : 'Switch on'}
            </button>
          </span>
        </Setting>
      ))}
      {!cleansUp && (
        <StateLine mark="todo">
          No model cleans up your dictations now, so nothing is learned and no lesson is used. Choose one under
          Dictation.
        </StateLine>
      )}
      {cleansUp && answer.value.length === 0 && (
        <StateLine mark="todo">
          Correct a dictated text before you send it. What holds for later dictations is noted here, and the clean-up
          keeps to it.
        </StateLine>
      )}
      {cleansUp && (
        <p className="why fact">
          The provider of the thread’s model finds them out: it gets what was dictated, and what you made of it.
        </p>
      )}
    </>
  );
}

/**
 * Joins the parts that apply with full stops. A lesson that is off, turns “jason” into “JSON” and
 * belongs to chats reads: Off. “jason” becomes “JSON”. In chats, from so many corrections. Without
 * an example that part drops out, and of several examples only the first is shown.
 */
function aboutLesson({ enabled, examples, evidenceCount, scope }: SpeechLesson, workspace: Workspace): string {
  const [example] = examples;
  return [
    !enabled && 'Off',
    example && `“${example.from}” becomes “${example.to}”`,
    `${placeOf(scope, workspace)}, from ${count(evidenceCount, 'correction')}`,
  ]
    .filter(Boolean)
    .join('. ');
}

/**
 * A lesson can outlast its project, so a project id that is not found gets a wording of its own. A
 * scope that is neither project nor inbox counts as everywhere.
 */
function placeOf(scope: SpeechScope, { projects }: Workspace): string {
  if (scope.kind === 'project') return `In ${projects.get(scope.projectId)?.name ?? 'a project that is gone'}`;
  return scope.kind === 'inbox' ? 'In chats' : 'Everywhere';
}
