import * as z from 'zod/mini';

/** Names one period in which cloud work ran for one identity. Work of another period is stale. */
export const cloudScopeSchema = z.strictObject({ runtimeId: z.string(), generation: z.int() });
export type CloudScope = z.infer<typeof cloudScopeSchema>;

export function sameCloudScope(a: CloudScope | undefined, b: CloudScope | undefined): boolean {
  return a !== undefined && a.runtimeId === b?.runtimeId && a.generation === b.generation;
}
