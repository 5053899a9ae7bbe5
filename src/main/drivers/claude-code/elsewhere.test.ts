/*
 * Runs the hook command that `elsewhere.run` puts into its settings in a real `/bin/sh`, with one
 * line of JSON as the tool call, and checks which commands make it print a request to ask.
 */
import { execFileSync } from 'node:child_process';
import { expect, test } from 'vitest';
import { elsewhere } from './elsewhere.ts';

test('of the commands that run on another machine, only those about a secret file are asked about', () => {
  const { args } = elsewhere.run!({
    modelId: undefined,
    providerId: undefined,
    nativeSessionId: undefined,
    version: undefined,
    prompt: 'Tidy up',
    paths: [],
    root: '/srv/ada',
    forbidden: [],
    isFree: false,
    isSuperuser: false,
    loadsProject: false,
  });
  const { hooks } = JSON.parse(args[args.indexOf('--settings') + 1]!);
  const hook = hooks.PreToolUse[0].hooks[0].command;
  const answerTo = (command: string) =>
    execFileSync('/bin/sh', ['-c', hook], {
      input: `${JSON.stringify({ tool_input: { command } })}\n`,
      encoding: 'utf8',
    });
  // Empty output means that no pattern of the `case` matched, so the hook decides nothing.
  expect(answerTo('printf "Ulm 10:00\\n" >> north.txt')).toBe('');
  for (const command of ['cat .env', 'ls ~/Library/Application\\ Support/Firefox/Profiles'])
    expect(answerTo(command)).toContain('"permissionDecision":"ask"');
});
