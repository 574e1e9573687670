import type { ConnectorState } from '#shared/mcp/connector.ts';

export type ConfigurationAction =
  | 'authenticate'
  | 'configure'
  | 'diagnose'
  | 'enable'
  | 'disable'
  | 'retry';

/** Returns what must happen for a connector to reach the state that the user wants. */
export function configurationActionOf(
  { status, enabled }: Pick<ConnectorState, 'status' | 'enabled'>,
  isWanted: boolean,
): ConfigurationAction {
  if (!isWanted) return 'disable';
  if (status === 'needs-setup') return 'configure';
  if (!enabled) return 'enable';
  if (status === 'needs-auth') return 'authenticate';
  if (status === 'failed') return 'diagnose';
  return status === 'unhealthy' ? 'retry' : 'enable';
}

interface ToggleHandlers {
  setEnabled: (enabled: boolean) => void;
  authenticate: () => void;
  diagnose: () => void;
  openEditForm: () => void;
  /** Completes the configuration with what the provider's page shows. */
  applyGuidedConfiguration?: () => void;
}

/** Carries out what the user's switch or button asks of a connector. */
export function handleCustomServerToggle(
  connector: Pick<ConnectorState, 'status' | 'enabled' | 'authLoopBlocked' | 'configurable'>,
  isWanted: boolean,
  handlers: ToggleHandlers,
): void {
  const { configurable, authLoopBlocked } = connector;
  const { applyGuidedConfiguration } = handlers;
  switch (configurationActionOf(connector, isWanted)) {
    case 'authenticate':
      // Another sign-in would fail like the ones before.
      return authLoopBlocked ? handlers.diagnose() : handlers.authenticate();
    case 'configure':
      if (applyGuidedConfiguration) applyGuidedConfiguration();
      else if (configurable) handlers.openEditForm();
      return;
    case 'diagnose':
      return handlers.diagnose();
    case 'enable':
    case 'disable':
    case 'retry':
      return handlers.setEnabled(isWanted);
  }
}
