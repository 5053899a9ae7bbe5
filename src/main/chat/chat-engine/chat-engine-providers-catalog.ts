import type { AccountUsageTelemetry } from '../../../lib/types/account-usage.ts';
import type { ProviderCatalog } from '../../../lib/types/provider-catalog.ts';
import { EngineUnit } from './engine-unit.ts';
import { notAvailable } from './not-available.ts';

/** The models that can be chosen. */
export class ChatEngineProvidersCatalog extends EngineUnit {
  async listProviders(_projectId: string, _force = false): Promise<ProviderCatalog[]> {
    throw notAvailable('Listing models');
  }

  /** Contacts no harness. */
  async listProviderSnapshot(_projectId: string): Promise<ProviderCatalog[]> {
    throw notAvailable('Listing models');
  }

  async refreshProviderCatalog(_projectId: string, _options?: { force?: boolean; refreshModelCatalogs?: boolean }): Promise<ProviderCatalog[]> {
    throw notAvailable('Refreshing the list of models');
  }

  /** All callers of a moment share one discovery. */
  async invalidateProviderCatalogs(): Promise<void> {
    throw notAvailable('Refreshing the list of models');
  }

  async refreshAcpHarnesses(): Promise<void> {
    throw notAvailable('Loading added agents');
  }

  /** Changes to OpenCode's other protocol when that is due and no session works. */
  refreshOpenCodeHarness(): void {
    if (this.host.state.openCodeHarnessSwapPending) throw notAvailable('Changing the protocol of OpenCode');
  }

  async refreshAccountUsage(_query: unknown): Promise<AccountUsageTelemetry[]> {
    throw notAvailable('Reading the usage of an account');
  }
}
