/*
 * Creates and maintains the built-in orchestrator and its conversations in the assistant space.
 * The bootstrap ensures the assistant first, then looks up the main conversation by its fixed id,
 * and either repairs it or creates it. Further conversations take their settings from the one used
 * last that has any, or from a fallback model. Both ways of creating end in the same helper, which
 * ties the thread to the assistant and pins it.
 */
import { ORVO_ASSISTANT_ID } from '../../../lib/assistants/assistant.ts';
import {
  isOrvoConversation,
  ORVO_ACCENT_COLOR,
  ORVO_NAME,
  ORVO_PURPOSE,
  ORVO_THREAD_ID,
} from '../../../lib/assistants/orvo.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { AssistantAgents } from '../../../lib/types/assistant.ts';
import {
  ASSISTANT_SPACE_ID,
  type CreateThreadInput,
  type Thread,
  type ThreadModelSelection,
  type ThreadSettings,
} from '../../../lib/types/thread.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import { Logger } from '../../base/logger.ts';
import type { ThreadManager } from '../../threads/thread-manager.ts';
import type { StorageEngine } from '../../storage/storage-engine.ts';
import type { AssistantManager, NewAssistantInput } from '../assistant-manager.ts';
import { isRetiredOrvoKnowledge, ORVO_KNOWLEDGE } from './orvo-knowledge.ts';

const DEFAULT_TITLE = 'New Thread';
/**
 * Bounds the search for a free title; beyond it, titles may repeat.
 */
const HIGHEST_TITLE_NUMBER = 499;

type Threads = Pick<ThreadManager, 'getThread' | 'createThread' | 'updateThread' | 'updateSettings' | 'setPinned'>;

interface OrvoStores {
  assistantManager: Pick<AssistantManager, 'ensureBuiltinAssistant' | 'getAssistant' | 'updateAssistant'>;
  threadManager: Threads;
  storage: Pick<StorageEngine, 'getConfig'>;
}

interface OrvoBootstrap {
  /** The pinned conversation; null after a failure. */
  thread: Thread | null;
  assistantCreated: boolean;
  threadCreated: boolean;
  threadSettingsRepaired: boolean;
}

/**
 * Without `agents` the key is left out altogether, so the seed does not carry an undefined value.
 */
export function orvoAssistantSeed(agents?: AssistantAgents): NewAssistantInput {
  return {
    name: ORVO_NAME,
    description: `Your orchestrator. ${ORVO_PURPOSE}`,
    scheduled: false,
    color: ORVO_ACCENT_COLOR,
    knowledge: ORVO_KNOWLEDGE,
    connections: [],
    ...(agents && { agents }),
    builtin: true,
  };
}

/** Orvo only reads its roster and hands work over, so it needs neither much thought nor many rights. */
export function orvoThreadSettings({ thinkingLevel, ...selection }: ThreadModelSelection): ThreadSettings {
  // The level is taken out of the selection so that `minimal` fills in only when none was chosen;
  // a chosen level stays. The fields after it are fixed, whatever the selection says.
  return withoutAbsent<ThreadSettings>({
    ...selection,
    thinkingLevel: thinkingLevel ?? 'minimal',
    permissionLevel: 'auto_review',
    assignmentMode: false,
    loopMode: false,
  });
}

/** Makes Orvo and its pinned conversation exist, and leaves alone what the user changed. Never rejects. */
export async function ensureOrvoOrchestrator({
  assistantManager,
  threadManager,
  storage,
}: OrvoStores): Promise<OrvoBootstrap> {
  try {
    // May be unset. The assistant is then seeded without agents and the conversation gets no
    // settings, which a later run can add through `repair`.
    const primary = (await storage.getConfig()).agentDefaults.seniorEngineer;
    const { created } = assistantManager.ensureBuiltinAssistant(
      orvoAssistantSeed(primary && { primary, fallbacks: [] }),
    );
    // Only a text recognised as retired is replaced, so knowledge that the user wrote survives
    // each start.
    if (isRetiredOrvoKnowledge(assistantManager.getAssistant(ORVO_ASSISTANT_ID)?.knowledge ?? ''))
      await assistantManager.updateAssistant(ORVO_ASSISTANT_ID, { knowledge: ORVO_KNOWLEDGE });
    const settings = primary && orvoThreadSettings(primary);
    // The fixed id keeps this repeatable: a second run finds the thread of the first and creates
    // no other.
    const stored = await threadManager.getThread(ASSISTANT_SPACE_ID, ORVO_THREAD_ID);
    if (stored)
      return { assistantCreated: created, threadCreated: false, ...(await repair(threadManager, stored, settings)) };
    const thread = await createPinned(threadManager, {
      id: ORVO_THREAD_ID,
      title: ORVO_NAME,
      titleSource: 'manual',
      settings,
    });
    return { thread, assistantCreated: created, threadCreated: true, threadSettingsRepaired: false };
  } catch (error) {
    Logger.error('Orvo bootstrap failed', { error: errorText(error) });
    // The flags tell nothing about how far the attempt came: they are false even if the assistant
    // was created before a later step failed.
    return { thread: null, assistantCreated: false, threadCreated: false, threadSettingsRepaired: false };
  }
}

