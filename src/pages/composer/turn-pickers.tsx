/*
 * Shows the pickers for agent, account, model, thinking, model options and permissions, and turns
 * each choice into new thread settings. TurnPickers binds them to a thread and stores what is
 * chosen; SettingsPickers works on any settings and hands the result to its callbacks. Choices of
 * an agent or a model go through choose, which also tells onModel, while the smaller ones call
 * onChange directly. Choosing an agent may have to wait for its last model, so a counter drops a
 * choice that a later one has overtaken.
 */
import { memo, useRef } from 'react';
import { findAgent, PI_AGENT_ID } from '../../lib/agents.ts';
import type { PermissionLevel } from '../../lib/permission-level.ts';
import {
  GLOBAL_BROWSER_PROJECT_ID,
  INBOX_PROJECT_ID,
  type Thread,
  type ThreadSettings,
} from '../../lib/types/thread.ts';
import { isRemoteVantleId } from '../../lib/vantles/vantle.ts';
import { agentName } from '../harnesses/harness-facts.ts';
import { findModel, selectModel } from '../state/catalogs.ts';
import { someOf } from '../scopes/scope-facts.ts';
import { selectionOf, settingsOf } from '../state/profiles.ts';
import { saysTheSame } from '../state/says-the-same.ts';
import { firstReady } from '../state/settings-for-new.ts';
import { useSelected, useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Pick } from '../ui/pick.tsx';
import { AccountPick } from './account-pick.tsx';
import { ModelOptions } from './model-options.tsx';
import { useRemoteAgents } from './remote-agents.ts';

type PermissionChoice = { value: PermissionLevel; label: string; note: string };

const AUTO_REVIEW: PermissionChoice = {
  value: 'auto_review',
  label: 'Auto Review',
  note: 'Asks before work is lost, rights are given or private data leaves, and before unknown tools and secret files; the rest passes',
};
const FULL_ACCESS: PermissionChoice = { value: 'full_access', label: 'Full Access', note: 'Never asks' };
/** Of the agent that comes with the app: whether it asks before secret files is a setting of its own. */
const SECRETS_ASKED_NOTE = 'Asks at most before secret files';
/** Of agents that can't ask. */
const UNASKED_NOTES = {
  refused:
    'This agent can’t ask you: what loses work, gives rights or sends private data, unknown tools and secret files are refused; the rest passes',
  sandboxed: 'This agent can’t ask you, and the app refuses it nothing: only its own sandbox holds it back',
  elsewhere:
    'On another machine this agent can’t ask you, and the app refuses it nothing: only its own rules hold it back',
};

/**
 * Shown only for chats. The values stand for the boolean fileSystemMode: "all" is true, "attached"
 * is false or unset.
 */
const FILES = [
  { value: 'attached', label: 'Attached files', note: 'And a folder of its own' },
  { value: 'all', label: 'File System', note: 'Files and commands of this computer' },
] as const;

/** Who does the next turn, with which model, and how much it may do unasked. */
export const TurnPickers = memo(
  function TurnPickers({ thread }: { thread: Thread }) {
    const workspace = useWorkspace();
    const { settings = {} } = thread;
    // Threads of these two projects get the Files picker, and have no Permissions picker until the
    // whole file system is opened to them.
    const isChat = thread.projectId === INBOX_PROJECT_ID || thread.projectId === GLOBAL_BROWSER_PROJECT_ID;
    const change = (next: ThreadSettings, meant?: Promise<Thread>) =>
      void workspace.chooseSettings(thread, next, meant);
    return (
      <>
        <SettingsPickers
          thread={thread}
          settings={settings}
          onChange={change}
          onModel={(next) => void workspace.settings.followModel(next)}
          isConfined={isChat && !settings.fileSystemMode}
        />
        {isChat && (
          <Pick
            label="Files"
            choices={FILES}
            value={settings.fileSystemMode ? 'all' : 'attached'}
            onChange={(files) => change({ ...settings, fileSystemMode: files === 'all' })}
          />
        )}
      </>
    );
  },
  (before, now) =>
    before.thread.id === now.thread.id &&
    before.thread.sessionAccountId === now.thread.sessionAccountId &&
    saysTheSame(before.thread.settings, now.thread.settings),
);

