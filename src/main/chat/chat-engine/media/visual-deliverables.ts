export interface VisualDeliverableRequest {
  /** What was asked for, in lower case. */
  noun: string;
}

const CREATION_VERB =
  /\b(?:creat(?:e|es|ing)|design(?:s|ing)?|draw(?:s|ing)?|mak(?:e|es|ing)|generat(?:e|es|ing)|produc(?:e|es|ing)|sketch(?:es|ing)?|illustrat(?:e|es|ing)|craft(?:s|ing)?)\b/i;
const VISUAL_DELIVERABLE =
  /\b(?:logo|wordmark|monogram|icon|emblem|badge|poster|banner|flyer|illustration|infographic|graphic|mockup|moodboard)s?\b/i;
const NEGATED_REQUEST =
  /\b(?:do not|don['’]t|does not|doesn['’]t|did not|didn['’]t|never|without|no need to|not to|stop|avoid)\b/i;
/** About a clause. */
const MAX_REQUEST_SPAN = 80;
const NEGATION_SPAN = 40;

/** The asset that a user's words ask for: a verb of making, and soon after it something to look at. */
export function visualDeliverableRequest(text: string): VisualDeliverableRequest | undefined {
  const words = text.trim();
  const verb = CREATION_VERB.exec(words);
  if (!verb || NEGATED_REQUEST.test(words.slice(Math.max(0, verb.index - NEGATION_SPAN), verb.index))) return undefined;
  const noun = VISUAL_DELIVERABLE.exec(words.slice(verb.index, verb.index + MAX_REQUEST_SPAN));
  return noun && noun.index > 0 ? { noun: noun[0].toLowerCase() } : undefined;
}

/** Asks once for the asset itself. */
export function visualDeliverableRepairPrompt({ noun }: VisualDeliverableRequest): string {
  return [
    `This turn asked for a ${noun} and no artifact was rendered: the turn produced no file and never called the artifact render operation.`,
    'A description of an asset is not the asset: do not state or imply that one exists unless you wrote the file and the render operation accepted it.',
    'Do the work now with your own tools: author vector work (logo, wordmark, monogram, icon, emblem, badge, poster, graphic) yourself as one complete, self-contained SVG in your workspace, and use HTML for a page or layout; both must stay smaller than 64000 bytes.',
    'Deliver it by calling `tdl_util_use` with {"utility_id":"tdl:artifact","operation":"render","input":{"path":"<the file you wrote>"}}, then render each asset you produced in the order you would present them.',
    'You can author SVG directly, so do not search for or install an image generator for vector work, and do not offer an installation card for one.',
    'If the request genuinely needs something you do not have, ask for exactly that and say what you will build with it.',
  ].join(' ');
}
