import type { QueryClient, QueryKey } from '@tanstack/react-query';

/** Puts every cached query under the key into the error state at once, so that no old balance stays visible. */
export function WalletAccess(
  queryClient: QueryClient,
  queryKey: QueryKey,
  error: Error = Object.assign(new Error('Wallet access denied'), { data: { code: 'FORBIDDEN' } }),
): void {
  void queryClient.cancelQueries({ queryKey }, { silent: true, revert: false });
  for (const query of queryClient.getQueryCache().findAll({ queryKey })) {
    if (query.state.error === error && query.state.data === undefined) continue;
    query.setState({ data: undefined, error, status: 'error', fetchStatus: 'idle' });
  }
}
