import { useMutation, useQuery } from '@tanstack/react-query';
import { ArrowDown, ArrowUp, Blocks, Ellipsis, SearchX, Tag, Trash2 } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { maxCategoryNameLength } from '#renderer/platform/app-views/app-organisation.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { Menu, type MenuEntry } from '#renderer/platform/design/menu.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { Select } from '#renderer/platform/design/select.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { CategoryBar } from '#renderer/platform/market/category-bar.tsx';
import { MarketIcon } from '#renderer/platform/market/market-icon.tsx';
import type { InstalledAppItem } from '#shared/apps/installed-apps.ts';
import { useAppOperation, useAppOperations } from './app-operations.ts';
import { LaunchNote } from './launch-note.tsx';
import { OpenAppButton, useOpenBesideEntries } from './open-app-button.tsx';
import { BatchRemovalDialog } from './open-platform/batch-removal.tsx';
import { useAccountAccess } from './open-platform/platform-app.tsx';
import { WebApps } from './open-platform/web-apps.tsx';
import { appSorts } from './organisation.ts';
import { everything, useArrangement } from './use-arrangement.ts';
import { useChangeApp, useInstallApp, useRemoveApp, useSwitchApp } from './use-app-changes.tsx';

type Item = InstalledAppItem & { availableVersion?: string };

interface InstalledAppsProps {
  search: string;
  searchField: ReactNode;
  items: readonly Item[];
  isLoading: boolean;
  onOpen: (appId: string) => void;
  onFindMore: () => void;
}

/** Lists the installed applications as the user has arranged them. */
export function InstalledApps(props: InstalledAppsProps) {
  const { search, searchField, items, isLoading, onOpen, onFindMore } = props;
  const arrangement = useArrangement(items, search);
  const { nameOf, categories, category, shown } = arrangement;
  /** The application that goes into a new category. */
  const [filedAppId, setFiledAppId] = useState<string>();
  if (items.length === 0) {
    return (
      <>
        <DamagedApps />
        <WebApps />
        {isLoading ? (
          <SkeletonLines label={t('apps.loading')} />
        ) : (
          <NoApps onFindMore={onFindMore} />
        )}
      </>
    );
  }
  const categoryName = categories.find(({ id }) => id === category)?.name;
  return (
    <>
      <DamagedApps />
      <div className="mb-3 flex flex-wrap items-center justify-between gap-3">
        {searchField}
        <Select
          label={t('apps.sort')}
          isLabelHidden
          value={arrangement.sort}
          options={appSorts.map((value) => ({ value, label: t(`apps.sort.${value}`) }))}
          onChange={arrangement.setSort}
        />
      </div>
      {categories.length > 0 && (
        <CategoryBar
          label={t('market.categories')}
          categories={[
            { id: everything, label: t('market.all') },
            ...categories.map(({ id, name }) => ({ id, label: name })),
          ]}
          value={category}
          onChange={arrangement.choose}
        />
      )}
      {shown.length === 0 ? (
        <EmptyState icon={SearchX} title={t('apps.noMatch')} />
      ) : (
        <List label={t('apps.installedTab')} isLabelHidden>
          {shown.map((item) => (
            <AppRow
              key={item.appId}
              app={item}
              name={item.title}
              organise={listArrangeEntries(item.appId, arrangement, setFiledAppId)}
              onOpen={() => onOpen(item.appId)}
            />
          ))}
        </List>
      )}
      <WebApps />
      <BatchRemoval items={items} nameOf={nameOf} />
      {categoryName !== undefined && (
        <Button kind="quiet" size="small" onClick={arrangement.deleteCategory}>
          {t('apps.category.delete', { name: categoryName })}
        </Button>
      )}
      {filedAppId !== undefined && (
        <NewCategoryDialog
          onClose={() => setFiledAppId(undefined)}
          onCreate={(name) => {
            setFiledAppId(undefined);
            arrangement.addCategory(name, filedAppId);
          }}
        />
      )}
    </>
  );
}

function NoApps({ onFindMore }: Pick<InstalledAppsProps, 'onFindMore'>) {
  return (
    <EmptyState icon={Blocks} title={t('apps.none')} text={t('apps.none.text')}>
      <Button onClick={onFindMore}>{t('apps.none.action')}</Button>
    </EmptyState>
  );
}

/** Returns the menu entries with which the user arranges the list. */
function listArrangeEntries(
  appId: string,
  { sort, shown, categories, categoryOf, assign, move }: ReturnType<typeof useArrangement>,
  onNewCategory: (appId: string) => void,
): MenuEntry[] {
  return [
    ...(sort === 'own' && shown.length > 1
      ? [
          {
            icon: ArrowUp,
            label: t('apps.moveUp'),
            isDisabled: shown[0]?.appId === appId,
            onSelect: () => move(appId, -1),
          },
          {
            icon: ArrowDown,
            label: t('apps.moveDown'),
            isDisabled: shown.at(-1)?.appId === appId,
            onSelect: () => move(appId, 1),
          },
        ]
      : []),
    {
      icon: Tag,
      label: t('apps.category'),
      entries: [
        ...[{ id: everything, name: t('apps.category.none') }, ...categories].map((each) => ({
          label: each.name,
          isChecked: categoryOf(appId) === each.id,
          onSelect: () => assign(appId, each.id),
        })),
        'separator',
        { label: t('apps.category.new'), onSelect: () => onNewCategory(appId) },
      ],
    },
  ];
}

