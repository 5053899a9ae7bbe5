/** Short forms that a synthesis spells out or ends a sentence at. */
const ABBREVIATIONS: readonly (readonly [RegExp, string])[] = [
  [/\be\.\s?g\.(?:,(?=\s))?/gi, 'for example'],
  [/\bi\.\s?e\.(?:,(?=\s))?/gi, 'that is'],
  [/\betc\.(?=\s+\p{Ll})/giu, 'et cetera'],
  [/\betc\./gi, 'et cetera.'],
  [/\bvs\.?(?=\s)/gi, 'versus'],
  [/\bapprox\./gi, 'approximately'],
  [/(?<=\s|^)w\/o(?=\s)/gi, 'without'],
  [/(?<=\s|^)w\/(?=\s)/gi, 'with'],
];

/** The text as a synthesis speaks it best: without what it stumbles over, and with its pauses kept. */
export function speakable(text: string): string {
  let spoken = text.replaceAll(/[\u{AD}\u{200B}-\u{200D}\u{2060}\u{FEFF}]/gu, '');
  for (const [pattern, words] of ABBREVIATIONS) spoken = spoken.replaceAll(pattern, words);
  return (
    spoken
      // Versions, dates and addresses touch further marks and stay.
      .replaceAll(/(?<![\d./:-])(\d+)\s*[-–]\s*(\d+)(?![\d/:-]|\.\d)/g, '$1 to $2')
      .replaceAll(/\s+[-–—]+\s+|\s*—\s*/g, ', ')
      .replaceAll(/\S+/g, (word) =>
        /[/@]/.test(word) ? word : word.replaceAll(/(?<=\p{L})[-\u{2010}\u{2011}_](?=\p{L})/gu, ' '),
      )
      .replaceAll(/\s+(?=[,.;:!?]+(?:\s|$))/g, '')
      .replaceAll(/(?<=\p{L})([,;])(?=\p{L})/gu, '$1 ')
      .replaceAll(/,\s*(?=[,.;:!?])/g, '')
      .replaceAll(/\s+/g, ' ')
      .trim()
  );
}
