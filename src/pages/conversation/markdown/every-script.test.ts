/*
 * Checks that bold words, struck words and addresses are found in scripts that put no spaces
 * around them.
 */
import { Marked } from 'marked';
import { expect, test } from 'vitest';
import { EVERY_SCRIPT } from './every-script.ts';

const writer = new Marked({ tokenizer: EVERY_SCRIPT });

// The fourth case guards the other side: in `2**(3)**4` the stars stay as text, while `**a (b)**`
// still turns bold. In the fifth, the address ends where the Japanese sentence goes on.
test.each([
  ['彼は**「重要」**と**`a*b`：**説明', '彼は<strong>「重要」</strong>と<strong><code>a*b</code>：</strong>説明'],
  ['**서울(Seoul)**은 **도시**', '<strong>서울(Seoul)</strong>은 <strong>도시</strong>'],
  ['~~500円（税込）~~400円、**合計：**800', '<del>500円（税込）</del>400円、<strong>合計：</strong>800'],
  ['2**(3)**4 and **a (b)**', '2**(3)**4 and <strong>a (b)</strong>'],
  ['詳しくはhttps://a.test/docsを参照。', '詳しくは<a href="https://a.test/docs">https://a.test/docs</a>を参照。'],
  ['راجع https://a.test/b، ثم', 'راجع <a href="https://a.test/b">https://a.test/b</a>، ثم'],
  ['https://a.test/日本', '<a href="https://a.test/%E6%97%A5%E6%9C%AC">https://a.test/日本</a>'],
])('%s has its bold words and addresses', (text, html) => expect(writer.parseInline(text)).toBe(html));
