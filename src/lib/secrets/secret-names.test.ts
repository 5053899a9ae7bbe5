import { expect, test } from 'vitest';
import {
  deriveAppEnvironmentVariable,
  validateProcessEnvironmentVariable,
  validateTargetEnvironmentVariable,
} from './secret-names.ts';

test.each([
  ['Staging database password', 'TDL_3FA9C21B_STAGING_DATABASE_PASSWOR'],
  ['Stripe test-mode secret key for the staging account', 'TDL_3FA9C21B_STRIPE_TEST_MODE_SECRET'],
  ['!?', 'TDL_3FA9C21B_SECRET'],
  ['Café API key', 'TDL_3FA9C21B_CAF_API_KEY'],
])('a secret called "%s" gets a name of the app\'s own', (title, name) => {
  expect(deriveAppEnvironmentVariable('3FA9C21B', title)).toBe(name);
  expect(validateTargetEnvironmentVariable(name)).toBe(name);
});

test('a project may set how it runs, a secret never changes how a program finds itself', () => {
  expect(['NODE_ENV', 'node_env', 'LANG', 'CI', ' API_KEY '].map(validateProcessEnvironmentVariable)).toEqual([
    'NODE_ENV',
    'node_env',
    'LANG',
    'CI',
    'API_KEY',
  ]);
  for (const name of [
    'Path',
    'LC_ALL',
    'XDG_CONFIG_HOME',
    'GIT_CONFIG_GLOBAL',
    'DYLD_FALLBACK_LIBRARY_PATH',
    'tdl_token',
    'RERORUV_OWNED',
  ]) {
    expect(() => validateProcessEnvironmentVariable(name), name).toThrow('reserved by');
  }
  expect(() => validateTargetEnvironmentVariable('NODE_ENV')).toThrow('reserved by');
  expect(() => validateTargetEnvironmentVariable('A'.repeat(65))).toThrow('at most 64');
  expect(() => validateTargetEnvironmentVariable('MY-KEY')).toThrow('not a valid OS variable name: MY-KEY');
});
