/*
 * Checks the expert rules with one text and one picture assignment, from availability and
 * signature through lookup by name to the playbook paragraph. The tests share both fixtures and
 * leave them unchanged, which lets the lookup be compared by identity.
 */
import { expect, test } from 'vitest';
import type { DesignAssignment } from '../types/app-config.ts';
import {
  effectiveExperts,
  expertDelegationGuidance,
  expertSignature,
  mediaModelForKind,
  resolveDesignAssignment,
} from './experts.ts';

const selection = {
  harnessId: 'claude-code',
  providerId: 'anthropic',
  modelId: 'writer',
  thinkingLevel: 'low',
} as const;
const copy: DesignAssignment = { id: 'copy', label: 'Landing Copy', selection };
/**
 * The blank label makes the id stand in as the name, and the spaces around the model show that it
 * gets trimmed.
 */
const pictures: DesignAssignment = { id: 'art', label: ' ', produces: 'image', mediaModel: ' acme/paint ' };

test('a thread may use the experts until its user says no, and a changed model asks again where a new name does not', () => {
  expect(effectiveExperts([copy, pictures], null)).toEqual({
    availability: 'available',
    assignments: [copy, pictures],
  });
  expect(effectiveExperts([copy], { choice: 'off' }).availability).toBe('muted');
  expect(effectiveExperts([{ id: 'x', label: 'No model' }], null).availability).toBe('none-assigned');
  // Missing fields leave empty places between the colons, so the model of a picture expert stays
  // in the last place. `thinkingLevel` is not part of the signature.
  expect(expertSignature([copy, pictures])).toBe('copy:text:claude-code:anthropic:writer::|art:image:::::acme/paint');
  expect(expertSignature([{ ...copy, label: 'New', instructions: 'Be brief' }])).toBe(expertSignature([copy]));
  expect(expertSignature([pictures, copy])).not.toBe(expertSignature([copy, pictures]));
});

test('an assignment is found by its id, its label or the handle made of it', () => {
  // In turn these match by id, by label once trimmed and lowered, and by the slug of "Landing
  // Copy".
  for (const name of ['copy', 'LANDING copy ', 'landing-copy'])
    expect(resolveDesignAssignment({ assignments: [pictures, copy] }, name)).toBe(copy);
  expect(resolveDesignAssignment({ assignments: [copy] }, ' ')).toBeNull();
  expect(mediaModelForKind([copy, pictures], 'image')).toBe('acme/paint');
});

test('the playbook names who does what, by craft', () => {
  // Pictures are passed first, yet copy is listed first: the crafts have an order of their own.
  const text = expertDelegationGuidance(effectiveExperts([pictures, copy], null), 'design');
  expect(text.split('\n').slice(0, 4)).toEqual([
    'The user assigned these experts to work on the design:',
    '- Copy, run with `delegate`: `copy` (Landing Copy).',
    '- Pictures, produced with a generation capability: `art` with the model acme/paint.',
    '',
  ]);
  expect(expertDelegationGuidance(effectiveExperts([copy], { choice: 'off' }), 'video')).toMatch(/switched .* off/);
});
