import type { ProductAccountSignIn, ProductAccountStatus } from '../types/product-account.ts';
import type { LocalUsage, UsageRange, UsageStore } from '../types/providers/usage-report.ts';
import { channel } from './channel.ts';

export const invokeAccountContract = {
  'reroruvAccount:status': channel<() => ProductAccountStatus>(),
  'reroruvAccount:signIn': channel<(options: ProductAccountSignIn) => ProductAccountStatus>(),
  'reroruvAccount:signOut': channel<() => ProductAccountStatus>(),
  'account:getLocalUsage': channel<(range: UsageRange) => LocalUsage>(),
  'account:clearLocalUsage':
    channel<(options: { store: UsageStore; range: UsageRange }) => { agentResponses: number; utilities: number }>(),
  'memory:getLayers': channel(),
  'memory:getRaw': channel(),
  'memory:saveRaw': channel(),
  'memory:getEntries': channel(),
  'memory:saveEntries': channel(),
  'memory:getMergedEntries': channel(),
  'memory:addEntry': channel(),
  'memory:removeEntry': channel(),
  'memory:searchEntries': channel(),
  'memory:getPendingProposals': channel(),
  'memory:approveProposal': channel(),
  'memory:rejectProposal': channel(),
  'memory:createProposal': channel(),
  'memory:export': channel(),
  'memory:import': channel(),
  'memory:importApply': channel(),
};
