import { useState } from 'react';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';

/** Runs the page that a dashboard brings, on an origin of its own, without the bridge and the network. */
export function OwnPage({ id, name }: { id: string; name: string }) {
  const [page, setPage] = useState<{ address: string } | { error: unknown }>();
  useSubscription(
    useRpc().dashboards.preview,
    { id },
    { onData: setPage, onError: (error) => setPage({ error }) },
  );
  if (!page) return <SkeletonLines label={t('design.loading')} />;
  if ('error' in page) return <ErrorState error={page.error} />;
  return (
    <iframe
      // Another address in the same frame would be a step to which the window could go back.
      key={page.address}
      title={name}
      src={window.shell?.toPageAddress(page.address)}
      sandbox="allow-scripts allow-same-origin"
      className="min-h-0 flex-1 bg-[white] scheme-light"
    />
  );
}
