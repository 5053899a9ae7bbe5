export interface VisualDeliverableRequest {
  /** What was asked for, in lower case. */
  noun: string;
}

// In English, German, French and Spanish. Letters with accents are letters, which `\b` does not know.
const word = (...words: string[]): string => `(?<!\\p{L})(?:${words.join('|')})(?!\\p{L})`;

const ORDER = word(
  'creat(?:e|ing)|design(?:ing)?|draw(?:ing)?|mak(?:e|ing)|generat(?:e|ing)|produc(?:e|ing)|sketch(?:ing)?|illustrat(?:e|ing)|craft(?:ing)?',
  'entwirf|entwerfe|zeichne|gestalte|erstelle|male?|mache?(?=\\s+(?:mir|uns|bitte|ein))',
  '(?:dessine|crée|conçois|fais)(?:-moi)?|(?:dessin|cré|concev)ez',
  '(?:diseña|dibuja|crea|haz)(?:me)?|diseñar|dibujar|crear',
);
const WISH = `${word("need|want|(?:I[’']d|would) like|brauchen?|möchten?|hätten? gern|voudrais|besoin|faut|necesito|quiero|quisiera")}\\s+(?:${word('an?|some|two|three|new|another|ein(?:en?)?|zwei', 'une?|unas?|unos|una?')}|d[’'])`;
const PICTURE = word(
  '(?:logo|wordmark|monogram|icon|emblem|badge|poster|banner|flyer|illustration|infographic|graphic|mockup|moodboard|plakat|infografik|affiche|bannière|icône|logotipo|cartel|icono)(?:e?[sn]|e)?',
);
/** What leads to it, and begins nothing else. */
const BETWEEN = `(?:(?!${word('for|of|in|on|to|that|with|from|by|so|and|but|no|sure|für|mit|und|dass|im|kein\\p{L}*|pour|avec|que|et|pas|para|con|y|en')})[\\p{L}\\p{N}'’,-]+\\s+)`;
/** Not as in "icon folder" or "banner sticky". */
const END = `(?=\\s*(?:$|[^\\p{L}\\p{N}\\s(]|${word('for|of|in|on|to|that|which|with|from|by|and|or|as|about|showing|using|please|für|mit|und|im|aus|pour|avec|de|du|et|para|con|y|en')}))`;
const REQUEST = new RegExp(`(?:${ORDER}\\s+${BETWEEN}{1,6}?|${WISH}\\s*${BETWEEN}{0,3}?)(${PICTURE})${END}`, 'iu');
/** A question, or when something happens. Whether somebody can or would make one is asked to have it made. */
const NO_REQUEST = new RegExp(
  `^[\\s¿]*${word(
    'how|why|what|which|where|who|when(?:ever)?|if|after|before|while|once|is|are|was|does?|did|has|have|should',
    'wie|warum|wieso|was|welche\\p{L}*|wo|wer|wann|wenn|falls|nachdem|sobald',
    "comment|pourquoi|quel\\p{L}*|où|quand|qui|si|est-ce|qu[’']est-ce",
    'cómo|por qué|qué|cuál\\p{L}*|dónde|cuándo|quién',
  )}`,
  'iu',
);
const NEGATED_REQUEST =
  /\b(?:do not|don['’]t|does not|doesn['’]t|did not|didn['’]t|never|without|no need to|not to|stop|avoid)\b/i;
const NEGATION_SPAN = 40;

/** The asset that a user's words ask for: an order or a wish, and soon after it something to look at. */
export function visualDeliverableRequest(text: string): VisualDeliverableRequest | undefined {
  for (const sentence of text.split(/(?<=[.!?])\s+|\n/)) {
    const request = NO_REQUEST.test(sentence) ? null : REQUEST.exec(sentence);
    if (!request || NEGATED_REQUEST.test(sentence.slice(Math.max(0, request.index - NEGATION_SPAN), request.index)))
      continue;
    return { noun: (request[1] ?? '').toLowerCase() };
  }
  return undefined;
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
