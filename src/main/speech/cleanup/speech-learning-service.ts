/*
 * Turns the user's corrections into stored lessons and hands them to later clean-ups. A correction
 * enters through observe: the injected learner extracts lessons, merge adds or reinforces them in
 * the stored list, and withinLimit then trims the share of that scope. Which lessons belong
 * together is decided by bucketOf alone, for reading, merging and trimming alike. Callers get deep
 * copies, so the stored lessons change only inside the store's update callbacks.
 */
import { randomUUID } from 'node:crypto';
import { MAX_EXAMPLES } from '../../../lib/speech/lesson-extraction.ts';
import {
  type ExtractedLesson,
  SPEECH_LESSON_KINDS,
  type SpeechCorrection,
  type SpeechLesson,
  type SpeechScope,
} from '../../../lib/types/speech.ts';
import type { JsonStore } from '../../storage/json-store.ts';
import { sharedList } from '../storage/shared-list.ts';

/**
 * A lesson starts at 0.75 and gains 0.08 with each confirmation: 0.83, 0.91, then 0.99, where the
 * cap holds it.
 */
const FIRST_CONFIDENCE = 0.75;
const REINFORCEMENT = 0.08;
const MAX_CONFIDENCE = 0.99;
const GLOBAL_LIMIT = 500;
const SCOPE_LIMIT = 200;
const NOT_FOUND = 'Learned lesson was not found.';

/** Finds out what a correction teaches. */
type Learner = (correction: SpeechCorrection) => Promise<ExtractedLesson[]>;

/** What the user's corrections have taught, to be kept to by later clean-ups of the same project or of the inbox. */
export class SpeechLearningService {
  readonly #store: JsonStore<SpeechLesson[]>;
  readonly #learner: Learner;

  constructor(path: string, learner: Learner) {
    this.#store = sharedList(path, 'lessons', 'fail');
    this.#learner = learner;
  }

  /** Fails when the file is damaged: starting without it would write over it. */
  async initialize(): Promise<void> {
    await this.#store.read();
  }

  /** All, or those learned in one place. */
  list(scope?: SpeechScope): SpeechLesson[] {
    return structuredClone(
      this.#store.current.filter((lesson) => !scope || bucketOf(lesson.scope) === bucketOf(scope)),
    );
  }

  /** What a clean-up in this place keeps to, the surest first. */
  enabled(scope: SpeechScope): SpeechLesson[] {
    // Global lessons apply in every place. For a global scope both entries are equal, which does
    // no harm because they only serve a membership test.
    const buckets = [bucketOf({ kind: 'global' }), bucketOf(scope)];
    return structuredClone(
      this.#store.current
        .filter((lesson) => lesson.enabled && buckets.includes(bucketOf(lesson.scope)))
        .toSorted((one, other) => other.confidence - one.confidence),
    );
  }

  async observe(correction: SpeechCorrection): Promise<SpeechLesson[]> {
    const { insertedText, sentText, scope, sentAt } = correction;
    // Whitespace is removed altogether, not merely evened out: "note book" and "notebook" count as
    // the same text, and the learner is not asked.
    const isSame = insertedText.replaceAll(/\s+/g, '') === sentText.replaceAll(/\s+/g, '');
    if (isSame || scope.kind === 'global') return [];
    // Awaited before the update begins, so a slow answer does not hold the update open, and merge
    // works on the list handed to the callback rather than on one taken before the wait.
    const extracted = await this.#learner(correction);
    let learned: SpeechLesson[] = [];
    await this.#store.update((lessons) => {
      // Unusable lessons come back as undefined and drop out through the empty array. Since merge
      // pushes into this same list, a lesson extracted twice in one answer reinforces the entry
      // added a moment before.
      learned = extracted.flatMap((lesson) => merge(lessons, lesson, scope, sentAt) ?? []);
      return learned.length > 0 ? withinLimit(lessons, bucketOf(scope)) : undefined;
    });
    return structuredClone(learned);
  }

  async setEnabled(id: string, enabled: boolean): Promise<SpeechLesson> {
    const lessons = await this.#store.update((stored) => {
      // An unknown id throws out of the callback. The time of last reinforcement stays as it was,
      // so switching a lesson on or off does not count as fresh evidence when withinLimit chooses.
      Object.assign(lessonOf(stored, id), { enabled, updatedAt: Date.now() });
      return stored;
    });
    return structuredClone(lessonOf(lessons, id));
  }

  async delete(id: string): Promise<void> {
    await this.#store.update((lessons) => {
      const lesson = lessonOf(lessons, id);
      return lessons.filter((each) => each !== lesson);
    });
  }
}

