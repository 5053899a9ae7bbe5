/*
 * Pins how titles turn into slugs and branch names: slugs drop letters without a Latin form, down
 * to an empty string, while branch names keep the title's own script in that case.
 */
import { expect, test } from 'vitest';
import { branchNameOf, slugOf } from './slug.ts';

test.each([
  ['Größe der Übersicht', 'grosse-der-ubersicht'],
  ['Smørrebrød à la Łódź!', 'smorrebrod-a-la-lodz'],
  ['Подъезд: новый счёт', 'podezd-novyi-schet'],
  ['日本語', ''],
])('%s becomes %s', (title, slug) => expect(slugOf(title)).toBe(slug));

test.each([
  ['Größe, новый счёт', 'grosse-novyi-schet'],
  ['新機能　請求（8月）', '新機能-請求-8月'],
  ['API のバグを直す', 'api-のバグを直す'],
  ['فواتير جديدة!', 'فواتير-جديدة'],
  ['Τιμολόγια', 'τιμολόγια'],
  ['?!', ''],
])('a branch for %s is called %s', (title, name) => expect(branchNameOf(title)).toBe(name));
