import { ChevronLeft, ChevronRight } from 'lucide-react';
import { Fragment } from 'react';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { Select } from '#renderer/platform/design/select.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import {
  type SelectiveItem,
  type SelectivePage,
  selectivePageSize,
  type SelectivePreviewView,
} from '#shared/data-import/selective-requests.ts';
import { CheckedRow } from '../checked-row.tsx';
import { groupHeader, targetName } from './distribution-texts.ts';
import { itemKey } from './preview-rules.ts';
import type { SelectiveMigration } from './use-selective-migration.ts';

interface ItemListProps extends SelectiveMigration {
  page: SelectivePage;
  view: SelectivePreviewView;
}

/** Lists a page of tasks, and gives the selected ones to an account. */
export function ItemList({ controller, state, page, view }: ItemListProps) {
  const { selected, busy } = state;
  const { items, total } = page;
  if (items.length === 0) {
    return (
      <p role="status" className="py-6 text-center text-muted">
        <span className="block font-medium text-ink">{t('selectiveMigration.assign.none')}</span>
        {t('selectiveMigration.assign.noneText')}
      </p>
    );
  }
  const keys = items.map(itemKey);
  const isAllSelected = keys.every((key) => selected.has(key));
  const toggle = (key: string): void => {
    const others = [...selected].filter((other) => other !== key);
    controller.select(others.length < selected.size ? others : [...others, key]);
  };
  const turnTo = (next: number): void => void controller.loadPage(state.category, next);
  const describe = (item: SelectiveItem): string => {
    const target = view.targets.find(({ targetRef }) => targetRef === item.targetRef);
    return target ? targetName(target) : t('selectiveMigration.assign.open');
  };
  return (
    <>
      <CheckedRow
        title={t('selectiveMigration.assign.all')}
        isChecked={isAllSelected}
        onChange={() => controller.select(isAllSelected ? [] : keys)}
      />
      <div className="my-1 border-y border-line py-1">
        {items.map((item, index) => {
          const header = groupHeader(view, item, items[index - 1]);
          const key = itemKey(item);
          return (
            <Fragment key={key}>
              {header && <h3 className="pt-2 pb-1 font-medium">{header}</h3>}
              <CheckedRow
                title={item.name ?? t('selectiveMigration.assign.untitled')}
                text={describe(item)}
                isChecked={selected.has(key)}
                onChange={() => toggle(key)}
              />
            </Fragment>
          );
        })}
      </div>
      <div className="flex min-h-10 flex-wrap items-center gap-2">
        {selected.size > 0 && (
          <>
            <span role="status">
              {t('selectiveMigration.assign.selected', { count: selected.size })}
            </span>
            <Select
              label={t('selectiveMigration.assign.to')}
              isLabelHidden
              value={undefined}
              placeholder={t('selectiveMigration.assign.choose')}
              options={view.targets.map((target) => ({
                value: target.targetRef,
                label: targetName(target),
              }))}
              onChange={(targetRef) => void controller.assign(targetRef)}
            />
          </>
        )}
        {total > items.length && <PageTurner page={page} isBusy={busy} onTurn={turnTo} />}
      </div>
    </>
  );
}

interface PageTurnerProps {
  page: SelectivePage;
  isBusy: boolean;
  onTurn: (offset: number) => void;
}

function PageTurner({ page: { items, offset, total }, isBusy, onTurn }: PageTurnerProps) {
  return (
    <div className="ml-auto flex items-center gap-1 text-small text-muted">
      {t('selectiveMigration.assign.page', {
        from: offset + 1,
        to: offset + items.length,
        total,
      })}
      <IconButton
        icon={ChevronLeft}
        label={t('selectiveMigration.assign.previous')}
        disabled={isBusy || offset === 0}
        onClick={() => onTurn(Math.max(0, offset - selectivePageSize))}
      />
      <IconButton
        icon={ChevronRight}
        label={t('selectiveMigration.assign.next')}
        disabled={isBusy || offset + items.length >= total}
        onClick={() => onTurn(offset + selectivePageSize)}
      />
    </div>
  );
}
