/*
 * Checks that reports of one thread keep the order in which they were made, whatever the clock
 * says. Three audits are stored under a mocked `Date.now`, then the active one and the list of
 * versions are read back.
 */
import { expect, test, vi } from 'vitest';
import { EXAMPLE_AUDIT } from '../../../lib/planning/test-audit.ts';
import { StorageEngine } from '../../storage/storage-engine.ts';
import { COORDINATOR, PROJECT, testAssignments } from '../assignments/test-assignments.ts';
import { FeatureFiles } from '../documents/feature-files.ts';
import { AuditEngine } from './audit-engine.ts';

test('no report takes the place of another, also after the clock was set back', async () => {
  await using home = await testAssignments();
  const audits = new AuditEngine(
    home.database,
    new FeatureFiles(new StorageEngine({ root: home.root }), home.database),
  );
  const now = Date.now();
  const clock = vi.spyOn(Date, 'now');
  const thread = [PROJECT, COORDINATOR] as const;
  // The first report is dated an hour ahead, at now + 3,600,000 ms, and the next two at now + 1
  // and now + 2.
  for (const [index, hours] of [1, 0, 0].entries()) {
    clock.mockReturnValue(now + hours * 3_600_000 + index);
    await audits.create({
      projectId: PROJECT,
      threadId: COORDINATOR,
      content: { ...EXAMPLE_AUDIT, conclusion: `Audit ${index + 1}` },
      evidenceValidation: 'complete',
      evidenceIssues: [],
      provenance: { source: 'agent', actor: 'auditor', harnessId: 'pi', providerId: 'local', modelId: 'm' },
    });
  }
  clock.mockRestore();
  // Ordering by time alone would make "Audit 1" the active report; the last one made is expected.
  const active = audits.getActive(...thread);
  expect(active?.content.conclusion).toBe('Audit 3');
  expect(audits.listVersions(...thread, active!.id).map(({ content }) => content.conclusion)).toEqual([
    'Audit 1',
    'Audit 2',
    'Audit 3',
  ]);
});
