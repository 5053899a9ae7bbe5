/*
 * Builds the instructions an agent is given during a design or video session. Each kind has a
 * briefing that opens the session and a continuation that restates the essentials, and both spell
 * out `root`, so the current save folder is in the text each time. The functions keep no state:
 * they insert `root` as given and hand their pieces to `paragraphs`, which drops the empty ones
 * and joins the rest. The wording is the behaviour here, so editing a sentence changes what the
 * agent is told to do.
 */
import { APP_NAME } from '../../../lib/brand.ts';
import { DESIGN_SESSION_STEPS } from '../../../lib/design/session-steps.ts';

/** The user's tag, or the agent itself by activating the capability. */
export type SessionOpener = 'tag' | 'activation';

/**
 * Used by the design continuation; the design briefing ends on the imported steps instead. Video
 * sessions have a separate rule that also names scene changes, so a change to the checkpoint
 * routine has to be made in both.
 */
const CHECKPOINT_RULE =
  'Save a baseline checkpoint before you edit an existing screen. After each major section, title, image or navbar change, call the capability’s `checkpoint` with the directory, the entry and a short label of the completed step, before you start the next one.';

/** A session's first turn. `root` is where the project saves designs, and `grouping` how the user arranged them. */
export function designSessionBriefing(opened: SessionOpener, root: string, grouping = ''): string {
  // Anything other than `tag` gets the activation wording, so a third `SessionOpener` value would
  // fall into that branch without a type error.
  const opening =
    opened === 'tag'
      ? 'The user opened this turn with @tdl-design, so this is a design session.'
      : 'You activated the app-owned design capability, and activating it opens a design session on this thread.';
  // `root` is inserted unchanged and followed by `/<name>/`, so it should carry no trailing slash:
  // `designs` gives `designs/<name>/`, while `designs/` would give a double slash. `<name>` is
  // literal text for the agent to fill in.
  return paragraphs(
    `${APP_NAME} design session`,
    `${opening} The design capability is active, its playbook is in your context and its preview operation can be called now. Design is the work of this turn, not a step before it.`,
    `Where the design goes: \`${root}\`. Write it as \`${root}/<name>/\`. If any of this design is already written elsewhere, move it into that folder now; \`.tdl/work\`, \`.tdl/tmp\` and the repository root are the usual wrong places. The board lists only the folders under \`${root}\`, so the user never sees a design that lies elsewhere. This folder holds for the rest of the session: it is the project's live record, a change of the save path moves it, and it outranks any path named in an older message.`,
    grouping,
    DESIGN_SESSION_STEPS,
  );
}

/** Every later turn, whoever opened the session. */
export function designSessionContinuation(root: string, grouping = ''): string {
  // `DESIGN_SESSION_STEPS` is not repeated here, so a later turn depends on the briefing for it.
  // The folder is repeated because a change of the save path moves it during a session.
  return paragraphs(
    `This thread is in a design session, and the design capability is still active. The design folder is \`${root}\`: move anything of the design that lies elsewhere into it, keep working in the folder the product already lives in, and add each screen as its own HTML file beside \`index.html\`, linked from the rest. The folder refreshes in its own preview tab while you write, the coordinator board pictures every screen it holds, and the Screen Canvas shows them all without being written. A state that exists only after a click belongs on the canvas: the control that opens it must carry \`aria-expanded\`, \`aria-haspopup\`, \`aria-controls\` or \`popover\`, because the canvas finds states only by such declarations, and \`canvas.json\` covers a state that the markup cannot declare. Report what changed and what a viewer can now try.`,
    CHECKPOINT_RULE,
    grouping,
  );
}

/**
 * Unlike the design briefing this takes no grouping. It reads `VIDEO_SESSION_STEPS`, which is
 * declared further down; that works because the constant is read when the function is called,
 * after the module has loaded.
 */
