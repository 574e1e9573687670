// Starts every kind of long-running helper program, and waits to be killed.
import { tmpdir } from 'node:os';
import path from 'node:path';
import { EngineProcess } from '#main/lib/agent-engines/processes/engine-process.ts';
import { ZuvadezStdioClient } from '#main/lib/desktop-presence/screen-capture/zuvadez-stdio-client.ts';
import { RunnerSession } from '#main/lib/host-tools/sandbox/windows/runner/runner-session.ts';
import { ProgramTransport } from '#main/lib/mcp/servers/program-transport.ts';
import { SensitiveDetectorProcess } from '#main/lib/security/detector/detector-process.ts';
import { SensitiveRules } from '#main/lib/security/detector/sensitive-rules.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { orphanWatchdog } from '../orphan-watchdog.ts';
import { runProgram } from '../run-program.ts';

/** A program that ignores SIGTERM and the end of its input. */
const [, , program = ''] = process.argv;

await EngineProcess.start(
  {
    engineId: 'engine',
    binaryPath: program,
    args: ['engine'],
    workingDir: tmpdir(),
    baseEnvironment: process.env,
  } as Parameters<typeof EngineProcess.start>[0],
  {
    platform: { isWindows: false },
    omittedProcessEnvironmentKeys: [],
    lifecycleObserver: { register: () => async () => {} },
    onDiagnostic() {},
  } as unknown as Parameters<typeof EngineProcess.start>[1],
);
await new ProgramTransport(
  { command: program, args: ['connector'] },
  orphanWatchdog,
  tmpdir(),
).start();
new ZuvadezStdioClient(program, '/plugin', '/logs', '/application');
const detector = new SensitiveDetectorProcess({
  rules: new SensitiveRules({ readPolicy: () => ({}), getGeneration: () => 1 }),
  ruleDirectory: path.join(path.dirname(program), 'rules'),
  programPath: path.join(import.meta.dirname, '../../security/detector/detector-worker.ts'),
  nodeArguments: ['--import', 'tsx'],
  runProgram,
  now: Date.now,
  log,
});
await detector.ready();
const runner = new RunnerSession({ log } as ConstructorParameters<typeof RunnerSession>[0]).run(
  { file: program, args: ['runner'], env: { PATH: process.env.PATH ?? '' } },
  {} as Parameters<RunnerSession['run']>[1],
  { signal: new AbortController().signal, onOutput() {} },
);
console.log('ready');
await runner;
