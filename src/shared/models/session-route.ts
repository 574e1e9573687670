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

/** The engine and model of a conversation, and the catalogue that they were resolved from. */
const storedRoute = z.lazy(() =>
  z.object({
    version: z.literal(2),
    /** The key of the model that the user chose. */
    modeKey: text,
    harness: z.enum(MODEL_EXECUTION_HARNESSES),
    engineId: text.optional(),
    /** The id that the model's server expects. */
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

/** Parses a stored route. Returns undefined if it is invalid. */
export function readModelExecutionRouteV2(value: unknown): ModelExecutionRouteV2 | undefined {
  return storedRoute.safeParse(value).data;
}

/** Converts a route for readers that know only version 1. */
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

/** The thinking level that the user chose, tied to the route that it was chosen on. */
const storedThinking = z.lazy(() =>
  z.object({
    level: text,
    /** Null if no reasoning effort is requested. */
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
