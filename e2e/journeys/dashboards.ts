import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, it } from 'vitest';
import { writeDashboardSource } from '#main/lib/dashboards/storage/snapshots.ts';
import type { DashboardContent } from '#shared/dashboards/content.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { meetPerson } from '../meet-person.ts';
import { expectScreenOf } from '../screen-check.ts';

const person = meetPerson();
const expectScreen = expectScreenOf(person);

const weeks = ['5 Oct', '12 Oct', '19 Oct', '26 Oct', '2 Nov', '9 Nov', '16 Nov', '23 Nov'];
const revenue = [18_200, 19_850, 17_900, 21_300, 22_750, 21_100, 24_600, 27_480];
const products = ['Oak desk 140', 'Task chair Linea', '台灯 Mira', 'Shelf 3×5', 'Monitor arm'];
const late = [
  ['Harbour Studio', 'INV-2041', 2180, '2026-10-19', 35],
  ['Blue Door <b>Cafés</b>', 'INV-2077', 940.5, '2026-11-02', 21],
  ['远航贸易有限公司', 'INV-2090', 3415, '2026-11-09', 14],
];

function salesOf(total: number): DashboardContent {
  return {
    headline: 'Best week since summer: desks carry two thirds of the growth',
    period: '23–29 November 2026',
    source: '8 sheets in Sales',
    recipe: 'Read every sheet in this folder, sum "amount" by week.',
    blocks: [
      {
        type: 'figures',
        figures: [
          { label: 'Revenue', value: total, format: 'EUR', change: 0.117 },
          { label: 'Orders', value: 164, change: 0.08 },
          { label: 'Average order', value: 167.56, format: 'EUR', change: 0 },
          { label: 'Unpaid', value: 6535.5, format: 'EUR', change: 0.21, isRiseBad: true },
        ],
      },
      {
        type: 'area',
        title: 'Revenue by week',
        format: 'EUR',
        categories: weeks,
        series: [{ name: 'Revenue', values: revenue.with(-1, total) }],
      },
      {
        type: 'bar',
        title: 'Top products of the week',
        format: 'EUR',
        categories: products,
        series: [{ name: 'Revenue', values: [9120, 6340, 4210, 2890, 1475] }],
      },
      {
        type: 'column',
        title: 'Orders by shop',
        stacked: true,
        categories: weeks.slice(-4),
        series: [
          { name: 'Online', values: [61, 58, 77, 92] },
          { name: 'Market hall', values: [40, 44, 51, 49] },
          { name: 'Phone', values: [22, 19, 24, 23] },
        ],
      },
      {
        type: 'doughnut',
        title: 'Revenue by category',
        format: 'EUR',
        categories: ['Desks', 'Chairs', 'Light', 'Storage'],
        series: [{ name: 'Revenue', values: [12_400, 7800, 4390, 2890] }],
      },
      {
        type: 'table',
        title: 'Late payers',
        columns: [
          { name: 'Customer' },
          { name: 'Invoice' },
          { name: 'Amount', format: 'EUR' },
          { name: 'Due' },
          { name: 'Days late' },
        ],
        rows: late,
      },
    ],
  };
}

function dashboardCall(input: object) {
  return { toolCalls: [{ name: `${builtinToolPrefix}profile_business_dashboard`, input }] };
}

