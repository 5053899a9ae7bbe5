import { parseJson } from '../../lib/formats/parse-json.ts';
import {
  ENGINEERING_LIFECYCLE_GATES,
  ENGINEERING_LIFECYCLE_STAGE_VALUES,
  normalizeLifecycleStages,
  representativeLifecycleSelection,
  type EngineeringLifecycleDecision,
  type EngineeringLifecycleGate,
  type EngineeringLifecycleStage,
  type EngineeringLifecycleState,
  type EngineeringLifecycleStep,
} from '../../lib/types/planning/lifecycle.ts';
import { withoutAbsent } from '../../lib/without-absent.ts';
import { Hook } from '../base/hook.ts';
import type { Database } from '../database/database.ts';

const MAX_FAILURE_LENGTH = 4_000;
const RESUME_TOKEN = /^[A-Za-z0-9._-]{1,128}$/;

/** The stage in which the gate opened: once the user went on there, it can be completed. */
const NEXT_STAGE_AFTER_GATE: Partial<Record<EngineeringLifecycleGate, EngineeringLifecycleStage>> = {
  prototype_selection: 'brainstorm',
  brainstorm_finalization: 'brainstorm',
  prd_finalization: 'prd',
  spec_approval: 'spec',
  assignment_approval: 'assignment',
};

export class EngineeringLifecycleError extends Error {
  readonly code: 'not_found' | 'invalid_transition' | 'stale_resume_token';

  constructor(code: EngineeringLifecycleError['code'], message: string) {
    super(message);
    this.name = 'EngineeringLifecycleError';
    this.code = code;
  }
}

interface LifecycleRow {
  selection: string;
  selected_stages_json: string;
  autopilot: number;
  active_stage: string | null;
  completed_stages_json: string;
  human_gate: string | null;
  resume_token: string | null;
  last_consumed_resume_token: string | null;
  failure: string | null;
  started_at: number | null;
  updated_at: number;
}

export interface LifecycleAdvance {
  completedStage?: EngineeringLifecycleStage;
  nextStage?: EngineeringLifecycleStage;
  /** The run waits there for the user. */
  gate?: EngineeringLifecycleGate;
  failure?: string;
  /** The run is over. */
  terminal?: boolean;
}

/** Which engineering stages a thread works through and where it stands. Starts no turn itself; all it knows is in the row. */
export class EngineeringLifecycleEngine {
  /** A run reached this stage by itself, or tries it again, and nobody is at work on it yet. Not waited for. */
  readonly stageWaits = new Hook<[projectId: string, threadId: string, stage: EngineeringLifecycleStage]>(
    'engineering stage waits',
  );
  readonly #database: Pick<Database, 'get' | 'run'>;
  readonly #now: () => number;
  readonly #generateToken: () => string;

  constructor(
    database: Pick<Database, 'get' | 'run'>,
    options: { now?: () => number; generateToken?: () => string } = {},
  ) {
    this.#database = database;
    this.#now = options.now ?? Date.now;
    this.#generateToken = options.generateToken ?? generateLifecycleId;
  }

