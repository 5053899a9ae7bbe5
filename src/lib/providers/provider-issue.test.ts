import { expect, test } from 'vitest';
import { BLOCKED, PAGE_ANSWERED, UNTRUSTED_CERTIFICATE } from '../connection-failure.ts';
import { providerAt, providerOfKeyIn, readApiKey } from './api-key.ts';
import {
  classifyProviderIssue,
  harnessFailureIssue,
  isContinuableFinishReasonError,
  isOversizedRequestError,
  isRefusedKey,
  isUnknownModel,
  isUsageLimitNoticeText,
  parseUsageResetAt,
  passesByItself,
  presentProviderError,
  REFUSED_KEY_MESSAGE,
} from './provider-issue.ts';
import type { AgentProviderIssueKind } from './provider-issue.ts';

test.each<[string, number | undefined, AgentProviderIssueKind]>([
  ['Model unavailable: rate limit', undefined, 'rate_limit'],
  ['Overloaded: quota and api key', undefined, 'provider_unavailable'],
  ['429 {"type":"rate_limit_error","message":"Slow down"}', undefined, 'rate_limit'],
  ['{"type":"overloaded_error","message":"Busy"}', undefined, 'provider_unavailable'],
  ['{"message":"quota"} and more', undefined, 'quota'],
  ['Invalid API key: no quota', undefined, 'quota'],
  ['Invalid API-key', undefined, 'authentication'],
  ['Please sign-in', undefined, 'authentication'],
  ['Provider is not configured: anthropic', undefined, 'authentication'],
  ['Insufficient credit', undefined, 'billing'],
  ['fetch failed', undefined, 'network'],
  ['Managed scope root unavailable (network drive)', undefined, 'unknown'],
  ['Pi model is unavailable: removed/large', undefined, 'unknown'],
  [PAGE_ANSWERED, undefined, 'unknown'],
  [UNTRUSTED_CERTIFICATE, undefined, 'unknown'],
  ['unexpected status 511 Network Authentication Required: <html>', undefined, 'unknown'],
  ['', 429, 'rate_limit'],
  ['Insufficient balance or no resource package. Please recharge.', 429, 'billing'],
  ['Your account is not active, please check your billing details on our website.', 429, 'billing'],
  ['{"code":"No permission","error":"Your team doesn\'t have any credits yet."}', 403, 'billing'],
  ['', 403, 'authentication'],
  ['Project `proj_1` does not have access to model `large-9`', 403, 'unknown'],
  [
    '{"message":"Team not allowed to access model. Tried to access large-9","type":"team_model_access_denied"}',
    401,
    'unknown',
  ],
  ['Your API key does not have permission to use the specified resource', 403, 'unknown'],
  ['You have insufficient permissions for this operation. Missing scopes: model.request', 401, 'unknown'],
  ['OAuth token lacks a scope. {"type":"permission_error"}', 403, 'authentication'],
  ['Country, region, or territory not supported', 403, 'unknown'],
  ['The connection to the model host was lost: not found', 502, 'provider_unavailable'],
  ['', 503, 'provider_unavailable'],
  ['', 500, 'provider_unavailable'],
  ['', 404, 'unknown'],
  ['', 402, 'billing'],
  ["Invalid schema for function 'db__connection_test'", undefined, 'unknown'],
  ['The model is unavailable with this connection', 400, 'unknown'],
  ['Tool name "oauth_login" is not allowed', undefined, 'unknown'],
  ['Unknown field oauth_scope', 422, 'unknown'],
  ['API key not valid. Please pass a valid API key.', 400, 'authentication'],
  ['{"type":"error","error":{"type":"overloaded_error","message":"Busy"}}', undefined, 'provider_unavailable'],
  ["{'error': {'code': 'insufficient_quota'}}", undefined, 'quota'],
  ['5-hour window exceeded', undefined, 'quota'],
  ['{"code":"context_window_exceeded","message":"The context window is exhausted"}', undefined, 'unknown'],
])('%j with status %s is %s', (text, status, kind) => {
  expect(classifyProviderIssue(text, status)).toBe(kind);
});

