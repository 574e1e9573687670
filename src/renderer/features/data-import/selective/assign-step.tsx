import { Tabs } from '#renderer/platform/design/tabs.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { selectiveCategories } from '#shared/data-import/selective-requests.ts';
import { AssignedShares } from './assigned-shares.tsx';
import { localize } from './distribution-texts.ts';
import { ItemFilters } from './item-filters.tsx';
import { ItemList } from './item-list.tsx';
import type { SelectiveMigration } from './use-selective-migration.ts';

/** Lets the user give single tasks to other accounts. */
export function AssignStep(migration: SelectiveMigration) {
  const { controller, state } = migration;
  const { view, page, category } = state;
  if (!view || !page) return null;
  const categories = selectiveCategories.filter((kind) => view.counts[kind] > 0);
  const content = (
    <>
      <ItemFilters {...migration} view={view} />
      <ItemList {...migration} page={page} view={view} />
    </>
  );
  return (
    <>
      <AssignedShares view={view} pages={state.assignedPages} />
      {categories.length > 1 ? (
        <Tabs
          label={t('selectiveMigration.assign.category')}
          value={category === 'all' ? 'chats' : category}
          tabs={categories.map((kind) => ({
            id: kind,
            label:
              kind === 'extensions' && view.extensionLabel
                ? localize(view.extensionLabel)
                : t(`selectiveMigration.assign.${kind}`),
            content,
          }))}
          onChange={(kind) => void controller.loadPage(kind)}
        />
      ) : (
        content
      )}
    </>
  );
}
