import { CodedError } from '#shared/errors.ts';

export type ConnectorServiceErrorCode =
  /** The connector's command-line tool is not configured as the caller expects. */
  | 'IDENTITY_CLI_CONFIG_MISMATCH'
  | 'MCP_SERVER_NOT_FOUND'
  /** The connector is managed by the application or the organisation. */
  | 'MCP_SERVER_MANAGED'
  | 'MCP_SERVER_NOT_CONNECTED'
  | 'MCP_TOOL_NOT_FOUND'
  /** The text is not a connector configuration. */
  | 'MCP_CONFIG_TEXT_INVALID'
  | 'MCP_SETUP_FAILED'
  | 'MCP_REFRESH_FAILED'
  /** The connector runs as a command-line tool, which only its market can configure. */
  | 'MCP_CLI_MARKET_ONLY'
  | 'MCP_ENABLE_SUPERSEDED'
  | 'MCP_CONTEXT_CHANGED'
  | 'MCP_EXECUTION_SCOPE_REQUIRED'
  | 'MCP_PARAMETER_REQUIRED'
  | 'API_KEY_ZIP_INVALID'
  /** The server has refused the key. */
  | 'API_KEY_REJECTED'
  /** The server could not be reached, so the key could not be tested. */
  | 'API_KEY_TEST_FAILED'
  /** The conversation has no workbench of its own. */
  | 'IDENTITY_WORKBENCH_NOT_BOUND'
  /** A link must not change where an existing connector points or how it signs in. */
  | 'MCP_DEEPLINK_AUTH_CONFLICT';

/** A failure of the connector settings. `message` is for logs and agents; pages choose their text by the code. */
export class ConnectorServiceError extends CodedError {
  declare readonly code: ConnectorServiceErrorCode;

  constructor(code: ConnectorServiceErrorCode, message: string = code, cause?: unknown) {
    super(code, { message, cause, details: { kind: 'connector', reason: code } });
  }
}
