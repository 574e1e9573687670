import { useSuspenseQuery } from '@tanstack/react-query';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { formatDay, withLabel } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';

const days = 30;

/** Shows on which days something was remembered. */
export function ActivityChart() {
  const { awareness } = useRpc();
  const chart = useSuspenseQuery(awareness.getMemoryChart.queryOptions({ days })).data;
  const stats = useSuspenseQuery(awareness.getNudgeStats.queryOptions()).data;
  const count = chart.reduce((sum, { saved }) => sum + saved, 0);
  const highest = Math.max(1, ...chart.map(({ saved }) => saved));
  if (Object.values(stats).every((value) => value === 0)) return null;
  return (
    <figure className="mb-8">
      <figcaption className="mb-2 font-medium">{t('memory.activity.chart', { count })}</figcaption>
      <div className="flex h-12 items-end gap-0.5 border-b border-line" aria-hidden>
        {chart.map(({ date, saved }) => (
          <span
            key={date}
            title={withLabel(formatDay(new Date(`${date}T00:00`)), String(saved))}
            className="flex-1 rounded-t-sm bg-accent"
            style={{ height: `${(saved / highest) * 100}%` }}
          />
        ))}
      </div>
      <p className="mt-2 text-small text-muted">{t('memory.activity.totals', stats)}</p>
    </figure>
  );
}
