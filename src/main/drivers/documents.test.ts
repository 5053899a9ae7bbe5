/*
 * Runs the document readers from end to end: each test builds a small archive or file, passes it
 * to the text or preview reader and compares what comes out. The archives hold just the XML parts
 * their case needs, while the old binary forms come from fixtures on disk. Most attachments carry
 * a type that says nothing, so the file name picks the kind. The tests share only constants and
 * builders, so they can run in any order.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { readZip, writeZip } from '../base/zip.ts';
import { readDocumentPreviewHtml, readDocumentText } from './document-attachment-core.ts';
import { documentKind, formatDocumentAsText } from './document-attachment-meta.ts';
import { cellDisplay } from './documents/cell-display.ts';

const WORD = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"';
const SHEET =
  'xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main" xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"';
const SLIDE =
  'xmlns:p="http://schemas.openxmlformats.org/presentationml/2006/main" xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main" xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"';
/**
 * Gives five declarations, each with the last part of its URN as the prefix. The prefix is
 * therefore drawing, where files usually have draw.
 */
const OPEN = ['office', 'text', 'table', 'drawing', 'style']
  .map((name) => `xmlns:${name}="urn:oasis:names:tc:opendocument:xmlns:${name}:1.0"`)
  .join(' ');

/**
 * Neither the type nor the data URL names a format, so documentKind has to go by the file name.
 * Strings are encoded as UTF-8; a test of another encoding passes a Buffer.
 */
function attach(filename: string, content: string | Buffer): Parameters<typeof readDocumentText>[0] {
  return { mime: 'application/octet-stream', filename, url: `data:;base64,${Buffer.from(content).toString('base64')}` };
}

function archive(filename: string, parts: Record<string, string | Buffer>): ReturnType<typeof attach> {
  return attach(filename, writeZip(Object.entries(parts)));
}

test('a text document keeps its headings, lists and tables, and loses what was deleted from it', async () => {
  // Levels count from 0, and the list is the numId that numbering.xml has to resolve.
  const item = (text: string, level: number, list: number) =>
    `<w:p><w:pPr><w:numPr><w:ilvl w:val="${level}"/><w:numId w:val="${list}"/></w:numPr></w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`;
  // The style berschrift2 has no name of its own and becomes a heading through the style it is
  // based on. List 1 names no abstract list and still has to be numbered; list 2 finds its bullet
  // through abstract list 7. The upper-case extension must not matter.
  const document = archive('Plan.DOCX', {
    'word/document.xml': `<?xml version="1.0"?><w:document ${WORD}><w:body>
      <w:p><w:pPr><w:pStyle w:val="berschrift2"/></w:pPr><w:r><w:t>Plan &amp; cost</w:t></w:r></w:p>
      <w:p><w:del><w:r><w:delText>old</w:delText></w:r></w:del><w:ins><w:r><w:rPr><w:b/><w:i w:val="0"/></w:rPr><w:t>new</w:t></w:r></w:ins><w:r><w:t xml:space="preserve"> text</w:t></w:r></w:p>
      ${item('one', 0, 1)}${item('inner', 1, 2)}${item('two', 0, 1)}
      <w:tbl><w:tr><w:tc><w:p><w:r><w:t>a</w:t></w:r></w:p></w:tc><w:tc><w:p><w:r><w:t>&lt;b&gt;</w:t></w:r></w:p></w:tc></w:tr></w:tbl></w:body></w:document>`,
    'word/styles.xml': `<w:styles ${WORD}><w:style w:styleId="h"><w:name w:val="heading 2"/></w:style><w:style w:styleId="berschrift2"><w:basedOn w:val="h"/></w:style></w:styles>`,
    'word/numbering.xml': `<w:numbering ${WORD}><w:abstractNum w:abstractNumId="7"><w:lvl w:ilvl="1"><w:numFmt w:val="bullet"/></w:lvl></w:abstractNum>
      <w:num w:numId="1"/><w:num w:numId="2"><w:abstractNumId w:val="7"/></w:num></w:numbering>`,
  });
  // The inner item does not interrupt the count of the outer list, so the next one is 2. Text has
  // the characters themselves, the markup below has them escaped.
  expect(await readDocumentText(document)).toBe('Plan & cost\nnew text\n1. one\n  - inner\n2. two\na\t<b>');
  const html = await readDocumentPreviewHtml(document);
  // The italic switch has the value 0, which turns it off, so only the bold one leaves a tag.
  expect(html).toContain('<h2>Plan &amp; cost</h2>\n<p><strong>new</strong> text</p>');
  expect(html).toContain('<td><p>&lt;b&gt;</p></td>');

  const row = (...cells: string[]) => `<w:tr>${cells.map((cell) => `<w:tc>${cell}</w:tc>`).join('')}</w:tr>`;
  const price = (text: string, span = 1) =>
    `<w:tcPr><w:gridSpan w:val="${span}"/></w:tcPr><w:p><w:r><w:t>${text}</w:t></w:r></w:p>`;
  const bill = archive('bill.docx', {
    'word/document.xml': `<w:document ${WORD}><w:body><w:tbl>${row(price('Item'), price('Count'), price('Price'))}${row(price('Total', 2), price('9'))}</w:tbl></w:body></w:document>`,
  });
  // Total spans two columns and is followed by a blank cell, so that 9 stays in the third column,
  // under Price.
  expect(await readDocumentText(bill)).toBe('Item\tCount\tPrice\nTotal\t\t9');

  const field = (data: string) =>
    `<w:r><w:fldChar w:fldCharType="begin"><w:ffData>${data}</w:ffData></w:fldChar></w:r>`;
  // A checked element without a value means on, and it outweighs the default of 0. The result of a
  // drop-down counts from 0, so 1 picks June.
  const form = archive('form.docx', {
    'word/document.xml': `<w:document ${WORD}><w:body><w:p>${field('<w:checkBox><w:default w:val="0"/><w:checked/></w:checkBox>')}<w:r><w:t>yes</w:t></w:r>
      ${field('<w:checkBox><w:default w:val="0"/></w:checkBox>')}<w:r><w:t>no, in </w:t></w:r>
      ${field('<w:ddList><w:result w:val="1"/><w:listEntry w:val="May"/><w:listEntry w:val="June"/></w:ddList>')}</w:p></w:body></w:document>`,
  });
  expect(await readDocumentText(form)).toBe('☒yes☐no, in June');

  const openDocument = archive('a.odt', {
    'content.xml': `<office:document-content ${OPEN}><office:body><office:text><text:tracked-changes><text:deletion><text:p>old</text:p></text:deletion></text:tracked-changes>
    <text:h text:outline-level="9">Top</text:h><text:p><drawing:frame><drawing:image/></drawing:frame></text:p>
    <text:section><text:p>a<text:tab/>b<office:annotation><text:p>note</text:p></office:annotation></text:p></text:section>
    <text:list><text:list-item><text:p>x</text:p><text:list><text:list-item><text:p>y</text:p></text:list-item></text:list></text:list-item></text:list>
    </office:text></office:body></office:document-content>`,
  });
  // The deleted paragraph and the annotation are gone, and a list without a style gets dashes. The
  // picture leaves no line in the text; only the preview below mentions it.
  expect(await readDocumentText(openDocument)).toBe('Top\na\tb\n- x\n  - y');
  // HTML has six levels of headings, so outline level 9 becomes h6.
  expect(await readDocumentPreviewHtml(openDocument)).toContain(
    '<h6>Top</h6>\n<p><i>[A picture that isn’t shown here]</i></p>',
  );
});

