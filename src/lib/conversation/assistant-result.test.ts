import { expect, test } from 'vitest';
import { INVALID_RESULT_TEXT, assistantResultText } from './assistant-result.ts';

test.each([
  ['note <assistant_result>One</assistant_result> and <assistant_result> Two </assistant_result> after', 'Two', 'Two'],
  ['<assistant_result>One</assistant_result><assistant_detail>Long', 'Long', 'Long'],
  ['<assistant_result>Word</ass', 'Word', 'Word'],
  ['<assistant_result>a < b', 'a < b', 'a < b'],
  ['<assistant_result> </assistant_result>', '', INVALID_RESULT_TEXT],
  ['all </ASSISTANT_result>', '', INVALID_RESULT_TEXT],
  ['Here is the mail.\nDraft: Dear Ms Meyer', '', 'Here is the mail.\nDraft: Dear Ms Meyer'],
  [' Plain answer ', '', 'Plain answer'],
  ['<assistant_result><urgency>high</urgency> Look now</assistant_result>', 'Look now', 'Look now'],
])('%j is delivered as its result', (raw, streaming, finished) => {
  expect(assistantResultText(raw, true)).toBe(streaming);
  expect(assistantResultText(raw)).toBe(finished);
});
