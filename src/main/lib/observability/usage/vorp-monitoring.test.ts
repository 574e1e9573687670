import type { EventEmitter } from 'node:events';
import { expect, it, onTestFinished } from 'vitest';
import { Emitter } from '#shared/async/emitter.ts';
import { silentLogger } from '#shared/logger.ts';
import type { Report } from './report-pipe.ts';
import { createCollectorVorpSdk, VorpMonitoring } from './vorp-monitoring.ts';

function startMonitoring(isReporting = true) {
  const reports: Report[] = [];
  const logged: unknown[] = [];
  const pageCrashed = new Emitter();
  const sdk = createCollectorVorpSdk(
    { add: (report) => reports.push(report) > 0, async flush() {} },
    pageCrashed.on,
  );
  onTestFinished(sdk.dispose);
  const monitoring = new VorpMonitoring({
    sdk,
    isReporting,
    log: { ...silentLogger, debug: (...entry: unknown[]) => void logged.push(entry) },
  });
  const properties = { channel: 'stable', platform: 'linux' };
  monitoring.initVorp({ endpoint: 'https://x.example', version: '1', properties });
  return { monitoring, reports, logged, pageCrashed };
}

it('reports business events with the common properties, which their own replace', () => {
  const { monitoring, reports } = startMonitoring();
  monitoring.sendCustomBusinessEvent('opened', { channel: 'own', list: [1] }, { group: 'a' });
  expect(reports).toMatchObject([
    {
      name: 'opened',
      attributes: { channel: 'own', platform: 'linux', list: '[1]', value: 1, group: 'a' },
    },
  ]);
});

it('reports that the process of a page has crashed', () => {
  const { reports, pageCrashed } = startMonitoring();
  pageCrashed.emit();
  expect(reports).toMatchObject([{ name: 'crash', isError: true }]);
});

it('only logs business events in development', () => {
  const { monitoring, reports, logged } = startMonitoring(false);
  monitoring.sendCustomBusinessEvent('opened');
  expect(reports).toEqual([]);
  expect(logged).toEqual([
    ['[dev] would sendCustom (skipped)', expect.objectContaining({ name: 'opened', value: 1 })],
  ]);
});

it('reports the crash of a page without its secrets, and shortens only its long texts', () => {
  const { monitoring, reports } = startMonitoring();
  const long = 'x '.repeat(10_000);
  monitoring.captureRenderCrash({
    message: 'Failed with password=hunter22',
    boundaryName: 'Chat',
    localEventId: '0'.repeat(32),
    windowName: 'main',
    isStartupCrash: false,
    dedupeCount: 1,
    capReached: false,
    stack: long,
    componentStack: long,
    extraContext: { token: 'hunter22', long },
    currentRoute: long,
    url: 'https://me:hunter22@site.example/?access_token=hunter22',
  });
  const [{ name, isError, attributes } = {}] = reports as Partial<Report>[];
  expect({ name, isError }).toEqual({ name: 'ReactRenderError@Chat', isError: true });
  expect(JSON.stringify(reports)).not.toContain('hunter22');
  const lengths = ['stack', 'component_stack', 'extra_context'].map(
    (key) => String(attributes?.[key]).length,
  );
  expect(lengths).toEqual([4000, 4000, 4000]);
  expect(attributes?.current_route).toBe(long);
});

it('reports an error of the main process without the text that could not be parsed', () => {
  const { reports } = startMonitoring();
  let failure: unknown;
  try {
    JSON.parse('Dear Anna, "yes"');
  } catch (error) {
    failure = error;
  }
  (process as EventEmitter).emit('uncaughtExceptionMonitor', failure);
  expect(reports).toMatchObject([{ name: 'js_error', isError: true }]);
  expect(JSON.stringify(reports)).not.toMatch(/Dear|Anna|yes/);
});