test('clauses have the numbers by which people speak of them, and notes stand where they belong', async () => {
  // The text goes in unescaped, which lets a caller close the text element and open it again to
  // place a footnote reference in the middle. An empty text gives a paragraph with an empty run.
  const paragraph = (text: string, level?: number, list = 1) =>
    `<w:p><w:pPr>${level === undefined ? '' : `<w:numPr><w:ilvl w:val="${level}"/><w:numId w:val="${list}"/></w:numPr>`}</w:pPr><w:r>${text && `<w:t>${text}</w:t>`}</w:r></w:p>`;
  // The index counts from 0, while the placeholders in the text count from 1: %1 is the number of
  // level 0.
  const level = (index: number, format: string, text: string) =>
    `<w:lvl w:ilvl="${index}"><w:start w:val="1"/><w:numFmt w:val="${format}"/><w:lvlText w:val="${text}"/></w:lvl>`;
  const contract = archive('contract.docx', {
    'word/document.xml': `<w:document ${WORD}><w:body>${paragraph('Scope', 0)}${paragraph('Between')}${paragraph('Price', 0)}
      ${paragraph('Net', 1)}${paragraph('', 1)}${paragraph('Due</w:t><w:footnoteReference w:id="2"/><w:t>.', 1)}${paragraph('Late', 2)}
      ${paragraph('End', 0, 2)}${paragraph('Anew', 0, 3)}</w:body></w:document>`,
    'word/footnotes.xml': `<w:footnotes ${WORD}><w:footnote w:id="2"><w:p><w:r><w:t>In days</w:t></w:r></w:p></w:footnote></w:footnotes>`,
    'word/numbering.xml': `<w:numbering ${WORD}><w:abstractNum w:abstractNumId="7">${level(0, 'decimal', '§ %1')}${level(1, 'decimal', '%1.%2')}${level(2, 'lowerRoman', '(%3)')}</w:abstractNum>
      ${[1, 2, 3].map((id) => `<w:num w:numId="${id}"><w:abstractNumId w:val="7"/>${id === 3 ? '<w:lvlOverride w:ilvl="0"><w:startOverride w:val="1"/></w:lvlOverride>' : ''}</w:num>`).join('')}</w:numbering>`,
  });
  // The empty paragraph takes 2.2 without being shown, so Due is 2.3. List 2 shares the abstract
  // list of list 1 and goes on with § 3; list 3 shares it too, but its override starts again at §
  // 1. The unnumbered paragraph in between changes no count.
  expect(await readDocumentText(contract)).toBe(
    '§ 1 Scope\nBetween\n§ 2 Price\n  2.1 Net\n  2.3 Due [In days].\n    (i) Late\n§ 3 End\n§ 1 Anew',
  );
  // The number is the marker of the list item itself, as a quoted CSS string, so its quotes have
  // to be escaped within the attribute.
  expect(await readDocumentPreviewHtml(contract)).toContain(
    '<li style="list-style-type: &quot;§ 2 &quot;"><p>Price</p>',
  );

  const styled = (text: string, style: string) =>
    `<w:p><w:pPr><w:pStyle w:val="${style}"/></w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`;
  // List 4 leads to an abstract list that holds only a link by style name, and the levels are in
  // the other one with that name. Both steps have to be followed before any paragraph gets a
  // number.
  const charter = archive('charter.docx', {
    'word/document.xml': `<w:document ${WORD}><w:body>${styled('Aims', 'article')}${styled('Peace', 'section')}${styled('Now', 'rule')}
      ${styled('Means', 'article')}${styled('Talks', 'section')}${styled('Soon', 'rule')}</w:body></w:document>`,
    // A style has its level, and the list of the one it is based on.
    'word/styles.xml': `<w:styles ${WORD}><w:style w:styleId="article"><w:pPr><w:numPr><w:numId w:val="4"/></w:numPr></w:pPr></w:style>
      ${['section', 'rule'].map((id, index) => `<w:style w:styleId="${id}"><w:basedOn w:val="article"/><w:pPr><w:numPr><w:ilvl w:val="${index + 1}"/></w:numPr></w:pPr></w:style>`).join('')}</w:styles>`,
    'word/numbering.xml': `<w:numbering ${WORD}><w:abstractNum w:abstractNumId="1"><w:numStyleLink w:val="Charter"/></w:abstractNum>
      <w:abstractNum w:abstractNumId="2"><w:styleLink w:val="Charter"/>${level(0, 'upperRoman', 'Article %1')}
      ${level(1, 'decimal', '%1.%2').replace('</w:lvl>', '<w:isLgl/></w:lvl>')}${level(2, 'decimal', '§ %3').replace('</w:lvl>', '<w:lvlRestart w:val="0"/></w:lvl>')}</w:abstractNum>
      <w:num w:numId="4"><w:abstractNumId w:val="1"/></w:num></w:numbering>`,
  });
  // Level 1 is marked as legal numbering, so it shows 1.1 although its parent is the Roman I.
  // Level 2 has a restart value of 0 and counts on across articles: Soon is § 2, not § 1.
  expect(await readDocumentText(charter)).toBe(
    'Article I Aims\n  1.1 Peace\n    § 1 Now\nArticle II Means\n  2.1 Talks\n    § 2 Soon',
  );

  const list = (items: string, attributes = '') => `<text:list text:style-name="L" ${attributes}>${items}</text:list>`;
  const entry = (text: string, inner = '') => `<text:list-item><text:p>${text}</text:p>${inner}</text:list-item>`;
  // Level 2 displays two levels, which puts the number of its parent in front: 2 and a become
  // 2.a). The nested list names the same style and takes its second level from its depth.
  const openDocument = archive('contract.odt', {
    'styles.xml': `<office:styles ${OPEN}><text:list-style style:name="L"><text:list-level-style-number text:level="1" style:num-format="1" style:num-suffix="."/>
      <text:list-level-style-number text:level="2" style:num-format="a" style:num-suffix=")" text:display-levels="2"/></text:list-style></office:styles>`,
    'content.xml': `<office:document-content ${OPEN}><office:text>${list(entry('Scope'))}<text:p>Between</text:p>
      ${list(entry('Price', list(entry('Net') + entry('Due<text:note><text:note-citation>1</text:note-citation><text:note-body><text:p>In days</text:p></text:note-body></text:note>.'))), 'text:continue-numbering="true"')}
      ${list(entry('Anew'))}</office:text></office:document-content>`,
  });
  // Price goes on with 2 only because its list asks for continued numbering; Anew does not ask and
  // begins at 1. Of the note, the body is kept and the citation mark is dropped.
  expect(await readDocumentText(openDocument)).toBe(
    '1. Scope\nBetween\n2. Price\n  2.a) Net\n  2.b) Due [In days].\n1. Anew',
  );
  const heading = (text: string, depth: number) => `<text:h text:outline-level="${depth}">${text}</text:h>`;
  const manual = archive('manual.odt', {
    'styles.xml': `<office:styles ${OPEN}><text:outline-style><text:outline-level-style text:level="1" style:num-format="1"/>
      <text:outline-level-style text:level="2" style:num-format="1" text:display-levels="2"/><text:outline-level-style text:level="3" style:num-format=""/></text:outline-style></office:styles>`,
    'content.xml': `<office:document-content ${OPEN}><office:text>${heading('Start', 1)}${heading('Parts', 2)}${heading('Screws', 3)}
      ${heading('Tools', 2)}${heading('Use', 1)}${heading('Daily', 2)}</office:text></office:document-content>`,
  });
  // Level 3 has an empty number format, so Screws stands without a number and Tools still follows
  // as 1.2. A new heading of level 1 starts level 2 again, hence 2.1.
  expect(await readDocumentText(manual)).toBe('1 Start\n1.1 Parts\nScrews\n1.2 Tools\n2 Use\n2.1 Daily');
});

