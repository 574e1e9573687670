import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { Ellipsis, Images, MessageSquarePlus, Plus } from 'lucide-react';
import { useRef } from 'react';
import { attachToOpenComposer } from '#renderer/platform/composer/incoming-files.ts';
import { FileInput } from '#renderer/platform/design/file-input.tsx';
import { Button } from '#renderer/platform/design/button.tsx';
import { CardGrid } from '#renderer/platform/design/card.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { Menu } from '#renderer/platform/design/menu.tsx';
import { PageIntro } from '#renderer/platform/design/page-intro.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { Tabs } from '#renderer/platform/design/tabs.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { MarketIconGradient } from '#renderer/platform/market/stacked-icon.tsx';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { MainView } from '#renderer/platform/workbench/navigation.ts';
import { referenceKitDisplayName } from '#shared/reference-kits/names.ts';
import { KitCard } from './kit-card.tsx';
import { countFiles, KitPage } from './kit-page.tsx';
import { kitFailureTexts, readResult } from './kit-results.ts';
import { KitMarket, MarketKitPage } from './kit-market.tsx';
import { useBeginTask, useKitActions } from './use-kit-actions.tsx';

type TabId = 'market' | 'mine';

const openTab = (tab: TabId): void => {
  mainNavigation.navigate({ type: 'reference-kits', tab });
};
const openKit = (tab: TabId, id: string): void => {
  mainNavigation.navigate({ type: 'reference-kits', tab, id });
};

/** Lists the user's reference kits and those of the market, or shows one of them. */
export default function ReferenceKitsView({ view }: { view: MainView<'reference-kits'> }) {
  const { referenceKits } = useRpc();
  const queryClient = useQueryClient();
  // Agents make and change kits too.
  useSubscription(referenceKits.onChanged, undefined, {
    onData() {
      void queryClient.invalidateQueries(referenceKits.list.queryFilter());
      void queryClient.invalidateQueries(referenceKits.detail.queryFilter());
    },
  });
  const { id } = view;
  const tab = view.tab === 'market' ? 'market' : 'mine';
  const onBack = (): void => openTab(tab);
  return (
    <>
      <MarketIconGradient />
      <MainHeader title={t('referenceKits.title')} />
      <div className="flex min-h-0 flex-1 flex-col overflow-y-auto">
        <div className="mx-auto flex w-full max-w-4xl flex-1 flex-col px-6 pt-2 pb-8">
          {id !== undefined && tab === 'mine' && <OwnKitPage key={id} name={id} onBack={onBack} />}
          {id !== undefined && tab === 'market' && (
            <MarketKitPage key={id} id={id} onBack={onBack} />
          )}
          {id === undefined && (
            <>
              <PageIntro text={t('referenceKits.text')}>
                <CreateButton />
              </PageIntro>
              <Tabs
                label={t('referenceKits.tabs')}
                value={tab}
                onChange={openTab}
                tabs={[
                  { id: 'mine', label: t('referenceKits.mine'), content: <OwnKits /> },
                  {
                    id: 'market',
                    label: t('referenceKits.market'),
                    content: <KitMarket onOpen={(kit) => openKit('market', kit)} />,
                  },
                ]}
              />
            </>
          )}
        </div>
      </div>
    </>
  );
}

/** Lets the user choose the files of a kit, and begins a task that makes it from them. */
function CreateButton() {
  const beginTask = useBeginTask();
  const picker = useRef<HTMLInputElement>(null);
  const create = (files: readonly File[]): void => {
    if (files.length === 0) return;
    beginTask({ text: t('referenceKits.create.prompt'), mentions: [] });
    // The message box of the new task appears with the next frames.
    requestAnimationFrame(() => requestAnimationFrame(() => attachToOpenComposer(files)));
  };
  return (
    <>
      <FileInput ref={picker} multiple onChoose={create} />
      <Button kind="primary" icon={Plus} onClick={() => picker.current?.click()}>
        {t('referenceKits.create')}
      </Button>
    </>
  );
}

function OwnKits() {
  const { referenceKits } = useRpc();
  const language = useAtomValue(languageAtom);
  const { listActions, dialog } = useKitActions();
  const list = useQuery({
    ...referenceKits.list.queryOptions(),
    select: readResult,
    refetchOnMount: 'always',
  });
  if (list.isPending) return <SkeletonLines label={t('design.loading')} />;
  if (list.isError) {
    return (
      <ErrorState error={list.error} texts={kitFailureTexts} onRetry={() => void list.refetch()} />
    );
  }
  const { items } = list.data;
  if (items.length === 0) {
    return (
      <EmptyState
        icon={Images}
        title={t('referenceKits.empty')}
        text={t('referenceKits.empty.text')}
      />
    );
  }
  return (
    <>
      <CardGrid label={t('referenceKits.mine')}>
        {items.map((kit) => {
          const name = referenceKitDisplayName(kit, language);
          return (
            <KitCard
              key={kit.id}
              title={name}
              text={kit.description}
              note={countFiles(kit.resourceCount)}
              cover={kit.covers[0]}
              preview={kit.markdownPreview}
              onOpen={() => openKit('mine', kit.id)}
            >
              <Menu align="end" entries={listActions(kit)}>
                <IconButton
                  icon={Ellipsis}
                  size="small"
                  label={t('referenceKits.actions', { name })}
                />
              </Menu>
            </KitCard>
          );
        })}
      </CardGrid>
      {dialog}
    </>
  );
}

function OwnKitPage({ name, onBack }: { name: string; onBack: () => void }) {
  const { referenceKits } = useRpc();
  const language = useAtomValue(languageAtom);
  const { listActions, use, dialog } = useKitActions();
  const detail = useQuery({
    ...referenceKits.detail.queryOptions({ name }),
    select: readResult,
    refetchOnMount: 'always',
  });
  if (detail.isPending) return <SkeletonLines label={t('design.loading')} />;
  if (detail.isError) {
    return <ErrorState error={detail.error} texts={kitFailureTexts} onRetry={onBack} />;
  }
  const kit = detail.data;
  const label = t('referenceKits.actions', { name: referenceKitDisplayName(kit, language) });
  return (
    <>
      <KitPage
        kit={kit}
        onBack={onBack}
        actions={
          <>
            <Menu align="end" entries={listActions(kit, onBack)}>
              <IconButton icon={Ellipsis} label={label} />
            </Menu>
            <Button kind="primary" icon={MessageSquarePlus} onClick={() => use(kit)}>
              {t('referenceKits.use')}
            </Button>
          </>
        }
      />
      {dialog}
    </>
  );
}
