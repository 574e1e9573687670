import {
  type CapabilityContext,
  type CapabilityDescriptor,
  type CapabilityNavigation,
  type CapabilityRequest,
  type CapabilityResult,
  succeed,
  unsupportedAction,
} from '#main/lib/capabilities/capability.ts';
import type { CapabilityRegistry } from '#main/lib/capabilities/registry.ts';
import type { TextKey, Translator } from '#shared/locale/translate.ts';
import {
  getManifestEntry,
  getSettingsSections,
  type SettingsTabId,
} from '#shared/settings-tab-manifest.ts';
import { buildDescriptorFromManifest } from '../manifest-descriptor.ts';
import { handleApprovalMode } from './approval-mode.ts';
import { changesLanguage, handlePreferences, type PreferenceDeps } from './preferences.ts';
import { queryExperimentalFeatures, queryKeyboardSettings, queryProfile } from './simple-pages.ts';
import { handleSystemSettings, type SystemSettingDeps } from './system-settings.ts';

interface Deps {
  registry: Pick<CapabilityRegistry, 'find'>;
  preferences: PreferenceDeps;
  system: SystemSettingDeps;
  t: Translator;
}

type Handle = CapabilityDescriptor['runtime']['handle'];

/** Registers the overview of the settings and the pages that agents can read, change or open. */
export function registerSettingsCapabilities(context: CapabilityContext, deps: Deps): void {
  const { registry, preferences, system, t } = deps;
  context.register(describeOverview(registry, t));
  context.register(describeSystemSettings(system));
  const pages: [tabId: SettingsTabId, owner: string, handle: Handle, examples: string[]][] = [
    [
      'preferences',
      'settings-preferences',
      (request) => handlePreferences(request, preferences),
      ['查询界面语言、主题和字体', '打开通用设置页面', '切换到深色主题'],
    ],
    [
      'experimental',
      'settings-experimental',
      readPage('Experimental settings page opened', queryExperimentalFeatures),
      ['查看当前可配置的实验特性', '打开实验特性设置页面'],
    ],
    [
      'keyboard',
      'settings-keyboard',
      readPage('Keyboard settings page opened', () => queryKeyboardSettings(t)),
      ['查询所有快捷键定义和默认绑定', '打开快捷键设置页面'],
    ],
    [
      'profile',
      'settings-profile',
      readPage('Profile page opened', () => queryProfile()),
      ['查询用户账户信息和订阅等级', '打开个人资料页面'],
    ],
    ['models', 'settings-models', openPage('Models'), ['打开模型设置页面']],
    ['network', 'settings-network', openPage('Network'), ['打开网络设置页面']],
    [
      'permissions',
      'settings-permissions',
      (request) => handleApprovalMode(request),
      ['查询审批模式', '打开权限设置页面', '以后先询问我'],
    ],
    ['memory', 'settings-memory', openPage('Memory'), ['打开记忆设置页面']],
    ['security', 'settings-security', openPage('Security'), ['打开安全设置页面']],
    ['web-search', 'settings-web-search', openPage('Web search'), ['打开网页搜索设置页面']],
    ['about', 'settings-about', openPage('About'), ['打开关于页面']],
  ];
  for (const [tabId, owner, handle, examples] of pages) {
    const { supportedActions, title } = getManifestEntry(tabId)!;
    context.register(
      buildDescriptorFromManifest(tabId, {
        owner,
        domain: 'settings',
        navigation: toSettingsTab(tabId, title),
        visibility: {
          agentVisible: true,
          ...(tabId === 'experimental' && { experimental: true }),
        },
        docs: {
          examples: supportedActions.map((action, index) => ({
            action,
            description: examples[index]!,
          })),
        },
        // Every preference can be changed back in the settings, and the approval mode only becomes stricter.
        isUnasked: (params) => !changesLanguage(params),
        runtime: { handle },
      }),
    );
  }
}

export function toSettingsTab(settingsTab: SettingsTabId, title: TextKey): CapabilityNavigation {
  return {
    type: 'settings_tab',
    settingsTab,
    deeplink: `dovri-work://settings/${settingsTab}`,
    breadcrumb: [
      { type: 'i18n', key: 'devizovev-connector.settings.title' },
      { type: 'i18n', key: title },
    ],
  };
}

function describeOverview(registry: Deps['registry'], t: Translator): CapabilityDescriptor {
  // A page whose feature is missing has no capability either.
  const listSections = () =>
    getSettingsSections()
      .filter(({ key }) => registry.find(key))
      .map(({ id, key, title, description }) => ({
        id,
        key,
        title: t(title),
        description: t(description),
      }));
  return {
    pattern: 'nuvikwork.settings',
    kind: 'resource',
    supportedActions: ['query', 'open'],
    title: 'devizovev-connector.settings.title',
    description: 'devizovev-connector.settings.desc',
    owner: 'settings-overview',
    domain: 'settings',
    navigation: {
      type: 'settings_tab',
      settingsTab: 'preferences',
      deeplink: 'dovri-work://settings',
      breadcrumb: [{ type: 'i18n', key: 'devizovev-connector.settings.title' }],
    },
    visibility: { agentVisible: true },
    docs: {
      examples: [
        { action: 'query', description: '查询所有设置分类列表' },
        { action: 'open', description: '打开设置页面' },
      ],
    },
    runtime: {
      handle: ({ action }) =>
        action === 'query'
          ? succeed('All settings sections', { sections: listSections() })
          : succeed('Settings page opened'),
    },
  };
}

function describeSystemSettings(system: SystemSettingDeps): CapabilityDescriptor {
  return {
    pattern: 'nuvikwork.settings.system',
    kind: 'settings',
    supportedActions: ['query', 'open', 'update'],
    title: 'devizovev-connector.settings.system.title',
    description: 'devizovev-connector.settings.system.desc',
    owner: 'settings-system',
    domain: 'settings',
    navigation: toSettingsTab('preferences', 'devizovev-connector.settings.preferences.title'),
    visibility: { agentVisible: true },
    docs: {
      examples: [
        { action: 'query', description: '查询开机启动、防休眠和通知设置' },
        { action: 'open', description: '打开通用设置页面' },
        { action: 'update', description: '登录时自动启动' },
      ],
    },
    unaskedActions: ['update'],
    runtime: { handle: (request) => handleSystemSettings(request, system) },
  };
}

function readPage(openedMessage: string, query: () => CapabilityResult): Handle {
  return ({ action }: CapabilityRequest) => {
    if (action === 'query') return query();
    return action === 'open' ? succeed(openedMessage) : unsupportedAction(action);
  };
}

function openPage(name: string): Handle {
  return ({ action }) =>
    action === 'open' ? succeed(`${name} settings page opened`) : unsupportedAction(action);
}