test('a document that is too long to be read whole says so', async () => {
  // The 300,000 runs lie within a deletion and show nothing, but they count towards what the
  // reader will go through.
  const body = `<w:p><w:r><w:t>Beginning</w:t></w:r></w:p><w:del>${'<w:r/>'.repeat(300_000)}</w:del>`;
  const long = archive('long.docx', {
    'word/document.xml': `<w:document ${WORD}><w:body>${body}</w:body></w:document>`,
  });
  expect(await readDocumentPreviewHtml(long)).toMatch(
    /Beginning.*\[The rest of this document is too large to read\.\]/s,
  );
});

test('workbooks show what their cells show, without the blank cells around the data', async () => {
  // Row 4 joins the two runs of a shared string and leaves out its phonetic text. The cell IV4 is
  // empty and must not widen the table to its column. In row 6, formulas come with a stored
  // result, without one, and with a stored 0 in a workbook that asks to be calculated on loading.
  const workbook = archive('costs.xlsx', {
    'xl/workbook.xml': `<workbook ${SHEET}><sheets><sheet name="Costs" r:id="r1"/></sheets><calcPr fullCalcOnLoad="1"/></workbook>`,
    'xl/_rels/workbook.xml.rels':
      '<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"><Relationship Id="r1" Target="/xl/worksheets/s.xml"/></Relationships>',
    'xl/sharedStrings.xml': `<sst ${SHEET}><si><r><t>To</t></r><r><t>tal</t></r><rPh><t>x</t></rPh></si></sst>`,
    'xl/styles.xml': `<styleSheet ${SHEET}><numFmts><numFmt numFmtId="164" formatCode="d\\.m\\.yyyy"/></numFmts><cellXfs><xf numFmtId="0"/><xf numFmtId="164"/></cellXfs></styleSheet>`,
    'xl/worksheets/s.xml': `<worksheet ${SHEET}><sheetData><row r="4"><c r="A4" t="s"><v>0</v></c><c r="C4" s="1"><v>46382</v></c><c r="IV4"/></row>
      <row r="6"><c r="B6"><f>1+1</f><v>2</v></c><c r="C6"><f>SUM(A1:B6)</f><v/></c><c r="D6" t="str"><f>""</f><v></v></c><c r="E6" t="str"><v>a_x000D_ b</v></c><c r="F6"><f>B6*2</f><v>0</v></c></row></sheetData></worksheet>`,
  });
  // Rows 1 to 3 are dropped, but the blank row 5 lies between data and stays. The stored 2 is
  // shown, while the missing result and the 0 give way to their formulas. D6 is a formula whose
  // result is an empty text, so it stays blank. The date is written year first, whatever order its
  // format has.
  expect(await readDocumentText(workbook)).toBe(
    '[Sheet: Costs]\nTotal\t\t2026-12-26\n\n\t2\t=SUM(A1:B6)\t\ta b\t=B6*2',
  );
  // The second argument is the number of a built-in format or a format code. Times are fractions
  // of a day, so 1.5 is 36 hours. The negative section brings its own minus, and -5 must not get
  // two. In floating point 0.285 times 100 falls just short of 28.5, yet the result has to be 29%.
  expect([
    cellDisplay('0.256', 10),
    cellDisplay('1234.5', '[$€-407] #,##0.00'),
    cellDisplay('0.30000000000000004', 0),
    cellDisplay('1.5', '[h]:mm:ss'),
    cellDisplay('-5', '0;[Red]-0'),
    cellDisplay('4006381333931', 0),
    cellDisplay('1067', '00000'),
    cellDisplay('1234.5', 11),
    cellDisplay('0.285', 9),
    cellDisplay('46382', 31),
    cellDisplay('0.75', 32),
  ]).toEqual([
    '25.60%',
    '€1,234.50',
    '0.3',
    '36:00:00',
    '-5',
    '4006381333931',
    '01067',
    '1.23E+3',
    '29%',
    '2026-12-26',
    '18:00:00',
  ]);

  // Written out, each sheet would have over a million rows and 16,002 columns. Only one row with
  // two cells holds anything, so the repeated blanks must neither be expanded nor shown.
  const sheets = Array.from(
    { length: 31 },
    (_, index) => `<table:table table:name="S${index}"><table:table-row table:number-rows-repeated="3"/>
    <table:table-row><table:table-cell table:number-columns-repeated="2"><text:p>v</text:p></table:table-cell><table:table-cell table:number-columns-repeated="16000"/></table:table-row>
    <table:table-row table:number-rows-repeated="1000000"><table:table-cell/></table:table-row></table:table>`,
  );
  const text = await readDocumentText(
    archive('many.ods', {
      'content.xml': `<office:document-content ${OPEN}>${sheets.join('')}</office:document-content>`,
    }),
  );
  expect(text).toMatch(/^\[Sheet: S0\]\nv\tv\n\n\[Sheet: S1\]/);
  // Of 31 sheets, S0 to S29 are shown, which makes 30; the last one is replaced by the note.
  expect(text).toMatch(/\[Sheet: S29\]\nv\tv\n\n\[Preview truncated: [^\n]*\]$/);
});

