import { randomUUID } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import type { PermissionLevel } from '../src/lib/permission-level.ts';
import type { BrowserActionDecision, BrowserActionRequest } from '../src/lib/types/browser/browser-agent.ts';
import { assertRecord, isRecord, type UnknownRecord } from '../src/lib/validation.ts';
import { listOf } from '../src/lib/wire-readers.ts';
import type { ChooseFiles } from '../src/main/browser/agent/agent-files.ts';
import type { ChromiumView } from '../src/shell/chromium/web/view.ts';
import { startBrowserAgent } from './support/browser-agent.ts';
import { WebSite } from './support/web-site.ts';

vi.setConfig({ testTimeout: 90_000, hookTimeout: 60_000 });

const PASSWORD = 'hun"ter&22';
const LOG = `<script>log = []; note = (what) => log.push(what)</script>`;
const PAGES = {
  '/fields': `${LOG}<form onsubmit="event.preventDefault(); note('submitted')">
    <label>Name <input id=name value=old onkeydown="note(event.isTrusted && event.key)"></label>
    <input name=children><input id=count type=number value=12><input id=day type=date><input id=off disabled><input id=hidden style="display:none">
    <textarea id=notes></textarea><div id=rich contenteditable>Dear</div><button>Go</button>
    <select id=size><option>Small<option value=l>Large</select><input id=tick type=checkbox><input id=stuck type=checkbox disabled></form>
    <input id=city role=combobox aria-expanded=false oninput="setTimeout(() => cities.hidden = false, 200)">
    <ul id=cities role=listbox hidden onclick="city.value = event.target.textContent; hidden = true"><li>New York<li>York</ul>`,
  '/choices': `<select id=year>${'<option>1999'.repeat(60)}</select>
    <button id=zone role=combobox aria-expanded=false onclick="zones.hidden = false; setAttribute('aria-expanded', true)">Zone</button>
    <ul id=zones role=listbox hidden
      onclick="zone.textContent = event.target.textContent; hidden = true; zone.setAttribute('aria-expanded', false)">
      ${Array.from({ length: 60 }, (_, index) => `<li role=option>Zone ${index}.`).join('')}</ul>`,
  '/secret': `<form><label>Password <input id=pw name=pw type=password oninput="setAttribute('value', value); this.mirror = { now: value }"></label></form>`,
  '/pointer': `${LOG}<body style="margin:0"><button id=plain onclick="note([event.isTrusted, event.detail, event.shiftKey])">Plain</button>
    <button id=under onclick="note('under')" style="position:absolute;top:100px">Under</button>
    <div style="position:absolute;top:90px;width:200px;height:50px"></div><button id=unseen hidden>Unseen</button>
    <svg width=20 height=20><rect id=shape width=20 height=20 onclick="note('shape')" pointer-events=none /></svg>
    <input id=slider type=range value=0 style="position:absolute;top:200px;left:0;width:200px;margin:0">
    <button id=asks onclick="note(confirm('Sure?'))">Asks</button><a id=away href=/fields>Away</a>`,
  '/inner': `<title>Inner</title><div style="height:500px">Inside</div><p id=host></p><script>
    host.attachShadow({ mode: 'open' }).innerHTML = '<div><input aria-label=Deep><input type=file aria-label=File><button style="all:unset;display:block;width:8px;height:8px;background:red" aria-label=Tiny></button>In the shadow</div>';
    host.shadowRoot.querySelector('button').onclick = (event) => (window.hit = event.isTrusted)</script>`,
  '/advertised': `${'<iframe srcdoc="Buy"></iframe>'.repeat(13)}<iframe srcdoc="<button onclick='parent.agreed = true'>Agree</button>"></iframe>`,
  '/account': `${LOG}<title>Account</title><a id=help href=#help>Help</a><input id=q name=q><input type=file>
    <button id=delete type=button onclick="note('deleted')" style="position:absolute;left:0;top:100px">Delete</button>`,
};

const approve = vi.fn<(request: BrowserActionRequest) => Promise<BrowserActionDecision>>();
const chooseFiles = vi.fn<ChooseFiles>();
let site: WebSite;
let bench: Awaited<ReturnType<typeof startBrowserAgent>>;

