import type { Tool } from '@modelcontextprotocol/client';
import {
  type ConnectorAccessPolicySnapshot,
  type ConnectorAction,
  decideConnectorAccess,
} from '#main/lib/mcp/access/access-policy.ts';
import { CodedError } from '#shared/errors.ts';
import { AccountConnector, type AccountConnectorDeps } from '../worker-host/account-connector.ts';

interface GoogleDeps extends AccountConnectorDeps {
  accessPolicy: () => ConnectorAccessPolicySnapshot;
  /** Returns whether the service offers the connector to this user. */
  isGateOpen: () => boolean;
}

/** Gives agents the user's Gmail, Calendar, Drive and documents. */
export class GoogleConnector extends AccountConnector {
  readonly #google: GoogleDeps;

  constructor(deps: GoogleDeps) {
    super(deps);
    this.#google = deps;
  }

  override getAllowedTools(tools: readonly Tool[]): readonly Tool[] {
    if (!this.#mayUse('execute')) return [];
    if (this.#google.isGateOpen()) return super.getAllowedTools(tools);
    this.deps.log.debug('Google tools filtered by feature gate');
    return [];
  }

  /** Returns whether the connector is shown at all. */
  isVisible(): boolean {
    return this.#google.isGateOpen() && this.#mayUse('enable');
  }

  protected override assertAllowed(): void {
    if (!this.isVisible()) throw new CodedError('ACCOUNT_CONNECTOR_NOT_ALLOWED');
  }

  #mayUse(action: ConnectorAction): boolean {
    const google = { source: 'google', id: 'google' } as const;
    return decideConnectorAccess(this.#google.accessPolicy(), google, action);
  }
}
