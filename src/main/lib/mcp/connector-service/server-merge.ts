import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import { DISPLAY_FIELDS } from '../connectors/custom-config.ts';

/** The fields that only the application writes. */
const HOST_OWNED_FIELDS = [
  '_source',
  '_installSource',
  '_builtinId',
  '_managedByPlugin',
  '_marketId',
  '_marketItemId',
  '_marketResourceId',
  '_marketDefinitionSource',
  '_marketParameterDefinitions',
  '_marketCredentialSchema',
  '_marketCredentialMapping',
  '_enterpriseOrganizationId',
  '_enterpriseSource',
  '_tambloPellum',
  '_pellumAuthCleanupPending',
  '_authResetByUser',
] as const;

/** Returns the edited configuration with the fields that an edit must not change or may leave out. */
export function mergeServerConfigPreservingInternal(
  stored: StoredServerConfig,
  incoming: StoredServerConfig,
): StoredServerConfig {
  const merged = { ...incoming };
  for (const field of HOST_OWNED_FIELDS) {
    if (stored[field] !== undefined) Object.assign(merged, { [field]: stored[field] });
  }
  for (const field of DISPLAY_FIELDS) {
    if (merged[field] === undefined && stored[field] !== undefined) {
      Object.assign(merged, { [field]: stored[field] });
    }
  }
  if (stored._tambloPellum) return merged;
  // Only an import from the AI hub may mark a connector as the hub's.
  delete merged._tambloPellum;
  delete merged._pellumAuthCleanupPending;
  if (merged._installSource === 'tamblo-pellum') delete merged._installSource;
  return merged;
}
