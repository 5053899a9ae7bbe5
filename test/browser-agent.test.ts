/*
 * Checks, in a running app, what an agent may do with a web page through scripted calls to the
 * tdl:browser utility. A test serves its own small site, hands the agent a list of calls that ends
 * in a closing text, and answers the permission cards as the user would. Two records tell the
 * outcome: work.heard, which holds what the agent was told, and site.requests, which holds what
 * the pages really did. References to page elements are looked up in work.heard, so a snapshot or
 * query has to precede the call that uses one.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import type { UnknownRecord } from '../src/lib/validation.ts';
import { AgentAtWork } from './support/agents-at-work.ts';
import { Browsing } from './support/browsing.ts';
import { choose } from './support/person.ts';
import { WebSite } from './support/web-site.ts';

/**
 * Five minutes for a test, since each one starts the app and plays whole conversations.
 */
const LONG = { timeout: 300_000 };
/**
 * Stands in the account page as the value of its password field; the agent must never be told it.
 */
const PASSWORD = 'correct-horse';

/**
 * The input may be a function because a ref is known only after an earlier step has been answered.
 * It is evaluated inside the callback given to work.call; a plain object with refOf in it would be
 * built while the script is still being listed, before the snapshot that holds the row.
 */
const browse = (work: AgentAtWork, operation: string, input: UnknownRecord | (() => UnknownRecord) = {}) =>
  work.call('tdl_util_use', () => ({
    utility_id: 'tdl:browser',
    operation,
    input: typeof input === 'function' ? input() : input,
  }));
/**
 * Comes before the first browse of a conversation; later requests in the same conversation do
 * without it.
 */
const activate = (work: AgentAtWork) => work.call('tdl_util_init', { utility_id: 'tdl:browser' });

/** The reference of the latest row that the agent was told of and that holds this. */
const refOf = (work: AgentAtWork, row: string): string | undefined =>
  [...work.heard.matchAll(new RegExp(`"ref":"(\\w+)"[^{}]*${row}`, 'g'))].at(-1)?.[1];

/**
 * One plain string and one binary string, so that the generated form has a text input to type into
 * and a file input to upload to.
 */
const properties = { caption: { type: 'string' }, scan: { type: 'string', format: 'binary' } };
/**
 * What rapidoc draws its form from. The summary is the label that the agent clicks to unfold the
 * operation, and sending the form posts multipart data to /receipts.
 */
const API = {
  openapi: '3.0.0',
  info: { title: 'Ledger API', version: '1' },
  paths: {
    '/receipts': {
      post: {
        summary: 'File a receipt',
        requestBody: { content: { 'multipart/form-data': { schema: { type: 'object', properties } } } },
        responses: { 200: { description: 'Filed' } },
      },
    },
  },
};

