/*
 * Checks the command lines that harnessCommand builds for one turn, agent by agent. The cases
 * start from TURN and lay their changes over it. The spread is shallow, so a case that gives
 * settings replaces the whole settings object and loses the model and provider of TURN. Claude
 * Code has tests of its own, since its prompt arrives through the input and not among the
 * arguments.
 */
import { expect, test } from 'vitest';
import { harnessCommand, type HarnessTurn } from './harness-command.ts';

/**
 * The values are picked to show conversions: 'ultra' reaches Codex as "xhigh", and a.PNG goes
 * along as an image despite its capital letters, while b.txt does not appear in the Codex line.
 */
const TURN: Omit<HarnessTurn, 'harnessId'> = {
  settings: { modelId: 'm', providerId: 'p', thinkingLevel: 'ultra', permissionLevel: 'auto_review' },
  nativeSessionId: undefined,
  prompt: 'Mend it',
  paths: ['/srv/a.PNG', '/srv/b.txt'],
  root: '/srv/roof',
  version: '1.18.0',
  isSuperuser: false,
  loadsProject: true,
  forbidden: [],
};

// The rows hold the harness, the change and the arguments joined by spaces, so they fix the order
// but not where one argument ends. A resumed Codex run takes its sandbox as a -c setting instead
// of --sandbox. OpenCode 1.18.0 runs without --standalone, while v2.0.3 and an unknown version get
// it. Cline's one-word prompt 'help' gains a line break at its end.
test.each<[string, Partial<HarnessTurn>, string]>([
  [
    'codex',
    {},
    'exec --json --skip-git-repo-check --sandbox workspace-write -c projects={ "/srv/roof" = { "trust_level" = "trusted" } } --model m -c model_reasoning_effort="xhigh" --image /srv/a.PNG -- Mend it',
  ],
  [
    'codex',
    {
      nativeSessionId: 'n',
      settings: { permissionLevel: 'auto_review', thinkingLevel: 'minimal' },
      paths: [],
      loadsProject: false,
    },
    'exec resume n --json --skip-git-repo-check -c sandbox_mode="workspace-write" -c projects={ "/srv/roof" = { "trust_level" = "untrusted" } } -c model_reasoning_effort="low" -- Mend it',
  ],
  [
    'codex',
    { settings: { permissionLevel: 'full_access' }, paths: [] },
    '--dangerously-bypass-approvals-and-sandbox exec --json --skip-git-repo-check -c projects={ "/srv/roof" = { "trust_level" = "trusted" } } -- Mend it',
  ],
  [
    'opencode',
    { nativeSessionId: 'n' },
    'run --format json --session n --model p/m --file /srv/a.PNG --file /srv/b.txt -- Mend it',
  ],
  ['opencode', { version: 'opencode v2.0.3', paths: [] }, 'run --standalone --format json --model p/m -- Mend it'],
  [
    'opencode',
    { version: undefined, paths: [], settings: { permissionLevel: 'full_access' } },
    'run --standalone --auto --format json -- Mend it',
  ],
  [
    'muse',
    { settings: { permissionLevel: 'vantle_mode' } },
    'exec --json --no-foreign-personal-context --yolo Mend it',
  ],
  ['cline', { prompt: 'help' }, '--json -m m -P p --auto-approve false -c /srv/roof help\n'],
])('%s is started with %o', (harnessId, change, line) => {
  const { args, closeInput } = harnessCommand({ ...TURN, harnessId, ...change });
  expect([args.join(' '), closeInput]).toEqual([line, true]);
});

// Full access becomes bypassPermissions for an ordinary user but falls back to manual for a
// superuser.
test.each([
  ['auto_review', false, 'manual'],
  ['full_access', false, 'bypassPermissions'],
  ['full_access', true, 'manual'],
] as const)('Claude Code works with %s, as superuser: %s, in its mode %s', (permissionLevel, isSuperuser, mode) => {
  const { args } = harnessCommand({ ...TURN, harnessId: 'claude-code', settings: { permissionLevel }, isSuperuser });
  // If the flag were absent, indexOf would give -1 and this would read the first argument, which
  // is not a mode, so the test would still fail.
  expect(args[args.indexOf('--permission-mode') + 1]).toBe(mode);
  // The .env rules follow the permission level and not the mode: the third row runs in manual too,
  // yet has none.
  expect(args.join(' ').includes('.env')).toBe(permissionLevel === 'auto_review');
});

test('Claude Code reads its prompt, and other agents are refused', () => {
  const { args, input, closeInput } = harnessCommand({ ...TURN, harnessId: 'claude-code', nativeSessionId: 'n' });
  expect(args.join(' ')).toContain('--resume n --model m --permission-mode manual');
  // Without input, JSON.parse throws on the fallback, so a lost prompt fails here.
  expect(JSON.parse(input ?? '').message).toEqual({ role: 'user', content: 'Mend it' });
  // The input carries the prompt, so harnessCommand leaves the closeInput key out.
  expect(closeInput).toBeUndefined();
  const forbidden = ['Read(//keys/**)'];
  const bare = harnessCommand({ ...TURN, harnessId: 'claude-code', loadsProject: false, forbidden });
  // With loadsProject false the user's settings are the one source named, and the project's are
  // left out.
  expect(bare.args.join(' ')).toContain('--setting-sources user --add-dir . ');
  expect(bare.args.join(' ')).toContain('"deny":["Read(//keys/**)"]');
  expect(() => harnessCommand({ ...TURN, harnessId: 'antigravity' })).toThrow(
    'The Vantle cannot run antigravity. Choose an installed CLI harness.',
  );
});
