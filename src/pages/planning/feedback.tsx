/*
 * Asks what to add when audited work is sent back, and sends it with the report. The `sendingBack`
 * store says which thread and report are meant; setting it to `null` closes the dialog. Submitting
 * does not wait for `sendBack`: the dialog is done at once, while the draft is settled only after
 * that call has resolved, so a rejected one leaves the words in place.
 */
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { TextBlock } from '../ui/text-line.tsx';
import { useUnsavedForm } from '../ui/use-unsaved.ts';
import { PlanWork } from './plan-work.ts';
import { sendingBack } from './sending-back.ts';

export function FeedbackDialog() {
  const workspace = useWorkspace();
  const asked = useStore(sendingBack(workspace));
  // The thread's id in the key keeps one draft per thread. This hook has to stand before the early
  // return, so it also runs while nothing is asked.
  const { form, change, drop, settle } = useUnsavedForm(`feedback ${asked?.thread.id}`, { text: '' });
  if (!asked) return null;
  const { text } = form;
  const { thread, report } = asked;
  // Only open notes are counted: of three with one closed, two are mentioned. At zero the phrase
  // is left out.
  const notes = report.annotations.filter(({ status }) => status === 'open').length;
  // By the loop of an Achievement, or by whoever leads an Assignment.
  const goesOn = thread.settings?.loopMode || thread.achievementRole === 'coordinator' || report.assignmentId;
  return (
    <FormDialog
      title="Send the work back?"
      confirm="Send it back"
      onCancel={drop}
      onClose={() => sendingBack(workspace).set(null)}
      // Its agent may take long to answer. What was written stays here until then.
      onSubmit={async () => void new PlanWork(workspace, thread).sendBack(report, text.trim()).then(settle)}
    >
      <p className="why">
        The Sr. Engineer gets the report{notes > 0 && ` with ${count(notes, 'note')} of yours`}, has the findings
        mended, and {goesOn ? 'the work is audited again' : 'you are offered another audit'}.
      </p>
      <TextBlock
        label="What else it should know"
        tall
        rows={5}
        value={text}
        onChange={(next) => change({ text: next })}
      />
    </FormDialog>
  );
}