beforeAll(async () => {
  site = await WebSite.serve({ ...PAGES });
  site.routes['/outer'] =
    `<div style="height:1500px">Top</div><iframe src=${site.otherOrigin}/inner style="border:15px solid;padding:10px;scale:.8"></iframe>`;
  bench = await startBrowserAgent({ approve, chooseFiles });
});
afterEach(() => {
  bench.browser.tabs.requestRelease(bench.browser.tabs.all());
  vi.resetAllMocks();
});
afterAll(async () => {
  await bench[Symbol.asyncDispose]();
  site[Symbol.dispose]();
});

function conversation(permissionLevel: PermissionLevel = 'auto_review') {
  const context = { projectId: 'shop', threadId: randomUUID(), permissionLevel };
  const use = (operation: string, input: UnknownRecord = {}) => bench.agent.executeUtility(operation, input, context);
  return {
    context,
    use,
    open: (path: string) => use('open', { url: site.origin + path }),
    read: async (expression: string, frame = 0) => (await use('evaluate', { expression, frame }))['value'],
    /** As after a restart: the tab has an address, and no page yet. */
    give(path: string) {
      const tabId = `browser:${randomUUID()}`;
      bench.agent.pages.bind(context, { tabId, url: site.origin + path, boxId: null });
      return (source: string) => bench.browser.tabs.requireTab(tabId).view.mainFrame.evaluate(source);
    },
  };
}

const rowsOf = (answer: UnknownRecord): UnknownRecord[] =>
  (listOf(assertRecord(answer['snapshot'], 'snapshot'), 'elements') ?? []).filter(isRecord);

