import { addCapabilityFamilies } from '#main/lib/capabilities/capability-families.ts';
import type { CapabilityContext } from '#main/lib/capabilities/capability.ts';
import { CapabilityRegistry } from '#main/lib/capabilities/registry.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import {
  closeWindowActionSetting,
  saveCloseWindowAction,
} from '#main/lib/desktop/activation/close-policy.ts';
import { deepLinks } from '#main/lib/desktop/deep-links/deep-links.ts';
import { getLanguage, setApplicationLanguage, t } from '#main/lib/desktop/language.ts';
import {
  preventSleepSetting,
  setPreventSleepEnabled,
} from '#main/lib/desktop/sleep/prevent-sleep.ts';
import { desktopNotificationsEnabledSetting } from '#main/lib/desktop-presence/notifications/notification-setting.ts';
import { resolveSystemView } from '#main/lib/remote-config/app-modes/window-layout.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { systemViews } from '#shared/profile/navigation.ts';
import type { RunningServer } from './connector.ts';
import { registerMacPermissionCapability } from './mac-permissions/mac-permission-capability.ts';
import { CapabilityDeeplinks, type SystemViewOverride } from './navigation/deep-links.ts';
import { CapabilityNavigator } from './navigation/navigator.ts';
import type { MainWindowPage } from './main-window-page.ts';
import { registerAllResourceCapabilities } from './resource-capabilities.ts';
import { DevizOvevConnectorServer } from './server.ts';
import { autoLaunchSetting } from './settings/auto-launch/auto-launch-setting.ts';
import { getAutoLaunch } from './settings/auto-launch/own-auto-launch.ts';
import { registerSettingsCapabilities } from './settings/settings-capabilities.ts';
import type { SystemSettingDeps } from './settings/system-settings.ts';
import { registerVmCapability } from './settings/virtual-machine.ts';
import { registerVoiceInputCapability } from './settings/voice-input.ts';
import { readThemeBrightnessFromRenderer } from './theme.ts';

/** Creates the server with all its capabilities. */
export async function createServer(
  page: MainWindowPage,
  log: CategoryLogger,
): Promise<RunningServer> {
  const { getWindow, updatePreference: updateInPage } = page;
  const registry = new CapabilityRegistry();
  const context: CapabilityContext = {
    register: (descriptor) => registry.register(descriptor),
  };
  registerAllResourceCapabilities(context, registry, t);
  registerSettingsCapabilities(context, {
    registry,
    t,
    preferences: { getWindow, getLanguage, setLanguage: setApplicationLanguage, updateInPage },
    system: createSystemSettings(page),
  });
  registerVmCapability(context);
  registerVoiceInputCapability(context);
  registerMacPermissionCapability(context, log);
  const stopAdding = await addCapabilityFamilies(context, log);

  const deeplinks = new CapabilityDeeplinks({
    scheme: deepLinks.scheme,
    resolveSystemViewOverride: (_key, mainView) => resolveSystemViewOverride(mainView),
  });
  const server = new DevizOvevConnectorServer({
    registry,
    deeplinks,
    navigator: new CapabilityNavigator({ deeplinks, send: page.navigate, log }),
    getWindow,
    readThemeBrightness: () =>
      readThemeBrightnessFromRenderer({ getWindow, platform: process.platform, runProgram }),
    getLanguage,
    log,
  });
  return { server, close: stopAdding };
}

/** Returns what the organisation shows in place of the view, if anything. */
function resolveSystemViewOverride(mainView: string): SystemViewOverride | undefined {
  const view = systemViews.find((known) => known === mainView);
  const target = view && resolveSystemView(view);
  if (!target || target.kind === 'native') return undefined;
  return target.kind === 'embedded-app'
    ? { type: 'embedded-app', embeddedAppId: target.embeddedAppId }
    : { type: 'unavailable' };
}

function createSystemSettings(page: MainWindowPage): SystemSettingDeps {
  const settings = {
    autoLaunchEnabled: autoLaunchSetting,
    preventSleepEnabled: preventSleepSetting,
    closeWindowAction: closeWindowActionSetting,
    desktopNotificationsEnabled: desktopNotificationsEnabledSetting,
  };
  const read: SystemSettingDeps['read'] = (key) => getSetting(settings[key] as never);
  return {
    platform: process.platform,
    getWindow: page.getWindow,
    read,
    autoLaunch: getAutoLaunch(),
    saveAutoLaunch: (isEnabled) => setSetting(autoLaunchSetting, isEnabled),
    setPreventSleep: setPreventSleepEnabled,
    saveCloseWindowAction,
    saveDesktopNotifications: (isEnabled) =>
      setSetting(desktopNotificationsEnabledSetting, isEnabled),
    updateInPage: page.updatePreference,
  };
}
