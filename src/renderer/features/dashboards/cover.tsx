import { useQuery } from '@tanstack/react-query';
import { ChartColumn } from 'lucide-react';
import { useEffect, useState } from 'react';
import { cardFrame } from '#renderer/platform/design/card.tsx';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { Picture } from '#renderer/platform/design/picture.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { DashboardView, OpenDashboard } from '#shared/dashboards/records.ts';
import { drawCover, Paper, type PaperPage } from './paper.tsx';
import { formatMoment } from './refresh.tsx';

/** The user reads the dashboard first. */
const coverDelayMs = 1500;

/** Draws a picture of an open dashboard for the list, unless there is one of this state. */
export function CoverMaker({ dashboard }: { dashboard: OpenDashboard }) {
  const { id, name, content, updatedAt } = dashboard;
  const { dashboards } = useRpc();
  const [isDue, setIsDue] = useState(false);
  const { data: cover } = useQuery({
    ...dashboards.getCover.queryOptions({ id, updatedAt: updatedAt ?? '' }),
    enabled: updatedAt !== null,
  });
  const isMissing = cover === null && updatedAt !== null;
  useEffect(() => {
    if (!isMissing) return undefined;
    const timer = setTimeout(() => setIsDue(true), coverDelayMs);
    return () => clearTimeout(timer);
  }, [isMissing, updatedAt]);
  const save = async (page: PaperPage): Promise<void> => {
    setIsDue(false);
    // The list does without a picture, for example of a text that XML cannot hold.
    const png = await drawCover(page).catch(() => undefined);
    if (png && updatedAt) await dashboards.saveCover.mutate({ id, updatedAt, png }).catch(() => {});
  };
  if (!isDue || !content) return null;
  return <Paper name={name} content={content} isCover onDrawn={(page) => void save(page)} />;
}

/** Opens a dashboard from the list. */
export function DashboardCard({ dashboard }: { dashboard: DashboardView }) {
  const { id, name, updatedAt, status } = dashboard;
  const { data: cover } = useQuery({
    ...useRpc().dashboards.getCover.queryOptions({ id, updatedAt: updatedAt ?? '' }),
    enabled: updatedAt !== null,
    refetchOnMount: 'always',
  });
  return (
    <li>
      <button
        type="button"
        className={classNames(
          cardFrame,
          'flex size-full flex-col overflow-hidden text-left transition-colors hover:border-line-strong',
        )}
        onClick={() => mainNavigation.navigate({ type: 'dashboards', id })}
      >
        <span className="flex aspect-8/5 w-full items-center justify-center border-b border-line bg-sunken text-faint">
          {cover ? (
            <Picture
              src={cover}
              alt=""
              className="size-full object-cover object-top [[data-theme=dark]_&]:brightness-80"
            />
          ) : (
            <ChartColumn size={28} aria-hidden />
          )}
        </span>
        <span className="w-full px-3.5 py-2.5">
          <span className="block truncate">{name}</span>
          <span className="block truncate text-small text-muted">
            {updatedAt && t('dashboards.updated', { time: formatMoment(updatedAt) })}
            {status === 'unavailable' && t('dashboards.unreadable')}
          </span>
        </span>
      </button>
    </li>
  );
}
