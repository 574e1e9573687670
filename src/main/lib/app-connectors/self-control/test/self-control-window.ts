import { vi } from 'vitest';
import type { CapabilityContext } from '#main/lib/capabilities/capability.ts';
import { CapabilityRegistry } from '#main/lib/capabilities/registry.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import type { PagePreferenceUpdate } from '#shared/app-connectors/self-control.ts';
import type { NavigationTarget } from '#shared/desktop-api.ts';
import { createTranslator } from '#shared/locale/translate.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { CapabilityDeeplinks } from '../navigation/deep-links.ts';
import { CapabilityNavigator } from '../navigation/navigator.ts';
import { registerRootCapabilities } from '../root-capability.ts';
import { DevizOvevConnectorServer } from '../server.ts';
import { registerSettingsCapabilities } from '../settings/settings-capabilities.ts';
import type { SystemSettingDeps } from '../settings/system-settings.ts';

export const t = createTranslator('en');

/** Assembles the server with the settings, in front of a window that keeps its preferences like the real page. */
export function createSelfControl() {
  const storage = new Map<string, string>();
  const opened: NavigationTarget[] = [];
  let language = 'en';
  const window = {
    isClosed: false,
    focus: async () => {},
    page: {
      async evaluate(script: string) {
        const [, key = ''] = /getItem\("(.*)"\)/.exec(script) ?? [];
        return storage.get(key) ?? null;
      },
    },
  } as unknown as ShellWindow & { isClosed: boolean };
  const getWindow = () => window;
  const updateInPage = ({ key, value }: PagePreferenceUpdate): boolean => {
    if (window.isClosed) return false;
    const names: Record<string, string> = { themeBrightness: 'theme', fontStyle: 'font-style' };
    storage.set(names[key] ?? key, JSON.stringify(value));
    return true;
  };
  const registry = new CapabilityRegistry();
  const context: CapabilityContext = registry;
  const system: SystemSettingDeps = {
    platform: 'linux',
    getWindow,
    read: (() => undefined) as unknown as SystemSettingDeps['read'],
    autoLaunch: { isSupported: true, setRegistered: vi.fn<(enabled: boolean) => Promise<void>>() },
    saveAutoLaunch: vi.fn<(isEnabled: boolean) => void>(),
    setPreventSleep: vi.fn<(isEnabled: boolean) => Promise<void>>(),
    saveCloseWindowAction: vi.fn<(action: string) => void>(),
    saveDesktopNotifications: vi.fn<(isEnabled: boolean) => void>(),
    updateInPage,
  };
  registerRootCapabilities(context, registry, t);
  registerSettingsCapabilities(context, {
    registry,
    t,
    system,
    preferences: {
      getWindow,
      getLanguage: () => language,
      setLanguage(value) {
        if (value !== 'zh') return false;
        language = value;
        return true;
      },
      updateInPage,
    },
  });
  const deeplinks = new CapabilityDeeplinks({ scheme: 'test' });
  const server = new DevizOvevConnectorServer({
    registry,
    deeplinks,
    navigator: new CapabilityNavigator({
      deeplinks,
      send: (_window, target) => opened.push(target),
      log,
    }),
    getWindow,
    readThemeBrightness: async () => 'light',
    getLanguage: () => language,
    log,
  });
  const caller = { sourceChatId: 'task', subChatId: 'conversation' };
  const controller = new AbortController();
  const read = (result: Awaited<ReturnType<typeof server.query>>) => {
    const [part] = result.content;
    const text = part?.type === 'text' ? part.text : '';
    return JSON.parse(text.replace(/^\[[\w.-]+\] /, '')) as Record<string, unknown> & {
      error?: { code: string; message: string };
      data: Record<string, never>;
    };
  };
  return {
    server,
    context,
    system,
    window,
    storage,
    opened,
    query: async (key?: string) => read(await server.query({ key }, caller, controller.signal)),
    act: async (key: string, action: string, params?: object) =>
      read(await server.act({ key, action, params }, caller, controller.signal)),
    actForView: (key: string, action: string, params?: object) =>
      server.act({ key, action, params }, caller, controller.signal),
  };
}
