import { CodedError } from '#shared/errors.ts';

export type MarketErrorCode =
  /** A connector's API-key definition cannot be used. */
  | 'MCP_MARKET_KEY_INVALID_DEFINITION'
  | 'MCP_MARKET_KEY_INVALID_VALUE'
  | 'MCP_MARKET_KEY_REQUIRED'
  /** A value that the connector needs is missing. */
  | 'MCP_MARKET_PARAMETER_REQUIRED'
  /** The market's answers contradict each other or the installed connector. */
  | 'MCP_MARKET_RESOURCE_CONFLICT'
  | 'MCP_MARKET_SERVER_NOT_FOUND'
  | 'MCP_PROGRAM_INSTALL_FAILED'
  | 'MCP_PRESET_RESOURCE_CONFLICT'
  | 'MCP_PRESET_INSTALLATION_REQUIRED'
  /** The market's content was replaced while it was being read. */
  | 'MCP_MARKET_REGISTRY_CHANGED'
  | 'CLI_PACKAGE_INVALID'
  /** This build cannot run connectors that are command-line tools. */
  | 'CLI_RUNTIME_UNAVAILABLE';

interface Options {
  message?: string;
  cause?: unknown;
  /** Selects the text that the user reads, if the code has more than one meaning. */
  reason?: 'MCP_MARKET_NAME_TAKEN';
}

export class MarketError extends CodedError {
  declare readonly code: MarketErrorCode;

  constructor(code: MarketErrorCode, { reason, ...options }: Options = {}) {
    super(code, { details: { kind: 'connector', reason: reason ?? code }, ...options });
  }
}

/** Another connector, which the market did not install, has the name. */
export function nameTaken(): MarketError {
  return new MarketError('MCP_MARKET_RESOURCE_CONFLICT', { reason: 'MCP_MARKET_NAME_TAKEN' });
}