  /** Undefined for a thread that never chose stages. */
  get(projectId: string, threadId: string): EngineeringLifecycleState | undefined {
    this.#assertScope(projectId, threadId);
    const row = this.#database.get<LifecycleRow>(
      'SELECT * FROM engineering_lifecycle WHERE project_id = ? AND thread_id = ?',
      projectId,
      threadId,
    );
    return row && stateOf(projectId, threadId, row);
  }

  /** Whether stages are chosen, or a run began. */
  isEngaged(projectId: string, threadId: string): boolean {
    const state = this.get(projectId, threadId);
    return state !== undefined && (state.selection !== 'none' || state.startedAt !== undefined);
  }

  /** Whether stages are chosen now. */
  isActive(projectId: string, threadId: string): boolean {
    return (this.get(projectId, threadId)?.selection ?? 'none') !== 'none';
  }

  ensure(projectId: string, threadId: string): EngineeringLifecycleState {
    return (
      this.get(projectId, threadId) ??
      this.#write({ projectId, threadId, selection: 'none', selectedStages: [], completedStages: [], updatedAt: 0 })
    );
  }

  select(
    projectId: string,
    threadId: string,
    selection: { stages: readonly EngineeringLifecycleStage[] },
  ): EngineeringLifecycleState {
    const stored = this.ensure(projectId, threadId);
    if (isUnderWay(stored)) {
      throw new EngineeringLifecycleError(
        'invalid_transition',
        'Confirm cancellation before replacing active Engineering work',
      );
    }
    const chosen = chosenStages(selection.stages);
    const same = chosen.selection === stored.selection && chosen.selectedStages.join() === stored.selectedStages.join();
    return same ? stored : this.#write({ ...fresh(stored), ...chosen });
  }

  /** A sibling's run begins anew, whatever it had; only where nothing is chosen does it look as started as its source. */
  inherit(
    projectId: string,
    threadId: string,
    source: { stages: readonly EngineeringLifecycleStage[]; startedAt?: number },
  ): EngineeringLifecycleState {
    const chosen = chosenStages(source.stages);
    return this.#write({
      ...fresh(this.ensure(projectId, threadId)),
      ...chosen,
      ...(chosen.selection === 'none' && { startedAt: source.startedAt }),
    });
  }

  /** A draft from before the stage waits for the user at its gate all the while, also when nothing about it changes. */
  start(
    projectId: string,
    threadId: string,
    stage?: EngineeringLifecycleStage,
    draftGate?: EngineeringLifecycleGate,
  ): EngineeringLifecycleStep {
    const stored = this.ensure(projectId, threadId);
    if (stored.selection === 'none')
      throw new EngineeringLifecycleError('invalid_transition', 'Select an Engineering stage first');
    if (isUnderWay(stored)) return { state: stored, idempotent: true };
    if (stage !== undefined && !ENGINEERING_LIFECYCLE_STAGE_VALUES.includes(stage))
      throw new EngineeringLifecycleError('invalid_transition', `Unknown Engineering stage ${String(stage)}`);
    const state = this.#write({
      ...stored,
      activeStage: stage ?? stored.selectedStages[0],
      startedAt: stored.startedAt ?? this.#now(),
      failure: undefined,
    });
    return { state: draftGate ? this.advance(projectId, threadId, { gate: draftGate }) : state, idempotent: false };
  }

  advance(projectId: string, threadId: string, step: LifecycleAdvance): EngineeringLifecycleState {
    const stored = this.#require(projectId, threadId);
    const { completedStage, nextStage, gate, failure, terminal = false } = step;
    if (completedStage) assertStageActive(stored, completedStage);
    const leavesStage = terminal || (gate !== undefined && gate !== 'terminal_failure');
    return this.#write({
      ...stored,
      selection: terminal ? 'none' : stored.selection,
      completedStages: withCompleted(stored, completedStage),
      activeStage: leavesStage ? undefined : (nextStage ?? stored.activeStage),
      humanGate: gate,
      resumeToken: gate && this.#newToken(),
      failure: failure?.trim().slice(0, MAX_FAILURE_LENGTH) || undefined,
    });
  }

  /** An Achievement run goes on to the next stage by itself; otherwise the stage's switch turns off and the thread waits. */
  completeStage(projectId: string, threadId: string, stage: EngineeringLifecycleStage): EngineeringLifecycleState {
    const stored = this.#require(projectId, threadId);
    assertStageActive(stored, stage);
    const { selectedStages } = stored;
    if (selectedStages.includes('achievement')) {
      const order = ENGINEERING_LIFECYCLE_STAGE_VALUES;
      const nextStage = selectedStages.find((candidate) => order.indexOf(candidate) > order.indexOf(stage));
      const state = this.advance(projectId, threadId, {
        completedStage: stage,
        ...(nextStage ? { nextStage } : { terminal: true }),
      });
      if (nextStage) void this.stageWaits.run(projectId, threadId, nextStage);
      return state;
    }
    return this.#write({
      ...fresh(stored),
      ...chosenStages(selectedStages.filter((selected) => selected !== stage)),
      completedStages: withCompleted(stored, stage),
      lastConsumedResumeToken: stored.lastConsumedResumeToken,
      startedAt: stored.startedAt ?? this.#now(),
    });
  }

  resume(
    projectId: string,
    threadId: string,
    token: string,
    decision: EngineeringLifecycleDecision,
    nextStage?: EngineeringLifecycleStage,
  ): EngineeringLifecycleStep {
    assertToken(token);
    const stored = this.#require(projectId, threadId);
    if (token === stored.lastConsumedResumeToken) return { state: stored, idempotent: true };
    if (!stored.humanGate || token !== stored.resumeToken)
      throw new EngineeringLifecycleError('stale_resume_token', 'The Engineering decision is stale');
    if (decision === 'cancel') return { state: this.cancel(projectId, threadId, token), idempotent: false };
    const successor = decision === 'continue' ? NEXT_STAGE_AFTER_GATE[stored.humanGate] : undefined;
    const state = this.#write({
      ...stored,
      activeStage: nextStage ?? successor ?? stored.activeStage,
      humanGate: undefined,
      resumeToken: undefined,
      lastConsumedResumeToken: token,
      failure: undefined,
    });
    if (decision === 'retry' && state.activeStage) void this.stageWaits.run(projectId, threadId, state.activeStage);
    return { state, idempotent: false };
  }

  retry(projectId: string, threadId: string, token: string): EngineeringLifecycleState {
    return this.resume(projectId, threadId, token, 'retry').state;
  }

  /**
   * The user approved what this gate shows, so that its stage is done. Changes nothing while the run waits elsewhere or
   * the document was written outside of a run.
   */
  approve(projectId: string, threadId: string, gate: EngineeringLifecycleGate): EngineeringLifecycleState | undefined {
    const stored = this.get(projectId, threadId);
    const stage = NEXT_STAGE_AFTER_GATE[gate];
    if (stored?.humanGate !== gate || !stored.resumeToken || !stage) return stored;
    this.resume(projectId, threadId, stored.resumeToken, 'continue', stage);
    return this.completeStage(projectId, threadId, stage);
  }

  /** The first failure stays until the user answers it. */
  fail(projectId: string, threadId: string, failure: string): EngineeringLifecycleState {
    const stored = this.#require(projectId, threadId);
    if (!stored.activeStage || stored.selection === 'none' || stored.humanGate === 'terminal_failure') return stored;
    return this.advance(projectId, threadId, { gate: 'terminal_failure', failure });
  }

  cancel(projectId: string, threadId: string, token?: string): EngineeringLifecycleState {
    const stored = this.#require(projectId, threadId);
    if (token !== undefined && (!stored.humanGate || token !== stored.resumeToken))
      throw new EngineeringLifecycleError('stale_resume_token', 'The Engineering cancellation is stale');
    return this.#write({
      ...fresh(stored),
      ...chosenStages([]),
      lastConsumedResumeToken: token ?? stored.lastConsumedResumeToken,
      startedAt: stored.startedAt,
    });
  }

  #assertScope(projectId: string, threadId: string): void {
    const thread = this.#database.get<{ project_id: string }>('SELECT project_id FROM threads WHERE id = ?', threadId);
    if (!thread) throw new EngineeringLifecycleError('not_found', `Thread not found: ${threadId}`);
    if (thread.project_id !== projectId) {
      throw new EngineeringLifecycleError('not_found', `Thread ${threadId} does not belong to the requested project`);
    }
  }

  #require(projectId: string, threadId: string): EngineeringLifecycleState {
    const state = this.get(projectId, threadId);
    if (!state) throw new EngineeringLifecycleError('not_found', 'Engineering lifecycle not found');
    return state;
  }

  #newToken(): string {
    const token = this.#generateToken();
    assertToken(token);
    return token;
  }

  #write(state: Partial<EngineeringLifecycleState> & Chosen & LifecycleKey): EngineeringLifecycleState {
    const written = withoutAbsent({ completedStages: [], ...state, updatedAt: this.#now() });
    this.#database.run(
      `INSERT OR REPLACE INTO engineering_lifecycle (project_id, thread_id, selection, selected_stages_json, autopilot,
        active_stage, completed_stages_json, human_gate, resume_token, last_consumed_resume_token, failure, started_at,
        updated_at) VALUES (?, ?, ?, ?, 0, ?, ?, ?, ?, ?, ?, ?, ?)`,
      written.projectId,
      written.threadId,
      written.selection,
      JSON.stringify(written.selectedStages),
      written.activeStage ?? null,
      JSON.stringify(written.completedStages),
      written.humanGate ?? null,
      written.resumeToken ?? null,
      written.lastConsumedResumeToken ?? null,
      written.failure ?? null,
      written.startedAt ?? null,
      written.updatedAt,
    );
    return written;
  }
}

