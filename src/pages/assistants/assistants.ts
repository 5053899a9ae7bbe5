import {
  ASSISTANT_PLACEHOLDER_NAME,
  assistantIsOrvo,
  assistantKnowledgeComplete,
  ORVO_ASSISTANT_ID,
} from '../../lib/assistants/assistant.ts';
import { sortAssistants } from '../../lib/assistants/order.ts';
import { isOrvoConversation, ORVO_THREAD_ID } from '../../lib/assistants/orvo.ts';
import { type AssistantRecap, patchOfRecap } from '../../lib/assistants/recap.ts';
import type {
  Assistant,
  AssistantModelSelection,
  AssistantPatch,
  SkippedAssistantRun,
} from '../../lib/types/assistant.ts';
import { ASSISTANT_SPACE_ID, type Thread, type ThreadBoundScope, type ThreadSettings } from '../../lib/types/thread.ts';
import { isAssistantRunThread, isAssistantSetupThread } from '../../lib/workspace/thread-roles.ts';
import { archive } from '../state/archive.ts';
import { sentenceOf } from '../state/notices.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { settingsForNew } from '../state/settings-for-new.ts';
import { Store } from '../state/store.ts';
import { isUntouched } from '../state/threads.ts';
import type { Workspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import type { Answer } from '../ui/use-answer.ts';
import { unattendedOf } from '../unattended/unattended.ts';

/** The assistants of the window, and what can be done with them. */
export class Assistants {
  /** In the order of the left column. */
  readonly list = new Store<Answer<readonly Assistant[]> | null>(null);
  readonly skipped = new Store<readonly SkippedAssistantRun[]>([]);
  /** What was said last with each. */
  readonly previews = new Store<ReadonlyMap<string, string>>(new Map());
  /** Own pictures, by the assistant and the name of its file. */
  readonly pictures = new Store<ReadonlyMap<string, string>>(new Map());
  /** Whether somebody sets up a new one, and whose name or look is being changed. */
  readonly begun = new Store(false);
  readonly edited = new Store<{ id: string; kind: 'rename' | 'look' } | null>(null);
  readonly #workspace: Workspace;
  readonly #asked = new Set<string>();

  constructor(workspace: Workspace) {
    this.#workspace = workspace;
    const { api } = workspace;
    api.on('assistant:changed', (assistants) => this.#show(assistants));
    api.on('assistant:skippedAssistantRunsChanged', (runs) => this.skipped.set(runs));
    api.on('archive:changed', (kind) => {
      if (kind === 'assistant') void this.load();
    });
    unattendedOf(workspace).load();
    void this.load();
  }

  async load(): Promise<void> {
    const { api, threads } = this.#workspace;
    try {
      const [assistants, skipped] = await Promise.all([
        api.invoke('assistant:list'),
        api.invoke('assistant:listSkippedRuns'),
        // A task that has not run for long is not among the threads that a window begins with.
        threads.putRead(() => api.invoke('assistant:listTasks')),
      ]);
      this.skipped.set(skipped);
      this.#show(assistants);
    } catch (error) {
      if (!this.list.get()?.value) this.list.set({ failure: sentenceOf(error) });
    }
  }

  async loadPreviews(): Promise<void> {
    const previews = await this.#workspace.api.invoke('assistant:listPreviews').catch(() => []);
    this.previews.set(new Map(previews.map(({ assistantId, text }) => [assistantId, text])));
  }

  get(id: string | undefined): Assistant | undefined {
    return this.list.get()?.value?.find((assistant) => assistant.id === id);
  }

  async loadPicture({ id, icon }: Assistant): Promise<void> {
    const key = `${id}/${icon}`;
    if (!icon || this.#asked.has(key)) return;
    this.#asked.add(key);
    const picture = await this.#workspace.api.invoke('assistant:getIcon', id).catch(() => null);
    if (picture) this.pictures.update((pictures) => new Map(pictures).set(key, picture));
  }

  /** Its page; before it knows what to do, the conversation in which it learns that. Orvo is only talked with. */
  open(assistant: Assistant): void {
    if (assistantIsOrvo(assistant) || !assistantKnowledgeComplete(assistant)) void this.openSetup(assistant);
    else this.#workspace.navigation.openPage('assistant', assistant.id);
  }

  async #openOrvo(): Promise<Thread | undefined> {
    const { api, notices } = this.#workspace;
    await this.#workspace.openFrom(ASSISTANT_SPACE_ID, ORVO_THREAD_ID);
    const thread = this.#workspace.threads.get(ORVO_THREAD_ID);
    // Orvo speaks first, and only once.
    if (thread && !thread.settings?.orvoIntroAskedAt)
      void notices.attempt(async () => {
        await this.#workspace.requireModel(thread);
        await api.invoke('assistant:startOrvoSetup');
      });
    return thread;
  }

  newOrvoConversation(): Promise<void> {
    const untouched = this.#untouched([...this.#workspace.threads.all.get().values()].filter(isOrvoConversation));
    return this.#begin(
      ORVO_ASSISTANT_ID,
      async () => untouched ?? this.#workspace.api.invoke('assistant:createOrvoConversation'),
    );
  }

  /** In which nothing was said or typed. */
  #untouched(threads: readonly Thread[]): Thread | undefined {
    const { drafts } = this.#workspace;
    return threads.find((thread) => isUntouched(thread) && !thread.lastRunAt && !drafts.holds(thread));
  }

  async #begin(assistantId: string, make: () => Promise<Thread>): Promise<void> {
    const { notices, threads } = this.#workspace;
    await this.#workspace.beginThread(assistantId, async () => {
      const thread = await notices.attempt(make);
      if (thread) threads.put([thread]);
      return thread;
    });
  }

  // Setting one up

  /** Makes an assistant and opens the conversation in which it is told what to do. Fails with the reason. */
  async create(name: string, description: string): Promise<void> {
    const { api, navigation, notices, threads } = this.#workspace;
    const hasGoneOn = navigation.watch();
    const primary = this.#modelForNew();
    const { assistant, knowledgeThread } = await api.invoke('assistant:create', {
      name: name.trim() || ASSISTANT_PLACEHOLDER_NAME,
      ...(description.trim() && { description: description.trim() }),
      // Whether it runs by the clock is agreed in the conversation.
      scheduled: false,
      ...(primary && { agents: { primary, fallbacks: [] } }),
    });
    threads.put([knowledgeThread]);
    this.#workspace.openMade(knowledgeThread, hasGoneOn);
    void notices.attempt(async () => {
      const { settings } = await this.#workspace.requireModel(knowledgeThread);
      const model = modelOf(settings);
      // Nobody had asked the agents for their models yet.
      if (!assistant.agents && model) await this.update(assistant.id, { agents: { primary: model, fallbacks: [] } });
      await api.invoke('assistant:startSetup', assistant.id);
    });
  }

  /** What a new assistant thinks with until its owner says otherwise. */
  #modelForNew(): AssistantModelSelection | undefined {
    return modelOf(settingsForNew(this.#workspace, ASSISTANT_SPACE_ID));
  }

  /** The conversation in which an assistant learns what to do, brought back if it was put away. Orvo has only its own. */
  async openSetup(assistant: Assistant): Promise<Thread | undefined> {
    if (assistantIsOrvo(assistant)) return this.#openOrvo();
    const { api, navigation, notices, threads } = this.#workspace;
    const hasGoneOn = navigation.watch();
    const thread = await notices.attempt(() => api.invoke('assistant:setKnowledgeHidden', assistant.id, false));
    if (!thread) return undefined;
    threads.put([thread]);
    if (!hasGoneOn()) navigation.openThread(thread.id);
    return thread;
  }

  async openScheduleSetup(assistant: Assistant): Promise<void> {
    const { api, notices } = this.#workspace;
    if (await this.openSetup(assistant))
      await notices.attempt(() => api.invoke('assistant:startScheduleSetup', assistant.id));
  }

  /** Brings what the agent presented into force. */
  async saveRecap(thread: Thread, recap: AssistantRecap): Promise<boolean> {
    const { api, notices } = this.#workspace;
    const before = this.get(thread.assistantId);
    if (!before) return false;
    const saved = await notices.attempt(async () => {
      const library = await api.invoke('utilities:list');
      return api.invoke('assistant:update', before.id, {
        ...patchOfRecap(recap, before, library),
        authoringThreadId: thread.id,
      });
    });
    if (!saved) return false;
    this.#put(saved);
    if (assistantKnowledgeComplete(before)) notices.say(`${saved.name} works like this now.`);
    else await notices.attempt(() => api.invoke('assistant:postSetup', before.id));
    return true;
  }

  // Changing one

  async change(id: string, patch: AssistantPatch): Promise<void> {
    await this.#workspace.notices.attempt(() => this.update(id, patch));
  }

  /** Fails with the reason. */
  async update(id: string, patch: AssistantPatch): Promise<void> {
    this.#put(await this.#workspace.api.invoke('assistant:update', id, patch));
  }

  async setPinned({ id }: Assistant, pinned: boolean): Promise<void> {
    const { api, notices } = this.#workspace;
    await notices.attempt(async () => this.#put(await api.invoke('assistant:setPinned', id, pinned)));
  }

  /** A picture of null stands for none; an absent one stays as it is. Fails with the reason. */
  async changeLook(
    id: string,
    look: Pick<AssistantPatch, 'color' | 'iconType' | 'customSvg'>,
    picture: Uint8Array | null | undefined,
  ): Promise<void> {
    const { api } = this.#workspace;
    let changed = await api.invoke('assistant:update', id, look);
    if (picture) changed = await api.invoke('assistant:setIcon', id, { data: picture });
    else if (picture === null && changed.icon) changed = await api.invoke('assistant:clearIcon', id);
    this.#put(changed);
  }

  /** Those among which this one can change its place: pinned ones stand by the time of their pin. */
  around(assistant: Assistant): readonly Assistant[] {
    return assistant.builtin || assistant.pinned
      ? [assistant]
      : (this.list.get()?.value ?? []).filter(({ builtin, pinned }) => !builtin && !pinned);
  }

  /** The list shows the new order at once. */
  async sort(assistants: readonly Assistant[]): Promise<void> {
    const { api, notices } = this.#workspace;
    const before = this.list.get()?.value ?? [];
    const places = new Map(assistants.map(({ id }, index) => [id, index]));
    this.#show(
      before.map((assistant) => {
        const sortOrder = places.get(assistant.id);
        return sortOrder === undefined ? assistant : { ...assistant, sortOrder };
      }),
    );
    const sorted = await notices.attempt(() => api.invoke('assistant:reorder', [...places.keys()]));
    if (!sorted) this.#show(before);
  }

  moveTo(assistant: Assistant, place: number): Promise<void> {
    const others = this.around(assistant).filter(({ id }) => id !== assistant.id);
    return this.sort(others.toSpliced(Math.max(0, place), 0, assistant));
  }

  async step(assistant: Assistant, by: 1 | -1): Promise<void> {
    const around = this.around(assistant);
    const to = around.findIndex(({ id }) => id === assistant.id) + by;
    if (to >= 0 && to < around.length) await this.moveTo(assistant, to);
  }

  async archive({ id, name }: Assistant): Promise<void> {
    const { api, navigation, notices } = this.#workspace;
    const told = `${name} is archived, and begins no run until it is back.`;
    const restore = () =>
      notices.attempt(async () => {
        await api.invoke('archive:set', 'assistant', id, false);
        await this.load();
        navigation.openPage('assistant', id);
      });
    if (!(await archive(api, notices, { kind: 'assistant', id, told }, restore))) return;
    await this.load();
    this.#leave(id);
  }

  async delete({ id, name }: Assistant): Promise<void> {
    const { api, notices } = this.#workspace;
    await notices.attempt(async () => {
      const { taskCount, runCount, artifactsRemoved } = await api.invoke('assistant:delete', id);
      this.#leave(id);
      const rest = artifactsRemoved ? '' : ' Some of its files could not be deleted.';
      notices.add({
        kind: 'info',
        message: `${name} is deleted, with ${count(taskCount, 'task')} and ${count(runCount, 'run')}.${rest}`,
      });
    });
  }

  #leave(id: string): void {
    const { navigation } = this.#workspace;
    const { sheet } = navigation.place.get();
    if (sheet?.kind === 'page' && sheet.subject?.split(' ')[0] === id) navigation.closeSheet();
  }

  // Its work

  tasksOf({ id }: Assistant, all = this.#workspace.threads.all.get()): Thread[] {
    return [...all.values()]
      .filter((thread) => thread.assistantId === id && isTask(thread))
      .toSorted((one, other) => one.createdAt - other.createdAt);
  }

  /** One that waits for its time, or for a word. Fails with the reason. */
  async addTask(assistant: Assistant, title: string): Promise<void> {
    const { api, notices, threads } = this.#workspace;
    const settings = this.#settingsOf(assistant);
    const task = await api.invoke('thread:create', {
      projectId: ASSISTANT_SPACE_ID,
      providerId: settings?.providerId || 'default',
      title,
      titleSource: 'manual',
      assistantId: assistant.id,
      ...(settings && { settings }),
    });
    threads.put([task]);
    // Whoever has no agent yet has the task all the same.
    void notices.attempt(() => this.#workspace.requireModel(task));
  }

  /** A conversation with the assistant, which takes its name from what is said first. */
  talk(assistant: Assistant): Promise<void> {
    const untouched = this.#untouched(this.tasksOf(assistant));
    const settings = this.#settingsOf(assistant);
    return this.#begin(
      assistant.id,
      async () =>
        untouched ??
        this.#workspace.api.invoke('thread:create', {
          projectId: ASSISTANT_SPACE_ID,
          providerId: settings?.providerId || 'default',
          title: 'New task',
          assistantId: assistant.id,
          // What is said once is not meant for every morning.
          scheduled: false,
          ...(settings && { settings }),
        }),
    );
  }

  /** Everything that it does by itself; what was asked for once is not done again. */
  async runNow({ id }: Assistant): Promise<void> {
    const { api, notices, threads } = this.#workspace;
    await notices.attempt(() => threads.putRead(() => api.invoke('assistant:runNow', id)));
  }

  async runTask(task: Thread): Promise<void> {
    const { api, notices, threads } = this.#workspace;
    await notices.attempt(() => threads.putRead(async () => [await api.invoke('assistant:runTaskNow', task.id)]));
  }

  async setTaskScheduled(task: Thread, scheduled: boolean | null): Promise<void> {
    const { api, notices, threads } = this.#workspace;
    const changed = await notices.attempt(() => api.invoke('assistant:setTaskScheduled', task.id, scheduled));
    if (changed) threads.put([changed]);
  }

  /** Another assistant does the task from now on. */
  async assignTask(task: Thread, { id }: Assistant): Promise<void> {
    const { api, notices, threads } = this.#workspace;
    const changed = await notices.attempt(() => api.invoke('assistant:assignTask', task.id, id));
    if (changed) threads.put([changed]);
  }

  /** The task works in a project's scope from now on, or in a folder of its own. Fails with the reason. */
  async placeTask({ projectId, id }: Thread, boundScope: ThreadBoundScope | null): Promise<void> {
    const { api, threads } = this.#workspace;
    const own = boundScope ? {} : { workingDirectory: '' };
    threads.put([await api.invoke('thread:update', projectId, id, { boundScope, ...own })]);
  }

  async skip(assistant: Assistant, what: 'next' | 'today'): Promise<void> {
    const { api, notices } = this.#workspace;
    const channel = what === 'next' ? 'assistant:skipNextRun' : 'assistant:skipRunsToday';
    await notices.attempt(() => api.invoke(channel, assistant.id));
  }

  #settingsOf({ agents }: Assistant): ThreadSettings | undefined {
    const settings = agents?.primary ?? settingsForNew(this.#workspace, ASSISTANT_SPACE_ID);
    return settings && { permissionLevel: 'auto_review', ...settings };
  }

  #put(changed: Assistant): void {
    const list = this.list.get()?.value ?? [];
    this.#show(list.map((assistant) => (assistant.id === changed.id ? changed : assistant)));
  }

  #show(assistants: readonly Assistant[]): void {
    this.list.set({ value: sortAssistants(assistants) });
  }
}

export const assistantsOf = perWorkspace((workspace) => new Assistants(workspace));

/** Neither a run nor the conversation in which the assistant learns. */
export const isTask = (thread: Thread): boolean => !isAssistantRunThread(thread) && !isAssistantSetupThread(thread);

export function modelOf(settings: ThreadSettings | undefined): AssistantModelSelection | undefined {
  const { harnessId, providerId, modelId, accountId, thinkingLevel, inferenceMode, contextWindow } = settings ?? {};
  if (!harnessId || !providerId || !modelId) return undefined;
  return {
    harnessId,
    providerId,
    modelId,
    ...(accountId && { accountId }),
    ...(thinkingLevel && { thinkingLevel }),
    ...(inferenceMode && { inferenceMode }),
    ...(contextWindow && { contextWindow }),
  };
}
