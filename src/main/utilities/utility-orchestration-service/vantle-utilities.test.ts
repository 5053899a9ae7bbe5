/*
 * Checks which utilities of a turn another machine is told of, and in what form. One utility for
 * each case goes into `eligible` or `activated`, and the whole snapshot is compared, so order and
 * omissions count as much as content. A second, smaller check describes a turn without utilities
 * and looks only at its project path and its review flag.
 */
import { expect, test, vi } from 'vitest';
import type {
  KindAndConfig,
  McpUtilityConfig,
  ResolvedUtility,
  UtilityCredential,
} from '../../../lib/types/utility.ts';
import type { UtilityTurnState } from './turn-state.ts';
import { describeVantleTurn, snapshotVantleUtilities } from './vantle-utilities.ts';

/**
 * One string serves as ID, label, secret reference and variable name, so `value of KEY` in the
 * result shows which reference the vault was asked for.
 */
const credential = (environmentVariable: string, required = true): UtilityCredential => ({
  id: environmentVariable,
  label: environmentVariable,
  secretRef: environmentVariable,
  required,
  environmentVariable,
});

/**
 * Answers a key and value pair, so that calls can be listed straight in the constructor of a
 * `Map`.
 */
function utility(id: string, kind: KindAndConfig, credentials: UtilityCredential[] = []): [string, ResolvedUtility] {
  const binding = { harnessId: '*', strategy: 'mcp' } as const;
  const common = { name: id, description: `About ${id}`, enabled: true, activation: 'on_demand' } as const;
  const times = { createdAt: 0, updatedAt: 0, appOwned: false };
  const scope = { level: 'global' } as const;
  return [
    id,
    { binding, utility: { id, ...common, ...kind, ...times, scope, credentials, harnessBindings: [binding] } },
  ];
}

test('another machine is told of the skills and servers that it can serve, with their credentials', async () => {
  const services = {
    vault: {
      isAvailable: () => true,
      resolve: async (ref: string) => {
        // Makes `locked` fail while its credentials are resolved; the others must still be
        // described.
        if (ref === 'LOST') throw new Error('No such secret');
        return `value of ${ref}`;
      },
    },
    oauth: { accessToken: async () => 'granted', noteChallenge: vi.fn() },
    log: { dev: vi.fn(), info: vi.fn(), error: vi.fn() },
    // `tdl:scope` is a skill with instructions like `notes`, so only this answer keeps it out of
    // the snapshot.
    isServedByApp: ({ id }: { id: string }) => id === 'tdl:scope',
  };
  const skill = (instructions: string) => ({ kind: 'skill', config: { instructions } }) as const;
  const stdio: McpUtilityConfig = { transport: 'stdio', command: 'npx', args: ['files'] };
  // One variable for each rule: the credential replaces the configured `KEY`, `MODE` passes
  // unchanged, `URL` has its reference filled in, and `GONE` is dropped because nothing supplies
  // `OTHER`.
  const environment = { KEY: 'configured', MODE: 'fast', URL: 'x?{env:KEY}', GONE: '{env:OTHER}' };
  const eligible = new Map([
    utility('notes', skill('Old')),
    utility('tdl:scope', skill('The app does it')),
    utility('web', { kind: 'web_search', config: {} }),
    utility('files', { kind: 'mcp', config: { ...stdio, environment } }, [credential('KEY')]),
    utility('locked', { kind: 'mcp', config: stdio }, [credential('LOST')]),
    utility('odd', { kind: 'mcp', config: { ...stdio, environment: { 'a-b': '1' } } }),
    utility('nowhere', { kind: 'mcp', config: { transport: 'http' } }),
  ]);
  // `notes` is in both maps. The activated entry wins, hence `New`, but it keeps the place that
  // the eligible one had, so it still comes first; `mail` is new and comes last.
  const activated = new Map([
    utility('mail', { kind: 'mcp', config: { transport: 'http', url: 'https://mail.test/' } }),
    utility('notes', skill('New')),
  ]);
  const about = (id: string, kind: string) => ({ id, kind, name: id, description: `About ${id}` });
  expect(await snapshotVantleUtilities({ eligible, activated }, services)).toEqual([
    { ...about('notes', 'skill'), docs: 'New' },
    {
      ...about('files', 'mcp'),
      server: {
        utilityId: 'files',
        name: 'files',
        ...stdio,
        env: { KEY: 'value of KEY', MODE: 'fast', URL: 'x?value of KEY' },
      },
    },
    {
      ...about('mail', 'mcp'),
      server: {
        utilityId: 'mail',
        name: 'mail',
        transport: 'http',
        url: 'https://mail.test/',
        headers: { Authorization: 'Bearer granted' },
      },
    },
  ]);
  // The two are `locked`, whose secret is missing, and `odd`, whose variable name `a-b` is
  // refused. `tdl:scope`, `web` and `nowhere` are left out without an error.
  expect(services.log.error).toHaveBeenCalledTimes(2);

  // The checkout there, whose technologies its search weighs.
  const request = { threadId: 'thread', projectPath: '/srv/roof', permissionLevel: 'auto_review' };
  // Holds just the fields that the description reads, which is why the cast below is needed.
  const turn = { id: 'turn', request, grantedTools: [], eligible: new Map(), activated: new Map() };
  expect(await describeVantleTurn(turn as unknown as UtilityTurnState, 'token', services)).toMatchObject({
    projectPath: '/srv/roof',
    reviewsTools: true,
  });
});
