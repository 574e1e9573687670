import { canonicalJsonDigest, sha256Hex } from '#main/lib/system/digest.ts';
import type { AppProfile } from '#shared/profile/app-profile.ts';
import type { DetectorRule, RuleFile } from './scan-protocol.ts';

type DetectionPolicy = Extract<
  ReturnType<typeof AppProfile.agent.globalProtection>['sensitiveDataDetection'],
  object
>;
type SensitiveRule = NonNullable<DetectionPolicy['rules']>[number];

export type SensitiveAction = 'prompt' | 'deny' | 'replace';

export interface RuleDocument {
  title?: string;
  prefilter?: string;
  filter?: string;
  rules: readonly SensitiveRule[];
}

export interface RuleCandidate {
  document: RuleDocument;
  /** The text of the rule file. */
  text: string;
  detectorHash: string;
  fingerprint: string;
  count: number;
  source: 'builtin' | 'profile';
}

export interface RuleResolution {
  candidate: RuleCandidate;
  fingerprint: string;
  defaultAction: SensitiveAction;
  /** `isExplicit` is true if the rule names the action itself. */
  actionOf(ruleId: string): { action: SensitiveAction; isExplicit: boolean };
  formatOf: (ruleId: string) => string;
  canProtect(ruleId: string): boolean;
}

/** Converts a rule for the detector. Empty members are undefined, so the rule file omits them. */
function toDetectorRule(rule: SensitiveRule): DetectorRule {
  const unlessEmpty = <Item>(list: Item[] | undefined) => (list?.length ? list : undefined);
  return {
    id: rule.name,
    description: rule.description ?? '',
    regex: rule.pattern,
    path: rule.path,
    keywords: unlessEmpty(rule.keywords),
    filter: rule.filter || undefined,
    secretGroup: rule.secretGroup || undefined,
    skipReport: rule.skipReport || undefined,
    required: unlessEmpty(
      rule.required?.map(({ name, withinLines }) => ({ id: name, withinLines })),
    ),
    tags: unlessEmpty(rule.tags),
    supportsEncryption: rule.supportsEncryption || undefined,
  };
}

/** Throws for an empty rule list or a repeated name. The profile's schema has checked each rule's fields. */
export function buildSensitiveRuleCandidate(
  document: RuleDocument,
  source: RuleCandidate['source'],
): RuleCandidate {
  const names = document.rules.map(({ name }) => name);
  if (names.length === 0)
    throw new Error('sensitive data rules cannot be empty when detection is enabled');
  const repeated = names.find((name, index) => names.indexOf(name) !== index);
  if (repeated) throw new Error(`duplicate sensitive data rule name: ${repeated}`);
  const file: RuleFile = {
    title: document.title ?? 'NuvikWork sensitive data rules',
    prefilter: document.prefilter || undefined,
    filter: document.filter || undefined,
    rules: document.rules.map(toDetectorRule),
  };
  const text = JSON.stringify(file);
  return {
    document,
    text,
    detectorHash: sha256Hex(text),
    fingerprint: canonicalJsonDigest(document),
    count: names.length,
    source,
  };
}

export function buildRuleResolution(
  defaultAction: SensitiveAction,
  candidate: RuleCandidate,
): RuleResolution {
  const rules = new Map(candidate.document.rules.map((rule) => [rule.name, rule]));
  return {
    candidate,
    defaultAction,
    fingerprint: candidate.fingerprint,
    actionOf(ruleId) {
      const own = rules.get(ruleId)?.action;
      return { action: own ?? defaultAction, isExplicit: own !== undefined };
    },
    formatOf: (ruleId) => rules.get(ruleId)?.format ?? ruleId,
    canProtect: (ruleId) => rules.get(ruleId)?.supportsEncryption !== false,
  };
}
