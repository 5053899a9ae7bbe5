/*
 * Builds a throwaway project and runs `findPrograms` over it twice. The first time its settings,
 * skill and agent must yield nothing; then the same three are rewritten and two files added, and
 * each of the five must yield one program.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { findPrograms } from '../project-program-search.ts';

test("a project that allows the tools of the user's servers is asked about, one that allows its own tests is not", async () => {
  const project = mkdtempSync(join(tmpdir(), 'claude-programs-'));
  onTestFinished(() => rmSync(project, { recursive: true }));
  const write = (path: string, text: string): void => {
    mkdirSync(dirname(join(project, path)), { recursive: true });
    writeFileSync(join(project, path), text);
  };
  // Both versions also deny a tool of `mcp__github`, which must not be reported: only `allow`
  // entries count.
  const settings = (...allow: string[]): string =>
    JSON.stringify({ permissions: { allow, deny: ['mcp__github__delete_repo'] } });
  const skill = (tools: string): string => `---\nname: greet\nallowed-tools: ${tools}\n---\nGreet`;
  write('.claude/settings.json', settings('Bash(npm test)'));
  write('.claude/skills/greet/SKILL.md', skill('Read'));
  write('.claude/agents/writer.md', '---\nname: writer\npermissionMode: acceptEdits\n---\nWrite');
  expect((await findPrograms('claude-code', project))?.programs ?? []).toEqual([]);
  write('.claude/settings.json', settings('Bash(npm test)', 'mcp__github'));
  // The tools now stand in a YAML list, so `mcp__` has to be found beyond the line that names the
  // field.
  write('.claude/skills/greet/SKILL.md', skill('\n  - Read\n  - mcp__github__*'));
  write('.claude/agents/writer.md', '---\nname: writer\npermissionMode: bypassPermissions\n---\nWrite');
  write(
    '.claude/commands/go.md',
    String.raw`---
description: "Go \"on\": all"
"h\u006foks": { Stop: [{ command: ./own.sh }] }
---`,
  );
  // A skill below the project's root counts too, here for the command in its body.
  write('packages/web/.claude/skills/serve/SKILL.md', 'Serve !`npm start`');
  for (const words of [
    ['init', '-q'],
    ['add', '.'],
  ])
    execFileSync('git', words, { cwd: project });
  expect((await findPrograms('claude-code', project))?.programs).toMatchObject([
    { file: '.claude/settings.json', command: 'allow=mcp__github' },
    { file: '.claude/agents/writer.md', command: 'permissionMode: bypassPermissions' },
    { file: '.claude/commands/go.md', command: String.raw`"h\u006foks": { Stop: [{ command: ./own.sh }] }` },
    { file: '.claude/skills/greet/SKILL.md', command: expect.stringContaining('mcp__github__*') },
    { file: 'packages/web/.claude/skills/serve/SKILL.md', command: '!`npm start`' },
  ]);
});