const now = Date.parse('2026-09-04T17:00:00Z');
test.each([
  ['Limit resets at 2026-09-04T17:52:23.222Z', Date.parse('2026-09-04T17:52:23.222Z') - now],
  ['Limit resets at 2026-09-04T16:52:23.222Z', undefined],
  ['5-hour usage limit reached. Resets in 1hr 53min.', 113 * 60_000],
  ['Try again in 2 days, 3 hours', 51 * 3_600_000],
  ['Please try again in 6m0s', 6 * 60_000],
  ['Please retry in 31.5s.', 31_500],
  ['Please try again in 500ms', undefined],
  ['resets in 0 minutes', undefined],
])('%j tells when to go on', (text, delay) => {
  expect(parseUsageResetAt(text, now)).toBe(delay === undefined ? undefined : now + delay);
});

test.each([
  ['5-hour usage limit reached. Resets in 1hr 53min.', true],
  ['## Usage limit\nHow it works', false],
  ['- rate limit', false],
  ['Here is the code. It handles the rate limit.', false],
  ['The rate limit is 100 requests per minute.', false],
  [`Usage limit ${'x'.repeat(300)}`, false],
  ['', false],
])('%j is a notice: %s', (text, notice) => {
  expect(isUsageLimitNoticeText(text)).toBe(notice);
});

