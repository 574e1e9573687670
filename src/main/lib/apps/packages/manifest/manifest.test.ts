import { expect, it } from 'vitest';
import { describeAppAccess, findNewAccess } from '#shared/apps/access.ts';
import type { AppTrustLevel } from '#shared/apps/permissions.ts';
import { isRecord } from '#shared/json.ts';
import { APP_MANAGER_ID } from '../../constants.ts';
import { readSamplePackage } from '../../test/packages.ts';
import {
  normalizeHostBridgeProviders,
  normalizeSubscriptions,
  normalizeSurfaceSize,
} from './capabilities.ts';
import { normalizeManifestRelativePath } from './checks.ts';
import { classifyManifestFormat, normalizeManifest } from './manifest.ts';
import { normalizeNuvikWorkAppPresentation } from './views.ts';
import {
  normalizeNuvikWorkViewCsp,
  normalizeNuvikWorkViewSecurity,
  renderCsp,
} from './view-security.ts';

type Changes = Record<string, unknown>;

const sample = await readSamplePackage();
const packageFiles = new Set([
  ...Object.keys(sample),
  'resources/agent/skills/notes/SKILL.md',
  'page.html',
]);

/** Returns the sample's manifest with the values at the given key paths replaced. */
function changed(changes: Changes): Record<string, unknown> {
  const manifest = JSON.parse(String(sample['manifest.json'])) as Record<string, unknown>;
  for (const [keyPath, value] of Object.entries(changes)) {
    const keys = keyPath.split('.');
    let target = manifest;
    for (const key of keys.slice(0, -1)) {
      if (!isRecord(target[key]) && !Array.isArray(target[key])) target[key] = {};
      target = target[key] as Record<string, unknown>;
    }
    target[keys.at(-1)!] = value;
  }
  return manifest;
}

function normalize(changes: Changes, trustLevel: AppTrustLevel = 'public') {
  const manifest = changed(changes);
  const format = classifyManifestFormat(manifest);
  return normalizeManifest(manifest, format, { packageFiles, trustLevel }).manifest;
}

const csp = 'capabilities.views.0.security';
const surfaces = 'capabilities.surfaces';
const pixels = { width: 100, height: 100 };
const choice = { key: 'a', type: 'choice', label: 'A' };
const option = { value: 'x', label: 'X' };
const file = { type: 'file', extensions: ['csv'] };
const mainAgent = { id: 'main', version: '1.0.0', instructions: 'resources/agent/instructions.md' };
const subagent = { ...mainAgent, description: 'Helps' };