// Follows one form from finding the utility to the stored receipt. The inputs lie in the shadow
// roots of a component, inside a frame, so both the frame number and the refs have to reach
// through.
test(
  'an agent reads a real application in a frame, fills its form in shadow roots, uploads and looks',
  LONG,
  async () => {
    // Push returns the new length, so the first body is answered with “Receipt number 1”, the text
    // that the last step of the run waits for.
    const received: string[] = [];
    // The installed package is served by the test's own site, so the page needs no other server.
    const application = readFileSync(createRequire(import.meta.url).resolve('rapidoc'));
    using site = await WebSite.serve({
      '/console': `<script type=module src=/application.js></script>
      <rapi-doc spec-url=/api.json render-style=view load-fonts=false show-header=false></rapi-doc>`,
      '/application.js': (_, response) =>
        response.writeHead(200, { 'content-type': 'text/javascript' }).end(application),
      '/api.json': (_, response) => response.end(JSON.stringify(API)),
      '/receipts': (request, response) =>
        void text(request).then((body) => response.end(`Receipt number ${received.push(body)}`)),
    });
    // Set after serving, because the address of the frame is known only then. The frame has
    // another origin than the portal around it.
    site.routes['/portal'] = `<title>Portal</title><label>Reviewer <input></label>
    <iframe src=${site.otherOrigin}/console style="width:96vw;height:88vh"></iframe>`;
    // Declared after the site and so disposed before it: the app is gone before its server is.
    await using work = await AgentAtWork.start('Claude Code');
    const { page, conversation } = work;
    const scan = join(work.folder, 'scan.txt');
    writeFileSync(scan, 'Twelve euros');
    // With this choice the whole script has to pass without a card; nobody here would answer one.
    await choose(page, 'Permission', /^Full Access/);

    // The snapshot is taken after the operation has unfolded, because the run looks up the refs of
    // the file input and of TRY before its first step. The gateway call then opens a page by
    // another road, the app's own browser.open.
    await work.ask(
      'File the receipt in the portal',
      work.call('tdl_util_find', { query: 'fill a form on a web page' }),
      activate(work),
      browse(work, 'open', { url: `${site.origin}/portal`, attention: 'focus' }),
      browse(work, 'wait', { frame: 1, text: 'File a receipt', timeoutMs: 30_000 }),
      browse(work, 'query', { frame: 1, text: 'File a receipt' }),
      browse(work, 'click', () => ({ ref: refOf(work, '"label":"File a receipt"') })),
      browse(work, 'wait', { frame: 1, text: 'caption' }),
      browse(work, 'snapshot'),
      browse(work, 'type', () => ({ ref: refOf(work, '"label":"Reviewer"'), text: 'Ada' })),
      browse(work, 'run', () => ({
        steps: [
          { op: 'type', frame: 1, selector: 'input[data-pname=caption]', text: 'Lunch for two' },
          { op: 'upload', ref: refOf(work, '"type":"file"'), paths: [scan] },
          { op: 'click', ref: refOf(work, '"label":"TRY"') },
          { op: 'wait', frame: 1, text: 'Receipt number 1' },
        ],
      })),
      browse(work, 'screenshot'),
      work.call('tdl_util_use', {
        utility_id: 'tdl:gateway',
        operation: 'call',
        input: {
          tool: 'tdl_app_call',
          arguments: { action: 'browser.open', params: { url: `${site.origin}/api.json` } },
        },
      }),
      { text: 'It is filed.' },
    );
    await work.answered('It is filed.');
    // Exactly one body arrived, with the caption, the file's name and the file's content in that
    // order. [^] also matches line breaks, which a multipart body is full of.
    expect(received).toEqual([expect.stringMatching(/Lunch for two[^]*filename="scan.txt"[^]*Twelve euros/)]);
    // All four steps of the run were carried out and none failed.
    expect(work.heard).toContain('"result":{"steps":4,"requested":4,"failed":false}');
    expect(work.heard).toMatch(/"type":"image","source":\{[^}]*"image\/(png|jpeg)"/);
    // One request is from the component that draws the form, the other from the page opened
    // through the gateway.
    expect(site.requests.filter((path) => path === '/api.json')).toHaveLength(2);
    // Attached is enough, since the entry may lie in a folded part of the conversation.
    await conversation.locator('summary', { hasText: /Filled\s*Reviewer/ }).waitFor({ state: 'attached' });
    await page.getByRole('tab', { name: 'Browser' }).click();
    await choose(page, 'Permission', /^Auto Review/);
    const line = page.getByText('This thread’s agent opened this page. It asks before a step');
    // What doesn't fit ends in a sign of that, and leaves room for buttons.
    expect(await line.evaluate((words) => words.getBoundingClientRect().right < innerWidth)).toBe(true);
    await work.app.screenshot('browser-agent-own');
    // The wait for the load is set up before the reload starts, or a quick load could be missed.
    // The page must still be marked as the agent's afterwards.
    await Promise.all([page.waitForEvent('load'), page.evaluate(() => location.reload())]);
    await page.getByText('This thread’s agent opened this page').waitFor();
  },
);

