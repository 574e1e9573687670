import { RotateCw, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { SearchField } from '#renderer/platform/design/search-field.tsx';
import { t } from '#renderer/platform/locale/t.ts';

interface ContentToolbarProps {
  /** Shows the filter and the refresh button. */
  hasContent: boolean;
  filter: string;
  onFilter: (filter: string) => void;
  isRefreshing: boolean;
  onRefresh: () => void;
  children: ReactNode;
}

export function ContentToolbar(props: ContentToolbarProps) {
  const { hasContent, filter, onFilter, isRefreshing, onRefresh, children } = props;
  return (
    <div className="mb-3 flex flex-wrap items-center gap-2">
      <h2 className="font-medium">{t('knowledgeBase.documents')}</h2>
      <div className="flex-1" />
      {hasContent && (
        <>
          <SearchField label={t('knowledgeBase.search')} value={filter} onChange={onFilter} />
          {filter && (
            <IconButton
              icon={X}
              label={t('knowledgeBase.search.clear')}
              onClick={() => onFilter('')}
            />
          )}
          <IconButton
            icon={RotateCw}
            label={t('knowledgeBase.refresh')}
            disabled={isRefreshing}
            className={classNames(isRefreshing && '[&_svg]:animate-spin')}
            onClick={onRefresh}
          />
        </>
      )}
      {children}
    </div>
  );
}
