import { expect, test } from 'vitest';
import { slugOf } from './slug.ts';

test.each([
  ['Größe der Übersicht', 'grosse-der-ubersicht'],
  ['Smørrebrød à la Łódź!', 'smorrebrod-a-la-lodz'],
  ['Подъезд: новый счёт', 'podezd-novyi-schet'],
  ['日本語', ''],
])('%s becomes %s', (title, slug) => expect(slugOf(title)).toBe(slug));
