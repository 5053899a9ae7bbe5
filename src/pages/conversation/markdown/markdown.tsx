/*
 * Draws Markdown as React elements, going from a growing text to blocks and from blocks to the
 * inline tokens within them. Blocks that hold other blocks, such as quotes and lists, come back
 * through the same `Block`. Code fences may become diagrams or artifacts, and links and code words
 * may open files. Where `ForeignText` gives a value, those richer forms are replaced by plain ones
 * or by what the provider draws, and this is checked at both the block and the inline level.
 */
import type { MarkedToken, Token, Tokens } from 'marked';
import { createContext, memo, useContext, useMemo, useState, type ReactNode } from 'react';
import { Artifact } from './artifact.tsx';
import { CodeWords, FileLink } from './code-words.tsx';
import { Code } from '../../code/code.tsx';
import { Diagram } from './diagram.tsx';
import { isLineBreak, makeBlockReader } from './markdown-blocks.ts';
import { pictureName } from './picture-address.ts';
import { Picture } from './picture.tsx';
import { isServedThere } from '../../vantles/open-port.ts';
import { ServedLink } from './served-link.tsx';

/** How a stranger's text shows what would reach beyond its words. */
export interface ForeignParts {
  /**
   * Gets the address as the text gives it, and the picture's alternative text, which may be empty.
   */
  picture: (picture: { source: string; name: string }) => ReactNode;
  html: (source: string) => ReactNode;
}

/** Within it no artifact runs, no diagram is drawn, and nothing names a file of this machine. */
export const ForeignText = createContext<ForeignParts | null>(null);

/** Text as the agent wrote it. HTML in it is shown as text, never run. */
export const Markdown = memo(function Markdown({ text, streaming = false }: { text: string; streaming?: boolean }) {
  // React calls `makeBlockReader` once and keeps the function it returns. That reader remembers
  // settled blocks, so each mounted text needs its own.
  const [read] = useState(makeBlockReader);
  // Tokens that draw nothing are taken out here, so that the last index belongs to a visible block
  // and the caret has a place to go.
  const tokens = useMemo(
    () => known(read(text)).filter((token) => token.type !== 'space' && token.type !== 'def'),
    [read, text],
  );
  return (
    <div className="read">
      {tokens.map((token, index) => (
        <Block key={index} token={token} last={streaming && index === tokens.length - 1} />
      ))}
    </div>
  );
});

/** While an answer grows, only its last block is drawn again. */
const Block = memo(
  function Block({ token, last }: { token: MarkedToken; last: boolean }) {
    // As this is read from context, a change of provider draws the block again even though the
    // comparison below looks only at `raw` and `last`.
    const foreign = useContext(ForeignText);
    // This comes before `block`, so a foreign fence never gets as far as `fenced`, where diagrams
    // and artifacts are made. It holds for nested blocks too, since they are drawn by this
    // component.
    if (foreign && token.type === 'code') return <Code text={token.text} language={token.lang ?? ''} />;
    if (foreign && token.type === 'html') return <p>{foreign.html(token.raw)}</p>;
    // In a paragraph the caret follows the last word. Any other block gets it in a paragraph of
    // its own below, as a table or a list has no single place for it.
    const caret = last && <span className="caret" aria-hidden="true" />;
    if (token.type === 'paragraph')
      return (
        <p>
          {inline(token.tokens)}
          {caret}
        </p>
      );
    return (
      <>
        {block(token)}
        {caret && <p>{caret}</p>}
      </>
    );
  },
  (before, after) => before.token.raw === after.token.raw && before.last === after.last,
);

/**
 * The token types that marked itself makes. Its `Token` type also allows those of extensions,
 * whose `type` can be any string, so the check by this set is what lets the switches below narrow
 * a token by its type.
 */
const EXTENSIONS_ASIDE = new Set([
  'blockquote',
  'br',
  'checkbox',
  'code',
  'codespan',
  'def',
  'del',
  'em',
  'escape',
  'heading',
  'hr',
  'html',
  'image',
  'link',
  'list',
  'list_item',
  'paragraph',
  'space',
  'strong',
  'table',
  'text',
]);
const isKnown = (token: Token): token is MarkedToken => EXTENSIONS_ASIDE.has(token.type);
const known = (tokens: readonly Token[] | undefined): MarkedToken[] => tokens?.filter(isKnown) ?? [];

/**
 * Nested blocks never carry the caret; only the outermost last block does.
 */
const blocks = (tokens: readonly Token[]): ReactNode =>
  known(tokens).map((token, index) => <Block key={index} token={token} last={false} />);

/** The end of a block that is still being written is missing. */
const CLOSED_FENCE = /^ *(`{3,}|~{3,})(?![`~])[^\n]*\n(?:[^]*\n)? *\1[`~]*\s*$/;

function block(token: MarkedToken): ReactNode {
  switch (token.type) {
    case 'heading':
      // Levels 1 and 2 share one size and all deeper ones the other, so `#` gives an `h2` and
      // `####` an `h3`.
      return token.depth <= 2 ? <h2>{inline(token.tokens)}</h2> : <h3>{inline(token.tokens)}</h3>;
    case 'code':
      return fenced(token);
    case 'blockquote':
      return <blockquote dir="auto">{blocks(token.tokens)}</blockquote>;
    case 'list':
      return <List list={token} />;
    case 'table':
      return <Table table={token} />;
    case 'hr':
      return <hr />;
    case 'checkbox':
      return <Inline token={token} />;
    case 'html':
      return (
        <p>
          <Inline token={token} />
        </p>
      );
    // The outermost list has already dropped these two, but they still occur inside quotes and
    // list items.
    case 'space':
    case 'def':
      return null;
    case 'text':
      // The text of a list item can arrive as a block of this type with inline tokens of its own.
      // Without them, only its entities are left to resolve.
      return token.tokens ? inline(token.tokens) : decoded(token.text);
    default:
      return <p>{token.raw}</p>;
  }
}