test('fields take real keys, and each answer says what they kept', async () => {
  const { use, open, read } = conversation();
  await open('/fields');
  const cases: [string, UnknownRecord, UnknownRecord][] = [
    [
      'type',
      { selector: '#name', text: 'Zoë😀' },
      { mode: 'keys', keystrokes: 4, applied: true, value: 'Zoë😀', label: 'Name' },
    ],
    ['type', { selector: '#count', text: '3', append: true }, { applied: true, value: '123' }],
    ['type', { selector: '#count', text: 'abc' }, { typed: true, applied: false }],
    ['type', { selector: '#day', text: '2026-02-03' }, { applied: true, value: '2026-02-03' }],
    ['type', { selector: '#notes', text: 'one\ntwo' }, { keystrokes: 0, mode: 'inserted', value: 'one\ntwo' }],
    ['type', { selector: '#notes', text: 'x'.repeat(210) }, { keystrokes: 200, inserted: 10, applied: true }],
    ['type', { selector: '#rich', text: ' Ada', append: true }, { applied: true, value: 'Dear Ada' }],
    ['type', { selector: '#notes', text: '' }, { typed: true, applied: true, value: '' }],
    ['type', { selector: '#day', text: '' }, { typed: true, applied: true, value: '' }],
    ['type', { selector: '#off', text: 'a' }, { typed: false, reason: 'the field is disabled' }],
    ['type', { selector: '#hidden', text: 'a' }, { typed: false }],
    ['select', { selector: '#size', label: 'Large' }, { selected: true, value: 'l' }],
    ['select', { selector: '#size', label: 'Huge' }, { selected: false, reason: 'no option matched' }],
    ['select', { selector: '#city', label: 'york' }, { via: 'combobox', value: 'York' }],
    ['check', { selector: '#tick' }, { checked: true, state: true, changed: true }],
    ['check', { selector: '#tick' }, { state: true, changed: false }],
    ['check', { selector: '#stuck' }, { checked: false, reason: 'the control is disabled' }],
    ['press', { selector: '#name', key: 'a', modifiers: 'ctrl' }, { pressed: 1 }],
    ['press', { key: 'backspace' }, { keyCode: 'Backspace' }],
    ['press', { key: 'enter' }, { keyCode: 'Enter' }],
    ['query', { selector: '#name', properties: ['value'] }, { elements: [{ properties: { value: '' } }] }],
    ['query', { text: 'go', role: 'button' }, { count: 1 }],
    ['snapshot', { maxText: 4 }, { snapshot: { text: 'Name', truncated: true } }],
    ['query', { selector: 'form', maxText: 4 }, { elements: [{ text: 'Name… [16 characters in all]' }] }],
    ['evaluate', { expression: '"x".repeat(5000)' }, { value: expect.stringMatching(/^x{3200}… \[5000 char/) }],
  ];
  for (const [operation, input, answer] of cases)
    expect(await use(operation, input), JSON.stringify(input)).toMatchObject(answer);
  expect(await read('log')).toEqual(['Z', 'o', 'ë', '😀', 'a', 'Backspace', 'Enter', 'submitted']);
  const atOnce = ['#name', '#notes'].map((selector) => use('type', { selector, text: selector }));
  expect(await Promise.all(atOnce)).toMatchObject([{ value: '#name' }, { value: '#notes' }]);
  const marked = `(({ left, top }) => document.elementFromPoint(parseFloat(left), parseFloat(top)).id)(document.getElementById('__tdl-agent-cursor').style)`;
  expect(await read(marked)).toBe('notes');
});

test('the last of many options is chosen, and what is not there is told from what is not shown', async () => {
  const { use, open } = conversation();
  await open('/choices');
  expect(await use('select', { selector: '#zone', label: 'Zone 58.' })).toMatchObject({ value: 'Zone 58.' });
  expect(await use('select', { selector: '#zone', label: 'Mars' })).toMatchObject({ selected: false, notShown: 40 });
  expect(await use('select', { selector: '#year', label: '1800' })).toMatchObject({ selected: false, notShown: 20 });
});

test('a person who steps in keeps their words apart, and an agent waits until their hands rest', async () => {
  const { context, use, open } = conversation();
  const { tabId } = await open('/fields');
  const { surface, mainFrame } = bench.browser.tabs.requireTab(String(tabId)).view as ChromiumView;
  const typing = use('type', { selector: '#notes', text: 'x'.repeat(200) });
  const stopped = expect(typing).rejects.toThrow(/user stepped in .* of 200/);
  await vi.waitFor(async () => expect(await mainFrame.evaluate('notes.value')).toMatch(/^xx/), 20_000);
  const place = '(({ x, y }) => [x + 5, y + 5])(document.querySelector("#name").getBoundingClientRect())';
  const [x, y] = (await mainFrame.evaluate(place)) as [number, number];
  for (const type of ['down', 'up'] as const) surface.input.emit({ kind: 'mouse', action: { type, x, y } });
  surface.input.emit({ kind: 'text', text: 'Ada' });
  await stopped;
  const next = use('type', { selector: '#notes', text: 'later' });
  surface.input.emit({ kind: 'text', text: ' Lovelace' });
  await next;
  const values = '[document.querySelector("#name").value.replace("Ada Lovelace", ""), notes.value]';
  expect(await mainFrame.evaluate(values)).toEqual(['old', 'later']);

  // Nor does another page take the place of the one that they write in.
  bench.browser.views.activeTabId = String(tabId);
  surface.input.emit({ kind: 'text', text: '!' });
  const written = performance.now();
  await conversation().use('open', { url: `${site.origin}/pointer`, attention: 'focus' });
  expect(performance.now() - written).toBeGreaterThan(1_000);

  const turn = new AbortController();
  const late = bench.agent.executeUtility(
    'type',
    { selector: '#notes', text: 'y'.repeat(200) },
    { ...context, ended: turn.signal },
  );
  const ended = expect(late).rejects.toThrow(/ended the turn .* of 200/);
  await vi.waitFor(async () => expect(await mainFrame.evaluate('notes.value')).toMatch(/^yy/), 20_000);
  turn.abort();
  await ended;
});

test('no read gives a password back', async () => {
  const { use, open, read } = conversation();
  await open('/secret');
  const paths = [
    'value',
    'value.0',
    'defaultValue',
    'attributes.value.value',
    'mirror',
    'form.innerHTML',
    'form.pw.value',
    'ownerDocument.forms.0.pw.value',
  ];
  const answers = [
    await use('type', { selector: '#pw', text: PASSWORD }),
    await use('snapshot', { interactiveOnly: false }),
    await use('query', { selector: '#pw', properties: paths, allProperties: true, outerHtml: 900 }),
    await use('query', { tag: 'form', outerHtml: 900 }),
  ];
  expect(await read('pw.getAttribute("value")')).toBe(PASSWORD);
  expect(answers[0]).toMatchObject({ applied: true, length: PASSWORD.length, value: '[redacted]' });
  expect(answers[2]).toMatchObject({ elements: [{ properties: { 'value.0': null, mirror: { now: '[redacted]' } } }] });
  expect(JSON.stringify(answers)).not.toMatch(/hun|ter&/);
});

test('the pointer clicks what it can reach, drags, and outlasts a dialog and a navigation', async () => {
  const { use, open, read } = conversation();
  await open('/pointer');
  expect(await use('click', { selector: '#plain', clickCount: 2, modifiers: ['shift'] })).toMatchObject({
    via: 'pointer',
  });
  expect(await use('click', { selector: '#under' })).toMatchObject({ via: 'dom', coveredBy: { tag: 'div' } });
  expect(await use('click', { selector: '#unseen' })).toMatchObject({
    via: 'dom',
    pointer: 'the element is not visible',
  });
  expect(await use('click', { selector: '#shape' })).toMatchObject({ clicked: true, via: 'dom' });
  await use('drag', { from: { x: 6, y: 208 }, to: { x: 220, y: 208 } });
  expect(await read('slider.value')).toBe('100');
  expect(await read('document.querySelectorAll("#__tdl-agent-cursor path").length')).toBe(1);

  expect(await use('click', { selector: '#asks' })).toMatchObject({ dialog: expect.stringContaining('Sure?') });
  await expect(use('snapshot')).rejects.toThrow('confirm dialog');
  await use('press', { key: 'Enter' });
  expect(await read('log')).toEqual([[true, 1, true], [true, 2, true], 'under', 'shape', true]);

  const ref = rowsOf(await use('snapshot'))[0]?.['ref'];
  await read('setTimeout(() => away.click(), 300)');
  expect(await use('wait', { selector: '#size', timeoutMs: 20_000 })).toMatchObject({ ok: true });
  expect(await use('click', { ref })).toMatchObject({ clicked: false, reason: 'not found' });
  expect(await use('wait', { text: 'never', timeoutMs: 0 })).toMatchObject({ ok: false, timedOut: true });
  expect(await use('evaluate', { expression: 'console.error("broken"), missing' })).toMatchObject({ ok: false });
  expect(await use('console', { level: 'error' })).toMatchObject({ entries: [{ message: 'broken' }] });
  await use('viewport', { preset: 'mobile' });
  await use('reload');
  expect(await read('innerWidth')).toBe(390);
});

test('references, pointer, uploads and captures reach into a shadow root in a frame of another site', async () => {
  const { use, open, read } = conversation('full_access');
  await open('/outer');
  const snapshot = await use('snapshot');
  const [deep, file, tiny] = rowsOf(snapshot);
  expect(snapshot).toMatchObject({
    snapshot: { text: 'Top', frames: [{ frame: 0 }, { text: 'Inside\nIn the shadow' }] },
  });
  expect(deep).toMatchObject({ ref: 'f1r1', label: 'Deep', shadow: true, frame: 1 });
  expect(await use('type', { selector: deep?.['selector'], frame: 1, text: 'hello' })).toMatchObject({
    value: 'hello',
  });
  await use('scroll', { to: 'top' });
  expect(await use('click', { ref: tiny?.['ref'] })).toMatchObject({ via: 'pointer', frame: 1 });
  expect(await read('window.hit', 1)).toBe(true);

  const path = join(bench.folder, 'note.txt');
  writeFileSync(path, 'from the disk');
  await expect(use('upload', { ref: file?.['ref'], paths: [path, path] })).rejects.toThrow('one file at a time');
  await expect(use('upload', { frame: 1, paths: [bench.folder] })).rejects.toThrow('is not a file');
  expect(await use('upload', { ref: file?.['ref'], paths: [path] })).toMatchObject({ files: ['note.txt'], frame: 1 });
  expect(await read('__tdl.deep("[type=file]").files[0].text()', 1)).toBe('from the disk');

  await read('document.getElementById("__tdl-agent-cursor").remove()');
  const { dataUrl } = await use('screenshot', { ref: tiny?.['ref'] });
  const { dominant } = await sharp(Buffer.from(String(dataUrl).split(',')[1] ?? '', 'base64')).stats();
  expect([dominant.r > 200, dominant.g < 50]).toEqual([true, true]);
  expect(await use('screenshot', { ref: tiny?.['ref'] })).toMatchObject({ unchanged: true });
  expect(await use('screenshot', { fullPage: true })).toMatchObject({ height: 1_568, sourceWidth: expect.any(Number) });
});

test('what stands in the last of many frames is found and worked', async () => {
  const { use, open, read } = conversation();
  await open('/advertised');
  const snapshot = await use('snapshot');
  expect([rowsOf(snapshot), snapshot['unread']]).toEqual([
    [],
    expect.stringContaining('up to number 14, and those from 12 on'),
  ]);
  const [agree] = rowsOf(await use('snapshot', { frame: 14 }));
  expect(await use('click', { ref: agree?.['ref'] })).toMatchObject({ clicked: true, label: 'Agree' });
  expect(await read('agreed')).toBe(true);
});

test('on a handed page nothing harmful happens without an approval of that very control', async () => {
  const { use, open, give, context } = conversation();
  const inPage = give('/account');
  const answers = (decision: BrowserActionDecision, meanwhile = '') =>
    approve.mockImplementation(async ({ review }) =>
      review.approved ? review : inPage(meanwhile).then(() => decision),
    );
  const remove = () => use('click', { selector: '#delete' });

  answers({ approved: false });
  expect(await open('/account/#top')).toMatchObject({ reuse: 'already-open', page: 'user' });
  expect(await use('type', { selector: '#q', text: 'bills' })).toMatchObject({ applied: true });
  await expect(remove()).rejects.toThrow('rejected');
  expect(approve.mock.lastCall?.[0]).toMatchObject({ review: { risk: 'high' }, control: { label: 'Delete' } });
  await expect(use('mouse', { action: 'click', x: 10, y: 110 })).rejects.toThrow('rejected');
  const onDelete = { x: 10, y: 110 };
  await expect(use('drag', { selector: '#help', from: onDelete, to: onDelete })).rejects.toThrow('rejected');
  answers({ approved: true, alternative: 'Archive it' });
  await expect(remove()).rejects.toThrow('User instruction: Archive it');
  answers({ approved: true }, 'history.pushState(null, "", "?moved")');
  await expect(remove()).rejects.toThrow('The page changed while');
  answers({ approved: true }, 'document.getElementById("delete").name = "all"');
  await expect(remove()).rejects.toThrow('changed after the review (name)');

  answers({ approved: true });
  chooseFiles.mockResolvedValue(null);
  expect(await use('upload', { paths: ['/etc/hostname'] })).toMatchObject({ uploaded: false, cancelled: true });

  // A run on the agent's own page was never approved, so a step of it on the user's page asks.
  answers({ approved: false });
  expect(await open('/fields')).toMatchObject({ page: 'agent', threadBrowser: { title: 'Account' } });
  const step = { op: 'click', selector: '#delete', page: 'user' };
  expect(await use('run', { steps: [{ op: 'scroll' }, step, { op: 'scroll' }] })).toMatchObject({
    result: { steps: 2, requested: 3, failed: true, stopped: true },
  });
  expect(await inPage('log')).toEqual([]);
  answers({ approved: true }).mockClear();
  await use('run', { page: 'user', steps: [step, step] });
  expect([approve.mock.calls.length, await inPage('log')]).toEqual([1, ['deleted', 'deleted']]);
  expect(approve.mock.lastCall?.[0].action).toBe('1. Click the button “Delete”\n2. Click the button “Delete”');

  expect(await use('query', { page: 'user', ref: '', text: 'Delete' })).toMatchObject({ count: 1 });
  await expect(conversation().use('snapshot', { page: 'user' })).rejects.toThrow('no page');
  approve.mockImplementation(async () => (bench.agent.pages.bind(context, null), { approved: true }));
  await expect(use('click', step)).rejects.toThrow('The page changed while');
  expect(await inPage('log')).toHaveLength(2);
});

test('an agent hears that the user gave it another tab, but not of its own change of page', async () => {
  const { use, open, give } = conversation();
  await open('/fields');
  give('/account');
  const first = await use('console', { page: 'user' });
  expect(first).not.toHaveProperty('pageMoved');
  give('/secret');
  expect(await use('console', { page: 'user' })).toMatchObject({ pageMoved: { fromTabId: first['tabId'] } });
});
