import { canonicalJson } from '../json.ts';
import { deepFreeze, mergeRuntime } from './merge.ts';
import {
  assertValidEntry,
  DEFAULT_SESSION_NAMESPACE,
  invalidModes,
  resolveEntryNamespace,
  type RuntimeModeEntry,
} from './mode-entry.ts';
import type { LocalizedText } from './product.ts';
import type { ProfileRuntime } from './runtime-schema.ts';

export const DEFAULT_MODE_ID = 'standard';

/** These modules are read again on a mode switch. All others are read at start-up or bound to the identity. */
const SWITCHABLE_RUNTIME_MODULES: readonly string[] = [
  'sessions',
  'sidebar',
  'global',
  'homepage',
  'brandDna',
  'chatInput',
  'pages',
  'selectiveMigration',
  'skills',
  'plugins',
  'connectors',
  'cron',
  'imChannels',
  'marketplace',
  'usage',
  'userMenu',
  'notifications',
  'personalAssistant',
] satisfies (keyof ProfileRuntime)[];

const DEFAULT_MODE_AUDIENCES = Object.freeze(['personal'] as const);
const DEFAULT_MODE_AUDIENCE_EXCLUSIONS = Object.freeze([] as const);

/** A working context, such as daily office work, with its own settings and sessions. */
export interface RuntimeMode {
  readonly id: string;
  readonly name: LocalizedText;
  readonly description?: LocalizedText;
  readonly order: number;
  readonly isDefault: boolean;
  readonly sessionNamespace: string;
  /** The packaged settings, without any remote override. */
  readonly runtime: ProfileRuntime;
  // These are kept outside the runtime section, so that a remote override cannot change them.
  readonly agentCustomization?: RuntimeModeEntry['agentCustomization'];
  readonly audiences: NonNullable<RuntimeModeEntry['audiences']>;
  readonly audienceExclusions: NonNullable<RuntimeModeEntry['audienceExclusions']>;
  readonly industryAccessField?: string;
}

/** Maps a mode id to the defaults of that mode. */
type ModeDefaults = Readonly<Record<string, ProfileRuntime>>;

export interface RuntimeModeDirectory {
  readonly modes: readonly RuntimeMode[];
  readonly defaultModeId: string;
}

/**
 * Builds a profile's mode directory. Throws an error that names the offending entry if the list breaks a rule.
 */
export function normalizeRuntimeModes(
  config: ProfileRuntime | readonly RuntimeModeEntry[],
  sharedDefaults: ProfileRuntime,
  modeDefaults: ModeDefaults = {},
): RuntimeModeDirectory {
  return isModeList(config)
    ? buildModeDirectory(config, sharedDefaults, modeDefaults)
    : buildSingleModeDirectory(config);
}

/** Returns the stored mode, or the default mode if none is stored or it no longer exists. */
export function selectRuntimeMode(
  { modes, defaultModeId }: RuntimeModeDirectory,
  storedId: string | null,
): RuntimeMode {
  return (
    modes.find(({ id }) => id === storedId) ??
    modes.find(({ id }) => id === defaultModeId) ??
    modes[0]!
  );
}

export function isModeList(
  config: ProfileRuntime | readonly RuntimeModeEntry[],
): config is readonly RuntimeModeEntry[] {
  return Array.isArray(config);
}

function buildSingleModeDirectory(runtime: ProfileRuntime): RuntimeModeDirectory {
  const mode: RuntimeMode = {
    id: DEFAULT_MODE_ID,
    name: { default: DEFAULT_MODE_ID },
    order: 1,
    isDefault: true,
    sessionNamespace: runtime.sessions?.policy?.namespace ?? DEFAULT_SESSION_NAMESPACE,
    runtime: deepFreeze(runtime),
    audiences: DEFAULT_MODE_AUDIENCES,
    audienceExclusions: DEFAULT_MODE_AUDIENCE_EXCLUSIONS,
  };
  return { modes: [mode], defaultModeId: DEFAULT_MODE_ID };
}

