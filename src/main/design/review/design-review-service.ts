/*
 * Reviews a page of a design or video in two ways: a lint that reports text findings, and a
 * critique that adds scores given by the caller. Both locate the page first and then run the
 * review job on its canonical path. The critique also averages the scores, decides whether the
 * work passes and stores a sample before it answers. A kind of work with a registered subject uses
 * that subject's rubric and hash; otherwise the design rubric and the hash of the file's text
 * apply. Subjects must therefore be added before the first critique of their kind.
 */
import { randomUUID } from 'node:crypto';
import type { AuthoredWorkKind } from '../../../lib/types/thread.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import type { Database } from '../../database/database.ts';
import { runDesignJob } from '../design-jobs.ts';
import type { DesignOperationContext } from '../preview/operation-context.ts';
import { findScreenFile, type ScreenFile } from '../roots/screen-file.ts';
import type { WorkPlaces } from '../roots/work-places.ts';
import type { DesignFileReview } from './review-design-file.ts';

export const DESIGN_REVIEW_DIMENSIONS = ['philosophy', 'hierarchy', 'detail', 'functionality', 'innovation'] as const;
export type DesignReviewDimension = (typeof DESIGN_REVIEW_DIMENSIONS)[number];
export const DESIGN_REVIEW_RUBRIC = 'design-v1';

const PASSING_SCORE = 8;
const MAX_EVIDENCE_LENGTH = 2_000;
const MAX_POINTS = 30;
const MAX_POINT_LENGTH = 1_000;

/** How a kind of work is reviewed where that differs from a screen. */
export interface ReviewSubject {
  /**
   * Also picks what happens to a repeated sample: under any rubric other than the design one, a
   * later score replaces the earlier.
   */
  rubric: string;
  /** Fails when the critique's evidence is not enough. Answers what names the very state that was looked at. */
  sourceHash(screen: ScreenFile, input: UnknownRecord): Promise<string>;
}

interface DesignReviewOptions {
  database: Pick<Database, 'executeViaWorker'>;
  places: Pick<WorkPlaces, 'find'>;
  /** What the thread runs on now. */
  modelOf(threadId: string): Promise<Pick<DesignOperationContext, 'harnessId' | 'providerId' | 'modelId'>>;
}

interface Critique {
  dimensions: Record<DesignReviewDimension, { score: number; evidence: string }>;
  fixes: string[];
  criticalIssues: string[];
}

export interface LintAnswer extends Omit<DesignFileReview, 'hash'> {
  directory: string;
  entry: string;
  passed: boolean;
}

export interface CritiqueAnswer extends LintAnswer, Critique {
  rubric: string;
  /** The mean of the dimensions. */
  score: number;
  note: string;
}

export class DesignReviewService {
  readonly #options: DesignReviewOptions;
  readonly #subjects: Partial<Record<AuthoredWorkKind, ReviewSubject>> = {};

  constructor(options: DesignReviewOptions) {
    this.#options = options;
  }

  /** The video studio brings its own rubric and evidence. */
  addSubject(kind: AuthoredWorkKind, subject: ReviewSubject): void {
    this.#subjects[kind] = subject;
  }

