import { expect, test } from 'vitest';
import { rankOf } from './matching.tsx';

test.each([
  ['Fix the login page', 'fix the', 4],
  ['Fix the login page', 'fix page', 3],
  ['Fix the login page', 'log', 2],
  ['Fix the login page', 'ogin', 0],
  ['Fix the login page', '?', 0],
  ['İstanbul Übersicht', 'istanbul uber', 4],
  ['修复侧边栏闪烁', '侧边栏', 2],
  ['修复侧边栏闪烁', '边侧', 0],
  ['شراء الكتاب', 'كتاب', 2],
])('%s answers "%s" with %i', (title, query, rank) => expect(rankOf(title, query)).toBe(rank));
