import { once } from 'node:events';
import { mkdtemp, readdir, readFile, rm, stat, truncate, writeFile } from 'node:fs/promises';
import { createServer, type Server } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { writeZip } from '../base/zip.ts';
import { attachmentBytes, attachmentReference, attachmentTarget } from './attachment-reference.ts';
import { ImageSourceError, materializeAttachment, materializeDataUrlAttachment } from './attachment-staging.ts';
import { claudeStreamInput } from './claude-code/claude-input.ts';
import { attachmentParts } from './opencode/prompt.ts';
import { composePiPrompt } from './pi/pi-attachments.ts';
import { formatTextAsText, inlineSvgAttachments, isTextAttachment, readTextAttachment } from './attachment-text.ts';

const PNG = Buffer.from('89504e470d0a1a0a', 'hex');
const dataUrl = (mime: string, bytes: Buffer): string => `data:${mime};base64,${bytes.toString('base64')}`;

describe('attachments', () => {
  let folder: string;
  let server: Server;
  let origin: string;

  beforeAll(async () => {
    folder = await mkdtemp(join(tmpdir(), 'attachments-'));
    server = createServer((request, response) => {
      if (request.url === '/moved') response.writeHead(302, { location: '/image' }).end();
      else if (request.url === '/image')
        response.writeHead(200, { 'content-type': 'application/octet-stream' }).end(PNG);
      else if (request.url === '/page')
        response.writeHead(200, { 'content-type': 'Text/HTML; charset=utf-8' }).end('<p>Not an image</p>');
      else if (request.url === '/huge')
        response.writeHead(200, { 'content-type': 'image/png', 'content-length': 20 * 1024 * 1024 }).flushHeaders();
      else response.writeHead(404).end();
    }).listen(0, '127.0.0.1');
    await once(server, 'listening');
    const address = server.address();
    origin = `http://127.0.0.1:${typeof address === 'object' ? address?.port : ''}`;
  });
  afterAll(async () => {
    server.closeAllConnections();
    server.close();
    await rm(folder, { recursive: true, force: true });
  });

  it('become one private file each, named by their content', async () => {
    const staged = join(folder, 'a/b');
    const sources = [dataUrl('image/png', PNG), dataUrl('application/octet-stream', PNG), `${origin}/moved`];
    const results = await Promise.all(sources.map((url) => materializeAttachment({ mime: '', url }, staged)));
    expect(new Set(results.map(({ url }) => url)).size).toBe(1);
    expect(results[0]).toMatchObject({
      mime: 'image/png',
      filename: expect.stringMatching(/^attachment-[0-9a-f]{32}\.png$/),
    });
    expect(await readdir(staged)).toHaveLength(1);
    const path = fileURLToPath(results[0]?.url ?? '');
    expect(await readFile(path)).toEqual(PNG);
    expect((await stat(path)).mode & 0o777).toBe(0o600);
    const local = { mime: 'image/png', url: path };
    expect(await materializeAttachment(local, staged)).toBe(local);
    // A document is no image, whatever way it came.
    expect(
      await materializeAttachment(
        { mime: 'text/markdown', url: 'data:text/markdown,%23%20Hi', filename: 'a.md' },
        staged,
      ),
    ).toMatchObject({ mime: 'text/markdown', url: expect.stringMatching(/\.md$/), filename: 'a.md' });
  });

  it.each<[string, string | RegExp]>([
    ['data:image/png;base64', 'Image data URL is malformed: the payload separator is missing.'],
    ['data:image/png;base64,', 'Image data URL is empty: there is nothing to describe.'],
    ['data:image/png,%zz', 'Image data URL is malformed: the payload could not be decoded.'],
    ['/page', /^Image source is not an image: \S+ answered text\/html\. Capture it as an image/],
    ['/huge', /^Image source is larger than the 16 MiB limit: /],
    ['/none', /answered HTTP 404\. Pass a local image file path instead\.$/],
    ['http://127.0.0.1:1/x', /^Image source could not be downloaded: \S+ \(.+\)\. Pass a local/],
  ])('say what is wrong with %s', async (url, message) => {
    const source = { mime: 'image/png', url: url.startsWith('/') ? origin + url : url };
    const error: unknown = await (
      url.startsWith('data:') ? materializeDataUrlAttachment(source, folder) : materializeAttachment(source, folder)
    ).catch((failure: unknown) => failure);
    expect(error).toBeInstanceOf(ImageSourceError);
    expect(error).toHaveProperty('message', typeof message === 'string' ? message : expect.stringMatching(message));
  });

  it('travel as text where they are text', async () => {
    expect(
      [
        ['text/markdown', 'a.png'],
        ['application/json', ''],
        ['application/pdf', 'notes.txt'],
        ['', 'notes.txt'],
        ['application/octet-stream', 'a.rs'],
        ['', 'a.bin'],
        ['', 'constructor'],
      ].map(([mime = '', filename = '']) => isTextAttachment({ mime, url: 'x', filename })),
    ).toEqual([true, true, false, true, true, false, false]);
    expect(await readTextAttachment({ mime: 'text/plain', url: 'data:text/plain,a%20b' })).toBe('a b');
    expect(
      await readTextAttachment({ mime: 'text/plain', url: pathToFileURL(join(folder, 'missing')).href }),
    ).toBeUndefined();
    expect(formatTextAsText({ mime: '', url: 'x', filename: 'a.md' }, '```js\n```')).toBe(
      'Attached file: a.md\n````markdown\n```js\n```\n````',
    );
    const svg = { mime: 'image/svg+xml', url: 'data:image/svg+xml,%3Csvg id=";base64"/%3E', filename: 'a.svg' };
    expect(await inlineSvgAttachments([svg, { mime: 'image/png', url: 'x' }])).toBe(
      'Attached SVG image: a.svg\n```svg\n<svg id=";base64"/>\n```',
    );
    expect(await inlineSvgAttachments([{ ...svg, url: 'data:image/svg+xml,' }])).toBe('');
  });

  it('bring their words along where they are documents, as far as these can be read', async () => {
    const body = '<w:p><w:r><w:t>Add the paper.</w:t></w:r></w:p>';
    const word = `<w:document xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><w:body>${body}</w:body></w:document>`;
    const files = { 'plan.docx': writeZip([['word/document.xml', word]]), 'broken.docx': 'PK' };
    const attachments = Object.keys(files).map((filename) => ({
      mime: '',
      url: pathToFileURL(join(folder, filename)).href,
      filename,
    }));
    for (const [name, content] of Object.entries(files)) await writeFile(join(folder, name), content);
    const words = /^Attached document plan\.docx [^]+\nAdd the paper\.\n/m;
    const { message } = await composePiPrompt({ sessionId: 's', text: 'Do it.', attachments }, folder);
    expect(message).toMatch(words);
    expect(message).toMatch(/Attached file: \S+broken\.docx\n\nDo it\.$/);
    expect(await attachmentParts(attachments, folder)).toMatchObject([
      { type: 'text', text: expect.stringMatching(new RegExp(`${words.source}[^]+Location: \\S+plan\\.docx`, 'm')) },
      { type: 'text', text: expect.stringMatching(/^Attached file: broken\.docx\n/) },
    ]);
  });

  it('go to OpenCode as files only where it hands such a kind on to models', async () => {
    const mimes = ['image/png', 'application/pdf', 'audio/mpeg', 'image/tiff', 'application/zip', ''];
    const attachments = mimes.map((mime, index) => ({ mime, url: join(folder, `${index}`) }));
    for (const { url } of attachments) await writeFile(url, PNG);
    const sent = async (others?: RegExp) =>
      (await attachmentParts(attachments, folder, others)).map((part) =>
        part.type === 'file' ? part.mime : part.text,
      );
    const named = [3, 4, 5].map((index) => expect.stringContaining(`Location: ${join(folder, `${index}`)}\n`));
    expect(await sent(/^audio/)).toEqual([...mimes.slice(0, 3), ...named]);
    expect(await sent()).toEqual([...mimes.slice(0, 2), expect.stringContaining('MIME type: audio/mpeg\n'), ...named]);
  });

  it('are named unread where they are too long for a prompt', async () => {
    const path = join(folder, 'admissions.csv');
    await writeFile(path, '');
    await truncate(path, 3 * 2 ** 30);
    const table = { mime: 'text/csv', url: pathToFileURL(path).href };
    const named = { type: 'text', text: expect.stringContaining(`Location: ${path}\n`) };
    expect(await attachmentParts([table], folder)).toEqual([named]);
    expect(JSON.parse(await claudeStreamInput(folder, 'Sum it up.', [table]))).toMatchObject({
      message: { content: [{ text: 'Sum it up.' }, named] },
    });
  });

  it('are described by a checked path', async () => {
    const path = join(folder, 'a file.txt');
    await writeFile(path, 'hello');
    const attachment = { mime: 'text/plain', url: pathToFileURL(path).href };
    expect(await attachmentReference(attachment)).toBe(
      `Attached file: a file.txt\nMIME type: text/plain\nLocation: ${path}\nTreat this file as part of the user prompt. Use your file-reading tools when needed.`,
    );
    expect((await attachmentBytes(attachment)).toString()).toBe('hello');
    expect((await attachmentBytes({ mime: '', url: dataUrl('x/y', PNG) })).equals(PNG)).toBe(true);
    await expect(attachmentTarget({ mime: '', url: folder })).rejects.toThrow(
      /^Attachment is not a readable file: attachments-/,
    );
    await expect(attachmentBytes({ mime: '', url: 'data:x' })).rejects.toThrow(
      'Claude attachment is invalid: attachment',
    );
  });
});
