import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { DiagnosticCollector } from '#main/lib/diagnostics/archive/diagnostic-collector.ts';
import { generateDiagnosticArchive } from '#main/lib/diagnostics/archive/zip-archive.ts';
import { report } from './figures.ts';

// Measures how long it takes to pack the diagnostics of somebody who has 500 MB of logs, and whether that blocks the
// main process.

const fileBytes = 10_000_000;
const launches = [
  '2026-01-01T08-00-00-000Z-1',
  '2026-01-02T08-00-00-000Z-1',
  '2026-01-03T08-00-00-000Z-1',
];
const fileNames = ['', '.1', '.2', '.3', '.4', '.5', '.6'].flatMap((number) => [
  `main${number}.log`,
  `renderer${number}.log`,
]);

const root = mkdtempSync(path.join(tmpdir(), 'nuvikwork-bench-'));
try {
  const line = (index: number): string =>
    `[2026-01-01T08:00:00.000Z] [INFO] [Engine] Request ${index} to https://a.example/v1?token=abc${index} took 12 ms {"status":200,"password":"p${index}"}\n`;
  const content = Array.from({ length: fileBytes / line(10_000).length }, (_, index) =>
    line(index),
  ).join('');
  const place = (...names: string[]): void => {
    const file = path.join(root, ...names);
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, content);
  };
  for (const launch of launches) for (const name of fileNames) place('user/logs', launch, name);
  for (let index = 0; index < 8; index += 1)
    place('home/.harness/opencode/opencode/log', `${index}.log`);

  const delays = monitorEventLoopDelay({ resolution: 1 });
  delays.enable();
  const startedAt = performance.now();
  const collector = new DiagnosticCollector(
    { description: '', workDir: root },
    {
      userData: path.join(root, 'user'),
      agentHome: path.join(root, 'home'),
      appData: undefined,
      isOwnTask: () => true,
      launchId: launches.at(-1)!,
      userDataLogs: [],
      getMachineId: () => '',
      readTraceDiagnostics: async () => undefined,
      readTrajectory: async () => [],
      readDeliveries: async () => [],
      readCollaboration: () => undefined,
      readRemoteConnections: () => null,
      network: {
        getState: () => ({}),
        getAttempts: () => [],
        getStreamEvents: () => [],
        getRuntimeEvents: () => [],
        getProbes: () => [],
        generateReport: () => Promise.reject(new Error('Not measured')),
      },
    },
  );
  await collector.collect();
  await generateDiagnosticArchive(collector.contents.entries);
  const value = performance.now() - startedAt;
  delays.disable();
  report({
    name: 'diagnostic archive of 500 MB of logs',
    value,
    unit: 'ms',
    aim: 10_000,
  });
  report({
    name: 'diagnostic archive: longest pause of the main process',
    value: delays.max / 1e6,
    unit: 'ms',
    aim: 100,
  });
} finally {
  rmSync(root, { recursive: true, force: true });
}
