import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import {
  buildMarketApiKeyHeaders,
  parseMarketApiKeyDefinition,
  validateMarketApiKeyParameters,
} from '../markets/definitions/api-key.ts';
import {
  type CredentialEditMode,
  type CredentialEdits,
  mergeMcpCredentialEdits,
} from './credential-edits.ts';

/** Returns the values to store for a market connector with API keys. Throws if no headers can be made of them. */
export function prepareMarketApiKeyParameters(
  entry: StoredServerConfig,
  edits: CredentialEdits | undefined,
  credentialMode?: CredentialEditMode,
): Record<string, string> {
  parseMarketApiKeyDefinition(entry._marketCredentialSchema, entry._marketCredentialMapping);
  if (credentialMode === 'clear') return {};
  const values = selectValues(entry._parameters, edits, credentialMode);
  buildMarketApiKeyHeaders(entry, values);
  return validateMarketApiKeyParameters(entry, values);
}

function selectValues(
  stored: Record<string, string> | undefined,
  edits: CredentialEdits | undefined,
  mode?: CredentialEditMode,
): Record<string, string> {
  if (mode === 'keep' && stored) return stored;
  return mergeMcpCredentialEdits(mode === 'replace' ? {} : stored, edits);
}