export function videoSessionBriefing(opened: SessionOpener, root: string): string {
  const opening =
    opened === 'tag'
      ? 'The user opened this turn with @tdl-video, so this is a video session.'
      : 'You activated the app-owned video capability, and activating it opens a video session on this thread.';
  // The two deliverables have opposite destinations: a kept film belongs in `root`, a throwaway
  // one in `.tdl/work/<feature>/recap/`. `.tdl/work` is therefore a wrong place in one sentence
  // and the right one in the next, so edit the two cases together.
  return paragraphs(
    `${APP_NAME} video session`,
    `${opening} The video capability is active, its playbook is in your context and its preview and capture operations can be called now. Making the video is the work of this turn, not a step before it.`,
    `Where the composition goes: \`${root}\`, or the scratch tree. Decide first which deliverable you are making, because the folder follows from that. A film that the user will keep, review or change is written as \`${root}/<name>/\`; move any part of it that lies elsewhere (\`.tdl/work\`, \`.tdl/tmp\`, the repository root) there now, since the board lists only the folders under \`${root}\`. A throwaway delivery, such as a walkthrough or recap of finished work that the user watches once, is the opposite case: build it in \`.tdl/work/<feature>/recap/\`, export it once, deliver it inline through the artifact capability, and never move it onto the board. Either way the folder stated here outranks any path in an older message.`,
    VIDEO_SESSION_STEPS,
  );
}

/**
 * Adds rules that the briefing's own paragraphs and numbered steps do not state: no unrequested
 * export of a kept film, and a `critique` before a changed film is called finished. The grade has
 * two conditions, so a mean of exactly 8/10 meets the first but one unresolved critical issue
 * still means unfinished.
 */
export function videoSessionContinuation(root: string): string {
  return paragraphs(
    `This thread is in a video session, and the video capability is still active. The composition folder is \`${root}\`: move anything of the composition that lies elsewhere into it and keep working in the same folder, which refreshes in its own preview tab. Capture frames as you change them. The confirmed brand identity stays unless the user changes the direction; when this session has had no brand discovery yet, the playbook's brand-discovery step comes before you edit any frame. Report what changed and what a viewer now sees.`,
    'Keep the revision editable and preview it. Do not export, or export again after edits, unless the user explicitly asks. A kept composition stays editable; a throwaway walkthrough was already delivered as its exported file and is not exported again unless asked. An earlier export never makes later ones automatic, and you do not keep asking whether to export.',
    'The barest composition needs nothing beyond its own files, so a missing optional pack or model narrows the film and does not stop it. Name what is missing, ask for it, and keep the version that needs nothing.',
    'Before you call a changed film finished, follow the playbook’s grading step and call `critique` on the current revision with evidence from captured frames, playback and audio. A mean below 8/10 or any unresolved critical issue means unfinished. Report the grade you get. Earlier scores do not cover new edits, and an export that nobody asked for is not a critical issue when it is absent.',
    VIDEO_CHECKPOINT_RULE,
  );
}

/**
 * Must stay above `VIDEO_SESSION_STEPS`, which reads it while the module loads; declared below,
 * the `const` would throw a ReferenceError on import. It reaches the briefing as the end of those
 * steps and the continuation as its last paragraph, so neither should add it again.
 */
const VIDEO_CHECKPOINT_RULE =
  'Checkpoint the scaffold, or the existing screen, before you edit it. After every major section, title, image, navbar or scene change call the active capability’s `checkpoint` with the directory, the entry and a short label of the completed step, before you move on and without waiting for the end of the turn.';

/** How a video session is run, however it was opened. */
export const VIDEO_SESSION_STEPS = paragraphs(
  '## How to work',
  [
    '1. Purpose before frames. Settle who watches, what they should take away, how long the film runs and in which format. Ask a single focused question only when its answer would change the film.',
    '2. Find the brand in the project before you choose a colour or a typeface: its logo, tokens, fonts and copy. Say what you found, and what you had to guess.',
    '3. Write the composition as a folder with `composition.json` and an `index.html` that draws any second it is asked for. Preview it at once; the tab reloads by itself on every write.',
    '4. Look before you describe: `capture` the opening, the middle and the end, and every frame that you changed.',
    '5. Use what the project has: its screens, recordings, pictures and voice. Work other than markup goes to the assigned experts and generation models. Never choose a model yourself, and pass nothing provisional off as the real thing.',
    '6. Say what a viewer sees and hears, where the composition lies, and every guess with what would settle it.',
  ].join('\n'),
  VIDEO_CHECKPOINT_RULE,
);

/**
 * Has to remain a function declaration while it stands at the end: declarations are hoisted, which
 * lets `VIDEO_SESSION_STEPS` call it during module load. An arrow function in a `const` here would
 * not exist yet at that point.
 */
function paragraphs(...texts: readonly string[]): string {
  // Drops exactly empty strings, so a default `grouping` leaves no gap: `a`, an empty string and
  // `b` become `a` and `b` with one blank line between them. A string of spaces would be kept and
  // show as an extra blank paragraph.
  return texts.filter((text) => text !== '').join('\n\n');
}
