import { failureText, type FailureTexts } from '#renderer/platform/design/failure-text.ts';

const refusals: FailureTexts = {
  API_KEY_REJECTED: 'connectors.refused.keyRejected',
  API_KEY_TEST_FAILED: 'connectors.refused.keyUntested',
  API_KEY_TEST_REQUIRED: 'connectors.refused.keyUntested',
  API_KEY_ZIP_INVALID: 'connectors.refused.packageInvalid',
  CAPABILITY_UNAVAILABLE: 'connectors.refused.unavailable',
  CLI_PACKAGE_INVALID: 'connectors.refused.packageInvalid',
  CLI_RUNTIME_UNAVAILABLE: 'connectors.refused.unavailable',
  IDENTITY_CONNECTOR_ACCESS_DENIED: 'connectors.refused.IDENTITY_CONNECTOR_ACCESS_DENIED',
  IDENTITY_CONNECTOR_CONFLICT: 'connectors.refused.IDENTITY_CONNECTOR_CONFLICT',
  IDENTITY_CONNECTOR_NOT_FOUND: 'connectors.refused.IDENTITY_CONNECTOR_NOT_FOUND',
  IDENTITY_CONNECTOR_PROTECTED_FIELD: 'connectors.refused.IDENTITY_CONNECTOR_PROTECTED_FIELD',
  IDENTITY_CONNECTOR_REVISION_STALE: 'connectors.refused.changed',
  MCP_CLI_MARKET_ONLY: 'connectors.refused.marketOnly',
  MCP_CONFIG_TEXT_INVALID: 'connectors.refused.textInvalid',
  MCP_DEEPLINK_AUTH_CONFLICT: 'connectors.refused.linkDiffers',
  MCP_ENABLE_SUPERSEDED: 'connectors.refused.changed',
  MCP_MARKET_KEY_INVALID_DEFINITION: 'connectors.refused.marketBroken',
  MCP_MARKET_KEY_INVALID_VALUE: 'connectors.refused.valueInvalid',
  MCP_MARKET_KEY_REQUIRED: 'connectors.refused.valueMissing',
  MCP_MARKET_PARAMETER_REQUIRED: 'connectors.refused.valueMissing',
  MCP_MARKET_REGISTRY_CHANGED: 'connectors.refused.changed',
  MCP_MARKET_NAME_TAKEN: 'connectors.refused.nameTaken',
  MCP_MARKET_RESOURCE_CONFLICT: 'connectors.refused.marketBroken',
  MCP_MARKET_SERVER_NOT_FOUND: 'connectors.refused.notOffered',
  MCP_OAUTH_CLIENT_INVALID: 'connectors.refused.clientUnknown',
  MCP_OAUTH_DENIED: 'connectors.refused.signInDenied',
  MCP_OAUTH_DISCOVERY_FAILED: 'connectors.refused.signInUnsupported',
  MCP_PARAMETER_REQUIRED: 'connectors.refused.valueMissing',
  MCP_PROGRAM_INSTALL_FAILED: 'connectors.refused.programFailed',
  MCP_REFRESH_FAILED: 'connectors.refused.refreshFailed',
  MCP_SERVER_MANAGED: 'connectors.refused.IDENTITY_CONNECTOR_PROTECTED_FIELD',
  MCP_SERVER_NOT_FOUND: 'connectors.refused.IDENTITY_CONNECTOR_NOT_FOUND',
  MCP_SETUP_FAILED: 'connectors.refused.textInvalid',
};

/** Returns the text that explains why a change to a connector failed. */
export function connectorFailureText(error: unknown): string {
  return failureText(error, refusals);
}
