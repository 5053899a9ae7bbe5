/*
 * Lists the model profiles and lets a person add, change and remove them. `ProfileSettings` owns
 * the writing: it gives `Entries` a line of text for each profile and a dialog, and turns what the
 * dialog saves into a new `modelProfiles` list. `ProfileDialog` works on a draft kept by
 * `useUnsavedForm` and hands over a finished profile only on submit. A profile is identified by
 * its id, which is made from the name once and then kept, so changing a profile replaces the entry
 * in its place.
 */
import type { ModelProfile } from '../../lib/types/app-config.ts';
import { SPEEDS, speedsOf } from '../composer/model-options.tsx';
import { findModel } from '../state/catalogs.ts';
import { selectionOf } from '../state/profiles.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { Segments, type Choice } from '../ui/segments.tsx';
import { TextLine } from '../ui/text-line.tsx';
import { useUnsavedForm } from '../ui/use-unsaved.ts';
import { Entries } from './entries.tsx';
import { freeHandle } from './free-handle.ts';
import { ModelChoice, useCatalogs } from './model-choice.tsx';

/**
 * From this number on the list is reported as full to `Entries`.
 */
const MAX_PROFILES = 24;
/**
 * Used twice: as the choices in the dialog and to find the label for the line under a profile's
 * name.
 */
const PERMISSIONS: Choice<ModelProfile['permissionLevel']>[] = [
  { value: 'auto_review', label: 'Auto Review' },
  { value: 'full_access', label: 'Full Access' },
];

/** Model, thinking, speed and permissions under one name. */
export function ProfileSettings({ profiles }: { profiles: readonly ModelProfile[] }) {
  const { settings, notices } = useWorkspace();
  const catalogs = useCatalogs();
  const remove = async (profile: ModelProfile) => {
    // Filters the list as it stands when the change is applied, not the one last drawn, so
    // profiles added in the meantime survive.
    const isRemoved = await settings.change(({ modelProfiles }) => ({
      modelProfiles: modelProfiles.filter(({ id }) => id !== profile.id),
    }));
    // Without a successful change there is nothing to announce or to undo.
    if (!isRemoved) return;
    // Puts back the removed object itself, with its old id, at the end of the list.
    const restore = () => settings.change(({ modelProfiles }) => ({ modelProfiles: [...modelProfiles, profile] }));
    notices.removed(`The profile “${profile.name}” is removed.`, restore);
  };
  // Joins what is known and drops the rest. Thinking "High", speed "normal" and permission
  // "auto_review" give the model name, then "high, Auto Review": normal speed is not worth a word.
  // A model missing from the catalogs is shown by its id and without a level.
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
    <Entries
      title="Profiles"
      add="Add a profile"
      isFull={profiles.length >= MAX_PROFILES}
      entries={profiles}
      about="A profile sets model, thinking and permissions of a thread in one step. It then stands among the models below your message."
      nameOf={({ name }) => name}
      noteOf={describe}
      onRemove={(profile) => void remove(profile)}
      dialog={(profile, close) => (
        <ProfileDialog
          profile={profile}
          taken={profiles.map(({ id }) => id)}
          onSave={(saved) =>
            settings.save(({ modelProfiles }) => ({
              modelProfiles: profile
                ? modelProfiles.map((each) => (each.id === saved.id ? saved : each))
                : [...modelProfiles, saved],
            }))
          }
          onClose={close}
        />
      )}
    />
  );
}

/**
 * Serves both for adding and for changing: without a `profile` the fields start from defaults and
 * a new id is made on saving.
 */
function ProfileDialog({
  profile,
  taken,
  onSave,
  onClose,
}: {
  profile: ModelProfile | undefined;
  taken: readonly string[];
  onSave: (profile: ModelProfile) => Promise<void>;
  onClose: () => void;
}) {
  // The key separates the drafts, one for each profile id and one for a new profile. Cancelling
  // calls `drop`, and submitting passes its result on to `settle`.
  const { form, change, drop, settle } = useUnsavedForm(`profile ${profile?.id ?? 'new'}`, {
    name: profile?.name ?? '',
    selection: profile && selectionOf(profile),
    permissionLevel: profile?.permissionLevel ?? 'auto_review',
    speed: profile?.inferenceMode ?? 'normal',
  });
  const { name, selection, permissionLevel, speed } = form;
  // Reads the store only, as `useCatalogs` in the parent already takes care of the loading.
  const catalogs = useStore(useWorkspace().catalogs.list);
  const model = selection && findModel(catalogs, selection);
  // Follows the chosen model. With fewer than two speeds the field is hidden, but the speed in the
  // draft is not reset when the model changes.
  const speeds = speedsOf(model);
  const submit = async () => {
    // `ready` already asks for a selection; this also narrows the type for the lines below.
    if (!selection) return false;
    // "medium" steps in only when the selection has no thinking level, because a profile is saved
    // with one.
    const { harnessId, providerId, modelId, accountId, thinkingLevel = 'medium' } = selection;
    // Renaming keeps the id. For a new profile `freeHandle` avoids the ids taken: if the name
    // comes out as "review" and both "review" and "review-2" exist, the id is "review-3". A speed
    // left over from an earlier model that the present one does not offer is saved as "normal",
    // and `accountId` is written only if there is one.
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
      onSubmit={() => submit().then(settle)}
      onCancel={drop}
      onClose={onClose}
    >
      <TextLine
        label="Name"
        autoFocus
        maxLength={48}
        placeholder="Deep review"
        value={name}
        onChange={(next) => change({ name: next })}
      />
      <div className="line">
        Model
        <ModelChoice
          label="Model of the profile"
          none="Choose a model"
          value={selection}
          onChange={(next) => change({ selection: next })}
        />
      </div>
      {speeds.length > 1 && (
        <div className="line">
          Speed
          <Segments label="Speed" choices={speeds} value={speed} onChange={(next) => change({ speed: next })} />
        </div>
      )}
      <div className="line">
        Permissions
        <Segments
          label="Permissions"
          choices={PERMISSIONS}
          value={permissionLevel}
          onChange={(next) => change({ permissionLevel: next })}
        />
      </div>
    </FormDialog>
  );
}