export function SettingsPickers({
  thread,
  settings,
  onChange: change,
  onModel,
  isConfined = false,
}: {
  /** Whose settings they are, when that is a thread. */
  thread?: Thread;
  settings: ThreadSettings;
  /** A choice that takes a while names the thread that it was made for. */
  onChange: (next: ThreadSettings, meant?: Promise<Thread>) => void;
  /**
   * Called after onChange, and only for a choice of agent or model, not for thinking, account or
   * permissions.
   */
  onModel?: (next: ThreadSettings) => void;
  /** Whoever may only touch what they are given always asks first. */
  isConfined?: boolean;
}) {
  const workspace = useWorkspace();
  const { api, catalogs, harnesses, notices, open, settings: preferences, threads } = workspace;
  /** Goes up with each choice of an agent or a model, of which the last one holds. */
  const choices = useRef(0);
  const profiles = useSelected(preferences.config, (config) => config?.modelProfiles) ?? [];
  const list = useStore(catalogs.list);
  const reading = useStore(catalogs.reading);
  const rows = useStore(harnesses.rows);
  const remote = useRemoteAgents(settings.vantleId);

  // The set keeps the first of equal ids, so agents with several catalogs appear once. The current
  // agent is added even if no catalog names it, as the picker could not show its value otherwise.
  const harnessIds = [
    ...new Set([
      ...list.map((catalog) => catalog.harnessId),
      ...remote,
      ...(settings.harnessId ? [settings.harnessId] : []),
    ]),
  ];
  const nameOf = (id: string) => agentName(rows, id);
  /** Why an agent offers nothing, or not all that it has. */
  const problemOf = (id: string) =>
    list.find((catalog) => catalog.harnessId === id && catalog.catalogStatus === 'unavailable')?.catalogMessage;
  // One agent can have several catalogs, one for each provider. The model list then names the
  // catalog beside each model.
  const offered = list.filter((catalog) => catalog.harnessId === settings.harnessId);
  const model = findModel(list, settings);
  // The agent's own default is in no catalog, so it needs a label and an entry of its own in the
  // model list.
  const ownModel = !model && settings.modelId === OWN_MODEL ? 'Default model' : undefined;
  const levels = model?.thinkingPresets ?? [];
  const level = levels.find((preset) => preset.id === settings.thinkingLevel);

  // Raising the counter here makes a choice of an agent that is still waiting give up, since this
  // one is newer.
  const choose = (next: ThreadSettings, meant?: Promise<Thread>) => {
    choices.current += 1;
    change(next, meant);
    onModel?.(next);
  };
  /** The model that an agent had last in this thread, if it is still offered. */
  const lastModelOf = async (harnessId: string) => {
    // Only the conversation that is open has its messages at hand; for settings without a thread,
    // or a thread that isn't open, there is no last model.
    const shown = open.get();
    if (!thread || shown?.threadId !== thread.id) return undefined;
    // A model that is no longer in the catalogs is passed over, and the search goes on to one used
    // earlier.
    const isMeant = (each: Pick<ThreadSettings, 'harnessId' | 'providerId' | 'modelId'>) =>
      each.harnessId === harnessId && findModel(list, each) !== undefined;
    const last = shown.conversation.shown.get().messages.findLast(isMeant);
    // The newest message found is only final when the conversation is loaded up to its end.
    // Otherwise the recorded usage is asked, and the message found serves if that fails or names
    // nothing usable.
    const load = shown.conversation.load.get();
    // Of a long conversation only a part is there, and its messages may have been deleted.
    if (last && load.state === 'ready' && !load.hasNewer) return last;
    const used = await api.invoke('thread:harnessUsage', thread.projectId, thread.id).catch(() => []);
    return used.find(isMeant) ?? last;
  };
  const chooseHarness = async (harnessId: string) => {
    // Takes a number before the wait. If the user picks B and then A again while B waits, the
    // counter has moved on and B is dropped.
    const choice = (choices.current += 1);
    // Taken before the wait too, so that the choice keeps the thread it was made for.
    const meant = thread && workspace.meant(thread);
    const before = await lastModelOf(harnessId);
    if (choice !== choices.current) return;
    // Read again after the wait, because a thinking level or permission chosen meanwhile would be
    // overwritten by the settings of the render that started this.
    const now = (thread && threads.get(thread.id)?.settings) ?? settings;
    const its = list.filter((each) => each.harnessId === harnessId);
    // With a last model its provider's catalog is taken; without one the first ready catalog, and
    // of that its first model.
    const catalog = before ? its.find((each) => each.id === before.providerId) : firstReady(its, rows ?? []);
    const chosen = before ? findModel(list, before) : catalog?.models[0];
    // A remote agent without a catalog here is no error: it is chosen with its own default model.
    if (!catalog && remote.includes(harnessId)) return choose(withItsOwnModel(harnessId, now), meant);
    if (!catalog || !chosen) {
      const problem = problemOf(harnessId);
      // While catalogs are still being read, a missing model is only news. A known problem of the
      // agent is told as an error even then.
      return reading && !problem
        ? notices.add({ kind: 'info', message: `${nameOf(harnessId)} is still being asked for its models.` })
        : notices.add({ kind: 'error', message: problem ?? `${nameOf(harnessId)} offers no model.` });
    }
    // Picking the agent that is already set changes nothing, so its model and thinking level stay.
    if (harnessId !== now.harnessId) choose(selectModel(catalog, chosen, now), meant);
  };
  const lookForModels = () =>
    void notices.attempt(async () => {
      const found = await catalogs.refresh();
      const message = found.length > 0 ? `New models: ${someOf(found)}.` : 'No new model was found.';
      notices.add({ kind: 'info', message });
    });
  const chooseModel = (key: string) => {
    // Has to come before readKey, which would throw on this value because it isn't JSON.
    if (key === LOOK_AGAIN) return lookForModels();
    const profile = profiles.find(({ id }) => keyOf(PROFILE, id) === key);
    // A profile may belong to another agent than the current one, so its catalog is sought in the
    // whole list and not in offered. If it is gone, nothing changes.
    const its = profile && list.find((each) => each.harnessId === profile.harnessId && each.id === profile.providerId);
    if (profile) return its ? choose(settingsOf(profile, its, settings)) : undefined;
    const [providerId, modelId] = readKey(key);
    const catalog = offered.find((each) => each.id === providerId);
    const chosen = catalog?.models.find((each) => each.id === modelId);
    // The entry for the agent's default model has the key ["","default"]. If no catalog offers
    // that pair, picking it leaves the settings as they are.
    if (catalog && chosen) choose(selectModel(catalog, chosen, settings));
  };

  // With no agent at all there is nothing to pick, so a line of text takes the place of every
  // picker.
  if (!harnessIds.length)
    return (
      <span className="fact none">
        {reading ? 'Asking the agents for their models' : 'No agent offers a model yet'}
      </span>
    );
  return (
    <>
      <span className="joined">
        <Pick
          label="Agent"
          choices={harnessIds.map((id) => ({
            value: id,
            label: nameOf(id),
            note: problemOf(id) ?? (findAgent(id)?.asksNoPermission ? 'Can’t ask you for permission' : undefined),
          }))}
          value={settings.harnessId ?? ''}
          onChange={(id) => void chooseHarness(id)}
        >
          <b>{settings.harnessId ? nameOf(settings.harnessId) : 'Choose an agent'}</b>
        </Pick>
        <AccountPick
          key={thread?.id}
          thread={thread}
          settings={settings}
          onChange={(accountId) => change({ ...settings, accountId })}
        />
      </span>
      <span className="joined">
        {settings.harnessId && (
          <Pick
            label="Model"
            value={keyOf(settings.providerId, settings.modelId)}
            onChange={chooseModel}
            choices={[
              ...(ownModel ? [{ value: keyOf(settings.providerId, settings.modelId), label: ownModel }] : []),
              ...profiles
                .filter((profile) => findModel(list, selectionOf(profile)))
                .map((profile) => ({ value: keyOf(PROFILE, profile.id), label: profile.name, fact: 'Profile' })),
              ...offered.flatMap((catalog) =>
                catalog.models.map((each) => ({
                  value: keyOf(catalog.id, each.id),
                  label: each.name,
                  ...(offered.length > 1 && { fact: catalog.name }),
                })),
              ),
              { value: LOOK_AGAIN, label: 'Look for new models' },
            ]}
          >
            <b>{model?.name.replace(/ \(recommended\)$/i, '') ?? ownModel ?? settings.modelId ?? 'Choose a model'}</b>
          </Pick>
        )}
        {levels.length > 0 && (
          <Pick
            label="Thinking"
            value={settings.thinkingLevel ?? ''}
            onChange={(thinkingLevel) => change({ ...settings, thinkingLevel })}
            choices={levels.map((preset) => ({ value: preset.id, label: preset.label }))}
          >
            <span>{(level?.label ?? 'thinking').toLowerCase()}</span>
          </Pick>
        )}
        <ModelOptions model={model} settings={settings} onChange={change} />
      </span>
      {!isConfined && (
        <Pick
          label="Permissions"
          choices={permissionsOf(settings)}
          value={settings.permissionLevel ?? 'auto_review'}
          onChange={(permissionLevel) => change({ ...settings, permissionLevel })}
        />
      )}
    </>
  );
}

