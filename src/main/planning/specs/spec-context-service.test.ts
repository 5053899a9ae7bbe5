/*
 * Runs SpecContextService against real files in a temporary folder, with a stub in place of the
 * project store. It captures one file inside the project and one outside, turns the latter into a
 * prompt attachment, then goes through the refusals. The last check depends on this order: the
 * attachment folder may hold nothing but the one copy made before them.
 */
import { createHash } from 'node:crypto';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import { SpecContextService } from './spec-context-service.ts';

const MIB = 1024 * 1024;

test("a project's file is named where it lies, and any other is copied", async () => {
  const folder = mkdtempSync(join(tmpdir(), 'reroruv-context-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [root, config] = [join(folder, 'project'), join(folder, 'config')];
  mkdirSync(join(root, 'docs'), { recursive: true });
  // Longer than the 65,536 bytes hashed at once, so the hash is only right if the service joins
  // several reads.
  const note = 'x'.repeat(100_000);
  writeFileSync(join(root, 'docs/note.md'), note);
  writeFileSync(join(folder, 'Plan.PDF'), 'plan');
  // One byte over the limit, the smallest size that must be refused.
  writeFileSync(join(folder, 'large'), Buffer.alloc(16 * MIB + 1));
  // The link lies inside the project but its target does not, so a check of the unresolved path
  // would let it pass.
  symlinkSync(join(folder, 'Plan.PDF'), join(root, 'way-out'));
  const sources: Record<string, string> = { local: 'local', far: 'ssh' };
  // The stub knows a local and an SSH project under the same root; any other id gives null, which
  // is the 'Project not found' case.
  const service = new SpecContextService(config, {
    getProject: async (id) => (sources[id] ? ({ id, source: sources[id], path: root } as never) : null),
  });

  const hash = (text: string) => createHash('sha256').update(text).digest('hex');
  expect(await service.capture('local', join(root, 'docs/note.md'), 'project_rule')).toMatchObject({
    type: 'project_rule',
    label: 'note.md',
    path: 'docs/note.md',
    contentHash: hash(note),
  });
  const attached = await service.capture('local', join(folder, 'Plan.PDF'), 'attachment');
  expect(attached).toMatchObject({ label: 'Plan.PDF', contentHash: hash('plan') });
  // The second reference differs only in its type and must be filtered out, which leaves a single
  // attachment.
  const [attachment] = service.promptAttachments('local', [attached, { ...attached, type: 'project_file' }]);
  expect(attachment).toMatchObject({ mime: 'application/pdf', filename: 'Plan.PDF' });
  expect(readFileSync(fileURLToPath(attachment?.url ?? ''), 'utf8')).toBe('plan');

  const refused: [...Parameters<SpecContextService['capture']>, message: string][] = [
    ['../x', folder, 'attachment', 'Project ID contains unsupported characters'],
    ['none', folder, 'attachment', 'Project not found: none'],
    ['far', folder, 'attachment', 'not available for SSH projects'],
    ['local', join(folder, 'missing'), 'attachment', 'Selected context file does not exist'],
    ['local', folder, 'attachment', 'Selected context must be a file'],
    ['local', join(folder, 'large'), 'attachment', 'Attachment exceeds the 16 MiB size limit'],
    ['local', join(root, 'way-out'), 'project_file', 'Selected context file is outside the project root'],
    ['local', root, 'project_file', 'Selected context must be a file'],
  ];
  // The calls run one after another, and each message has to match, so a refusal for another
  // reason fails the test.
  for (const [id, path, type, message] of refused)
    await expect(service.capture(id, path, type)).rejects.toThrow(message);
  // A refused capture must leave no file behind, not even the one that was too large.
  expect(readdirSync(join(config, 'projects/local/spec-context/attachments'))).toEqual([attached.id]);
});
