import * as z from 'zod';
import { isRecord } from '#shared/json.ts';
import { modelApiFormatSchema } from '#shared/model-api/model-api-format.ts';
import type { ModelExecutionHarness, ModelLimits } from '#shared/models/session-route.ts';
import {
  MODEL_API_PROTOCOLS,
  MODEL_EXECUTION_HARNESSES,
} from '#shared/profile/schema/execution-modes.ts';
import {
  fieldsOf,
  filledText,
  optionalText,
  positiveInteger,
  readFields,
} from './server-fields.ts';

/** Describes how one engine reaches a model. */
export type PhysicalModelRoute = Readonly<z.output<typeof physicalRoute>>;
/** Describes the model for a background purpose. */
export type UtilityModelRoute = Readonly<z.output<typeof utilityRoute>>;

export interface ModelExecutionDefinition {
  preferredHarness?: ModelExecutionHarness;
  routes: Readonly<Partial<Record<ModelExecutionHarness, PhysicalModelRoute>>>;
  /** Lists the engines whose route cannot be used. */
  routeIssues?: Readonly<Partial<Record<ModelExecutionHarness, 'disabled' | 'invalid'>>>;
  preferredRouteDisabled?: true;
  source: 'server';
}

const optionalTokens = positiveInteger.optional().catch(undefined);
const limits = z.object({
  contextWindow: optionalTokens,
  maxInputTokens: optionalTokens,
  maxOutputTokens: optionalTokens,
});

/** Returns undefined if no limit is valid. */
export function parseLimits(value: unknown): ModelLimits | undefined {
  const parsed = limits.safeParse(readFields(value)).data;
  return parsed && Object.values(parsed).some(Boolean) ? parsed : undefined;
}

const routeFields = {
  modelId: filledText,
  apiProtocol: z.enum(MODEL_API_PROTOCOLS),
  providerStrategyId: optionalText,
  /** A missing value means enabled. Any other value than true means disabled. */
  enabled: z.boolean().catch(false).default(true),
  source: z.literal('server'),
  limits: z.unknown().transform(parseLimits).optional(),
};

const physicalRoute = z.object(routeFields);

const utilityRoute = z.object({
  ...routeFields,
  // The utility model client speaks only these protocols.
  apiProtocol: modelApiFormatSchema,
  purpose: filledText,
  level: z.enum(['standard', 'lite']),
  modelKey: filledText,
  /** Merged into the body of every request. */
  requestOverrides: z
    .record(z.string(), z.unknown())
    .refine((overrides) => Object.keys(overrides).length > 0)
    .optional()
    .catch(undefined),
});

export function parsePhysicalModelRoute(value: unknown): PhysicalModelRoute | undefined {
  return physicalRoute.safeParse(readRouteFields(value)).data;
}

export function parseUtilityModelRoute(value: unknown): UtilityModelRoute | undefined {
  return utilityRoute.safeParse(readRouteFields(value)).data;
}

function readRouteFields(value: unknown): unknown {
  const fields = readFields(value);
  return (
    fields && {
      ...fields,
      source: 'server',
      modelId: fields.modelId ?? fields.model,
      apiProtocol: fields.apiProtocol ?? fields.protocol,
    }
  );
}

/** Reads a model's execution definition from the first known key that is present, whatever its value. */
export function parseExecution(model: object): {
  definition?: ModelExecutionDefinition;
  /** True if the preferred engine or its route is missing, or if any route is invalid. */
  invalidServerRoute: boolean;
} {
  const name = ['execution', 'executionRoute', 'execution_route'].find((key) => key in model);
  if (!name) return { invalidServerRoute: false };
  const definition = parseModelExecutionDefinition((model as Record<string, unknown>)[name]);
  const { preferredHarness, routes, routeIssues = {} } = definition;
  return {
    definition,
    invalidServerRoute:
      !preferredHarness ||
      !routes[preferredHarness] ||
      Object.values(routeIssues).includes('invalid'),
  };
}

/** Reads either a map of routes by engine, or a single route that names its engine. */
export function parseModelExecutionDefinition(value: unknown): ModelExecutionDefinition {
  const record = isRecord(value) ? value : {};
  const fields = fieldsOf(value);
  const hasRoutes = ['routes', 'preferredHarness', 'preferred_harness'].some(
    (key) => key in record,
  );
  const preferred = hasRoutes ? fields.preferredHarness : fields.harness;
  const routesRecord = isRecord(fields.routes) ? fields.routes : {};
  const entries = hasRoutes ? routesRecord : { [String(preferred)]: record };

  const routes: Partial<Record<ModelExecutionHarness, PhysicalModelRoute>> = {};
  const routeIssues: Partial<Record<ModelExecutionHarness, 'disabled' | 'invalid'>> = {};
  for (const harness of MODEL_EXECUTION_HARNESSES) {
    if (!(harness in entries)) continue;
    const route = parsePhysicalModelRoute(entries[harness]);
    if (route) routes[harness] = route;
    if (isSwitchedOff(entries[harness])) routeIssues[harness] = 'disabled';
    else if (!route) routeIssues[harness] = 'invalid';
  }
  const isPreferredOff = isSwitchedOff(record) || isSwitchedOff(entries[String(preferred)]);
  return {
    preferredHarness: MODEL_EXECUTION_HARNESSES.find((harness) => harness === preferred),
    routes,
    source: 'server',
    ...(Object.keys(routeIssues).length > 0 && { routeIssues }),
    ...(isPreferredOff && { preferredRouteDisabled: true }),
  };
}

function isSwitchedOff(value: unknown): boolean {
  return isRecord(value) && value.enabled === false;
}
