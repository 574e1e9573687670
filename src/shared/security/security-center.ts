import * as z from 'zod';

export const maxBulkDeleteThreshold = 50_000;

export const securitySettingsSchema = z.object({
  vzxStrictReadControl: z.boolean(),
  sensitiveDataDetectionEnabled: z.boolean(),
  fileDeleteProtectionEnabled: z.boolean(),
  bulkDeleteProtectionEnabled: z.boolean(),
  bulkDeleteThreshold: z.number(),
});

export const riskLevelSchema = z.enum(['low', 'medium', 'high']);

export const recordQuerySchema = z.object({
  category: z.string().optional(),
  riskLevel: riskLevelSchema.optional(),
  /** In milliseconds since the epoch. */
  since: z.number().optional(),
  limit: z.int().min(1).max(200),
  offset: z.int().min(0),
});

export type SecuritySettings = z.infer<typeof securitySettingsSchema>;
export type RiskLevel = z.infer<typeof riskLevelSchema>;
export type RecordQuery = z.infer<typeof recordQuerySchema>;
