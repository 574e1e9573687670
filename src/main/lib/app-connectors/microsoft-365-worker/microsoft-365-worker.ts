import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { McpServer } from '@modelcontextprotocol/server';
import type { delay } from '#shared/async/abort.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { createWorkerServer } from '../worker-kit/worker-tool.ts';
import { Microsoft365Auth } from './auth/microsoft-365-auth.ts';
import { Microsoft365SignIn } from './auth/sign-in-flow.ts';
import type { AddressMap } from './cloud.ts';
import { PageTokens } from './graph/page-tokens.ts';
import { createInternalTools } from './internal-tools.ts';
import { WorkerNetwork } from './network/worker-network.ts';
import { microsoft365Tools } from './tools/all-tools.ts';
import { type ToolRuntime, toWorkerTool } from './tools/tool.ts';

interface Deps {
  mapAddress: AddressMap;
  log: CategoryLogger;
  wait?: typeof delay;
}

export interface Microsoft365Worker {
  server: McpServer;
  close: () => Promise<void>;
}

/** Creates the worker's MCP server with all that it needs. */
export function createMicrosoft365Worker({ mapAddress, log, wait }: Deps): Microsoft365Worker {
  const network = new WorkerNetwork(mapAddress);
  const auth = new Microsoft365Auth({ network, log });
  const signIn = new Microsoft365SignIn({ auth, mapAddress, log });
  let downloadsDir: string | undefined;
  const runtime: ToolRuntime = {
    auth,
    fetch: network.fetch,
    log,
    wait,
    pages: new PageTokens(),
    // Other users of the computer cannot read a new temporary folder.
    getDownloadsDir: async () =>
      (downloadsDir ??= await mkdtemp(path.join(tmpdir(), 'microsoft-365-downloads-'))),
  };
  const internalTools = createInternalTools({
    auth,
    signIn,
    network,
    runtime,
    tools: microsoft365Tools,
    setDownloadsDir: (directory) => (downloadsDir = directory),
    log,
  });
  const agentTools = microsoft365Tools.map((tool) => toWorkerTool(tool, runtime));
  const server = createWorkerServer('ms365-connector-worker', [...agentTools, ...internalTools]);
  return {
    server,
    close: async () => {
      signIn.cancel();
      await server.close();
    },
  };
}