test('the forms from before are read too, whatever their names say', async () => {
  const [plan, costs] = await Promise.all(
    ['plan.doc', 'costs.xls'].map((name) => readFile(join(import.meta.dirname, 'documents/fixtures', name))),
  );
  if (!plan || !costs) throw new Error('The documents are missing.');
  const text =
    'Quarterly plan — Übersicht\nFirst bold paragraph with “quotes”, 日本語 and €.\nSecond line\u00a0here.\none\ntwo\ninner\nfirst\nsecond\na\tb\n1\t2 & 3\nNext\nEnd. link';
  expect(await readDocumentText(attach('plan.doc', plan))).toBe(text);
  // The same bytes under the name plan.docx: they are recognized as a compound file, so the reader
  // for the old form is used although the kind is docx.
  expect(await readDocumentPreviewHtml(attach('plan.docx', plan))).toMatch(
    /^<h1>Quarterly plan.*<table>\n<tr><td><p>a<\/p><\/td><td><p>b<\/p><\/td><\/tr>.*<h2>Next<\/h2>/s,
  );
  expect(await readDocumentText(attach('costs.xls', costs))).toBe(
    '[Sheet: Summe & Co]\n\t2\t3.5\t5.5\tΣ 2\t#DIV/0!\tTRUE\n\n\n\n25.6%\t\t\t\tend\n\n[Sheet: Zweite]\nx',
  );
  // As if "bold" had been deleted while changes were tracked, and the last line were a footnote.
  const edited = Buffer.from(plan);
  // Two bytes are replaced in place, so no offset in the file moves. The space behind the word is
  // not part of the deletion, which is why two spaces remain in the expected text.
  edited.set([0x00, 0x08], plan.indexOf(Buffer.from([3, 0x35, 0x08, 1])) + 1);
  // Positions are halved because each of these characters takes two bytes; only the difference
  // between the two is used, as a count of characters.
  const [first = 0, last = 0] = ['Quarterly', 'End.'].map((word) => plan.indexOf(word, 0, 'utf16le') / 2);
  // The lengths are found from the signature of the header. The first counts the characters of the
  // main text, the one four bytes on those of the footnotes.
  const lengths = plan.indexOf(Buffer.from([0xec, 0xa5])) + 0x4c;
  edited.writeUInt32LE(last - first, lengths);
  // Footnotes get exactly what the main text lost, so the sum stays the same. The old length is
  // read from the untouched copy, for the edited one already has the new value.
  edited.writeUInt32LE(plan.readUInt32LE(lengths) - (last - first), lengths + 4);
  expect(await readDocumentText(attach('plan.doc', edited))).toBe(
    text.replace('bold ', ' ').replace('\nEnd.', '\n[Footnotes]\nEnd.'),
  );
  // Every chain of sectors leads back to its beginning.
  expect(
    await readDocumentText(attach('plan.doc', Buffer.concat([plan.subarray(0, 512), Buffer.alloc(plan.length)]))),
  ).toBeUndefined();
});