test('a bare failure becomes an issue a person can read', () => {
  expect(presentProviderError('Error: 400 {"message":"Bad\\n input"}')).toEqual({
    message: 'Bad input',
    rawError: 'Error: 400 {"message":"Bad\\n input"}',
  });
  expect(presentProviderError('Plain.')).toEqual({ message: 'Plain.' });
  expect(presentProviderError('429 {"type":"error","error":{"message":"Slow down"}} (retried)').message).toBe(
    'Slow down',
  );
  const { message } = presentProviderError('404 {"error":{"type":"not_found_error","message":"model: large-9"}}');
  expect([message, isUnknownModel(message)]).toEqual([
    'The model large-9 does not exist, or this key may not use it.',
    true,
  ]);
  const notDeployed = '404 The API deployment for this resource does not exist. If you created the deployment within …';
  const told = harnessFailureIssue(notDeployed, 'pi').message;
  expect([told, isUnknownModel(told), isUnknownModel(notDeployed)]).toEqual([
    expect.stringMatching(/^A deployment named like this model/),
    true,
    true,
  ]);
  expect(harnessFailureIssue(new Error('unauthorized'), 'pi', 'Pi')).toEqual({
    kind: 'authentication',
    message: 'Pi sign-in expired. Sign in again, then retry this message.',
    rawError: 'unauthorized',
    harnessId: 'pi',
    retryable: true,
  });
  const nobody = 'Codex sign-in required. Sign in, then retry this message.';
  expect(harnessFailureIssue(nobody, 'codex', 'Codex')).toMatchObject({ kind: 'authentication', message: nobody });
  for (const words of ['API Error: 500 Oh no', 'OpenAI API error (503): 503 status code (no body)'])
    expect(harnessFailureIssue(words, 'pi')).toMatchObject({ kind: 'provider_unavailable' });
  expect(harnessFailureIssue('Incorrect API key provided', 'pi').message).toBe(REFUSED_KEY_MESSAGE);
  expect(harnessFailureIssue('unauthorized', 'pi', 'Pi', { providerId: 'tdl-mine' }).message).toBe(REFUSED_KEY_MESSAGE);
  // Whoever has typed a key has no sign-in that could expire.
  const unknownKey = harnessFailureIssue('401 User not found.', 'pi', 'Pi', { providerId: 'openrouter' });
  expect(unknownKey).toMatchObject({
    kind: 'authentication',
    message: expect.stringContaining('needs a valid API key or sign-in'),
  });
  expect(harnessFailureIssue('401 Unauthorized', 'codex', 'Codex', { providerId: 'openai' }).message).toMatch(
    /^Codex sign-in expired/,
  );
  // After a restart only the message is left.
  expect(classifyProviderIssue(unknownKey.message)).toBe('authentication');
  for (const providerId of ['anthropic', 'tdl-mine']) {
    const barred = '403 {"type":"error","error":{"type":"forbidden","message":"Request not allowed"}}';
    expect(harnessFailureIssue(barred, 'pi', 'Pi', { providerId }).message).toBe('Request not allowed');
    const closed = '403 Your account is closed';
    expect(harnessFailureIssue(closed, 'pi', 'Pi', { providerId }).message).toBe(closed);
  }
  for (const words of [
    '403 <html><title>Blocked</title><h1>Access denied</h1></html>',
    'unexpected status 403 Forbidden: <!DOCTYPE html><p>Category: AI</p>',
  ])
    expect(harnessFailureIssue(words, 'pi', 'Pi', { providerId: 'anthropic' })).toMatchObject({
      kind: 'unknown',
      message: BLOCKED,
      rawError: words,
    });
  for (const words of [
    '404 {"detail":"Not Found"}',
    '404 status code (no body)',
    '405 <html>Not Allowed</html>',
    '404 404 page not found',
    '404: 404 page not found',
    '404 Invalid URL (POST /v1/responses)',
    'tdl-mine API error (404): {"message":"Invalid URL (POST /v1/responses)","type":"invalid_request_error"}',
    'unexpected status 404 Not Found: 404 page not found, url: https://llm.example/responses',
    'unexpected status 404 Not Found: Unknown error, url: https://llm.example/responses',
  ])
    expect(
      harnessFailureIssue(words, 'pi', 'Pi', {
        providerId: 'tdl-mine',
        ...(words.startsWith('unexpected') && { statusCode: 404 }),
      }),
    ).toMatchObject({
      message: expect.stringContaining('Check both in Settings, under Providers.'),
      rawError: words,
    });
  for (const words of [
    '404 model "large-9" not found, try pulling it first',
    '404 No endpoints found that support tool use.',
    'unexpected status 404 Not Found: The model `large-9` does not exist, url: https://llm.example/v1/responses',
    'unexpected status 404 Not Found: This deployment is paused, url: https://llm.example/v1/responses',
  ])
    expect(harnessFailureIssue(words, 'pi', 'Pi', { providerId: 'tdl-mine', statusCode: 404 }).message).toBe(words);
  const ofTool = 'MCP error -32001: Request timed out';
  expect(harnessFailureIssue(ofTool, 'pi').message).toBe(ofTool);
  expect(harnessFailureIssue('No credit left', 'pi')).toMatchObject({ kind: 'billing', retryable: false });
  for (const words of [
    'Connection error.: unable to verify the first certificate',
    'self signed certificate in certificate chain',
    'API Error: Unable to connect to API: Self-signed certificate detected. Check your proxy',
    'error sending request for url: invalid peer certificate: UnknownIssuer',
    'Connection error.: certificate signature failure (CERT_SIGNATURE_FAILURE)',
  ])
    expect(harnessFailureIssue(words, 'pi')).toMatchObject({ message: UNTRUSTED_CERTIFICATE, retryable: false });
  for (const words of [
    'Connection error.: certificate has expired (CERT_HAS_EXPIRED)',
    'API Error: Unable to connect to API: SSL certificate is not yet valid',
    'error sending request for url: invalid peer certificate: certificate expired: verified at UNIX time 1',
    'invalid peer certificate: NotValidYet',
  ])
    expect(harnessFailureIssue(words, 'pi')).toMatchObject({
      kind: 'unknown',
      message: expect.stringContaining('Check the date and the time of this system.'),
      retryable: false,
    });
  const portal =
    "Connection error.: Hostname/IP does not match certificate's altnames: Host: api.example.com. is not in the cert's altnames: DNS:wifi.example";
  const signIn = harnessFailureIssue(portal, 'pi');
  expect(signIn).toMatchObject({
    message: expect.stringContaining('The network may want you to sign in first'),
    retryable: false,
  });
  // After a restart only the message is left.
  expect(classifyProviderIssue(signIn.message)).toBe('unknown');
  for (const proxy of [
    'Connection error.: Proxy response (407) !== 200 when HTTP Tunneling',
    'unexpected status 407 Proxy Authentication Required: ',
    'API Error: 407 status code (no body)',
  ])
    expect(harnessFailureIssue(proxy, 'pi')).toMatchObject({
      message: expect.stringContaining('HTTPS_PROXY'),
      retryable: false,
    });
  for (const [words, message] of [
    ['Connection error.: getaddrinfo ENOTFOUND api.exmple.com', 'api.exmple.com was not found'],
    ['Connection error.: connect ECONNREFUSED 127.0.0.1:1143 (ECONNREFUSED)', 'Nobody answers at 127.0.0.1:1143'],
    ['terminated: other side closed (UND_ERR_SOCKET)', 'The connection was lost.'],
    ['terminated: Body Timeout Error (UND_ERR_BODY_TIMEOUT)', 'The connection was lost.'],
    ['Connection error.: Headers Timeout Error (UND_ERR_HEADERS_TIMEOUT)', 'No answer came in time.'],
    ['API Error: Request timed out.', 'http://example.com shows whether'],
    ['connect ETIMEDOUT 192.0.2.1:443', 'No answer came in time.'],
    ['Connection error.: connect ECONNREFUSED 192.0.2.1:443', 'http://example.com shows whether'],
    ['Client network socket disconnected before secure TLS connection was established', 'HTTPS_PROXY must name it'],
    ['Connection error.: read ECONNRESET', 'http://example.com shows whether'],
    ['Connection error.: Proxy response (502) !== 200 when HTTP Tunneling', 'proxy lets nobody through'],
  ]) {
    const issue = harnessFailureIssue(words, 'pi');
    expect(issue).toMatchObject({ kind: 'network', message: expect.stringContaining(message ?? ''), rawError: words });
    // After a restart only the message is left, which must not read as a sign-in to the provider.
    expect.soft(classifyProviderIssue(issue.message), issue.message).not.toBe('authentication');
  }
});

