import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import {
  type CapabilityContext,
  type CapabilityResult,
  fail,
  succeed,
  unsupportedAction,
} from '#main/lib/capabilities/capability.ts';
import { getInstallation } from '#main/lib/config/release.ts';
import { t } from '#main/lib/desktop/language.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { WORKBENCH_EVENTS } from '#shared/tracking-events/workbench.ts';
import { AuthorizationGuide } from './authorization-guide.ts';
import { createMacPermissions } from '../../apple/create-mac-permissions.ts';
import { resolveFullDiskAccessDragSource } from './drag-source.ts';
import {
  type MacPermissions,
  type MacPermissionType,
  macPermissionTypes,
} from '../../apple/mac-permissions.ts';
import { showNativePanel } from './native-panel.ts';

interface Deps {
  platform: string;
  permissions: Pick<MacPermissions, 'checkPermission' | 'requestAccess'>;
  guide: Pick<AuthorizationGuide, 'openMacPermissionAuthorizationGuide'>;
  log: CategoryLogger;
}

/** Lets agents see what macOS allows the application to do, and ask the user for more. */
export function registerMacPermissionCapability(
  registry: CapabilityContext,
  log: CategoryLogger,
  deps: Deps = createDeps(log),
): void {
  registry.register({
    pattern: 'nuvikwork.system_permissions',
    kind: 'resource',
    supportedActions: ['query', 'execute'],
    title: 'devizovev-connector.macPermissions.title',
    description: 'devizovev-connector.macPermissions.desc',
    owner: 'mac-permissions',
    domain: 'resources',
    visibility: { agentVisible: true },
    docs: {
      examples: [
        { action: 'query', description: '查询系统权限状态' },
        { action: 'execute', description: '请求屏幕录制权限' },
      ],
    },
    // macOS itself asks the user.
    unaskedActions: ['execute'],
    runtime: {
      handle({ action, params }) {
        if (action === 'query') return queryPermissions(deps);
        return action === 'execute'
          ? executePermissionAction(params, deps)
          : unsupportedAction(action);
      },
    },
  });
}

export async function queryPermissions({
  platform,
  permissions,
  log,
}: Deps): Promise<CapabilityResult> {
  if (platform !== 'darwin') {
    const message = 'System permissions are only applicable on macOS';
    return succeed(undefined, { platform, supported: false, message });
  }
  try {
    const granted = await Promise.all(
      macPermissionTypes.map(async (type) => [type, await permissions.checkPermission(type)]),
    );
    const data = { platform, supported: true, permissions: Object.fromEntries(granted) as object };
    return succeed(undefined, data);
  } catch (error) {
    const message = `Failed to query permissions: ${errorMessage(error)}`;
    log.warn(message);
    return fail(message);
  }
}

export async function executePermissionAction(
  params: Record<string, unknown> | undefined,
  { platform, permissions, guide }: Deps,
): Promise<CapabilityResult> {
  if (platform !== 'darwin') return fail('Permission operations are only available on macOS');
  const { operation, type: wanted } = params ?? {};
  if (typeof operation !== 'string' || typeof wanted !== 'string' || !operation || !wanted) {
    return fail(
      'Missing required params: "operation" (requestAccess | openSystemSettings) and "type" (permission type)',
    );
  }
  const type = macPermissionTypes.find((known) => known === wanted);
  if (!type) {
    const valid = macPermissionTypes.join(', ');
    return fail(`Invalid permission type: "${wanted}". Valid types: ${valid}`);
  }
  const openSettings = async (): Promise<CapabilityResult> => {
    await guide.openMacPermissionAuthorizationGuide(type);
    return succeed(`System Settings opened for ${type}. The user grants the permission there.`);
  };
  switch (operation) {
    case 'requestAccess':
      if (await permissions.checkPermission(type)) return succeed(`macOS allows ${type} already.`);
      if (!(await permissions.requestAccess(type))) return openSettings();
      return succeed(`macOS was asked for ${type}. Query the permissions for the user's answer.`);
    case 'openSystemSettings':
      return openSettings();
    default:
      return fail(
        `Invalid operation: "${operation}". Valid operations: requestAccess, openSystemSettings`,
      );
  }
}

function createDeps(log: CategoryLogger): Deps {
  const { platform, isPackaged, executable } = getInstallation();
  const permissions = createMacPermissions(platform, log);
  const source = resolveFullDiskAccessDragSource({
    isMac: permissions.isMac,
    isPackaged,
    executablePath: executable,
    pathExists: existsSync,
  });
  const guide = new AuthorizationGuide({
    permissions,
    async openAddress(address) {
      const child = spawn('open', [address], { detached: true, stdio: 'ignore' });
      await once(child, 'spawn');
      child.unref();
    },
    showPanel: () => showNativePanel({ source, t }),
    trackGranted: (type: MacPermissionType) =>
      trackingService.track({
        event_type: WORKBENCH_EVENTS.MAC_PERMISSION_GRANTED,
        permission_type: type,
      }),
    log,
  });
  return { platform, permissions, guide, log };
}
