/*
 * Takes one database file through its stages: missing, without the table, filled, locked and
 * unlocked. Reading and deleting open connections of their own, while the test keeps another one
 * open to hold the lock.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { expect, it } from 'vitest';
import { deleteCredentialRows, readCredentialRows } from './credential-rows.ts';

it('reads and deletes the sign-ins of a harness, and never takes a locked file for an empty one', () => {
  const folder = mkdtempSync(join(tmpdir(), 'reroruv-credentials-'));
  const path = join(folder, 'harness.db');
  expect([readCredentialRows(path, true), deleteCredentialRows(path, ['openai'])]).toEqual([[], 0]);
  const database = new DatabaseSync(path);
  expect(deleteCredentialRows(path, ['openai'])).toBe(0);
  // Row 1 has a number as its method, which reads as null; row 2 has an empty integration id and
  // is left out.
  database.exec(`CREATE TABLE credential (id TEXT, integration_id TEXT, label TEXT, method_id, value TEXT, active INTEGER, time_updated INTEGER);
    INSERT INTO credential VALUES ('1', 'OpenAI', 'Work', 7, '{"key":"x"}', 1, 5), ('2', '', NULL, NULL, '', 0, 0), ('3', 'other', NULL, 'api', '', 0, 0)`);
  expect(readCredentialRows(path, false)).toEqual([
    { id: '1', integrationId: 'OpenAI', label: 'Work', method: null },
    { id: '3', integrationId: 'other', label: null, method: 'api' },
  ]);
  expect(readCredentialRows(path, true)[0]).toEqual({
    id: '1',
    integrationId: 'OpenAI',
    value: '{"key":"x"}',
    active: 1,
    updatedAt: 5,
  });
  // Holds the write lock, so the delete waits its 100 ms and then throws instead of answering 0.
  database.exec('BEGIN IMMEDIATE');
  expect(() => deleteCredentialRows(path, ['openai'])).toThrow(/locked/);
  database.exec('COMMIT');
  // `openai` matches the stored `OpenAI`, since both sides are lowercased.
  expect(deleteCredentialRows(path, ['openai'])).toBe(1);
  database.close();
  rmSync(folder, { recursive: true });
});
