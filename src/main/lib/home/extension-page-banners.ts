import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { OPERATION_NAMESPACE } from '#main/lib/config/gates/catalogue.ts';
import { Emitter } from '#shared/async/emitter.ts';
import {
  type ExtensionPage,
  type ExtensionPageBannerValue,
  extensionPageBannerValueSchema,
  extensionPages,
} from '#shared/home/content.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import type { ProfileRuntime } from '#shared/profile/runtime-schema.ts';
import { describeIssues, followContentKey } from './content-entry.ts';

const log = createCategoryLogger('OperationalContent');

/** The namespace of the rules that decide which activities the window shows. */
export const ACTIVITY_NAMESPACE = 'activity';

const EXTENSION_PAGE_BANNER_KEYS: Readonly<Record<ExtensionPage, string>> = {
  skills: 'component:SkillsPageBanner',
  plugins: 'component:PluginsPageBanner',
  connectors: 'component:ConnectorsPageBanner',
};

interface ResolvedBanner {
  placement: ExtensionPage;
  value: ExtensionPageBannerValue | null;
  source: 'activity' | 'native' | 'fallback';
  ruleKey: string | null;
  /** Says whether the page shows its own banner where there is no value. */
  fallback: 'hidden' | 'standard';
}

const values = new Map<string, ExtensionPageBannerValue>();
const changes = new Emitter<ExtensionPage>();

export const onExtensionPageBannerChanged = changes.on;

/** Returns the banner of a page in the current app mode. */
export function resolveExtensionPageBanner(placement: ExtensionPage): ResolvedBanner {
  const { activityRuleKey, nativeRuleKey, fallback } = readPolicy(placement);
  const candidates = [
    ['activity', activityRuleKey],
    ['native', nativeRuleKey ?? EXTENSION_PAGE_BANNER_KEYS[placement]],
  ] as const;
  for (const [source, ruleKey] of candidates) {
    const value = ruleKey && values.get(ruleKey);
    if (value) return { placement, value, source, ruleKey, fallback };
  }
  return { placement, value: null, source: 'fallback', ruleKey: null, fallback };
}

/** Follows the banners of all app modes, so that a change of the mode needs no request. */
export function followExtensionPageBanners(): void {
  for (const { namespace, ruleKey } of collectSubscriptions()) {
    const clear = () => clearRuleKey(ruleKey, 'reset');
    followContentKey(ruleKey, (value) => updateRuleKey(ruleKey, value), clear, namespace);
  }
  AppProfile.onRuntimeChange(() => {
    for (const placement of extensionPages) changes.emit(placement);
  });
}

function collectSubscriptions(): { namespace: string; ruleKey: string }[] {
  const pairs = new Map<string, { namespace: string; ruleKey: string }>();
  const add = (namespace: string, ruleKey: string | undefined): void => {
    if (ruleKey) pairs.set(`${namespace}\0${ruleKey}`, { namespace, ruleKey });
  };
  for (const placement of extensionPages) {
    add(OPERATION_NAMESPACE, EXTENSION_PAGE_BANNER_KEYS[placement]);
    for (const { runtime } of AppProfile.runtimeModes) {
      const { activityRuleKey, nativeRuleKey } = readPolicy(placement, runtime);
      add(ACTIVITY_NAMESPACE, activityRuleKey);
      add(OPERATION_NAMESPACE, nativeRuleKey);
    }
  }
  return [...pairs.values()];
}

function updateRuleKey(ruleKey: string, value: unknown): void {
  if (value === null) return clearRuleKey(ruleKey, 'remote-null');
  const { data, error } = extensionPageBannerValueSchema.safeParse(value);
  if (error) {
    const issues = describeIssues(error);
    return log.warn('Invalid extension page banner value, dropping', { ruleKey, issues });
  }
  if (data.items.length === 0) return clearRuleKey(ruleKey, 'empty-items');
  values.set(ruleKey, data);
  announce(ruleKey);
  log.info('Extension page banner updated', { ruleKey, itemCount: data.items.length });
}

function clearRuleKey(ruleKey: string, reason: 'remote-null' | 'empty-items' | 'reset'): void {
  if (!values.delete(ruleKey)) return;
  announce(ruleKey);
  log.info('Extension page banner cleared', { ruleKey, reason });
}

function announce(ruleKey: string): void {
  for (const placement of extensionPages) {
    const { activityRuleKey, nativeRuleKey } = readPolicy(placement);
    const keys = [activityRuleKey, nativeRuleKey ?? EXTENSION_PAGE_BANNER_KEYS[placement]];
    if (keys.includes(ruleKey)) changes.emit(placement);
  }
}

function readPolicy(
  placement: ExtensionPage,
  runtime: ProfileRuntime = AppProfile.currentRuntime(),
) {
  const { activityRuleKey, nativeRuleKey, fallback } = runtime[placement]?.policy?.banner ?? {};
  return {
    activityRuleKey,
    nativeRuleKey,
    fallback: fallback === 'hidden' ? ('hidden' as const) : ('standard' as const),
  };
}