function buildModeDirectory(
  entries: readonly RuntimeModeEntry[],
  sharedDefaults: ProfileRuntime,
  modeDefaults: ModeDefaults,
): RuntimeModeDirectory {
  if (entries.length === 0) throw invalidModes('应用模式目录不能是空数组');
  const validated = entries.map((entry, index) => {
    assertValidEntry(entry, index);
    return { id: entry.id, namespace: resolveEntryNamespace(entry, index) };
  });
  assertUniqueIds(entries);
  assertSingleDefault(entries);
  assertUniqueNamespaces(validated);

  const sorted = entries.toSorted(compareEntries);
  const defaultModeId = (entries.find(({ isDefault }) => isDefault === true) ?? sorted[0]!).id;
  const modes = sorted.map((entry): RuntimeMode => {
    const { runtime, audiences, audienceExclusions, agentCustomization, ...rest } = entry;
    const defaults = mergeRuntime(sharedDefaults, modeDefaults[entry.id]);
    return Object.freeze({
      ...rest,
      isDefault: entry.id === defaultModeId,
      sessionNamespace: runtime.sessions.policy.namespace,
      runtime: deepFreeze(mergeRuntime(defaults, runtime)),
      ...(agentCustomization && { agentCustomization: deepFreeze(agentCustomization) }),
      audiences: Object.freeze([...(audiences ?? DEFAULT_MODE_AUDIENCES)]),
      audienceExclusions: Object.freeze([
        ...(audienceExclusions ?? DEFAULT_MODE_AUDIENCE_EXCLUSIONS),
      ]),
    });
  });
  assertSwitchableConsistency(modes);
  assertIndustryAccessField(modes);
  return { modes, defaultModeId };
}

function compareEntries(left: RuntimeModeEntry, right: RuntimeModeEntry): number {
  return left.order - right.order || (left.id < right.id ? -1 : 1);
}

function assertUniqueIds(entries: readonly RuntimeModeEntry[]): void {
  for (const [index, { id }] of entries.entries()) {
    const earlier = entries.findIndex((entry) => entry.id === id);
    if (earlier < index)
      throw invalidModes(`modes[${index}] 的 id ${id} 与 modes[${earlier}] 重复`);
  }
}

function assertSingleDefault(entries: readonly RuntimeModeEntry[]): void {
  const defaults = entries.filter(({ isDefault }) => isDefault === true).map(({ id }) => id);
  if (defaults.length > 1) {
    throw invalidModes(`isDefault 至多一项，模式 ${defaults.join(' / ')} 同时声明为默认模式`);
  }
}

function assertUniqueNamespaces(validated: readonly { id: string; namespace: string }[]): void {
  const owners = new Map<string, string>();
  for (const { id, namespace } of validated) {
    const owner = owners.get(namespace);
    if (owner !== undefined) {
      throw invalidModes(
        `模式 ${owner} 与 ${id} 的 sessions.policy.namespace 同为 ${namespace}，会话数据会混在一起`,
      );
    }
    owners.set(namespace, id);
  }
}

function isSwitchableRuntimeModule(name: string): boolean {
  return SWITCHABLE_RUNTIME_MODULES.includes(name);
}

function assertSwitchableConsistency([reference, ...others]: readonly RuntimeMode[]): void {
  if (!reference) return;
  const modules = new Set([reference, ...others].flatMap(({ runtime }) => Object.keys(runtime)));
  for (const module of modules) {
    if (isSwitchableRuntimeModule(module)) continue;
    const key = module as keyof ProfileRuntime;
    const expected = canonicalJson(reference.runtime[key]);
    const different = others.find(({ runtime }) => canonicalJson(runtime[key]) !== expected);
    if (different) {
      throw invalidModes(
        `非可热切模块 ${module} 在模式 ${reference.id} 与 ${different.id} 之间不一致；该模块在启动期读取或与登录身份绑定，运行时切换不会生效`,
      );
    }
  }
}

/** Without the field, a mode would silently be open to every organisation. */
function assertIndustryAccessField(modes: readonly RuntimeMode[]): void {
  const open = modes.find(
    ({ isDefault, audiences, industryAccessField }) =>
      !isDefault && audiences.includes('enterpriseStandard') && !industryAccessField,
  );
  if (open) {
    throw invalidModes(
      `模式 ${open.id} 声明了 enterpriseStandard 受众，必须同时声明 industryAccessField；缺该字段会让模式对全部企业静默放开`,
    );
  }
}
