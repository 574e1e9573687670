import type { EChartsCoreOption } from 'echarts/core';
import type { DashboardChart } from '#shared/dashboards/content.ts';
import { formatCategories, formatValue } from './format-value.ts';

/** The charts are SVG, so the theme's variables work in them and they follow it by themselves. */
const strong = ['accent', 'tint-orange', 'tint-blue', 'tint-purple', 'tint-yellow', 'tint-pink'];
const colors = [
  ...strong.map((name) => `var(--${name})`),
  ...strong.map((name) => `color-mix(in oklab, var(--${name}) 45%, var(--raised))`),
];

const text = { color: 'var(--muted)', fontSize: 12 };
const line = { lineStyle: { color: 'var(--line)' } };

/** Hovering must not compute lighter colours, because those of variables are unknown. */
const steady = { emphasis: { disabled: true } };

/** More shares than this cannot be told apart. */
const maxShares = 8;
/** Narrower names would break in the middle of a word. */
const minNameWidth = 52;

function isRound({ type }: DashboardChart): boolean {
  return type === 'pie' || type === 'doughnut';
}

/** Returns the chart with readable dates, and as bars if its shares could not be read from a circle. */
export function toReadable(chart: DashboardChart): DashboardChart {
  const { series, categories } = chart;
  const isCircle =
    series.length === 1 &&
    categories.length <= maxShares &&
    series[0]!.values.every((value) => (value ?? 0) >= 0);
  return {
    ...chart,
    categories: formatCategories(categories),
    ...(isRound(chart) && !isCircle && { type: 'bar' }),
  };
}

/** Returns the height in pixels. Horizontal bars need a line for each category. */
export function heightOf({ type, categories, series, stacked }: DashboardChart): number {
  if (type !== 'bar') return 240;
  const barsPerCategory = stacked ? 1 : series.length;
  return Math.max(240, categories.length * (14 + 14 * barsPerCategory) + 16);
}

/** Returns what needs a legend, with the colours. */
export function legendOf(chart: DashboardChart): { name: string; color: string }[] {
  const { categories, series } = chart;
  if (!isRound(chart) && series.length === 1) return [];
  const names = isRound(chart) ? categories : series.map(({ name }) => name);
  return names.map((name, index) => ({ name, color: colors[index % colors.length]! }));
}

/** `fontFamily` must be a plain value, because texts are measured with it. */
export function toChartOptions(
  chart: DashboardChart,
  { fontFamily, width }: { fontFamily: string; width: number },
): EChartsCoreOption {
  const show = (value: unknown): string =>
    formatValue(typeof value === 'number' ? value : null, chart.format);
  return {
    animation: false,
    color: colors,
    textStyle: { ...text, fontFamily },
    // The page draws it, so that it can wrap.
    legend: { show: false },
    tooltip: {
      trigger: isRound(chart) ? 'item' : 'axis',
      // The other mode builds markup.
      renderMode: 'richText',
      confine: true,
      backgroundColor: 'var(--raised)',
      borderColor: 'var(--line-strong)',
      borderWidth: 1,
      shadowBlur: 0,
      shadowOffsetX: 0,
      shadowOffsetY: 0,
      textStyle: { ...text, color: 'var(--ink)' },
      axisPointer: { type: 'line', lineStyle: { color: 'var(--line-strong)' } },
      valueFormatter: show,
    },
    ...(isRound(chart) ? toShares(chart) : toAxes(chart, width)),
  };
}

function toShares({ type, categories, series, format }: DashboardChart): EChartsCoreOption {
  const values = series[0]?.values ?? [];
  return {
    series: [
      {
        type: 'pie',
        radius: type === 'pie' ? '80%' : ['52%', '80%'],
        itemStyle: { borderColor: 'var(--raised)', borderWidth: 2 },
        label: {
          ...text,
          color: 'var(--ink)',
          formatter: ({ value, percent }: { value: number; percent: number }) =>
            `${formatValue(value, format, 'short')} · ${Math.round(percent)}%`,
        },
        labelLine: { length: 8, length2: 6, lineStyle: { color: 'var(--line-strong)' } },
        data: categories.map((name, index) => ({ name, value: values[index] ?? 0 })),
        ...steady,
      },
    ],
  };
}

