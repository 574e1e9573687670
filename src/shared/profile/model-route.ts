import * as z from 'zod';
import { isRecord } from '../json.ts';
import {
  MODEL_API_PROTOCOLS,
  MODEL_CATALOG_SOURCES,
  MODEL_EXECUTION_HARNESSES,
} from './schema/execution-modes.ts';

/** The first stored format of a conversation's engine and model. */
export type ModelExecutionRouteV1 = z.output<typeof storedRoute>;

/** A route comes from one of the catalogues, or from a conversation that began before there were routes. */
const MODEL_ROUTE_SOURCES: readonly string[] = [...MODEL_CATALOG_SOURCES, 'legacy'];

const storedRoute = z.lazy(() =>
  z.object({
    version: z.literal(1),
    modeKey: z.string(),
    harness: z.enum(MODEL_EXECUTION_HARNESSES),
    engineId: z.string().optional(),
    modelId: z.string(),
    apiProtocol: z.enum(MODEL_API_PROTOCOLS).optional(),
    source: z.string().refine((source) => MODEL_ROUTE_SOURCES.includes(source)),
    resolvedAt: z.string().refine((date) => !Number.isNaN(Date.parse(date))),
  }),
);

/** Returns the normalised route, or undefined if the stored value is unusable. Never throws. */
export function readModelExecutionRouteV1(value: unknown): ModelExecutionRouteV1 | undefined {
  if (!isRecord(value)) return undefined;
  // Some versions wrote the field names in snake case.
  const read = (name: string, older: string): unknown => value[name] || value[older] || undefined;
  const stored = storedRoute.safeParse({
    version: value.version,
    modeKey: read('modeKey', 'mode_key'),
    harness: value.harness,
    engineId: read('engineId', 'engine_id'),
    modelId: read('modelId', 'model_id'),
    apiProtocol: read('apiProtocol', 'api_protocol'),
    source: value.source || undefined,
    resolvedAt: read('resolvedAt', 'resolved_at'),
  });
  if (!stored.success) return undefined;
  const { engineId, ...route } = stored.data;
  if (route.harness === 'dovri-cli') return route;
  const isSameEngine = engineId === undefined || engineId === route.harness;
  return isSameEngine ? { ...route, engineId: route.harness } : undefined;
}
