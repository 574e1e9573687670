import type { McpServer } from '@modelcontextprotocol/server';
import { findGoogleTool } from '#shared/app-connectors/google-tools.ts';
import type { delay } from '#shared/async/abort.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  createWorkerServer,
  type WorkerTool,
  type WorkerToolCall,
} from '../worker-kit/worker-tool.ts';
import { GoogleAuth } from './auth/google-auth.ts';
import { GoogleSignIn } from './auth/sign-in-flow.ts';
import { TokenRefusal } from './auth/token-endpoint.ts';
import { GoogleDownloads } from './downloads.ts';
import type { GoogleEndpoints } from './endpoints.ts';
import { GoogleApi } from './google-api.ts';
import { createInternalTools } from './internal-tools.ts';
import { calendarTools } from './tools/calendar-tools.ts';
import { driveTools } from './tools/drive-tools.ts';
import { docsTools, sheetsTools, slidesTools } from './tools/editor-tools.ts';
import { gmailTools } from './tools/gmail-tools.ts';
import type { GoogleTool } from './tools/google-tool.ts';
import { GoogleWorkerProxy } from './worker-proxy.ts';

interface Deps {
  endpoints: GoogleEndpoints;
  log: CategoryLogger;
  wait?: typeof delay;
  now?: () => number;
  timeZone?: string;
  temporaryRoot?: string;
}

const googleTools: Readonly<Record<string, GoogleTool>> = {
  ...gmailTools,
  ...calendarTools,
  ...driveTools,
  ...docsTools,
  ...sheetsTools,
  ...slidesTools,
};

const signInHint = 'The user must sign in to Google again in the settings of the connector.';

/** A longer result would fill the agent's context. */
const maxReplyLength = 100_000;

/** Creates the worker's MCP server with all that it needs. */
export function createGoogleWorker(deps: Deps): McpServer {
  const { endpoints, log, wait, now = Date.now, timeZone, temporaryRoot } = deps;
  const proxy = new GoogleWorkerProxy({ log });
  const { fetch } = proxy;
  const endpoint = { url: endpoints.token, fetch, log, now };
  const auth = new GoogleAuth({ endpoint, wait });
  const signIn = new GoogleSignIn({
    auth,
    endpoint,
    authorizationUrl: endpoints.authorization,
    userInfoUrl: endpoints.userInfo,
  });
  const downloads = new GoogleDownloads({ log, now, temporaryRoot });
  const api = { auth, endpoints, fetch, downloads, log, wait, now, timeZone };
  const createApi = (call: WorkerToolCall): GoogleApi => new GoogleApi(api, call);
  const agentTools = Object.entries(googleTools).map(
    ([name, { description, input, run }]): WorkerTool => ({
      name,
      description,
      input,
      info: findGoogleTool(name),
      run: async (value, call) => {
        try {
          return limitReply(await run(createApi(call), value as never));
        } catch (error) {
          if (!(error instanceof TokenRefusal) || !error.isRevoked) throw error;
          throw new Error(`${error.message}. ${signInHint}`, { cause: error });
        }
      },
    }),
  );
  const internalTools = createInternalTools({ auth, signIn, proxy, downloads, createApi });
  return createWorkerServer('google-connector-worker', [...agentTools, ...internalTools]);
}

function limitReply(reply: string): string {
  if (reply.length <= maxReplyLength) return reply;
  const note = `[The result has ${reply.length} characters and is cut here. Ask for less at a time.]`;
  return `${reply.slice(0, maxReplyLength)}\n${note}`;
}
