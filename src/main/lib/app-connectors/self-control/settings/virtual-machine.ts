import {
  type CapabilityContext,
  type CapabilityResult,
  fail,
  succeed,
  unsupportedAction,
} from '#main/lib/capabilities/capability.ts';
import { getInstallation } from '#main/lib/config/release.ts';
import {
  shellEnvironmentChoice,
  vmV2Gate,
} from '#main/lib/host-tools/shell/execution-environment.ts';
import { findVirtualMachine, type VirtualMachineControls } from '#main/lib/host-tools/vm/start.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';

export interface VmDeps {
  platform: string;
  getInstallType: () => string;
  find: () => VirtualMachineControls | undefined;
  environment: Pick<
    typeof shellEnvironmentChoice,
    | 'getShellExecutionEnvironment'
    | 'isExecutionEnvironmentManagedByPolicy'
    | 'setShellExecutionEnvironment'
  >;
  markVmV2UserOverridden: () => void;
}

const defaultDeps: VmDeps = {
  platform: process.platform,
  getInstallType: () => (getInstallation().isPackaged ? 'packaged' : 'development'),
  find: findVirtualMachine,
  environment: shellEnvironmentChoice,
  markVmV2UserOverridden: () => vmV2Gate.markVmV2UserOverridden(),
};

/** Lets agents see and switch off the virtual machine in which their commands may run. */
export function registerVmCapability(registry: CapabilityContext, deps = defaultDeps): void {
  registry.register({
    pattern: 'nuvikwork.settings.vm',
    kind: 'settings',
    supportedActions: ['query', 'disable'],
    title: 'devizovev-connector.settings.vm.title',
    description: 'devizovev-connector.settings.vm.desc',
    owner: 'settings-vm',
    domain: 'settings',
    visibility: { agentVisible: true },
    docs: {
      examples: [
        { action: 'query', description: '查询本地虚拟机状态' },
        { action: 'disable', description: '停用本地虚拟机' },
      ],
    },
    runtime: {
      handle({ action }) {
        if (action === 'query') return queryVmStatus(deps);
        return action === 'disable' ? disableVm(deps) : unsupportedAction(action);
      },
    },
  });
}

export async function queryVmStatus({
  platform,
  getInstallType,
  find,
  environment,
}: VmDeps): Promise<CapabilityResult> {
  try {
    const vm = find();
    const status = vm?.getLastVmStatus() ?? 'stopped';
    const check = vm?.getManifestCheckState();
    const info = vm?.getBuiltinVmInfo();
    return succeed(undefined, {
      enabled: environment.getShellExecutionEnvironment() === 'vm',
      status,
      ready: status === 'healthy',
      rirodReady: (await vm?.isVirtualHostReady()) ?? false,
      version: {
        local: check?.localVersion ?? null,
        remote: check?.remoteVersion ?? null,
        checkStatus: check?.status ?? 'idle',
      },
      network: isRecord(info) && typeof info.ipAddr === 'string' ? { ipAddr: info.ipAddr } : null,
      platform,
      installType: getInstallType(),
    });
  } catch (error) {
    return fail(`Failed to query VM status: ${errorMessage(error)}`);
  }
}

/** Stops the machine. Even if that fails, commands no longer run in it. */
export async function disableVm(deps: VmDeps): Promise<CapabilityResult> {
  const { find, environment, markVmV2UserOverridden } = deps;
  if (environment.isExecutionEnvironmentManagedByPolicy()) {
    return fail('Failed to disable VM: the organisation decides where commands run');
  }
  const switchToLocal = (): void => {
    if (environment.getShellExecutionEnvironment() === 'vm') {
      environment.setShellExecutionEnvironment('local', 'user');
    }
    markVmV2UserOverridden();
  };
  const vm = find();
  try {
    vm?.cancelVmDownloads();
    await vm?.stopVirtualHost();
    vm?.resetManifestCheckState();
    switchToLocal();
    return succeed('VM disabled and virtual host stopped');
  } catch (error) {
    switchToLocal();
    return fail(`Failed to disable VM: ${errorMessage(error)}`);
  }
}
