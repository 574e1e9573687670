import * as z from 'zod';
import { isRecord } from '../json.ts';
import { MODEL_API_PROTOCOLS, MODEL_EXECUTION_HARNESSES } from './schema/execution-modes.ts';

/** Which engine and model a conversation works with, as the first versions stored it. */
export type ModelExecutionRouteV1 = z.output<typeof storedRoute>;

const storedRoute = z.lazy(() =>
  z.object({
    version: z.literal(1),
    modeKey: z.string(),
    harness: z.enum(MODEL_EXECUTION_HARNESSES),
    engineId: z.string().optional(),
    modelId: z.string(),
    apiProtocol: z.enum(MODEL_API_PROTOCOLS).optional(),
    source: z.string(),
    resolvedAt: z.string().refine((date) => !Number.isNaN(Date.parse(date))),
  }),
);

/** The stored route; undefined when it cannot be used, which is as good as none. */
export function readModelExecutionRouteV1(value: unknown): ModelExecutionRouteV1 | undefined {
  if (!isRecord(value)) return undefined;
  // Some writers spelt the fields with underscores.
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
