import { UsersRound } from 'lucide-react';
import { useEffect } from 'react';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { MainView } from '#renderer/platform/workbench/navigation.ts';
import { teamSpacesFlag } from '#shared/spaces/flag.ts';
import { SpaceHome } from './home.tsx';
import { OpenSpace } from './open-space.tsx';

export default function SpacesView({ view }: { view: MainView<'spaces'> }) {
  const { id } = view;
  useReturnToListWithIdentity(view);
  if (!useFeatureFlag(teamSpacesFlag)) {
    return (
      <>
        <MainHeader title={t('spaces.title')} />
        <EmptyState icon={UsersRound} title={t('spaces.needsOrganisation')} />
      </>
    );
  }
  return id === undefined ? <SpaceHome /> : <OpenSpace key={id} spaceId={id} />;
}

/** Closes an open space when the user switches to another account, which does not have it. */
function useReturnToListWithIdentity(view: MainView): void {
  const session = usePageSession();
  useEffect(
    () => () => {
      if (!session.isCurrent()) mainNavigation.leave(view, { type: 'spaces' });
    },
    [session, view],
  );
}
