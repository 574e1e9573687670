import { expect, test, vi } from 'vitest';
import { buildMcpAdaptorHeaders } from '#main/lib/mcp/gateway/adaptor-headers.ts';
import { createEngineProfileHookRuntime, type HookConfiguration } from './hook-runtime.ts';
import { beginStartupResourcePreparation } from './startup-resources.ts';

test('hooks get only the variables that they name, and the time of the slowest event', () => {
  const adapter = {
    getRequiredHookEvents: (hooks: HookConfiguration) => Object.keys(hooks),
    createInitializationSignature: (hooks: HookConfiguration) => Object.keys(hooks).join(),
    createEngineRegistrations: (_hooks: HookConfiguration, environment: object) => environment,
  };
  const configuration = {
    SessionStart: [
      { hooks: [{ timeout: 10, headers: { a: 'Bearer ${TOKEN} $lower' } }, { timeout: 20 }] },
    ],
    Stop: [{ hooks: [{}] }],
  };
  expect(
    createEngineProfileHookRuntime(
      adapter,
      configuration,
      { TOKEN: 't', lower: 'l', OTHER: 'o' },
      {},
    ),
  ).toEqual({
    required: ['SessionStart', 'Stop'],
    registrations: { TOKEN: 't' },
    signature: 'SessionStart,Stop',
    signatureWithoutTurnHooks: 'SessionStart',
    lifecycle: { events: ['session-start'], timeoutMs: 601_000 },
  });
});

test('gateway headers need a token, and a budget needs the search presentation', () => {
  const mcpToolDiscoveryBudget = { maxCandidates: 5, pageSize: 5, resultTargetTokens: 100 };
  const budgetFor = (mcpToolDiscoveryPresentation: string) =>
    buildMcpAdaptorHeaders({
      httpAuthToken: 't',
      mcpToolDiscoveryPresentation,
      mcpToolDiscoveryBudget,
    })?.['x-internal-tool-discovery-budget'];
  expect([budgetFor('search'), budgetFor('list')]).toEqual([
    JSON.stringify(mcpToolDiscoveryBudget),
    undefined,
  ]);
  expect(buildMcpAdaptorHeaders({ httpAuthToken: undefined, sessionId: 's' })).toBeUndefined();
});

test('a failing plugin runtime releases discovery once, and it does not start again', async () => {
  const release = vi.fn<() => void>();
  const beginDiscovery = vi.fn<() => { release: () => void }>(() => ({ release }));
  const resources = beginStartupResourcePreparation({
    signal: new AbortController().signal,
    needsRuntimeDiscovery: true,
    buildPluginRuntime: () => Promise.reject(new Error('broken')),
    beginDiscovery,
  });
  await expect(resources.pluginRuntime).rejects.toThrow('broken');
  expect(release).toHaveBeenCalledOnce();
  resources.release();
  resources.ensureRuntimeDiscovery();
  expect([beginDiscovery.mock.calls.length, release.mock.calls.length]).toEqual([1, 1]);
});
