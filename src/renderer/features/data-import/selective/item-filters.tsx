import { useEffect, useRef, useState } from 'react';
import { SearchField } from '#renderer/platform/design/search-field.tsx';
import { Select } from '#renderer/platform/design/select.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type {
  SelectiveFilters,
  SelectivePreviewView,
} from '#shared/data-import/selective-requests.ts';
import type { SelectiveMigration } from './use-selective-migration.ts';

const allProjects = 'all';
const monthMs = 30 * 24 * 60 * 60 * 1000;

type Period = 'anyTime' | 'month' | 'older';
const periods: readonly Period[] = ['anyTime', 'month', 'older'];

/** Narrows the list down by words, project and time. */
export function ItemFilters({
  controller,
  state,
  view,
}: SelectiveMigration & { view: SelectivePreviewView }) {
  const { category, keyword, projectId, from, to, busy } = state;
  const [typed, setTyped] = useState(keyword);
  const searched = useRef(keyword);
  const filters = { keyword: typed, projectId, from, to };
  const apply = (change: Partial<SelectiveFilters>): void => {
    searched.current = typed;
    void controller.loadPage(category, 0, { ...filters, ...change });
  };
  // What is typed while a page loads is searched for after it.
  useEffect(() => {
    if (!busy && searched.current !== typed) apply({});
  });
  const period: Period = from !== null ? 'month' : to !== null ? 'older' : 'anyTime';
  const choosePeriod = (next: Period): void => {
    const monthAgo = Date.now() - monthMs;
    apply({
      from: next === 'month' ? monthAgo : null,
      to: next === 'older' ? monthAgo : null,
    });
  };
  return (
    <div className="mb-3 flex flex-wrap items-center gap-2">
      <SearchField
        label={t('selectiveMigration.assign.search')}
        value={typed}
        onChange={setTyped}
      />
      {view.projects.length > 0 && (
        <Select
          label={t('selectiveMigration.assign.project')}
          isLabelHidden
          value={projectId ?? allProjects}
          options={[
            { value: allProjects, label: t('selectiveMigration.assign.allProjects') },
            ...view.projects.map(({ id, name }) => ({ value: id, label: name })),
          ]}
          onChange={(id) => apply({ projectId: id === allProjects ? null : id })}
        />
      )}
      <Select
        label={t('selectiveMigration.assign.time')}
        isLabelHidden
        value={period}
        options={periods.map((value) => ({
          value,
          label: t(`selectiveMigration.assign.${value}`),
        }))}
        onChange={choosePeriod}
      />
    </div>
  );
}
