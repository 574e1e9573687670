import { expect, test } from 'vitest';
import { readModelExecutionRouteV1 } from './model-route.ts';

const route = {
  version: 1,
  modeKey: 'fast',
  harness: 'opencode',
  modelId: 'm',
  source: 'legacy',
  resolvedAt: '2026-01-02T03:04:05Z',
};

test.each<[string, object, object | undefined]>([
  ['the engine follows from the harness', {}, { ...route, engineId: 'opencode' }],
  [
    'our own engine needs no id',
    { harness: 'dovri-cli', engineId: 'x' },
    { ...route, harness: 'dovri-cli' },
  ],
  ['older spelling', { modeKey: '', mode_key: 'fast' }, { ...route, engineId: 'opencode' }],
  ['another engine than the harness', { engineId: 'codex' }, undefined],
  ['no date', { resolvedAt: 'yesterday' }, undefined],
  ['an unknown source', { source: 'guess' }, undefined],
  ['another version', { version: 2 }, undefined],
  ['an unknown protocol', { apiProtocol: 'smtp' }, undefined],
])('stored routes: %s', (_name, changes, expected) => {
  expect(readModelExecutionRouteV1({ ...route, ...changes })).toEqual(expected);
});
