/*
 * Keeps the planning records of each thread in shared stores and reads them again when the engine
 * reports a change. PlannedThreads holds one entry per thread; usePlanned watches it, which reads
 * at once and lets later events cause further reads, and then adds the crew and the last revision
 * asked for. Tool events fill the entry's trace as they arrive, without a read. Reads for one
 * thread run through a single flight, and events that come close together share one.
 */
import { useEffect, useMemo } from 'react';
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import { SingleFlight } from '../../lib/async/single-flight.ts';
import type { AssignmentPlan } from '../../lib/types/planning/assignment.ts';
import type { AuditReport } from '../../lib/types/planning/audit-report.ts';
import type { BrainstormDocument } from '../../lib/types/planning/brainstorm.ts';
import type { EngineeringLifecycleState } from '../../lib/types/planning/lifecycle.ts';
import type { PlanningEvent } from '../../lib/types/planning/planning-event.ts';
import type { PrdDocument } from '../../lib/types/planning/prd.ts';
import type { EngineeringSpec } from '../../lib/types/planning/spec.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { lineOf } from '../conversation/steps/tool-line.ts';
import { isEngineEvent } from '../state/cards.ts';
import { sentenceOf } from '../state/notices.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store, useSelected, useStore } from '../state/store.ts';
import { useWorkspace, type Workspace } from '../state/workspace.ts';
import type { Answer } from '../ui/use-answer.ts';
import { useCrewState, type CrewState } from './crew.ts';

/** The engineering work of a thread: its stages, and the version of each document that is worked on. */
export interface PlanRecords {
  lifecycle: EngineeringLifecycleState | null;
  brainstorm: BrainstormDocument | null;
  prd: PrdDocument | null;
  spec: EngineeringSpec | null;
  assignment: AssignmentPlan | null;
  audit: AuditReport | null;
}

/**
 * The records come from the engine; the two fields below are added by usePlanned on this side.
 */
export interface Planned extends PlanRecords {
  /** What the workers of the Assignment do. */
  crew: CrewState;
  /** The id and version of the document that the person last asked to have revised. */
  asked: string | null;
}

/**
 * Stored as a value, so a thread without planning counts as read and not as still unread.
 */
const NOTHING: PlanRecords = {
  lifecycle: null,
  brainstorm: null,
  prd: null,
  spec: null,
  assignment: null,
  audit: null,
};
/** An agent at work announces its thread many times a second. */
const READ_AGAIN_MS = 400;
/**
 * The oldest lines go first when the trace grows beyond this.
 */
const MOST_TRACED = 200;

interface Entry {
  /**
   * Null until the first read ends, then either the records or the reason of a failure.
   */
  answer: Store<Answer<PlanRecords> | null>;
  /** What the session does that writes a document now. */
  trace: Store<readonly string[]>;
  /**
   * Set by PlanWork.revise and held in memory only.
   */
  asked: Store<string | null>;
  /**
   * A count and not a flag, since several views may watch one thread and the first to leave must
   * not end it for the rest.
   */
  watchers: number;
  /**
   * Set while a read is due, which is how #readSoon knows not to plan a second.
   */
  timer?: ReturnType<typeof setTimeout> | undefined;
}

/** An ordinary thread has no engineering work, and nobody is asked for it. */
export const hasPlanning = (thread: Thread): boolean =>
  thread.engineering ||
  thread.independentAudit ||
  thread.auditState !== undefined ||
  thread.assignmentRole === 'coordinator';

/**
 * The class is declared further down, which works because the callback runs only when a workspace
 * is passed in.
 */
export const plannedThreadsOf = perWorkspace((workspace) => new PlannedThreads(workspace));

class PlannedThreads {
  readonly #workspace: Workspace;
  readonly #entries = new Map<string, Entry>();
  /**
   * Keyed by thread, so reads of different threads do not hold each other up.
   */
  readonly #reads = new SingleFlight<void>();
  /** Of documents that change as a whole. */
  readonly changes = new KeyedQueue();

