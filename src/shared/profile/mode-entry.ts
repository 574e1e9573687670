import { isValidSkillFolderName } from '../skills/skill-records.ts';
import type { LocalizedText } from './product.ts';
import type { ProfileRuntime } from './runtime-schema.ts';
import { isPlainAddress } from './urls.ts';

/** Owns every session from before there were modes. */
export const DEFAULT_SESSION_NAMESPACE = 'standard';

const MODE_AUDIENCES = ['personal', 'enterpriseStandard'] as const;
const MODE_AUDIENCE_EXCLUSIONS = ['torvaneOrganization'] as const;

/** A mode as a package declares it. */
export interface RuntimeModeEntry {
  id: string;
  name: LocalizedText;
  description?: LocalizedText;
  /** The lowest comes first. */
  order: number;
  isDefault?: boolean;
  /** Whose accounts may choose the mode; personal ones when absent. */
  audiences?: readonly (typeof MODE_AUDIENCES)[number][];
  audienceExclusions?: readonly (typeof MODE_AUDIENCE_EXCLUSIONS)[number][];
  /** The field of an organisation's policy that opens the mode to it. */
  industryAccessField?: string;
  agentCustomization?: {
    systemPrompt?: { source: string; url: string; devUrl?: string };
    builtinSkills?: string[];
  };
  runtime: ProfileRuntime & { sessions: { policy: { namespace: string } } };
}

export function invalidModes(problem: string): Error {
  return new Error(`应用模式配置非法：${problem}`);
}

/** Throws at the first fault, so that a package with a broken mode never gets past its own start. */
export function assertValidEntry(entry: RuntimeModeEntry, index: number): void {
  const identifier = /^[a-z][a-z0-9_]*$/;
  const place = `modes[${index}]`;
  const modePlace = `${place}（id=${entry.id}）的`;

  if (!isValidModeId(entry.id)) {
    throw invalidModes(
      `${place} 的 id ${JSON.stringify(entry.id)} 非法：须匹配 ^[a-z][a-z0-9-]*$ 且长度不超过 32`,
    );
  }
  if (!entry.name?.default?.trim()) {
    throw invalidModes(`${modePlace} name.default 必须是非空字符串`);
  }
  if (!Number.isInteger(entry.order)) {
    throw invalidModes(`${modePlace} order 必须是有限整数，实际为 ${entry.order}`);
  }
  assertValidAgentCustomization(entry.agentCustomization, `${modePlace} agentCustomization`);
  assertEnumList(entry.audiences, MODE_AUDIENCES, `${modePlace} audiences`);
  if (entry.audiences?.length === 0) {
    throw invalidModes(`${modePlace} audiences 不能是空数组：空集等于声明了一个永不可选的模式`);
  }
  assertEnumList(
    entry.audienceExclusions,
    MODE_AUDIENCE_EXCLUSIONS,
    `${modePlace} audienceExclusions`,
  );
  const { industryAccessField } = entry;
  if (industryAccessField !== undefined && !identifier.test(industryAccessField)) {
    throw invalidModes(
      `${modePlace} industryAccessField ${JSON.stringify(industryAccessField)} 非法：须匹配 ${identifier.source}`,
    );
  }
  const namespace = entry.runtime?.sessions?.policy?.namespace;
  if (!identifier.test(namespace ?? '')) {
    throw invalidModes(
      `${modePlace} runtime.sessions.policy.namespace ${JSON.stringify(namespace)} 非法：必填且须匹配 ${identifier.source}`,
    );
  }
}

export function isValidModeId(id: string): boolean {
  return /^[a-z][a-z0-9-]{0,31}$/.test(id);
}

function assertValidAgentCustomization(
  customization: RuntimeModeEntry['agentCustomization'],
  place: string,
): void {
  const { systemPrompt, builtinSkills = [] } = customization ?? {};
  if (systemPrompt) {
    const { source, url, devUrl } = systemPrompt;
    if (!/^[a-z][a-zA-Z0-9]*$/.test(source)) {
      throw invalidModes(
        `${place}.systemPrompt.source ${JSON.stringify(source)} 非法：须匹配 ^[a-z][a-zA-Z0-9]*$`,
      );
    }
    if (!isPublicHttpsUrl(url)) {
      throw invalidModes(`${place}.systemPrompt.url 必须是公开 HTTPS 地址（不含凭据与 hash）`);
    }
    if (devUrl && !isPublicHttpsUrl(devUrl)) {
      throw invalidModes(
        `${place}.systemPrompt.devUrl 必须为空或为公开 HTTPS 地址（不含凭据与 hash）`,
      );
    }
  }
  const invalid = builtinSkills.find((name) => !isValidSkillFolderName(name));
  if (invalid !== undefined) {
    throw invalidModes(`${place}.builtinSkills 含非法技能文件夹名：${JSON.stringify(invalid)}`);
  }
}

function isPublicHttpsUrl(url: string): boolean {
  return isPlainAddress(url, { path: true, query: true });
}

function assertEnumList(
  list: readonly string[] | undefined,
  allowed: readonly string[],
  place: string,
): void {
  for (const [index, value] of list?.entries() ?? []) {
    if (!allowed.includes(value)) {
      throw invalidModes(
        `${place} 含非法取值 ${JSON.stringify(value)}：只能取 ${allowed.join(' / ')}`,
      );
    }
    if (list?.indexOf(value) !== index) {
      throw invalidModes(`${place} 含重复取值 ${JSON.stringify(value)}`);
    }
  }
}