function permissionsOf({ harnessId = '', vantleId }: ThreadSettings): PermissionChoice[] {
  const agent = findAgent(harnessId);
  const isElsewhere = isRemoteVantleId(vantleId);
  // Being elsewhere is looked at first: an agent that doesn't ask on other machines gets that
  // note, whatever it does on this one. An agent that findAgent doesn't know counts as not asking
  // there.
  const unasked = isElsewhere && !agent?.asksElsewhere ? 'elsewhere' : agent?.asksNoPermission;
  // Both levels are offered in each case, and only their notes differ. The shared objects are
  // copied for another note, never changed.
  return [
    unasked ? { ...AUTO_REVIEW, note: UNASKED_NOTES[unasked] } : AUTO_REVIEW,
    harnessId === PI_AGENT_ID && !isElsewhere ? { ...FULL_ACCESS, note: SECRETS_ASKED_NOTE } : FULL_ACCESS,
  ];
}

/** Leaves the choice to the agent. */
const OWN_MODEL = 'default';

/** Only agents of this computer tell which models they offer. */
function withItsOwnModel(harnessId: string, before: ThreadSettings): ThreadSettings {
  // These five belong to the agent or provider before and would mean nothing to the new one.
  // Everything else, such as the permission level, is carried over.
  const {
    providerId: _provider,
    thinkingLevel: _level,
    inferenceMode: _mode,
    contextWindow: _window,
    accountId: _account,
    ...rest
  } = before;
  return { ...rest, harnessId, modelId: OWN_MODEL };
}

/** No provider is called that. */
const PROFILE = ':profile';
/**
 * Can't be equal to a key of keyOf, since those are JSON arrays and begin with a bracket.
 */
const LOOK_AGAIN = ':look-again';
/**
 * JSON keeps the two ids apart whatever characters they contain: "a/b" and "c" become ["a/b","c"].
 * A missing id becomes an empty string, so unset settings have a valid key too.
 */
const keyOf = (providerId = '', modelId = ''): string => JSON.stringify([providerId, modelId]);

function readKey(key: string): string[] {
  // JSON that is not an array gives an empty list, so both ids are undefined and no catalog
  // matches.
  const value: unknown = JSON.parse(key);
  return Array.isArray(value) ? value.map(String) : [];
}
