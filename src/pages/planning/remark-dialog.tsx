/*
 * Asks for a remark on a whole document whenever the workspace store holds a request, and closes
 * by setting that store to null.
 */
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { TextBlock } from '../ui/text-line.tsx';
import { useUnsavedForm } from '../ui/use-unsaved.ts';
import { remarking } from './remarking.ts';

export function RemarkDialog() {
  const asked = remarking(useWorkspace());
  const remark = useStore(asked);
  // Runs before the null check to keep the order of hooks. The id in the key keeps the text typed
  // for one request apart from another's.
  const { form, change, drop, settle } = useUnsavedForm(`remark ${remark?.id}`, { text: '' });
  if (!remark) return null;
  // Only spaces count as nothing written, and the trimmed text is what gets sent.
  const text = form.text.trim();
  return (
    <FormDialog
      title={remark.title}
      confirm={remark.confirm}
      ready={text !== ''}
      onCancel={drop}
      onClose={() => asked.set(null)}
      onSubmit={() => remark.send(text).then(settle)}
    >
      <p className="why">{remark.why}</p>
      <TextBlock label="Remark" tall rows={5} value={form.text} onChange={(next) => change({ text: next })} />
    </FormDialog>
  );
}
