/*
 * Pins down which addresses count as local, which are blocked for fetching, and how a page is
 * matched to its preview's origin.
 */
import { expect, it } from 'vitest';
import { isBlockedFetchHost, isLocalDevelopmentUrl, isPreviewOriginUrl, originOf } from './local-development-url.ts';

it.each([
  ['http://127.0.0.1:5173/a', true, true],
  ['ftp://127.0.0.1/', false, false],
  ['https://LOCALHOST./', true, true],
  ['http://app.localhost:3000', true, true],
  ['http://localhost.example.com', false, false],
  ['http://172.15.0.1', false, false],
  ['http://172.16.0.1', true, true],
  ['http://172.31.255.255', true, true],
  ['http://172.32.0.1', false, false],
  ['http://192.168.1.1', true, true],
  ['http://10.example.com', false, false],
  ['http://2130706433/', true, true],
  ['http://0x7f.0.0.1/', true, true],
  ['http://169.254.169.254/latest', false, true],
  ['http://[::1]:80', true, true],
  ['http://[fd00::1]/', false, true],
  ['http://[fe80::1]/', false, true],
  ['http://[::ffff:127.0.0.1]/', false, true],
  ['http://fd.example.com/', false, false],
  ['no address', false, false],
])('%s: local %s, blocked %s', (url, local, blocked) => {
  expect([isLocalDevelopmentUrl(url), isBlockedFetchHost(url)]).toEqual([local, blocked]);
});

it('recognises a preview by its origin', () => {
  expect([originOf('http://127.0.0.1:8080/a?b'), originOf('nothing')]).toEqual(['http://127.0.0.1:8080', undefined]);
  expect(isPreviewOriginUrl('http://127.0.0.1:8080/a', 'http://127.0.0.1:8080/')).toBe(true);
  // The longer port begins with the same text, so a bare prefix comparison would accept it.
  expect(isPreviewOriginUrl('http://127.0.0.1:80801/a', 'http://127.0.0.1:8080')).toBe(false);
  // Without its trailing slash this origin is empty, which must match nothing.
  expect(isPreviewOriginUrl('/a', '/')).toBe(false);
});
