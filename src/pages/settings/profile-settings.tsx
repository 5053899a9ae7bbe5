import { Plus } from 'lucide-react';
import { useState } from 'react';
import type { AgentModelSelection, ModelProfile } from '../../lib/types/app-config.ts';
import { SPEEDS, speedsOf } from '../composer/model-options.tsx';
import { findModel } from '../state/catalogs.ts';
import { selectionOf } from '../state/profiles.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { RemoveAndChange } from '../ui/remove-and-change.tsx';
import { FormDialog } from '../ui/form-dialog.tsx';
import { Segments, type Choice } from '../ui/segments.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { freeHandle } from './free-handle.ts';
import { ModelChoice, useCatalogs } from './model-choice.tsx';
import { SectionHead, Setting } from './setting.tsx';

const MAX_PROFILES = 24;
const PERMISSIONS: Choice<ModelProfile['permissionLevel']>[] = [
  { value: 'auto_review', label: 'Auto Review' },
  { value: 'full_access', label: 'Full Access' },
];

/** Model, thinking, speed and permissions under one name. */
export function ProfileSettings({ profiles }: { profiles: readonly ModelProfile[] }) {
  const { settings, notices } = useWorkspace();
  const catalogs = useCatalogs();
  const [edited, setEdited] = useState<ModelProfile | 'new' | null>(null);
  const save = async (profile: ModelProfile) =>
    settings.change({
      modelProfiles:
        edited === 'new' ? [...profiles, profile] : profiles.map((each) => (each.id === profile.id ? profile : each)),
    });
  const remove = async (profile: ModelProfile) => {
    if (!(await settings.change({ modelProfiles: profiles.filter((each) => each !== profile) }))) return;
    const restore = () =>
      settings.change({ modelProfiles: [...(settings.config.get()?.modelProfiles ?? []), profile] });
    notices.add({
      kind: 'info',
      message: `The profile “${profile.name}” is removed.`,
      action: { label: 'Bring it back', run: () => void restore() },
    });
  };
  const describe = (profile: ModelProfile): string => {
    const model = findModel(catalogs, selectionOf(profile));
    const level = model?.thinkingPresets?.find(({ id }) => id === profile.thinkingLevel)?.label.toLowerCase();
    return [
      model?.name ?? profile.modelId,
      level,
      profile.inferenceMode !== 'normal' &&
        SPEEDS.find(({ value }) => value === profile.inferenceMode)?.label.toLowerCase(),
      PERMISSIONS.find(({ value }) => value === profile.permissionLevel)?.label,
    ]
      .filter(Boolean)
      .join(', ');
  };

  return (
    <>
      <SectionHead title="Profiles">
        <button
          type="button"
          className="quiet"
          disabled={profiles.length >= MAX_PROFILES}
          onClick={() => setEdited('new')}
        >
          <Plus className="i" />
          Add a profile
        </button>
      </SectionHead>
      {profiles.length === 0 && (
        <StateLine mark="todo">
          A profile sets model, thinking and permissions of a thread in one step. It then stands among the models below
          your message.
        </StateLine>
      )}
      {profiles.map((profile) => (
        <Setting key={profile.id} name={profile.name} note={describe(profile)}>
          <span className="do">
            <RemoveAndChange
              name={profile.name}
              onRemove={() => void remove(profile)}
              onChange={() => setEdited(profile)}
            />
          </span>
        </Setting>
      ))}
      {edited && (
        <ProfileDialog
          profile={edited === 'new' ? undefined : edited}
          taken={profiles.map(({ id }) => id)}
          onSave={save}
          onClose={() => setEdited(null)}
        />
      )}
    </>
  );
}

function ProfileDialog({
  profile,
  taken,
  onSave,
  onClose,
}: {
  profile: ModelProfile | undefined;
  taken: readonly string[];
  onSave: (profile: ModelProfile) => Promise<boolean>;
  onClose: () => void;
}) {
  const [name, setName] = useState(profile?.name ?? '');
  const [selection, setSelection] = useState<AgentModelSelection | undefined>(profile && selectionOf(profile));
  const [permissionLevel, setPermissionLevel] = useState(profile?.permissionLevel ?? 'auto_review');
  const [speed, setSpeed] = useState(profile?.inferenceMode ?? 'normal');
  const catalogs = useStore(useWorkspace().catalogs.list);
  const model = selection && findModel(catalogs, selection);
  const speeds = speedsOf(model);
  const submit = async () => {
    if (!selection) return false;
    const { harnessId, providerId, modelId, accountId, thinkingLevel = 'medium' } = selection;
    return onSave({
      id: profile?.id ?? freeHandle(name, taken, 'profile'),
      name: name.trim(),
      harnessId,
      providerId,
      modelId,
      thinkingLevel,
      permissionLevel,
      inferenceMode: speeds.some(({ value }) => value === speed) ? speed : 'normal',
      ...(accountId && { accountId }),
    });
  };
  return (
    <FormDialog
      title={profile ? `Change ${profile.name}` : 'Add a profile'}
      confirm={profile ? 'Save' : 'Add'}
      ready={Boolean(name.trim() && selection)}
      onSubmit={submit}
      onClose={onClose}
    >
      <label className="line">
        Name
        <input
          className="field"
          autoFocus
          maxLength={48}
          placeholder="Deep review"
          value={name}
          onChange={(event) => setName(event.target.value)}
        />
      </label>
      <div className="line">
        Model
        <ModelChoice label="Model of the profile" none="Choose a model" value={selection} onChange={setSelection} />
      </div>
      {speeds.length > 1 && (
        <div className="line">
          Speed
          <Segments label="Speed" choices={speeds} value={speed} onChange={setSpeed} />
        </div>
      )}
      <div className="line">
        Permissions
        <Segments label="Permissions" choices={PERMISSIONS} value={permissionLevel} onChange={setPermissionLevel} />
      </div>
    </FormDialog>
  );
}
