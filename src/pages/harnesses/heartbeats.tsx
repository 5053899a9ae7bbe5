/*
 * Lists the heartbeats with a switch, removal and a dialog to add or change them. The list is
 * asked for under a key made of a change counter and the current time, so both a change made here
 * and the passing of time bring a new answer. The dialog keeps its unsaved form under a name of
 * its own and raises that same counter once it has saved.
 */
import { useState } from 'react';
import { formatDateTimeWithWeekday, formatTimeOfDay } from '../../lib/formats/date-format.ts';
import type { AgentModelSelection } from '../../lib/types/app-config.ts';
import type { Heartbeat } from '../../lib/types/heartbeat.ts';
import { Entries } from '../settings/entries.tsx';
import { ModelChoice, useCatalogs } from '../settings/model-choice.tsx';
import { findModel } from '../state/catalogs.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { Segments, type Choice } from '../ui/segments.tsx';
import { FailedAnswer } from '../ui/state-line.tsx';
import { TextLine } from '../ui/text-line.tsx';
import { TimeLines } from '../ui/time-lines.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { useNow } from '../ui/use-now.ts';
import { useUnsavedForm } from '../ui/use-unsaved.ts';

const SWITCH: Choice<'on' | 'off'>[] = [
  { value: 'on', label: 'On' },
  { value: 'off', label: 'Off' },
];
/**
 * How often the clock in the list's key moves on, which is how a heartbeat sent meanwhile shows up
 * without a change made here.
 */
const REFRESH_MS = 30_000;

/** Small messages to a model at fixed times of the day. */
export function Heartbeats() {
  const { api, notices } = useWorkspace();
  const now = useNow(REFRESH_MS);
  const [changes, setChanges] = useState(0);
  const list = useAnswer('heartbeats', () => api.invoke('heartbeat:list'), `${changes} ${now}`);
  // Counts up after a failure too, so the list is asked for again and shows what really stands.
  // The answer tells the caller whether the work succeeded.
  const change = async (work: () => Promise<unknown>): Promise<boolean> => {
    const isDone = await notices.succeeds(work);
    setChanges((count) => count + 1);
    return isDone;
  };
  // Takes the id and the last sending off, and keeps the rest as the input for creating it again.
  // Undoing therefore makes a new heartbeat with the former name, model, times and on or off
  // state, but without its last result.
  const remove = async ({ id, lastPing: _ping, ...heartbeat }: Heartbeat) => {
    // A failed removal ends here, so no undo is offered for a heartbeat that may still exist.
    if (!(await change(() => api.invoke('heartbeat:delete', id)))) return;
    notices.removed(`The heartbeat “${heartbeat.name}” is removed.`, () =>
      change(() => api.invoke('heartbeat:create', heartbeat)),
    );
  };

  return (
    <>
      <Entries
        title="Heartbeats"
        add="Add a heartbeat"
        entries={list?.value}
        about="At each of its times, a heartbeat sends one short message to a model. A limit that counts from the first message then starts when you choose."
        nameOf={({ name }) => name}
        noteOf={(heartbeat) => <Facts heartbeat={heartbeat} />}
        controls={({ id, name, enabled }) => (
          <Segments
            label={name}
            choices={SWITCH}
            value={enabled ? 'on' : 'off'}
            onChange={(to) => void change(() => api.invoke('heartbeat:toggle', id, to === 'on'))}
          />
        )}
        onRemove={(heartbeat) => void remove(heartbeat)}
        dialog={(heartbeat, close) => (
          <HeartbeatDialog heartbeat={heartbeat} onSaved={() => setChanges((count) => count + 1)} onClose={close} />
        )}
      />
      {list?.failure && <FailedAnswer of={list} />}
    </>
  );
}

/**
 * Falls back to the model's id when the catalogs don't have it. Times are sorted as text in a
 * copy, which leaves the heartbeat's own array as it was: 13:30 and 08:00 are shown with 08:00
 * first.
 */
function Facts({ heartbeat }: { heartbeat: Heartbeat }) {
  const model = findModel(useCatalogs(), heartbeat);
  const { times, lastPing } = heartbeat;
  return (
    <>
      {model?.name ?? heartbeat.modelId} at {times.toSorted().map(formatTimeOfDay).join(', ')}.
      {lastPing &&
        (lastPing.error
          ? ` The last one failed: ${lastPing.error}`
          : ` Last sent ${formatDateTimeWithWeekday(lastPing.at)}.`)}
    </>
  );
}

interface HeartbeatForm {
  name: string;
  /**
   * Undefined until a model is chosen, and the form can't be sent before that.
   */
  selection: AgentModelSelection | undefined;
  times: readonly string[];
}

function HeartbeatDialog({
  heartbeat,
  onSaved,
  onClose,
}: {
  /**
   * Undefined when one is being added. This decides the title, the starting values and which call
   * saves it.
   */
  heartbeat: Heartbeat | undefined;
  onSaved: () => void;
  onClose: () => void;
}) {
  const { api } = useWorkspace();
  // Unsaved entries are kept by heartbeat id, and all additions share “new”. An existing heartbeat
  // serves as its own selection, so this value can carry more fields than a selection has.
  const { form, change, drop, settle } = useUnsavedForm<HeartbeatForm>(`heartbeat ${heartbeat?.id ?? 'new'}`, {
    name: heartbeat?.name ?? '',
    selection: heartbeat,
    times: heartbeat?.times ?? ['08:00'],
  });
  const { name, selection, times } = form;
  const submit = async () => {
    if (!selection) return false;
    // Picks the fields of the model choice one by one, since the selection may be the whole
    // heartbeat, with its id and last sending.
    const { harnessId, providerId, modelId, accountId, thinkingLevel } = selection;
    const input = {
      name: name.trim(),
      harnessId,
      providerId,
      modelId,
      ...(accountId && { accountId }),
      ...(thinkingLevel && { thinkingLevel }),
      times: [...times],
    };
    // A change sends no on or off state, while a new heartbeat starts switched on. If the call
    // fails, the line after it isn't reached and the list isn't told of a save.
    await (heartbeat
      ? api.invoke('heartbeat:update', heartbeat.id, input)
      : api.invoke('heartbeat:create', { ...input, enabled: true }));
    return onSaved();
  };
  return (
    <FormDialog
      title={heartbeat ? `Change ${heartbeat.name}` : 'Add a heartbeat'}
      confirm={heartbeat ? 'Save' : 'Add'}
      ready={Boolean(name.trim() && selection && times.length > 0 && times.every(Boolean))}
      onSubmit={() => submit().then(settle)}
      onCancel={drop}
      onClose={onClose}
    >
      <TextLine
        label="Name"
        autoFocus
        maxLength={100}
        placeholder="Morning"
        value={name}
        onChange={(next) => change({ name: next })}
      />
      <div className="line">
        Model
        <ModelChoice
          label="Model of the heartbeat"
          none="Choose a model"
          value={selection}
          onChange={(next) => change({ selection: next })}
        />
      </div>
      <TimeLines label="Times" times={times} onChange={(next) => change({ times: next })} />
    </FormDialog>
  );
}