test.each([
  ['529 Overloaded', {}, true],
  ['Something odd', {}, false],
  ['unauthorized', { retryAt: now }, false],
  ['400 The API usage limit of this month is reached', {}, false],
  ['400 The API usage limit is reached. It resets in 2 days', {}, true],
  ['You exceeded your current quota, please check your plan and billing details', {}, false],
  ['Usage limit reached', { retryable: false }, true],
  ['fetch failed', { retryable: false }, false],
])('%j, of which the agent says %j, passes by itself: %s', (text, known, passes) => {
  expect(passesByItself(harnessFailureIssue(text, 'pi', 'Pi', known))).toBe(passes);
});

test('a full disk of this machine is neither a used-up limit nor a lost connection', () => {
  for (const words of ['database or disk is full', 'Failed to write: Disk quota exceeded (os error 122)'])
    expect(harnessFailureIssue(words, 'codex')).toMatchObject({ kind: 'unknown', retryable: false });
  const ofProvider = harnessFailureIssue('500 open blob: no space left on device', 'pi');
  expect(ofProvider).toMatchObject({ kind: 'provider_unavailable', retryable: true });
});

test('a key that was refused is told from a sign-in', () => {
  const refused = [
    'API Error: 401 {"type":"error","error":{"type":"authentication_error","message":"invalid x-api-key"}}',
    '401 Incorrect API key provided: sk-1234.',
    'API key not valid. Please pass a valid API key.',
    'Authentication Fails, Your api key: ****cdef is invalid',
    '400: {"message":"Authentication Error - Expired Key. Key Expiry time 2026-11-30","type":"expired_key"}',
  ];
  expect(refused.filter((text) => !isRefusedKey(text) || classifyProviderIssue(text) !== 'authentication')).toEqual([]);
  const signedOut = [
    'Invalid API key · Please run /login',
    'No API key found for anthropic',
    'OAuth token has expired',
  ];
  expect(signedOut.filter(isRefusedKey)).toEqual([]);
});