interface BatchRemovalProps {
  items: readonly Item[];
  nameOf: (app: Item) => string;
}

/** Lets the user remove several applications at once. */
function BatchRemoval({ items, nameOf }: BatchRemovalProps) {
  const [isOpen, setIsOpen] = useState(false);
  const { apps } = useRpc();
  const operations = useAppOperations();
  const change = useChangeApp();
  const removable = items.filter(({ canUninstall }) => canUninstall);
  return (
    <>
      {removable.length > 1 && (
        <Button kind="quiet" size="small" onClick={() => setIsOpen(true)}>
          {t('apps.batch')}
        </Button>
      )}
      {isOpen && (
        <BatchRemovalDialog
          onClose={() => setIsOpen(false)}
          apps={removable.map((item) => {
            const { appId, installationId, revision } = item;
            const name = nameOf(item);
            const start = () => apps.uninstall.mutate({ appId, installationId, revision });
            const removal = {
              appId,
              name,
              operation: 'uninstall',
              start,
              isPartOfBatch: true,
            } as const;
            return {
              key: appId,
              name,
              management: {
                identity: `${installationId} ${revision}`,
                disabled: operations.read().get(appId)?.phase === 'running',
                remove: async () => (await change(removal)) !== undefined,
              },
            };
          })}
        />
      )}
    </>
  );
}

interface AppRowProps {
  app: Item;
  name: string;
  /** The entries with which the user arranges the list. */
  organise: readonly MenuEntry[];
  onOpen: () => void;
}

function AppRow({ app, name, organise, onOpen }: AppRowProps) {
  const { appId, description, iconUrl, enabled, availableVersion, canReplace } = app;
  const isBusy = useAppOperation(appId)?.phase === 'running';
  const change = useSwitchApp(app, name);
  const update = useInstallApp(appId);
  const removal = useRemoveApp();
  const account = useAccountAccess(app, name);
  const openEntries = useOpenBesideEntries(app);
  const entries: MenuEntry[] = [
    ...openEntries,
    ...organise,
    ...account.entries,
    ...(app.canUninstall
      ? ([
          'separator',
          {
            icon: Trash2,
            label: t('apps.remove'),
            isDangerous: true,
            isDisabled: isBusy,
            onSelect: () => removal.ask(app, name),
          },
        ] as const)
      : []),
  ];
  return (
    <ListRow
      picture={<MarketIcon url={iconUrl} fallback={Blocks} />}
      title={name}
      text={<LaunchNote app={app} otherwise={description} />}
      onOpen={onOpen}
    >
      {availableVersion !== undefined && canReplace && (
        <Button
          size="small"
          isBusy={isBusy || update.isPending}
          aria-label={t('market.updateNamed', { name })}
          onClick={() => update.start({ appId, name }, { isUpdate: true })}
        >
          {t('market.update')}
        </Button>
      )}
      {app.launch.status === 'ready' && <OpenAppButton appId={appId} name={name} />}
      <Menu entries={entries} align="end">
        <IconButton icon={Ellipsis} label={t('apps.detail.more', { name })} />
      </Menu>
      <Switch
        label={name}
        isOn={change.isPending ? change.variables : enabled}
        isDisabled={isBusy && !change.isPending}
        onChange={(next) => change.mutate(next)}
      />
      {removal.dialog}
      {account.dialog}
    </ListRow>
  );
}

interface NewCategoryDialogProps {
  onCreate: (name: string) => void;
  onClose: () => void;
}

function NewCategoryDialog({ onCreate, onClose }: NewCategoryDialogProps) {
  const [name, setName] = useState('');
  return (
    <FormDialog
      title={t('apps.category.new')}
      action={t('apps.category.create')}
      isBusy={false}
      canSubmit={name.trim() !== ''}
      onSubmit={() => onCreate(name.trim())}
      onClose={onClose}
    >
      <TextField
        label={t('apps.category.name')}
        value={name}
        maxLength={maxCategoryNameLength}
        onChange={(event) => setName(event.target.value)}
      />
    </FormDialog>
  );
}

/** Offers to remove applications whose files are incomplete. */
function DamagedApps() {
  const { apps } = useRpc();
  const change = useChangeApp();
  const list = useQuery(apps.listDamaged.queryOptions());
  const remove = useMutation({
    mutationFn: ({ appId, revision }: { appId: string; revision: string }) =>
      change({
        appId,
        name: appId,
        operation: 'uninstall',
        start: () => apps.removeDamaged.mutate({ appId, revision }),
      }),
    onSettled: () => list.refetch(),
  });
  return (list.data ?? []).map(({ appId, revision, canRepair, canRemove }) => (
    <Notice
      key={appId}
      tone="warning"
      action={
        canRemove && (
          <Button isBusy={remove.isPending} onClick={() => remove.mutate({ appId, revision })}>
            {t('apps.remove.action')}
          </Button>
        )
      }
    >
      {t(canRepair ? 'apps.damaged.repair' : 'apps.damaged', { name: appId })}
    </Notice>
  ));
}
