import { BarChart, LineChart, PieChart } from 'echarts/charts';
import { GridComponent, LegendComponent, TooltipComponent } from 'echarts/components';
import { type EChartsType, init, use } from 'echarts/core';
import { SVGRenderer } from 'echarts/renderers';
import { useEffect, useMemo, useRef, useState } from 'react';
import { classNames } from '#renderer/platform/design/class-names.ts';
import type { DashboardChart } from '#shared/dashboards/content.ts';
import { heightOf, legendOf, toChartOptions, toReadable } from './chart-options.ts';
import { formatValue } from './format-value.ts';

/** Draws a chart that fills its card. Screen readers get its numbers as a table. */
export default function Chart({ chart: given }: { chart: DashboardChart }) {
  const chart = useMemo(() => toReadable(given), [given]);
  const frame = useRef<HTMLDivElement>(null);
  const drawing = useRef<EChartsType>(undefined);
  const [hidden, setHidden] = useState<readonly string[]>([]);
  const legend = legendOf(chart);
  useEffect(() => {
    const element = frame.current!;
    use([
      BarChart,
      LineChart,
      PieChart,
      GridComponent,
      LegendComponent,
      TooltipComponent,
      SVGRenderer,
    ]);
    const own = init(element, null, { renderer: 'svg' });
    drawing.current = own;
    const { fontFamily } = getComputedStyle(element);
    const draw = (): void =>
      own.setOption(toChartOptions(chart, { fontFamily, width: own.getWidth() }));
    draw();
    const observer = new ResizeObserver(() => {
      const { clientWidth, clientHeight } = element;
      // It also reports the size that the chart has begun with.
      if (own.getWidth() === clientWidth && own.getHeight() === clientHeight) return;
      own.resize();
      draw();
    });
    observer.observe(element);
    return () => {
      observer.disconnect();
      own.dispose();
    };
  }, [chart]);
  useEffect(() => {
    if (legend.length === 0) return;
    const selected = Object.fromEntries(legend.map(({ name }) => [name, !hidden.includes(name)]));
    drawing.current!.setOption({ legend: { selected } });
    // oxlint-disable-next-line react/exhaustive-deps -- the legend belongs to the chart
  }, [chart, hidden]);
  const toggle = (name: string): void =>
    setHidden((names) =>
      names.includes(name) ? names.filter((each) => each !== name) : [...names, name],
    );
  return (
    <>
      {legend.length > 0 && (
        <div className="mb-2 flex flex-wrap gap-x-3.5 gap-y-0.5 text-small text-muted">
          {legend.map(({ name, color }, index) => (
            <button
              key={index}
              type="button"
              aria-pressed={!hidden.includes(name)}
              className={classNames(
                'flex max-w-full items-center gap-1.5 hover:text-ink',
                hidden.includes(name) && 'line-through',
              )}
              onClick={() => toggle(name)}
            >
              <span className="size-2 shrink-0 rounded-full" style={{ background: color }} />
              <span className="truncate">{name}</span>
            </button>
          ))}
        </div>
      )}
      <div className="relative grow" style={{ minHeight: heightOf(chart) }}>
        <div ref={frame} data-chart aria-hidden className="absolute inset-0" />
      </div>
      <ChartNumbers chart={chart} />
    </>
  );
}

function ChartNumbers({ chart: { title, categories, series, format } }: { chart: DashboardChart }) {
  return (
    <table className="sr-only">
      <caption>{title}</caption>
      <thead>
        <tr>
          <td />
          {series.map(({ name }, index) => (
            <th key={index} scope="col">
              {name}
            </th>
          ))}
        </tr>
      </thead>
      <tbody>
        {categories.map((category, index) => (
          <tr key={index}>
            <th scope="row">{category}</th>
            {series.map(({ values }, column) => (
              <td key={column}>{formatValue(values[index] ?? null, format)}</td>
            ))}
          </tr>
        ))}
      </tbody>
    </table>
  );
}
