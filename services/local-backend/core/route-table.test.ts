import { expect, it } from 'vitest';
import type { Route } from './call.ts';
import { RouteTable } from './route-table.ts';

const route = (path: string, options: Partial<Route> = {}): Route => ({
  method: 'GET',
  path,
  handle: () => ({}),
  ...options,
});
const web = { origins: ['https://web.example'] };
const api = { origins: ['https://api.example'] };

const routes = {
  task: route('/tasks/:id'),
  recent: route('/tasks/recent'),
  status: route('/status'),
  apiStatus: route('/status', api),
  page: route('/sign-in', { ...web, isPage: true }),
};

it.each<[string, keyof typeof routes | undefined, object?]>([
  ['https://web.example/tasks/a%2Fb', 'task', { id: 'a/b' }],
  ['https://web.example/tasks/recent', 'recent'],
  ['https://web.example/tasks/', undefined],
  ['https://web.example/tasks/%E0', undefined],
  ['https://web.example/status', 'status'],
  ['https://api.example/status', 'apiStatus'],
  ['https://api.example/sign-in', undefined],
  ['http://127.0.0.1/sign-in', 'page'],
  ['http://api.example/status', undefined],
])('routes %s to %s', (url, name, params = {}) => {
  const found = new RouteTable(Object.values(routes)).find('GET', new URL(url));
  expect(found).toEqual(name && { route: routes[name], params });
});

it.each([
  [route('/a/:id'), route('/a/:name')],
  [route('/a', web), route('/a', { origins: [...api.origins, ...web.origins] })],
  [route('/a', { ...web, isPage: true }), route('/a', { ...api, isPage: true })],
])('refuses a duplicate route (%#)', (first, second) => {
  expect(() => new RouteTable([first, second])).toThrow('Duplicate route');
});
