import {
  cpSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { createAppServerName } from '#main/lib/apps/constants.ts';
import { createAppHost } from '#main/lib/apps/host/create-app-host.ts';
import { AppPackageManager } from '#main/lib/apps/packages/store/package-manager.ts';
import { resolveAppRuntimeBootstrapPaths } from '#main/lib/apps/runtime/bootstrap-paths.ts';
import { ApplicationClients } from '#main/lib/mcp/servers/application-clients.ts';
import { silentLogger } from '#shared/logger.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { packApp } from '../scripts/pack-app.ts';
import { median, report } from './figures.ts';

// Measures a call of an application's tool, and the memory of ten running applications.

const appCount = 10;
const callCount = 200;
const sample = 'resources/apps/follow-ups';
const sampleId = 'com.nuvikwork.follow-ups';

/** Returns the package of the sample under another id. */
async function packCopy(parent: string, id: string): Promise<string> {
  const folder = path.join(parent, id);
  cpSync(sample, folder, { recursive: true });
  const manifest = path.join(folder, 'manifest.json');
  writeFileSync(manifest, readFileSync(manifest, 'utf8').replaceAll(sampleId, id));
  return (await packApp(folder)).file;
}

/** Returns the memory of a process and its descendants, in megabytes. Shared pages are divided among their users. */
function memoryOfTree(root: number): number {
  const parents = new Map(
    readdirSync('/proc')
      .filter((name) => /^\d+$/.test(name))
      .flatMap((pid) => {
        try {
          const stat = readFileSync(`/proc/${pid}/stat`, 'utf8').replace(/.*\) /s, '');
          return [[Number(pid), Number(stat.split(' ')[1])] as const];
        } catch {
          // The process has ended meanwhile.
          return [];
        }
      }),
  );
  const isBelow = (pid: number | undefined): boolean =>
    pid !== undefined && (pid === root || isBelow(parents.get(pid)));
  return [...parents.keys()].filter(isBelow).reduce((sum, pid) => {
    const [, kilobytes] =
      /^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8')) ?? [];
    return sum + Number(kilobytes) / 1000;
  }, 0);
}

const directory = mkdtempSync(path.join(tmpdir(), 'nuvikwork-bench-'));
await runWithTestIdentity(async () => {
  const scope = testIdentityScope();
  const clients = new ApplicationClients({ changed() {}, isSuspended: () => false });
  const { service, stop } = createAppHost({
    scope,
    clients,
    dataDirectory: path.join(directory, 'data'),
    hostProcessOptions: resolveAppRuntimeBootstrapPaths(path.resolve('dist'), process.env, {
      nodeExecPath: process.execPath,
      executableDirectories: [],
    }),
    viewHost: ({ appId }) => appId,
    log: silentLogger,
  });
  const packages = new AppPackageManager({
    rootDir: path.join(directory, 'store'),
    dataRoot: path.join(directory, 'data'),
    logger: silentLogger,
  });
  try {
    mkdirSync(path.join(directory, 'sources'));
    const { signal } = new AbortController();
    const call = async (id: string): Promise<number> => {
      const client = clients.list(scope).find(({ name }) => name === createAppServerName(id))!;
      const start = performance.now();
      await client.callTool('list_follow_ups', {}, signal);
      return performance.now() - start;
    };
    const ids = Array.from({ length: appCount }, (_, index) => `com.example.app-${index}`);
    const starts: number[] = [];
    for (const id of ids) {
      const { record } = await packages.install(
        await packCopy(path.join(directory, 'sources'), id),
      );
      await service.discoverInstalled(record);
      starts.push(await call(id));
    }
    const calls: number[] = [];
    for (let count = 0; count < callCount; count++) calls.push(await call(ids[count % appCount]!));
    const name = 'an application’s tool, called by an agent';
    report({ name: `${name}: the application runs`, value: median(calls), unit: 'ms', aim: 5 });
    report({ name: `${name}: it has to start`, value: median(starts), unit: 'ms' });
    const { hostPid } = service.getOrCreateController().getSnapshot(`nkapp:${ids[0]}`)!;
    // An application returns the memory of its last calls to the system within ten seconds.
    await setTimeout(15_000);
    const value = memoryOfTree(hostPid!);
    const memory = `memory of ${appCount} running applications without calls`;
    report({ name: memory, value, unit: 'MB', aim: 150 });
  } finally {
    await stop();
    packages.close();
    rmSync(directory, { recursive: true, force: true });
  }
});
process.exit();
