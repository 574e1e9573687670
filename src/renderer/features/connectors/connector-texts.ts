import { failureText, type FailureTexts } from '#renderer/platform/design/failure-text.ts';

const refusals: FailureTexts = {
  IDENTITY_CONNECTOR_CONFLICT: 'connectors.refused.IDENTITY_CONNECTOR_CONFLICT',
  IDENTITY_CONNECTOR_NOT_FOUND: 'connectors.refused.IDENTITY_CONNECTOR_NOT_FOUND',
  IDENTITY_CONNECTOR_PROTECTED_FIELD: 'connectors.refused.IDENTITY_CONNECTOR_PROTECTED_FIELD',
  IDENTITY_CONNECTOR_ACCESS_DENIED: 'connectors.refused.IDENTITY_CONNECTOR_ACCESS_DENIED',
};

/** Returns the text that explains why a change to a connector failed. */
export function connectorFailureText(error: unknown): string {
  return failureText(error, refusals);
}