test('delimited text is read with its quotes, up to the limits', async () => {
  expect(await readDocumentText(attach('a.csv', 'name,note\r\n"A, B","say ""hi"""\n'))).toBe(
    '[Sheet: Sheet 1]\nname\tnote\nA, B\tsay "hi"',
  );
  // The extension tsv fixes the tab as separator, so the comma remains part of the cell.
  expect(await readDocumentText(attach('a.tsv', 'a,b\tc'))).toBe('[Sheet: Sheet 1]\na,b\tc');
  // A quote in the middle of a cell is an ordinary character, here a sign for inches. One that
  // follows the separator and a space still opens a quoted cell.
  expect(await readDocumentText(attach('inches.csv', 'Pipe 6",3\nNail, "4, 5"\n'))).toBe(
    '[Sheet: Sheet 1]\nPipe 6"\t3\nNail\t4, 5',
  );
  // Semicolons split both lines into two cells, commas would give three and two. The separator has
  // to be found without taking decimal commas for it.
  expect(await readDocumentText(attach('loyers.csv', 'Loyer, charges;812,50\nEau;3,5'))).toBe(
    '[Sheet: Sheet 1]\nLoyer, charges\t812,50\nEau\t3,5',
  );
  expect(await readDocumentText(attach('sizes.csv', '1,2\n3,4'))).toBe('[Sheet: Sheet 1]\n1\t2\n3\t4');
  const table = '[Sheet: Sheet 1]\nGröße\tPreis\n3\t1,5 m';
  const semicolons = 'Größe;Preis\r\n3;1,5 m\r\n';
  // The same table as UTF-8, Latin-1 and UTF-16 in both byte orders, with and without a byte order
  // mark. In the last form, the first line names the separator and must not become a row.
  for (const bytes of [
    Buffer.from(semicolons),
    Buffer.from(semicolons, 'latin1'),
    Buffer.from(`\ufeff${semicolons}`, 'utf16le'),
    Buffer.from(semicolons, 'utf16le'),
    Buffer.from(`\ufeff${semicolons}`, 'utf16le').swap16(),
    Buffer.from(`sep=;\r\n${semicolons}`),
  ])
    expect(await readDocumentText(attach('windows.csv', bytes))).toBe(table);
  const lines = (await readDocumentText(attach('long.csv', 'x\n'.repeat(6_000))))?.split('\n') ?? [];
  // One line for the sheet's name, 5,000 rows, a blank line and the note make 5,003.
  expect([lines.length, lines.at(-1)]).toEqual([5_003, expect.stringContaining('Preview truncated')]);
  // The only value is in column 250, beyond the columns that are read, so the note has to tell of
  // it.
  expect(await readDocumentText(attach('wide.csv', ','.repeat(249) + 'x'))).toContain('Preview truncated');
  // With the line for the sheet's name, the text has 200,001 characters, one more than the limit.
  expect(await readDocumentText(attach('text.csv', 'x'.repeat(200_001 - '[Sheet: Sheet 1]\n'.length)))).toMatch(
    /\n\n\[Document truncated: 1 additional characters omitted\.\]$/,
  );
});

