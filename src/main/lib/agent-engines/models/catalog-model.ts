import * as z from 'zod';
import { getLanguage } from '#main/lib/desktop/language.ts';
import { findConfiguredModelName } from '#main/lib/remote-config/client-config/adapters/model-texts.ts';
import { isRecord } from '#shared/json.ts';
import type { ListedModel } from '#shared/models/model-list.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { type ReasoningEffort, reasoningEfforts } from '#shared/models/session-route.ts';
import { type ModelExecutionDefinition, parseExecution, parseLimits } from './model-execution.ts';
import { readModelDiscount } from './model-promotion.ts';
import {
  fieldsOf,
  filledText,
  listOf,
  optionalText,
  positiveInteger,
  readFields,
} from './server-fields.ts';

/** A catalogue model, composed from the server's record. */
export interface CatalogModel {
  key: string;
  enabled: boolean;
  /** The display order, ascending. */
  order: number;
  /** The scene under which the server listed the model. */
  serverScene: string;
  presentation: { displayName: string; modelProvider: string; tags: readonly string[] };
  capabilities: {
    vision: boolean;
    reasoning: boolean;
    contextWindow?: number;
    maxInputTokens?: number;
    maxOutputTokens?: number;
    /** The context windows that the user can choose from. */
    availableContextWindows: readonly number[];
    contextConfig?: Readonly<Record<string, unknown>>;
    thinkingPolicy: {
      defaultLevel?: string;
      /** Maps each level to its effort. Null means that no effort is requested. */
      efforts: ReadonlyMap<string, ReasoningEffort | null>;
    };
  };
  billing: { priceFactor?: number };
  execution?: ModelExecutionDefinition;
  auditAttributes: { enterpriseSafety: EnterpriseSafety };
  /** The record as the server sent it. */
  rawServerModel: Readonly<Record<string, unknown>>;
}

export type EnterpriseSafety =
  | { state: 'not-enabled' }
  | { state: 'enabled'; tag: 'enterprise-safety' }
  | { state: 'unknown'; reason: 'invalid-strategy' };

const flag = z.boolean().catch(false);
const modelFields = z.object({
  key: filledText,
  enabled: flag.default(true),
  order: z.number().catch(Number.MAX_SAFE_INTEGER),
  displayName: optionalText,
  modelProvider: z.string().catch(''),
  isVl: flag,
  isReasoning: flag,
  tags: z.array(z.string()).catch([]),
  priceFactor: z.number().optional().catch(undefined),
});

/** Returns undefined if the record is not a valid model. */
export function composeCatalogModel(
  rawServerModel: Record<string, unknown>,
  serverScene: string,
): CatalogModel | undefined {
  const fields = fieldsOf(rawServerModel);
  const parsed = modelFields.safeParse(fields).data;
  if (!parsed) return undefined;
  const { key, enabled, order, displayName = key, modelProvider, tags } = parsed;
  const { definition } = parseExecution(rawServerModel);
  const { preferredHarness } = definition ?? {};
  const limits = preferredHarness && definition?.routes[preferredHarness]?.limits;
  const { defaultLevel, levels } = fieldsOf(fields.thinkingPolicy);
  return {
    key,
    enabled,
    order,
    serverScene,
    presentation: { displayName, modelProvider, tags },
    capabilities: {
      vision: parsed.isVl,
      reasoning: parsed.isReasoning,
      ...(limits ?? parseLimits(rawServerModel)),
      contextConfig: readFields(fields.contextConfig),
      availableContextWindows: readAvailableContextWindows(rawServerModel),
      thinkingPolicy: {
        defaultLevel: optionalText.parse(defaultLevel),
        efforts: normalizeCatalogThinkingLevelEfforts(isRecord(levels) ? levels : {}),
      },
    },
    billing: { priceFactor: parsed.priceFactor },
    execution: definition,
    auditAttributes: normalizeStrategies(fields.strategies).auditAttributes,
    rawServerModel,
  };
}

export function toListedModel(model: CatalogModel): ListedModel {
  const { key, presentation, capabilities, rawServerModel } = model;
  const { vision, reasoning, contextWindow, thinkingPolicy } = capabilities;
  return {
    key,
    ...presentation,
    displayName: findConfiguredModelName(key, getLanguage()) ?? presentation.displayName,
    isVl: vision,
    isReasoning: reasoning,
    contextWindow,
    thinkingLevels: [...thinkingPolicy.efforts.keys()],
    defaultThinkingLevel: thinkingPolicy.defaultLevel,
    ...(!AppProfile.policy.flagWhenReady('models.catalog.hidePriceFactor') &&
      readModelDiscount(rawServerModel, Date.now())),
  };
}

/** Maps each thinking level to its reasoning effort. Levels with an unknown effort are dropped. */
export function normalizeCatalogThinkingLevelEfforts(
  levels: Record<string, unknown>,
): Map<string, ReasoningEffort | null> {
  const efforts = new Map<string, ReasoningEffort | null>();
  for (const [level, policy] of Object.entries(levels)) {
    const effort = isRecord(policy) ? (policy.effort ?? '') : undefined;
    if (typeof effort !== 'string') continue;
    const wanted = effort.trim() === 'minimal' ? 'low' : effort.trim();
    const known = reasoningEfforts.find((candidate) => candidate === wanted);
    if (known || ['', 'auto', 'none'].includes(wanted)) efforts.set(level, known ?? null);
  }
  return efforts;
}

/** Returns the model's context windows in the server's order, without duplicates. */
export function readAvailableContextWindows(model: unknown): number[] {
  const { availableContextWindows, contextConfig, contexts } = fieldsOf(model);
  const own = availableContextWindows ?? fieldsOf(contextConfig).availableContextWindows;
  const windows = [...listOf(own), ...listOf(contexts)].flatMap(
    (entry) => positiveInteger.safeParse(readFields(entry)?.tokenCount ?? entry).data ?? [],
  );
  return [...new Set(windows)];
}

/** Reads a model's strategies. An invalid list makes the enterprise safety state "unknown". */
export function normalizeStrategies(value: unknown): {
  strategies: readonly Record<string, unknown>[];
  auditAttributes: { enterpriseSafety: EnterpriseSafety };
} {
  const strategies = listOf(value).filter(isRecord);
  const marked = strategies.filter(({ tag }) => tag === 'enterprise-safety');
  const isValid =
    (value === undefined || Array.isArray(value)) &&
    strategies.length === listOf(value).length &&
    marked.length <= 1 &&
    marked.every(({ enabled }) => typeof enabled === 'boolean');
  const safety: EnterpriseSafety = marked[0]?.enabled
    ? { state: 'enabled', tag: 'enterprise-safety' }
    : { state: 'not-enabled' };
  const enterpriseSafety: EnterpriseSafety = isValid
    ? safety
    : { state: 'unknown', reason: 'invalid-strategy' };
  return { strategies, auditAttributes: { enterpriseSafety } };
}
