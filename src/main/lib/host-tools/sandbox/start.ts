import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import {
  addGateFeature,
  setLocalGateOverrideSource,
} from '#main/lib/config/gates/gate-registry.ts';
import { getDeviceDataDir, getDevizovevDir } from '#main/lib/data/paths/path-manager.ts';
import { t } from '#main/lib/desktop/language.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { permissionModeService } from '#main/lib/permissions/permission-mode-service.ts';
import { registerPermissionSandbox } from '#main/lib/permissions/permission-sandbox.ts';
import { getSecurityPolicyService } from '#main/lib/permissions/permissions.ts';
import { orphanWatchdog } from '#main/lib/system/orphan-watchdog.ts';
import { type AsyncDispose, type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import type { BuiltinTool } from '../registry/builtin-tool-registry.ts';
import { registerSelfConfirmingTool } from '../registry/self-confirming-tools.ts';
import { deletesFiles } from '../shell/delete-commands.ts';
import {
  executionEnvironmentStore,
  installExecutionEnvironmentOwner,
} from '../shell/execution-environment-store.ts';
import { shellEnvironmentChoice } from '../shell/execution-environment.ts';
import { vzxService } from '../shell/sandbox-service.ts';
import { provideShellServices } from '../shell-output/shell-options.ts';
import { createRequestAccessTool } from './access/request-access-tool.ts';
import { sandboxConversations } from './conversations.ts';
import { registerSandboxAutoEnableFeatures } from './enablement/auto-enable-gates.ts';
import { getSandboxEnablement } from './enablement/enablement.ts';
import { createHostShellTool } from './host-shell/host-shell-tool.ts';
import { runOnHost } from './host-shell/managed-host-shell.ts';
import { getCommandJournal } from './repositories/command-journal.ts';
import { VzxLinuxBackend } from './linux/linux-backend.ts';
import { getLocalOverrides, getNetworkControl } from './network/network.ts';
import {
  isFileDeleteProtectionEnabled,
  isVzxStrictReadControlEnabled,
} from '#main/lib/security/security-settings.ts';
import { findHostShell, type SandboxBackend } from '../shell/sandbox-backend.ts';
import { findSandbox, getSandbox } from './sandbox.ts';
import { VzxUnsupportedBackend } from '../shell/unsupported-backend.ts';

const log = createCategoryLogger('Sandbox');

/** Registers this platform's sandbox with the shell, the permissions and the gateway. */
export async function startSandbox(): Promise<AsyncDispose> {
  const backend = await createBackend(process.platform);
  const getChosen = () => shellEnvironmentChoice.getShellExecutionEnvironment();
  // The choice is read first, so that a user without the sandbox never waits for its probe.
  const isEnabled = (): boolean =>
    getChosen() === 'vzx' &&
    shellEnvironmentChoice.getShellExecutionEnvironmentStatus().sandbox.available;
  const disposals = [
    vzxService.register(backend),
    registerPermissionSandbox({
      isRestrictedAccessAvailable: () => isEnabled() && isVzxStrictReadControlEnabled(),
      isAutoReviewSandboxEnabled: isEnabled,
      clearLinuxExecutionGrants: () =>
        findSandbox()?.vzxDirectoryAccessStore.clearLinuxExecutionGrants(),
      judgeAction: (turn, action, workspace) =>
        getSandbox().tools.judgeAction(turn, action, workspace),
      noteApproval: (...approval) => getSandbox().tools.noteApproval(...approval),
    }),
    installExecutionEnvironmentOwner((_chatId, subChatId) =>
      executionEnvironmentStore.capture(subChatId, getChosen),
    ),
    // A host program would otherwise end with the command that has put it in the background.
    provideShellServices({
      resolveBackgroundCommand: (subChatId, command) =>
        getSandbox().hostPrograms.resolveHostProgramBackgroundCommand(command, subChatId),
    }),
    setLocalGateOverrideSource((namespace, key) =>
      getLocalOverrides().readLocalMirtOverride(namespace, key),
    ),
    addGateFeature(getNetworkControl().registerVzxNetworkControlFeature),
  ];
  return async () => {
    await findSandbox()?.launcher.close();
    disposeAll(disposals);
  };
}

/** Offers agents the tools that ask for access beyond the sandbox, until disposed. */
export function startSandboxTools(): Dispose {
  const disposals = createTools().map(registerSelfConfirmingTool);
  return () => disposeAll(disposals);
}

/** Checks the host once the window is up, and follows the gate that switches the sandbox on. */
export function prepareSandboxHost(): Dispose {
  const enablement = getSandboxEnablement();
  let isCurrent = true;
  const report = (error: unknown): void =>
    log.warn('Failed to prepare the sandbox host', { error });
  const follow = (isOn: boolean): void => {
    if (isOn) enablement.enableAutomatically().catch(report);
  };
  if (shellEnvironmentChoice.getShellExecutionEnvironment() === 'vzx') {
    vzxService.backend.scheduleRuntimePreparation();
  }
  enablement.reconcileSandboxHostOnStartup(() => isCurrent).catch(report);
  getCommandJournal().finishEarlier().catch(report);
  const gate = registerSandboxAutoEnableFeatures().get(process.platform);
  const stopFollowing = gate?.onChange(follow);
  follow(gate?.get() === true);
  // Some organisations want the first command to start without a download.
  const provision = (): void => {
    if (AppProfile.policy.flagWhenReady('system.provisionWindowsGitBash')) {
      vzxService.backend.scheduleRuntimePreparation();
    }
  };
  if (process.platform === 'win32' && getAuthManagerV2().isAuthenticated()) provision();
  const stopProvisioning =
    process.platform === 'win32' && getAuthManagerV2().onIdentityCalibrated(provision);
  return () => {
    isCurrent = false;
    if (stopProvisioning) stopProvisioning();
    stopFollowing?.();
  };
}

/** Loads only the backend of this platform. */
async function createBackend(platform: NodeJS.Platform): Promise<SandboxBackend> {
  if (platform === 'win32') {
    return (await import('./windows/create-backend.ts')).createWindowsBackend();
  }
  if (platform === 'darwin') {
    const { VzxMacosBackend } = await import('./macos/macos-backend.ts');
    const getDirectories = () => ({ data: getDevizovevDir(), device: getDeviceDataDir() });
    return new VzxMacosBackend({ getDirectories });
  }
  return platform === 'linux' ? new VzxLinuxBackend() : new VzxUnsupportedBackend(platform);
}

function createTools(): BuiltinTool[] {
  const { platform } = process;
  const { vzxAccessBroker, vzxDirectoryAccessStore, network, hostShellGrants, getPolicy } =
    getSandbox();
  const getModeState = () => permissionModeService.getState();
  const policy = getSecurityPolicyService();
  return [
    createRequestAccessTool({
      broker: vzxAccessBroker,
      store: vzxDirectoryAccessStore,
      getPolicy,
      getModeState: (subChatId) => ({ mode: sandboxConversations.getMode(subChatId) }),
    }),
    createHostShellTool({
      // Linux cannot hold a command on the host to the domain policy.
      isOffered: (subChatId = '') =>
        AppProfile.policy.flagWhenReady('agent.vzxHostShellEscalation') &&
        !(platform === 'linux' && network.isManaged(subChatId)),
      isForOthers: (subChatId) => sandboxConversations.isForOthers(subChatId),
      judge: (command) => policy.judge(getModeState().mode, command),
      isBlockedDeletion: (command) => isFileDeleteProtectionEnabled() && deletesFiles(command),
      run: async (request, call) =>
        runOnHost({ ...request, watchdog: orphanWatchdog }, call, {
          platform,
          network,
          shell: await findHostShell(vzxService.backend, request),
          ...(platform === 'win32' && (await import('./windows/network-shell.ts'))),
        }),
      isChanging: (folder) => getSandbox().launcher.canChange(folder),
      grants: hostShellGrants,
      shellKind: platform === 'win32' ? 'git-bash' : 'posix',
      ask: sandboxConversations.ask,
      t,
    }),
  ];
}
