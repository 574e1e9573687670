import { BarChart, LineChart, PieChart } from 'echarts/charts';
import { GridComponent, LegendComponent, TooltipComponent } from 'echarts/components';
import { init, use } from 'echarts/core';
import { SVGRenderer } from 'echarts/renderers';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { DashboardChart, DashboardContent } from '#shared/dashboards/content.ts';
import type { OpenDashboard } from '#shared/dashboards/records.ts';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { useMainView } from '#renderer/platform/workbench/navigation.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { heightOf, toChartOptions, toReadable } from './content/chart-options.ts';
import { DashboardContentView } from './content/dashboard-content.tsx';
import { formatValue } from './content/format-value.ts';
import { Dashboard } from './dashboard.tsx';
import DashboardsView from './dashboards-view.tsx';

const markup = '<img src=x onerror=alert(1)>';
const id = '0b54a1de-64a6-4c0e-9d6f-1f5a7c0e2b11';

test('draws every kind of chart, with names from a sheet as text', () => {
  use([
    BarChart,
    LineChart,
    PieChart,
    GridComponent,
    LegendComponent,
    TooltipComponent,
    SVGRenderer,
  ]);
  for (const type of ['column', 'bar', 'line', 'area', 'pie', 'doughnut'] as const) {
    const chart: DashboardChart = {
      type,
      title: 'Sales',
      format: 'EUR',
      categories: [markup, '台灯'],
      series: [
        { name: markup, values: [1200, null] },
        { name: 'Market', values: [3, 4] },
      ],
    };
    const size = { width: 600, height: heightOf(chart) };
    const drawing = init(null, null, { renderer: 'svg', ssr: true, ...size });
    drawing.setOption(toChartOptions(chart, { fontFamily: 'sans-serif', width: 600 }));
    const picture = drawing.renderToSVGString();
    drawing.dispose();
    // The legend names the shares.
    expect.soft(picture.includes('&lt;img'), type).toBe(!/pie|doughnut/.test(type));
    expect.soft(picture, type).toContain('var(--accent)');
    expect.soft(picture, type).not.toContain('<img');
  }
});

test('draws shares as bars if a circle could not show them, and dates as people write them', () => {
  const draw = (values: number[], categories = values.map((_, index) => `Product ${index}`)) =>
    toReadable({ type: 'pie', title: 'Sales', categories, series: [{ name: 'Sales', values }] });
  expect(draw([5, 3]).type).toBe('pie');
  expect(draw([5, -3]).type).toBe('bar');
  expect(draw(Array.from({ length: 9 }, () => 1)).type).toBe('bar');
  const cases = [
    [
      ['2026-11-30', '2026-12-01'],
      ['Nov 30', 'Dec 1'],
    ],
    [
      ['2026-12-31', '2027-01-01'],
      ['Dec 31, 2026', 'Jan 1, 2027'],
    ],
    [
      ['2026-11', '2026-12'],
      ['Nov 2026', 'Dec 2026'],
    ],
    [
      ['2026-11-30', 'Total'],
      ['2026-11-30', 'Total'],
    ],
    [
      ['2026-13-45', '2026-11-30'],
      ['2026-13-45', '2026-11-30'],
    ],
  ] as const;
  for (const [given, shown] of cases) expect(draw([1, 2], [...given]).categories).toEqual(shown);
});

test.each([
  [1234.5, 'EUR', 'figure', '€1,235'],
  [640, 'EUR', 'figure', '€640'],
  [1234.5, 'EUR', 'exact', '€1,234.50'],
  [123_456_789_012_345, 'CNY', 'figure', '¥123.5T'],
  [-3, 'EUR', 'whole', '-€3'],
  [2026, undefined, 'plain', '2026'],
  [0.00042, undefined, 'figure', '0.00042'],
  [0.0004, 'percent', 'exact', '0.04%'],
  ['2026-10-19', undefined, 'exact', 'Oct 19, 2026'],
  ['=SUM(A1:A9)', 'EUR', 'figure', '=SUM(A1:A9)'],
  [null, 'EUR', 'figure', ''],
] as const)('writes %j with the format %s (%s) as %s', (value, format, precision, expected) => {
  expect(formatValue(value, format, precision)).toBe(expected);
});