it('opens a dashboard of a folder of sheets beside the conversation, and refreshes it at its time', async () => {
  const { device, page } = person;
  const folder = path.join(device.home, 'Documents/Sales');
  mkdirSync(folder, { recursive: true });
  writeFileSync(path.join(folder, 'week-48.csv'), 'product,amount\nOak desk 140,9120\n');
  await person.chooseEdition('E-commerce');
  await person.openView('Dashboards');
  await expectScreen('dashboards-empty');

  await device.control('answers', [
    dashboardCall({ operation: 'create', name: 'Weekly sales', content: salesOf(27_480) }),
    { text: ['The dashboard is ready.'] },
  ]);
  await person.button(/^Weekly sales/).click();
  await page.getByRole('dialog').getByText('Sales', { exact: true }).click();
  await person.button('Choose').click();
  const panel = page.getByRole('tabpanel', { name: 'Weekly sales' });
  await panel.getByText('€27,480').first().waitFor();
  await panel.getByText('Blue Door <b>Cafés</b>').waitFor();
  await person.sees('The dashboard is ready.');
  await expectScreen('dashboard-beside');

  await panel.getByRole('button', { name: 'Refresh' }).click();
  await page.getByRole('menuitem', { name: 'Refresh daily' }).click();
  await person.sees(/It works in the folder “Sales”/);
  await person.sees('Read every sheet in this folder, sum "amount" by week.');
  await expectScreen('dashboard-refresh');
  await page.getByRole('dialog').getByRole('button', { name: 'Refresh daily' }).click();
  await panel.getByText(/^Next refresh: /).waitFor();

  const [task] = await device.rpc.cron.list.query();
  const { id, taskRevision: expectedRevision, ...definition } = task!;
  const [dashboard] = (await device.rpc.dashboards.list.query({})).dashboards;
  expect(definition).toMatchObject({
    schedule: { kind: 'cron', expr: '0 9 * * *' },
    payload: { cwd: folder, message: expect.stringContaining(dashboard!.id) },
    agreedAccess: 'folder',
  });
  writeFileSync(path.join(folder, 'dashboard.json'), JSON.stringify(salesOf(31_050)));
  await device.control('answers', [
    dashboardCall({ operation: 'read', id: dashboard!.id }),
    dashboardCall({ operation: 'update', id: dashboard!.id, file: 'dashboard.json' }),
    { text: ['It is up to date.'] },
  ]);
  const schedule = { kind: 'at', at: new Date(Date.now() + 3000).toJSON() } as const;
  await device.rpc.cron.update.mutate({
    id,
    expectedRevision,
    definition: { ...definition, schedule },
  });
  await panel.getByText('€31,050').first().waitFor({ timeout: 60_000 });
  const { updatedAt } = await device.rpc.dashboards.get.query({ id: dashboard!.id });
  const state = { id: dashboard!.id, updatedAt: updatedAt! };
  await expect.poll(() => device.rpc.dashboards.getCover.query(state)).toMatch(/^data:image\/png/);

  await person.openView('Dashboards');
  await expectScreen('dashboards');
  await person.button(/^Weekly sales Updated:/).click();
  await person.sees('€31,050');
  await expectScreen('dashboard');

  const printed = page.evaluate(
    () =>
      new Promise<string>((resolve) => {
        const read = ({ target }: Event): void => {
          if (target instanceof HTMLIFrameElement) resolve(target.contentDocument!.body.innerText);
        };
        document.addEventListener('load', read, { capture: true });
      }),
  );
  await person.button('More actions').click();
  await page.getByRole('menuitem', { name: 'Print' }).click();
  expect(await printed).toContain('Blue Door <b>Cafés</b>');
  await person.button('More actions').click();
  await page.getByRole('menuitem', { name: 'Save as a web page' }).click();
  await person.button('Save').click();
  await person.sees('Saved as Weekly sales.html');
  const exported = await page.context().newPage();
  const files = readdirSync(device.home, { recursive: true, encoding: 'utf8' });
  const file = files.find((each) => each.endsWith('Weekly sales.html'))!;
  await exported.goto(pathToFileURL(path.join(device.home, file)).href);
  await exported.getByText('Blue Door <b>Cafés</b>').waitFor();
  expect(await exported.locator('svg').count()).toBeGreaterThan(3);
  expect(await exported.locator('script').count()).toBe(0);
  const { SCREENSHOTS } = process.env;
  if (SCREENSHOTS) {
    await exported.screenshot({ path: `${SCREENSHOTS}/dashboard-page.png`, fullPage: true });
  }
  await exported.close();

  await person.button('More actions').click();
  await page.getByRole('menuitem', { name: 'Rename' }).click();
  await page.getByRole('textbox', { name: 'Name' }).fill('Sales so far');
  await page.keyboard.press('Enter');
  await person.button('Dashboards').last().click();
  await person.button(/^Sales so far/).click();
  await person.button('More actions').click();
  await page.getByRole('menuitem', { name: 'Delete' }).click();
  await person.button('Delete').click();
  await person.sees('Your numbers at a glance');
  expect(await device.rpc.cron.list.query()).toEqual([]);
  expect(await person.button(/^Sales so far/).count()).toBe(0);
}, 180_000);

