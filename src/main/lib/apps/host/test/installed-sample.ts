import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { onTestFinished } from 'vitest';
import { startTestRuntime } from '#main/lib/mcp/test/runtime.ts';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { normalizeManifest } from '../../packages/manifest/manifest.ts';
import { createTestApplication } from '../../runtime/test/test-application.ts';
import { type PackageFiles, readSamplePackage } from '../../test/packages.ts';
import type { AppHostDeps } from '../app-host-service.ts';
import { createAppHost } from '../create-app-host.ts';
import type { InstalledApp } from '../installed-app.ts';
import type { AppCapability } from '../runtime-source.ts';

export const sampleAppId = 'com.nuvikwork.follow-ups';

/** Returns the sample application, with some files replaced, as the package store keeps it. */
export async function unpackSample(
  operationId = 'operation-1',
  changes: PackageFiles = {},
): Promise<InstalledApp> {
  const packageRoot = temporaryDirectory();
  const files = { ...(await readSamplePackage()), ...changes };
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(path.dirname(path.join(packageRoot, name)), { recursive: true });
    writeFileSync(path.join(packageRoot, name), content);
  }
  const packageFiles = new Set(Object.keys(files));
  const raw = JSON.parse(String(files['manifest.json'])) as Record<string, unknown>;
  const context = { packageFiles, trustLevel: 'public' } as const;
  const { manifest } = normalizeManifest(raw, 'nkapp-v4', context);
  return {
    appId: sampleAppId,
    installationId: 'installation',
    operationId,
    packageRoot,
    manifest,
  };
}

/** Starts the host of applications for the signed-in identity of a real tool gateway. */
export async function startTestHost({
  takeViewEvent = () => {},
  capabilities = {},
  ...options
}: Pick<AppHostDeps, 'idleMs' | 'createTrackingProof' | 'hasOpenViews' | 'assertMayRun'> & {
  takeViewEvent?: (event: unknown) => void;
  capabilities?: Readonly<Record<string, AppCapability>>;
} = {}) {
  const gateway = await startTestRuntime();
  const { hostOptions } = await createTestApplication('');
  const host = createAppHost({
    scope: gateway.scope!,
    dataDirectory: temporaryDirectory(),
    clients: gateway.runtime.pool.applications,
    hostProcessOptions: hostOptions,
    viewHost: ({ appId }) => appId.replaceAll('.', '-'),
    capabilities: new Map<string, AppCapability>([
      ['views', (_app, _operation, event) => takeViewEvent(event)],
      ...Object.entries(capabilities),
    ]),
    log: silentLogger,
    ...options,
  });
  onTestFinished(() => host.stop());
  const callTool = async (upstreamName: string, originalToolName: string, input = {}) => {
    const { signal } = new AbortController();
    const route = { upstreamName, originalToolName };
    return gateway.runtime.pool.callTool(gateway.scope!, route, input, { signal });
  };
  return {
    ...gateway,
    host: host.service,
    connectors: host.connectors,
    settings: host.settings,
    callTool,
  };
}
