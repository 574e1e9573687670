import * as z from 'zod';
import { jsonDigest } from '#main/lib/system/digest.ts';
import { isRecord } from '#shared/json.ts';
import type { ListedModel } from '#shared/models/model-list.ts';
import {
  type ModelExecutionHarness,
  type ReasoningEffort,
  reasoningEfforts,
} from '#shared/models/session-route.ts';
import {
  MODEL_API_PROTOCOLS,
  MODEL_EXECUTION_HARNESSES,
} from '#shared/profile/schema/execution-modes.ts';

/** A model of the catalogue with the ways to run it. */
export interface CatalogModel extends ListedModel {
  order: number;
  /** By level; null when the model is not told to think. */
  thinkingEfforts: ReadonlyMap<string, ReasoningEffort | null>;
  execution: ModelExecution;
}

export interface ModelExecution {
  preferredHarness?: ModelExecutionHarness;
  routes: Partial<Record<ModelExecutionHarness, PhysicalModelRoute>>;
}

export type PhysicalModelRoute = z.output<typeof physicalRoute>;
export type UtilityModelRoute = z.output<typeof utilityRoute>;

/** What a catalogue says for one scene, the place in the application where its models are offered. */
export interface CatalogContent {
  catalogVersion: string;
  models: readonly CatalogModel[];
  utilityRoutes: readonly UtilityModelRoute[];
  /** Names under which sub-agents ask for models, and the keys of those models. */
  subtaskModelKeys: Readonly<Record<string, string>>;
}

const text = z.string().min(1);
const optionalText = text.optional().catch(undefined);
const optionalTokens = z.int().positive().optional().catch(undefined);
const flag = z.boolean().catch(false);
/** Absent means yes, anything but true means no. */
const enabled = flag.default(true);

const limits = z
  .preprocess(
    readFields,
    z.object({
      contextWindow: optionalTokens,
      maxInputTokens: optionalTokens,
      maxOutputTokens: optionalTokens,
    }),
  )
  .catch({});

const routeFields = {
  modelId: text,
  apiProtocol: z.enum(MODEL_API_PROTOCOLS),
  providerStrategyId: optionalText,
  enabled,
  limits,
};

const physicalRoute = z.preprocess(readRouteFields, z.object(routeFields));

const utilityRoute = z.preprocess(
  readRouteFields,
  z.object({
    ...routeFields,
    purpose: text,
    level: text,
    modelKey: text,
    /** Put into each request as they are. */
    requestOverrides: z.record(z.string(), z.unknown()).catch({}),
  }),
);

const model = z.preprocess(
  readFields,
  z.object({
    key: text,
    enabled,
    order: z.number().catch(Number.MAX_SAFE_INTEGER),
    displayName: optionalText,
    modelProvider: z.string().catch(''),
    isVl: flag,
    isReasoning: flag,
    tags: z.array(z.string()).catch([]),
    thinkingPolicy: z.preprocess(
      (value) => readFields(value) ?? {},
      z.object({
        defaultLevel: optionalText,
        levels: z.record(z.string(), z.unknown()).catch({}),
      }),
    ),
  }),
);

/** The answer of the catalogue service, or what was stored of it; undefined when it is no catalogue. */
export function readCatalog(response: unknown, scene: string): CatalogContent | undefined {
  const root = readFields(response);
  if (!root) return undefined;
  const data = readFields(root.data) ?? {};
  const scenes = [root.scenes, root.data, response].find(isRecord) ?? {};
  const version = root.catalogVersion ?? root.version ?? data.catalogVersion;
  const utilityRoutes = [root.utilityRoutes, data.utilityRoutes].find(Array.isArray);
  return {
    catalogVersion: text.safeParse(version).data ?? jsonDigest(scenes),
    models: listOf(scenes[scene])
      .flatMap((entry) => readModel(entry) ?? [])
      .toSorted((a, b) => a.order - b.order),
    utilityRoutes: listOf(utilityRoutes).flatMap(
      (route) => utilityRoute.safeParse(route).data ?? [],
    ),
    subtaskModelKeys: Object.fromEntries(
      Object.entries(readRecord(root.subtaskModelKeys)).filter(isTextEntry),
    ),
  };
}

/** One that is switched off is as good as none. */
function readModel(value: unknown): CatalogModel | undefined {
  const parsed = model.safeParse(value).data;
  if (!parsed?.enabled) return undefined;
  const { enabled: _enabled, thinkingPolicy, displayName = parsed.key, ...fields } = parsed;
  const thinkingEfforts = normalizeCatalogThinkingLevelEfforts(thinkingPolicy.levels);
  const execution = parseModelExecutionDefinition(executionOf(value as object));
  const { preferredHarness } = execution;
  return {
    ...fields,
    displayName,
    contextWindow: preferredHarness && execution.routes[preferredHarness]?.limits.contextWindow,
    thinkingEfforts,
    thinkingLevels: [...thinkingEfforts.keys()],
    defaultThinkingLevel: thinkingPolicy.defaultLevel,
    execution,
  };
}

/** The first name that the record has decides, even when nothing useful stands under it. */
function executionOf(value: object): unknown {
  const name = ['execution', 'executionRoute', 'execution_route'].find((key) => key in value);
  return name && (value as Record<string, unknown>)[name];
}

/** Routes by engine, or one route that names its engine. */
export function parseModelExecutionDefinition(value: unknown): ModelExecution {
  const fields = readFields(value) ?? {};
  const isSingle = !('routes' in fields) && !('preferredHarness' in fields);
  const preferred = isSingle ? fields.harness : fields.preferredHarness;
  const entries = isSingle ? { [String(preferred)]: value } : readRecord(fields.routes);
  const routes = MODEL_EXECUTION_HARNESSES.flatMap((harness) => {
    const route = physicalRoute.safeParse(entries[harness]).data;
    return route ? [[harness, route]] : [];
  });
  return {
    preferredHarness: MODEL_EXECUTION_HARNESSES.find((harness) => harness === preferred),
    // Switched off as a whole, it has no routes.
    routes:
      fields.enabled === undefined || fields.enabled === true ? Object.fromEntries(routes) : {},
  };
}

/** How hard the model thinks on each level that it offers. Levels that we cannot ask for are left out. */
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

/**
 * The fields of a record of the server, which spells names as `modelId` or `model_id`. The first form wins
 * where both are there, and null counts as absent.
 */
function readFields(value: unknown): Record<string, unknown> | undefined {
  if (!isRecord(value)) return undefined;
  const fields: Record<string, unknown> = {};
  for (const [key, field] of Object.entries(value)) {
    const name = key.replaceAll(/_([a-z])/g, (_match, letter: string) => letter.toUpperCase());
    if (field !== null && (name === key || !(name in fields))) fields[name] = field;
  }
  return fields;
}

function readRouteFields(value: unknown): unknown {
  const fields = readFields(value);
  return (
    fields && {
      ...fields,
      modelId: fields.modelId ?? fields.model,
      apiProtocol: fields.apiProtocol ?? fields.protocol,
    }
  );
}

function readRecord(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {};
}

function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

function isTextEntry(entry: [string, unknown]): entry is [string, string] {
  return typeof entry[1] === 'string' && entry[1] !== '';
}