function fenced({ lang = '', text, raw }: Tokens.Code): ReactNode {
  // While the answer is being written, marked already reports an open fence as code. Waiting for
  // the closing marks keeps half a diagram from being drawn at every step: a `mermaid` fence stays
  // plain code until a line with at least as many marks ends it.
  if (lang === 'mermaid' && CLOSED_FENCE.test(raw)) return <Diagram text={text} />;
  if (lang === 'artifact-html' && CLOSED_FENCE.test(raw)) return <Artifact text={text} language="html" />;
  if (lang === 'artifact-svg' && CLOSED_FENCE.test(raw)) return <Artifact text={text} language="svg" />;
  return <Code text={text} language={lang} />;
}

function List({ list }: { list: Tokens.List }) {
  // Items hold blocks rather than words, so a list within an item goes through `blocks` again and
  // nests to any depth.
  const items = list.items.map((item, index) => (
    <li key={index} className={item.task ? 'task' : undefined}>
      {blocks(item.tokens)}
    </li>
  ));
  return list.ordered ? (
    <ol dir="auto" start={Number(list.start) || 1}>
      {items}
    </ol>
  ) : (
    <ul dir="auto">{items}</ul>
  );
}

function Table({ table }: { table: Tokens.Table }) {
  // Head and body share this; only the tag differs. A column without an alignment has null there,
  // which becomes no class at all.
  const cells = (row: readonly Tokens.TableCell[], Cell: 'th' | 'td') =>
    row.map((cell, index) => (
      <Cell key={index} className={cell.align ?? undefined}>
        {inline(cell.tokens)}
      </Cell>
    ));
  return (
    <div className="table">
      <table dir="auto">
        <thead>
          <tr>{cells(table.header, 'th')}</tr>
        </thead>
        <tbody>
          {table.rows.map((row, index) => (
            <tr key={index}>{cells(row, 'td')}</tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}

function inline(tokens: readonly Token[]): ReactNode {
  return known(tokens).map((token, index) => <Inline key={index} token={token} />);
}

function Inline({ token }: { token: MarkedToken }): ReactNode {
  const foreign = useContext(ForeignText);
  // What isn't caught here, such as bold words, goes on to the switch below. The words inside it
  // come back through `Inline`, so a picture within bold text is still caught.
  if (foreign) {
    if (token.type === 'image') return foreign.picture({ source: token.href, name: token.text });
    if (token.type === 'html') return foreign.html(token.raw);
    if (token.type === 'codespan') return <code>{token.text}</code>;
    // A foreign link to `src/a.ts` keeps its words and loses its address, so it never reaches
    // `FileLink`.
    if (token.type === 'link' && !LEAVES_THE_APP.test(token.href)) return inline(token.tokens);
  }
  switch (token.type) {
    case 'strong':
      return <strong>{inline(token.tokens)}</strong>;
    case 'em':
      return <em>{inline(token.tokens)}</em>;
    case 'del':
      return <del>{inline(token.tokens)}</del>;
    case 'codespan':
      return <CodeWords text={token.text} />;
    case 'br':
      return <br />;
    case 'html':
      // The raw HTML is returned as a string, which React writes as text, so its tags are seen
      // rather than applied.
      return isLineBreak(token.raw) ? <br /> : token.raw;
    case 'escape':
      return token.text;
    case 'link':
      return <Link href={token.href}>{inline(token.tokens)}</Link>;
    case 'image':
      // A picture on the web isn't loaded: it becomes a link, named by its alternative text or
      // else by its address. Any other source is left to `Picture`.
      return /^https?:/i.test(token.href) ? (
        <Link href={token.href}>{token.text || token.href}</Link>
      ) : (
        <Picture source={token.href} name={token.text || pictureName(token.href)} />
      );
    case 'checkbox':
      // Shows the state only; it is out of the tab order and has no handler, so ticking it does
      // nothing to the text.
      return (
        <input
          type="checkbox"
          checked={token.checked}
          readOnly
          tabIndex={-1}
          aria-label={token.checked ? 'Done' : 'Not done'}
        />
      );
    case 'text':
      return token.tokens ? inline(token.tokens) : decoded(token.text);
    default:
      return token.raw;
  }
}

const LEAVES_THE_APP = /^(https?|mailto):/i;

/** Outside the app an address opens in the browser, and a file of the thread's in the dock. Anything else stays what it is. */
function Link({ href, children }: { href: string; children: ReactNode }) {
  const foreign = useContext(ForeignText);
  // Asked before the general test, as an `http` address that is served there would match that one
  // too.
  if (!foreign && isServedThere(href)) return <ServedLink href={href}>{children}</ServedLink>;
  return LEAVES_THE_APP.test(href) ? (
    <a href={href} target="_blank" rel="noreferrer" title={href}>
      {children}
    </a>
  ) : (
    <FileLink href={href}>{children}</FileLink>
  );
}

/** Among words, not in code, an entity stands for its sign. The browser knows them all. */
function decoded(text: string): string {
  // `&amp;` becomes `&`. In `&ampx;` the browser resolves only the beginning and leaves `&x;`; the
  // semicolon at the end gives that away, and the text stays as written. An unknown name such as
  // `&nosuch;` comes back whole and stays too.
  return text.replace(/&#?\w+;/g, (entity) => {
    const field = document.createElement('textarea');
    // The content of a `textarea` is parsed as text, with entities resolved but no elements made.
    field.innerHTML = entity;
    // It also knows a longer name by its beginning.
    return field.value.endsWith(';') ? entity : field.value;
  });
}
