/*
 * Reads the body of a Word document into headings, paragraphs, lists and tables. One `WordReader`
 * first loads the relationships, styles, numbering and notes, then walks the tree: `blocks` goes
 * down to the paragraphs, and `#addRuns` collects what stands inside each. A paragraph's style
 * decides whether it becomes a heading; if not, its list mark decides whether it joins a list.
 * List counts and the picture budget are shared state that moves on during the walk, so the body
 * must be walked once and in document order.
 */
import { childNamed, descendants, isElement, textContent } from '../../../lib/formats/xml.ts';
import type { XmlElement } from '../../../lib/formats/xml.ts';
import type { ZipArchive } from '../../base/zip.ts';
import { hasContent, withCut } from './document-blocks.ts';
import type { DocumentBlock, TextRun } from './document-blocks.ts';
import { ImageBudget, isSwitchedOn, noteOfGraphic, readPart, readRelationships } from './office-package.ts';
import { byAttribute, valueOf, WordNumbering } from './word-numbering.ts';
import type { ListMark } from './word-numbering.ts';

const MAIN_PART = 'word/document.xml';
const MAX_HEADING_LEVEL = 6;
/**
 * Also ends the walk where styles are based on each other in a circle.
 */
const MAX_STYLE_PARENTS = 20;
/** Of a table in Word. */
const MAX_COLUMNS = 63;

interface ParagraphStyle {
  heading?: number;
  numbering: (XmlElement | undefined)[];
}

/** Nothing for an archive that is no such document. */
export function readWordBlocks(archive: ZipArchive): DocumentBlock[] | undefined {
  const document = readPart(archive, MAIN_PART);
  const body = childNamed(document, 'w:body');
  return body && withCut(new WordReader(archive).blocks(body), document?.isCut);
}

class WordReader {
  readonly #archive: ZipArchive;
  readonly #relationships: ReadonlyMap<string, string>;
  readonly #styles: ReadonlyMap<string, XmlElement>;
  readonly #numbering: WordNumbering;
  readonly #images = new ImageBudget();
  readonly #notes: ReadonlyMap<string, string>;

  constructor(archive: ZipArchive) {
    this.#archive = archive;
    this.#relationships = readRelationships(archive, MAIN_PART);
    this.#styles = byAttribute(readPart(archive, 'word/styles.xml'), 'w:style', 'w:styleId');
    this.#numbering = new WordNumbering(readPart(archive, 'word/numbering.xml'));
    // Footnotes and endnotes may use the same ids, so the keys hold the name of the reference
    // element as well, as in `w:footnoteReference 2`.
    this.#notes = new Map([...notesOf(archive, 'footnote'), ...notesOf(archive, 'endnote')]);
  }

  blocks(parent: XmlElement): DocumentBlock[] {
    const blocks: DocumentBlock[] = [];
    for (const child of parent.children) {
      if (!isElement(child)) continue;
      switch (child.name) {
        case 'w:p':
          this.#addParagraph(blocks, child);
          break;
        case 'w:tbl':
          blocks.push({
            kind: 'table',
            rows: children(child, 'w:tr').map((row) =>
              children(row, 'w:tc').flatMap((cell) => [this.blocks(cell), ...coveredBy(cell)]),
            ),
          });
          break;
        // What was removed while changes are tracked.
        case 'w:del':
        case 'w:moveFrom':
          break;
        // Content controls and insertions hold paragraphs of the document.
        default:
          blocks.push(...this.blocks(child));
      }
    }
    return blocks;
  }

