import { memo } from 'react';
import { openPlan } from '../../planning/open-plan.ts';
import { useWorkspace } from '../../state/workspace.ts';
import { firstLine, Output, StepRow } from './step-row.tsx';

/** Turns that the app began by itself, where the work led there. */
const GOES_ON =
  /^(?:Rework after |Auditor requested |Resume Assignment coordination$|Start (?:Achievement|brainstorm)$|Review Brainstorm$)/;

const AFTER_AUDIT = /^Rework after /;

/** What the person answered, in one line; the questions are inside. */
export const DidRow = memo(function DidRow({ action, body }: { action: string; body: string }) {
  const answers = body
    .split('\n')
    .filter((line) => line.startsWith('   - '))
    .map((line) => line.slice(5));
  const said = action.startsWith('Alternative for ') ? firstLine(body) : answers.join(', ');
  // Another conversation handed this one its work.
  const [, sender] = /^Task (from .+)/s.exec(action) ?? [];
  return (
    <StepRow
      mark="done"
      verb={sender ? 'Task' : GOES_ON.test(action) ? 'Next' : 'You'}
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
