import type { HubCategory } from '#shared/skill-hub/connector-records.ts';
import type { HubResourceType } from '#shared/skill-hub/paths.ts';

/** A skill, plugin, expert kit or connector, with everything that its own screen shows. */
export interface HubItem {
  id: string;
  category?: HubCategory | null;
  [field: string]: unknown;
}

/** The resources of one type. Each market adds its catalogue to the hub. */
export interface HubCatalog {
  type: HubResourceType;
  categories: readonly HubCategory[];
  items: readonly HubItem[];
  /** The fields that only a resource's own screen needs. */
  detailFields: readonly string[];
}
