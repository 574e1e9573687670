import { useMutation } from '@tanstack/react-query';
import { Blocks, Cable, Sparkles } from 'lucide-react';
import { ActionCard, CardGrid } from '#renderer/platform/design/card.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { FeaturedItem } from '#shared/home/content.ts';

const icons = { skill: Sparkles, connector: Cable, expertKit: Blocks };

const failures = {
  HOMEPAGE_IDENTITY_MISMATCH: 'home.featured.unavailable',
  HOMEPAGE_MARKET_UNAVAILABLE: 'home.featured.unavailable',
  HOMEPAGE_NOT_FOUND: 'home.featured.unavailable',
  HOMEPAGE_UNSUPPORTED: 'home.featured.unavailable',
} as const;

/** Shows what the market features. A click leads to the item's page, where the user can install it. */
export default function FeaturedItems({ items }: { items: readonly FeaturedItem[] }) {
  const { homeContent } = useRpc();
  const open = useMutation({
    async mutationFn({ kind, id, marketId }: FeaturedItem) {
      if (kind === 'connector')
        return mainNavigation.navigate({ type: 'connectors', tab: 'market' });
      const place = { tab: 'market', source: 'market' };
      if (kind === 'skill')
        return mainNavigation.navigate({ type: 'skills', ...place, id: marketId });
      const ids = { uuid: id, externalRef: marketId };
      const { pluginId } = await homeContent.openFeaturedPlugin.mutate(ids);
      mainNavigation.navigate({ type: 'plugins', ...place, id: pluginId });
    },
    onError: (error) => showErrorToast(error, failures),
  });
  return (
    <CardGrid label={t('home.subject.featured')}>
      {items.map((item) => (
        <ActionCard
          key={item.id}
          icon={icons[item.kind]}
          title={item.name}
          text={item.description}
          onClick={() => open.mutate(item)}
        />
      ))}
    </CardGrid>
  );
}
