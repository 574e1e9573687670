import type * as z from 'zod';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { Emitter } from '#shared/async/emitter.ts';
import {
  pickLanguage,
  quickPromptsSchema,
  type SuggestionGroup,
  suggestionListSchema,
} from '#shared/home/content.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import type { ProfileRuntime } from '#shared/profile/runtime-schema.ts';
import { describeIssues, followContentKey } from './content-entry.ts';

const log = createCategoryLogger('OperationalContent');

const changes = new Emitter();

/** Fires after any suggestion has changed. Read all of them again then. */
export const onHomepageSlotsChanged = changes.on;

interface SlotDefinition<Value> {
  label: string;
  schema: z.ZodType<Value>;
  /** Returns the key that a mode names for its own content. */
  ruleKeyOf: (runtime: ProfileRuntime) => string | undefined;
  defaultRuleKey: string;
}

/** Creates a slot that holds the content of every app mode and returns that of the current one. */
function createOperationalContentSlot<Value>(definition: SlotDefinition<Value>) {
  const { label, schema, ruleKeyOf, defaultRuleKey } = definition;
  const values = new Map<string, Value | null>();
  const resolveKey = (runtime: ProfileRuntime) => ruleKeyOf(runtime) || defaultRuleKey;
  return {
    ruleKeys: (): string[] => [
      ...new Set([
        defaultRuleKey,
        ...AppProfile.runtimeModes.map(({ runtime }) => resolveKey(runtime)),
      ]),
    ],
    current: (): Value | null => values.get(resolveKey(AppProfile.currentRuntime())) ?? null,
    update(ruleKey: string, value: unknown): void {
      const { data, error } = value === null ? { data: null } : schema.safeParse(value);
      if (error) {
        log.warn(`Invalid ${label} config, dropping`, { ruleKey, issues: describeIssues(error) });
        return;
      }
      if (data === null && !values.has(ruleKey)) return;
      values.set(ruleKey, data);
      changes.emit();
    },
    reset: (): void => values.clear(),
  };
}

const sourcesOf = (runtime: ProfileRuntime) => runtime.homepage?.policy?.sources;

const recommendedCasesSlot = createOperationalContentSlot({
  label: 'homepage recommended cases',
  schema: suggestionListSchema,
  ruleKeyOf: (runtime) => sourcesOf(runtime)?.recommendedCasesRuleKey,
  defaultRuleKey: 'component:HomepageRecommendedCases',
});

const featureSpotlightsSlot = createOperationalContentSlot({
  label: 'homepage feature spotlights',
  schema: suggestionListSchema,
  ruleKeyOf: (runtime) => sourcesOf(runtime)?.featureSpotlightsRuleKey,
  defaultRuleKey: 'component:HomepageFeatureSpotlights',
});

const quickPromptsSlot = createOperationalContentSlot({
  label: 'homepage quick prompts',
  schema: quickPromptsSchema,
  ruleKeyOf: (runtime) => sourcesOf(runtime)?.quickPromptsRuleKey,
  defaultRuleKey: 'component:HomepageQuickPrompts',
});

/** Follows the content of all app modes, so that a change of the mode needs no request. */
export function followHomepageSlots(): void {
  for (const slot of [recommendedCasesSlot, featureSpotlightsSlot, quickPromptsSlot]) {
    for (const ruleKey of slot.ruleKeys()) {
      followContentKey(
        ruleKey,
        (value) => slot.update(ruleKey, value),
        () => slot.reset(),
      );
    }
  }
}

/** Returns what the current app mode suggests for new tasks, by subject. */
export function listSuggestionGroups(language: string): SuggestionGroup[] {
  const hidden = AppProfile.policy.hiddenQuickPromptCategories();
  const translateItems = (items: z.infer<typeof suggestionListSchema>['items']) =>
    items.map(({ id, content, needsFolder }) => {
      const { title, prompt, summary } = pickLanguage(content, language)!;
      return { id, title, prompt, summary, needsFolder };
    });
  const subjects = (quickPromptsSlot.current()?.categories ?? [])
    .filter(({ id }) => !hidden.includes(id))
    .map(({ id, name, items }) => ({
      id: `subject:${id}`,
      name: pickLanguage(name, language)!,
      items: translateItems(items),
    }));
  const lists = [
    { id: 'cases' as const, items: translateItems(recommendedCasesSlot.current()?.items ?? []) },
    {
      id: 'spotlights' as const,
      items: translateItems(featureSpotlightsSlot.current()?.items ?? []),
    },
  ];
  return [...subjects, ...lists].filter(({ items }) => items.length > 0);
}
