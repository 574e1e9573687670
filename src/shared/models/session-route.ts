import * as z from 'zod';
import type { ModelExecutionRouteV1 } from '../profile/model-route.ts';
import {
  MODEL_API_PROTOCOLS,
  MODEL_CATALOG_SOURCES,
  MODEL_EXECUTION_HARNESSES,
} from '../profile/schema/execution-modes.ts';

export type ModelExecutionHarness = (typeof MODEL_EXECUTION_HARNESSES)[number];
export type ModelApiProtocol = (typeof MODEL_API_PROTOCOLS)[number];

const text = z.string().min(1);
const tokens = z.int().positive().optional();

/**
 * The engine and the model that a conversation works with, and the catalogue that they were taken from.
 * Stored with the conversation, so that it goes on as it began.
 */
const storedRoute = z.lazy(() =>
  z.object({
    version: z.literal(2),
    /** The model as the user chose it. */
    modeKey: text,
    harness: z.enum(MODEL_EXECUTION_HARNESSES),
    engineId: text.optional(),
    /** The model as its server calls it. */
    modelId: text,
    apiProtocol: z.enum(MODEL_API_PROTOCOLS),
    providerStrategyId: text.optional(),
    limits: z.object({
      contextWindow: tokens,
      maxInputTokens: tokens,
      maxOutputTokens: tokens,
    }),
    catalogVersion: text,
    catalogScopeId: text,
    catalogProvider: text.optional(),
    routeSource: text,
    catalogSource: z.enum(MODEL_CATALOG_SOURCES),
    resolvedAt: z.iso.datetime(),
  }),
);

export type ModelExecutionRouteV2 = Readonly<z.output<typeof storedRoute>>;
export type ModelLimits = ModelExecutionRouteV2['limits'];

/** The stored route; undefined when it cannot be used. */
export function readModelExecutionRouteV2(value: unknown): ModelExecutionRouteV2 | undefined {
  return storedRoute.safeParse(value).data;
}

/** The same for readers that know only the first form. */
export function toModelExecutionRouteV1(route: ModelExecutionRouteV2): ModelExecutionRouteV1 {
  const { modeKey, harness, modelId, apiProtocol, routeSource, resolvedAt } = route;
  return {
    version: 1,
    modeKey,
    harness,
    ...(harness !== 'dovri-cli' && { engineId: harness }),
    modelId,
    apiProtocol,
    source: routeSource,
    resolvedAt,
  };
}

export const reasoningEfforts = ['low', 'medium', 'high'] as const;
export type ReasoningEffort = (typeof reasoningEfforts)[number];

/** How much the model thinks, as the user chose it for one route. */
const storedThinking = z.lazy(() =>
  z.object({
    level: text,
    /** Null when the model is not told to think. */
    effort: z.enum(reasoningEfforts).nullable(),
    route: z.object({
      modeKey: text,
      harness: z.enum(MODEL_EXECUTION_HARNESSES),
      modelId: text,
      catalogScopeId: text,
    }),
  }),
);

export type ModelThinking = Readonly<z.output<typeof storedThinking>>;

export function readModelThinking(value: unknown): ModelThinking | undefined {
  return storedThinking.safeParse(value).data;
}
