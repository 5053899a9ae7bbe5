/*
 * Lets threads run on a played second machine and checks that the person's answers count there.
 * `reachMachine` builds a chat whose service hands its requests to `computer.machine`, and puts it
 * on the engine's state, where `cardsElsewhere` finds it. The deeds start work there, cut and mend
 * the line or replace the service. Answers pass through a wrapper that notes them, and the truth
 * compares these notes with what the machine heard and did.
 */
import { errorText } from '../../src/lib/error-text.ts';
import type { VantleRunAnswer } from '../../src/lib/vantles/service-protocol.ts';
import { runsOnVantle } from '../../src/lib/vantles/vantle.ts';
import { settingsNow } from '../../src/lib/workspace/turn-model.ts';
import { VantleChat, type VantleChatParts } from '../../src/main/vantles/turns/vantle-chat.ts';
import { deed } from './deeds.ts';
import type { MachineRequest } from './played-machine.ts';
import type { World } from './world.ts';

// Threads whose agents work on another machine of the person's, which is not always reached.

const ATTIC = { vantleId: 'attic', host: 'attic' };
const BARN = '/srv/barn';
const SETTINGS = {
  harnessId: 'claude-code',
  providerId: 'anthropic',
  modelId: 'opus',
  permissionLevel: 'auto_review',
} as const;

/** The app's way to the machine, and its notes of what the person has answered there. */
export function reachMachine({ services: { chatEngine: engine } }: World): void {
  const { machine } = computer;
  const ask = (request: MachineRequest): Promise<unknown> => machine.ask(request, computer);
  const service = {
    probe: async () => ({ platform: 'linux', inventory: [] }),
    workspace: async (_vantleId: string, { operation }: { operation: string }) => {
      if (operation === 'read') throw new Error('ENOENT: the project there has no settings of its own');
      return { programs: [], fingerprint: '' };
    },
    start: async (_vantleId: string, input: { id: string }) => {
      try {
        return await ask({ method: 'start', input });
      } catch (error) {
        // It may begin all the same once the line is back, and nobody would follow it.
        machine.forget(input.id);
        throw error;
      }
    },
    runs: () => ask({ method: 'runs' }),
    events: (_vantleId: string, runId: string, after: number) => ask({ method: 'events', runId, after }),
    write: (_vantleId: string, runId: string, input: string, closeInput = false, answer?: VantleRunAnswer) =>
      ask({ method: 'write', runId, input, closeInput, answer }),
    stop: (_vantleId: string, runId: string) => ask({ method: 'stop', runId }),
    remove: (_vantleId: string, runId: string) => ask({ method: 'remove', runId }),
  };
  // The cast hides from the compiler which parts are absent, so a part that the chat newly needs
  // has to be added here by hand.
  const chat = new VantleChat({
    engine,
    registry: { state: async () => ({ vantles: [{ id: ATTIC.vantleId, name: 'Attic' }] }) },
    service,
    preparation: { prepareForTurn: async () => ({ root: BARN, environment: {} }), attachments: async () => [] },
    releaseIdleSessions: async () => false,
  } as unknown as VantleChatParts);
  // Taken before the wrapper below replaces it on the same object; read later, it would be the
  // wrapper, which would call itself without end.
  const { permission } = chat;
  Object.assign(engine.state, {
    vantleChat: Object.assign(chat, {
      remote: (thread: Parameters<typeof settingsNow>[0], settings = settingsNow(thread)) => runsOnVantle(settings),
      nameFor: async () => 'Attic',
      permission: async (...answer: Parameters<typeof permission>) => {
        const [, requestId, reply] = answer;
        const note: (typeof machine.replies)[number] = { requestId, reply };
        // Noted before the call, so an answer counts as given even if the call fails or never
        // returns. The same object is filled in afterwards: `isTaken` with what the call gave, or
        // `told` with its error. Requests that the machine does not know as wishes pass unnoted.
        if (machine.wishes.has(requestId)) machine.replies.push(note);
        try {
          return (note.isTaken = await permission.apply(chat, answer));
        } catch (error) {
          note.told = errorText(error);
          throw error;
        }
      },
    }),
  });
}

export const MACHINE_DEEDS = {
  'has an agent delete something on the other machine': deed(4, async (world) => {
    const { workspace } = world;
    const project = await world.during(workspace.projects.open(BARN, ATTIC));
    // Without a project or a thread the deed ends quietly, since each step hands on what the one
    // before lacked.
    const wanted = project && { projectId: project.id, providerId: 'anthropic', settings: SETTINGS };
    const thread = wanted && (await world.during(workspace.threads.create(wanted)));
    if (!thread) return;
    workspace.drafts.change(thread, { ...workspace.drafts.of(thread).get(), text: 'Clear the barn' });
    // Not waited for, so other deeds, such as a cut of the line, can come while the message is on
    // its way.
    void workspace.outbox.send(thread);
  }),
  'loses the line to the other machine': deed(2, () => computer.machine.cut()),
  'has the line back': deed(3, () => computer.machine.mend()),
  'has another service on the other machine': deed(1, (_world, pick) => computer.machine.replaceService(pick < 0.5)),
};

/** The machine's agents have cards of their own. */
export async function cardsElsewhere({ services: { chatEngine }, workspace: { threads } }: World): Promise<string[]> {
  const chat = chatEngine.state.vantleChat as unknown as VantleChat;
  // Chosen by the settings alone, so a thread counts even while the line is cut.
  const there = [...threads.all.get().values()].filter(({ settings }) => settings?.vantleId === ATTIC.vantleId);
  return (await Promise.all(there.map((thread) => chat.permissions(thread)))).flat().map(({ id }) => id);
}

export const MACHINE_TRUTHS = {
  *'an answer on the other machine counts once, and never against the last one'() {
    const { wishes, replies } = computer.machine;
    for (const [id, { takesAll, heard, isDone }] of wishes) {
      // Two entries in `heard` are a fault unless the wish takes them all.
      if (heard.length > 1 && !takesAll) yield `${id} was answered ${heard.join(', ')}`;
      const last = replies.findLast(({ requestId }) => requestId === id);
      // Only the last answer matters here. An allowance followed by a refusal that was taken is a
      // fault if the work was done; if that refusal failed with an error, `isTaken` is unset and
      // the person was told, so it passes.
      if (isDone && last?.reply === 'reject' && last.isTaken)
        yield `${id} was done though it was refused, and nobody said so`;
      // An allowance counts even if its call failed, as it may have arrived before the line broke.
      // With nothing but refusals, work that was done is a fault whether they were taken or not.
      if (isDone && !replies.some(({ requestId, reply }) => requestId === id && reply !== 'reject'))
        yield `${id} was done, and nobody had allowed it`;
    }
  },
};
