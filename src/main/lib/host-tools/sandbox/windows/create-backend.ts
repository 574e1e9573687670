import { homedir, machine } from 'node:os';
import path from 'node:path';
import { getDevizovevDir } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { isFileDeleteProtectionEnabled } from '#main/lib/security/security-settings.ts';
import {
  findSystemGitBashPath,
  registerManagedGitBash,
} from '#main/lib/system/platform/git-bash.ts';
import { waitUntimed } from '#platform/agent-sdk/tools/shell-command.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { downloadManager } from '../../runtimes/downloads/download-manager.ts';
import { ManagedGitBash } from '../../runtimes/git-bash/managed-git-bash.ts';
import { getHostRuntimes } from '../../runtimes/host-runtimes.ts';
import { getLegacyRuntimeSdkRoot } from '../../runtimes/legacy-runtime.ts';
import { shellEnvironmentChoice } from '../../shell/execution-environment.ts';
import { isTrustedWindowsHostProgramTarget, matchHostPrograms } from '../host-programs/matching.ts';
import { sandboxConversations } from '../conversations.ts';
import { hostProgramSettings } from '../host-programs/preferences.ts';
import { getBundledVzxWindowsResourcePath } from '../sandbox-resources.ts';
import { getSandbox } from '../sandbox.ts';
import { vzxNewHookGate } from './new-hook-gate.ts';
import { VzxWindowsBackend } from './windows-backend.ts';

export function createWindowsBackend(): VzxWindowsBackend {
  const { platform, env } = process;
  const shared = {
    platform,
    home: homedir(),
    getAgentHome: getDevizovevDir,
    log: createCategoryLogger('Sandbox'),
  };
  const findResource = (name: string): string =>
    getBundledVzxWindowsResourcePath(
      name,
      name === 'vzx-cli-launcher.exe' ? env.DEVIZOVEV_VZX_CLI_LAUNCHER_PATH : undefined,
    );
  const gitBash = new ManagedGitBash({
    ...shared,
    getLegacyRoot: getLegacyRuntimeSdkRoot,
    findSystemGitBashPath,
    resourceDirectory: path.dirname(findResource('git-bash.json')),
    downloads: downloadManager,
  });
  registerManagedGitBash(() => gitBash.findVzxGitBashPathSync());
  return new VzxWindowsBackend({
    ...shared,
    env,
    arch: /^(?:arm64|aarch64)$/i.test(machine()) ? 'arm64' : process.arch,
    findResource,
    isHostProgram,
    prepareBash: async () => gitBash.findVzxGitBashPathSync() ?? gitBash.prepareManagedGitBash(),
    readSettings: () => ({
      runtimePaths: getHostRuntimes().getPreparedHostRuntimePaths(),
      usesNewHook: vzxNewHookGate.get(),
      protectsDeletion: isFileDeleteProtectionEnabled(),
    }),
    getSettingsGeneration: () => shellEnvironmentChoice.getShellSettingsGeneration(),
    requestAccess: (request, execution) =>
      waitUntimed(execution, () => {
        const { subChatId, policy, agentCommand: command, signal } = execution;
        return getSandbox().vzxAccessBroker.requestAccess({
          subChatId,
          request,
          command,
          policy,
          signal,
          permissionModeState: { mode: sandboxConversations.getMode(subChatId) },
        });
      }),
  });
}

function isHostProgram(file: string): boolean {
  const { enabled, entries } = hostProgramSettings.snapshot();
  if (!enabled || !AppProfile.policy.flagWhenReady('agent.vzxHostProgramRouting')) return false;
  return isTrustedWindowsHostProgramTarget(file, matchHostPrograms(entries, 'win32', file));
}