it.each<[Changes, field: string, message: string]>([
  [{ manifestVersion: 5 }, 'manifestVersion', '不支持的 NKAPP 清单版本'],
  [{ id: 'Com.Example' }, 'id', '应用 id 无效。'],
  [{ id: 'con.example' }, 'id', '应用 id 无效。'],
  [{ version: '1.0' }, 'version', '语义化版本'],
  [{ displayName: 'Name' }, 'displayName', 'displayName 必须是 en/zh 对象。'],
  [{ displayName: { en: 'A' } }, 'displayName', 'displayName 必须且只能包含 en 与 zh。'],
  [{ displayName: { en: 'A', zh: 'B', ja: 'C' } }, 'displayName', '必须且只能包含 en 与 zh。'],
  [{ displayName: { en: 'A', zh: 'B'.repeat(81) } }, 'displayName', 'displayName 无效。'],
  [{ icon: '../icon.svg' }, 'icon', 'Manifest 包含越过包根的路径。'],
  [{ icon: 'C:/icon.svg' }, 'icon', 'Manifest 包含不安全的相对路径。'],
  [{ icon: 'none.svg' }, 'icon', 'Manifest 声明的文件不存在。'],
  [{ 'runtime.main.scope': 'user' }, 'runtime.main', 'scope must be installation'],
  [{ 'runtime.service': 1 }, 'runtime.service', 'runtime.service 必须是对象。'],
  [
    { 'runtime.service.entry': 'dist/other.mjs' },
    'runtime.service.entry',
    'runtime.service.entry 必须是 dist/service.mjs。',
  ],
  [
    { 'runtime.service.retention': undefined },
    'runtime.service.retention',
    'runtime.service.retention 仅支持 idle 或 resident。',
  ],
  [{ permissions: ['a', 'a'] }, 'permissions', 'permissions must not contain duplicates'],
  [
    { permissions: ['packages.manage'] },
    'permissions',
    'Unsupported application permission: packages.manage',
  ],
  [{ permissions: ['toString'] }, 'permissions', 'Unsupported application permission: toString'],
  [{ permissions: [{ toString: 1 }] }, 'permissions', 'permission: {"toString":1}'],
  [{ 'capabilities.more': 1 }, 'capabilities.more', 'capabilities 包含不支持的字段：more。'],
  [
    { 'capabilities.views.0.resourceUri': 'ui://nkapp.com.nuvikwork.follow-ups/%2e./page.html' },
    'capabilities.views.0.resourceUri',
    '必须位于 ui 目录。',
  ],
  [
    { 'capabilities.views.0.resourceUri': 'ui://nkapp.com.other/index.html' },
    'capabilities.views.0.resourceUri',
    '必须是 ui://nkapp.com.nuvikwork.follow-ups/ 下的 HTML 文件。',
  ],
  [
    { [csp]: { csp: { wasmUnsafeEval: true } }, 'runtime.minVersion': '1.0.0-beta.4' },
    csp,
    'view.security.csp.wasmUnsafeEval requires runtime.minVersion >= 1.0.0-beta.5',
  ],
  [
    { [csp]: { csp: { connectDomains: ['https://a.example', 'https://127.0.0.1'] } } },
    csp,
    'view.security.csp.connectDomains.1 must be an https or wss origin',
  ],
  [
    { 'capabilities.views.0.torvane': 'anything' },
    'capabilities.views.0.torvane',
    '托尔万免登声明仅支持 first-party 或 private 的已声明 View。',
  ],
  [
    {
      [surfaces]: [
        { size: { initial: pixels, minimum: { width: 0, height: 1 }, maximum: pixels } },
      ],
    },
    `${surfaces}.0.size.minimum.width`,
    'size.minimum.width 必须是 1 至 4096 的整数。',
  ],
  [{ presentation: { hidden: true } }, 'presentation.hidden', '只有官方应用可以对用户隐藏。'],
  [{ id: APP_MANAGER_ID }, 'presentation.hidden', '只有官方应用可以对用户隐藏。'],
  [
    { presentation: { hidden: 'true' } },
    'presentation',
    'presentation.hidden must be a boolean value',
  ],
  [{ 'ext.mcpApps': 'yes' }, 'ext', 'ext.mcpApps must be a boolean'],
  [{ settings: [{ ...choice, options: [] }] }, 'settings.0.options', '必须包含 1 至 128 个选项。'],
  [
    { settings: [{ ...choice, options: [option, option] }] },
    'settings.0.options.1.value',
    '选项值不能重复。',
  ],
  [
    {
      settings: [
        { key: 'a', type: 'stringList', label: 'A', default: [''], item: { minLength: 1 } },
      ],
    },
    'settings.0.item',
    'settings.0.item 不接受当前默认值。',
  ],
  [
    { manifestVersion: 2, mainAgent: { ...mainAgent, skills: { directory: 'resources/agent' } } },
    'mainAgent.skills.directory',
    '必须位于 resources/agent 目录。',
  ],
  [
    { manifestVersion: 2, mainAgent: { ...mainAgent, skills: { directory: 'resources/agent/a' } } },
    'mainAgent.skills.directory',
    'Manifest 声明的主 Agent Skill 目录不存在。',
  ],
  [
    {
      manifestVersion: 2,
      mainAgent: { ...mainAgent, subagents: [{ ...subagent, hostTools: ['Read', 'Reboot'] }] },
    },
    'mainAgent.subagents.0.hostTools.1',
    '包含不支持的 Host Tool：Reboot。',
  ],
])('refuses a manifest with %j', (changes, field, message) => {
  expect(() => normalize(changes)).toThrow(
    expect.objectContaining({
      code: message.includes('不存在')
        ? 'APP_PACKAGE_DECLARED_ARTIFACT_MISSING'
        : 'APP_PACKAGE_MANIFEST_INVALID',
      message: expect.stringContaining(message),
      details: expect.objectContaining({ field }),
    }),
  );
});

it('fills in defaults and keeps the rest as declared', () => {
  const manifest = normalize({
    'runtime.main': { scope: 'installation' },
    icon: 'ui/../icon.svg',
    settings: [{ ...choice, options: [option] }],
    mainAgent: 'only format 2 has one',
    homepage: 'https://example.com',
  });
  expect(manifest).toMatchObject({
    icon: 'icon.svg',
    runtime: { main: { activation: 'onDemand', retention: 'idle' } },
    settings: [{ key: 'a', default: 'x' }],
  });
  expect(manifest).not.toHaveProperty('mainAgent');
  expect(manifest).not.toHaveProperty('homepage');
});

it('gives more to packages of the maker, and the chat permissions to format 2', () => {
  const view = {
    'capabilities.views.0.entrypoints': [file],
    'capabilities.views.0.fileLifecycle': {},
    'capabilities.views.0.hideFileHeader': true,
    [csp]: { csp: { frameDomains: ['https://login.example'] } },
    'capabilities.views.0.torvane': { zrvSso: ['https://login.example/'] },
  };
  expect(() => normalize(view)).toThrow('hideFileHeader 仅支持 first-party 或 private 的应用。');
  expect(normalize(view, 'first-party').capabilities.views).toMatchObject([
    {
      entrypoints: [{ extensions: ['.csv'] }],
      fileLifecycle: { externalOpen: 'keep-view' },
      hideFileHeader: true,
      torvane: { zrvSso: ['https://login.example'] },
    },
  ]);
  const foreign = { ...view, 'capabilities.views.0.torvane': { zrvSso: ['https://b.example'] } };
  expect(() => normalize(foreign, 'private')).toThrow('ZRV SSO 声明无效：');
  const chat = { permissions: ['chat.input.write'] };
  expect(normalize({ ...chat, manifestVersion: 2 }).permissions).toEqual(chat.permissions);
  expect(() => normalize(chat)).toThrow('Unsupported application permission');
  const managing = normalize({ permissions: ['packages.manage'] }, 'first-party');
  expect(managing.permissions).toHaveLength(1);
});

