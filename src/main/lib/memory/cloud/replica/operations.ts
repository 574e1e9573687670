import * as z from 'zod';
import { reflectionBodySchema, reflectionReceiptSchema } from '#shared/memory/cloud-records.ts';

export const operationSchema = z.object({
  /** Identifies the plan that the operation carries out. */
  inputHash: z.string(),
  reflection: z.object({
    datasetId: z.string(),
    plan: z.object({
      method: z.string(),
      path: z.string(),
      headers: z.record(z.string(), z.string()),
      json: reflectionBodySchema,
    }),
    /** Set once the service has accepted the plan. */
    receipt: reflectionReceiptSchema.optional(),
  }),
  result: z
    .object({ success: z.boolean(), outcome: z.string(), error: z.string().optional() })
    .optional(),
});
export type CloudOperation = z.infer<typeof operationSchema>;

/** The operations by their keys, in the order in which the keys were added. */
export const operationsSchema = z.record(z.string(), operationSchema);
export type CloudOperations = z.infer<typeof operationsSchema>;

const maxFinished = 512;

/** Removes the oldest finished operations. Successful imports stay, because they must never be repeated. */
export function pruneOperations(operations: CloudOperations): CloudOperations {
  const finished = Object.entries(operations).filter(([, { result, reflection }]) => {
    const isImport = reflection.plan.json.migration_sources !== undefined;
    return result && !(result.success && isImport);
  });
  const removed = new Set(
    finished.slice(0, Math.max(0, finished.length - maxFinished)).map(([key]) => key),
  );
  return Object.fromEntries(Object.entries(operations).filter(([key]) => !removed.has(key)));
}
