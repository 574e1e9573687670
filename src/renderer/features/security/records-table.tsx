import { keepPreviousData, useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { Select } from '#renderer/platform/design/select.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { Status } from '#renderer/platform/design/status.tsx';
import { formatMoment } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { RecordQuery, RiskLevel } from '#shared/security/security-center.ts';
import { SECURITY_SCREEN_EVENTS } from '#shared/tracking-events/security.ts';
import { useSecurityRecordsTracking } from './security-tracking.ts';

interface Row {
  id: number;
  title: string;
  details: string;
  createdAt: number;
  riskLevel: RiskLevel;
}

interface RecordsTableProps {
  table: 'protections' | 'approvals';
  load: (query: RecordQuery) => Promise<{ rows: Row[]; total: number }>;
}

const pageSize = 10;
const risks = ['all', 'high', 'medium', 'low'] as const;
const categories = ['all', 'sensitive_data', 'local_file'] as const;
const tones = { low: 'ok', medium: 'warning', high: 'error' } as const;

type Filters = {
  risk: (typeof risks)[number];
  category: (typeof categories)[number];
};

export function RecordsTable({ table, load }: RecordsTableProps) {
  const [filters, setFilters] = useState<Filters>({ risk: 'all', category: 'all' });
  const [page, setPage] = useState(0);
  const { CENTER_RECORDS_VIEW, CENTER_RECORDS_FILTER } = SECURITY_SCREEN_EVENTS;
  const tracking = useSecurityRecordsTracking(
    table,
    true,
    CENTER_RECORDS_VIEW,
    CENTER_RECORDS_FILTER,
    filters,
  );
  const query = {
    riskLevel: filters.risk === 'all' ? undefined : filters.risk,
    category: filters.category === 'all' ? undefined : filters.category,
    limit: pageSize,
    offset: page * pageSize,
  };
  const { data, error, refetch } = useQuery({
    queryKey: ['security-records', table, query],
    queryFn: () => load(query),
    placeholderData: keepPreviousData,
    gcTime: 0,
  });
  const filter = (change: Partial<Filters>): void => {
    setFilters({ ...filters, ...change });
    setPage(0);
    tracking.filterChanged();
  };
  const turnTo = (next: number): void => {
    setPage(next);
    tracking.action('paginate', next + 1);
  };
  if (error) return <ErrorState error={error} onRetry={() => void refetch()} />;
  if (!data) return <SkeletonLines label={t('design.loading')} />;
  return (
    <>
      <div className="mb-3 flex flex-wrap gap-2">
        <RecordFilters
          filters={filters}
          hasCategories={table === 'protections'}
          onChange={filter}
        />
        {data.total > pageSize && (
          <div className="ml-auto flex gap-2">
            <Button disabled={page === 0} onClick={() => turnTo(page - 1)}>
              {t('securityCenter.records.newer')}
            </Button>
            <Button
              disabled={query.offset + pageSize >= data.total}
              onClick={() => turnTo(page + 1)}
            >
              {t('securityCenter.records.older')}
            </Button>
          </div>
        )}
      </div>
      {data.rows.length === 0 ? (
        <p className="py-6 text-center text-muted">{t('securityCenter.records.empty')}</p>
      ) : (
        <List isLabelHidden label={t(`securityCenter.records.${table}`)}>
          {data.rows.map((row) => (
            <RecordRow key={row.id} {...row} />
          ))}
        </List>
      )}
    </>
  );
}

interface RecordFiltersProps {
  filters: Filters;
  hasCategories: boolean;
  onChange: (change: Partial<Filters>) => void;
}

function RecordFilters({ filters, hasCategories, onChange }: RecordFiltersProps) {
  return (
    <>
      <Select
        isLabelHidden
        label={t('securityCenter.records.risk')}
        value={filters.risk}
        options={risks.map((value) => ({
          value,
          label: t(`securityCenter.records.risk.${value}`),
        }))}
        onChange={(risk) => onChange({ risk })}
      />
      {hasCategories && (
        <Select
          isLabelHidden
          label={t('securityCenter.records.category')}
          value={filters.category}
          options={categories.map((value) => ({
            value,
            label: t(`securityCenter.records.category.${value}`),
          }))}
          onChange={(category) => onChange({ category })}
        />
      )}
    </>
  );
}

function RecordRow({ title, details, createdAt, riskLevel }: Row) {
  const date = new Date(createdAt);
  return (
    <ListRow
      title={title}
      text={
        <span className="selectable wrap-anywhere" title={details}>
          {details}
        </span>
      }
    >
      <div className="flex shrink-0 flex-col items-end text-small text-muted">
        <Status tone={tones[riskLevel]}>{t(`securityCenter.records.risk.${riskLevel}`)}</Status>
        <time dateTime={date.toISOString()}>{formatMoment(date)}</time>
      </div>
    </ListRow>
  );
}