it('runs a page that the agent has written for a dashboard, without the network', async () => {
  const { device, page } = person;
  await device.control('answers', [{ text: ['What is it about?'] }]);
  await person.startTask('Hello');
  await person.sees('What is it about?');
  const workspace = await person.button(/^Open .*folder/).getAttribute('title');
  const folder = path.join(workspace!, 'plan');
  await writeDashboardSource(folder, { name: 'Floor plan', content: salesOf(1) });
  writeFileSync(
    path.join(folder, 'manifest.json'),
    JSON.stringify({ name: 'Floor plan', entry: 'index.html' }),
  );
  writeFileSync(
    path.join(folder, 'index.html'),
    `<!doctype html><p>Loading</p><script src="data/index.js"></script><script>
      fetch('https://example.com').catch(() => {
        document.querySelector('p').textContent = 'Offline: ' + window.__DASH_MANIFEST__.name;
      });
    </script>`,
  );
  await device.control('answers', [
    dashboardCall({ operation: 'create', dir: folder }),
    { text: ['The plan is there.'] },
  ]);
  await person.say('Draw the floor plan');
  await person.sees('The plan is there.');
  const [dashboard] = (await device.rpc.dashboards.list.query({})).dashboards;
  expect(dashboard).toMatchObject({ name: 'Floor plan', entryPath: 'index.html' });
  const frame = page.getByRole('tabpanel').frameLocator('iframe').frameLocator('iframe');
  await frame.getByText('Offline: Floor plan').waitFor();
});

it('plans a task and the refresh of a dashboard once the user has seen when', async () => {
  const { device, page } = person;
  await person.chooseEdition('E-commerce');
  const job = {
    name: 'Morning look',
    schedule: { kind: 'cron', expr: '0 8 * * 1-5' },
    payload: { message: 'Look through the folder', cwd: '.' },
  };
  const plan = {
    name: `${builtinToolPrefix}nuvikwork_cron_manage_job`,
    input: { action: 'add', job },
  };
  await device.control('answers', [{ toolCalls: [plan] }, { text: 'From tomorrow on.' }]);
  await person.startTask('Look through this folder every weekday at 8');
  const card = page.getByRole('alertdialog');
  const approve = card.getByRole('button', { name: 'Approve', exact: true });
  await card.getByText('Create the scheduled task “Morning look”?').waitFor();
  await expectScreen('schedule-by-agent');
  await approve.click();
  await person.sees('From tomorrow on.');

  await device.control('answers', [
    dashboardCall({ operation: 'create', name: 'Orders', content: salesOf(1) }),
    { text: 'Here they are.' },
  ]);
  await person.say('Show me the orders');
  await person.sees('Here they are.');
  const [dashboard] = (await device.rpc.dashboards.list.query({})).dashboards;
  await device.control('answers', [
    dashboardCall({ operation: 'scheduleRefresh', id: dashboard!.id, time: '07:30' }),
    { text: 'It stays fresh.' },
  ]);
  await person.say('Refresh them every morning');
  await card.getByText(/7:30/).waitFor();
  await expectScreen('refresh-by-agent');
  await approve.click();
  await person.sees('It stays fresh.');
  await page
    .getByRole('tabpanel')
    .getByText(/^Next refresh: /)
    .waitFor();

  // Each run knows what the one before it has reported.
  await device.control('answers', [{ text: 'Two new files.' }, { text: 'Nothing new.' }]);
  const tasks = await device.rpc.cron.list.query();
  const { id } = tasks.find(({ name }) => name === job.name)!;
  const readRequests = async () =>
    JSON.stringify(await device.control('requests', { path: '/v1/messages' }));
  await device.rpc.cron.runNow.mutate({ id });
  const readLastRun = async () =>
    (await device.rpc.cron.list.query()).find((task) => task.id === id)?.lastRun?.status;
  await expect.poll(readLastRun, { timeout: 60_000 }).toBe('ok');
  await device.rpc.cron.runNow.mutate({ id });
  await expect
    .poll(readRequests, { timeout: 60_000 })
    .toMatch(/It reported:[^]{0,40}Two new files\./);
}, 180_000);
