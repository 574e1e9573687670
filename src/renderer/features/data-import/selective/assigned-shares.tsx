import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { joinNames } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type {
  SelectivePage,
  SelectivePreviewView,
} from '#shared/data-import/selective-requests.ts';
import { historyDistribution, targetName } from './distribution-texts.ts';

const shownNames = 3;

interface AssignedSharesProps {
  view: SelectivePreviewView;
  /** The first items of each target. */
  pages: Readonly<Record<string, SelectivePage>>;
}

/** Shows what each account gets as things stand. */
export function AssignedShares({ view, pages }: AssignedSharesProps) {
  return (
    <List label={t('selectiveMigration.assign.shares')}>
      {view.targets.map((target) => {
        const share = view.distribution.find(({ targetRef }) => targetRef === target.targetRef);
        const names = share && describeItems(pages[target.targetRef]);
        return (
          <ListRow
            key={target.targetRef}
            title={targetName(target)}
            text={
              share && (
                <>
                  {historyDistribution(share, view.extensionLabel)}
                  {names && <span className="block truncate">{names}</span>}
                </>
              )
            }
          />
        );
      })}
    </List>
  );
}

function describeItems(page: SelectivePage | undefined): string | undefined {
  if (!page || page.items.length === 0) return undefined;
  const shown = page.items
    .slice(0, shownNames)
    .map(({ name }) => name ?? t('selectiveMigration.assign.untitled'));
  const names = joinNames(shown);
  const count = page.total - shown.length;
  return count > 0 ? t('selectiveMigration.assign.more', { names, count }) : names;
}