test('of a table that is too large to show, one sees the beginning', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'documents-'));
  const url = join(folder, 'log.csv');
  // 1,600,000 lines of 12 bytes are about 19 MB, more than a document may have. Only a csv that is
  // being previewed is then read up to the limit; everything else gives nothing.
  await writeFile(url, `time,value\n${'12:00,3.141\n'.repeat(1_600_000)}`);
  const long = { mime: 'text/csv', url };
  const shown = (await readDocumentPreviewHtml(long)) ?? '';
  // The heading row counts among the 5,000. The note comes first, where a cut at the end cannot
  // remove it or leave it inside the table.
  expect([shown.match(/<tr>/g)?.length, shown.slice(0, 21)]).toEqual([5_000, '<p>Only the beginning']);
  // An agent reads in the file as it needs to.
  expect(await readDocumentText(long)).toBeUndefined();
  await rm(folder, { recursive: true });
  // This file is only 3 MB and has no row too many, but its 500,000 cells make too much markup.
  const wide = attach('wide.csv', `${Array(100).fill('3.141').join(',')}\n`.repeat(5_000));
  expect((await readDocumentPreviewHtml(wide))?.slice(0, 21)).toBe('<p>Only the beginning');
});

test('slides come in their order, with their text where it stands and the images that fit', async () => {
  const shape = (text: string) =>
    `<p:sp><p:txBody><a:p><a:pPr algn="ctr" lvl="1"/><a:r><a:rPr b="1"><a:solidFill><a:srgbClr val="FF0000"/></a:solidFill></a:rPr><a:t>${text}</a:t></a:r></a:p></p:txBody></p:sp>`;
  // Half of a slide in each direction, if the slide measures 12,192,000 by 6,858,000. The archive
  // has no presentation part to say so, so the test relies on that size being assumed.
  const picture =
    '<p:pic><a:blip r:embed="i"/><a:xfrm><a:off x="0" y="0"/><a:ext cx="6096000" cy="3429000"/></a:xfrm></p:pic>';
  const slide = (content: string) => `<p:sld ${SLIDE}>${content}</p:sld>`;
  const rels = (target: string) => `<Relationships><Relationship Id="i" Target="${target}"/></Relationships>`;
  // The slides are stored in the wrong order on purpose: sorted as text, slide10 would come before
  // slide2. Slide 2 holds 21 copies of a tiny picture, slide 1 a single one of 600 KB.
  const deck = archive('talk.pptx', {
    'ppt/slides/slide10.xml': slide(
      `${shape('ten')}<p:graphicFrame><a:tbl><a:tc><a:p><a:r><a:t>x</a:t></a:r><a:br/><a:r><a:t>y</a:t></a:r></a:p></a:tc></a:tbl></p:graphicFrame>
      <p:graphicFrame><a:graphicData uri="http://schemas.openxmlformats.org/drawingml/2006/chart"/></p:graphicFrame>`,
    ),
    'ppt/slides/slide2.xml': slide(picture.repeat(21)),
    'ppt/slides/slide1.xml': slide(shape('one &lt;') + picture),
    'ppt/slides/_rels/slide2.xml.rels': rels('../media/a.png'),
    'ppt/slides/_rels/slide1.xml.rels': rels('../media/big.png'),
    'ppt/media/a.png': 'png',
    'ppt/media/big.png': Buffer.alloc(600 * 1024),
  });
  // The slide that holds only pictures is left out of the text but keeps its number, so
  // slide10.xml is Slide 3 and there is no Slide 2.
  expect(await readDocumentText(deck)).toBe(
    '[Slide 1]\none <\n\n[Slide 3]\nten\nx\ny\n[A chart that isn’t shown here]',
  );
  const html = (await readDocumentPreviewHtml(deck)) ?? '';
  // There are 22 pictures in all, 1 on the first slide and 21 on the second, and 20 of them are
  // shown.
  expect(html.match(/<img /g)).toHaveLength(20);
  // One is too large, and one too many.
  expect(html.match(/A picture that isn’t shown/g)).toHaveLength(2);
  expect(html).toContain('style="left: 0%; top: 0%; width: 50%; height: 50%"');
  expect(html).toContain(
    '<p style="text-align: center; padding-left: 2.2em"><span style="font-weight: 600; color: #ff0000">one &lt;</span></p>',
  );
});

