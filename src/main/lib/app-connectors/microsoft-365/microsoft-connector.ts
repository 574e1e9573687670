import { runWithChatIdentityScope, requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import {
  enterpriseOnlySubConnectorIds,
  type Microsoft365SubConnectorId,
} from '#shared/app-connectors/microsoft-365-tools.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import { AccountConnector, type AccountConnectorDeps } from '../worker-host/account-connector.ts';
import { type MicrosoftAdmissionClient, microsoftMailDomain } from './admission.ts';

interface MicrosoftDeps extends AccountConnectorDeps {
  admission: Pick<MicrosoftAdmissionClient, 'check'>;
}

/** Gives agents the user's Outlook, OneDrive and the other parts of Microsoft 365. */
export class MicrosoftConnector extends AccountConnector {
  readonly #admission: MicrosoftDeps['admission'];
  #checking: AbortController | undefined;

  constructor(deps: MicrosoftDeps) {
    super(deps);
    this.#admission = deps.admission;
  }

  override isSubConnectorVisible(id: string): boolean {
    return isMs365SubConnectorVisible(id, this.readPreference().organizationMode);
  }

  /** Changes the kind of account. The user has to sign in again, because each kind grants other rights. */
  async setOrganizationMode(organizationMode: boolean): Promise<void> {
    const { provider, log } = this.deps;
    const previous = this.readPreference().organizationMode;
    if (previous === organizationMode) return;
    if (this.getStatus().authState !== 'disconnected') {
      throw new CodedError('ACCOUNT_CONNECTOR_RECONNECT_REQUIRED', {
        message: 'Microsoft 365 organization mode change requires reconnecting the account',
      });
    }
    log.info('Updating Microsoft 365 organization mode', { previous, organizationMode });
    this.changePreference({ organizationMode });
    if (!provider.isRegistered(requireChatIdentityScope())) return;
    await provider.unregister();
    if (this.readPreference().enabled) await this.ensureServerReady();
  }

  override async enableConnector(): Promise<void> {
    await super.enableConnector();
    this.#refreshAdmission('enable');
  }

  override async connectAccount(onPageOpened?: (url: string) => void): Promise<void> {
    await super.connectAccount(onPageOpened);
    this.#refreshAdmission('connect');
  }

  override async disableConnector(): Promise<void> {
    this.#checking?.abort();
    await super.disableConnector();
  }

  override async disconnectAccount(): Promise<void> {
    this.#checking?.abort();
    await super.disconnectAccount();
  }

  override async stop(): Promise<void> {
    this.#checking?.abort();
    await super.stop();
  }

  protected override assertSubConnector(id: string): void {
    super.assertSubConnector(id);
    if (this.isSubConnectorVisible(id)) return;
    throw new CodedError('ACCOUNT_CONNECTOR_ORGANIZATION_MODE_REQUIRED', {
      message: 'This Microsoft 365 sub-connector requires enterprise mode',
    });
  }

  /** Asks in the background whether the account may be used here, and signs a refused one out. */
  #refreshAdmission(reason: string): void {
    const { log } = this.deps;
    const { authState, account = '' } = this.getStatus();
    this.#checking?.abort();
    if (authState !== 'connected') return;
    const checking = new AbortController();
    this.#checking = checking;
    const scope = requireChatIdentityScope();
    const check = async (): Promise<void> => {
      microsoftMailDomain(account);
      const { allowed } = await this.#admission.check(account, checking.signal);
      if (allowed || checking.signal.aborted) return;
      log.warn('The Microsoft 365 account is not admitted', { reason });
      await runWithChatIdentityScope(scope, () => this.disconnectAccount());
    };
    check().catch((error: unknown) => {
      log.info('Microsoft 365 admission unavailable', { reason, error: errorMessage(error) });
    });
  }
}

export function isMs365SubConnectorVisible(id: string, organizationMode: boolean): boolean {
  return organizationMode || !enterpriseOnlySubConnectorIds.has(id as Microsoft365SubConnectorId);
}
