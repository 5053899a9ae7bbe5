import { memo } from 'react';
import { ASSISTANT_SETUP_TITLE } from '../../../lib/assistants/assistant.ts';
import { ORVO_FIRST_RUN_ACTION } from '../../../lib/assistants/orvo.ts';
import { LEFT_OUT, type UserPresentation } from '../../../lib/types/agent-message.ts';
import { openPlan } from '../../planning/open-plan.ts';
import { useWorkspace } from '../../state/workspace.ts';
import { firstLine, Output, StepRow } from './step-row.tsx';

/** Turns that the app began by itself, where the work led there. */
const GOES_ON =
  /^(?:Rework after |Auditor requested |Pawn (?:finished|failed|stopped) · |Resume Assignment coordination$|Start (?:Achievement|brainstorm)$|Review Brainstorm$)/;

/** Conversations that an assistant opens, before the person has said anything. */
const OPENINGS = [ASSISTANT_SETUP_TITLE, ORVO_FIRST_RUN_ACTION];

const AFTER_AUDIT = /^Rework after /;

/** What the person answered, in one line; the questions are inside. */
export const DidRow = memo(function DidRow({ did: { action, body = '', isUnattended } }: { did: UserPresentation }) {
  if (action === LEFT_OUT)
    return (
      <StepRow mark="stop" verb={LEFT_OUT} note={<b>{body.replaceAll('\n', ' ')}</b>}>
        {() => <Output text={body} wrap />}
      </StepRow>
    );
  const answers = body
    .split('\n')
    .filter((line) => line.startsWith('   - '))
    .map((line) => line.slice(5));
  const said = isUnattended
    ? body.replace(/^\d+\. /gm, '').replace(/\s*\n[\s-]*/g, ' ')
    : action.startsWith('Alternative for ')
      ? firstLine(body)
      : answers.join(', ');
  // Another conversation handed this one its work, or what changes in it.
  const [, handed, sender] = /^(Task|Update) (from .+)/s.exec(action) ?? [];
  return (
    <StepRow
      mark={isUnattended ? 'stop' : 'done'}
      verb={
        isUnattended
          ? 'Unanswered'
          : handed
            ? handed
            : GOES_ON.test(action)
              ? 'Next'
              : OPENINGS.includes(action)
                ? 'Began'
                : 'You'
      }
      note={<b>{said || (sender ?? action)}</b>}
    >
      {() => (!body && AFTER_AUDIT.test(action) ? <ShowAudit /> : <Output text={body} wrap />)}
    </StepRow>
  );
});

function ShowAudit() {
  const workspace = useWorkspace();
  const show = () => openPlan(workspace, workspace.currentThread()?.id ?? '', 'audit');
  return (
    <button type="button" className="quiet" onClick={show}>
      Show what it found
    </button>
  );
}