test('slides come as the presentation has them in order, without those that were taken out of it', async () => {
  const slides = ['first', 'gone', 'moved up'].map((text, index) => [
    `ppt/slides/slide${index + 1}.xml`,
    `<p:sld ${SLIDE}><p:sp><a:p><a:r><a:t>${text}</a:t></a:r></a:p></p:sp></p:sld>`,
  ]);
  // The list names relationship c before a, so slide3.xml comes first and slide1.xml second. The
  // file slide2.xml is in the archive but not in the list, and must not appear.
  const deck = archive('talk.pptx', {
    ...Object.fromEntries(slides),
    'ppt/presentation.xml': `<p:presentation ${SLIDE}><p:sldIdLst><p:sldId r:id="c"/><p:sldId r:id="a"/></p:sldIdLst></p:presentation>`,
    'ppt/_rels/presentation.xml.rels':
      '<Relationships><Relationship Id="a" Target="slides/slide1.xml"/><Relationship Id="c" Target="slides/slide3.xml"/></Relationships>',
  });
  // Numbers follow the position in the presentation, not the names of the files.
  expect(await readDocumentText(deck)).toBe('[Slide 1]\nmoved up\n\n[Slide 2]\nfirst');
});

test('a long presentation says how much of it is left out', async () => {
  const text = '<p:sp><p:txBody><a:p><a:r><a:t>x</a:t></a:r></a:p></p:txBody></p:sp>';
  const slides = Array.from({ length: 31 }, (_, index) => [
    `ppt/slides/slide${index + 1}.xml`,
    `<p:sld ${SLIDE}>${text}</p:sld>`,
  ]);
  const deck = archive('talk.pptx', Object.fromEntries(slides));
  const said = '[Only the first 30 of 31 slides are shown here.]';
  expect(await readDocumentText(deck)).toMatch(
    /\[Slide 30\]\nx\n\n\[Only the first 30 of 31 slides are shown here\.\]$/,
  );
  expect(await readDocumentPreviewHtml(deck)).toContain(said);
});

