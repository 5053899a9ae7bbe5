/*
 * Keeps track of which alignment round a Brainstorm thread is in and ties notes, agent
 * instructions and the user's approval to it. A round is derived afresh from the engine's active
 * version on each call, so it moves on by itself when a new version becomes active. An interview
 * turn must be opened with `beginInterviewTurn` before notes can be saved, and the version
 * remembered there shows whether the round has changed since. The context text tells the agent
 * what to read and ask; the answer to that question then sets or clears the approval on the notes.
 */
import { posix } from 'node:path';
import {
  approvesBrainstormDocument,
  brainstormDocumentQuestion,
  CREATE_DOCUMENT_ANSWER,
  isBrainstormDocumentQuestion,
} from '../../../lib/planning/brainstorm-question.ts';
import { featureArtifactDirectory } from '../../../lib/slug.ts';
import type { PendingQuestionRequest } from '../../../lib/types/pending-question.ts';
import type { BrainstormDocument } from '../../../lib/types/planning/brainstorm.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { EngineUnit } from '../../chat/chat-engine/engine-unit.ts';
import { formatOpenAnnotations } from '../documents/annotations.ts';
import type { FeatureFiles } from '../documents/feature-files.ts';
import type { AlignmentRound, BrainstormAlignmentNotes } from './alignment-notes.ts';
import { brainstormFile } from './brainstorm-engine.ts';
import type { BrainstormEngine } from './brainstorm-engine.ts';
import { resolveThreadPath } from '../../chat/chat-engine/threads/thread-paths.ts';

export interface BrainstormServices {
  engine: BrainstormEngine;
  notes: BrainstormAlignmentNotes;
  files: FeatureFiles;
}

/** What an interview agreed on, for the agents that go on with it. */
export class ChatEngineBrainstormReview extends EngineUnit {
  readonly #services: BrainstormServices;
  /** By session: the version that was active when its interview turn began, 0 for none. */
  readonly #interviews = new Map<string, number>();

  constructor(host: ChatEngine, services: BrainstormServices) {
    super(host);
    this.#services = services;
    // Ends the turn of a retired session, so its entry does not linger and later attempts to save
    // notes from it are refused.
    host.sessionRetired.add((sessionId) => this.endInterviewTurn(sessionId));
  }

  beginInterviewTurn(projectId: string, threadId: string, sessionId: string): void {
    // Stores 0 rather than nothing when no version is active, because a missing entry means that
    // no interview turn is running.
    this.#interviews.set(sessionId, this.#services.engine.getActive(projectId, threadId)?.version ?? 0);
  }

  endInterviewTurn(sessionId: string): void {
    this.#interviews.delete(sessionId);
  }

