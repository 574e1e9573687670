import { describe, expect, test } from 'vitest';
import { runtimeOverrideSchema, runtimeSchema } from './runtime-schema.ts';

const certificate = '-----BEGIN CERTIFICATE-----\nMII\n-----END CERTIFICATE-----';

/** Returns the path of each validation issue, with its message if it is a custom one. */
function faults(document: object): string[] {
  const result = runtimeSchema.safeParse(document);
  return (result.error?.issues ?? []).map(({ path, code, message }) =>
    code === 'custom' || /[\u4e00-\u9fff]/.test(message)
      ? `${path.join('.')}: ${message}`
      : path.join('.'),
  );
}

test('unknown keys are an error in a package and are dropped from an override', () => {
  const newer = {
    holograms: { enabled: true },
    sidebar: {
      order: ['tasks'],
      glow: 1,
      visibility: { tasks: { visible: false, colour: 'red' } },
    },
    connectors: { policy: { blockedSources: ['market', 'moon'] } },
    nkapps: { enabled: false, policy: { signingKeySource: 'fixed' } },
    imChannels: { policy: { allowed: [], unhiddenChannels: ['fax'] } },
    models: { policy: { localInference: { modelId: 'a', runtimeUpdateManifestUrl: 'https://b' } } },
  };
  expect(runtimeOverrideSchema.parse(newer)).toEqual({
    sidebar: { order: ['tasks'], visibility: { tasks: { visible: false } } },
    connectors: { policy: { blockedSources: ['market'] } },
    nkapps: { enabled: false },
    imChannels: { policy: { allowed: [] } },
    models: { policy: { localInference: { modelId: 'a' } } },
  });
  expect(faults(newer)).toEqual(['sidebar', 'connectors.policy.blockedSources.1', '']);
});

test.each([
  { auth: { browserSessionBindings: [] } },
  { auth: { browserLoginDeployments: {} } },
  { auth: { localIdentityAuthorities: null } },
  { localIdentityRelease: null },
  { sharedMigrationDirectories: [] },
  { usage: { policy: { mode: 'sideways' } } },
  { agent: { policy: { mediaGenerationGateway: 'maas-v2' } } },
  { agent: { policy: { securityPolicy: { modes: { requestApproval: { enabled: false } } } } } },
])('a server may not send %j', (override) => {
  expect(runtimeOverrideSchema.safeParse(override).success).toBe(false);
});

