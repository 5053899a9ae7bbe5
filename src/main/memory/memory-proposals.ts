import { memoryLocationForScopes } from '../../lib/memory/memory-scopes.ts';
import { MEMORY_LIMITS, type MemoryProposal } from '../../lib/types/memory.ts';
import { ASSISTANT_SPACE_ID } from '../../lib/types/thread.ts';
import type { Log } from '../base/logger.ts';
import type { MemoryStorage } from './memory-files.ts';
import { MemoryQueues } from './memory-queues.ts';
import { checkNewMemory, isSameMemory, normalizeStoredProposal, type UncheckedMemory } from './memory-records.ts';
import { newMemoryId } from './memory-text.ts';

export interface NewProposal extends UncheckedMemory, Pick<MemoryProposal, 'learnedIn' | 'learnedFrom'> {}

/** What was found worth remembering and waits for the user: one queue for each container, and one for what several share. */
export class MemoryProposals {
  readonly #queues: MemoryQueues<MemoryProposal>;

  constructor(storage: MemoryStorage, log: Log) {
    this.#queues = new MemoryQueues(storage, 'memory-proposals.json', normalizeStoredProposal, log);
  }

  /** Answers the one that waits already if it says the same. */
  async createProposal(label: string, content: string, options: NewProposal = {}): Promise<MemoryProposal> {
    const { modelKeys, ...checked } = checkNewMemory(label, content, options, {
      name: 'Proposal',
      secretName: 'Memory proposal',
      modelName: 'Model proposals',
    });
    const owners = memoryLocationForScopes(checked.scopes, options);
    let proposal: MemoryProposal | undefined;
    await this.#queues.of(owners.projectId).update((queue) => {
      const now = Date.now();
      const live = queue.filter((each) => isLive(each, now));
      proposal = live.find((each) => isSameMemory(each, { ...checked, ...owners }));
      if (proposal) return undefined;
      if (live.length >= MEMORY_LIMITS.maxProposals)
        throw new Error(`Maximum ${MEMORY_LIMITS.maxProposals} pending proposals reached`);
      proposal = {
        id: newMemoryId('proposal', checked.label, now, queue),
        ...checked,
        ...owners,
        ...(checked.category === 'models' && { modelKeys }),
        createdAt: now,
        expiresAt: now + MEMORY_LIMITS.proposalExpiryMs,
        status: 'pending',
        ...(options.learnedIn && { learnedIn: options.learnedIn }),
        ...(options.learnedFrom && { learnedFrom: options.learnedFrom }),
      };
      return [...queue, proposal];
    });
    if (!proposal) throw new Error('The proposal was not stored.');
    return proposal;
  }

  /** Also drops what is over: proposals past their time, and decided ones a week after they were made. */
  async getPendingProposals(projectId?: string): Promise<MemoryProposal[]> {
    const queue = this.#queues.of(projectId);
    const now = Date.now();
    const isKept = (each: MemoryProposal): boolean =>
      each.status === 'pending' ? isLive(each, now) : now - each.createdAt < MEMORY_LIMITS.proposalExpiryMs;
    let proposals = await queue.read();
    if (!proposals.every(isKept)) proposals = await queue.update((stored) => stored.filter(isKept));
    return proposals.filter((each) => isLive(each, now));
  }

  /** Answers what `use` made of it; null when no such proposal waits. It waits on when `use` fails. */
  async approveProposal<T>(
    id: string,
    projectId: string | undefined,
    use: (proposal: MemoryProposal) => Promise<T>,
  ): Promise<T | null> {
    let used: { value: T } | undefined;
    await this.#queues.of(projectId).update(async (queue) => {
      const proposal = queue.find((each) => each.id === id && each.status === 'pending');
      if (!proposal) return undefined;
      used = { value: await use(proposal) };
      return queue.map((each) => (each === proposal ? { ...each, status: 'approved' } : each));
    });
    return used?.value ?? null;
  }

  /** False when no such proposal waits. */
  async rejectProposal(id: string, projectId?: string): Promise<boolean> {
    let isFound = false;
    await this.#queues.of(projectId).update((queue) => {
      isFound = queue.some((each) => each.id === id && each.status === 'pending');
      return isFound ? queue.map((each) => (each.id === id ? { ...each, status: 'rejected' } : each)) : undefined;
    });
    return isFound;
  }

  /** The conversation that said it, or these messages of it, are deleted. Answers whether there was any. */
  async forgetThread(projectId: string, threadId: string, messages?: ReadonlySet<string>): Promise<boolean> {
    const isKept = (proposal: MemoryProposal): boolean =>
      messages
        ? !messages.has(proposal.learnedFrom ?? '')
        : proposal.learnedIn !== threadId && proposal.threadId !== threadId;
    return (await Promise.all([undefined, projectId].map((id) => this.#keepOnly(id, isKept)))).includes(true);
  }

  /** The assistant that alone was to know it is deleted. */
  async forgetAssistant(assistantId: string): Promise<void> {
    await this.#keepOnly(ASSISTANT_SPACE_ID, (proposal) => proposal.assistantId !== assistantId);
  }

  /** Answers whether any had to go. */
  async #keepOnly(projectId: string | undefined, isKept: (proposal: MemoryProposal) => boolean): Promise<boolean> {
    const queue = this.#queues.of(projectId);
    if ((await queue.read()).every(isKept)) return false;
    await queue.update((stored) => stored.filter(isKept));
    return true;
  }
}

function isLive({ status, expiresAt }: MemoryProposal, now: number): boolean {
  return status === 'pending' && expiresAt > now;
}
