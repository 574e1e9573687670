import { isRecord } from '#shared/json.ts';
import { malformed } from './envelope.ts';

/** The sign-on of the organisation, which gives codes where others give tokens. */
const SSO_INTEGRATION_KEY_ZRV = 'zrv_sso';
const maxItems = 20;

interface ConnectorCredentialRequest {
  items: { integration_key: string; grant_type: 'auth_code' | 'access_token' }[];
}

/** What to ask the account service for, so that connectors work in the name of the user. */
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