test('archives that lie, overflow or are damaged are left to the harness', async () => {
  const content = {
    'content.xml': `<office:document-content ${OPEN}><office:text><text:p>${'a'.repeat(500)}</text:p></office:text></office:document-content>`,
  };
  const good = writeZip(Object.entries(content));
  expect(await readDocumentText(attach('a.odt', good))).toHaveLength(500);
  // The signature of the first entry in the central directory; the offsets below count from there.
  const directory = good.indexOf(Buffer.from([0x50, 0x4b, 1, 2]));
  // Works on a copy, so that each case changes one thing in an otherwise good archive. Offset 24
  // holds the size an entry claims to have when unpacked.
  const altered = (offset: number, value: number) => {
    const bytes = Buffer.from(good);
    bytes.writeUInt32LE(value, directory + offset);
    return bytes;
  };
  // Sizes beyond the limit, and one that hides how much there is.
  for (const bytes of [
    altered(24, 16 * 1024 * 1024 + 1),
    altered(24, 100),
    Buffer.concat([good, Buffer.alloc(1)]),
    good.subarray(0, 60),
  ]) {
    // Behind the two false sizes come an extra byte after the end and an archive cut off at 60
    // bytes. None of them may throw: the result is undefined, as for any file that can't be read.
    expect(await readDocumentText(attach('a.odt', bytes))).toBeUndefined();
  }
  // The content is intact and comes first; the number of entries alone, 4,097, has to make the
  // reader refuse.
  const crowded = writeZip([
    ...Object.entries(content),
    ...Array.from({ length: 4_096 }, (_, index) => [String(index), ''] as const),
  ]);
  expect(await readDocumentText(attach('a.odt', crowded))).toBeUndefined();
  expect(await readDocumentText({ mime: 'text/csv', url: 'https://example.com/a.csv' })).toBeUndefined();
});

test('a small archive cannot ask for more than its size by naming the same thing again and again', async () => {
  // The total is counted over all reads of an archive. The first takes 600 of 1,000; the second
  // would reach 1,200 and throws, though each stays within the limit for one entry.
  const zip = readZip(writeZip([['a', 'x'.repeat(600)]]), { maxEntryBytes: 1_000, maxBytes: 1_000 });
  expect(zip.read('a')).toHaveLength(600);
  expect(() => zip.read('a')).toThrow('unpacks to more than may be read');
  const cell = `<table:table-cell table:number-columns-repeated="200"><text:p>${'x'.repeat(10_000)}</text:p></table:table-cell>`;
  // Written out, one sheet would have 200 times 5,000 times 10,000, or ten thousand million,
  // characters. The repetition has to be stopped while the table is read, before the final cut of
  // the text.
  const sheet = `<table:table><table:table-row table:number-rows-repeated="5000">${cell}</table:table-row></table:table>`;
  const text = await readDocumentText(
    archive('a.ods', {
      'content.xml': `<office:document-content ${OPEN}>${sheet.repeat(2)}</office:document-content>`,
    }),
  );
  expect(text).toMatch(/\n\n\[Document truncated: 3,[\d,]+ additional characters omitted\.\]$/);
  const paragraphs = `<office:document-content ${OPEN}><office:text><text:p>a</text:p>${'<text:p/>'.repeat(310_000)}<text:p>b</text:p></office:text></office:document-content>`;
  // Empty paragraphs show nothing but are counted, so the reader stops before it reaches b.
  expect(await readDocumentText(archive('a.odt', { 'content.xml': paragraphs }))).toBe(
    'a\n[The rest of this document is too large to read.]',
  );
});

test('a document is known by its type, or else by its name', async () => {
  expect(documentKind({ mime: 'application/octet-stream', url: 'file:///a/notes.csv?download=1' })).toBe('csv');
  expect(documentKind({ mime: 'text/csv; charset=utf-8', url: 'x' })).toBe('csv');
  // The dot belongs to the folder here, and the name behind the slash has no extension.
  expect(documentKind({ mime: 'application/octet-stream', url: 'folder.csv/read' })).toBeUndefined();
  const folder = await mkdtemp(join(tmpdir(), 'documents-'));
  const url = join(folder, 'a b.csv');
  await writeFile(url, 'x,y');
  // The bytes come from the path in the URL; the file name serves only for the kind and the label.
  // Its line break becomes a space, or it would split the lines that mark the beginning and the
  // end.
  const attachment = { mime: '', url, filename: 'a\nb.csv' };
  expect(formatDocumentAsText(attachment, (await readDocumentText(attachment)) ?? '')).toBe(
    'Attached document a b.csv (extracted text):\n\n--- BEGIN DOCUMENT a b.csv ---\n\n[Sheet: Sheet 1]\nx\ty\n\n--- END DOCUMENT a b.csv ---',
  );
  await rm(folder, { recursive: true });
});
