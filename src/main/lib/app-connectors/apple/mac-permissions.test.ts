import { expect, it, vi } from 'vitest';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { AuthorizationGuide } from '../self-control/mac-permissions/authorization-guide.ts';
import { resolveFullDiskAccessDragSource } from '../self-control/mac-permissions/drag-source.ts';
import {
  executePermissionAction,
  queryPermissions,
} from '../self-control/mac-permissions/mac-permission-capability.ts';
import { MacPermissions } from './mac-permissions.ts';

/** Stands in for macOS, which grants what the script asks for by name. */
function createMac({
  platform = 'darwin',
  grants = [] as string[],
  refusesFirstAddress = false,
} = {}) {
  const scripts: string[] = [];
  const runProgram: RunProgram = async (_file, args) => {
    const script = args.at(-1)!;
    scripts.push(script);
    const isGranted = grants.some((grant) => script.includes(grant));
    const isAutomation = script.includes('System Events');
    const exitCode = isAutomation && !isGranted ? 1 : 0;
    return { exitCode, stdout: `${isGranted}\n`, stderr: '', timedOut: false, truncated: false };
  };
  const home = temporaryDirectory();
  const checkNotification = async () => false;
  const permissions = new MacPermissions({ platform, home, runProgram, checkNotification, log });
  const opened: string[] = [];
  const panels: { isVisible: boolean; close: () => void }[] = [];
  const granted: string[] = [];
  const guide = new AuthorizationGuide({
    permissions,
    async openAddress(address) {
      opened.push(address);
      if (refusesFirstAddress && opened.length === 1) throw new Error('No such page');
    },
    async showPanel() {
      const panel = { isVisible: true, close: () => void (panel.isVisible = false) };
      panels.push(panel);
      return panel;
    },
    trackGranted: (type) => granted.push(type),
    checkIntervalMs: 1,
    log,
  });
  const deps = { platform, permissions, guide, log };
  return { deps, permissions, guide, scripts, grants, opened, panels, granted };
}

it('reports what macOS has granted', async () => {
  const { deps } = createMac({ grants: ['CGPreflightScreenCaptureAccess', 'System Events'] });
  expect(await queryPermissions(deps)).toMatchObject({
    success: true,
    data: {
      supported: true,
      permissions: {
        fullDiskAccess: false,
        screenCapture: true,
        accessibility: false,
        automation: true,
        notification: false,
        location: false,
        microphone: false,
      },
    },
  });
});

it.each([
  [{ operation: 'requestAccess' }, 'Missing required params'],
  [{ operation: 'requestAccess', type: 'Automation' }, 'Invalid permission type: "Automation"'],
  [{ operation: 'grant', type: 'automation' }, 'Invalid operation: "grant"'],
])('refuses %o', async (params, error) => {
  const { deps, scripts, opened } = createMac();
  expect((await executePermissionAction(params, deps)).error).toContain(error);
  expect([...scripts, ...opened]).toEqual([]);
});

it('has nothing to do on other systems', async () => {
  const { deps, guide } = createMac({ platform: 'win32' });
  expect(await queryPermissions(deps)).toMatchObject({ success: true, data: { supported: false } });
  const request = { operation: 'requestAccess', type: 'microphone' };
  expect((await executePermissionAction(request, deps)).error).toContain('only available on macOS');
  expect(await guide.openMacPermissionAuthorizationGuide('microphone')).toBe(false);
});

it('asks for the screen only if it is not allowed yet', async () => {
  const { permissions, scripts, grants } = createMac();
  expect(await permissions.requestScreenCapturePermission()).toEqual({
    granted: false,
    requested: true,
  });
  grants.push('CGPreflightScreenCaptureAccess');
  const count = scripts.length;
  expect(await permissions.requestScreenCapturePermission()).toEqual({
    granted: true,
    requested: false,
  });
  expect(scripts.slice(count).join()).not.toContain('CGRequest');
});

it('shows the guide once, and closes it when the permission is granted', async () => {
  const { deps, opened, panels, grants, granted } = createMac({ refusesFirstAddress: true });
  const request = { operation: 'openSystemSettings', type: 'accessibility' };
  expect((await executePermissionAction(request, deps)).success).toBe(true);
  expect(opened).toHaveLength(2);
  expect(panels).toMatchObject([{ isVisible: true }]);
  grants.push('AXIsProcessTrusted');
  await vi.waitFor(() => expect(panels).toMatchObject([{ isVisible: false }]));
  expect(granted).toEqual(['accessibility']);
});

it('does not send the user to the settings for what is allowed already', async () => {
  const { deps, opened } = createMac({ grants: ['CGPreflightScreenCaptureAccess'] });
  const request = { operation: 'requestAccess', type: 'screenCapture' };
  expect(await executePermissionAction(request, deps)).toMatchObject({
    message: 'macOS allows screenCapture already.',
  });
  expect(opened).toEqual([]);
});

it('opens nothing once the request is cancelled', async () => {
  const { guide, opened, panels } = createMac({ refusesFirstAddress: true });
  const assertWanted = () => {
    if (opened.length > 0) throw new Error('Cancelled');
  };
  const opening = guide.openMacPermissionAuthorizationGuide('location', assertWanted);
  await expect(opening).rejects.toThrow('Cancelled');
  expect([opened.length, panels.length]).toEqual([1, 0]);
});

it.each([
  [{ isMac: false }, { reason: 'unsupported' }],
  [{ isPackaged: false }, { reason: 'not_packaged' }],
  [{ executablePath: '/usr/bin/node' }, { reason: 'app_not_found' }],
  [{ pathExists: () => false }, { reason: 'app_not_found' }],
  [{}, { source: { appPath: '/Applications/App.app' } }],
])('finds what the user drags into the settings: %o', (change, found) => {
  const installation = {
    isMac: true,
    isPackaged: true,
    executablePath: '/Applications/App.app/Contents/MacOS/App',
    pathExists: () => true,
  };
  expect(resolveFullDiskAccessDragSource({ ...installation, ...change })).toMatchObject(found);
});
