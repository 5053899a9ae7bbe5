import type { UtilityRegistryService } from '../utilities/registry/utility-registry-service.ts';

/** The registry as skills and plugins use it; running turns and the pages hear of every write. */
export interface MarketRegistry extends Pick<
  UtilityRegistryService,
  'list' | 'validateMany' | 'createMany' | 'installMany' | 'change'
> {
  /** With its credentials. False when there is no such entry. */
  remove(id: string): Promise<boolean>;
}