  #addParagraph(blocks: DocumentBlock[], paragraph: XmlElement): void {
    const runs: TextRun[] = [];
    this.#addRuns(runs, paragraph, {});
    const properties = childNamed(paragraph, 'w:pPr');
    // The paragraph's own list properties go before those of its style, and each value is looked
    // up by itself: with only a `w:ilvl` of its own, it keeps the style's list on that level.
    const style = this.#style(valueOf(properties, 'w:pStyle'));
    // Also one without text has a number.
    const mark = this.#numbering.next([childNamed(properties, 'w:numPr'), ...style.numbering]);
    if (!hasContent(runs)) return;
    if (style.heading !== undefined) {
      // A heading never becomes a list item: its number is written into the text, as in `3.2
      // Results`, and a bullet is dropped.
      const number = mark?.number === undefined ? [] : [{ text: `${mark.number} ` }];
      blocks.push({ kind: 'heading', level: style.heading, runs: [...number, ...runs] });
      return;
    }
    if (mark) addListItem(blocks, mark, { kind: 'paragraph', runs });
    else blocks.push({ kind: 'paragraph', runs });
  }

  #addRuns(runs: TextRun[], parent: XmlElement, format: Omit<TextRun, 'text'>): void {
    for (const child of parent.children) {
      if (!isElement(child)) continue;
      switch (child.name) {
        case 'w:pPr':
        case 'w:rPr':
        case 'w:del':
        case 'w:moveFrom':
          break;
        case 'w:r': {
          const properties = childNamed(child, 'w:rPr');
          // Each run states its format anew, and only what is switched on gets a key. Elements
          // nested in the run then inherit it through `format`.
          const [bold, italic, underline] = ['w:b', 'w:i', 'w:u'].map((name) => isSwitchedOn(properties, name));
          this.#addRuns(runs, child, {
            ...(bold && { bold }),
            ...(italic && { italic }),
            ...(underline && { underline }),
          });
          break;
        }
        case 'w:t':
          runs.push({ text: child.children.filter((text) => typeof text === 'string').join(''), ...format });
          break;
        case 'w:tab':
          runs.push({ text: '\t' });
          break;
        case 'w:br':
        case 'w:cr':
          runs.push({ text: '\n' });
          break;
        case 'w:noBreakHyphen':
          runs.push({ text: '-' });
          break;
        case 'w:sym':
          // The code is hexadecimal: `2022` gives a bullet, and a missing one a space.
          runs.push({ text: String.fromCharCode(Number.parseInt(child.attributes['w:char'] ?? '20', 16)), ...format });
          break;
        // Of a form, Word keeps what was ticked and chosen beside the text.
        case 'w:checkBox': {
          const state = childNamed(child, 'w:checked') ? 'w:checked' : 'w:default';
          runs.push({ text: isSwitchedOn(child, state) ? '☒' : '☐' });
          break;
        }
        case 'w:ddList': {
          // Entries count from 0, and the user's choice goes before the default. An index beyond
          // the list gives empty text.
          const chosen = Number(valueOf(child, 'w:result') ?? valueOf(child, 'w:default') ?? 0);
          runs.push({ text: [...descendants(child, 'w:listEntry')][chosen]?.attributes['w:val'] ?? '' });
          break;
        }
        case 'a:graphicData': {
          const note = noteOfGraphic(child);
          // Without a note, the graphic is walked like other content, which is how an `a:blip`
          // inside it is found.
          if (note === undefined) this.#addRuns(runs, child, format);
          else runs.push({ text: note });
          break;
        }
        case 'm:oMath':
          // In a row, the parts of a fraction would be another number.
          runs.push({ text: '[A formula that isn’t shown here]' });
          break;
        case 'w:footnoteReference':
        case 'w:endnoteReference': {
          const note = this.#notes.get(`${child.name} ${child.attributes['w:id']}`);
          if (note) runs.push({ text: ` [${note}]` });
          break;
        }
        case 'a:blip': {
          const image = this.#images.take(this.#archive, this.#relationships.get(child.attributes['r:embed'] ?? ''));
          if (image !== undefined) runs.push({ text: '', image });
          break;
        }
        // A paragraph inside a paragraph stands in a text box.
        case 'w:p':
          runs.push({ text: '\n' });
          this.#addRuns(runs, child, {});
          break;
        default:
          // Wrappers such as links and insertions are looked through, with the format kept.
          this.#addRuns(runs, child, format);
      }
    }
  }

  /** A style has what it doesn't say from the one it is based on. */
  #style(id: string | undefined): ParagraphStyle {
    const found: ParagraphStyle = { numbering: [] };
    for (let steps = 0, next = id; next !== undefined && steps < MAX_STYLE_PARENTS; steps += 1) {
      const style = this.#styles.get(next);
      const properties = childNamed(style, 'w:pPr');
      // The nearest style wins: one without a level that is based on `heading 2` gets 2, but its
      // own outline level would go first.
      found.heading ??= headingLevel(valueOf(style, 'w:name'), valueOf(properties, 'w:outlineLvl'));
      found.numbering.push(childNamed(properties, 'w:numPr'));
      next = valueOf(style, 'w:basedOn');
    }
    return found;
  }
}

/** An empty cell for each further column that this one takes, so that those behind it stay below their headings. */
function coveredBy(cell: XmlElement): DocumentBlock[][] {
  const columns = Number(valueOf(childNamed(cell, 'w:tcPr'), 'w:gridSpan')) || 1;
  // A span of 3 gives two empty cells, no span gives none, and 500 is held to 62.
  return Array.from({ length: Math.min(MAX_COLUMNS, columns) - 1 }, () => []);
}

/** Lists are told by the marks of their paragraphs alone. */
function addListItem(blocks: DocumentBlock[], { level, ...mark }: ListMark, item: DocumentBlock): void {
  let list = blocks.at(-1);
  if (list?.kind !== 'list') {
    list = { kind: 'list', items: [] };
    blocks.push(list);
  }
  const last = list.items.at(-1);
  // Goes down one level for each step: after an item on level 0, one on level 1 opens a list among
  // that item's blocks, and the next on level 1 joins it. Where no item stands above, the
  // paragraph stays on the level reached, so a list that begins on level 2 starts at the top.
  if (level > 0 && last) addListItem(last.blocks, { ...mark, level: level - 1 }, item);
  else list.items.push({ ...mark, blocks: [item] });
}

/** The names of the built-in styles are the same in every language. */
function headingLevel(name = '', outlineLevel?: string): number | undefined {
  if (name.toLowerCase() === 'title') return 1;
  // Names go before outline levels, which count from 0: `1` means level 2. `9` stands for body
  // text and gives no heading; `heading 7` is held to 6.
  const level =
    /^heading (\d)$/i.exec(name)?.[1] ??
    (outlineLevel === undefined || outlineLevel === '9' ? undefined : Number(outlineLevel) + 1);
  return level === undefined ? undefined : Math.min(MAX_HEADING_LEVEL, Math.max(1, Number(level) || 1));
}

/** The texts of the notes, by what refers to them. */
function notesOf(archive: ZipArchive, kind: 'footnote' | 'endnote'): [string, string][] {
  const notes = byAttribute(readPart(archive, `word/${kind}s.xml`), `w:${kind}`, 'w:id');
  return [...notes].map(([id, note]) => [
    `w:${kind}Reference ${id}`,
    [...descendants(note, 'w:t')].map(textContent).join('').trim(),
  ]);
}

/**
 * Looks through content controls and insertions, but not into other elements, so rows of a table
 * inside a cell don't mix with the outer ones.
 */
function children(parent: XmlElement, name: string): XmlElement[] {
  return parent.children
    .filter(isElement)
    .flatMap((child) =>
      child.name === name
        ? [child]
        : ['w:sdt', 'w:sdtContent', 'w:ins'].includes(child.name)
          ? children(child, name)
          : [],
    );
}
