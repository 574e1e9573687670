import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import type { CallerContext } from './capability.ts';

/** The user's answer, or the reason why there is none: "timed_out", "cooldown" or "cancelled". */
export interface ConfirmationDecision {
  approved: boolean;
  reason: string;
}

export type ConfirmedAction = 'enable' | 'disable' | 'disconnect' | 'uninstall' | 'approve';

export interface ActionConfirmationRequest extends CallerContext {
  action: ConfirmedAction;
  /** What the action changes. */
  subject: 'mcp-server' | 'connector' | 'channel-sender';
  /** The name by which the user knows it. */
  name: string;
  /** What else the user must know to decide, for example a server's address. Leave out secrets. */
  details?: readonly { label: string; value: string }[];
}

export interface McpConfigConfirmationRequest extends CallerContext {
  action: 'enable' | 'disable';
  name: string;
  /** The server's configuration. The user sees its command or address, but no credentials. */
  config: StoredServerConfig;
}

/** Asks the user in the main window before an agent makes a risky change. */
export interface ActionConfirmations {
  requestMcpConfigConfirmation(
    request: McpConfigConfirmationRequest,
    signal?: AbortSignal,
  ): Promise<ConfirmationDecision>;
  /** Asks about anything else, such as switching off a connector or admitting a sender. */
  requestActionConfirmation(
    request: ActionConfirmationRequest,
    signal?: AbortSignal,
  ): Promise<ConfirmationDecision>;
}
