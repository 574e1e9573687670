import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { serviceRegistry } from '#main/lib/system/lifecycle/service-registry.ts';
import { runStartupStep, type StartupDeps } from '#main/lib/system/lifecycle/startup-tasks.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import type { AsyncDispose } from '#shared/async/disposable.ts';
import { getMcpRuntime } from './mcp-runtime.ts';

const MCP_POOL_INIT_TIMEOUT = 5000;

interface Deps extends StartupDeps {
  runtime: {
    initMcpClientPool(): AsyncDispose | Promise<AsyncDispose>;
    startMcpAdaptor(): Promise<AsyncDispose>;
  };
}

/** Starts the connectors and the tool gateway. Returns false if they run in degraded mode. */
export async function startMcp(): Promise<false | void> {
  const log = createCategoryLogger('StartupTasks');
  const deps = { runtime: getMcpRuntime(), services: serviceRegistry, log };
  if (!(await initMcpPoolAndAdaptor(deps))) return false;
}

/**
 * Starts the client pool and then the adaptor, and returns whether both started. The adaptor starts even if
 * the pool fails or is slow, so that the built-in tools stay available; a slow pool registers itself later.
 */
export async function initMcpPoolAndAdaptor(deps: Deps): Promise<boolean> {
  const { log } = deps;
  const startedAt = Date.now();
  const isPoolHealthy = await withDeadline(MCP_POOL_INIT_TIMEOUT, () => initMcpPool(deps)).catch(
    () => {
      const data = { timeout: MCP_POOL_INIT_TIMEOUT };
      log.warn('MCP Pool init timed out, starting Adaptor in degraded mode', data);
      return false;
    },
  );
  if (isPoolHealthy) log.info('MCP Pool init completed', { elapsed: Date.now() - startedAt });
  return (await initMcpAdaptor(deps)) && isPoolHealthy;
}

async function initMcpPool(deps: Deps): Promise<boolean> {
  const messages = {
    started: 'MCP client pool initialized',
    failed: 'MCP client pool initialization failed',
  };
  const start = async () => deps.runtime.initMcpClientPool();
  return (await runStartupStep({ name: 'mcpPool', start, messages }, deps)) === true;
}

async function initMcpAdaptor(deps: Deps): Promise<boolean> {
  const messages = { started: 'MCP Adaptor started', failed: 'MCP Adaptor failed to start' };
  const start = () => deps.runtime.startMcpAdaptor();
  return (await runStartupStep({ name: 'mcpAdaptor', start, messages }, deps)) === true;
}
