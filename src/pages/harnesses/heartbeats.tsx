import { Plus } from 'lucide-react';
import { useState } from 'react';
import { formatDateTimeWithWeekday, formatTimeOfDay } from '../../lib/formats/date-format.ts';
import type { AgentModelSelection } from '../../lib/types/app-config.ts';
import type { Heartbeat } from '../../lib/types/heartbeat.ts';
import { ModelChoice, useCatalogs } from '../settings/model-choice.tsx';
import { SectionHead, Setting } from '../settings/setting.tsx';
import { findModel } from '../state/catalogs.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { RemoveAndChange } from '../ui/remove-and-change.tsx';
import { Segments, type Choice } from '../ui/segments.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { TimeLines } from '../ui/time-lines.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { useNow } from '../ui/use-now.ts';

const SWITCH: Choice<'on' | 'off'>[] = [
  { value: 'on', label: 'On' },
  { value: 'off', label: 'Off' },
];
const REFRESH_MS = 30_000;

/** Small messages to a model at fixed times of the day. */
export function Heartbeats() {
  const { api, notices } = useWorkspace();
  const now = useNow(REFRESH_MS);
  const [changes, setChanges] = useState(0);
  const list = useAnswer('heartbeats', () => api.invoke('heartbeat:list'), `${changes} ${now}`);
  const [edited, setEdited] = useState<Heartbeat | 'new' | null>(null);
  const change = async (work: () => Promise<unknown>): Promise<boolean> => {
    const isDone = await notices.attempt(async () => {
      await work();
      return true;
    });
    setChanges((count) => count + 1);
    return isDone === true;
  };
  const remove = async ({ id, lastPing: _ping, ...heartbeat }: Heartbeat) => {
    if (!(await change(() => api.invoke('heartbeat:delete', id)))) return;
    notices.add({
      kind: 'info',
      message: `The heartbeat “${heartbeat.name}” is removed.`,
      action: { label: 'Bring it back', run: () => void change(() => api.invoke('heartbeat:create', heartbeat)) },
    });
  };

  return (
    <>
      <SectionHead title="Heartbeats">
        <button type="button" className="quiet" onClick={() => setEdited('new')}>
          <Plus className="i" />
          Add a heartbeat
        </button>
      </SectionHead>
      {list?.failure && <StateLine mark="fail">{list.failure}</StateLine>}
      {list?.value?.length === 0 && (
        <StateLine mark="todo">
          At each of its times, a heartbeat sends one short message to a model. A limit that counts from the first
          message then starts when you choose.
        </StateLine>
      )}
      {list?.value?.map((heartbeat) => (
        <Setting key={heartbeat.id} name={heartbeat.name} note={<Facts heartbeat={heartbeat} />}>
          <span className="do">
            <Segments
              label={heartbeat.name}
              choices={SWITCH}
              value={heartbeat.enabled ? 'on' : 'off'}
              onChange={(to) => void change(() => api.invoke('heartbeat:toggle', heartbeat.id, to === 'on'))}
            />
            <RemoveAndChange
              name={heartbeat.name}
              onRemove={() => void remove(heartbeat)}
              onChange={() => setEdited(heartbeat)}
            />
          </span>
        </Setting>
      ))}
      {edited && (
        <HeartbeatDialog
          heartbeat={edited === 'new' ? undefined : edited}
          change={change}
          onClose={() => setEdited(null)}
        />
      )}
    </>
  );
}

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

function HeartbeatDialog({
  heartbeat,
  change,
  onClose,
}: {
  heartbeat: Heartbeat | undefined;
  change: (work: () => Promise<unknown>) => Promise<boolean>;
  onClose: () => void;
}) {
  const { api } = useWorkspace();
  const [name, setName] = useState(heartbeat?.name ?? '');
  const [selection, setSelection] = useState<AgentModelSelection | undefined>(heartbeat);
  const [times, setTimes] = useState<readonly string[]>(heartbeat?.times ?? ['08:00']);
  const submit = async () => {
    if (!selection) return false;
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
    return change(() =>
      heartbeat
        ? api.invoke('heartbeat:update', heartbeat.id, input)
        : api.invoke('heartbeat:create', { ...input, enabled: true }),
    );
  };
  return (
    <FormDialog
      title={heartbeat ? `Change ${heartbeat.name}` : 'Add a heartbeat'}
      confirm={heartbeat ? 'Save' : 'Add'}
      ready={Boolean(name.trim() && selection && times.length > 0 && times.every(Boolean))}
      onSubmit={submit}
      onClose={onClose}
    >
      <label className="line">
        Name
        <input
          className="field"
          autoFocus
          maxLength={100}
          placeholder="Morning"
          value={name}
          onChange={(event) => setName(event.target.value)}
        />
      </label>
      <div className="line">
        Model
        <ModelChoice label="Model of the heartbeat" none="Choose a model" value={selection} onChange={setSelection} />
      </div>
      <TimeLines label="Times" times={times} onChange={setTimes} />
    </FormDialog>
  );
}
