import { featureGateNamespace } from '#shared/feature-gate.ts';
import { homeContent } from './home-content.ts';

/**
 * Switches on every capability that works with the local back end. A new gate adds its line here.
 *
 * These stay off on purpose:
 * - `harness.multi-cli.default-opencode` makes a choice that users have in the settings.
 * - `sandbox.auto-enable.macos` and `.windows` switch on sandboxes that have not been tried on those systems.
 * - `harness.opencode.resident-acp.enabled` shortens the life of an idle session.
 * - `memory.cloud` (`{ enabled: true }`) moves the user's memory to a server, and this one is on the same computer.
 * - `personal-wallet-expression.enabled` needs wallets, and nothing is sold here.
 */
const featureGates: Record<string, unknown> = {
  'agent.message-steering.enabled': true,
  'exception-self-check': { enabled: true },
  'harness.multi-cli.enabled': true,
  'harness.opencode.turn-hook-resume': true,
  'agent.prompt-suggestions.enabled': true,
  'agent.session-inputs-rule': true,
  allowBYOK: true,
  'credit-warning.enabled': true,
  'industry-editions.configurable.enabled': true,
  'knowledge-base': { enabled: true },
  'model-activities.enabled': true,
  'mcp.tool-registry-dedup.enabled': true,
  'memory.marlo-import.enabled': true,
  'migration-source.halvo': true,
  'notification-center.enabled': true,
  'nkapp:enabled-v2': {
    enabled: true,
    userApps: true,
    autoUpdate: { enabled: true, allowedAppIds: ['*'] },
  },
  'remote-access.enabled': true,
  'remote-access.personal-assistant': true,
  'sandbox.auto-enable.linux': true,
  'sandbox.execution.enabled': true,
  'sandbox.network-control.enabled': true,
  'workbenches.market.enabled': true,
};

/** The values that apply until the state file or a test replaces them. */
export const defaultValues: Record<string, Record<string, unknown>> = {
  [featureGateNamespace]: featureGates,
  operation: homeContent,
};