  async saveBrainstormAlignmentNotes(
    projectId: string,
    threadId: string,
    sessionId: string,
    markdown: string,
  ): Promise<{ path: string; version: number }> {
    const startedOn = this.#interviews.get(sessionId);
    // Compares with `undefined` on purpose: 0 is a valid start, namely an interview for the first
    // version, and a plain falsy check would refuse it.
    if (!this.#services.engine.isDrafting(projectId, threadId) || startedOn === undefined)
      throw new Error('The Brainstorm interview is no longer active');
    const round = await this.brainstormAlignmentRound(projectId, threadId);
    // A turn that began on v2 may save only for round 3. If v3 became active in the meantime, the
    // round is 4, and the notes are refused instead of landing in a round the interview was not
    // about.
    if (round.version !== startedOn + 1)
      throw new Error('The Brainstorm version changed; continue in a new interview turn');
    return this.#services.notes.save(round, markdown);
  }

  /**
   * The shared source of version and note numbers for saving, reading and approving. All callers
   * must go through it, or they would address different notes files.
   */
  async brainstormAlignmentRound(projectId: string, threadId: string): Promise<AlignmentRound> {
    const { engine, files } = this.#services;
    const { project, slug } = files.place(projectId, threadId);
    // The round prepares the version after the active one; with none active it is 1.
    const version = (engine.getActive(projectId, threadId)?.version ?? 0) + 1;
    // `note` counts on across former versions, while `version` follows the active one: 3 former
    // versions and v2 active give version 3 and note 6. The project's path is replaced by the
    // thread's resolved path, which is where the notes lie.
    return {
      projectId,
      threadId,
      project: { ...project, path: await resolveThreadPath(this.host, projectId, threadId) },
      featureSlug: slug,
      version,
      note: engine.countFormerVersions(projectId, threadId) + version,
    };
  }

  /** What the agent of an interview turn, or of the session that writes the document, must know of the round. */
  async brainstormAlignmentContext(projectId: string, threadId: string, interview: boolean): Promise<string> {
    const { engine, notes, files } = this.#services;
    const round = await this.brainstormAlignmentRound(projectId, threadId);
    const { version } = round;
    const path = notes.path(round);
    // Notes of nothing but whitespace become an empty string and are treated below like missing
    // ones.
    const saved = (await notes.read(round))?.trim();
    // The project's own path, unlike `round.project.path`. If the two differ, the agent is told
    // which holds the notes and which the documents, as it could otherwise read from the wrong
    // place.
    const projectRoot = files.place(projectId, threadId).project.path;
    // Parts that do not apply evaluate to `false` and are filtered out before joining. The
    // previous round's path comes from lowering `note` by 1, so round 6 points to note 5.
    return [
      `Alignment round for Brainstorm v${version}. Current notes: ${path}.`,
      round.project.path !== projectRoot &&
        `Notes lie in ${round.project.path}, and the documents of the feature in ${projectRoot}. Read each there.`,
      version > 1 && previousNotes(notes.path({ ...round, note: round.note - 1 }), path),
      documentContext(engine.getActive(projectId, threadId), round),
      saved
        ? `Current alignment notes:\n${saved}`
        : "No notes have been saved for this round yet. Keep confirmed intent and research in the round's notes.",
      interview ? interviewInstructions(round) : GENERATION_INSTRUCTION,
    ]
      .filter(Boolean)
      .join('\n\n');
  }

  /** The user's word counts for saved notes, and only the agent can save them. */
  async missingForDocument({ projectId, threadId, questions }: PendingQuestionRequest): Promise<string | undefined> {
    const { engine, notes } = this.#services;
    // `undefined` means that nothing is missing. Questions on other topics, and threads that are
    // not drafting, leave here without the notes being read.
    if (!questions.some(({ prompt }) => isBrainstormDocumentQuestion(prompt))) return undefined;
    if (!engine.isDrafting(projectId, threadId)) return undefined;
    const saved = await notes.read(await this.brainstormAlignmentRound(projectId, threadId));
    // Notes that hold only whitespace count as unsaved. The returned text is addressed to the
    // agent, which has to save and then ask again.
    return saved?.trim()
      ? undefined
      : 'The user has not seen this question yet. Save the alignment notes before requesting document generation, then ask again.';
  }

  /** An answered card decides on the document that it asks about; one without answers was dismissed. */
  async takeDocumentAnswer(request: PendingQuestionRequest, answers?: readonly string[][]): Promise<void> {
    const { projectId, threadId, questions, requestId } = request;
    if (!questions.some(({ prompt }) => isBrainstormDocumentQuestion(prompt))) return;
    const { engine, notes } = this.#services;
    // Tests for missing answers, not for an empty list: `[]` is truthy and goes on as an answered
    // card. A dismissal clears the approval even when the thread is no longer drafting, since this
    // line comes before that check.
    if (!answers) return notes.clearApproval(request);
    if (!engine.isDrafting(projectId, threadId)) return;
    const round = await this.brainstormAlignmentRound(projectId, threadId);
    // The round is computed when the answer arrives, and its version is part of the check. Any
    // answer that does not approve, such as the wish to continue the discussion, also withdraws an
    // approval given earlier.
    if (approvesBrainstormDocument(questions, answers, round.version)) await notes.approve(round, requestId);
    else await notes.clearApproval(round);
  }
}

function previousNotes(previous: string, current: string): string {
  // Only the directory of `current` is used, as the notes of all rounds are described as lying
  // side by side there.
  return [
    `Notes of the previous round: ${previous}. Read them alongside the current document before you continue.`,
    'For drafts older than alignment notes, recover the intent from the conversation itself and verify its claims.',
    `The notes of earlier rounds lie in ${posix.dirname(current)} as align-note-[n].md; read them when their rationale matters.`,
  ].join(' ');
}

function documentContext(document: BrainstormDocument | null, { featureSlug }: AlignmentRound): string {
  if (!document) return 'No Brainstorm document exists yet. Interview the user and research first.';
  const { id, version, annotations, decisionComments } = document;
  // Relative to the project root, with forward slashes on every platform because it is text for
  // the agent and not a path that gets opened here.
  const path = posix.join(featureArtifactDirectory(featureSlug), brainstormFile(id, version));
  // Takes only comments whose action is `review`; `flatMap` filters and formats them in one pass.
  // If none remain, the empty join falls back to "None." below.
  const notes = decisionComments.flatMap(({ action, body }) => (action === 'review' ? [`- ${body}`] : []));
  return [
    `Current Brainstorm v${version}: ${path}. Read it before you discuss or generate the next version.`,
    `Open annotations:\n${formatOpenAnnotations(annotations)}`,
    `Review/discuss notes:\n${notes.join('\n') || 'None.'}`,
  ].join('\n\n');
}

const GENERATION_INSTRUCTION =
  'Use the current document, the annotations, the review and discussion text and the alignment notes as source context. Keep the agreed intent and rationale, also for prototypes, and invent no decisions.';

function interviewInstructions({ version, note }: AlignmentRound): string {
  // The question and the approving label come from the same module as
  // `isBrainstormDocumentQuestion` and `approvesBrainstormDocument`, which later judge the card.
  // Wording typed in here by hand could keep a card from being recognized.
  const question = {
    question: brainstormDocumentQuestion(version),
    header: 'Document',
    options: [
      {
        label: CREATE_DOCUMENT_ANSWER,
        description: `Create Brainstorm v${version} from the agreed direction and research.`,
      },
      {
        label: 'Continue discussion',
        description: 'Keep interviewing and researching before creating the document.',
      },
    ],
  };
  // The question goes in as JSON for the agent to repeat exactly. The order of steps matters:
  // `missingForDocument` objects to the question as long as the round has no saved notes, so
  // saving has to come before asking.
  return [
    `Use \`tdl:brainstorm-alignment\` (activate it, then invoke \`save_notes\` with { markdown }) to save concise cumulative notes. The app writes only the designated align-note-${note}.md; write no source files and no report yourself.`,
    'Research the relevant code and outside facts, explain what you found, and interview the user until intent, boundaries, decisions and rationale are clear. Unanswered choices in an existing document are interview topics, not permission to generate another draft.',
    'When the user wants prototypes, end the notes with a line that asks for them, such as "Prototypes: 2 LoFi" for sketches to choose from or "Prototypes: 1 HiFi" for a finished look.',
    'Once you are aligned, save the notes, give a short recap, and then ask exactly this single question with the question tool:',
    JSON.stringify(question),
    `The app takes only the option “${CREATE_DOCUMENT_ANSWER}” for the approval, or a plain "yes". When the user agrees in other words or in another language, nothing is generated: say so, and ask the same question again for them to pick it.`,
    'After the approval, end with a brief acknowledgement: the app generates the document once. Do not rewrite the notes after the approval unless the direction changes and needs a new one. Never claim that a document was created before the app confirms it.',
  ].join('\n');
}
