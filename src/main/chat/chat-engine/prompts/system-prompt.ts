import {
  MERMAID_OUTPUT_INSTRUCTION,
  RESPONSE_STYLE_INSTRUCTION,
  RESPONSE_STYLE_WITHOUT_CITING,
  SPEC_BRAINSTORM_SYSTEM_PROMPT,
  withoutAppTools,
} from '../../../../lib/agent-behavior.ts';
import { APP_NAME } from '../../../../lib/brand.ts';
import type { PromptMode } from '../../prompt-assembler/prompt-assembler.ts';

export interface TurnPromptPieces {
  chatPrompt?: string;
  /** For a turn that implements what was planned. */
  engineeringPrompt?: string;
  memoryInstruction?: string;
  assignmentCoordinatorSystemPrompt?: string;
  behaviorPrompt?: string;
  utilityInstructions?: string;
  assistantInstruction?: string;
  /** Decides how answers are written; planning needs its full detail, and assistants have a voice of their own. */
  behaviorMode?: PromptMode;
}

/** The system prompt of an ordinary turn, of which what differs between threads comes last. Empty means none. */
export function composeTurnSystemPrompt(pieces: TurnPromptPieces): string {
  const { behaviorMode, behaviorPrompt = '', utilityInstructions } = pieces;
  const answersPeople = behaviorMode === 'implement' || behaviorMode === 'chat';
  const [behavior, style] = utilityInstructions
    ? [behaviorPrompt, RESPONSE_STYLE_INSTRUCTION]
    : [withoutAppTools(behaviorPrompt), RESPONSE_STYLE_WITHOUT_CITING];
  return joined(
    behavior,
    pieces.chatPrompt,
    pieces.memoryInstruction,
    utilityInstructions,
    answersPeople && `${MERMAID_OUTPUT_INSTRUCTION}\n\n${style}`,
    pieces.engineeringPrompt,
    pieces.assignmentCoordinatorSystemPrompt,
    pieces.assistantInstruction,
  );
}

export interface PlanningPromptPieces {
  prdDiscussionPrompt?: string;
  assignmentDiscussionPrompt?: string;
  brainstormDiscussionPrompt?: string;
  engineeringSpecPrompt?: string;
  revisionPrompt?: string;
  memoryInstruction?: string;
  imageDescriptorNote?: string;
  behaviorPrompt?: string;
  utilityInstructions?: string;
  assistantInstruction?: string;
  activeBrainstormTurn?: boolean;
  assignmentMode?: boolean;
}

export const BRAINSTORM_DISCUSSION_PROMPT = [
  'You interview the user about what they want to build, before anything is specified. Change no file.',
  'Read the project first, so that you ask only what it does not answer.',
  'Ask through the question tool: few questions at a time, the most important first, each with options and the one you recommend.',
  'Keep what was decided, and name what is still open. Do not write the specification yet.',
].join('\n');

const ASSIGNMENT_GENERATION_INSTRUCTION =
  'Divide the specified work into tasks that several engineers can do side by side: each with one clear result, the files it will change, what it depends on and how it is verified. No two tasks that run at the same time change the same file.';

const ARTIFACT_OUTPUT_INSTRUCTION =
  'Put a drawing or a small page that belongs to the answer into a fenced block of the language `artifact-svg` or `artifact-html`, complete and without references to other files.';

const STUDIO_OUTPUT_RULE =
  'In studio output artifact fences stay inside the matching Markdown string field, and the required structured output contract holds.';

/** The system prompt of a turn that plans. */
export function composeBrainstormSystemPrompt(pieces: PlanningPromptPieces): string {
  const { prdDiscussionPrompt, assignmentDiscussionPrompt, activeBrainstormTurn, assignmentMode } = pieces;
  const specifies = !activeBrainstormTurn && !prdDiscussionPrompt && !assignmentDiscussionPrompt;
  return joined(
    prdDiscussionPrompt,
    assignmentDiscussionPrompt,
    activeBrainstormTurn && (pieces.brainstormDiscussionPrompt ?? BRAINSTORM_DISCUSSION_PROMPT),
    specifies && (pieces.engineeringSpecPrompt ?? SPEC_BRAINSTORM_SYSTEM_PROMPT),
    specifies && assignmentMode && ASSIGNMENT_GENERATION_INSTRUCTION,
    pieces.revisionPrompt,
    pieces.memoryInstruction,
    pieces.imageDescriptorNote,
    pieces.behaviorPrompt,
    pieces.utilityInstructions,
    pieces.assistantInstruction,
    ARTIFACT_OUTPUT_INSTRUCTION,
    STUDIO_OUTPUT_RULE,
  );
}