test('failures that can be cured are known', () => {
  expect(
    ['Unexpected finish_reason: length', 'finish reason: content_filter', 'stop'].map(isContinuableFinishReasonError),
  ).toEqual([true, false, false]);
  expect(
    [
      '404 {"type":"error","error":{"type":"not_found_error","message":"model: large-9"}}',
      'The model `large-9` does not exist or you do not have access to it.',
      '/chat/completions: Invalid model name passed in model=large-9. Call `/v1/models` to view available models',
      'models/large-9.5-pro is not found for API version v1beta',
      "There's an issue with the selected model (large-9). It may not exist or you may not have access to it.",
      'Your API key does not have permission to use the specified resource',
      '404 No endpoints found that support image input',
      'This is not a chat model and thus not supported in the v1/chat/completions endpoint.',
      'The chatCompletion operation does not work with the specified model, embed-1.',
      'File not found: model.ts',
    ].map(isUnknownModel),
  ).toEqual([true, true, true, true, true, true, true, true, true, false]);
  expect(
    [
      'prompt is too long: 210000 tokens',
      'request_too_large',
      "This model's maximum context length is 8192",
      'bad request',
      "API Error: 429 This request would exceed your organization's rate limit of 30,000 input tokens per minute",
      'Too many tokens, please wait before trying again.',
    ].map(isOversizedRequestError),
  ).toEqual([true, true, true, false, false, false]);
});

test('a pasted key is taken without what nobody sees, and refused with what no request can carry', () => {
  expect(readApiKey(' \u200Bsk-a_B/c+=\uFEFF\n')).toBe('sk-a_B/c+=');
  const others = [
    '"sk-a"',
    'Bearer sk-a',
    'EXAMPLE_API_KEY=sk-a',
    'export EXAMPLE_API_KEY="sk-a"',
    'sk-a...wXyZ',
    'sk-a***wXyZ',
  ];
  for (const key of ['two keys', 'sk-••••', '“sk-a”', ...others]) expect(() => readApiKey(key)).toThrow(/Copy the/);
  const letters = ['Hi Ada,\nhere is the key: sk-ant-a1_B. Keep it!', 'sk-ant-a1_B,', 'export A_KEY="sk-ant-a1_B"'];
  for (const letter of letters)
    expect([readApiKey(letter), providerOfKeyIn(letter)]).toEqual(['sk-ant-a1_B', 'anthropic']);
  // Only its first half, or one of two.
  for (const text of ['Key: sk-ant-a1\nb2c3.', 'sk-ant-a1...wXyZ', 'sk-ant-a1 or sk-ant-b2'])
    expect(() => readApiKey(text)).toThrow(/Copy the/);
  expect(readApiKey('team:sk-ant-a1')).toBe('team:sk-ant-a1');
  const ofSome = 'sk-1f2e3d4c5b6a79880f1e';
  for (const key of [ofSome, `sk-or-v1-${ofSome}`])
    for (const twice of [key + key, `${key}\n${key}`]) expect(readApiKey(twice)).toBe(key);
  expect(() => readApiKey('https://llm.example/v1')).toThrow('This is an address.');
  expect(() => readApiKey(' sk-ant-a1', 'openai')).toThrow('This is a key for Anthropic.');
  expect(() => readApiKey('sk-ant-a1', providerAt('https://api.openai.com/v1'))).toThrow(
    'This is a key for Anthropic.',
  );
  const gateway = providerAt('https://api.openai.com.example.org/v1');
  for (const providerId of ['anthropic', 'a-gateway', gateway, undefined])
    expect(readApiKey('sk-ant-a1', providerId)).toBe('sk-ant-a1');
});
