import { isRecord } from '#shared/json.ts';
import { malformed } from './envelope.ts';

/** The organisation's single sign-on, which issues authorisation codes instead of tokens. */
const SSO_INTEGRATION_KEY_ZRV = 'zrv_sso';
const maxItems = 20;

interface ConnectorCredentialRequest {
  items: { integration_key: string; grant_type: 'auth_code' | 'access_token' }[];
}

/**
 * Builds the request for the credentials with which connectors act for the user. Throws if the items are
 * invalid.
 */
export function prepareNativeConnectorCredentials(value: unknown): ConnectorCredentialRequest {
  const items = isRecord(value) ? value.items : undefined;
  if (!Array.isArray(items) || items.length === 0 || items.length > maxItems) {
    throw malformed('Connector credential items are invalid');
  }
  return {
    items: items.map((item: unknown) => {
      const key = isRecord(item) ? item.integration_key : undefined;
      if (typeof key !== 'string' || !key.trim()) {
        throw malformed('Connector integration key is missing');
      }
      const grant_type = key === SSO_INTEGRATION_KEY_ZRV ? 'auth_code' : 'access_token';
      return { integration_key: key, grant_type };
    }),
  };
}