it('reads the agent of format 2', () => {
  const skills = { directory: 'resources/agent/skills/' };
  const agent = { ...mainAgent, skills, subagents: [{ ...subagent, hostTools: ['Read'] }] };
  expect(() => normalize({ manifestVersion: 2, mainAgent: agent })).toThrow('越过包根');
  skills.directory = 'resources/agent/skills';
  expect(normalize({ manifestVersion: 2, mainAgent: agent }).mainAgent).toEqual(agent);
});

it('normalises paths inside the package', () => {
  const normalizePath = (value: string, options = {}) =>
    normalizeManifestRelativePath(value, 'icon', options);
  expect(normalizePath('a/../b')).toBe('b');
  expect(normalizePath('a/..', { allowDot: true })).toBe('.');
  for (const value of ['a/..', '../a', '/a', 'a\\b', '']) {
    expect(() => normalizePath(value)).toThrow('Manifest 包含');
  }
});

it('checks what an application offers to the host', () => {
  expect(normalizeHostBridgeProviders({ providers: ['b', 'a'] })).toEqual(['a', 'b']);
  expect(() => normalizeHostBridgeProviders({ providers: ['a', 'a'] })).toThrow('duplicates');
  const topics = ['chat.message-sent/v1', 'a/v12'];
  expect(normalizeSubscriptions(topics)).toEqual(topics);
  for (const topic of ['a/v0', 'a/v01', 'a..b/v1', 'A/v1', 'a/v1 ', 'a']) {
    expect(() => normalizeSubscriptions([topic])).toThrow('versioned topics');
  }
  const size = { initial: pixels, minimum: { width: 1, height: 1 }, maximum: pixels };
  expect(normalizeSurfaceSize(size)).toEqual(size);
  expect(() => normalizeSurfaceSize({ ...size, maximum: { width: 99, height: 100 } })).toThrow(
    'capabilities.surfaces.size.initial.width must be within bounds',
  );
  class Presentation {
    hidden = true;
  }
  expect(() => normalizeNuvikWorkAppPresentation(new Presentation())).toThrow('a plain object');
  const hidden = { hidden: true };
  expect(normalize({ presentation: hidden }, 'first-party').presentation).toEqual(hidden);
});

it('writes a policy that admits only the declared origins', () => {
  const lists = normalizeNuvikWorkViewCsp({
    connectDomains: ['wss://b.example:443', 'https://B.example', 'https://*.a.example:8443'],
    resourceDomains: ['https://cdn.example/', 'https://cdn.example'],
  });
  expect(lists).toEqual({
    connectDomains: ['https://*.a.example:8443', 'https://b.example', 'wss://b.example'],
    resourceDomains: ['https://cdn.example'],
  });
  expect(renderCsp({}, [], 'nkapp://a')).toBe(
    "default-src 'none'; script-src nkapp://a 'unsafe-inline'; style-src nkapp://a 'unsafe-inline'; " +
      'img-src nkapp://a data: blob:; font-src nkapp://a data:; media-src nkapp://a data: blob:; ' +
      "connect-src nkapp://a; frame-src 'none'; worker-src 'none'; object-src 'none'; " +
      "base-uri 'none'; form-action 'none'",
  );
  const policy = renderCsp(lists, ['https://base.example'], undefined, true);
  expect(policy).toContain("script-src https://cdn.example 'unsafe-inline' 'wasm-unsafe-eval';");
  expect(policy).toContain('base-uri https://base.example;');
  const injections = [
    'https://a.example; script-src *',
    'http://a.example',
    'https://a.example/b',
    '*',
  ];
  for (const origin of injections) {
    expect(() => normalizeNuvikWorkViewCsp({ frameDomains: [origin] })).toThrow('origin');
  }
});

it('finds nothing new in an update that spells a server in another way', () => {
  const connectDomains = ['https://API.example.com/', 'wss://live.example.com:443'];
  const declared = { csp: { connectDomains } };
  const describe = (security: unknown) =>
    describeAppAccess({
      permissions: [],
      runtime: {},
      capabilities: { views: [{ entrypoints: [], security }] },
    });
  const installed = describe(normalizeNuvikWorkViewSecurity(declared));
  expect(findNewAccess(describe(declared), installed)).toEqual([]);
});