function lessonOf(lessons: readonly SpeechLesson[], id: string): SpeechLesson {
  const lesson = lessons.find((each) => each.id === id);
  if (!lesson) throw new Error(NOT_FOUND);
  return lesson;
}

/** Adds a lesson, or makes the one that says the same surer. */
function merge(
  lessons: SpeechLesson[],
  extracted: ExtractedLesson,
  scope: SpeechScope,
  sentAt: number,
): SpeechLesson | undefined {
  const key = instructionKey(extracted.instruction);
  // An instruction of nothing but punctuation has an empty key and would match any other such
  // instruction, so it is refused, as is a kind outside the known list. Nothing has been changed
  // at this point.
  if (key === '' || !SPEECH_LESSON_KINDS.includes(extracted.kind)) return undefined;
  const bucket = bucketOf(scope);
  let lesson = lessons.find(
    (each) =>
      each.kind === extracted.kind && instructionKey(each.instruction) === key && bucketOf(each.scope) === bucket,
  );
  if (lesson) {
    // The enabled flag is left alone: a lesson the user switched off gathers evidence but stays
    // off.
    lesson.evidenceCount += 1;
    // Rounding to two decimals keeps floating-point remainders from piling up over repeated
    // additions.
    lesson.confidence = Math.min(MAX_CONFIDENCE, Math.round((lesson.confidence + REINFORCEMENT) * 100) / 100);
    lesson.examples = newestExamples([...lesson.examples, ...extracted.examples]);
  } else {
    lesson = {
      id: randomUUID(),
      kind: extracted.kind,
      scope: structuredClone(scope),
      instruction: extracted.instruction.trim(),
      examples: extracted.examples.slice(0, MAX_EXAMPLES),
      confidence: FIRST_CONFIDENCE,
      evidenceCount: 1,
      enabled: true,
      createdAt: sentAt,
      updatedAt: sentAt,
      lastReinforcedAt: sentAt,
    };
    lessons.push(lesson);
  }
  lesson.updatedAt = sentAt;
  lesson.lastReinforcedAt = sentAt;
  return lesson;
}

/** What is switched off goes first, then what is least sure. */
function withinLimit(lessons: SpeechLesson[], bucket: string): SpeechLesson[] {
  const own = lessons.filter((lesson) => bucketOf(lesson.scope) === bucket);
  const surplus = own.length - (bucket === 'global' ? GLOBAL_LIMIT : SCOPE_LIMIT);
  if (surplus <= 0) return lessons;
  // False sorts before true as 0 before 1. With 201 lessons in one project the surplus is 1, and a
  // disabled lesson at 0.99 goes before an enabled one at 0.75.
  const weakest = new Set(
    own
      .toSorted(
        (one, other) =>
          Number(one.enabled) - Number(other.enabled) ||
          one.confidence - other.confidence ||
          one.lastReinforcedAt - other.lastReinforcedAt,
      )
      .slice(0, surplus),
  );
  return lessons.filter((lesson) => !weakest.has(lesson));
}

/** Lessons of one project hold there, and those of all threads of the inbox together. */
function bucketOf(scope: SpeechScope): string {
  return scope.kind === 'project' ? `project ${scope.projectId}` : scope.kind;
}

/**
 * Makes wordings comparable by letters and digits alone: "Use Foo-Bar!" and "use foo bar" both
 * give "use foo bar". The stored instruction keeps its own spelling.
 */
function instructionKey(instruction: string): string {
  return instruction
    .toLowerCase()
    .replaceAll(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();
}

function newestExamples(examples: readonly ExtractedLesson['examples'][number][]): ExtractedLesson['examples'] {
  // The pair is serialised rather than joined, so that "a" to "bc" and "ab" to "c" remain two
  // different examples.
  const byBefore = new Map(examples.map((example) => [JSON.stringify([example.from, example.to]), example]));
  return [...byBefore.values()].slice(-MAX_EXAMPLES);
}
