import * as z from 'zod';

export const discoveryBudgetHeader = 'x-internal-tool-discovery-budget';
export const defaultDiscoveryLimits = { pageSize: 5, maxCandidates: 10 };

const budgetSchema = z
  .strictObject({
    maxCandidates: z.int().min(1).max(100),
    pageSize: z.int().min(1),
    resultTargetTokens: z.int().min(1).max(2_097_152),
  })
  .refine(({ pageSize, maxCandidates }) => pageSize <= maxCandidates);

/** Limits how much a search for connector tools returns to one engine session. */
export type McpToolDiscoveryBudget = z.infer<typeof budgetSchema>;

/** Returns undefined for anything but an exact budget. */
export function normalizeMcpToolDiscoveryBudget(
  value: unknown,
): McpToolDiscoveryBudget | undefined {
  return Object.freeze(budgetSchema.safeParse(value).data);
}
