import { validateFolderName } from '../skills/skill-records.ts';
import type { LocalizedText } from './product.ts';
import type { ProfileRuntime } from './runtime-schema.ts';
import { isPublicHttpsUrl } from './urls.ts';

/** The namespace of the default mode, and of every session stored before there were modes. */
export const DEFAULT_SESSION_NAMESPACE = 'standard';

const ERROR_PREFIX = '应用模式配置非法';
const MODE_ID_PATTERN = /^[a-z][a-z0-9-]*$/;
const MODE_ID_MAX_LENGTH = 32;
const NAMESPACE_PATTERN = /^[a-z][a-z0-9_]*$/;
const INDUSTRY_ACCESS_FIELD_PATTERN = /^[a-z][a-z0-9_]*$/;
const SYSTEM_PROMPT_SOURCE_PATTERN = /^[a-z][a-zA-Z0-9]*$/;
const MODE_AUDIENCES = ['personal', 'enterpriseStandard'] as const;
const MODE_AUDIENCE_EXCLUSIONS = ['torvaneOrganization'] as const;

/** A mode as a package declares it. It is read from JSON, so the validators below trust none of its types. */
export interface RuntimeModeEntry {
  id: string;
  name: LocalizedText;
  description?: LocalizedText;
  /** Lower values sort first. */
  order: number;
  isDefault?: boolean;
  /** The kinds of account that may choose the mode. The default is personal accounts. */
  audiences?: readonly (typeof MODE_AUDIENCES)[number][];
  audienceExclusions?: readonly (typeof MODE_AUDIENCE_EXCLUSIONS)[number][];
  /** The field of an organisation's policy that opens the mode to that organisation. */
  industryAccessField?: string;
  agentCustomization?: {
    systemPrompt?: { source: string; url: string; devUrl?: string };
    builtinSkills?: string[];
  };
  runtime: ProfileRuntime & { sessions: { policy: { namespace: string } } };
}

export function invalidModes(problem: string): Error {
  return new Error(`${ERROR_PREFIX}：${problem}`);
}

/** Throws on the first invalid field, so that a package with a broken mode fails at start-up. */
export function assertValidEntry(entry: RuntimeModeEntry, index: number): void {
  if (!isValidModeId(entry?.id)) {
    throw invalidModes(
      `modes[${index}] 的 id ${JSON.stringify(entry?.id)} 非法：须匹配 ${MODE_ID_PATTERN.source} 且长度不超过 ${MODE_ID_MAX_LENGTH}`,
    );
  }
  if (!matches(entry.name?.default, /\S/)) {
    throw invalidModes(`${labelOf(entry, index, 'name.default')} 必须是非空字符串`);
  }
  if (!Number.isInteger(entry.order)) {
    throw invalidModes(`${labelOf(entry, index, 'order')} 必须是有限整数，实际为 ${entry.order}`);
  }
  assertValidAgentCustomization(entry, index);
  assertValidAudience(entry, index);
}

/** Returns the entry's session namespace. Throws if it is missing or malformed. */
export function resolveEntryNamespace(entry: RuntimeModeEntry, index: number): string {
  const namespace = entry.runtime?.sessions?.policy?.namespace;
  if (matches(namespace, NAMESPACE_PATTERN)) return namespace;
  const label = labelOf(entry, index, 'runtime.sessions.policy.namespace');
  throw invalidModes(
    `${label} ${JSON.stringify(namespace)} 非法：必填且须匹配 ${NAMESPACE_PATTERN.source}`,
  );
}

export function isValidModeId(id: unknown): boolean {
  return matches(id, MODE_ID_PATTERN) && (id as string).length <= MODE_ID_MAX_LENGTH;
}

function assertValidAgentCustomization(entry: RuntimeModeEntry, index: number): void {
  const label = labelOf(entry, index, 'agentCustomization');
  const { systemPrompt, builtinSkills = [] } = entry.agentCustomization ?? {};
  if (systemPrompt !== undefined) {
    assertMatches(
      systemPrompt?.source,
      SYSTEM_PROMPT_SOURCE_PATTERN,
      `${label}.systemPrompt.source`,
    );
    const { url, devUrl = '' } = systemPrompt;
    if (!isPublicHttpsUrl(url)) {
      throw invalidModes(`${label}.systemPrompt.url 必须是公开 HTTPS 地址（不含凭据与 hash）`);
    }
    if (devUrl !== '' && !isPublicHttpsUrl(devUrl)) {
      throw invalidModes(
        `${label}.systemPrompt.devUrl 必须为空或为公开 HTTPS 地址（不含凭据与 hash）`,
      );
    }
  }
  if (!Array.isArray(builtinSkills)) throw invalidModes(`${label}.builtinSkills 必须是字符串数组`);
  for (const name of builtinSkills) {
    if (typeof name === 'string' && validateFolderName(name)) continue;
    throw invalidModes(`${label}.builtinSkills 含非法技能文件夹名：${JSON.stringify(name)}`);
  }
}

function assertValidAudience(entry: RuntimeModeEntry, index: number): void {
  const { audiences, audienceExclusions, industryAccessField } = entry;
  const label = (field: string): string => labelOf(entry, index, field);
  if (audiences !== undefined) {
    assertEnumList(audiences, MODE_AUDIENCES, label('audiences'), { allowEmpty: false });
  }
  if (audienceExclusions !== undefined) {
    assertEnumList(audienceExclusions, MODE_AUDIENCE_EXCLUSIONS, label('audienceExclusions'), {
      allowEmpty: true,
    });
  }
  if (industryAccessField !== undefined) {
    assertMatches(industryAccessField, INDUSTRY_ACCESS_FIELD_PATTERN, label('industryAccessField'));
  }
}

function assertEnumList(
  list: unknown,
  allowed: readonly string[],
  label: string,
  { allowEmpty }: { allowEmpty: boolean },
): void {
  if (!Array.isArray(list))
    throw invalidModes(`${label} 必须是数组，实际为 ${JSON.stringify(list)}`);
  if (list.length === 0 && !allowEmpty) {
    throw invalidModes(`${label} 不能是空数组：空集等于声明了一个永不可选的模式`);
  }
  for (const [index, value] of list.entries()) {
    const shown = JSON.stringify(value);
    if (!allowed.includes(value)) {
      throw invalidModes(`${label} 含非法取值 ${shown}：只能取 ${allowed.join(' / ')}`);
    }
    if (list.indexOf(value) !== index) throw invalidModes(`${label} 含重复取值 ${shown}`);
  }
}

function assertMatches(value: unknown, pattern: RegExp, label: string): void {
  if (matches(value, pattern)) return;
  throw invalidModes(`${label} ${JSON.stringify(value)} 非法：须匹配 ${pattern.source}`);
}

/** Checks the type first, because `RegExp.test` turns undefined into the word "undefined". */
function matches(value: unknown, pattern: RegExp): boolean {
  return typeof value === 'string' && pattern.test(value);
}

function labelOf(entry: RuntimeModeEntry, index: number, field: string): string {
  return `modes[${index}]（id=${entry.id}）的 ${field}`;
}
