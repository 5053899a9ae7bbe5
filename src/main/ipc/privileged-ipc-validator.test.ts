import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { SUPPORT_EMAIL } from '../../lib/brand.ts';
import { Logger } from '../base/logger.ts';
import { appRendererNavigationTargets } from './app-documents.ts';
import { PrivilegedIpcValidator } from './privileged-ipc-validator.ts';

afterEach(() => vi.restoreAllMocks());

describe('app documents', () => {
  const pagesDirectory = '/opt/my app/pages';
  const local = ['index', 'permission-prompt', 'browser-overlay'].map(
    (name) => `file:///opt/my%20app/pages/${name}.html`,
  );
  const server = { RERORUV_DEV_SERVER_URL: 'http://127.0.0.1:5173/' };

  it.each([
    [false, {}, local],
    [true, server, local],
    [false, { ...server, RERORUV_BUILD_MODE: 'production' }, local],
    [
      false,
      server,
      [
        'http://127.0.0.1:5173/',
        'http://127.0.0.1:5173/permission-prompt.html',
        'http://127.0.0.1:5173/browser-overlay.html',
      ],
    ],
  ])('shipped build %s with %o', (shippedBuild, environment, expected) => {
    expect(appRendererNavigationTargets({ pagesDirectory, shippedBuild, environment })).toEqual(expected);
  });
});

describe('senders and addresses', () => {
  const page = 'file:///app/index.html';
  const validator = new PrivilegedIpcValidator({ navigationTargets: [page, 'nonsense'] });
  const top = (url: string) => ({ url, parent: null });

  it('trusts only the top frame of an app document', () => {
    for (const url of [page, `${page}?theme=dark`, `${page}#step-2`])
      expect(validator.isTrustedSenderFrame(top(url)), url).toBe(true);
    for (const frame of [
      null,
      undefined,
      top(''),
      top('nonsense'),
      top('file:///app/other.html'),
      { url: page, parent: top(page) },
    ]) {
      expect(validator.isTrustedSenderFrame(frame)).toBe(false);
    }
    expect([
      validator.isTrustedNavigation(`${page}?theme=dark`),
      validator.isTrustedNavigation(`${page}#step-2`),
    ]).toEqual([true, false]);
  });

  it('logs a refused sender by its shortened address alone', () => {
    const error = vi.spyOn(Logger, 'error').mockImplementation(() => undefined);
    const url = `https://example.com/${'a'.repeat(2_000)}`;
    const sentence = 'Privileged IPC rejected: sender frame is not trusted';
    expect(() => validator.assertTrustedSender({ senderFrame: { url, parent: top(page) } })).toThrow(sentence);
    expect(error).toHaveBeenCalledWith(sentence, { url: url.slice(0, 512), subframe: true });
    expect(() => validator.assertTrustedSender({ senderFrame: null })).toThrow(sentence);
    expect(error).toHaveBeenLastCalledWith(sentence, { url: '', subframe: false });
  });

  it.each([
    ['HTTPS://Example.COM', 'https://example.com/'],
    [`mailto:${SUPPORT_EMAIL}?subject=a&body=b`, `mailto:${SUPPORT_EMAIL}?subject=a&body=b`],
  ])('hands on %s', (url, expected) => expect(validator.validateExternalUrl(url)).toBe(expected));

  it.each([
    [`https://a/${'a'.repeat(8_192)}`, 'External URL must be a string of at most 8192 characters'],
    ['https://a/\nb', 'External URL must not contain control characters'],
    ['example', 'External URL is malformed'],
    ['file:///etc/passwd', 'External URL scheme "file:" is not supported'],
    ['https://me:secret@example.com', 'External URL must not contain credentials'],
    [`mailto:${SUPPORT_EMAIL}?cc=x@example.com`, 'Support email accepts only a subject and body'],
    ['mailto:x@example.com', 'External URL scheme "mailto:" is not supported'],
  ])('refuses %.40s', (url, sentence) =>
    expect(() => validator.validateExternalUrl(url)).toThrow(new TypeError(sentence)),
  );
});

describe('paths', () => {
  let folder: string;
  beforeEach(() => {
    folder = realpathSync(mkdtempSync(join(tmpdir(), 'ipc-paths-')));
    for (const name of ['project', 'outside', 'picked']) {
      mkdirSync(join(folder, name));
      writeFileSync(join(folder, name, 'a.txt'), name);
    }
    symlinkSync(join(folder, 'outside'), join(folder, 'project', 'link'));
  });
  afterEach(() => rmSync(folder, { recursive: true }));

  it('admits what lies in an approved root or was chosen by the user, and answers its canonical path', async () => {
    const validator = new PrivilegedIpcValidator({
      scopes: {
        projectRoots: async () => ['', join(folder, 'project'), join(folder, 'deleted')],
        appArtifactRoots: async () => [],
      },
    });
    const at = (...parts: string[]) => join(folder, ...parts);
    const refusal = (path: unknown) =>
      validator.resolveScopedPath(path).then(
        () => 'admitted',
        (error: unknown) => error,
      );

    expect(await validator.resolveScopedPath(pathToFileURL(at('project', 'a.txt')).href)).toBe(at('project', 'a.txt'));
    expect(await validator.resolveScopedPath(`${at('outside')}/../project/`)).toBe(at('project'));
    expect(await refusal(at('project', 'link', 'a.txt'))).toMatchObject({ reason: 'out_of_scope' });
    expect(await refusal(at('deleted', 'a.txt'))).toMatchObject({ reason: 'missing' });
    expect(await refusal('project/a.txt')).toEqual(new TypeError('Path must be absolute'));

    await validator.registerUserSelectedFile(at('project', 'link', 'a.txt'));
    expect(await validator.resolveScopedPath(at('outside', 'a.txt'))).toBe(at('outside', 'a.txt'));
    expect(await refusal(at('outside'))).toMatchObject({ reason: 'out_of_scope' });
    await validator.registerUserSelectedRoot(at('picked'));
    await validator.registerUserSelectedRoot(at('missing'));
    expect(await validator.resolveScopedPath(at('picked', 'a.txt'))).toBe(at('picked', 'a.txt'));
  });
});
