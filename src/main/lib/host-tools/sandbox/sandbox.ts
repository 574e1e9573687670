import { existsSync, realpathSync } from 'node:fs';
import { t } from '#main/lib/desktop/language.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { executionEnvironmentStore as environments } from '../shell/execution-environment-store.ts';
import { VzxAccessBroker } from './access/access-broker.ts';
import { VzxDirectoryAccessStore } from './access/directory-access-store.ts';
import type { AccessGrant } from './access/grant-store.ts';
import { buildSandboxPolicy } from './build-policy.ts';
import { sandboxConversations } from './conversations.ts';
import { hostProgramSettings } from './host-programs/preferences.ts';
import { HostProgramRouting } from './host-programs/routing.ts';
import { HostShellGrants } from './host-shell/host-shell-tool.ts';
import { getSandboxNetwork } from './network/network.ts';
import { isVzxStrictReadControlEnabled } from '#main/lib/security/security-settings.ts';
import { getCommandJournal } from './repositories/command-journal.ts';
import { SandboxLauncher } from './sandbox-launcher.ts';
import type { SandboxPolicy } from '../shell/sandbox-policy.ts';
import { ToolConfinement } from './tool-confinement.ts';

let sandbox: ReturnType<typeof createSandbox> | undefined;

/** Returns the services that the sandboxes of all platforms share. */
export function getSandbox(): ReturnType<typeof createSandbox> {
  sandbox ??= createSandbox();
  return sandbox;
}

/** Returns the services if somebody has used them. */
export function findSandbox(): ReturnType<typeof createSandbox> | undefined {
  return sandbox;
}

/** Drops what was approved for the rest of a conversation or for its next command. */
export function clearSandboxApprovals(subChatId: string): void {
  sandbox?.vzxDirectoryAccessStore.clearSession(subChatId);
  sandbox?.vzxAccessBroker.clearSessionApprovals(subChatId);
  sandbox?.network.clearSession(subChatId);
}

/** Drops the approvals of a conversation and withdraws its open questions about files. */
export function clearSandboxSession(subChatId: string): void {
  clearSandboxApprovals(subChatId);
  sandboxConversations.clear(subChatId);
  environments.clear(subChatId);
}

function createSandbox() {
  const { platform } = process;
  const network = getSandboxNetwork();
  const hostShellGrants = new HostShellGrants();
  const broker = new VzxAccessBroker({
    ask: sandboxConversations.ask,
    clearHostShellGrants: hostShellGrants.clearVzxHostShellGrants,
    t,
    log: createCategoryLogger('Sandbox'),
  });
  const store = new VzxDirectoryAccessStore({ broker, environments });
  const hostPrograms = new HostProgramRouting({
    platform,
    environments,
    isAllowedByPolicy: () => AppProfile.policy.flagWhenReady('agent.vzxHostProgramRouting'),
    settings: hostProgramSettings,
  });
  const getPolicy = (subChatId: string, workspace: string): SandboxPolicy =>
    buildPolicy(subChatId, workspace, broker.listSessionGrants(subChatId));
  return {
    vzxAccessBroker: broker,
    vzxDirectoryAccessStore: store,
    network,
    hostShellGrants,
    hostPrograms,
    getPolicy,
    launcher: new SandboxLauncher({
      platform,
      buildPolicy,
      broker,
      store,
      network,
      hostPrograms,
      journal: getCommandJournal(),
    }),
    tools: new ToolConfinement({ getPolicy, broker, store, network, t }),
  };
}

function buildPolicy(subChatId: string, workspace: string, grants: AccessGrant[]): SandboxPolicy {
  return buildSandboxPolicy({
    ...sandboxConversations.readFolders(subChatId, workspace),
    platform: process.platform,
    strictReadControl:
      sandboxConversations.isForOthers(subChatId) ||
      (isVzxStrictReadControlEnabled() && !sandboxConversations.hasFullAccess(subChatId)),
    // An approved path that has since become a link would open the link's target.
    grants: grants.filter(({ path }) => !existsSync(path) || realpathSync.native(path) === path),
  });
}