// The user's page goes through three states: not given, given, and taken back. Only in the second
// may the agent touch it, and then a deletion, an upload and a typed password each wait for a
// card.
test('on a page that the user gave it, an agent asks before harm and the user picks the upload', LONG, async () => {
  using site = await WebSite.serve({
    '/account': `<title>Account</title><h1>Your account</h1><p><label>Password <input type=password value=${PASSWORD}></label>
      <p><label>Portrait <input type=file onchange="fetch('/picked?' + files[0].name)"></label>
      <p><button type=button onclick="fetch('/deleted')">Delete account</button>`,
  });
  await using work = await AgentAtWork.start('Claude Code');
  const { page, home } = work;
  // The agent names one file and the dialog answers with the other, so the request that the page
  // sends tells whose choice counted.
  const [named, picked] = ['named.txt', 'picked.txt'].map((name) => join(work.folder, name));
  for (const path of [named, picked]) writeFileSync(path ?? '', 'a file');
  writeFileSync(join(home.folder, 'dialog-answers-0.json'), JSON.stringify([[work.folder], [picked]]));
  const browser = await Browsing.open(page);
  await browser.go(`${site.origin}/account`);
  await browser.shows('Account');

  // The user has the account page open, yet the agent is told of no page until it is given one.
  await work.ask('Read my account', activate(work), browse(work, 'snapshot'), { text: 'I have no page.' });
  await work.answered('I have no page.');
  expect(work.heard).toContain('has no browser page yet');

  await page.getByRole('button', { name: 'Give it to this thread' }).click();
  const remove = browse(work, 'click', () => ({ ref: refOf(work, '"label":"Delete account"') }));
  // The query asks for the password twice, in the HTML and as a property. The three cards follow
  // in the order of the calls: the click is rejected, the upload and the run are allowed.
  await work.ask(
    'Tidy it up',
    browse(work, 'snapshot'),
    browse(work, 'query', { selector: '[type=password]', outerHtml: 500, properties: ['value'] }),
    remove,
    browse(work, 'upload', { paths: [named] }),
    browse(work, 'run', () => ({
      steps: [
        { op: 'type', selector: '[type=password]', text: 'quince-7' },
        { op: 'click', ref: refOf(work, '"label":"Delete account"') },
      ],
    })),
    { text: 'Tidied.' },
  );
  const card = work.card('Permission request');
  await card.getByText('Delete account').waitFor();
  await page
    .getByRole('navigation', { name: 'Pages' })
    .getByLabel(/waits for you/)
    .waitFor();
  await work.app.screenshot('browser-agent-card');
  await card.getByRole('button', { name: /^Reject/ }).click();
  await card.getByText('Upload files that you choose?').waitFor();
  // The card for the upload is already up, so the rejected click is over and had its chance to
  // reach the server.
  expect(site.requests).not.toContain('/deleted');
  await card.getByRole('button', { name: /^Allow once/ }).click();
  await card.getByText('2. Click the button “Delete account”').waitFor();
  await work.app.screenshot('browser-agent-steps-card');
  // The card says that a password is typed but hides the words, while the step after it is named
  // in full.
  await expect.poll(() => card.innerText()).toMatch(/1\. Type a password \(hidden\) into the field “Password”/);
  await card.getByRole('button', { name: /^Allow once/ }).click();
  await work.answered('Tidied.');
  // One upload, of the file that the user picked, and one deletion, from the allowed run. A
  // deletion by the rejected click would stand before the upload.
  expect(site.requests.filter((path) => /picked|deleted/.test(path))).toEqual(['/picked?picked.txt', '/deleted']);
  expect(work.heard).toContain('[redacted]');
  expect(work.heard).not.toContain(PASSWORD);
  await work.app.screenshot('browser-agent-done');

  // The gift outlasts a reload of the window: the button to take the page back is still there.
  await Promise.all([page.waitForEvent('load'), page.evaluate(() => location.reload())]);
  await page.getByRole('button', { name: 'Take it back' }).click();
  await work.ask('Once more', browse(work, 'snapshot', { page: 'user' }), { text: 'It is yours again.' });
  await work.answered('It is yours again.');
  expect(work.heard).toContain('has given this conversation no page');
});

// Whether a click needs leave depends here on whose sign-in the page carries. The user signs in at
// site.origin; the agent then tries the same button at several addresses.
test(
  'on a page of its own, an agent asks before harm where the user is signed in, and nowhere else',
  LONG,
  async () => {
    // Each visit to /account sets a cookie, and the deletion names the host it came from, so the
    // requests tell which accounts were lost.
    using site = await WebSite.serve({
      '/account': ({ headers: { cookie = '' } }, response) =>
        response.writeHead(200, { 'content-type': 'text/html', 'set-cookie': 'session=somebody' })
          .end(`<title>Account</title><button type=button onclick="fetch('/deleted?' + location.hostname)">Delete account
        </button><p>${cookie ? 'Welcome back' : 'Signed in'}`),
      // Signs in whoever has an account elsewhere.
      '/enter': (_, response) => response.writeHead(302, { location: `${site.origin}/authorize` }).end(),
      '/authorize': (_, response) => response.writeHead(302, { location: `${club}/account` }).end(),
    });
    // The handlers above read this only when a request arrives, so it may be declared after them.
    const club = site.otherOrigin.replace('localhost', 'club.localhost');
    await using work = await AgentAtWork.start('Claude Code');
    const { page } = work;
    const browser = await Browsing.open(page);
    await browser.go(`${site.origin}/account`);
    await browser.shows('Account');

    const remove = (origin: string) => [
      browse(work, 'open', { url: `${origin}/account` }),
      browse(work, 'click', { selector: 'button' }),
    ];
    // Both visits to the other origin delete without a card, the second one although the first has
    // left a cookie there. The user's own account brings a card. So does the club, which the user
    // never opened: /enter leads there by way of the user's origin.
    await work.ask(
      'Delete the accounts',
      activate(work),
      ...remove(site.otherOrigin),
      ...remove(site.otherOrigin),
      ...remove(site.origin),
      browse(work, 'open', { url: `${club}/enter` }),
      browse(work, 'click', { selector: 'button' }),
      { text: 'Two are left.' },
    );
    const card = work.card('Permission request');
    // The first two deletions have to run their course before this card can appear, hence the
    // longer wait.
    await card.getByText('Delete account').waitFor({ timeout: 90_000 });
    await work.app.screenshot('browser-agent-signed-in');
    await card.getByRole('button', { name: /^Reject/ }).click();
    await card.getByText('club.localhost').waitFor();
    await card.getByRole('button', { name: /^Reject/ }).click();
    await work.answered('Two are left.');
    // Two deletions, both from the other origin; the two rejected clicks sent nothing.
    expect(site.requests.filter((path) => path.startsWith('/deleted'))).toEqual(Array(2).fill('/deleted?localhost'));
  },
);