  async lint(
    input: UnknownRecord,
    context: DesignOperationContext,
    kind: AuthoredWorkKind = 'design',
  ): Promise<LintAnswer> {
    const screen = await findScreenFile(this.#options.places, context, kind, input);
    const { findings, motionWarnings } = await runDesignJob('review', screen.path);
    // Motion warnings are handed on as advice and have no say in whether the page passes.
    return { ...nameOf(screen), passed: findings.length === 0, findings, motionWarnings };
  }

  /** The judgement is the agent's; the app does the sum and keeps one sample for each state of the work. */
  async critique(
    input: UnknownRecord,
    context: DesignOperationContext,
    kind: AuthoredWorkKind = 'design',
  ): Promise<CritiqueAnswer> {
    // Checked before the page is looked up, so a malformed critique fails without running a job or
    // storing a sample.
    const critique = readCritique(input);
    const screen = await findScreenFile(this.#options.places, context, kind, input);
    const subject = this.#subjects[kind];
    const { hash, findings, motionWarnings } = await runDesignJob('review', screen.path);
    // A subject that finds the evidence wanting throws here, which ends the critique before its
    // score is recorded.
    const sourceHash = subject ? await subject.sourceHash(screen, input) : hash;
    const scores = DESIGN_REVIEW_DIMENSIONS.map((name) => critique.dimensions[name].score);
    // Scores of 9, 8, 8, 9 and 7 add up to 41, and 41 / 5 gives 8.2.
    const score = scores.reduce((sum, each) => sum + each, 0) / scores.length;
    // Lint findings block a design alone; for another kind they are still returned. A critical
    // issue blocks any kind, even with a perfect score.
    const blocked = critique.criticalIssues.length > 0 || (kind === 'design' && findings.length > 0);
    const passed = score >= PASSING_SCORE && !blocked;
    const rubric = subject?.rubric ?? DESIGN_REVIEW_RUBRIC;
    // Awaited before the answer is built, so a critique that could not be stored rejects instead
    // of reporting a result. Work that does not pass is recorded as well.
    await this.#record(rubric, sourceHash, score, screen, context);
    return {
      ...nameOf(screen),
      rubric,
      score,
      passed,
      ...critique,
      findings,
      motionWarnings,
      note: passed
        ? 'The work passes. Tell the user what remains to be judged by eye.'
        : `The work does not pass yet: ${blocked ? 'its findings and critical issues block it' : `it needs a score of ${PASSING_SCORE}`}. Mend it, render it again and review it once more.`,
    };
  }

  async #record(
    rubric: string,
    sourceHash: string,
    score: number,
    { place, entry }: ScreenFile,
    context: DesignOperationContext,
  ): Promise<void> {
    const { projectId, threadId } = context;
    // What the context names wins over what the thread runs on now. The defaults fill in what
    // neither of them knows.
    const {
      harnessId = '',
      providerId = '',
      modelId = '',
    } = { ...(await this.#options.modelOf(threadId)), ...known(context) };
    // A film's frames may be judged anew while its source stays; a screen's sample stands.
    const again =
      rubric === DESIGN_REVIEW_RUBRIC
        ? 'DO NOTHING'
        : 'DO UPDATE SET score = excluded.score, created_at = excluded.created_at';
    // Project and thread are not part of the conflict key: the same text judged by the same model
    // under the same rubric is one sample wherever it lies. On an update the row keeps its first
    // id, project, thread and folder.
    const { ok, error } = await this.#options.database.executeViaWorker(
      `INSERT INTO design_reviews (id, rubric, source_hash, harness, provider, model, score, project_id, thread_id, directory, entry, created_at)
      VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
      ON CONFLICT (rubric, source_hash, harness, provider, model) ${again}`,
      [
        randomUUID(),
        rubric,
        sourceHash,
        harnessId,
        providerId,
        modelId,
        score,
        projectId,
        threadId,
        place.display,
        entry,
        Date.now(),
      ],
    );
    if (!ok) throw new Error(error ?? 'The critique could not be recorded');
  }
}

function nameOf({ place, entry }: ScreenFile): { directory: string; entry: string } {
  return { directory: place.display, entry };
}

/**
 * Leaves out ids that are not set. Spread as they are, undefined ones would overwrite the values
 * from `modelOf`.
 */
function known({ harnessId, providerId, modelId }: DesignOperationContext): Partial<DesignOperationContext> {
  return { ...(harnessId && { harnessId }), ...(providerId && { providerId }), ...(modelId && { modelId }) };
}

function readCritique(input: UnknownRecord): Critique {
  // Anything but a record counts as empty, so the error names the first dimension that is missing.
  const given = isRecord(input['dimensions']) ? input['dimensions'] : {};
  const dimension = (name: DesignReviewDimension): { score: number; evidence: string } => {
    const { score, evidence } = isRecord(given[name]) ? given[name] : {};
    // The range is tested in the negative so that NaN, which is of type number and fails both
    // comparisons, is refused too.
    if (typeof score !== 'number' || !(score >= 0 && score <= 10))
      throw new TypeError(`dimensions.${name}.score must be a number from 0 to 10`);
    // Blank text is refused after trimming, but the length limit applies to the text as given,
    // with its outer spaces.
    if (typeof evidence !== 'string' || evidence.trim() === '' || evidence.length > MAX_EVIDENCE_LENGTH)
      throw new TypeError(`dimensions.${name}.evidence must be 1 to ${MAX_EVIDENCE_LENGTH} characters`);
    return { score, evidence };
  };
  // The list itself is required: an empty one passes, a missing one throws.
  const points = (name: 'fixes' | 'criticalIssues'): string[] => {
    const list = input[name];
    const isList = (value: unknown): value is string[] =>
      Array.isArray(value) &&
      value.length <= MAX_POINTS &&
      value.every((point) => typeof point === 'string' && point.length <= MAX_POINT_LENGTH);
    if (isList(list)) return list;
    throw new TypeError(
      `${name} must be a list of at most ${MAX_POINTS} texts of at most ${MAX_POINT_LENGTH} characters`,
    );
  };
  return {
    dimensions: {
      philosophy: dimension('philosophy'),
      hierarchy: dimension('hierarchy'),
      detail: dimension('detail'),
      functionality: dimension('functionality'),
      innovation: dimension('innovation'),
    },
    fixes: points('fixes'),
    criticalIssues: points('criticalIssues'),
  };
}
