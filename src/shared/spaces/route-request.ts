import * as z from 'zod/mini';
import { driveCollectionSchema } from './drive.ts';
import { isAdmittedRoute } from './routes.ts';
import { spaceScopeSchema } from './scope.ts';

/** One collection of a space's drive, and the account that works with it. */
export const spaceDriveContextSchema = z.object({
  scope: spaceScopeSchema,
  spaceId: z.string().check(z.minLength(1)),
  collection: driveCollectionSchema,
});
export type SpaceDriveContext = z.infer<typeof spaceDriveContextSchema>;

const exchange = {
  /** Relative to the API, with an optional query. */
  path: z.string(),
  method: z.enum(['GET', 'POST', 'PUT', 'PATCH', 'DELETE']),
  body: z.optional(z.json()),
  multipart: z.optional(
    z.array(z.object({ name: z.string(), filename: z.string(), base64: z.base64() })),
  ),
  idempotencyKey: z.optional(z.string()),
  timeoutMs: z.optional(z.int().check(z.positive())),
};

const anyRouteRequestSchema = z.discriminatedUnion('service', [
  z.object({ service: z.literal('space'), scope: spaceScopeSchema, ...exchange }),
  z.object({ service: z.literal('drive'), context: spaceDriveContextSchema, ...exchange }),
]);
export type SpaceRouteRequest = z.infer<typeof anyRouteRequestSchema>;

/** A request that a page has the main process send to the space service. */
export const spaceRouteRequestSchema = anyRouteRequestSchema.check(
  z.refine(isAdmittedRoute, 'Unsupported collaboration-space route'),
);

/** The answer of the service, also when it has refused the request. */
export interface SpaceResponse {
  /** True for a status of 2xx. */
  ok: boolean;
  status: number;
  /** The parsed body, or undefined if it is not JSON. */
  data: unknown;
  requestId?: string;
}