describe('what a runtime section may hold', () => {
  const node = { id: 'a', name: 'A', icon: 'i', kind: 'item' };
  const navigation = (...items: object[]) => ({ sidebar: { navigation: { items } } });
  const app = (web: object, route = 'sales') => ({ route, web });
  const online = { kind: 'online', url: 'http://intranet.example' };
  const card = { enabled: true, mode: 'custom' };
  const media = (...models: object[]) => ({ mediaGeneration: { policy: { image: { models } } } });
  const size = { multipleOf: 64, maxDimension: 100, maxAspectRatio: 1, maxPixels: 9999 };
  const device = (value: object) => ({
    models: { policy: { localInference: { deviceAccess: { allow: [{ device: value }] } } } },
  });
  const detection = (value: object) => ({
    agent: { policy: { globalProtection: { sensitiveDataDetection: value } } },
  });
  const hook = (matcher: string, url = 'https://hooks.example/a') => ({
    agent: { hooks: { Stop: [{ matcher, hooks: [{ type: 'http', url }] }] } },
  });
  const mode = {
    revision: '1',
    promptStrategy: 'short',
    coreTools: ['Bash'],
    skillCatalog: 'full',
    mcpCatalog: 'full',
    discovery: { maxCandidates: 10, pageSize: 10, resultTargetTokens: 1 },
    results: { targetTokens: 1 },
  };
  const preset = { marketIds: ['1'], displayName: { default: 'x', zhHans: 'x', zhHant: 'x' } };
  const image = 'mediaGeneration.policy.image.models';
  const found = 'agent.policy.globalProtection.sensitiveDataDetection';

  test.each<[object, ...string[]]>([
    [navigation({ ...node, openMode: 'embedded', webPlugin: app(online) })],
    [
      navigation({ ...node, url: 'https://a.example' }),
      'sidebar.navigation.items.0.openMode: 导航入口的 url 与 openMode 必须同时提供',
    ],
    [
      navigation({ ...node, url: 'ftp://a.example', openMode: 'external' }),
      'sidebar.navigation.items.0.url: 导航 URL 仅支持 HTTP 或 HTTPS',
    ],
    [
      navigation({ ...node, embeddedApp: app(online, 'a_b') }),
      'sidebar.navigation.items.0.embeddedApp.route: 路由标识只允许小写字母、数字与连字符',
    ],
    [{ feedback: { consultation: { ...card, mode: 'official' } } }],
    [
      { feedback: { consultation: { ...card, url: '' } } },
      'feedback.consultation.url: 启用自定义咨询时必须提供 URL',
    ],
    [
      { userMenu: { items: [{ id: 'custom-menu-1', visible: true, name: 'x' }] } },
      'userMenu.items.0: 自定义菜单必须提供名称和 URL',
    ],
    [
      media({ id: 'a', aliases: ['b'] }, { id: 'B', aliases: ['AUTO'] }),
      `${image}.1.id: 模型 id / alias 与 models[0] 重复`,
      `${image}.1.aliases.0: auto 是保留的模型选择值，不能作为模型 id 或 alias`,
    ],
    [
      media({ id: 'a', duration: { min: 10, max: 5 } }),
      `${image}.0.duration.min: duration.min 不能大于 duration.max`,
    ],
    [media({ id: 'a', customSize: { ...size, minPixels: 4096 } })],
    [
      media({ id: 'a', customSize: { ...size, minPixels: 4097 } }),
      `${image}.0.customSize.minPixels: customSize 的倍数、边长与像素区间无法形成有效尺寸`,
    ],
    [device({ gpuFamily: 'nvidia-rtx-spark' })],
    [
      device({}),
      'models.policy.localInference.deviceAccess.allow.0.device: A device identifier is required',
      'models.policy.localInference.deviceAccess.allow.0.device: Architecture is required for non-GPU rules',
    ],
    [
      device({ architecture: 'x64', model: 'a\tb' }),
      'models.policy.localInference.deviceAccess.allow.0.device.model: Invalid input',
    ],
    [detection({ enabled: false, rules: [] })],
    [
      detection({ rules: [] }),
      `${found}.rules: sensitive data rules cannot be empty when detection is enabled`,
    ],
    [
      detection({ rules: [{ name: 'a' }, { name: 'a' }] }),
      `${found}.rules.1.name: duplicate sensitive data rule name: a`,
    ],
    [{ agent: { modelGateway: { caCertPem: certificate } } }],
    [
      { agent: { modelGateway: { caCertPem: certificate.slice(0, -5) } } },
      'agent.modelGateway.caCertPem: caCertPem 必须包含至少一个 PEM 证书块',
    ],
    [hook(' * ')],
    [hook('('), 'agent.hooks.Stop.0.matcher: Hook matcher 必须为空、星号或有效的正则表达式'],
    [hook('*', 'http://hooks.example'), 'agent.hooks.Stop.0.hooks.0.url: Invalid input'],
    [
      { agent: { policy: { executionModes: { definitions: { standard: mode } } } } },
      'agent.policy.executionModes.definitions: standard 是保留的模式 ID',
    ],
    [
      {
        connectors: {
          policy: {
            presetServers: [
              { ...preset, serverName: 'a', platforms: ['linux'] },
              { ...preset, serverName: 'a', platforms: ['linux'] },
            ],
          },
        },
      },
      'connectors.policy.presetServers.1.serverName: 预置连接器运行名必须唯一',
    ],
    [
      { connectors: { sources: { kpwMcpOrigin: 'https://a.example/' } } },
      'connectors.sources.kpwMcpOrigin: 网关环境必须使用精确 HTTPS origin',
    ],
    [{ imChannels: { sources: { tambloGlobalStreamGatewayUrl: 'https://a.example/stream' } } }],
    [
      { imChannels: { sources: { tambloGlobalStreamGatewayUrl: 'https://a.example/?a=1' } } },
      'imChannels.sources.tambloGlobalStreamGatewayUrl: 坦博 Stream 网关必须使用 HTTPS',
    ],
    [{ brandDna: { memory: { promptsJsonUrl: '', devPromptsJsonUrl: 'https://a.example/b?c' } } }],
    [
      { brandDna: { memory: { promptsJsonUrl: 'https://a.example/b#c' } } },
      'brandDna.memory.promptsJsonUrl: 品牌记忆 MT 地址须为空或不含凭据、片段的 HTTPS URL',
    ],
    [
      {
        network: { policy: { probeTargets: [{ kind: 'runtime', url: 'https://a:b@c.example' }] } },
      },
      'network.policy.probeTargets.0.url: 检测 URL 必须使用 HTTP(S)，且不能包含凭据、查询参数或片段',
    ],
    [
      {
        desktopPromotion: {
          policy: {
            test: {
              enabled: true,
              campaignId: ' summer ',
              organizationOverrides: [
                { organizationId: 'a', action: 'allow' },
                { organizationId: 'a', action: 'block' },
              ],
            },
          },
        },
      },
      'desktopPromotion.policy.test.organizationOverrides: 组织 ID 不能重复',
    ],
    [{ sidebar: { systemViewOverrides: { skills: null, plugins: ['a'], connectors: 'b' } } }],
    [
      { homepage: { policy: { recommendedPromptsBatchSize: 21 } } },
      'homepage.policy.recommendedPromptsBatchSize',
    ],
  ])('%j', (document, ...expected) => {
    expect(faults(document)).toEqual(expected);
  });

  test('older and looser spellings are read as the current one', () => {
    const runtime = runtimeSchema.parse({
      ...navigation({ ...node, openMode: 'embedded', webPlugin: app(online) }),
      feedback: { consultation: { ...card, mode: 'official' } },
    });
    expect(runtime.sidebar?.navigation?.items[0]).toMatchObject({ embeddedApp: app(online) });
    expect(runtime.feedback?.consultation?.mode).toBe('default');
  });
});
