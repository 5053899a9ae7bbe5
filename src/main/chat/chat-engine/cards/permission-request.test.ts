/*
 * Checks by a table which names and titles `isGatewayRequest` takes for a gateway call.
 */
import { expect, test } from 'vitest';
import { GATEWAY_TOOL_NAMES } from '../../../../lib/gateway/gateway-tools.ts';
import { isGatewayRequest } from './permission-request.ts';

// A title, where given, is matched whole in place of the permission: the `; rm -r notes` tail
// fails the pattern, and `bash` fails since its title doesn't begin with it.
test.for<[string, string | undefined, boolean]>([
  ['mcp__utilities__tdl_util_find', undefined, true],
  ['utilities_tdl_util_use', 'utilities_tdl_util_use', true],
  ['tdl_util_use', 'tdl_util_use (utilities MCP Server)', true],
  ['mcp__other__tdl_util_find', undefined, false],
  ['mcp__utilities__remove', undefined, false],
  ['utilities_tdl_util_use', 'utilities_tdl_util_use; rm -r notes', false],
  ['bash', 'utilities_tdl_util_use', false],
])('a request for %s titled %s is a call of the gateway: %s', ([permission, title, expected]) => {
  const request = { id: 'call', sessionId: 'one', permission, patterns: [], metadata: { title } };
  expect(isGatewayRequest(request, GATEWAY_TOOL_NAMES)).toBe(expected);
});
