/*
 * Turns an HTML page and the local files it refers to into a single text. `render` cuts the page
 * at comments and scripts: comments are copied, scripts go through their own step, and the markup
 * between passes through links, style elements, media tags and style attributes in turn. A
 * reference is resolved from the file that names it and ends up as text or as a `data:` address.
 * Several things that one text cannot carry, such as frames, `srcset` or local module imports,
 * throw an error that asks for the ZIP export.
 */
import { dirname, join, resolve } from 'node:path';
import { mimeTypeForPath } from '../../../lib/formats/mime-types.ts';
import { decodeEntities } from '../../../lib/formats/xml.ts';
import { CANVAS_STYLES } from '../canvas/canvas-styles.ts';
import { designTweaksRuntimeScript, screenCanvasScript } from '../canvas/reserved-files.ts';
import type { BoundedFolder } from './bounded-folder.ts';

/**
 * A linked sheet or a style element has depth 0, so eight imports may nest and the ninth throws. A
 * sheet that imports itself ends here too.
 */
const MAX_IMPORT_DEPTH = 8;
const REMOTE = /^(?:https?:|\/\/|file:|javascript:)/i;
/** A quoted reference, such as a drawing within the text, may hold parentheses. */
const CSS_URL = /url\(\s*(?:"([^"]*)"|'([^']*)'|([^)]*))\s*\)/gi;
/** In a module's own text. */
const LOCAL_IMPORT = /(?:^|[;>])\s*import\b[^"';]*["']\.{0,2}\/|\bimport\(\s*["'`]\.{0,2}\//m;
/** What looks like an element there is none. */
const COMMENT_OR_SCRIPT = /<!--.*?-->|(<script\b[^>]*>).*?<\/script\s*>/gis;
/** The texts of a script that name a picture, sound or film. */
const NAMED_MEDIA = /(["'`])([^"'`\s$%]+\.(?:png|jpe?g|gif|webp|avif|svg|mp3|m4a|wav|ogg|mp4|webm|mov))\1/gi;
const MEDIA_ATTRIBUTES = ['src', 'poster', 'href'];
/** They need no file. */
const INLINE = /^(?:data:|#)/;

/** Puts the styles, scripts, pictures and fonts of a page into its text. */
export class SelfContainedPage {
  readonly #folder: BoundedFolder;
  /** Absolute. */
  readonly #page: string;

  constructor(folder: BoundedFolder, entry: string) {
    this.#folder = folder;
    this.#page = join(folder.root, entry);
  }

  async render(): Promise<string> {
    const source = await this.#folder.readText(this.#page);
    if (/\bdata-tdl-canvas\b/.test(source))
      throw new Error('A Screen Canvas needs ZIP export to preserve its framed screens');
    const parts: string[] = [];
    let end = 0;
    for (const match of source.matchAll(COMMENT_OR_SCRIPT)) {
      const [element, tag] = match;
      parts.push(await this.#inlineMarkup(source.slice(end, match.index)));
      parts.push(tag === undefined ? element : await this.#inlineScript(element, tag));
      end = match.index + element.length;
    }
    const html = parts.join('') + (await this.#inlineMarkup(source.slice(end)));
    if (/<iframe\b/i.test(html)) throw new Error('Frames require ZIP export to preserve their pages');
    return html;
  }

  /**
   * Links come first and turn into style elements, which the next pass visits again. The
   * references of a sheet from the folder are `data:` addresses by then and stay as they are.
   */
  async #inlineMarkup(source: string): Promise<string> {
    let html = await replaceAll(source, /<link\b[^>]*>/gi, ([tag]) => this.#inlineLink(tag));
    html = await replaceAll(
      html,
      /(<style\b[^>]*>)(.*?)<\/style\s*>/gis,
      // Its attributes may say that it is for paper alone.
      async ([, tag = '', css = '']) => `${tag}${await this.#inlineStyles(css, this.#page)}</style>`,
    );
    html = await replaceAll(html, /<(?:img|source|video|audio|input|image)\b[^>]*>/gi, ([tag]) =>
      this.#inlineMedia(tag),
    );
    return replaceAll(
      html,
      /(\bstyle\s*=\s*)(?:"([^"\n]*)"|'([^'\n]*)')/gi,
      async ([, start = '', double, single = '']) => {
        const [quote, entity] = double === undefined ? ["'", '&#39;'] : ['"', '&quot;'];
        const css = await this.#inlineStyles(decodeEntities(double ?? single), this.#page);
        // The new references stand in double quotes, which would end the attribute. `&` is escaped
        // before the quote; the other way round `&quot;` would become `&amp;quot;`.
        return start + quote + css.replaceAll('&', '&amp;').replaceAll(quote, entity) + quote;
      },
    );
  }

  async #inlineLink(tag: string): Promise<string> {
    const href = attributeOf(tag, 'href');
    const purposes = attributeOf(tag, 'rel')?.toLowerCase().split(/\s+/) ?? [];
    if (!purposes.includes('stylesheet') || href === undefined) return tag;
    // Another look, which applies only once it is chosen.
    if (purposes.includes('alternate')) throw new Error('Alternate stylesheets require ZIP export');
    const css = href === '/__tdl/canvas.css' ? CANVAS_STYLES : await this.#stylesheet(href, this.#page, 0);
    const media = attributeOf(tag, 'media');
    return `<style>${closedWithin(media ? `@media ${media} {\n${css}\n}` : css, 'style')}</style>`;
  }

  async #inlineScript(element: string, tag: string): Promise<string> {
    const source = attributeOf(tag, 'src');
    if (attributeOf(tag, 'type') === 'module' && (source !== undefined || LOCAL_IMPORT.test(element)))
      throw new Error('Module scripts require ZIP export to preserve their imports');
    if (source === undefined) {
      await this.#refuseFilesOf(element);
      return element;
    }
    // These two paths are answered by the app itself and not from the folder; their text also
    // skips the search for media names.
    const reserved = { '/__tdl/canvas.js': screenCanvasScript, '/__tdl/tweaks.js': designTweaksRuntimeScript }[source];
    const script = reserved ? await reserved() : await this.#folder.readText(this.#locate(source, this.#page));
    if (!reserved) await this.#refuseFilesOf(script);
    // Browsers ignore `defer` on a classic script without `src`, so waiting for `DOMContentLoaded`
    // keeps it from running before the page is parsed.
    const text = /\bdefer\b/i.test(tag)
      ? `document.addEventListener('DOMContentLoaded', () => {\n${script}\n}, { once: true });`
      : script;
    // Another language than JavaScript, which a script before it reads.
    const type = attributeOf(tag, 'type');
    // The tag is written anew with at most its `type`. A `src` left in it would make the browser
    // ignore the text.
    return `<script${type ? ` type="${type}"` : ''}>${closedWithin(text, 'script')}</script>`;
  }

  /** Nobody knows when a script loads them, and from elsewhere it would not find them. */
  async #refuseFilesOf(script: string): Promise<void> {
    // A name counts only if the folder holds such a file. The pattern takes no `$` or `%`, so a
    // composed name such as `${item}.png` is passed over.
    for (const [, , name = ''] of script.matchAll(NAMED_MEDIA))
      if (!REMOTE.test(name) && (await this.#folder.holds(this.#locate(name, this.#page))))
        throw new Error(`A script of this page loads ${name}, which requires ZIP export`);
  }

  async #inlineMedia(tag: string): Promise<string> {
    if (attributeOf(tag, 'srcset') !== undefined) throw new Error('Responsive srcset assets require ZIP export');
    let inlined = tag;
    for (const name of MEDIA_ATTRIBUTES) {
      const value = attributeOf(tag, name);
      if (value === undefined || INLINE.test(value)) continue;
      const data = await this.#dataUrl(value, this.#page);
      // The same text may stand in another attribute, such as `alt`.
      inlined = inlined.replace(attributePattern(name), () => `${name}="${data}"`);
    }
    return inlined;
  }

  async #stylesheet(reference: string, from: string, depth: number): Promise<string> {
    const path = this.#locate(reference, from);
    // The sheet's own path goes along, since what it names is relative to it: `../a.png` in
    // `css/b.css` is the `a.png` beside the `css` folder.
    return this.#inlineStyles(await this.#folder.readText(path), path, depth);
  }

  async #inlineStyles(css: string, from: string, depth = 0): Promise<string> {
    if (depth > MAX_IMPORT_DEPTH) throw new Error('Stylesheet imports are cyclic or too deep');
    const whole = await replaceAll(
      css,
      /@import\s+(?:url\(\s*)?(?:"([^"]*)"|'([^']*)')\s*\)?\s*;/gi,
      ([, double, single = '']) => this.#stylesheet(double ?? single, from, depth + 1),
    );
    if (/@import\s/i.test(whole)) throw new Error('Unsupported stylesheet import; inline it before exporting');
    return replaceAll(whole, CSS_URL, async ([match, double, single, bare = '']) => {
      const reference = (double ?? single ?? bare).trim();
      return INLINE.test(reference) ? match : `url("${await this.#dataUrl(reference, from)}")`;
    });
  }

  async #dataUrl(reference: string, from: string): Promise<string> {
    const path = this.#locate(reference, from);
    const type = mimeTypeForPath(path).replace(/;.*/, '');
    return `data:${type};base64,${(await this.#folder.read(path)).toString('base64')}`;
  }

  #locate(reference: string, from: string): string {
    if (REMOTE.test(reference)) throw new Error(`Export needs a local asset: ${reference}`);
    // Query and fragment go before decoding, so an encoded `#` in a file name survives:
    // `a%23b.png?v=2` becomes `a#b.png`.
    const path = decodeURIComponent(reference.replace(/[?#].*/s, ''));
    return path.startsWith('/') ? join(this.#folder.root, path) : resolve(dirname(from), path);
  }
}

/** The first one of the name. */
export function attributeOf(tag: string, name: string): string | undefined {
  const [, double, single, bare] = attributePattern(name).exec(tag) ?? [];
  const value = double ?? single ?? bare;
  return value && decodeEntities(value);
}

/** `data-src` is not `src`. */
function attributePattern(name: string): RegExp {
  return new RegExp(`(?<![\\w-])${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)'|([^\\s"'>]+))`, 'i');
}

/** The element ends at its own closing tag, and at none in its text. */
function closedWithin(text: string, element: 'style' | 'script'): string {
  // In a JavaScript string the added backslash changes nothing, but the HTML parser no longer sees
  // a closing tag.
  return text.replaceAll(new RegExp(`</(${element})`, 'gi'), String.raw`<\/$1`);
}

/**
 * Like the `replaceAll` of strings, but the replacement may be awaited. Matches are handled one
 * after another, and what is put in isn't searched again. The pattern needs the `g` flag, or
 * `matchAll` throws.
 */
async function replaceAll(
  text: string,
  pattern: RegExp,
  replace: (match: RegExpExecArray) => Promise<string>,
): Promise<string> {
  const parts: string[] = [];
  let end = 0;
  for (const match of text.matchAll(pattern)) {
    parts.push(text.slice(end, match.index), await replace(match));
    end = match.index + match[0].length;
  }
  return parts.join('') + text.slice(end);
}