function toAxes(chart: DashboardChart, width: number): EChartsCoreOption {
  const { type, categories, series, format, stacked } = chart;
  const isBar = type === 'bar';
  const isTrend = type === 'line' || type === 'area';
  const isLabelled = !isTrend && !stacked && series.length === 1 && categories.length <= 12;
  const isWhole = series.every(({ values }) => values.every((value) => Number.isInteger(value)));
  const categoryAxis = {
    type: 'category',
    data: categories,
    inverse: isBar,
    boundaryGap: !isTrend,
    axisTick: { show: false },
    axisLine: line,
    axisLabel: {
      ...text,
      hideOverlap: true,
      ...(isBar && { width: Math.min(180, width * 0.35), overflow: 'truncate' }),
      ...(type === 'column' && categories.length <= 12 && fitNames(categories, width)),
      // The newest value is the one that counts.
      ...(isTrend && { showMaxLabel: true, alignMinLabel: 'left', alignMaxLabel: 'right' }),
    },
  };
  const valueAxis = {
    type: 'value',
    splitNumber: 4,
    splitLine: line,
    // There are no half orders.
    ...(isWhole && format !== 'percent' && { minInterval: 1 }),
    axisLabel: {
      ...text,
      hideOverlap: true,
      formatter: (value: number) => formatValue(value, format, 'short'),
    },
    // The labels of the bars say the same.
    ...(isLabelled && isBar && { show: false }),
  };
  const roundTo = (value: number | null): number[] => {
    if (stacked) return [0, 0, 0, 0];
    const isNegative = (value ?? 0) < 0;
    if (isBar) return isNegative ? [3, 0, 0, 3] : [0, 3, 3, 0];
    return isNegative ? [0, 0, 3, 3] : [3, 3, 0, 0];
  };
  return {
    grid: {
      top: isLabelled && !isBar ? 20 : 10,
      right: isBar ? 48 : 12,
      bottom: 4,
      // The names are a little wider than they are measured.
      left: isBar ? 10 : 4,
      outerBoundsMode: 'same',
    },
    xAxis: isBar ? valueAxis : categoryAxis,
    yAxis: isBar ? categoryAxis : valueAxis,
    series: series.map(({ name, values }) => ({
      name,
      data: isTrend
        ? values
        : values.map((value) => ({ value, itemStyle: { borderRadius: roundTo(value) } })),
      type: isTrend ? 'line' : 'bar',
      ...(stacked && { stack: 'all' }),
      ...(isTrend && {
        symbol: 'circle',
        symbolSize: 5,
        showSymbol: categories.length <= 31,
        lineStyle: { width: 2 },
      }),
      ...(type === 'area' && { areaStyle: { opacity: 0.14 } }),
      ...(!isTrend && { barMaxWidth: isBar ? 16 : 36 }),
      ...(isLabelled && {
        label: {
          ...text,
          show: true,
          position: isBar ? 'right' : 'top',
          formatter: ({ value }: { value: number | null }) => formatValue(value, format, 'short'),
        },
      }),
      ...steady,
    })),
  };
}

/** Lets all names below columns be read: in several lines or, where words would break, at an angle. */
function fitNames(categories: readonly string[], width: number): object {
  const free = (width - 60) / categories.length - 8;
  const longest = Math.max(...categories.map((name) => name.length)) * 7;
  const all = { interval: 0, hideOverlap: false };
  if (free >= minNameWidth) return { ...all, width: free, overflow: 'break', lineHeight: 15 };
  return longest > free ? { ...all, rotate: 40, width: 90, overflow: 'truncate' } : {};
}
