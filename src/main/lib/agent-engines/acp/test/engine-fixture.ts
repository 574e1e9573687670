import { mkdirSync } from 'node:fs';
import path from 'node:path';
import type { TestContext } from 'vitest';
import { bundleProgram } from '#test/bundle-program.ts';
import { whenFinished } from '#test/finish.ts';
import { requireTestProgram } from '#test/programs.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { EngineLaunchConfig } from '../../availability/engine-manifest.ts';
import type { EngineEvent } from '../../events/engine-event.ts';
import type { EngineInteractionHandler } from '../../events/engine-interaction.ts';
import type { EngineId, EngineSessionConfig } from '../../events/engine-session.ts';
import type { EngineDiagnosticDetail } from '../../processes/engine-diagnostics.ts';
import { CLI_IDENTITY_TICKET_ENV } from '../../processes/process-environment.ts';
import { type AcpAdapterDeps, createAcpEngineSession } from '../acp-engine-adapter.ts';
import { ResidentAcpPool } from '../resident-pool.ts';

const nuvikCode = bundleProgram(path.join(import.meta.dirname, '../../nuvik-code/program/main.ts'));

/** Returns how to start the published program of an engine, or skips the test if it is not installed. */
export function realEngineLaunch(
  engineId: 'opencode' | 'codex' | 'vudivadaz',
  context: Pick<TestContext, 'skip'>,
): EngineLaunchConfig {
  if (engineId === 'vudivadaz') {
    const env = { NUVIK_PROMPT_PROJECTION: 'managed-full' };
    return { engineId, binaryPath: process.execPath, args: [nuvikCode], env };
  }
  if (engineId === 'opencode') {
    const binaryPath = requireTestProgram('opencode-linux-x64/bin/opencode', context);
    // Reading its catalogue of all models would take OpenCode more than half of its start.
    const env = { OPENCODE_MODELS_PATH: path.join(import.meta.dirname, 'no-models.json') };
    return { engineId, binaryPath, args: ['acp'], env };
  }
  const script = requireTestProgram('@agentclientprotocol/codex-acp/dist/index.js', context);
  return { engineId, binaryPath: process.execPath, args: [script] };
}

/** Returns a working directory and a way to open sessions of one engine in it. All ends with the test. */
export function createEngineFixture(launch: EngineLaunchConfig) {
  const root = temporaryDirectory();
  const workingDir = path.join(root, 'project', 'work');
  const home = path.join(root, 'home');
  for (const directory of [workingDir, home]) mkdirSync(directory, { recursive: true });
  const diagnostics: ({ message: string } & EngineDiagnosticDetail)[] = [];
  const leases = new Set<{ pid: number }>();
  const deps: AcpAdapterDeps = {
    pool: new ResidentAcpPool(),
    agentDataPath: (...segments) => path.join(root, 'data', ...segments),
    kernel: {
      platform: { isWindows: false },
      omittedProcessEnvironmentKeys: [CLI_IDENTITY_TICKET_ENV],
      resolveLaunchConfig: () => launch,
      onDiagnostic: (message, detail) => diagnostics.push({ ...detail, message }),
      lifecycleObserver: {
        register(lease) {
          leases.add(lease);
          return async () => void leases.delete(lease);
        },
      },
    },
  };
  whenFinished(() => deps.pool.shutdown());

  async function open(
    config: Partial<EngineSessionConfig> & Pick<EngineSessionConfig, 'model'>,
    handler: EngineInteractionHandler = async () => ({ action: 'approve' }),
  ) {
    const environment = { PATH: process.env.PATH, HOME: home, [CLI_IDENTITY_TICKET_ENV]: 'ticket' };
    const engineId = launch.engineId as EngineId;
    const whole = { engineId, taskId: 'task', workingDir, environment, ...config };
    const session = await createAcpEngineSession(whole, handler, deps);
    whenFinished(() => session.close());
    const events: EngineEvent[] = [];
    session.subscribe((event) => events.push(event));
    const eventsOf = <Type extends EngineEvent['type']>(type: Type) =>
      events.filter((event) => event.type === type) as unknown as EngineEvent<Type>[];
    return { session, events, eventsOf };
  }
  return { deps, root, workingDir, diagnostics, leases, pool: deps.pool, open };
}
