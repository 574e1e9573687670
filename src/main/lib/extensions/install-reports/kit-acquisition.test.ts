import { expect, test } from 'vitest';
import { CodedError } from '#shared/errors.ts';
import { PluginInstallDiagnostics } from './install-diagnostics.ts';
import {
  type KitReport,
  noteKitFailureStage,
  observeKitAcquisition,
  toEvent,
} from './kit-acquisition.ts';

/** Runs one acquisition and returns what is reported of it. */
async function report(run: () => Promise<unknown>): Promise<KitReport[]> {
  const reports: KitReport[] = [];
  const capture = () => (sent: KitReport) => void reports.push(sent);
  const resource = { origin: 'installed' } as const;
  await observeKitAcquisition('install', 'public_market', resource, run, capture).catch(() => {});
  return reports;
}

const fail = (error: Error) => async (): Promise<never> => {
  throw error;
};

test.each<[string, () => Promise<unknown>, Partial<KitReport>]>([
  ['success', async () => ({ success: true }), { result: 'success' }],
  ['a conflict', async () => ({ conflict: true }), { result: 'awaiting_confirmation' }],
  [
    'an unknown plugin',
    fail(new Error('Market plugin not found: kit')),
    { result: 'failure', failureStage: 'source_lookup', errorCode: 'NOT_FOUND' },
  ],
  [
    'a refused download',
    fail(Object.assign(new Error('Download failed: 403'), { status: 403 })),
    { result: 'failure', errorCode: 'HTTP_403' },
  ],
  [
    'an installed plugin',
    fail(new CodedError('PLUGIN_ALREADY_INSTALLED')),
    { result: 'awaiting_confirmation' },
  ],
  ['a cancellation', fail(new DOMException('', 'AbortError')), { result: 'cancelled' }],
])('reports %s', async (_case, run, expected) => {
  expect(await report(run)).toMatchObject([expected]);
});

test('a nested acquisition reports once, with the plugin and the stage that it has found', async () => {
  const error = new Error('disk full');
  const diagnostics = new PluginInstallDiagnostics(
    () => {},
    {
      operationId: '1',
      pluginId: 'kit',
      source: 'public',
      process: 'main',
      entry: 'kits_page',
      action: 'install',
    },
    noteKitFailureStage,
  );
  const resource = { origin: 'installed', id: 'kit:market:kit' } as const;
  const reports = await report(() =>
    observeKitAcquisition('install', 'public_market', resource, () =>
      diagnostics.run('prepare', fail(error)),
    ),
  );
  expect(reports).toMatchObject([
    { resource: { id: 'kit:market:kit' }, result: 'failure', failureStage: 'prepare' },
  ]);
  expect(diagnostics.lastFailureStage()).toBe('prepare');
  expect(toEvent(reports[0]!)).toMatchObject({
    resource_failure_stage: 'prepare',
    resource_error_code: 'unknown',
  });
});