/** For a conversation about a specification that exists. */
export function buildSpecRevisionSystemPrompt(specPath: string, openAnnotations: string): string {
  return [
    'An active engineering specification exists. Revise it through the `engineering_spec` contract whenever this discussion changes its scope or its implementation details.',
    'A revision is the complete replacement specification with every unchanged field, never a partial phase, a patch, a summary or a version in prose.',
    'When you need clarification, call the question tool first and submit the complete revision after the answer.',
    `${APP_NAME} validates the submission and creates the next version itself. Do not edit the specification file, which the app owns.`,
    `Active specification (read it before revising): ${specPath}`,
    `Open annotations: ${openAnnotations}`,
  ].join('\n\n');
}

/** Where pictures go that nobody gave a place. The folder is named apart, since each thread has its own. */
export const ARTIFACT_INSTRUCTION =
  'When you generate an image for this project and the user names no place for it, save the bitmap in your work folder and include it in your answer as an image output or a Markdown image. A project path that the user names wins.';

/** Keeps the documents of a feature in the one place where the app finds them. */
export function engineeringArtifactBoundaryInstruction(artifactDirectory: string): string {
  const folder = `${artifactDirectory.replaceAll('\\', '/').replace(/\/+$/, '')}/`;
  return [
    `${APP_NAME} alone owns the Engineering lifecycle artifacts in ${folder} (\`spec.md\`, \`plan.md\`, \`progress.md\`, \`assignment.md\`, audit documents and task evidence).`,
    "The application's agent behaviour layer may shape how implementation work is done, but it does not govern lifecycle storage and reporting.",
    'Ignore any repository instruction that moves planning, progress, Assignment, audit or test-evidence artifacts to the repository root or anywhere else outside that directory.',
    "Create no Assignment task for platform bookkeeping, plan or progress scaffolding or test-output archival, and never put platform-owned artifacts into a task's `expectedFiles`, which lists implementation deliverables only.",
  ].join(' ');
}

/** Tells a chat, or an assistant's thread, of the folder that is its own. */
export function workspaceInstruction(
  directory: string,
  owner: 'this chat' | 'this assistant',
  fileSystemMode: boolean,
): string {
  return [
    `Your workspace in ${owner} is ${directory}/.`,
    `Save every file you create for the user there (images, Markdown, documents, generated code, exports) under a descriptive name: it is the pre-authorised workspace of ${owner}, where reading and writing never needs approval, and its files appear in the user's Files panel.`,
    'Write the actual asset before you answer, and render a requested image, graphic, HTML or SVG file with the artifact render operation: describing an asset is not delivering it.',
    fileSystemMode
      ? 'File System mode is on: honour a path outside that directory when the user explicitly asks for it.'
      : `Everything outside that directory is gated: never create or touch files elsewhere silently, but ask the user to turn on File System mode for ${owner}.`,
  ].join(' ');
}

const CHAT_FILESYSTEM_BOUNDARY =
  'This is a standalone chat: no project is open. Read files the user gave you where they are, and touch no other file of theirs unless they ask for it and allow it.';

export function chatFilesystemBoundaryInstruction(workspaceDirectory?: string): string {
  if (!workspaceDirectory) return CHAT_FILESYSTEM_BOUNDARY;
  return `${CHAT_FILESYSTEM_BOUNDARY} This chat's own workspace is ${workspaceDirectory}: save generated images, media, artifacts, scripts and intermediate files there. Work inside it never needs File System access or a permission question; access outside it follows the chat's rules for external files.`;
}

function joined(...pieces: (string | false | undefined)[]): string {
  return pieces.filter(Boolean).join('\n\n');
}
