import { useQuery } from '@tanstack/react-query';
import { TRPCClientError } from '@trpc/client';
import { useState } from 'react';
import { usePageServices, usePageSession } from '#renderer/platform/identity/page-context.ts';
import { useIndustryCode } from '#renderer/platform/market/industry.ts';
import { isIdentityStale, readRpcErrorDetails } from '#renderer/platform/rpc/error-classifiers.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import { backoffDelay } from '#shared/async/backoff.ts';
import { isRecord } from '#shared/json.ts';

const staleAfterMs = 5 * 60_000;
const maxRetries = 2;

/** Returns the options of the query for the market's categories, which depend on the industry. */
export function skillCategoryDictionaryQuery(
  { skills }: Pick<RpcApi, 'skills'>,
  industryCode: string | undefined,
) {
  const sourceKey = industryCode ?? '';
  return {
    queryKey: ['skill-market-category-dictionary', sourceKey],
    staleTime: staleAfterMs,
    queryFn: async ({ signal }: { signal?: AbortSignal }) => {
      const input = industryCode ? { industryCode } : undefined;
      const answer = await skills.getMarketCategoryDictionary.query(input, { signal });
      if (answer.sourceKey !== sourceKey) {
        throw new Error('Skill category source changed during request');
      }
      return answer;
    },
    retry: shouldRetry,
    retryDelay: (failureCount: number) => backoffDelay(failureCount, { firstMs: 1000 }),
  };
}

/** Retries unless the market has refused the request itself. `failureCount` starts at 0. */
function shouldRetry(failureCount: number, error: unknown): boolean {
  if (failureCount >= maxRetries || isIdentityStale(error)) return false;
  const categoryStatus = Number(readRpcErrorDetails(error)?.httpStatus);
  if (categoryStatus) return categoryStatus >= 500;
  if (!(error instanceof TRPCClientError) || !isRecord(error.data)) return true;
  const status = Number(error.data.httpStatus);
  return !(status >= 400 && status < 500);
}

/**
 * Returns the market's categories. `selectionKey` changes with the industry and the identity; a category that
 * was selected under another key no longer applies.
 */
export function useSkillCategoryDictionary() {
  const { rpc } = usePageSession();
  const { identity } = usePageServices();
  const industryCode = useIndustryCode();
  const sourceKey = industryCode ?? '';
  const [source, setSource] = useState({ sourceKey, generation: identity.identityEpoch });
  if (source.sourceKey !== sourceKey) {
    setSource({ sourceKey, generation: identity.identityEpoch });
  }
  const query = useQuery(skillCategoryDictionaryQuery(rpc, industryCode));
  return { ...query, selectionKey: JSON.stringify([source.sourceKey, source.generation]) };
}
