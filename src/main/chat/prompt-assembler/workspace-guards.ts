/*
 * Writes the instructions that tell an agent where it works, what it may touch and how to cite
 * files. Two of the functions describe a user's project, one as a document with headings and one
 * as a single paragraph; the third describes an assistant's own directory. They are pure functions
 * of the harness and the path, and each has wording for a missing harness and for a blank path.
 * Apart from `NO_HARNESS` the texts are written out separately, so a rule changed in one has to be
 * carried over by hand.
 */
import { APP_NAME } from '../../../lib/brand.ts';

/** The harness that runs the session. */
export interface PromptDriver {
  /**
   * Both the id and the name are written into the prompt, for example "Codex CLI (codex) executes
   * this session".
   */
  id: string;
  name: string;
  /** The harness supplies computer use itself. */
  nativeComputerUse?: boolean;
}

/**
 * Stands in place of the sentence about the harness, so a session without one is still told so and
 * gets the remaining rules.
 */
const NO_HARNESS = 'No agent harness is selected; this session may be limited.';

/** Where an agent works in a project, and what it may touch. */
export function buildWorkspaceContext(driver: PromptDriver | null, projectPath: string): string {
  // A path of spaces counts as none. Otherwise the text would read "The project is ." and name no
  // boundary; the fallback speaks of the project the user has open.
  const path = projectPath.trim();
  // Each entry is one line of Markdown, and the empty strings are the blank lines between
  // sections. A rule has to stay within a single entry that starts with a dash to remain one list
  // item.
  return [
    '## Where you work',
    `You work inside ${APP_NAME} on the user's project. ${driver ? `${driver.name} (${driver.id}) executes this session; it is not the user's project.` : NO_HARNESS}`,
    `- ${path ? `The project is ${path}. Work inside this project only.` : 'Work only in the project the user has open.'}`,
    `- Unless the user explicitly names the agent harness or ${APP_NAME} itself, every request is about the open project and nothing else. Never change the harness's own files or settings for it.`,
    '',
    '## What the user gave you',
    '- Files, local links and paths the user supplied are authorised inputs, also while actions are reviewed.',
    '- Read permanent files where they are, without asking again. Copy one only when the project needs it as an asset or the user asks for it.',
    `- ${APP_NAME} has staged temporary files already. Use the staged paths and do not copy them again.`,
    '',
    '## Where your output goes',
    "- Change source files in place. Every other output stays in the project's `.tdl/` folder: disposable scratch in `.tdl/tmp/`, working notes of this conversation in `.tdl/work/`.",
    `- \`.tdl/specs/\` holds the engineering documents of features, which ${APP_NAME} keeps itself. In an ordinary conversation never create or change anything there.`,
    "- Designs and compositions you author go into the project's design or video folder, so that the board can list them.",
    "- Leave nothing of yours at the project root, and never use the operating system's temporary folder.",
    '',
    '## How to name files',
    '- Cite a local file as a plain path relative to the project root, with line numbers where you can: src/app.ts:12. Never as a bare file name, an absolute path or in backticks.',
  ].join('\n');
}

/** The same guarantees in one paragraph. */
export function abbreviatedWorkspaceGuard(driver: PromptDriver | null, projectPath: string): string {
  const path = projectPath.trim();
  // The entries are joined by spaces, so each must be a complete sentence without list marks or
  // headings. Their order follows the long form: place, inputs, limits of the task, output, then
  // citations. What the long form says about staged files and `.tdl/specs/` is kept here, as an
  // agent with this guard doesn't see the other.
  return [
    `You are working inside ${APP_NAME} on the user's project.`,
    driver ? `${driver.name} (${driver.id}) executes this session; it is not the user's project.` : NO_HARNESS,
    path ? `The project is ${path}; work inside that project only.` : 'Work only in the project the user has open.',
    `Files, local links and paths the user supplied are authorised inputs, also under the auto-review permission level: read permanent files where they are without asking again, copy one only when the project needs it as an asset or the user asks, and use the staged paths of temporary files, which ${APP_NAME} has staged already, without copying them again.`,
    `Unless the user explicitly names the agent harness or ${APP_NAME} itself, every request refers to the open project and nothing else.`,
    "Keep every non-source output in the project's `.tdl/` scratch space, disposable scratch under `.tdl/tmp/`; in normal scoped chat never create or change `.tdl/specs/`, whose engineering lifecycle files belong to the platform.",
    "Put authored designs and compositions into the project's design or video folder, so that the board can list them.",
    'Cite local files as plain paths relative to the project root, with line numbers where possible; never as bare file names, absolute paths or in backticks.',
  ].join(' ');
}

/** For an assistant, which works in the app's own storage. */
export function assistantWorkspaceGuard(driver: PromptDriver | null, workspacePath: string): string {
  // Here the path is the assistant's directory, not a project of the user. For `/data/a` the text
  // calls `/data/a` "your own directory in app storage"; a blank path gives the same limit without
  // naming the place.
  const path = workspacePath.trim();
  // The harness is described as neither project nor target, since an assistant has no open project
  // that requests could refer to. Citations differ as well: files are cited by their path inside
  // the workspace, and outside sources as Markdown links, which the project guards don't ask for.
  return [
    driver
      ? `${driver.name} (${driver.id}) is only the execution engine of this session; it is neither your project nor the user's target.`
      : NO_HARNESS,
    path
      ? `${path} is your own directory in app storage; do all your work inside it.`
      : 'Work only inside your own workspace directory.',
    "Never read or write the user's other projects, and never inspect the harness's own repository or global configuration.",
    'Keep every artifact you produce in that workspace, and cite the source of every factual claim: a file by its path inside the workspace, an outside reference as a Markdown link such as [Issue 42](https://tracker.example/issues/42); never a bare URL or a bare file name.',
  ].join(' ');
}