/** One more conversation with Orvo. It can run at once when one of the others can, or by the fallback. */
export async function createOrvoConversation({
  threadManager,
  fallback,
}: {
  threadManager: Threads & Pick<ThreadManager, 'listThreads'>;
  fallback: ThreadModelSelection | null;
}): Promise<Thread> {
  const others = await listOrvoConversations(threadManager);
  // The list is sorted by last use, so the first thread with settings is the latest usable one.
  // With neither such a thread nor a fallback, the conversation starts without settings.
  const settings =
    others.find((thread) => thread.settings)?.settings ?? (fallback ? orvoThreadSettings(fallback) : undefined);
  return createPinned(threadManager, {
    title: nextConversationTitle(others),
    settings: settings && ownSettings(settings),
  });
}

/** The one used last first. */
async function listOrvoConversations(threadManager: Pick<ThreadManager, 'listThreads'>): Promise<Thread[]> {
  const threads = await threadManager.listThreads(ASSISTANT_SPACE_ID);
  // `toSorted` returns a new array and leaves its source alone. Activity at 300 comes before
  // activity at 100, since 100 - 300 is negative.
  return threads.filter(isOrvoConversation).toSorted((a, b) => b.lastActivity - a.lastActivity);
}

/**
 * Takes the lowest free number, filling gaps: with "New Thread" and "New Thread 3" taken, the
 * result is "New Thread 2". The plain title counts as the first, so numbering starts at 2.
 */
export function nextConversationTitle(taken: readonly Pick<Thread, 'title'>[]): string {
  // Trimmed, so a title with a stray space at its end still counts as taken.
  const titles = new Set(taken.map(({ title }) => title.trim()));
  if (!titles.has(DEFAULT_TITLE)) return DEFAULT_TITLE;
  for (let number = 2; number <= HIGHEST_TITLE_NUMBER; number += 1) {
    const title = `${DEFAULT_TITLE} ${number}`;
    if (!titles.has(title)) return title;
  }
  // Reached when the plain title and the numbers 2 to 499 are all taken. A repeated title does no
  // harm to identity, as threads are told apart by id.
  return DEFAULT_TITLE;
}

/**
 * Writes only what is missing or wrong, so an intact conversation is read but not updated.
 */
async function repair(
  threadManager: Threads,
  stored: Thread,
  settings: ThreadSettings | undefined,
): Promise<Pick<OrvoBootstrap, 'thread' | 'threadSettingsRepaired'>> {
  const { title, titleSource, assistantId, groupParticipants, groupTitle } = stored;
  // Settings that exist are never touched, even when the configured model has changed since; only
  // a thread without any receives them.
  const threadSettingsRepaired = !stored.settings && settings !== undefined;
  if (threadSettingsRepaired) await threadManager.updateSettings(ASSISTANT_SPACE_ID, ORVO_THREAD_ID, settings);
  // A title set by hand stays, whatever it says. Only one from another source is put back to the
  // name, and is then marked `manual` so that the next run leaves it alone.
  const isMistitled = titleSource !== 'manual' && title !== ORVO_NAME;
  // The assistant has to be the thread's own and also the first participant, and a group title
  // must be there; if one of these fails, all three are written together.
  const isStray = assistantId !== ORVO_ASSISTANT_ID || groupParticipants?.[0] !== ORVO_ASSISTANT_ID || !groupTitle;
  if (isMistitled || isStray)
    await threadManager.updateThread(ASSISTANT_SPACE_ID, ORVO_THREAD_ID, {
      assistantId: ORVO_ASSISTANT_ID,
      groupParticipants: [ORVO_ASSISTANT_ID],
      groupTitle: groupTitle || title,
      ...(isMistitled && { title: ORVO_NAME, titleSource: 'manual' }),
    });
  // Read again because the updates above do not change `stored`. That earlier copy serves only if
  // the thread cannot be found any more.
  return {
    thread: (await threadManager.getThread(ASSISTANT_SPACE_ID, ORVO_THREAD_ID)) ?? stored,
    threadSettingsRepaired,
  };
}

/** Pinned, so that it never makes room for another thread. */
async function createPinned(
  threadManager: Threads,
  {
    settings,
    ...input
  }: Pick<CreateThreadInput, 'id' | 'title' | 'titleSource'> & { settings: ThreadSettings | undefined },
): Promise<Thread> {
  // Created first and pinned second, as pinning needs the id. The thread returned is the one from
  // the pinning step.
  const { id } = await threadManager.createThread({
    ...input,
    projectId: ASSISTANT_SPACE_ID,
    providerId: settings?.providerId ?? '',
    assistantId: ORVO_ASSISTANT_ID,
    groupParticipants: [ORVO_ASSISTANT_ID],
    groupTitle: input.title,
    ...(settings && { settings }),
  });
  return threadManager.setPinned(ASSISTANT_SPACE_ID, id, true);
}

/** Without what the app noted of the other conversation. */
function ownSettings({
  orvoIntroAskedAt: _asked,
  stoppedByUserAt: _stopped,
  formerDirectories: _left,
  ...settings
}: ThreadSettings): ThreadSettings {
  // The three fields taken out above are dropped and the rest goes into a new object, so the other
  // conversation's settings keep their notes.
  return settings;
}
