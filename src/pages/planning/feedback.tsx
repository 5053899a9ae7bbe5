import { useState } from 'react';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { TextBlock } from '../ui/text-line.tsx';
import { PlanWork } from './plan-work.ts';
import { sendingBack } from './sending-back.ts';

export function FeedbackDialog() {
  const workspace = useWorkspace();
  const asked = useStore(sendingBack(workspace));
  const [text, setText] = useState('');
  if (!asked) return null;
  const { thread, report } = asked;
  const notes = report.annotations.filter(({ status }) => status === 'open').length;
  return (
    <FormDialog
      title="Send the work back?"
      confirm="Send it back"
      onClose={() => {
        sendingBack(workspace).set(null);
        setText('');
      }}
      onSubmit={() => new PlanWork(workspace, thread).sendBack(report, text.trim())}
    >
      <p className="why">
        The Sr. Engineer gets the report{notes > 0 && ` with ${count(notes, 'note')} of yours`}, has the findings
        mended, and the work is audited again.
      </p>
      <TextBlock label="What else it should know" tall rows={5} value={text} onChange={setText} />
    </FormDialog>
  );
}
