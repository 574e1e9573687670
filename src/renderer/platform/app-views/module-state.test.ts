import { expect, test } from 'vitest';
import {
  findDeskContribution,
  resolveAppModuleState,
  resolveInstalledAppState,
} from './module-state.ts';

const entry = { appId: 'app', installationRevision: '2', enabled: true, available: false };
const pending = { status: 'pending', reason: 'pending' } as const;
const item = { appId: 'app', revision: '2', enabled: true, launch: pending };
const noEntry = { ...item, launch: { status: 'unavailable', reason: 'no-entry' } } as const;
const ready = { ...item, launch: { status: 'ready' } } as const;

test.each([
  ['ready', { ...entry, available: true }, undefined],
  ['loading', entry, item],
  ['unavailable', entry, { ...item, revision: '1' }],
  ['unavailable', entry, ready],
  ['no-entry', { ...entry, enabled: false }, noEntry],
  ['disabled', { ...entry, enabled: false }, item],
  ['not-installed', { ...entry, appId: 'other' }, item],
])('an application is %s', (expected, catalogEntry, listed) => {
  const state = resolveAppModuleState(
    'app',
    { status: 'ready', items: [catalogEntry] },
    { status: 'ready', items: listed ? [listed] : [] },
  );
  expect(state.type === 'unavailable' ? state.reason : state.type).toBe(expected);
});

test('a list that is not there yet is waited for, and a failed one is not', () => {
  const none = { items: [] };
  const reasonOf = (status?: string, hasFailed = false) => {
    const states = [
      resolveAppModuleState('app', { status, items: [], hasFailed }, none),
      resolveInstalledAppState('app', { status, items: [], hasFailed }),
    ];
    return states.map((state) => (state.type === 'unavailable' ? state.reason : state.type));
  };
  expect(reasonOf()).toEqual(['loading', 'loading']);
  expect(reasonOf('undecided')[1]).toBe('loading');
  expect(reasonOf('error')[1]).toBe('query');
  expect(reasonOf('ready', true)).toEqual(['query', 'query']);
  expect(reasonOf('unsupported')).toEqual(['unavailable', 'unavailable']);
  expect(resolveAppModuleState(undefined, none, none)).toMatchObject({ reason: 'binding' });
});

test('an application stands beside a task only with a view that it still has', () => {
  const view = {
    viewId: 'list',
    title: 'List',
    mainSession: 'none',
    runtimeRevision: '2',
  } as const;
  const app = { appId: 'app', installationId: 'i', revision: '2' };
  const find = (workbench?: { viewId?: string }, change = {}) =>
    findDeskContribution(
      { ...app, ...change },
      {
        status: 'ready',
        entries: [
          {
            ...entry,
            installationId: 'i',
            name: 'App',
            version: '1.0.0',
            sidebarViewIds: [],
            views: [view],
            ...(workbench && { workbench: { contributionId: 'main', ...workbench } }),
          },
        ],
      },
    );
  expect(find({ viewId: 'list' })).toEqual({ appId: 'app', installationId: 'i', viewId: 'list' });
  expect(find({})).toEqual({ appId: 'app', installationId: 'i' });
  expect([find({ viewId: 'gone' }), find(), find({}, { revision: '1' })]).toEqual(
    Array.from({ length: 3 }),
  );
});