  constructor(workspace: Workspace) {
    this.#workspace = workspace;
    const { api } = workspace;
    // Comes for threads that nobody looks at, too; #readSoon drops those.
    api.on('thread:updated', ({ id }) => this.#readSoon(id));
    api.on('agent:event', (event) => {
      if (isEngineEvent(event) && isPlanningEvent(event)) this.#hear(event);
    });
  }

  /**
   * Gives the same entry on each call, so stores that are handed out stay connected. Entries are
   * not removed, which lets the trace and the mark of a revision outlast the panel.
   */
  of(threadId: string): Entry {
    const known = this.#entries.get(threadId);
    if (known) return known;
    const entry: Entry = {
      answer: new Store<Answer<PlanRecords> | null>(null),
      trace: new Store<readonly string[]>([]),
      asked: new Store<string | null>(null),
      watchers: 0,
    };
    this.#entries.set(threadId, entry);
    return entry;
  }

  watch(threadId: string): () => void {
    const entry = this.of(threadId);
    entry.watchers += 1;
    // Read at once, because updates that came while nobody watched were dropped.
    void this.read(threadId);
    return () => {
      entry.watchers -= 1;
    };
  }

  /** What changed while it was read is read again. */
  async read(threadId: string): Promise<void> {
    const entry = this.of(threadId);
    // Resolves without throwing when the engine fails, since #read turns that into an answer.
    // PlanWork.send counts on it: an error from here would replace the one of the work itself.
    await this.#reads.runAnew(threadId, () => this.#read(threadId, entry));
  }

  async #read(threadId: string, entry: Entry): Promise<void> {
    const { api, threads } = this.#workspace;
    const thread = threads.get(threadId);
    if (!thread || !hasPlanning(thread)) return entry.answer.set({ value: NOTHING });
    const ids = [thread.projectId, threadId] as const;
    try {
      // The crew is loaded along with the documents but not named here, as it goes to the store of
      // threads. Waiting for it means the answer is not set before its workers are known. If one
      // call fails none of the new records is stored, so no mixture of old and new appears.
      const [lifecycle, brainstorm, prd, spec, assignment, audit] = await Promise.all([
        api.invoke('engineeringLifecycle:get', ...ids),
        api.invoke('brainstorm:getActive', ...ids),
        api.invoke('prd:getActive', ...ids),
        api.invoke('spec:getActive', ...ids),
        api.invoke('assignment:getActive', ...ids),
        api.invoke('audit:getActive', ...ids),
        threads.loadCrew(thread),
      ]);
      entry.answer.set({ value: { lifecycle, brainstorm, prd, spec, assignment, audit } });
    } catch (error) {
      // What was read before is still right as far as anybody knows.
      if (!entry.answer.get()?.value) entry.answer.set({ failure: sentenceOf(error) });
    }
  }

  #readSoon(threadId: string): void {
    const entry = this.#entries.get(threadId);
    // A timer that is already set is not pushed back. Under a steady stream of updates a read
    // therefore still comes 400 ms after the first, where restarting the timer would put it off
    // for as long as they last.
    if (!entry?.watchers || entry.timer) return;
    entry.timer = setTimeout(() => {
      // Cleared before the read begins, so an update that arrives during it can plan the next one.
      entry.timer = undefined;
      void this.read(threadId);
    }, READ_AGAIN_MS);
  }

  #hear(event: PlanningEvent): void {
    // Looked up without `of`, so events of threads that were never opened create no entry.
    const entry = this.#entries.get(event.threadId);
    if (!entry) return;
    const update = 'update' in event ? event.update : undefined;
    // An event without an update ends what was being traced: its lines are cleared, and the
    // records are read for the outcome.
    if (!update) {
      entry.trace.set([]);
      this.#readSoon(event.threadId);
    } else if (update.type === 'part.updated' && update.part.type === 'tool') {
      const { verb, code, note } = lineOf(
        update.part,
        this.#workspace.threads.get(event.threadId)?.workingDirectory ?? '',
      );
      // Only the first line of the code is kept, so that one tool call stays one line in the log.
      const line = [verb, code.split('\n', 1)[0], note].filter(Boolean).join(' ');
      // A tool part is announced repeatedly while it runs, so a line equal to the last is not
      // added again.
      if (entry.trace.get().at(-1) !== line) entry.trace.update((lines) => [...lines, line].slice(-MOST_TRACED));
    }
  }
}

function isPlanningEvent(event: { type: string }): event is PlanningEvent {
  // The whole name has to match: “prd.ready” passes, “audit.ready” does not.
  return /^(brainstorm|prd|spec|assignment)\.(ready|failed|trace)$/.test(event.type);
}

/** Its card says why, and offers to try it again. */
export function useStageFailed(thread: Thread): boolean {
  // Only looks at what was read and starts no read itself, so without a watcher elsewhere it may
  // stay false.
  const { answer } = plannedThreadsOf(useWorkspace()).of(thread.id);
  return useSelected(answer, (read) => read?.value?.lifecycle?.humanGate === 'terminal_failure');
}

/** Null until it is read. */
export function usePlanned(thread: Thread): Answer<Planned> | null {
  const planned = plannedThreadsOf(useWorkspace());
  const isPlanned = hasPlanning(thread);
  // Whether the thread has planning is among the dependencies, so a thread that gains it while
  // shown is watched anew and read at once. The function that watch returns is the effect's
  // cleanup.
  useEffect(() => planned.watch(thread.id), [planned, thread.id, isPlanned]);
  const entry = planned.of(thread.id);
  const answer = useStore(entry.answer);
  const asked = useStore(entry.asked);
  const crew = useCrewState(answer?.value?.assignment);
  // Null and a failure pass through unchanged. Otherwise the object stays the same until one of
  // the three parts changes, which spares the views that depend on it.
  return useMemo(() => (answer?.value ? { value: { ...answer.value, crew, asked } } : answer), [answer, crew, asked]);
}
