import * as z from 'zod';
import {
  type CapabilityRequest,
  type CapabilityResult,
  fail,
  succeed,
  unsupportedAction,
} from '#main/lib/capabilities/capability.ts';
import {
  type CloseWindowAction,
  closeWindowActions,
} from '#main/lib/desktop/activation/close-policy.ts';
import type { PagePreferenceUpdate } from '#shared/app-connectors/self-control.ts';
import { convertToolInput } from '#shared/mcp/tool-input.ts';
import type { AutoLaunch } from './auto-launch/auto-launch.ts';
import { type GetWindow, type PageValueRow, readPageValue } from './page-values.ts';
import { readChange, reportChange } from './setting-change.ts';

interface StoredSettings {
  autoLaunchEnabled: boolean;
  preventSleepEnabled: boolean;
  closeWindowAction: CloseWindowAction;
  desktopNotificationsEnabled: boolean;
}

export interface SystemSettingDeps {
  platform: string;
  getWindow: GetWindow;
  read: <Key extends keyof StoredSettings>(key: Key) => StoredSettings[Key];
  autoLaunch: Pick<AutoLaunch, 'isSupported' | 'setRegistered'>;
  saveAutoLaunch: (isEnabled: boolean) => void;
  /** Rejects, and stores nothing, if the computer cannot be kept awake. */
  setPreventSleep: (isEnabled: boolean) => Promise<void>;
  saveCloseWindowAction: (action: CloseWindowAction) => void;
  saveDesktopNotifications: (isEnabled: boolean) => void;
  updateInPage: (update: PagePreferenceUpdate) => boolean;
}

interface MainProcessRow {
  key: keyof StoredSettings;
  type: 'boolean' | 'string';
  description: string;
  options?: readonly string[];
  platforms?: readonly string[];
}

const mainProcessRows: readonly MainProcessRow[] = [
  {
    key: 'autoLaunchEnabled',
    type: 'boolean',
    description: 'Start at login',
    platforms: ['darwin', 'linux', 'win32'],
  },
  { key: 'preventSleepEnabled', type: 'boolean', description: 'Keep the computer awake' },
  {
    key: 'closeWindowAction',
    type: 'string',
    description: 'What closing the window does',
    options: closeWindowActions,
  },
  {
    key: 'desktopNotificationsEnabled',
    type: 'boolean',
    description: 'Notifications on the desktop',
  },
];

const soundRow: PageValueRow<boolean> = {
  key: 'soundNotificationsEnabled',
  storageKey: 'sound-notifications',
  schema: z.boolean(),
  default: false,
  type: 'boolean',
  description: 'Sounds',
};

const notInstalled =
  'The choice is stored, but has no effect yet: only an installed copy of the application starts at login.';

/** Returns what can be set on this operating system. */
export async function querySystemSettings(
  deps: Pick<SystemSettingDeps, 'platform' | 'getWindow' | 'read'>,
): Promise<CapabilityResult> {
  const { platform, getWindow, read } = deps;
  const settings: Record<string, object> = {};
  for (const { key, type, description, options } of listRows(platform)) {
    settings[key] = { value: read(key), type, description, ...(options && { options }) };
  }
  const { key, type, description } = soundRow;
  settings[key] = { value: await readPageValue(getWindow, soundRow), type, description };
  return succeed(undefined, { platform, settings });
}

export async function handleSystemSettings(
  { action, params }: CapabilityRequest,
  deps: SystemSettingDeps,
): Promise<CapabilityResult> {
  switch (action) {
    case 'query':
      return querySystemSettings(deps);
    case 'open':
      return succeed('System settings page opened');
    case 'update':
      return updateSystemSetting(params, deps);
    default:
      return unsupportedAction(action);
  }
}

/** Applies and stores a setting. Throws, and stores nothing, if the value is invalid or cannot be applied. */
export async function applyMainProcessSetting(
  key: string,
  value: unknown,
  deps: SystemSettingDeps,
): Promise<void> {
  switch (key) {
    case 'autoLaunchEnabled':
      await deps.autoLaunch.setRegistered(value === true);
      deps.saveAutoLaunch(value === true);
      return;
    case 'preventSleepEnabled':
      await deps.setPreventSleep(value === true);
      return;
    case 'closeWindowAction': {
      const action = closeWindowActions.find((known) => known === value);
      if (!action) {
        const valid = closeWindowActions.join(', ');
        throw new Error(`Invalid closeWindowAction: ${String(value)}. Valid values: ${valid}`);
      }
      deps.saveCloseWindowAction(action);
      return;
    }
    case 'desktopNotificationsEnabled':
      deps.saveDesktopNotifications(value === true);
      // The page shows the setting and would keep the old value.
      deps.updateInPage({ key, value: value === true });
      return;
    default:
      throw new Error(`Unhandled system setting: ${key}`);
  }
}

async function updateSystemSetting(
  params: Record<string, unknown> | undefined,
  deps: SystemSettingDeps,
): Promise<CapabilityResult> {
  const rows = listRows(deps.platform);
  const change = readChange(params, [...rows.map(({ key }) => key), soundRow.key]);
  if ('error' in change) return fail(change.error);
  const { key } = change;
  const row = rows.find((known) => known.key === key);
  const { type } = row ?? soundRow;
  const value = convertToolInput({ type }, change.value);
  if (type === 'boolean' && typeof value !== 'boolean') {
    return fail(`Invalid ${key}: ${JSON.stringify(value)}. Valid values: true, false`);
  }
  if (row) {
    const before = deps.read(row.key);
    await applyMainProcessSetting(key, value, deps);
    const result = reportChange(key, before, value);
    const isWithoutEffect = key === 'autoLaunchEnabled' && !deps.autoLaunch.isSupported;
    return isWithoutEffect ? { ...result, message: notInstalled } : result;
  }
  const before = await readPageValue(deps.getWindow, soundRow);
  if (deps.updateInPage({ key, value })) return reportChange(key, before, value);
  return fail(`"${key}" is not available while the application has no window.`);
}

function listRows(platform: string): MainProcessRow[] {
  return mainProcessRows.filter(({ platforms }) => platforms?.includes(platform) ?? true);
}