type LifecycleKey = Pick<EngineeringLifecycleState, 'projectId' | 'threadId'>;
type Chosen = Pick<EngineeringLifecycleState, 'selection' | 'selectedStages'>;

/** A thread's run with nothing in it yet. */
function fresh({ projectId, threadId }: EngineeringLifecycleState): LifecycleKey {
  return { projectId, threadId };
}

function chosenStages(stages: readonly EngineeringLifecycleStage[]): Chosen {
  const selectedStages = normalizeLifecycleStages(stages);
  return { selection: representativeLifecycleSelection(selectedStages), selectedStages };
}

function isUnderWay({ activeStage, humanGate }: EngineeringLifecycleState): boolean {
  return activeStage !== undefined || humanGate !== undefined;
}

function assertStageActive({ activeStage }: EngineeringLifecycleState, stage: EngineeringLifecycleStage): void {
  if (activeStage === stage) return;
  throw new EngineeringLifecycleError(
    'invalid_transition',
    `Cannot complete ${stage} while ${activeStage ?? 'no stage'} is active`,
  );
}

function withCompleted(
  { completedStages }: EngineeringLifecycleState,
  stage: EngineeringLifecycleStage | undefined,
): EngineeringLifecycleStage[] {
  return stage && !completedStages.includes(stage) ? [...completedStages, stage] : completedStages;
}

