/*
 * Runs sample stderr through the failure functions and checks the sentence a user would get. The
 * first table feeds remoteCommandIssue, and because some samples fit several patterns, it also
 * pins the order in which these are tried. The later tests cover redaction and shortening, the
 * client's own notes, the hint for macOS and the kind of a connection error. They work on strings
 * alone.
 */
import { expect, test } from 'vitest';
import { VantleConnectionError } from './connection-failure.ts';
import {
  plainPowerShellStderr,
  remoteCommandIssue,
  remoteFailureDetail,
  unreachableHostIssue,
  withoutClientNotes,
} from './remote-failure.ts';

/**
 * The text goes in as it is, so a sample must bring its own entities and _x000D_ escapes.
 */
const clixml = (stream: string, text: string) => `#< CLIXML\r\n<Objs><S S="${stream}">${text}</S></Objs>`;

test.each([
  [
    'Node.js 22 or later is required on this Vantle (found v18.1.0)\npermission denied',
    /^The Vantle runs Node.js v18.1.0,/,
  ],
  ['Node.js 22 or later is required on this Vantle', /^Node.js was not found on the Vantle’s/],
  ["Error: Cannot find module '/home/ada/.config/x/service.mjs'", /service file is missing/],
  ['npm ERR! code EACCES\nnpm ERR! permission denied', /npm cannot write/],
  ['sudo: a password is required', /^sudo: a password is required\. Setup needs/],
  ['ada is not in the sudoers file.', /not allowed to run this command with sudo/],
  ['E: Could not get lock /var/lib/dpkg/lock-frontend', /package-manager lock/],
  ['E: Release file for http://x is not valid yet (invalid for another 2h)', /clock is behind/],
  ['cp: write error: No space left on device', /insufficient free disk space/],
  ['', /^Check the package manager/],
  [clixml('progress', 'Preparing'), /^Check the package manager/],
  [clixml('Error', 'The term is not recognized_x000D__x000A_'), /A command or file required/],
  ['strange things', /^The Vantle reported: strange things$/],
])('%j', (stderr, sentence) => {
  expect(remoteCommandIssue(stderr)).toMatch(sentence);
});

test('What is shown of a failure names no user and no secret', () => {
  const stderr = ['one', 'two', 'token=abcdef', 'in /home/ada/work', `x${'y'.repeat(300)}`, '    at foo (file.js:1:2)'];
  // 'one' falls out because only the last three of the four remaining lines are shown. The token
  // line and the stack frame are gone before that count, and the long line keeps x and 239 y, 240
  // characters in all.
  expect(remoteFailureDetail(stderr.join('\r\n'))).toBe(`two · in ~/work · x${'y'.repeat(239)}`);
  // A line that reads like an error displaces the plain steps around it.
  expect(remoteFailureDetail('step 1\nerror: it broke\nstep 2')).toBe('error: it broke');
  expect(plainPowerShellStderr(clixml('Warning', '&lt;careful&gt;'))).toBe('<careful>');
});

test('A full connection is no failure of the command that got another one', () => {
  const notes =
    'mux_client_request_session: session request failed: Session open refused by peer\r\n' +
    'ControlSocket /run/a.sock already exists, disabling multiplexing\r\n';
  expect(withoutClientNotes(`${notes}Finish active runs first.\n`)).toBe('Finish active runs first.\n');
});

test('Only macOS asks for access to the local network', () => {
  expect(unreachableHostIssue('darwin', '192.168.1.4')).toContain('Local Network');
  // A name with a dot that does not end in .local counts as public, so the hint stays away.
  expect(unreachableHostIssue('darwin', 'example.com')).not.toContain('Local Network');
  expect(unreachableHostIssue('linux', '192.168.1.4')).toBe('This host is unreachable from this computer.');
});

test.each([
  ['ssh: connect to host attic port 22: No route to host', 'network'],
  ['kex_exchange_identification: Connection closed by remote host', 'network'],
  ['ada@attic: Permission denied (publickey,password).', 'unknown'],
  ['Unable to negotiate with attic port 22: no matching key exchange method found.', 'unknown'],
])('Whether a turn waits for its Vantle follows from what SSH says: %s', (stderr, kind) => {
  expect(VantleConnectionError.of(stderr, 'linux', 'attic').kind).toBe(kind);
});
