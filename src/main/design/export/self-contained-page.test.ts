/*
 * Writes small pages into a temporary folder, renders them through a real `BoundedFolder` and
 * compares the whole result as text. The first test covers references in attributes and styles
 * together with module scripts, the second covers comments, scripts and linked styles. What the
 * tests expect to be refused must fail with a message that points to the ZIP export.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { BoundedFolder } from './bounded-folder.ts';
import { SelfContainedPage } from './self-contained-page.ts';

test('only what a page loads is put in, whatever else its attributes and drawings say', async () => {
  const root = mkdtempSync(join(tmpdir(), 'page-'));
  onTestFinished(() => rmSync(root, { recursive: true }));
  // Parentheses and single quotes inside the double quotes must not end the reference, and as a
  // `data:` address it has to come out unchanged.
  const drawing = `url("data:image/svg+xml,<svg><g transform='scale(2)' fill='rgb(0,0,0)'/></svg>")`;
  writeFileSync(join(root, 'a&b.png'), 'A');
  writeFileSync(join(root, 'a.png'), 'A');
  writeFileSync(
    join(root, 'index.html'),
    `<style>i { background: ${drawing}, url( 'a.png' ) }</style><img alt="a.png" data-src="b.png" src='a&amp;b.png'><b style="background: url(&quot;a.png&quot;)">`,
  );
  // `QQ==` is Base64 for the single letter `A` that both pictures hold.
  const data = 'data:image/png;base64,QQ==';
  expect(await new SelfContainedPage(new BoundedFolder(root), 'index.html').render()).toBe(
    `<style>i { background: ${drawing}, url("${data}") }</style><img alt="a.png" data-src="b.png" src="${data}"><b style="background: url(&quot;${data}&quot;)">`,
  );
  // One script for each half of the import pattern: a statement at the start of the script and a
  // call in its middle.
  for (const script of [`import { draw } from './draw.js'; draw()`, `const { draw } = await import('./draw.js')`]) {
    writeFileSync(join(root, 'module.html'), `<script type="module">${script}</script>`);
    await expect(new SelfContainedPage(new BoundedFolder(root), 'module.html').render()).rejects.toThrow('ZIP export');
  }
});

test('what scripts and comments say is no markup, and what a script loads needs an archive', async () => {
  const root = mkdtempSync(join(tmpdir(), 'page-'));
  onTestFinished(() => rmSync(root, { recursive: true }));
  const render = (html: string) => {
    writeFileSync(join(root, 'index.html'), html);
    return new SelfContainedPage(new BoundedFolder(root), 'index.html').render();
  };
  writeFileSync(join(root, 'a.png'), 'A');
  writeFileSync(join(root, 'a.css'), 'b { color: red }');
  // Were this text read as markup, `old.png` and `${item}` would be looked up as files, and
  // neither exists.
  const list =
    '<!-- <img src="old.png"> --><script>list.innerHTML = `<img src="${item}" style="background:url(${item})">`</script>';
  expect(await render(`<link rel=stylesheet href=a.css>${list}<img src=a.png><svg><image href="a.png"/></svg>`)).toBe(
    `<style>b { color: red }</style>${list}<img src="data:image/png;base64,QQ=="><svg><image href="data:image/png;base64,QQ=="/></svg>`,
  );
  const inOwnWay = (script: string) =>
    `<style media="print">b { color: blue }</style><script type="text/babel"${script}</script>`;
  writeFileSync(join(root, 'a.jsx'), '<b/>');
  expect(await render(inOwnWay(' src="a.jsx">'))).toBe(inOwnWay('><b/>'));
  await expect(render('<link rel="alternate stylesheet" href=a.css>')).rejects.toThrow('require ZIP export');
  // Refused only because `a.png` was written above; a name without a file would pass.
  await expect(render('<script>const items = [{ picture: "a.png" }]</script>')).rejects.toThrow('loads a.png, which');
});