function assertToken(token: string): void {
  if (!RESUME_TOKEN.test(token))
    throw new EngineeringLifecycleError('invalid_transition', 'Invalid Engineering resume token');
}

function stateOf(projectId: string, threadId: string, row: LifecycleRow): EngineeringLifecycleState {
  return withoutAbsent<EngineeringLifecycleState>({
    projectId,
    threadId,
    ...storedChoice(row),
    completedStages: storedStages(row.completed_stages_json),
    activeStage: knownStage(row.active_stage),
    humanGate: ENGINEERING_LIFECYCLE_GATES.find((gate) => gate === row.human_gate),
    resumeToken: row.resume_token ?? undefined,
    lastConsumedResumeToken: row.last_consumed_resume_token ?? undefined,
    failure: row.failure ?? undefined,
    startedAt: row.started_at ?? undefined,
    updatedAt: row.updated_at,
  });
}

/** Older rows name one stage, or all of them, and hold no list. */
function storedChoice(row: LifecycleRow): Chosen {
  if (row.selection === 'run_all' || row.autopilot === 1) return chosenStages(ENGINEERING_LIFECYCLE_STAGE_VALUES);
  const selection = knownStage(row.selection) ?? 'none';
  const listed = normalizeLifecycleStages(storedStages(row.selected_stages_json));
  return { selection, selectedStages: listed.length === 0 && selection !== 'none' ? [selection] : listed };
}

function storedStages(json: string): EngineeringLifecycleStage[] {
  const stages = parseJson(json);
  return Array.isArray(stages) ? stages.filter((stage) => knownStage(stage) !== undefined) : [];
}

function knownStage(value: unknown): EngineeringLifecycleStage | undefined {
  return ENGINEERING_LIFECYCLE_STAGE_VALUES.find((stage) => stage === value);
}

function generateLifecycleId(): string {
  return crypto.getRandomValues(new Uint8Array(12)).toHex();
}
