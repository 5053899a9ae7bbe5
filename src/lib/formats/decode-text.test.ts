/*
 * Gives raw bytes and a locale to `decodeText` and compares the text: old encodings found by
 * language or region, windows-1252 where the bytes don't fit the one found, and UTF-8 that ends in
 * mid-character.
 */
import { expect, test, vi } from 'vitest';
import { decodeText } from './decode-text.ts';

test('an old text is read as it was written in its country, and UTF-8 everywhere', () => {
  // Consulted only for locales that start with "en": the en-US row is read as Russian through it.
  vi.stubEnv('LC_TIME', 'ru_RU.UTF-8');
  const cases: [locale: string, hex: string, text: string][] = [
    ['ru-RU', 'cff0e8e2e5f22c20ece8f0', 'Привет, мир'],
    ['en-US', 'cff0e8e2e5f22c20ece8f0', 'Привет, мир'],
    ['ja-JP', '82e882f182b22c3130', 'りんご,10'],
    ['ar-EG', 'e3d1cdc8c7', 'مرحبا'],
    ['zh-CN', 'c4e3bac3', '你好'],
    ['zh-TW', 'a741a66e', '你好'],
    ['fr-FR', 'e96ce87665', 'élève'],
    ['ja-JP', 'e9', 'é'],
    ['ru-RU', Buffer.from('Привет, мир').toString('hex'), 'Привет, мир'],
    ['ja-JP', `${Buffer.from('こんにちは').toString('hex')}e381`, 'こんにちは\uFFFD'],
  ];
  for (const [locale, hex, text] of cases) expect(decodeText(Buffer.from(hex, 'hex'), locale)).toBe(text);
});
