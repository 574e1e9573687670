import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { TaskFiles } from '../e2e/task-files.ts';
import { report } from './figures.ts';
import { withPerson } from './person.ts';

// Measures the time from the click in the list to a dashboard's first row and its chart, including their code.

const days = Array.from({ length: 365 }, (_, day) => `Day ${day + 1}`);
const content = {
  blocks: [
    {
      type: 'line',
      title: 'Revenue by day',
      categories: days,
      series: [{ name: 'Revenue', values: days.map((_, day) => 900 + ((day * 37) % 200)) }],
    },
    {
      type: 'table',
      title: 'Orders',
      columns: ['Order', 'Customer', 'Product', 'City', 'Amount'].map((name) => ({ name })),
      rows: Array.from({ length: 10_000 }, (_, row) => [
        `Order ${row + 1}`,
        `Customer ${row % 700}`,
        `Product ${row % 90}`,
        `City ${row % 40}`,
        (row * 7919) % 5000,
      ]),
    },
  ],
};

/** Runs in the page, so that the time of the test driver is not counted. */
const measureOpening = `new Promise((resolve) => {
  const start = performance.now();
  [...document.querySelectorAll('main button')].find((node) => node.textContent.startsWith('Orders of the year')).click();
  const look = () => document.querySelector('[role=cell]') && document.querySelector('[data-chart] svg')
    ? resolve(performance.now() - start) : requestAnimationFrame(look);
  look();
})`;

await withPerson(async (person) => {
  const { device, page } = person;
  await person.chooseEdition('E-commerce');
  await person.startTask('Hello again');
  await person.sees('I am the practice model');
  await new TaskFiles(person).write('orders.json', JSON.stringify(content));
  const input = { operation: 'create', name: 'Orders of the year', file: 'orders.json' };
  const call = { name: `${builtinToolPrefix}profile_business_dashboard`, input };
  await device.control('answers', [{ toolCalls: [call] }, { text: ['It is ready.'] }]);
  await person.say('Make the dashboard');
  await person.sees('It is ready.');

  // A window that has shown no dashboard yet.
  await page.reload();
  await person.openView('Dashboards');
  await person.button(/^Orders of the year/).waitFor();
  const value = await page.evaluate<number>(measureOpening);
  report({ name: 'Show a dashboard of 10,000 rows', value, unit: 'ms', aim: 500 });
});
