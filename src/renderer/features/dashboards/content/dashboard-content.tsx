import { TrendingDown, TrendingUp } from 'lucide-react';
import { Suspense } from 'react';
import { Card } from '#renderer/platform/design/card.tsx';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { lazyView } from '#renderer/platform/design/lazy-view.tsx';
import type {
  DashboardBlock,
  DashboardContent,
  DashboardFigure,
} from '#shared/dashboards/content.ts';
import { heightOf, toReadable } from './chart-options.ts';
import { formatChange, formatValue } from './format-value.ts';
import { TableBlock } from './table.tsx';

const Chart = lazyView(() => import('./chart.tsx'));

/** Loads the code of the charts, so that they appear together with the rest. */
export const preloadCharts = Chart.preload;

interface DashboardContentProps {
  content: DashboardContent;
  /** Shows tables with all their rows, for paper. */
  isComplete?: boolean;
}

/** Draws a dashboard. Everything in it is shown as text, whatever the sheets contained. */
export function DashboardContentView({ content, isComplete = false }: DashboardContentProps) {
  const { headline, period, source, blocks } = content;
  return (
    <div className="@container flex flex-col gap-3">
      {(headline || period) && (
        <div className="selectable pb-1">
          {period && <p className="text-small text-muted">{period}</p>}
          {headline && <p className="text-title text-balance">{headline}</p>}
        </div>
      )}
      <div className="grid grid-cols-1 gap-3 @2xl:grid-cols-2">
        {blocks.map((block, index) => (
          <section
            key={index}
            className={classNames('min-w-0', isWide(blocks, index) && '@2xl:col-span-2')}
          >
            <Block block={block} isComplete={isComplete} />
          </section>
        ))}
      </div>
      {source && <p className="selectable text-small text-muted">{source}</p>}
    </div>
  );
}

/** Two charts stand side by side. One that would leave a gap beside it gets the whole width. */
function isWide(blocks: readonly DashboardBlock[], index: number): boolean {
  const isNarrow = ({ type }: DashboardBlock): boolean =>
    type !== 'figures' && type !== 'table' && type !== 'text';
  if (!isNarrow(blocks[index]!)) return true;
  let start = index;
  while (start > 0 && isNarrow(blocks[start - 1]!)) start -= 1;
  const isSecond = (index - start) % 2 === 1;
  return !isSecond && !(blocks[index + 1] && isNarrow(blocks[index + 1]!));
}

function Block({ block, isComplete }: { block: DashboardBlock; isComplete: boolean }) {
  if (block.type === 'figures') return <Figures figures={block.figures} />;
  if (block.type === 'table') {
    return (
      <Card className="overflow-hidden">
        <Title>{block.title}</Title>
        <TableBlock table={block} isComplete={isComplete} />
      </Card>
    );
  }
  if (block.type === 'text') {
    return (
      <Card className="selectable px-3.5 py-3">
        {block.title && <h3 className="mb-1 font-medium">{block.title}</h3>}
        <p className="whitespace-pre-line">{block.text}</p>
      </Card>
    );
  }
  return (
    <Card className="flex h-full flex-col">
      <Title>{block.title}</Title>
      <div className="flex grow flex-col px-3.5 pb-3">
        <Suspense fallback={<div style={{ height: heightOf(toReadable(block)) }} />}>
          <Chart chart={block} />
        </Suspense>
      </div>
    </Card>
  );
}

function Title({ children }: { children: string }) {
  return <h3 className="selectable px-3.5 pt-3 pb-2 font-medium">{children}</h3>;
}

function Figures({ figures }: { figures: readonly DashboardFigure[] }) {
  return (
    <dl className="flex flex-wrap gap-3">
      {figures.map((figure, index) => (
        <Card
          key={index}
          className={classNames(
            'selectable flex min-w-0 grow basis-[40%] flex-col px-3.5 py-3',
            // Each line is filled, also the last one.
            [3, 5, 6].includes(figures.length) ? '@2xl:basis-[28%]' : '@2xl:basis-[21%]',
          )}
        >
          <dt className="text-small text-muted">{figure.label}</dt>
          <dd className="mt-0.5 text-heading font-medium wrap-anywhere tabular-nums">
            {formatValue(figure.value, figure.format) || '–'}
          </dd>
          {(figure.change !== undefined || figure.note) && (
            <dd className="mt-1 flex flex-wrap items-center gap-x-1.5 text-small text-muted">
              {figure.change !== undefined && <Change {...figure} change={figure.change} />}
              {figure.note}
            </dd>
          )}
        </Card>
      ))}
    </dl>
  );
}

function Change({ change, isRiseBad = false }: { change: number; isRiseBad?: boolean }) {
  const Icon = change < 0 ? TrendingDown : TrendingUp;
  const isGood = change > 0 !== isRiseBad;
  const isSame = Math.abs(change) < 0.0005;
  const tone = isSame ? 'text-muted' : isGood ? 'text-success' : 'text-danger';
  return (
    <span className={classNames('inline-flex items-center gap-1 font-medium', tone)}>
      {!isSame && <Icon size={14} aria-hidden />}
      {formatChange(change)}
    </span>
  );
}