test('shows figures and sorts a table, with empty cells last in both directions', async () => {
  const content: DashboardContent = {
    blocks: [
      {
        type: 'figures',
        figures: [
          { label: 'Revenue', value: 27_480.5, format: 'EUR', change: 0.117 },
          { label: 'Returns', value: 0.034, format: 'percent', change: -0.5, isRiseBad: true },
        ],
      },
      {
        type: 'table',
        title: 'Late payers',
        columns: [{ name: 'Customer' }, { name: 'Amount', format: 'EUR' }],
        rows: [
          [markup, 90],
          ['Harbour', null],
          ['Blue Door', 1250],
          ['Ann', 940.5],
        ],
      },
    ],
  };
  const { user, getByRole, getAllByRole, getByText } = await renderScreen(
    <DashboardContentView content={content} />,
  );
  getByText('€27,481');
  getByText('+12%');
  getByText('3.4%');
  const names = (): (string | null)[] =>
    getAllByRole('cell').flatMap(({ textContent }, index) => (index % 2 ? [] : [textContent]));
  expect(names()).toEqual([markup, 'Harbour', 'Blue Door', 'Ann']);
  await user.click(getByRole('button', { name: 'Amount' }));
  expect(names()).toEqual(['Blue Door', 'Ann', markup, 'Harbour']);
  await user.click(getByRole('button', { name: 'Amount' }));
  expect(names()).toEqual([markup, 'Ann', 'Blue Door', 'Harbour']);
});

test('offers to pause and stop a refresh, and says when it fails', async () => {
  const dashboard: OpenDashboard = {
    id,
    name: 'Sales',
    status: 'ready',
    createdAt: '2026-11-23T08:00:00.000Z',
    updatedAt: '2026-11-23T08:00:00.000Z',
    content: { blocks: [{ type: 'text', text: 'All quiet' }] },
    hasOwnPage: false,
    chatId: null,
    folder: 'Sales',
    refresh: {
      taskId: 'task-1',
      schedule: { kind: 'cron', expr: '0 9 * * *' },
      isPaused: false,
      isRunning: false,
      runChatId: null,
      nextRunAt: Date.now() + 3_600_000,
      lastRun: { status: 'error', runAt: Date.now() },
      access: 'folder',
    },
  };
  const pause = vi.fn<() => void>(() => {
    dashboard.refresh!.isPaused = true;
  });
  const remove = vi.fn<() => void>();
  const { user, findByText, findByRole, queryClient } = await renderScreen(
    <Dashboard id={id} onDeleted={() => {}} />,
    {
      'dashboards.get': () => structuredClone(dashboard),
      'dashboards.getCover': () => null,
      'dashboards.onChanged': async function* () {},
      'cron.onChanged': async function* () {},
      'dashboards.pauseRefresh': pause,
      'dashboards.removeRefresh': remove,
    },
  );
  await findByText('All quiet');
  await findByText('The last refresh failed');
  await findByText(/^Next refresh: /);
  await user.click(await findByRole('button', { name: 'Refresh' }));
  await user.click(await findByRole('menuitem', { name: 'Pause' }));
  await vi.waitFor(() => expect(pause).toHaveBeenCalled());
  await queryClient.invalidateQueries();
  await findByText('Refreshing is paused');
  await user.click(await findByRole('button', { name: 'Refresh' }));
  await findByRole('menuitem', { name: 'Resume' });
  await user.click(await findByRole('menuitem', { name: 'Stop refreshing' }));
  await vi.waitFor(() => expect(remove).toHaveBeenCalled());
});

test('does not list a dashboard any more once it is deleted', async () => {
  const dashboard = { id, name: 'Sales', updatedAt: null, chatId: null, content: { blocks: [] } };
  const listed = vi.fn<() => object>(() => ({ dashboards: [dashboard], nextCursor: null }));
  const views = { dashboards: () => null };
  onTestFinished(contributionRegistry.register({ id: 'workbench.contrib.test', views }));
  onTestFinished(() => history.replaceState(null, '', '#'));
  mainNavigation.navigate({ type: 'dashboards' });
  const Screen = () => {
    const view = useMainView(mainNavigation);
    return view.type === 'dashboards' && <DashboardsView view={view} />;
  };
  const { user, findByRole, queryByRole, findByText } = await renderScreen(<Screen />, {
    'dashboards.list': listed,
    'dashboards.get': () => dashboard,
    'dashboards.getCover': () => null,
    'dashboards.onChanged': async function* () {},
    'dashboards.delete': () => void listed.mockReturnValue(new Promise(() => {})),
  });
  await user.click(await findByRole('button', { name: /^Sales/ }));
  await user.click(await findByRole('button', { name: 'More actions' }));
  await user.click(await findByRole('menuitem', { name: 'Delete' }));
  await user.click(await findByRole('button', { name: 'Delete' }));
  await findByText(/^Your numbers at a glance/);
  expect(queryByRole('button', { name: /^Sales/ })).toBeNull();
});
