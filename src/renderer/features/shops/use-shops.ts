import { useMutation, useQueryClient } from '@tanstack/react-query';
import type { FailureTexts } from '#renderer/platform/design/failure-text.ts';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';

export type ShopsData = Awaited<ReturnType<RpcApi['shops']['get']['query']>>;
export type Shop = ShopsData['shops'][number];
export type ShopRequest = Parameters<RpcApi['shops']['update']['mutate']>[0];

export const shopFailureTexts: FailureTexts = {
  busy: 'shops.failure.busy',
  limit: 'shops.failure.limit',
  invalid: 'shops.failure.invalid',
  unavailable: 'shops.failure.unavailable',
  MERCHANT_ENVIRONMENT_CHANGED: 'shops.failure.unavailable',
  read_failed: 'shops.failure.read',
  upload_failed: 'shops.failure.upload',
  evidence_file_size: 'shops.failure.size',
  evidence_file_type: 'shops.failure.type',
};

/** Returns a function that changes the shops and shows the result in the list. */
export function useShopRequest(): (request: ShopRequest) => Promise<ShopsData> {
  const { shops } = useRpc();
  const queryClient = useQueryClient();
  return async (request) => {
    const data = await shops.update.mutate(request);
    queryClient.setQueryData(shops.get.queryOptions().queryKey, data);
    if (data.notice) toast.success(t('shops.reward.received'));
    return data;
  };
}

/** Callers show a failure themselves. */
export function useShopUpdate() {
  return useMutation({ mutationFn: useShopRequest(), meta: { showsFailure: true } });
}
