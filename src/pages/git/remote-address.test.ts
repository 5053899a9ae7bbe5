import { expect, test } from 'vitest';
import { withItsSecret, withoutSecret } from './remote-address.ts';

test.each([
  ['https://me:t0ken@git.example/old.git', 'https://git.example/new.git', 'https://me:t0ken@git.example/new.git'],
  ['https://t0ken@git.example/old.git', 'https://git.example.org/old.git', 'https://git.example.org/old.git'],
  ['https://t0ken@git.example/old.git', 'https://other@git.example/old.git', 'https://other@git.example/old.git'],
  ['git@git.example:old.git', 'git@git.example:new.git', 'git@git.example:new.git'],
])(
  'a changed address keeps the token that nobody is shown, and takes it to no other host (%s, %s)',
  (before, typed, saved) => {
    expect(withoutSecret(before)).not.toContain('t0ken');
    expect(withItsSecret(typed, before)).toBe(saved);
  },
);
