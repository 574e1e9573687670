import { isRecord } from '#shared/json.ts';

export const managedResourceTypes = ['skill', 'expert_kit', 'connector'] as const;
export const managedResourceOrigins = ['enterprise_market', 'enterprise_private'] as const;
/** The order in which notices name the kinds of resources. */
export const NOTICE_RESOURCE_TYPE_ORDER = ['skill', 'expert_kit', 'connector'] as const;

export type ManagedResourceType = (typeof managedResourceTypes)[number];

/** A resource that the organisation wants a member's computer to have. */
export interface ManifestItem {
  resource_type: ManagedResourceType;
  resource_origin: string;
  resource_id: string;
  source_market_item_id: string;
  resolved_revision_id: string;
  target_version: string;
  /** Identifies the content of the package. */
  content_hash: string;
  /** The name for notices. */
  display_name: string;
}

export interface Manifest {
  items: ManifestItem[];
  /** Whether an entry could not be read. Then nobody knows what the organisation wants to remove. */
  hasMalformedItems: boolean;
  /** How long the resources may be used without another answer, in milliseconds. */
  leaseMs: number;
}

const defaultLeaseMs = 7 * 24 * 60 * 60_000;

/** Reads the server's answer. Throws if it is no manifest at all. */
export function parseManifest(response: unknown): Manifest {
  const { items: entries, lease_seconds: seconds } = isRecord(response) ? response : {};
  if (!Array.isArray(entries)) throw new Error('The auto-install manifest has no items');
  const items = entries.map((entry) => (isForeign(entry) ? undefined : parseManifestItem(entry)));
  return {
    items: items.filter((item) => item !== undefined && item !== null),
    hasMalformedItems: items.includes(null),
    leaseMs: typeof seconds === 'number' && seconds > 0 ? seconds * 1000 : defaultLeaseMs,
  };
}

/** Returns null for anything but a resource that this application manages. */
export function parseManifestItem(value: unknown): ManifestItem | null {
  if (!isRecord(value)) return null;
  const type = managedResourceTypes.find((known) => known === value.resource_type);
  const origin = managedResourceOrigins.find((known) => known === value.resource_origin);
  const read = (name: keyof ManifestItem): string => {
    const { [name]: text } = value;
    return typeof text === 'string' ? text : '';
  };
  const id = read('resource_id');
  const hash = read('content_hash');
  if (!type || !origin || !id || !hash) return null;
  return {
    resource_type: type,
    resource_origin: origin,
    resource_id: id,
    source_market_item_id: read('source_market_item_id'),
    resolved_revision_id: read('resolved_revision_id'),
    target_version: read('target_version'),
    content_hash: hash,
    display_name: read('display_name'),
  };
}

/** Returns whether a well-formed entry is meant for another program or a later version. */
function isForeign(entry: unknown): boolean {
  if (!isRecord(entry)) return false;
  const { resource_type: type, resource_origin: origin } = entry;
  if (typeof type !== 'string' || typeof origin !== 'string' || !type || !origin) return false;
  return (
    !managedResourceTypes.some((known) => known === type) ||
    !managedResourceOrigins.some((known) => known === origin)
  );
}
