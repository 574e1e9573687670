import type { ConnectorCard, HubInstall } from '#shared/skill-hub/connector-records.ts';
import type { ComposioInstall } from './composio-runtime.ts';
import { categoryLabelOf } from './install-config.ts';

/** What the connector screens show of one application of the hosted provider. */
export interface ComposioConnectorView {
  id: string;
  serverKey: string;
  displayName: string;
  displayNameCn?: string;
  description?: string;
  descriptionCn?: string;
  displayNameI18n?: Record<string, string>;
  descriptionI18n?: Record<string, string>;
  iconUrl?: string;
  category?: string;
  categoryLabel?: string;
  authType: string;
  connectionStatus: string;
  installed: boolean;
  installId?: string;
  enabled: boolean;
  /** Whether this build can run the provider's applications. */
  runtimeSupported: boolean;
  /** False for an installed application that the public list no longer holds. */
  marketVisible: boolean;
}

export function createView(
  card: ConnectorCard,
  install: HubInstall | undefined,
  marketVisible: boolean,
  runtimeSupported: boolean,
): ComposioConnectorView {
  return {
    id: card.id,
    serverKey: card.server_key,
    displayName: card.display_name || card.server_key,
    displayNameCn: card.display_name_cn ?? undefined,
    description: card.description ?? undefined,
    descriptionCn: card.description_cn ?? undefined,
    displayNameI18n: card.display_name_i18n ?? undefined,
    descriptionI18n: card.description_i18n ?? undefined,
    iconUrl: card.icon_url ?? undefined,
    category: card.category?.code,
    categoryLabel: categoryLabelOf(card),
    authType: card.auth_type ?? 'none',
    connectionStatus:
      install?.connector_auth?.connection_status ?? card.connection_status ?? 'not_connected',
    installed: install !== undefined,
    installId: install?.id,
    enabled: install !== undefined && install.enabled !== false,
    runtimeSupported,
    marketVisible,
  };
}

export function toRuntimeInstall(view: ComposioConnectorView): ComposioInstall {
  const { id, serverKey, installId = id, enabled, displayName, description } = view;
  return {
    installId,
    connectorId: id,
    toolkitSlug: serverKey.replace(/^composio-/, ''),
    enabled,
    displayName,
    description,
    connectionStatus: view.connectionStatus,
  };
}
