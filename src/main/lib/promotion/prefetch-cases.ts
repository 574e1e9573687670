import type { PromotionContext } from './promotion-context.ts';
import { isOfferedCase, prefetchKeyOf } from './promotion-workflow.ts';

const maxPrefetchBytes = 50 * 1024 * 1024;

/** Downloads the examples of a role, unless the user cannot take part or has taken part. */
export async function prefetchCases(context: PromotionContext, roleId: string): Promise<void> {
  const { assertCurrent, data, demoTasks, receiptKey, repository } = context;
  const hasReceipt = (): boolean => demoTasks.readReceipt(receiptKey) !== undefined;
  if (!repository.read().eligibility?.value.eligible || hasReceipt()) return;
  const { roles, cases } = await data.queryPrefetchCatalog();
  assertCurrent();
  if (hasReceipt()) return;
  // The last role collects what fits nobody else, so that few users choose it.
  const caseIds = roles.slice(0, -1).find(({ id }) => id === roleId)?.caseIds ?? [];
  await Promise.all(
    caseIds.map(async (caseId) => {
      assertCurrent();
      const offered = cases.find(({ id }) => id === caseId);
      if (!isOfferedCase(offered) || offered.material.size > maxPrefetchBytes) return;
      const { caseUrl: url, size, sha256 } = offered.material;
      const key = prefetchKeyOf(context, caseId);
      await demoTasks.prefetchTaskPackage(
        key,
        { kind: 'url', url },
        { size, sha256 },
        assertCurrent,
      );
    }),
  );
}
