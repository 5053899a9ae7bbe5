/*
 * Checks that `globMatcher` keeps single stars inside one name, and that a near miss on a long
 * name ends without endless retries.
 */
import { expect, test } from 'vitest';
import { globMatcher } from './glob-matcher.ts';

test('a pattern of many stars finds its places, and a long name that it doesn’t fit takes no time', () => {
  // The second name fails because "*" cannot cross the slash between c and d, the third because no
  // d follows its c. The 200 letters lack only the final x, so a matcher that tried each split of
  // them among the stars would hang here.
  const names = ['a/b-c-c-d.ts', 'b-c/d.ts', 'b-d-c.ts', 'a'.repeat(200)];
  expect(names.filter(globMatcher('**/b*c*d*', '*a*a*a*a*a*a*x'))).toEqual(['a/b-c-c-d.ts']);
});
