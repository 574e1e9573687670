import { useQueryClient } from '@tanstack/react-query';
import { Plus, UsersRound } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { PageIntro } from '#renderer/platform/design/page-intro.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { getDesktopApi } from '#renderer/platform/desktop/desktop-api.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { observeSpaceListLoadTimings } from '#renderer/platform/spaces/connectors/list-load-timings.ts';
import { useSpaceScope } from '#renderer/platform/spaces/use-space-scope.ts';
import {
  useSpaceChanges,
  useUnreadSpaces,
} from '#renderer/platform/spaces/watch/use-collaboration.ts';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { SpaceDialog } from './space-dialog.tsx';
import { SpaceIcon } from './space-icon.tsx';
import { useSpaceList } from './use-spaces.ts';

/** Lists the spaces in which the user works together with others. */
export function SpaceHome() {
  useReportedLoadTimes();
  const spaces = useSpaceList();
  const unread = useUnreadSpaces();
  const [isCreating, setIsCreating] = useState(false);
  useSpaceChanges(() => void spaces.refetch());
  const createButton = (
    <Button kind="primary" icon={Plus} onClick={() => setIsCreating(true)}>
      {t('spaces.create')}
    </Button>
  );
  return (
    <>
      <MainHeader title={t('spaces.title')} />
      <div className="flex min-h-0 flex-1 flex-col overflow-y-auto">
        <div className="mx-auto flex w-full max-w-4xl flex-1 flex-col px-6 pt-2 pb-8">
          {spaces.isPending && <SkeletonLines label={t('design.loading')} />}
          {spaces.isLoadingError && (
            <ErrorState error={spaces.error} onRetry={() => void spaces.refetch()} />
          )}
          {spaces.data?.length === 0 && (
            <EmptyState icon={UsersRound} title={t('spaces.empty')} text={t('spaces.text')}>
              {createButton}
            </EmptyState>
          )}
          {spaces.data && spaces.data.length > 0 && (
            <>
              <PageIntro text={t('spaces.text')}>{createButton}</PageIntro>
              <List isLabelHidden label={t('spaces.title')}>
                {spaces.data.map((space) => {
                  const { id, name, description, member_count: count } = space;
                  const members = t('spaces.memberCount', { count });
                  return (
                    <ListRow
                      key={id}
                      picture={<SpaceIcon space={space} size={32} />}
                      title={name}
                      text={[members, description].filter(Boolean).join(' · ')}
                      onOpen={() => mainNavigation.navigate({ type: 'spaces', id })}
                    >
                      {unread.has(id) && (
                        <span
                          role="img"
                          aria-label={t('spaces.unread')}
                          className="size-2 shrink-0 rounded-full bg-accent"
                        />
                      )}
                    </ListRow>
                  );
                })}
              </List>
            </>
          )}
        </div>
      </div>
      {isCreating && <SpaceDialog onClose={() => setIsCreating(false)} />}
    </>
  );
}

/** Adds the time that the list takes to load to the measurements of the page's speed. */
function useReportedLoadTimes(): void {
  const queryClient = useQueryClient();
  const scope = useSpaceScope();
  useEffect(
    () =>
      observeSpaceListLoadTimings(queryClient.getQueryCache(), scope, () => (report) => {
        const { outcome, durationMs } = report;
        const name = `space_list_${outcome}`;
        getDesktopApi().sendRumCustomEvent?.({
          name,
          group: 'spaces',
          value: Math.round(durationMs),
        });
      }),
    [queryClient, scope],
  );
}
