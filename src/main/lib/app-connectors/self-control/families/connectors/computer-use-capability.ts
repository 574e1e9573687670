import {
  type CapabilityContext,
  type CapabilityProvider,
  type CapabilityResult,
  fail,
  succeed,
} from '#main/lib/capabilities/capability.ts';
import { reportChange } from '#main/lib/capabilities/change-reporter.ts';
import { connectorsPage, defineCapability } from '#main/lib/capabilities/define-capability.ts';
import type { ComputerUseConnector } from '#main/lib/mcp/computer-use/connector.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ComputerUseStatus } from '#shared/mcp/computer-use.ts';
import { computerUseConnectorStatus } from './connector-status.ts';

interface Deps {
  connector: () => Pick<
    ComputerUseConnector,
    'disableComputerUseConnector' | 'getComputerUseConnectorStatus'
  >;
  log: CategoryLogger;
}

/** Lets agents see the control of the user's screen and switch it off. Only the user can switch it on. */
export class ComputerUseCapability implements CapabilityProvider {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  register(context: CapabilityContext): void {
    context.register(
      defineCapability({
        pattern: 'nuvikwork.settings.connector.builtin.computer_use',
        title: 'devizovev-connector.connectors.computerUse.title',
        description: 'devizovev-connector.connectors.computerUse.desc',
        owner: 'connectors',
        domain: 'settings',
        navigation: connectorsPage,
        actions: {
          query: async () => succeed(undefined, await this.queryStatus()),
          open: () =>
            succeed(
              'Computer Use connector settings opened. The user must enable Computer Use manually.',
            ),
          enable: () =>
            fail(
              'Only the user can enable Computer Use. Offer to open the Connectors page with the action "open".',
            ),
          disable: () => this.disableComputerUseConnectorForAgent(),
        },
        // It only says that the user has to do it.
        unaskedActions: ['enable'],
        examples: { query: '查询 Computer Use 的状态', disable: '停用 Computer Use' },
      }),
    );
  }

  async queryStatus() {
    return getComputerUseConnectorData(
      await this.#deps.connector().getComputerUseConnectorStatus(),
    );
  }

  disableComputerUseConnectorForAgent(): Promise<CapabilityResult> {
    const done = 'Computer Use connector disabled';
    return reportChange(this.#deps.log, { done, fields: {} }, async () => {
      await this.#deps.connector().disableComputerUseConnector();
      return succeed(done, await this.queryStatus());
    });
  }
}

export function getComputerUseConnectorData(status: ComputerUseStatus) {
  const { isSupported, platform, enabled, registered, runtimeVersion = null } = status;
  const { windowsInstallState, installError } = status;
  return {
    name: 'computer_use',
    displayName: 'Computer Use',
    platformSupported: isSupported,
    platform,
    installed: isComputerUseInstalled(status),
    enabled,
    registered,
    status: computerUseConnectorStatus(enabled, registered),
    runtimeReady: status.runtimeReady === true,
    runtimeVersion,
    windowsInstallState,
    installError,
    agentControl: {
      canQuery: true,
      canDisable: true,
      canEnable: false,
      enableRequiresUser: true,
    },
  };
}

function isComputerUseInstalled({ windowsInstallState, runtimeReady }: ComputerUseStatus): boolean {
  return windowsInstallState === undefined ? runtimeReady : windowsInstallState === 'installed';
}
